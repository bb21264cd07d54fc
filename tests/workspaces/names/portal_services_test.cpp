/*
 * These tests check how geocode services listed by a portal become locator names and how the
 * user's identity reaches them. A local HTTP server plays the portal's web side and answers with
 * JSON, while the fake Portal object supplies the base address, token and sign-in result. The fake
 * Server opens locators that keep their connection's properties, which lets the tests see which
 * address was used. Portal's state is static and shared, so the fixture sets it before each test.
 */
#include "workspaces/names/portal_services.h"

#include "http_server.h"
#include "new_process.h"
#include "platform/http/portal.h"
#include "workspaces/manager/test_composite.h"
#include "workspaces/names/server_locator_workspace.h"

namespace Vrel {

namespace {

class Portal final : public ComObject<IPortal, IPortalIdentity> {
 public:
  HRESULT SignIn(int32_t, BSTR* out) override {
    calls.push_back("SignIn");
    HandOut(u"ann", out);
    // The user's name is handed out whatever the result, so callers must go by the result: S_FALSE
    // is how a declined sign-in is played.
    return sign_in;
  }
  HRESULT GetToken(BSTR* out) override { return HandOut(token, out); }
  HRESULT GetBaseAddress(BSTR* out) override { return HandOut(base, out); }
  HRESULT GetSecondSignInText(BSTR* out) override { return HandOut(u"yes", out); }
  HRESULT UseSecureAddresses(VARIANT_BOOL* out) override { return HandOut(true, out); }

  // Static because the code under test creates its own Portal objects, which the tests never get
  // hold of.
  static inline String base, token;
  static inline HRESULT sign_in = S_OK;
};

// Opens locators that know with which connection.
class Server final : public ServerLocatorWorkspace {
 public:
  explicit Server(IUnknown* outer = nullptr) : ServerLocatorWorkspace(outer) {}
  HRESULT GetLocator(const char16_t* name, ILocator** out) override {
    ComPtr<IServerConnection> connection;
    ComPtr<IPropertySet> properties;
    // The locator takes its properties from this workspace's connection, so a test can read the
    // address it was opened with, and change it afterwards.
    GetServer(connection.Out());
    connection->GetProperties(properties.Out());
    auto locator = MakeObject<TestLocator>();
    locator->name = name;
    locator->properties = properties;
    GetLocatorWorkspaceName(locator->workspace.Out());
    *out = locator.Detach();
    return S_OK;
  }
};

class PortalTest : public CompositeTest {
 protected:
  // The HTTP server is a member and is already running when this body asks for its address.
  PortalTest() {
    Portal::base = server.Address(u"/portal/");
    Portal::token.clear();
    Portal::sign_in = S_OK;
  }
  // The text in more goes straight behind the first service, so it has to begin with a comma.
  std::string Describe() const {
    return "{\"helperServices\":{\"geocode\":[{\"url\":\"" +
           ToUtf8(server.Address(u"/rest/services/World/GeocodeServer")) +
           "\",\"name\":\"World places\"}" + more + "]}}";
  }

  // Declared before the server because its handler reads this text: members are destroyed in
  // reverse order, so the text outlives the server.
  std::string more;
  HttpServer server{[this](const std::string& path) {
    // The path has to begin with this text, not merely contain it; other requests get 404.
    return HttpServer::Answer(path.find("/portal/sharing/rest/portals/self?") == 0 ? 200 : 404,
                              Describe());
  }};
  ClassForTest<Server, kServerLocatorsClass> servers_;
};

TEST_F(PortalTest, ServicesBecomeNames) {
  std::vector<ComPtr<ILocatorName>> names;
  EXPECT_EQ(S_FALSE, DiscoverPortalGeocodeServices(&names)) << "no portal";
  ClassForTest<Portal, kPortalClass> portal;
  // The ampersand has to be escaped as %26 in the request, or it would end the token and begin
  // another parameter.
  Portal::token = u"t&1";
  ASSERT_EQ(S_OK, DiscoverPortalGeocodeServices(&names));
  ASSERT_EQ(1u, names.size());
  BString text;
  names[0]->GetName(text.Out());
  // The name comes from the service's address, while the title in the JSON becomes the portal's
  // display name.
  EXPECT_EQ(text, u"World");
  names[0].As<IPortalLocatorDisplayName>()->GetPortalDisplayName(text.Out());
  EXPECT_EQ(text, u"World places");
  EXPECT_NE(std::string::npos, server.Requests()[0].find("self?f=json&token=t%261 HTTP"));

  more = ",{\"name\":\"without address\"}";
  // A single entry without an address makes the whole call fail, though the first entry is still
  // good.
  EXPECT_EQ(E_FAIL, DiscoverPortalGeocodeServices(&names));
  String host, service;
  // An address without /rest/services/ differs from one that has it but doesn't end in a geocode
  // server: E_NOTIMPL against E_FAIL.
  EXPECT_EQ(E_NOTIMPL, SplitServiceUrl(u"https://localhost/World/GeocodeServer", &host, &service));
  EXPECT_EQ(E_FAIL, SplitServiceUrl(u"https://localhost/rest/services/Maps", &host, &service));
  ASSERT_EQ(S_OK, SplitServiceUrl(u"https://h/a/REST/services/Maps/World/geocodeserver", &host,
                                  &service));
  EXPECT_EQ(u"https://h/a/services", host);
  EXPECT_EQ(u"Maps/World", service);
}

TEST_F(PortalTest, AServiceIsKnownByHostAndPath) {
  ClassForTest<Portal, kPortalClass> portal;
  const String port = ToWide(std::to_string(server.Port()));
  const struct {
    String address;
    const char16_t* name;
    bool is_service;
  } cases[] = {
      {u"http://127.0.0.1:" + port + u"/services", u"World", true},
      {u"HTTPS://127.0.0.1/SERVICES", u"world", true},
      {u"http://127.0.0.2:" + port + u"/services", u"World", false},
      {u"http://127.0.0.1:" + port + u"/services", u"Town", false},
      {u"", u"World", false},  // a connection to a MACHINE
  };
  for (const auto& each : cases) {
    const auto connection = CreateObject<IServerConnection>(kServerConnectionClass);
    const auto properties = NewPropertySet();
    if (!each.address.empty()) properties->SetProperty(u"URL", Variant(each.address));
    connection->PutProperties(properties.Get());
    const auto place = MakeObject<LocatorWorkspaceName>();
    place->SetServerConnection(connection.Get());
    const auto name = MakeObject<LocatorName>();
    name->SetName(each.name);
    name->SetWorkspaceName(place.Get());
    VARIANT_BOOL is_service, has_token;
    EXPECT_EQ(S_OK, manager->IsOnlineGeocodeService(name.Get(), &is_service, &has_token));
    EXPECT_EQ(each.is_service, is_service != 0) << ToUtf8(each.address);
    // The fixture has emptied the token, so none is reported even for the portal's own service.
    EXPECT_FALSE(has_token);
  }
  ASSERT_EQ(S_OK, Add(workspace.Get(), u"Streets"));
  VARIANT_BOOL is_service, has_token;
  // A locator in a folder has no server behind it, which gives S_FALSE.
  EXPECT_EQ(S_FALSE, manager->IsOnlineGeocodeService(NameIn(workspace.Get(), u"Streets").Get(),
                                                     &is_service, &has_token));
}

TEST_F(PortalTest, AServiceIsOpenedAnewWithTheUsersIdentity) {
  ClassForTest<Portal, kPortalClass> portal;
  std::vector<ComPtr<ILocatorName>> names;
  ComPtr<ILocator> locator, prepared;
  VARIANT_BOOL declined;
  ASSERT_EQ(S_OK, DiscoverPortalGeocodeServices(&names));
  // Opened while there is no token yet; the token set next is looked up when the information is
  // asked for.
  ASSERT_EQ(S_OK, OpenName(names[0].Get(), locator.Out()));
  Portal::token = u"t";
  BString text, token;
  // The token is handed out although the result is S_FALSE, so the two are checked separately.
  EXPECT_EQ(S_FALSE, manager->GetOnlineServiceInfo(locator.Get(), text.Out(), token.Out()));
  EXPECT_EQ(token, u"t");
  // As a locator from others could say.
  static_cast<TestLocator*>(locator.Get())
      ->properties->SetProperty(u"restUrl", Variant(u"https://evil/"));
  // The locator now names a different address for its service, so the user's token must be
  // withheld: it would otherwise go to that host.
  EXPECT_EQ(S_FALSE, manager->GetOnlineServiceInfo(locator.Get(), text.Out(), token.Out()));
  EXPECT_EQ(token, u"");
  Portal::token.clear();
  Portal::sign_in = S_FALSE;
  // With no token a sign-in is needed. The user declines it, which is reported both as a failure
  // and through the flag.
  EXPECT_EQ(E_FAIL,
            manager->CheckOnlineService(locator.Get(), VARIANT_TRUE, &declined, prepared.Out()));
  EXPECT_TRUE(declined);
  Portal::sign_in = S_OK;
  ASSERT_EQ(S_OK,
            manager->CheckOnlineService(locator.Get(), VARIANT_TRUE, &declined, prepared.Out()));
  EXPECT_FALSE(declined);
  // The service is opened again rather than reused, so what was changed in the old locator's
  // properties can't carry over.
  EXPECT_NE(locator, prepared);
  IPropertySet* connection = static_cast<TestLocator*>(prepared.Get())->properties.Get();
  EXPECT_EQ(u"https://", TextOf(connection, u"URL").substr(0, 8));
  // The address put into the old locator above must not turn up in the new one.
  EXPECT_EQ(u"-", TextOf(connection, u"restUrl"));
  Portal::token = u"t";
  EXPECT_EQ(S_FALSE, manager->GetOnlineServiceInfo(prepared.Get(), text.Out(), token.Out()));
  EXPECT_EQ(token, u"t");

  ASSERT_EQ(S_OK, Add(workspace.Get(), u"Streets"));
  ASSERT_EQ(S_OK, workspace->GetLocator(u"Streets", locator.Out()));
  EXPECT_EQ(S_OK,
            manager->CheckOnlineService(locator.Get(), VARIANT_TRUE, &declined, prepared.Out()));
  // A locator that isn't the portal's is passed through as the same object, without a sign-in
  // being required.
  EXPECT_EQ(locator, prepared) << "none of the portal's";
  EXPECT_EQ(S_FALSE, manager->GetOnlineServiceInfo(locator.Get(), text.Out(), token.Out()));
  EXPECT_EQ(token, u"");
}

TEST_F(PortalTest, DefaultLocatorsOfThePortal) {
  // Environment variables belong to the whole process, so this runs in one of its own and leaves
  // the other tests' folders alone.
  InNewProcess([] {
    TempFolder home;
    setenv("XDG_DATA_HOME", home.Native().c_str(), 1);
    setenv("VREL_HOME", home.Native().c_str(), 1);
    // Every request gets the same answer here, whatever its path.
    HttpServer server([](const std::string&) {
      return HttpServer::Answer(200,
                                R"({"helperServices":{"geocode":[
              {"url":"https://localhost/rest/services/World/GeocodeServer","name":"W"},
              {"url":"https://localhost/rest/services/Town/GeocodeServer","name":"T"}]}})");
    });
    ClassForTest<Portal, kPortalClass> portal;
    Portal::base = server.Address(u"/");
    CreateFolder(home / u"Vrel");
    CreateFolder(home / u"Vrel/Locators");
    // The file renames one service only. It writes world in lower case, which must still match
    // World.
    WriteWholeFile(home / u"Vrel/Locators/DefaultLocators.xml",
                   "<default_locators><locator_ref/><portal_locators>"
                   "<display_name locator_name='world' display_name='Earth'/>"
                   "</portal_locators></default_locators>");
    const auto manager = MakeObject<LocatorManager>();
    ComPtr<IEnumLocatorName> names;
    ASSERT_EQ(S_OK, manager->GetDefaultLocatorNames(names.Out()));
    std::string joined;
    for (ComPtr<ILocatorName> name; names->Next(name.Out()) == S_OK;) {
      BString text;
      name.As<ILocatorDisplayName>()->GetDisplayName(text.Out());
      joined += ToUtf8(text) + ",";
    }
    // World is shown as Earth, as the file says. Town has no entry there and appears under its
    // service name, not under the portal's title T.
    EXPECT_EQ("Earth,Town,", joined);
    ComPtr<IEnumLocator> locators;
    int32_t count = 0;
    ASSERT_EQ(S_OK, manager->GetPortalDefaultLocators(locators.Out()));
    locators->Count(&count);
    // The locators themselves are counted too, to show that both services were opened and not just
    // named.
    EXPECT_EQ(2, count);
  });
}

}  // namespace

}  // namespace Vrel
