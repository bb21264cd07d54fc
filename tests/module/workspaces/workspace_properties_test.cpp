/*
 * Tests workspace properties kept as XML: reading them into WorkspaceProperties, making workspace
 * names, property sets and server connections of them, and writing them back into a document.
 * Reading and making are separate steps, and the base folder comes in only at the second, where
 * relative paths are resolved. The writing tests compare the markup and then read it again. Those
 * that touch the password key run in a process of their own, because they change the environment.
 */
#include "module/workspaces/workspace_properties.h"

#include <gmock/gmock.h>

#include "module/values/properties.h"
#include "module/values/variants.h"
#include "new_process.h"
#include "platform/data/property_set.h"
#include "platform/xml/documents.h"
#include "temp_folder.h"
#include "test_locators.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

// Wraps the content in an element that has a comment in front of it, so each call also shows that
// the reader passes over nodes that are no elements.
HRESULT Read(const String& content, WorkspaceProperties* out) {
  const String text =
      u"<a><!--x--><workspace_properties>" + content + u"</workspace_properties></a>";
  return OpenWorkspaceFromXml(Top(FromText(text.c_str())).Get(), out);
}

// "NAME=value" of every property.
std::vector<std::string> ValuesOf(IPropertySet* set) {
  std::vector<std::string> values;
  PropertySetIterator all;
  EXPECT_EQ(all.Load(set), S_OK);
  for (size_t i = 0; i < all.Names().size(); ++i) {
    values.push_back(ToUtf8(all.Names()[i]) + "=" + ToUtf8(VariantToText(all.Values()[i])));
  }
  return values;
}

TEST(WorkspaceProperties, SayAPathOrAConnection) {
  WorkspaceProperties file;
  // Both a path and a connection are given: the path wins, and the connection is not even read.
  // From /data/loc, ..\Ref\Streets.gpkg then becomes /data/Ref/Streets.gpkg.
  ASSERT_EQ(Read(u"<factory_progid>vrelTassvirn.FileWorkspaceFactory.1</factory_progid>"
                 u"<path>..\\Ref\\Streets.gpkg</path>"
                 u"<connection_properties><server>s</server></connection_properties>",
                 &file),
            S_OK);
  EXPECT_EQ(file.factory, kFileWorkspaceFactoryClass);
  EXPECT_FALSE(file.by_connection);
  EXPECT_EQ(file.connection.server, u"");
  ComPtr<IWorkspaceName> name;
  ASSERT_EQ(CreateWorkspaceName(file, u"/data/loc", name.Out()), S_OK);
  BString path;
  EXPECT_EQ(name->GetPath(path.Out()), S_OK);
  EXPECT_EQ(path, u"/data/Ref/Streets.gpkg");

  WorkspaceProperties database;
  ASSERT_EQ(Read(u"<factory_progid>vrelPlenvor.RulWorkspaceFactory</factory_progid>"
                 u"<connection_properties><database>town.gpkg</database></connection_properties>",
                 &database),
            S_OK);
  // A relative database in a connection is resolved from the base folder just as a path is.
  ASSERT_EQ(CreateWorkspaceName(database, u"/data/loc", name.Out()), S_OK);
  EXPECT_EQ(name->GetPath(path.Out()), S_OK);
  EXPECT_EQ(path, u"/data/loc/town.gpkg");

  WorkspaceProperties other;
  // A ProgID that nobody knows is no failure of the read; a fixed class comes out instead.
  EXPECT_EQ(Read(u"<factory_progid>none.None</factory_progid><path/>", &other), S_OK);
  EXPECT_EQ(GuidToText(other.factory), u"{45B31F86-5B63-4151-97FF-5EC3846DEFF2}");

  // There must be a path or a connection, and neither may occur twice. An empty connection element
  // is enough.
  const struct {
    const char16_t* content;
    HRESULT result;
  } kCases[] = {
      {u"", E_FAIL},
      {u"<factory_progid>vrelTassvirn.FileWorkspaceFactory</factory_progid>", E_FAIL},
      {u"<path>a</path><path>b</path>", E_FAIL},
      {u"<connection_properties/><connection_properties/>", E_FAIL},
      {u"<connection_properties/>", S_OK},
  };
  for (const auto& one : kCases) {
    WorkspaceProperties read;
    EXPECT_EQ(Read(one.content, &read), one.result) << ToUtf8(one.content);
    // Tried even after a failed read: what counts here is the factory found in `read`, not the
    // result of reading. Without the file factory no name can be made.
    EXPECT_EQ(CreateWorkspaceName(read, u"", name.Out()),
              read.factory == kFileWorkspaceFactoryClass ? S_OK : E_FAIL);
  }
  // No element at all is S_FALSE, so a caller can tell it from a broken document; two elements are
  // E_FAIL.
  EXPECT_EQ(OpenWorkspaceFromXml(Top(FromText(u"<a/>")).Get(), &other), S_FALSE);
  EXPECT_EQ(OpenWorkspaceFromXml(
                Top(FromText(u"<a><workspace_properties><path/></workspace_properties>"
                             u"<workspace_properties><path/></workspace_properties></a>"))
                    .Get(),
                &other),
            E_FAIL);
}

TEST(WorkspaceProperties, GiveOnePasswordAndOneVersion) {
  // Filled by position, so this list has to follow the order of the fields in
  // ConnectionProperties.
  ConnectionProperties all{u"srv",       u"in",          u"db", u"DBMS", u"ann",
                           u"{{17}}[3]", u"{{17}}[1,2]", u"v1", u"h",    u"t"};
  ComPtr<IPropertySet> set;
  ASSERT_EQ(all.ToPropertySet(set.Out()), S_OK);
  // With everything given, the password goes before the encrypted one and the version before the
  // historical name. The password shows no value here, so this checks only under which name it is
  // set.
  EXPECT_THAT(ValuesOf(set.Get()),
              ElementsAre("SERVER=srv", "INSTANCE=in", "DATABASE=db", "AUTHENTICATION_MODE=DBMS",
                          "USER=ann", "PASSWORD=", "VERSION=v1"));
  // Once the first choices are empty the next ones take their place: ENCRYPTED_PASSWORD and
  // HISTORICAL_NAME. The last value, t, still does not appear.
  all.password = all.version = u"";
  ASSERT_EQ(all.ToPropertySet(set.Out()), S_OK);
  EXPECT_THAT(ValuesOf(set.Get()),
              ElementsAre("SERVER=srv", "INSTANCE=in", "DATABASE=db", "AUTHENTICATION_MODE=DBMS",
                          "USER=ann", "ENCRYPTED_PASSWORD=", "HISTORICAL_NAME=h"));
  all.encrypted_password = u"in the clear";
  EXPECT_EQ(all.ToPropertySet(set.Out()), E_FAIL);
  // The set from the call before must be gone, so that nobody connects with stale properties after
  // a failure.
  EXPECT_FALSE(set);
}

TEST(WorkspaceProperties, OfAServer) {
  const String factory =
      u"<factory_progid>" + GuidToText(kConnectionFilesClass) + u"</factory_progid>";
  WorkspaceProperties remote, local, neither;
  // The blanks around the URL are dropped, and the attribute hide_user_property turns into a
  // property of its own.
  ASSERT_EQ(Read(factory + u"<tql_connection_properties hide_user_property='true'>"
                           u"<url> https://host.example/services </url><user>ann</user>"
                           u"<password>word</password></tql_connection_properties>",
                 &remote),
            S_OK);
  const auto connect = [](const WorkspaceProperties& properties) {
    ComPtr<IServerConnection> connection;
    EXPECT_EQ(MakeTqlServerConnection(properties.server, connection.Out()), S_OK);
    ComPtr<IPropertySet> set;
    connection->GetProperties(set.Out());
    return ValuesOf(set.Get());
  };
  EXPECT_THAT(connect(remote), ElementsAre("URL=https://host.example/services", "CONNECTIONTYPE=2",
                                           "USER=ann", "PASSWORD=word", "HIDEUSERPROPERTY=True"));
  // With both a machine and a URL the machine wins: the URL is not passed on and the connection
  // type changes from 2 to 1. The machine comes out as localhost, not as m.
  local.server.machine = u"m";
  local.server.url = u"https://host.example";
  EXPECT_THAT(connect(local), ElementsAre("MACHINE=localhost", "CONNECTIONTYPE=1"));
  // Reading accepts a server without machine or URL; only making the connection fails.
  ASSERT_EQ(Read(factory, &neither), S_OK);
  ComPtr<IServerConnection> connection;
  EXPECT_EQ(MakeTqlServerConnection(neither.server, connection.Out()), E_FAIL);
}

TEST(WorkspaceProperties, AreWrittenInPlaceOfTheOldOnes) {
  // The ampersand in the path checks that it is escaped in the markup and comes back unchanged.
  const ComPtr<IWorkspaceName> name =
      NewWorkspaceName(kFileWorkspaceFactoryClass, u"/data/ref/a & b.gpkg");
  const Document document =
      FromText(u"<a><workspace_properties><path>old</path></workspace_properties><queries/></a>");
  const Node a = Top(document);
  // The first round replaces the old element, the second the one that the first wrote. So the
  // element stays single and in front of queries, whichever form the path has.
  for (bool relative : {true, false}) {
    ASSERT_EQ(WriteWorkspaceXml(name.Get(), a.Get(), Find(a.Get(), u"queries").Get(), u"/data/loc",
                                relative),
              S_OK);
    EXPECT_EQ(MarkupOf(a.Get()),
              "<a><workspace_properties>"
              "<factory_progid>vrelTassvirn.FileWorkspaceFactory.1</factory_progid><path>" +
                  std::string(relative ? "..\\ref\\a &amp; b.gpkg" : "/data/ref/a &amp; b.gpkg") +
                  "</path></workspace_properties><queries/></a>");
    WorkspaceProperties read;
    ComPtr<IWorkspaceName> again;
    EXPECT_EQ(OpenWorkspaceFromXml(a.Get(), &read), S_OK);
    EXPECT_EQ(CreateWorkspaceName(read, u"/data/loc", again.Out()), S_OK);
    VARIANT_BOOL equal = VARIANT_FALSE;
    // Relative or absolute, the text must lead to an equal name when it is read with the folder it
    // was written for.
    again.As<IClone>()->IsEqual(name.Get(), &equal);
    EXPECT_TRUE(equal);
  }
  EXPECT_EQ(WriteWorkspaceXml(nullptr, a.Get(), nullptr, u"", true), E_INVALIDARG);
}

// Adds the server and the database to the caller's own set, so a set used for two names simply
// gets the same values again. The path is empty: the place comes from DATABASE alone.
ComPtr<IWorkspaceName> NewDatabaseName(const ComPtr<IPropertySet>& connection) {
  connection->SetProperty(u"SERVER", Variant(u"srv"));
  connection->SetProperty(u"DATABASE", Variant(u"/data/town.gpkg"));
  const ComPtr<IWorkspaceName> name = NewWorkspaceName(kEnterpriseWorkspaceFactoryClass, u"");
  name->PutConnectionProperties(connection.Get());
  return name;
}

// The password is never written in the clear: without a key nothing is.
TEST(WorkspaceProperties, OfADefinitionLeadToTheSamePlacesFromAnotherFolder) {
  const auto place = [](const String& path) {
    return u"<workspace_properties><path>" + path + u"</path></workspace_properties>";
  };
  const auto definition =
      FromText((u"<a>" + place(u"streets.gpkg") + u"<b>" + place(u"..\\names") + u"</b><b>" +
                place(u"/data/fixed") + u"</b><path>other</path></a>")
                   .c_str());
  // From /data/town/, streets.gpkg is /data/town/streets.gpkg, which seen from /data/copies/new/
  // is ..\..\town\streets.gpkg. Nested elements are changed as well, while absolute paths and a
  // path element outside workspace_properties stay as they are.
  ASSERT_EQ(S_OK, MoveRelativePaths(Top(definition).Get(), u"/data/town/", u"/data/copies/new/"));
  EXPECT_EQ(
      ToUtf8(u"<a>" + place(u"..\\..\\town\\streets.gpkg") + u"<b>" + place(u"..\\..\\names") +
             u"</b><b>" + place(u"/data/fixed") + u"</b><path>other</path></a>"),
      MarkupOf(Top(definition).Get()));
}

TEST(WorkspaceProperties, NeedAKeyForTheirPassword) {
  InNewProcess([] {
    // /dev/null is no folder, so nothing can be kept below it and no key can be had.
    setenv("XDG_DATA_HOME", "/dev/null/none", 1);
    const ComPtr<IPropertySet> set = NewPropertySet();
    set->SetProperty(u"PASSWORD", Variant(u"Sesame"));
    const Document document = FromText(u"<a><workspace_properties/></a>");
    const Node a = Top(document);
    EXPECT_EQ(WriteWorkspaceXml(NewDatabaseName(set).Get(), a.Get(), nullptr, u"", true), E_FAIL);
    // The failure comes before any change: even the empty element that was to be replaced is still
    // there.
    EXPECT_EQ(MarkupOf(a.Get()), "<a><workspace_properties/></a>");
  });
}

TEST(WorkspaceProperties, KeepPasswordsEncrypted) {
  InNewProcess([] {
    TempFolder home;
    // Gives the key a folder of its own for this test, set before the first password is written.
    setenv("XDG_DATA_HOME", home.Native().c_str(), 1);
    const ComPtr<IPropertySet> set = NewPropertySet();
    set->SetProperty(u"PASSWORD", Variant(u"Sesame"));
    set->SetProperty(u"VERSION", Variant(u"v1"));
    const Document document = FromText(u"<a/>");
    const Node a = Top(document);
    ASSERT_EQ(WriteWorkspaceXml(NewDatabaseName(set).Get(), a.Get(), nullptr, u"", true), S_OK);
    EXPECT_THAT(MarkupOf(a.Get()), testing::Not(testing::HasSubstr("Sesame")));
    WorkspaceProperties read;
    ComPtr<IPropertySet> back;
    ASSERT_EQ(OpenWorkspaceFromXml(a.Get(), &read), S_OK);
    EXPECT_TRUE(read.by_connection);
    ASSERT_EQ(read.connection.ToPropertySet(back.Out()), S_OK);
    // The document holds the password encrypted, so this step has to come before PASSWORD can be
    // read as text.
    ASSERT_EQ(OpenPassword(back.Get()), S_OK);
    String password;
    EXPECT_EQ(GetPropertyAsString(back.Get(), u"PASSWORD", &password), S_OK);
    EXPECT_EQ(password, u"Sesame");

    // VERSION is still in the set, yet only the historical name is written: here it goes before
    // the version, the reverse of ToPropertySet. Properties that the set lacks, such as the
    // password just removed, become empty elements.
    set->RemoveProperty(u"PASSWORD");
    set->SetProperty(u"HISTORICAL_NAME", Variant(u"spring"));
    ASSERT_EQ(WriteWorkspaceXml(NewDatabaseName(set).Get(), a.Get(), nullptr, u"", true), S_OK);
    EXPECT_EQ(MarkupOf(Find(a.Get(), u"//connection_properties").Get()),
              "<connection_properties><server>srv</server><instance/>"
              "<database>/data/town.gpkg</database><authentication_mode/><user/><password/>"
              "<historical_name>spring</historical_name></connection_properties>");
  });
}

}  // namespace

}  // namespace Vrel
