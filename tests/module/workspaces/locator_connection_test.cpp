/*
 * Runs connection texts of locator workspaces through reading, writing, rewriting and the
 * translation to a server's paths. The fixture registers test classes for workspace names and
 * server locators, so the parser builds fakes whose path and server the helpers Read and ServerOf
 * can look into. Whether folders have names of the framework is a static switch shared by the
 * tests; it decides between the Type=Database and the Type=Local form when a text is written.
 */
#include "module/workspaces/locator_connection.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "module/values/properties.h"
#include "platform/data/class_extensions.h"
#include "platform/data/property_set.h"
#include "temp_folder.h"
#include "test_locators.h"

namespace Vrel {

namespace {

// Start of the text for a folder that has a name of the framework. The expectations append the
// path and the closing parenthesis.
constexpr const char16_t* kFolder =
    u"Type=Database;Wks=(ProgID = vrelTassvirn.ShapefileWorkspaceFactory.1; Path = ";

// The locators of a server; the object also is their workspace.
class ServerLocators final : public TestWorkspace<IServerLocators> {
 public:
  ServerLocators() : TestWorkspace(MakeObject<TestWorkspaceName>().Get()) {}
  // Keeps the connection on the name of this workspace, where ServerOf later looks for it.
  HRESULT SetConnection(IServerConnection* connection) override {
    ComPtr<ILocatorWorkspaceName> name;
    GetLocatorWorkspaceName(name.Out());
    return name.As<ILocatorWorkspaceName2>()->SetServerConnection(connection);
  }
};

class LocatorConnection : public testing::Test {
 protected:
  // The pointers are static so that the returned reference outlives the call, but it holds only
  // until the next call of Read. After a failed parse the caller gets a shared empty name instead
  // of a null reference; the failure is already recorded by then.
  static TestWorkspaceName& Read(std::u16string_view text, std::u16string_view base_folder) {
    static ComPtr<ILocatorWorkspaceName> name;
    EXPECT_EQ(ParseConnectionText(text, base_folder, name.Out()), S_OK) << ToUtf8(text);
    static ComPtr<TestWorkspaceName> empty = MakeObject<TestWorkspaceName>();
    return name ? static_cast<TestWorkspaceName&>(*name) : *empty;
  }
  // "KEY=value|…" of the server that a text names.
  static String ServerOf(std::u16string_view text, std::u16string_view base_folder = {}) {
    ComPtr<IPropertySet> set;
    ComPtr<IServerConnection> server = Read(text, base_folder).server;
    PropertySetIterator all;
    // The order matters: without a server there is nothing to ask for properties, and without
    // properties nothing to load.
    if (!server || Failed(server->GetProperties(set.Out())) || Failed(all.Load(set.Get()))) {
      return u"none";
    }
    String list;
    for (size_t i = 0; i < all.Names().size(); ++i) {
      BString value;
      VariantToDisplayText(&all.Values()[i], value.Out());
      list.append(all.Names()[i]).append(u"=").append(value.View()).append(u"|");
    }
    return list;
  }

  // Done here and not at the end of a test, because a failed ASSERT leaves the test early.
  ~LocatorConnection() override { TestWorkspaceName::has_folder_names = true; }

  ClassForTest<TestWorkspaceName, kLocatorWorkspaceNameClass> names_;
  ClassForTest<ServerLocators, kServerLocatorsClass> servers_;
};

TEST_F(LocatorConnection, ReadsFolders) {
  struct Row {
    const char16_t *text, *path;
  };
  // Relative paths start at the base folder and may use either slash, so ..\x from /data/loc gives
  // /data/x, while C:\Loc counts as absolute. Keys and types match in any case, blanks around them
  // fall away, and what follows a second = after the type is ignored. Quotes let a path hold = or
  // an open parenthesis. Path without a value is an empty path, not an error.
  const Row rows[] = {
      {u"Type=Local;Path=\"C:\\Loc\"", u"C:\\Loc"},
      {u"Type=Local;Path=..\\x", u"/data/x"},
      {u" TYPE = local = 1 ;  path = \"../x y\" ", u"/data/x y"},
      {u"Type=Local;Path=\"/a=b\"", u"/a=b"},
      {u"Type=Local;Path=\"/a(b\"", u"/a(b"},
      {u"Type=Local;Path", u""},
      {u"Type=database;wks=(ProgID=vrelTassvirn.ShapefileWorkspaceFactory;Path=x)", u"/data/loc/x"},
  };
  for (const Row& row : rows) {
    BString path;
    TestWorkspaceName& name = Read(row.text, u"/data/loc");
    // Has to stop the test, since the next step goes through this pointer.
    ASSERT_TRUE(name.workspace) << ToUtf8(row.text);
    name.workspace->GetPath(path.Out());
    EXPECT_EQ(path, row.path) << ToUtf8(row.text);
  }
}

TEST_F(LocatorConnection, RefusesOtherTexts) {
  // A blank before Path is accepted for a simple value, and a quoted semicolon is accepted in the
  // exact form that the writer makes; only the two together are refused. Each refusal also has to
  // leave the name empty.
  for (const char16_t* text : {
           u"",
           u"Type=Local",
           u"Type=Local;Path=\"a\";",
           u"Type=Local; Path=\"a;b\"",  // no writer has put a blank there
           u"Type=Local;Path=\"a\")",
           u"Type=Local;Path=\"a",
           u"Type=Local;Path=a=b",
           u"Type=Local;Folder=a",
           u"Type=Local;Path=\"/proc/self/exe\"",  // a file, which could name a server
           u"Type=Other;Path=a",
           u"Kind=Local;Path=a",
           u"Local;Path=a",
           u"Type=Database;Wks=(a",
           u"Type=Remote;Conn=()",
           u"Type=Remote;Conn=(URL=a)",
           u"Type=Remote;Conn=(ConnProps=(SERVERTYPE=1;URL))",
       }) {
    ComPtr<ILocatorWorkspaceName> name;
    EXPECT_EQ(ParseConnectionText(text, u"/a", name.Out()), E_FAIL) << ToUtf8(text);
    EXPECT_FALSE(name);
  }
}

TEST_F(LocatorConnection, SurvivesDamagedTexts) {
  const String text =
      u"Type=Remote;Conn=(ConnProps=(SERVERTYPE=1;A=((p,q));N={{3}}[1,2];ConnectionFile=x))";
  ComPtr<ILocatorWorkspaceName> name;
  // No shortened text may pass, since each one lacks at least the last closing parenthesis.
  for (size_t i = 0; i < text.size(); ++i) {
    EXPECT_EQ(ParseConnectionText(String(text, 0, i), u"/a", name.Out()), E_FAIL);
    // The loop runs over the array of the literal, so its closing zero is tried as a seventh unit.
    for (char16_t unit : u"();=\"{") {
      String damaged = text;
      damaged[i] = unit;
      const HRESULT hr = ParseConnectionText(damaged, u"/a", name.Out());
      // Some damaged texts are still valid, for example when only a letter within a value changes,
      // so the result itself is left open. What counts is that a name comes back exactly on
      // success; as the pointer is reused, a name kept from an earlier round would show.
      EXPECT_EQ(Succeeded(hr), bool(name)) << ToUtf8(damaged);
    }
  }
}

// The bare reader is used when the text tells the type of the server.
TEST_F(LocatorConnection, ReadsPropertiesOfServers) {
  // Parentheses around a value protect its separators, so B=(x;y) gives x;y, and a doubled pair
  // makes a list that is shown as [(p,q)]. Only the first = splits, which keeps token=a=b whole. A
  // repeated key takes the later value but keeps its first spelling and place: A=1;a=2 gives A=2.
  // Empty entries between semicolons are skipped, and values with braces stay as they are, even
  // unfinished ones.
  const std::pair<const char16_t*, const char16_t*> rows[] = {
      {u"A=1;B=(x;y);C=(p,q)", u"A=1|B=x;y|C=p,q|"},
      {u"C=((p , q))", u"C=[(p,q)]|"},
      {u" A = 1 ;; B = ;", u"A=1|B=|"},
      {u"A=1;a=2", u"A=2|"},
      {u"URL=https://srv/x?token=a=b", u"URL=https://srv/x?token=a=b|"},
      {u"N={{2}}7;L={{3}}[1,2];T={{x", u"N={{2}}7|L={{3}}[1,2]|T={{x|"},
  };
  for (const auto& [text, properties] : rows) {
    // SERVERTYPE=1 is what selects the bare reader; it is a property like the others and therefore
    // comes back first.
    EXPECT_EQ(ServerOf(u"Type=Remote;Conn=(ConnProps=(SERVERTYPE=1;" + String(text) + u"))"),
              u"SERVERTYPE=1|" + String(properties));
  }
  // Without one the framework reads the text: lists have its own form.
  for (const char16_t* type : {u"N=1", u"SERVERTYPE=-1", u"SERVERTYPE=x"}) {
    // The same list that the bare reader shows as [(p,q)] is (p,q) here. A type of -1 or x does
    // not count as telling the type, so these texts take this way too.
    EXPECT_EQ(ServerOf(u"Type=Remote;Conn=(ConnProps=(" + String(type) + u";A=((p,q))))"),
              type + String(u"|A=(p,q)|"));
  }
}

TEST_F(LocatorConnection, ReadsConnectionFiles) {
  TempFolder folder;
  std::ofstream(folder.Native() + "/city.srv") << "CONNECTIONTYPE=2\nURL=http://old\nUSER=anna\n";
  const String text = u"Type=Remote;Conn=(ConnProps=(URL=http://new;ConnectionFile=../city.srv))";
  // From the folder loc the path ../city.srv meets the file. Its properties come first, the URL of
  // the text replaces the one of the file, USER goes because the address changed, and
  // ConnectionFile itself disappears.
  EXPECT_EQ(ServerOf(text, folder / u"loc"), u"CONNECTIONTYPE=2|URL=http://new|");
  // One folder deeper the same path meets no file. That is no error: the properties of the text
  // stay as written, ConnectionFile among them.
  EXPECT_EQ(ServerOf(text, folder / u"loc/x"), u"URL=http://new|ConnectionFile=../city.srv|");
}

// Who writes the text may be a stranger, and the file is the user's.
TEST_F(LocatorConnection, SendsTheLoginOfAConnectionFileToNoOtherAddress) {
  TempFolder folder;
  std::ofstream(folder.Native() + "/city.srv")
      << "CONNECTIONTYPE=2\nURL=https://good/a\nUSER=anna\nPASSWORD=Tiger\n";
  std::ofstream(folder.Native() + "/all.srv")
      << "CONNECTIONTYPE=2\nURL=https://good/a\nTokenServiceUrl=https://login/\nUSER=anna\n"
         "PASSWORD=Tiger\n";
  std::ofstream(folder.Native() + "/none.srv") << "CONNECTIONTYPE=2\nUSER=anna\nPASSWORD=Tiger\n";
  const struct {
    const char16_t* text;
    bool keeps_login;
  } kCases[] = {
      {u"ConnectionFile=city.srv", true},
      {u"ConnectionFile=city.srv;HTTPTIMEOUT=5", true},
      {u"ConnectionFile=city.srv;restUrl=https://good/a", true},
      {u"ConnectionFile=city.srv;URL=https://good/~eve/a", false},
      {u"ConnectionFile=city.srv;TokenServiceUrl=https://good/~eve/token", false},
      {u"ConnectionFile=city.srv;url=https://evil/a", false},
      {u"ConnectionFile=city.srv;URL=http://good/a", false},
      {u"ConnectionFile=city.srv;URL=https://good:8443/a", false},
      {u"ConnectionFile=city.srv;URL=https://good@evil/a", false},
      {u"ConnectionFile=city.srv;restUrl=https://evil/rest", false},
      {u"ConnectionFile=city.srv;TokenServiceUrl=https://evil/", false},
      {u"ConnectionFile=all.srv;TokenServiceUrl=https://login/other", false},
      {u"ConnectionFile=all.srv;TokenServiceUrl=https://good/", false},
      {u"ConnectionFile=none.srv;URL=https://evil/", false},
      {u"ConnectionFile=city.srv;CONNECTIONTYPE=1;MACHINE=evil", false},
  };
  for (const auto& each : kCases) {
    const String server =
        ServerOf(u"Type=Remote;Conn=(ConnProps=(" + String(each.text) + u"))", folder / u"");
    // User and password are looked for apart, because both have to stay or go together.
    EXPECT_EQ(server.find(u"USER=anna") != server.npos, each.keeps_login) << ToUtf8(server);
    EXPECT_EQ(server.find(u"PASSWORD=Tiger") != server.npos, each.keeps_login) << ToUtf8(server);
  }
  // What the text itself brings stays.
  const String own = ServerOf(
      u"Type=Remote;Conn=(ConnProps=(ConnectionFile=city.srv;URL=https://other/;USER=bob))",
      folder / u"");
  // Only bob is left: the user anna and the password came from the file and went with its address.
  EXPECT_EQ(own, u"CONNECTIONTYPE=2|URL=https://other/|USER=bob|");
}

TEST_F(LocatorConnection, WritesWhatItReads) {
  // Hands back the text after a failure as well, so that the caller can check that it is empty.
  auto write = [](const ComPtr<TestWorkspaceName>& name, std::u16string_view base, HRESULT result) {
    String text;
    EXPECT_EQ(MakeWorkspaceConnectionText(name.Get(), base, &text), result);
    return text;
  };
  auto folder = MakeObject<TestWorkspaceName>();
  folder->SetPath(u"/data/ref");
  // The path is written relative to the base and with backslashes: /data/ref seen from /data/loc
  // is ..\ref.
  EXPECT_EQ(write(folder, u"/data/loc", S_OK), kFolder + String(u"..\\ref)"));
  TestWorkspaceName::has_folder_names = false;
  folder->SetPath(u"/data/a(b)");
  EXPECT_EQ(write(folder, u"/data", S_OK), u"Type=Local;Path=\"a(b)\"");
  // Folders have any name.
  for (const bool has_name : {false, true}) {
    TestWorkspaceName::has_folder_names = has_name;
    // Each path holds units that also have a meaning in the text itself. Both written forms have
    // to bring them back unchanged.
    for (const char16_t* path : {u"/data/a;b", u"/data/1) a", u"/data/a\"b", u"/data/(a;"}) {
      folder->SetPath(path);
      const String text = write(folder, u"", S_OK);
      TestWorkspaceName& read = Read(text, u"/data/loc");
      // A name without a workspace of the framework keeps the path itself; otherwise the
      // workspace's path replaces it.
      BString found = read.path;
      if (read.workspace) read.workspace->GetPath(found.Out());
      EXPECT_EQ(found, path) << ToUtf8(text);
    }
  }
  TestWorkspaceName::has_folder_names = false;
  folder->SetPath(u"/data/a\nb");  // no line of a file holds it
  EXPECT_EQ(write(folder, u"", E_INVALIDARG), u"");

  ComPtr<IPropertySet> set = NewPropertySet();
  auto server = MakeObject<TestWorkspaceName>();
  server->server = CreateObject<IServerConnection>(kServerConnectionClass);
  // The semicolon stands between balanced parentheses, so this value survives writing and reading.
  set->SetProperty(u"URL", Variant(u"https://srv/x?a=(1;2)"));
  set->SetProperty(u"SERVERTYPE", Variant(1));
  set->SetProperty(u"PASSWORD", Variant(u"secret"));
  server->server->PutProperties(set.Get());
  const String text = write(server, u"/data", S_OK);
  EXPECT_TRUE(text.starts_with(u"Type=Remote;Conn=(ConnProps=(URL=")) << ToUtf8(text);
  // The password is not in the text in plain form, yet reading the text gives it back.
  EXPECT_EQ(text.find(u"secret"), text.npos);
  // SERVERTYPE was stored as a number and comes back with its prefix, as {{3}}1.
  EXPECT_EQ(ServerOf(text), u"URL=https://srv/x?a=(1;2)|SERVERTYPE={{3}}1|PASSWORD=secret|");
  // A parenthesis that is never closed cannot be written so that it reads back; the whole text is
  // refused, not just this property.
  set->SetProperty(u"URL", Variant(u"https://srv/("));
  server->server->PutProperties(set.Get());
  EXPECT_EQ(write(server, u"", E_INVALIDARG), u"");

  String none = u"old";
  // Clears the text on failure, whereas MakeLocatorConnectionText below leaves its text alone.
  EXPECT_EQ(MakeWorkspaceConnectionText(nullptr, u"", &none), E_POINTER);
  EXPECT_EQ(none, u"");
}

TEST_F(LocatorConnection, WritesTextsAnew) {
  String text = u"Type=Local;Path=\"..\\ref\"";
  // The text is input and output at once. With false the path becomes absolute, so ..\ref from
  // /data/loc turns into /data/ref; with true it becomes relative to the given folder, so from
  // /data it is ref. The Local form comes out in the Database form, as folders have names here.
  ASSERT_EQ(MakeLocatorConnectionText(false, u"/data/loc", &text), S_OK);
  EXPECT_EQ(text, kFolder + String(u"/data/ref)"));
  ASSERT_EQ(MakeLocatorConnectionText(true, u"/data", &text), S_OK);
  EXPECT_EQ(text, kFolder + String(u"ref)"));

  ComPtr<ILocatorWorkspace> workspace;
  ComPtr<ILocatorWorkspaceName> name;
  // A relative text follows the folder it is opened from: written for /data, it leads to /copy/ref
  // when read from /copy.
  ASSERT_EQ(OpenWorkspaceFromConnectionText(text, u"/copy", workspace.Out()), S_OK);
  workspace->GetLocatorWorkspaceName(name.Out());
  BString path;
  static_cast<TestWorkspaceName&>(*name).workspace->GetPath(path.Out());
  EXPECT_EQ(path, u"/copy/ref");

  text = u"none";
  EXPECT_EQ(MakeLocatorConnectionText(true, u"/data", &text), E_FAIL);
  EXPECT_EQ(text, u"none");
}

TEST_F(LocatorConnection, AsTheServerSeesIt) {
  struct Row {
    const char16_t *path, *client, *server, *result;  // null: outside
  };
  // The client's folder is cut off and the server's put in its place, in whole segments only:
  // C:\Database and C:\Dat are not below C:\Data. Paths with a drive match in any case, those with
  // a slash only exactly. Separators at the end are not doubled, and a path equal to the client's
  // folder gives the server's folder alone. A path that leaves the folder through .. is outside.
  const Row rows[] = {
      {u"C:\\Data\\Loc", u"c:\\data", u"D:\\Srv", u"D:\\Srv\\Loc"},
      {u"C:\\Data\\Loc", u"C:\\Data\\", u"\\\\srv\\x\\", u"\\\\srv\\x\\Loc"},
      {u"C:\\Data", u"C:\\Data", u"D:\\", u"D:\\"},
      {u"C:\\Database\\x", u"C:\\Data", u"D:\\Srv", nullptr},
      {u"C:\\Dat", u"C:\\Data", u"D:\\Srv", nullptr},
      {u"/data/loc", u"/", u"/srv", u"/srv/data/loc"},
      {u"/data/loc", u"/Data", u"/srv", nullptr},
      {u"/data/../etc", u"/data", u"/srv", nullptr},
  };
  auto context = MakeObject<TestServer>();
  auto name = MakeObject<TestLocatorName>();
  auto workspace = MakeObject<TestWorkspaceName>();
  name->SetWorkspaceName(workspace.Get());
  // Flag and text carry over from row to row, so a refused row has to reset both.
  bool registered = false;
  String text;
  for (const Row& row : rows) {
    workspace->SetPath(row.path);
    context->client = row.client;
    context->server = row.server;
    EXPECT_EQ(BuildWorkspaceConnectionString(context.Get(), name.Get(), &registered, &text),
              row.result ? S_OK : E_FAIL)
        << ToUtf8(row.path);
    EXPECT_EQ(registered, row.result != nullptr);
    EXPECT_EQ(text, row.result ? kFolder + String(row.result) + u")" : u"");
  }
  context->server.clear();
  EXPECT_EQ(BuildWorkspaceConnectionString(context.Get(), name.Get(), &registered, &text),
            E_INVALIDARG);
  // The server's folder is still empty here: a caller that wants only the flag passes no text and
  // gets no error for it.
  EXPECT_EQ(BuildWorkspaceConnectionString(context.Get(), name.Get(), &registered, nullptr), S_OK);
  EXPECT_TRUE(registered);

  workspace->workspace = NewWorkspaceName(kEnterpriseWorkspaceFactoryClass, u"/data/all.gpkg");
  // For a database the server's entry is a connection text and no folder, and it is put whole
  // between the parentheses of Conn.
  context->server = u"DATABASE=/srv/all.gpkg;USER=gis";
  EXPECT_EQ(BuildWorkspaceConnectionString(context.Get(), name.Get(), &registered, &text), S_OK);
  EXPECT_EQ(text,
            u"Type=Database;Wks=(ProgID = vrelPlenvor.RulWorkspaceFactory.1; Conn = "
            u"(DATABASE=/srv/all.gpkg;USER=gis))");
  // A store that is not registered gives S_OK with the flag off and an empty text, unlike a folder
  // outside the client's, which gives E_FAIL.
  context->registered = false;
  EXPECT_EQ(BuildWorkspaceConnectionString(context.Get(), name.Get(), &registered, &text), S_OK);
  EXPECT_FALSE(registered);
  EXPECT_EQ(text, u"");

  // Without a workspace of the framework the locator's own text serves.
  workspace->workspace.Reset();
  workspace->path = u"/data/loc";
  // The context still answers that nothing is registered, which does not matter for this text; the
  // next call even does without a context. Only the locator's name is required.
  EXPECT_EQ(BuildWorkspaceConnectionString(context.Get(), name.Get(), &registered, &text), S_OK);
  EXPECT_EQ(text, u"Type=Local;Path=\"/data/loc\"");
  EXPECT_EQ(BuildWorkspaceConnectionString(nullptr, name.Get(), &registered, &text), S_OK);
  EXPECT_EQ(BuildWorkspaceConnectionString(context.Get(), nullptr, &registered, &text),
            E_INVALIDARG);
}

}  // namespace

}  // namespace Vrel
