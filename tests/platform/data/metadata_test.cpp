/*
 * Tests property sets that keep their values in an XML document, first alone and then stored for
 * tables and locators of a workspace. Helpers turn a document into markup or lists of text, so
 * that expectations are plain strings. In the workspace tests a document is put through a table,
 * its name or the workspace, then looked for after a rename, a deletion, an undone session or SQL
 * run beside the library. Most of these documents hold just one property, V, as a marker.
 */
#include "platform/data/metadata.h"

#include <gmock/gmock.h>

#include <fstream>

#include "platform/data/names.h"
#include "platform/xml/xml.h"
#include "store_fixture.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

// Without a text the set starts as an empty metadata element. A loaded text brings its own root,
// and paths are relative to that root.
ComPtr<IPropertySet> NewMetadata(const char16_t* text = nullptr) {
  auto metadata = CreateObject<IPropertySet>(kXmlPropertySetClass);
  if (text) {
    EXPECT_EQ(S_OK, metadata.As<IXmlPropertySetText>()->LoadText(text));
  }
  return metadata;
}

std::string Markup(const ComPtr<IPropertySet>& metadata) {
  ComPtr<IXMLDOMNode> root;
  BString text;
  metadata.As<IXmlPropertySet>()->GetRoot(root.Out());
  EXPECT_EQ(S_OK, root->getXml(text.Out()));
  return ToUtf8(text);
}

// One text, all texts of an array, or what a default would be.
StringArray TextsOf(const VARIANT& value) {
  // A single value becomes a list of one, so an empty array and one empty text stay apart.
  if (!(value.vt & VT_ARRAY)) return {ToText(value)};
  StringArray texts;
  for (uint32_t i = 0; i < SafeArrayCount(value.parray); ++i) {
    Variant item;
    EXPECT_EQ(S_OK, SafeArrayGetElement(value.parray, i, item.Out()));
    texts.push_back(ToText(item));
  }
  return texts;
}
// Reads a path as a list of texts, with (none) for a failed read. The value holds that text
// beforehand, and the check demands that it survives exactly when the call does not return S_OK. A
// property whose stored text is (none) would fail here.
StringArray Get(const ComPtr<IPropertySet>& metadata, const char16_t* path) {
  Variant value(u"(none)");
  const HRESULT hr = metadata->GetProperty(path, const_cast<VARIANT*>(&value.Get()));
  EXPECT_EQ(hr != S_OK, TextsOf(value) == StringArray{u"(none)"}) << ToUtf8(path);
  return TextsOf(value);
}

TEST(XmlPropertySet, KeepsValuesInElements) {
  const ComPtr<IPropertySet> metadata = NewMetadata();
  EXPECT_EQ("<metadata/>", Markup(metadata));
  EXPECT_EQ(S_OK, metadata->SetProperty(u"A/B", Variant(0.5)));
  // An index equal to the number of such elements appends one: L[0] makes the first, L[1] the
  // second.
  EXPECT_EQ(S_OK, metadata->SetProperty(u"A/L[0]", Variant(u" x&y ")));
  EXPECT_EQ(S_OK, metadata->SetProperty(u"A/L[1]", Variant(u"z")));
  EXPECT_EQ(S_OK, metadata->SetProperty(u"A", Variant(u"own")));
  EXPECT_EQ("<metadata><A>own<B>0.5</B><L> x&amp;y </L><L>z</L></A></metadata>", Markup(metadata));

  EXPECT_THAT(Get(metadata, u"A"), ElementsAre(u"own"));
  EXPECT_THAT(Get(metadata, u"A/L"), ElementsAre(u" x&y ", u"z"));
  EXPECT_THAT(Get(metadata, u"A/L[1]"), ElementsAre(u"z"));
  // Malformed paths read like missing ones. Letter case counts, so a does not find A, and L[2] is
  // one past the last of two.
  for (const char16_t* absent : {u"A/L[2]", u"a", u"A/B/C", u"", u"A//B", u"A/L[x]", u"A/L[1"}) {
    EXPECT_THAT(Get(metadata, absent), ElementsAre(u"(none)"));
  }
  // Writing is refused for empty steps, names that start with a digit or hold a space, unclosed
  // brackets and an index that would leave a gap: with two L elements, [9] is too far.
  for (const char16_t* bad : {u"", u"A//B", u"A/1", u"A/b c", u"A/L[9]", u"A/L[0", u"A/"}) {
    EXPECT_TRUE(Failed(metadata->SetProperty(bad, Variant(u"x")))) << ToUtf8(bad);
  }
  String deep = u"A";
  // Gives a path of 301 steps. Its refusal must leave nothing behind: the markup compared below
  // has no A inside A.
  for (int i = 0; i < 300; ++i) deep += u"/A";
  EXPECT_TRUE(Failed(metadata->SetProperty(deep.c_str(), Variant(u"x"))));

  EXPECT_EQ(S_OK, metadata->RemoveProperty(u"A/L[0]"));
  EXPECT_EQ(S_OK, metadata->RemoveProperty(u"A/none"));
  EXPECT_EQ("<metadata><A>own<B>0.5</B><L>z</L></A></metadata>", Markup(metadata));

  const auto text = metadata.As<IXmlPropertySetText>();
  // The modes differ in what they leave: kAdd puts another L after the present one, kSet with an
  // empty value clears B but keeps the element, and kReplace drops the children of A, which
  // SetProperty on A had kept.
  EXPECT_EQ(S_OK, text->SetElement(u"A/L", Variant(u"y"), IXmlPropertySetText::kAdd));
  EXPECT_EQ(S_OK, text->SetElement(u"A/B", Variant(), IXmlPropertySetText::kSet));
  EXPECT_EQ("<metadata><A>own<B/><L>z</L><L>y</L></A></metadata>", Markup(metadata));
  EXPECT_EQ(S_OK, text->SetElement(u"A", Variant(u"new"), IXmlPropertySetText::kReplace));
  EXPECT_TRUE(Failed(text->LoadText(u"<bad>")));
  EXPECT_EQ("<metadata><A>new</A></metadata>", Markup(metadata));
}

TEST(XmlPropertySet, CopiesAreOfTheirOwn) {
  const ComPtr<IPropertySet> metadata = NewMetadata(u"<a>\n <b> </b></a>");
  ComPtr<IUnknown> copy;
  ASSERT_EQ(S_OK, metadata.As<IClone>()->Clone(copy.Out()));
  VARIANT_BOOL equal = VARIANT_FALSE;
  EXPECT_EQ(S_OK, metadata->IsEqual(copy.Get(), &equal));
  EXPECT_TRUE(equal);
  EXPECT_EQ(S_OK, copy.As<IPropertySet>()->SetProperty(u"b", Variant(u"x")));
  EXPECT_EQ(S_OK, metadata->IsEqual(copy.Get(), &equal));
  EXPECT_FALSE(equal);
  EXPECT_EQ("<a>\n <b> </b></a>", Markup(metadata));
}

TEST(XmlPropertySet, TakesReferencesByTheirDefinition) {
  const ComPtr<IPropertySet> metadata = NewMetadata();
  const auto writer = CreateObject<IMetadataValueWriter>(kMetadataValueWriterClass);
  const auto tags = metadata.As<IXmlPropertySetTags>();
  const ComPtr<ISpatialReference> reference = MakeSpatialReference(kWgs84Text);
  const auto definition = CreateObject<IGeometryDefinition>(kGeometryDefinitionClass);
  definition->SetSpatialReference(reference.Get());
  EXPECT_EQ(S_OK, writer->WriteValue(tags.Get(), u"GeometryType", Variant(u"Vector")));
  EXPECT_THAT(Get(metadata, u"GeometryType"), ElementsAre(u"Vector"));
  // A reference and a definition that holds one must both end as the text of the reference. The
  // removal in each pass keeps the second from finding what the first wrote.
  for (const Variant& value : {Variant(reference), Variant(definition)}) {
    EXPECT_EQ(S_OK, writer->WriteValue(tags.Get(), u"SpatialReference", value));
    EXPECT_THAT(Get(metadata, u"SpatialReference"), ElementsAre(kWgs84Text));
    EXPECT_EQ(S_OK, metadata->RemoveProperty(u"SpatialReference"));
  }
}

class MetadataTest : public StoreTest {
 protected:
  // A document that cannot be read gives (no document), while one without V gives (none), so
  // expectations can tell the two apart.
  static StringArray Read(const ComPtr<IWorkspace>& workspace, int32_t type, const char16_t* name) {
    ComPtr<IPropertySet> metadata;
    const HRESULT hr = workspace.As<IWorkspaceMetadata>()->ReadMetadata(type, name, metadata.Out());
    return hr == S_OK ? Get(metadata, u"V") : StringArray{u"(no document)"};
  }
  static ComPtr<IPropertySet> With(const char16_t* value) {
    ComPtr<IPropertySet> metadata = NewMetadata();
    metadata->SetProperty(u"V", Variant(value));
    return metadata;
  }
  static constexpr int32_t kTable = IWorkspaceMetadata::kTable;
  static constexpr int32_t kLocator = IWorkspaceMetadata::kLocator;
};

TEST_F(MetadataTest, TaggedListsComeBackInOrder) {
  {
    // The block lets go of the table and the set, so the checks after it work on a document
    // fetched anew.
    const ComPtr<ITable> table = Create(Open().Get(), u"Places");
    ComPtr<IPropertySet> metadata;
    ASSERT_EQ(S_OK, table.As<IMetadata>()->GetMetadata(metadata.Out()));
    for (const auto& [path, value] : {std::pair(u"Vrel/R/N[0]", u"1"), {u"Vrel/R/N[1]", u"2"}}) {
      ASSERT_EQ(S_OK, metadata->SetProperty(path, Variant(value)));
      ASSERT_EQ(S_OK, metadata.As<IXmlPropertySetTags>()->TagElement(path, u"Locator", u"Review"));
    }
    EXPECT_TRUE(
        Failed(metadata.As<IXmlPropertySetTags>()->TagElement(u"Vrel/Q", u"Locator", u"Review")));
    ASSERT_EQ(S_OK, table.As<IMetadata>()->PutMetadata(metadata.Get()));
    // Counts only after it is put.
    metadata->SetProperty(u"Vrel/Q", Variant(u"x"));
  }
  ComPtr<IPropertySet> metadata;
  const auto table = OpenTable(Open().Get(), u"places");
  ASSERT_EQ(S_OK, table.As<IMetadata>()->GetMetadata(metadata.Out()));
  Variant names, values;
  const auto tags = metadata.As<IXmlPropertySetTags>();
  // Names and values are parallel arrays with one entry for each tagged element. The names carry
  // no index: N[0] and N[1] both come back as Vrel/R/N, and only their order tells them apart.
  ASSERT_EQ(S_OK, tags->FindTagged(u"Locator", u"Review", names.Out(), values.Out()));
  EXPECT_THAT(TextsOf(names), ElementsAre(u"Vrel/R/N", u"Vrel/R/N"));
  EXPECT_THAT(TextsOf(values), ElementsAre(u"1", u"2"));
  EXPECT_THAT(Get(metadata, u"Vrel/R"), ElementsAre(u""));
  EXPECT_THAT(Get(metadata, u"Vrel/Q"), ElementsAre(u"(none)"));
  // No match is a success with an empty array; an empty value would show up as a list of one.
  ASSERT_EQ(S_OK, tags->FindTagged(u"Locator", u"Other", names.Out(), values.Out()));
  EXPECT_TRUE(TextsOf(names).empty());
}

TEST_F(MetadataTest, GoAlongWithTheirTable) {
  const ComPtr<IWorkspace> workspace = Open();
  const ComPtr<ITable> table = Create(workspace.Get(), u"Straße");
  ComPtr<IName> name;
  ASSERT_EQ(S_OK, table.As<IDataset>()->GetFullName(name.Out()));
  ASSERT_EQ(S_OK, name.As<IMetadata>()->PutMetadata(With(u"x").Get()));
  EXPECT_THAT(Read(workspace, kTable, u"STRAßE"), ElementsAre(u"x"));
  // The document moves with the table. Left under the old name, it could be taken for that of a
  // later table.
  ASSERT_EQ(S_OK, table.As<IDataset>()->Rename(u"Roads"));
  EXPECT_THAT(Read(workspace, kTable, u"Straße"), ElementsAre(u"(no document)"));
  EXPECT_THAT(Read(workspace, kTable, u"Roads"), ElementsAre(u"x"));
  ASSERT_EQ(S_OK, table.As<IDataset>()->Delete());
  EXPECT_THAT(Read(workspace, kTable, u"Roads"), ElementsAre(u"(no document)"));
  // Within a session they are undone with it.
  const auto session = workspace.As<IEditSession>();
  const auto store = workspace.As<IWorkspaceMetadata>();
  ASSERT_EQ(S_OK, session->StartEditing(VARIANT_FALSE));
  ASSERT_EQ(S_OK, store->StoreMetadata(kLocator, u"L", With(u"y").Get()));
  ASSERT_EQ(S_OK, session->StopEditing(VARIANT_FALSE));
  EXPECT_THAT(Read(workspace, kLocator, u"L"), ElementsAre(u"(no document)"));
}

// Of one that another program has dropped, or that a file from others tells of so that the user's own gets them.
TEST_F(MetadataTest, OfATableThatIsNotThereDoNotWaitForANewOne) {
  const ComPtr<IWorkspace> workspace = Open();
  // Both tables get a document first. Dropping them with SQL goes past the library's Delete, which
  // would have cleared what belongs to them.
  for (const char16_t* name : {u"Roads", u"Ways"}) {
    const ComPtr<ITable> table = Create(workspace.Get(), name, true);
    ASSERT_EQ(S_OK, table.As<IMetadata>()->PutMetadata(With(u"x").Get()));
  }
  // Plants leftovers for both names. An AUTOINCREMENT table goes on from the number in
  // sqlite_sequence, here to 3000000001, which is beyond 2147483647, the largest signed 32-bit
  // value. One style row says roads in small letters, so clearing must ignore letter case.
  ASSERT_EQ("",
            Sql("DROP TABLE Roads; DROP TABLE Ways;"
                "INSERT INTO sqlite_sequence VALUES ('Roads', 3000000000), ('Ways', 3000000000);"
                "CREATE VIRTUAL TABLE rtree_Roads_Shape USING rtree(id, x, x2, y, y2);"
                "CREATE VIRTUAL TABLE rtree_Ways_Shape USING rtree(id, x, x2, y, y2);"
                "CREATE TABLE layer_styles (f_table_name TEXT, styleQML TEXT);"
                "INSERT INTO layer_styles VALUES ('roads', 'theirs'), ('Ways', 'theirs')"));
  const ComPtr<ITable> table = Create(workspace.Get(), u"Roads", true);
  ASSERT_TRUE(table);
  EXPECT_EQ(S_OK, InsertNames(table.Get(), {u"Elm"}));
  EXPECT_EQ("0", Sql("SELECT count(*) FROM sqlite_schema WHERE name LIKE 'rtree_Roads%'"));
  EXPECT_THAT(Read(workspace, kTable, u"Roads"), ElementsAre(u"(no document)"));
  const std::string styles =
      "SELECT group_concat(f_table_name || ' ' || styleQML) FROM layer_styles";
  EXPECT_EQ("Ways theirs", Sql(styles));
  ASSERT_EQ("", Sql("INSERT INTO layer_styles VALUES ('Roads', 'own')"));
  // The rename has to clear what is left under Ways and still bring along the table's own style,
  // so the two rows must not be mixed up.
  ASSERT_EQ(S_OK, table.As<IDataset>()->Rename(u"Ways"));
  EXPECT_EQ("Ways own", Sql(styles));
  EXPECT_EQ(S_OK, InsertNames(table.Get(), {u"Oak"}));
  EXPECT_EQ("0", Sql("SELECT count(*) FROM sqlite_schema WHERE name LIKE 'rtree%'"));
  EXPECT_THAT(Read(workspace, kTable, u"Ways"), ElementsAre(u"(no document)"));
  ASSERT_EQ(S_OK, table.As<IDataset>()->Delete());
  EXPECT_EQ("0", Sql("SELECT count(*) FROM layer_styles"));
}

TEST_F(MetadataTest, OfLocatorsAreDeleted) {
  const ComPtr<IWorkspace> workspace = Open();
  EXPECT_EQ(S_OK, GdbCoreUtil::DeleteUserMetadata(workspace.Get(), u"L", kLocator));
  const auto store = workspace.As<IWorkspaceMetadata>();
  ASSERT_EQ(S_OK, store->StoreMetadata(kLocator, u"L", With(u"1").Get()));
  // Type and name together are the key: the table's document called L must outlive the locator's.
  ASSERT_EQ(S_OK, store->StoreMetadata(kTable, u"L", With(u"2").Get()));
  EXPECT_EQ(S_OK, GdbCoreUtil::DeleteUserMetadata(workspace.Get(), u"L", kLocator));
  EXPECT_THAT(Read(workspace, kLocator, u"L"), ElementsAre(u"(no document)"));
  EXPECT_THAT(Read(workspace, kTable, u"L"), ElementsAre(u"2"));
  EXPECT_EQ(E_INVALIDARG, store->StoreMetadata(kLocator, u"L", NewPropertySet().Get()));
}

TEST_F(MetadataTest, OfALocatorInAFolderAreItsDefinition) {
  const std::string text =
      "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n"
      "<locators>\n\t<locator name=\"ü\"> </locator>\n</locators>\n";
  const std::string path = folder_.Native() + "/S.loc.xml";
  std::ofstream(path) << text;
  // This workspace and table are let go at once, and the folder is opened again to meet a table
  // and a locator file of the same name.
  Create(Open(ToWide(folder_.Native()), kFolderWorkspaceFactoryClass).Get(), u"S");
  const auto folder = Open(ToWide(folder_.Native()), kFolderWorkspaceFactoryClass);
  const auto store = folder.As<IWorkspaceMetadata>();
  EXPECT_TRUE(OpenTable(folder.Get(), u"S"));
  EXPECT_FALSE(OpenTable(folder.Get(), u"Q"));

  ComPtr<IPropertySet> metadata;
  BString whole;
  ASSERT_EQ(S_OK, store->ReadMetadata(kLocator, u"S", metadata.Out()));
  ASSERT_EQ(S_OK, metadata.As<IXmlPropertySetText>()->GetText(u"", whole.Out()));
  EXPECT_EQ(text, ToUtf8(whole));
  // The path starts below locators. Only the element's text changes; its attribute and the white
  // space around it stay, as the file read back shows.
  ASSERT_EQ(S_OK, metadata->SetProperty(u"locator", Variant(u"x")));
  ASSERT_EQ(S_OK, store->StoreMetadata(kLocator, u"S", metadata.Get()));
  std::ifstream file(path);
  const std::string stored{std::istreambuf_iterator<char>(file), {}};
  EXPECT_THAT(stored, testing::HasSubstr("\n\t<locator name=\"ü\">x</locator>\n"));

  EXPECT_TRUE(Failed(store->ReadMetadata(kLocator, u"Q", metadata.Out())));
  EXPECT_TRUE(Failed(store->ReadMetadata(kLocator, u"../S", metadata.Out())));
  EXPECT_TRUE(Failed(store->ReadMetadata(kTable, u"Q", metadata.Out())));
  ASSERT_EQ(S_OK, store->StoreMetadata(kTable, u"S", With(u"table").Get()));
  EXPECT_THAT(Read(folder, kTable, u"s"), ElementsAre(u"table"));
  VARIANT_BOOL can_edit = VARIANT_FALSE;
  const auto flag = folder.As<IWorkspaceMetadataFlag>();
  EXPECT_EQ(S_OK, flag->CanEditMetadata(kLocator, u"S", &can_edit));
  EXPECT_TRUE(can_edit);
}

}  // namespace

}  // namespace Vrel
