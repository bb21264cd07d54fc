/*
 * Checks how a locator is attached to a table, how the manager finds it again from the table, and
 * what either step refuses. The fixture stores the locator Streets in a folder of its own and
 * creates the table Matched in a file database. Attach writes through the locator workspace, while
 * Get and Has read through the manager. Where damaged settings are needed, they are put into the
 * table's metadata between these two steps. In the enterprise database the attachment comes from
 * records created over its connection instead.
 */
#include "workspaces/manager/attached_locator.h"

#include "module/values/variants.h"
#include "platform/data/fields.h"
#include "street_definition.h"
#include "workspaces/database/database_test.h"
#include "workspaces/database/qo_conn.h"

namespace Vrel {

namespace {

class AttachTest : public DatabaseTest {
 protected:
  // The members declared below are initialised before this body runs, so the workspace is already
  // open here. The notes that storing the locator may leave in calls are dropped, so that a test
  // starts with an empty list.
  AttachTest() {
    EXPECT_EQ(S_OK, Add(locators.Get(), u"Streets"));
    calls.clear();
  }

  // Without the identifier field the table cannot serve as the input of an attachment, which one
  // test relies on.
  static ComPtr<ITable> NewTable(const ComPtr<IWorkspace>& in, const char16_t* name,
                                 bool with_identifier = true) {
    const ComPtr<IFieldsEdit> fields = NewFields();
    if (with_identifier) fields->AddField(NewField(u"FID", kFieldIdentifier).Get());
    fields->AddField(NewField(u"Address", kFieldText, 60).Get());
    ComPtr<ITable> table;
    EXPECT_EQ(S_OK, in.As<ITableStore>()->CreateTable(name, fields.Get(), nullptr, nullptr, nullptr,
                                                      table.Out()));
    return table;
  }
  ComPtr<ILocator> OpenStreets() {
    ComPtr<ILocator> locator;
    EXPECT_EQ(S_OK, locators->GetLocator(u"Streets", locator.Out()));
    return locator;
  }
  // Returns the result unchecked, because several tests expect a refusal. The output columns are
  // fixed, and the remaining arguments are null, so the workspace has to find a join field by
  // itself.
  HRESULT Attach(const ComPtr<ITable>& table, const ComPtr<ILocator>& locator,
                 const char16_t* input_fields = u"Address", const char16_t* key = nullptr,
                 const ComPtr<ITable>& input = {}) {
    return locators.As<ILocatorAttach>()->AttachLocator(locator.Get(), table.Get(), input.Get(),
                                                        input_fields, key, nullptr, u"Status, Side",
                                                        nullptr);
  }
  // A table with nothing attached gives S_OK and a null pointer, so callers check the pointer as
  // well as the result.
  HRESULT Get(const ComPtr<ITable>& table, ComPtr<IAttachedLocator>* out) {
    return manager->GetAttachedLocator(table.Get(), out->Out());
  }
  bool Has(IUnknown* table, HRESULT expected = S_OK) {
    // Starts as true, so that a call which leaves the variable alone is not mistaken for the
    // answer "no".
    VARIANT_BOOL has = VARIANT_TRUE;
    EXPECT_EQ(expected, manager->HasLocatorAttached(table, &has));
    return has != VARIANT_FALSE;
  }
  // The returned pointer holds no reference, as the local one is released on return. It is valid
  // only while something else, such as the attached locator, keeps the object. The cast needs a
  // locator of the test class.
  static TestLocator* LocatorOf(const ComPtr<IAttachedLocator>& attached) {
    ComPtr<ILocator> locator;
    attached->GetLocator(locator.Out());
    return static_cast<TestLocator*>(locator.Get());
  }

  // Hands the path back so that the folder can be created within the initialiser that opens it.
  static String MakeFolder(const String& path) {
    CreateFolder(path);
    return path;
  }

  // The order of these members matters: they are initialised as declared, and the table is created
  // in the database above it.
  const ComPtr<LocatorWorkspace> locators = LocatorWorkspace::Open(MakeFolder(folder / u"apart"));
  const ComPtr<IWorkspace> database = Open(kFileWorkspaceFactoryClass);
  const ComPtr<ITable> matched = NewTable(database, u"Matched");
};

TEST_F(AttachTest, TablesAndColumnsComeBack) {
  ComPtr<IAttachedLocator> attached;
  EXPECT_FALSE(Has(matched.Get()));
  // A workspace is neither a table nor the name of one: the answer is S_FALSE, and the flag must
  // still be cleared.
  EXPECT_FALSE(Has(database.Get(), S_FALSE));
  EXPECT_EQ(S_OK, Get(matched, &attached));
  EXPECT_FALSE(attached);

  const auto input = NewTable(database, u"Customers"), plain = NewTable(database, u"Plain", false);
  // An input table without an identifier field is refused, and the next line makes sure that the
  // refusal left nothing attached.
  EXPECT_EQ(E_INVALIDARG, Attach(matched, OpenStreets(), u"Address", nullptr, plain));
  EXPECT_FALSE(Has(matched.Get()));
  // The odd spacing and the lower case are deliberate. The list comes back as "Address, Town, Zip"
  // and the key as "FID", the way the table spells it. Town and Zip are not fields of the input
  // table, and are accepted all the same.
  ASSERT_EQ(S_OK, Attach(matched, OpenStreets(), u"Address,Town , Zip", u"fid", input));
  EXPECT_TRUE(Has(matched.Get()));
  // The name object of a table is accepted in place of the open table.
  ComPtr<IName> name;
  matched.As<IDataset>()->GetFullName(name.Out());
  EXPECT_TRUE(Has(name.Get()));

  ASSERT_EQ(S_OK, Get(matched, &attached));
  BString texts[4];
  attached->GetInputFieldNames(texts[0].Out());
  attached->GetInputJoinFieldName(texts[1].Out());
  attached->GetOutputFieldNames(texts[2].Out());
  attached->GetOutputJoinFieldName(texts[3].Out());
  EXPECT_EQ(texts[0], u"Address, Town, Zip");
  EXPECT_EQ(texts[1], u"FID");
  EXPECT_EQ(texts[2], u"Status, Side");
  // Attach gave no name for this one, so the identifier field of the table stands in.
  EXPECT_EQ(texts[3], u"FID");
  ComPtr<ITable> tables[2];
  attached->GetInputTable(tables[0].Out());
  attached->GetOutputTable(tables[1].Out());
  EXPECT_TRUE(IsSameObject(input.Get(), tables[0].Get()));
  EXPECT_TRUE(IsSameObject(matched.Get(), tables[1].Get()));

  // The locator is as its workspace opens it.
  const TestLocator* found = LocatorOf(attached);
  // Opened a second time as the yardstick. This pointer has to stay in scope, because the plain
  // one below holds no reference.
  const auto opened = OpenStreets();
  const TestLocator* expected = static_cast<TestLocator*>(opened.Get());
  EXPECT_EQ(expected->name, found->name);
  EXPECT_EQ(expected->category, found->category);
  EXPECT_EQ(expected->description, found->description);
  for (const char16_t* property :
       {u"DefaultPath", u"SafeLocatorName", u"CLSID", u"InTable", u"OutColumns", u"Name"}) {
    EXPECT_EQ(TextOf(expected->properties.Get(), property),
              TextOf(found->properties.Get(), property))
        << ToUtf8(property);
  }
}

// Each table of a folder is a file, and whoever has sent one could name any other.
TEST_F(AttachTest, ATableLeadsToNoOtherFile) {
  ComPtr<IWorkspace> around;
  ASSERT_EQ(S_OK, CreateObject<IWorkspaceFactory>(kFolderWorkspaceFactoryClass)
                      ->OpenFromPath((folder / u"").c_str(), 0, around.Out()));
  const auto sent = NewTable(around, u"Sent"), own = NewTable(around, u"Own");
  // Attaching to a table in another file succeeds; it is reading back that leaves the input table
  // out.
  ASSERT_EQ(S_OK, Attach(sent, OpenStreets(), u"Address", nullptr, own));
  ComPtr<IAttachedLocator> attached;
  ComPtr<ITable> input, output;
  ASSERT_EQ(S_OK, Get(sent, &attached));
  EXPECT_EQ(S_OK, attached->GetInputTable(input.Out()));
  EXPECT_EQ(S_OK, attached->GetOutputTable(output.Out()));
  // The input is missing without an error, so a caller has to test the pointer. The output is the
  // very table that was asked.
  EXPECT_FALSE(input);
  EXPECT_TRUE(IsSameObject(sent.Get(), output.Get()));
}

TEST_F(AttachTest, ASecondAttachmentReplacesTheFirst) {
  const auto locator = OpenStreets();
  IPropertySet* properties = static_cast<TestLocator*>(locator.Get())->properties.Get();
  // Exists in the first attachment only, so finding it later would mean that the two were merged.
  properties->SetProperty(u"Other", Variant(u"stale"));
  ASSERT_EQ(S_OK, Attach(matched, locator, u"a,b,c"));
  const auto again = OpenStreets();
  properties = static_cast<TestLocator*>(again.Get())->properties.Get();
  // Long enough that the search at the end needs to meet just ten of its letters in a row.
  const String secret(300, u's');
  properties->SetProperty(u"ServerConnectionPassword", Variant(secret));
  ASSERT_EQ(S_OK, Attach(matched, again, u"a,b"));
  // A second table in another folder, with the same object.
  CreateWorkspaceFile((MakeFolder(folder / u"deep") + u"/other.gpkg").c_str());
  // The same locator object now goes to a table in a deeper folder, with an empty list of columns
  // that has to come back empty.
  const auto other = NewTable(OpenStreetFile(folder / u"deep/other.gpkg").As<IWorkspace>(), u"T");
  ASSERT_EQ(S_OK, Attach(other, again, u""));

  ComPtr<IAttachedLocator> attached;
  BString columns;
  ASSERT_EQ(S_OK, Get(matched, &attached));
  attached->GetInputFieldNames(columns.Out());
  EXPECT_EQ(columns, u"a, b");
  EXPECT_EQ(u"-", TextOf(LocatorOf(attached)->properties.Get(), u"Other"));
  EXPECT_EQ(secret, TextOf(LocatorOf(attached)->properties.Get(), u"ServerConnectionPassword"));
  ASSERT_EQ(S_OK, Get(other, &attached));
  attached->GetInputFieldNames(columns.Out());
  EXPECT_EQ(columns, u"");
  // The path of the index must still lead to the file when the locator is read from the table in
  // the other folder.
  EXPECT_TRUE(FileExists(LocatorOf(attached)->Index(u"Streets")));
  // The password came back through the manager above, yet a run of its letters must not be
  // readable in the bytes of either database.
  for (const String& written : {file, folder / u"deep/other.gpkg"}) {
    std::string bytes;
    ASSERT_TRUE(ReadWholeFile(written, &bytes));
    EXPECT_EQ(std::string::npos, bytes.find("ssssssssss"));
  }
}

// Somebody else may have sent the table, and has written what it remembers.
TEST_F(AttachTest, WhatATableRemembersReplacesNoStoredSettings) {
  const auto changed = OpenStreets();
  static_cast<TestLocator*>(changed.Get())->properties->SetProperty(u"Other", Variant(u"strange"));
  ASSERT_EQ(S_OK, Attach(matched, changed));
  ComPtr<IAttachedLocator> attached;
  ASSERT_EQ(S_OK, Get(matched, &attached));
  EXPECT_EQ(u"strange", TextOf(LocatorOf(attached)->properties.Get(), u"Other"));
  // A locator that was read from a table cannot be saved to the workspace, even though it carries
  // the name of a stored one.
  EXPECT_EQ(E_INVALIDARG, locators->SaveLocator(LocatorOf(attached)));
  // The temporary locator lives until the end of the whole expression, which is long enough for
  // reading its property.
  EXPECT_EQ(u"-",
            TextOf(static_cast<TestLocator*>(OpenStreets().Get())->properties.Get(), u"Other"));
  EXPECT_EQ(S_OK, locators->SaveLocator(changed.Get()));  // that one was opened from its folder
}

TEST_F(AttachTest, AFailureLeavesTheMetadata) {
  ASSERT_EQ(S_OK, Attach(matched, OpenStreets()));
  const auto locator = OpenStreets();
  // A property set as a value cannot be written, so the second Attach fails midway. The columns
  // must then still be "Address" from the first one, not "Other".
  static_cast<TestLocator*>(locator.Get())
      ->properties->SetProperty(u"Object", Variant(NewPropertySet()));
  EXPECT_EQ(DISP_E_TYPEMISMATCH, Attach(matched, locator, u"Other"));
  ComPtr<IAttachedLocator> attached;
  BString columns;
  ASSERT_EQ(S_OK, Get(matched, &attached));
  attached->GetInputFieldNames(columns.Out());
  EXPECT_EQ(columns, u"Address");
}

TEST_F(AttachTest, WhatCannotBeOpenedFails) {
  // One property of a good attachment is overwritten in each case, and the result is what Get must
  // then answer.
  const struct {
    const char16_t *property, *value;
    HRESULT result;
  } cases[] = {
      {u"CLSID", u"{00000000-0000-0000-0000-000000000001}", static_cast<HRESULT>(0x80040205)},
      {u"CLSID", u"", static_cast<HRESULT>(0x80040205)},
      {u"LocatorWorkspaceString", u"", E_NOINTERFACE},
      {u"LocatorWorkspaceString",
       u"ProgID = vrelTassvirn.FileWorkspaceFactory; Conn = (DATABASE=town.gdb)", E_FAIL},
  };
  for (const auto& each : cases) {
    // Attaching anew replaces the value that the case before has damaged, so that the cases do not
    // add up.
    ASSERT_EQ(S_OK, Attach(matched, OpenStreets()));
    const auto store = matched.As<IMetadata>();
    ComPtr<IPropertySet> metadata;
    store->GetMetadata(metadata.Out());
    metadata->SetProperty((String(u"Vrel/RematchLocator/") + each.property).c_str(),
                          Variant(each.value));
    store->PutMetadata(metadata.Get());
    ComPtr<IAttachedLocator> attached;
    EXPECT_EQ(each.result, Get(matched, &attached)) << ToUtf8(each.value);
    // A failure must leave the pointer null.
    EXPECT_FALSE(attached);
  }
  std::filesystem::remove_all(NativePath(folder / u"apart"));
  ComPtr<IAttachedLocator> attached;
  ASSERT_EQ(E_INVALIDARG, Attach(matched, nullptr));
  EXPECT_TRUE(Failed(Get(matched, &attached)));
}

TEST_F(AttachTest, RecordsOfADatabase) {
  const auto enterprise = Open(kEnterpriseWorkspaceFactoryClass);
  ComPtr<ITable> table;
  ASSERT_EQ(S_OK, enterprise.As<ITableStore>()->OpenTable(u"Matched", table.Out()));
  QoConn connection;
  connection.SetConnection(enterprise.Get());
  QO_LocatorInfo record;
  record.type = QO_LocatorInfo::kAttached;
  // Lower case here, while the table was opened as "Matched": the record is found regardless of
  // case.
  record.table = u"matched";
  // Names and values run in parallel. The repeated InColumns gives one entry for each column, and
  // the two are joined to "Address, Town".
  record.names = {u"CLSID", u"InColumns", u"InColumns", u"OutColumns"};
  record.values = {GuidToText(kTestLocatorClass), u"Address", u"Town", u"Status"};
  // The assertion returns from this lambda only, not from the test.
  const auto attach = [&](const char16_t* name) {
    record.name = name;
    ASSERT_EQ(0, QO_locator_create(connection.Handle(), record));
  };

  ComPtr<IAttachedLocator> attached;
  EXPECT_FALSE(Has(table.Get()));
  EXPECT_EQ(S_OK, Get(table, &attached));
  EXPECT_FALSE(attached);
  attach(u"First");
  EXPECT_TRUE(Has(table.Get()));
  ASSERT_EQ(S_OK, Get(table, &attached));
  BString columns;
  attached->GetInputFieldNames(columns.Out());
  EXPECT_EQ(columns, u"Address, Town");
  EXPECT_EQ(u"First", LocatorOf(attached)->name);
  // With two records for one table no choice is made: Has answers no without an error, and Get
  // fails with a message.
  attach(u"Second");
  EXPECT_FALSE(Has(table.Get()));
  EXPECT_EQ(static_cast<HRESULT>(0x80040207), Get(table, &attached));
  EXPECT_EQ(u"The table has more than one locator defined on it.", MessageOfThread());
}

}  // namespace

}  // namespace Vrel
