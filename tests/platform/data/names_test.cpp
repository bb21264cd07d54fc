/*
 * Tests name objects, which describe a workspace or a dataset without opening it and can be
 * compared, cloned, saved and opened later. A dataset name refers to a workspace name and may
 * refer to a container name as well; Open follows these to the real object. The helpers build
 * names from a class and a text, open them, or send them through a stream. One test registers a
 * class source that counts its calls, to show that an unsuitable class is turned down without
 * asking for it.
 */
#include "platform/data/names.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/com/com_object.h"
#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/data/arrays.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"
#include "platform/data/tables.h"
#include "platform/data/workspace.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

// Calls a text getter through a member pointer. Owner is deduced from both arguments, so the
// object must be passed as exactly the interface that declares the getter; hence the As calls at
// some callers.
template <class Owner>
String TextOf(Owner* owner, HRESULT (Owner::*get)(BSTR*)) {
  BString text;
  EXPECT_EQ((owner->*get)(text.Out()), S_OK);
  return text.Str();
}

ComPtr<IWorkspaceName> WorkspaceName(const GUID& factory, std::u16string_view path) {
  ComPtr<IWorkspaceName> name = CreateObject<IWorkspaceName>(kWorkspaceNameClass);
  EXPECT_EQ(name->PutFactory(GuidToText(factory).c_str()), S_OK);
  EXPECT_EQ(name->PutPath(String(path).c_str()), S_OK);
  return name;
}

ComPtr<IDatasetName> DatasetName(const GUID& clsid, const char16_t* text,
                                 const ComPtr<IWorkspaceName>& workspace) {
  ComPtr<IDatasetName> name = CreateObject<IDatasetName>(clsid);
  EXPECT_EQ(name->PutName(text), S_OK);
  EXPECT_EQ(name->PutWorkspaceName(workspace.Get()), S_OK);
  return name;
}

ComPtr<IUnknown> Opened(const ComPtr<IUnknown>& name) {
  ComPtr<IUnknown> object;
  EXPECT_EQ(name.As<IName>()->Open(object.Out()), S_OK);
  return object;
}

ComPtr<IUnknown> SavedAndLoaded(const GUID& clsid, const ComPtr<IUnknown>& name) {
  ComPtr<IStream> stream = NewMemoryStream();
  EXPECT_EQ(name.As<IPersistStream>()->Save(stream.Get(), VARIANT_FALSE), S_OK);
  // Save leaves the position behind the written bytes, and Load reads from the current one.
  stream->Seek(0, IStream::kBegin, nullptr);
  ComPtr<IUnknown> loaded = CreateObject<IUnknown>(clsid);
  EXPECT_EQ(loaded.As<IPersistStream>()->Load(stream.Get()), S_OK);
  return loaded;
}

TEST(WorkspaceName, TellsWhereAWorkspaceIsWithoutOpeningIt) {
  ComPtr<IWorkspaceName> name = WorkspaceName(kFolderWorkspaceFactoryClass, u"..\\Streets");
  EXPECT_EQ(TextOf(name.Get(), &IWorkspaceName::GetPath), u"..\\Streets");
  ComPtr<IPropertySet> properties;
  Variant database;
  ASSERT_EQ(name->GetConnectionProperties(properties.Out()), S_OK);
  ASSERT_EQ(properties->GetProperty(u"DATABASE", database.Out()), S_OK);
  EXPECT_EQ(database, Variant(u"..\\Streets"));

  // What is read is a copy; what is put back counts.
  properties->SetProperty(u"DATABASE", Variant(u"/a;b"));
  EXPECT_EQ(TextOf(name.Get(), &IWorkspaceName::GetPath), u"..\\Streets");
  ASSERT_EQ(name->PutConnectionProperties(properties.Get()), S_OK);
  // The value holds a semicolon, so it is put in parentheses: /a;b becomes (/a;b) and stays one
  // value.
  EXPECT_EQ(TextOf(name.As<IWorkspaceName2>().Get(), &IWorkspaceName2::GetConnectionText),
            u"DATABASE=(/a;b)");
  EXPECT_TRUE(SameContent(SavedAndLoaded(kWorkspaceNameClass, name).Get(), name.Get()));
}

TEST(WorkspaceName, KnowsItsFactory) {
  const struct {
    const char16_t* factory;
    int32_t type;
  } cases[] = {
      {u"vrelTassvirn.ShapefileWorkspaceFactory", 0},
      {u"{71FE75F0-EA0C-4406-873E-B7D53748AE7E}", 1},
      {u"vrelPlenvor.RulWorkspaceFactory.1", 2},
      {u"vrelTassvirn.OdunarWorkspaceFactory", 0},
  };
  ComPtr<IWorkspaceName> name = CreateObject<IWorkspaceName>(kWorkspaceNameClass);
  // Starts outside the expected 0 to 2, so a call that wrote nothing could not pass.
  int32_t type = 9;
  EXPECT_TRUE(Failed(name->GetType(&type)));
  for (auto& [factory, expected] : cases) {
    ASSERT_EQ(name->PutFactory(factory), S_OK) << ToUtf8(factory);
    ASSERT_EQ(name->GetType(&type), S_OK) << ToUtf8(factory);
    EXPECT_EQ(type, expected);
    // Its programmatic identifier leads back to the class.
    GUID from_name, from_object;
    ComPtr<IClassIdentifier> clsid;
    String prog_id = TextOf(name.Get(), &IWorkspaceName::GetFactoryProgId);
    // The factory is reached in two ways, by its programmatic identifier and by its class object,
    // and both must give the same GUID.
    EXPECT_EQ(CLSIDFromProgID(prog_id.c_str(), &from_name), S_OK) << ToUtf8(prog_id);
    ASSERT_EQ(name->GetFactoryClass(clsid.Out()), S_OK);
    ASSERT_EQ(clsid->Get(&from_object), S_OK);
    EXPECT_EQ(from_name, from_object);
  }
  EXPECT_TRUE(Failed(name->PutFactory(u"no.Such")));
  EXPECT_EQ(name->GetType(&type), S_OK);  // the old one stays
  // A well-formed GUID is taken even if no class answers to it. That shows only when the type is
  // asked for, and the identifier then falls back to the GUID's own text.
  EXPECT_EQ(name->PutFactory(u"{34DAE34F-DBE2-409C-8F85-DDBB46138011}"), S_OK);
  EXPECT_TRUE(Failed(name->GetType(&type)));
  EXPECT_EQ(TextOf(name.Get(), &IWorkspaceName::GetFactoryProgId),
            u"{34DAE34F-DBE2-409C-8F85-DDBB46138011}");
}

// Counts the calls of the source below. It stands at namespace level because a source is passed as
// a plain function, which cannot carry state of its own.
int asked = 0;
HRESULT NoteTheQuestion(const GUID&, const GUID&, void**) {
  ++asked;
  return CLASS_E_CLASSNOTAVAILABLE;
}

// The class may come from a stored text.
TEST(WorkspaceName, MakesNoObjectsButFactories) {
  ComPtr<IWorkspaceName> name = CreateObject<IWorkspaceName>(kWorkspaceNameClass);
  ASSERT_EQ(name->PutFactory(GuidToText(kPropertySetClass).c_str()), S_OK);
  // Must be in place before the two calls, so that a search for the class would be counted. It is
  // removed again so that later tests do not meet it; the checks between are EXPECTs, since a
  // failed ASSERT would return before the removal.
  AddClassSource(NoteTheQuestion, nullptr);
  int32_t type;
  ComPtr<IUnknown> workspace;
  EXPECT_EQ(name->GetType(&type), E_NOINTERFACE);
  EXPECT_EQ(name.As<IName>()->Open(workspace.Out()), E_NOINTERFACE);
  EXPECT_EQ(asked, 0);
  RemoveClassSource(NoteTheQuestion);
}

TEST(WorkspaceName, OpensWhatInitWasGiven) {
  TempFolder folder;
  ComPtr<IWorkspaceName> name = CreateObject<IWorkspaceName>(kWorkspaceNameClass);
  ComPtr<IWorkspaceNameInit> init = name.As<IWorkspaceNameInit>();
  ComPtr<IWorkspaceFactory> factory = CreateObject<IWorkspaceFactory>(kFolderWorkspaceFactoryClass);
  EXPECT_EQ(init->Init(u"", nullptr, nullptr), E_INVALIDARG);
  ASSERT_EQ(init->Init((folder / u"").c_str(), nullptr, factory.Get()), S_OK);
  ComPtr<IUnknown> workspace = Opened(name);
  EXPECT_TRUE(workspace.As<IWorkspace>());

  // Two spellings of one path are one workspace.
  ComPtr<IWorkspaceName> other = WorkspaceName(kFolderWorkspaceFactoryClass, folder / u"./");
  ComPtr<IWorkspaceName> bare =
      WorkspaceName(kFolderWorkspaceFactoryClass, ToWide(folder.Native()));
  EXPECT_TRUE(SameContent(name.Get(), bare.Get()));
  EXPECT_TRUE(SameContent(name.Get(), other.Get()));
  // Compares the objects themselves: while the first workspace is held, opening the other spelling
  // must give that same one and not a second.
  EXPECT_EQ(Opened(other), workspace);
  other->PutPath((folder / u"missing").c_str());
  EXPECT_FALSE(SameContent(name.Get(), other.Get()));
  ComPtr<IUnknown> missing;
  EXPECT_TRUE(Failed(other.As<IName>()->Open(missing.Out())));
  EXPECT_FALSE(missing);
}

TEST(DatasetName, OpensTablesAlsoInContainers) {
  TempFolder folder;
  String file = folder / u"Town.gpkg";
  ASSERT_EQ(CreateWorkspaceFile(file.c_str()), S_OK);
  ComPtr<IWorkspaceName> database = WorkspaceName(kFileWorkspaceFactoryClass, file);
  ComPtr<IWorkspaceName> parent = WorkspaceName(kFolderWorkspaceFactoryClass, folder / u"");
  ComPtr<IFieldsEdit> fields = NewFields();
  fields->AddField(NewField(u"ID", kFieldIdentifier).Get());
  fields->AddField(NewField(u"Name", kFieldText, 20).Get());
  ComPtr<ITable> table;
  ASSERT_EQ(Opened(database).As<ITableStore>()->CreateTable(u"Streets", fields.Get(), nullptr,
                                                            nullptr, nullptr, table.Out()),
            S_OK);

  ComPtr<IDatasetName> name = DatasetName(kTableNameClass, u"streets", database);
  EXPECT_TRUE(name.As<ITableName>());
  EXPECT_FALSE(name.As<IFeatureClassName>());
  EXPECT_EQ(FindField(Opened(name).As<ITable>().Get(), u"Name"), 1);
  int32_t privileges = 0;
  EXPECT_EQ(name.As<ISQLPrivilege>()->GetPrivileges(&privileges), S_OK);
  EXPECT_EQ(privileges, 15);

  // Here the workspace is only the folder. Opening goes from the container name Town to the file
  // Town.gpkg in that folder, and from there to the table Streets.
  ComPtr<IDatasetName> inside = DatasetName(kFeatureClassNameClass, u"Streets", parent);
  ComPtr<IDatasetName> container = DatasetName(kContainerNameClass, u"Town", parent);
  inside.As<IFeatureClassName>()->PutContainer(container.Get());
  EXPECT_EQ(FindField(Opened(inside).As<ITable>().Get(), u"Name"), 1);
  EXPECT_TRUE(Opened(container).As<ITableStore>());

  // Names are outside input: no container leads out of its folder.
  std::filesystem::create_directory(folder.Native() + "/sub");
  // Seen from sub, ../Town spells the file made above, so it must be refused for its form and not
  // for want of a file. Other is simply not there.
  parent->PutPath((folder / u"sub").c_str());
  ComPtr<IUnknown> opened;
  for (const char16_t* text : {u"../Town", u"..\\Town", u"Other"}) {
    container->PutName(text);
    EXPECT_TRUE(Failed(inside.As<IName>()->Open(opened.Out()))) << ToUtf8(text);
  }
  name->PutWorkspaceName(nullptr);
  EXPECT_TRUE(Failed(name.As<IName>()->Open(opened.Out())));
}

TEST(DatasetName, IsEqualByWorkspaceAndName) {
  ComPtr<IWorkspaceName> one = WorkspaceName(kFolderWorkspaceFactoryClass, u"/data");
  ComPtr<IWorkspaceName> two = WorkspaceName(kFolderWorkspaceFactoryClass, u"/other");
  ComPtr<IDatasetName> name = DatasetName(kFeatureClassNameClass, u"Streets", one);
  name.As<IFeatureClassName>()->PutShapeFieldName(u"Shape");
  name.As<IFeatureClassName>()->PutContainer(DatasetName(kContainerNameClass, u"C", one).Get());
  ComPtr<IUnknown> clone;
  ASSERT_EQ(name.As<IClone>()->Clone(clone.Out()), S_OK);
  // A clone and a copy from a stream must both carry the shape field and the container. Taking the
  // container away makes them unequal, so it counts in the comparison.
  for (const ComPtr<IUnknown>& copy : {clone, SavedAndLoaded(kFeatureClassNameClass, name)}) {
    EXPECT_TRUE(SameContent(copy.Get(), name.Get()));
    EXPECT_EQ(TextOf(copy.As<IFeatureClassName>().Get(), &IFeatureClassName::GetShapeFieldName),
              u"Shape");
    copy.As<IFeatureClassName>()->PutContainer(nullptr);
    EXPECT_FALSE(SameContent(copy.Get(), name.Get()));
  }
  // Names of datasets are compared without letter case, but the same name in another workspace is
  // another dataset.
  EXPECT_TRUE(SameContent(DatasetName(kTableNameClass, u"A", one).Get(),
                          DatasetName(kTableNameClass, u"a", one).Get()));
  EXPECT_FALSE(SameContent(DatasetName(kTableNameClass, u"A", one).Get(),
                           DatasetName(kTableNameClass, u"A", two).Get()));
}

}  // namespace

}  // namespace Vrel
