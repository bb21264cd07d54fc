// Locators that ask a web service, as a host meets them: files in a folder, opened by the library,
// saved, and opened again by another process.
#include <gmock/gmock.h>

#include "http_server.h"
#include "interfaces/locators/address_candidates.h"
#include "library/loaded_library.h"
#include "library/town_locator.h"
#include "new_process.h"
#include "paths.h"
#include "platform/data/arrays.h"

namespace Vrel {

namespace {

// One service for all processes of the test.
class SharedService {
 public:
  explicit SharedService(HttpServer::Handler handler) {
    if (std::getenv(kVariable)) return;
    own_.emplace(std::move(handler));
    setenv(kVariable, std::to_string(own_->Port()).c_str(), 1);
  }
  ~SharedService() {
    if (own_) unsetenv(kVariable);
  }
  std::string Address() const { return std::string("http://127.0.0.1:") + std::getenv(kVariable); }

 private:
  static constexpr const char* kVariable = "VREL_TEST_SERVICE";
  std::optional<HttpServer> own_;
};

std::string Answer(const std::string& path) {
  if (path.starts_with("/find.xml?searchText=1+Elm&token=s3cret")) {
    return HttpServer::Answer(200,
                              "<ns2:Search xmlns:ns2='s'><Response><View><Result><Relevance>1"
                              "</Relevance><Address><Label>1 ELM ST</Label></Address></Result>"
                              "</View></Response></ns2:Search>");
  }
  if (path.starts_with("/s3cret/single?queryStr=%E5%8C%97%E4%BA%AC%E5%B8%82&type=address")) {
    return HttpServer::Answer(200,
                              "<GeocodeResponse><result><score>90</score><formatted_address>"
                              "\xE5\x8C\x97\xE4\xBA\xAC\xE5\xB8\x82</formatted_address><cityname>"
                              "\xE5\x8C\x97\xE4\xBA\xAC\xE5\xB8\x82</cityname></result>"
                              "</GeocodeResponse>");
  }
  return "x";
}

const struct {
  const char16_t *name, *address, *found;
} kLocators[] = {{u"Streets", u"1 Elm", u"1 ELM ST"}, {u"China", u"北京市", u"北京市"}};

TEST(WebLocators, AreOpenedSavedAndOpenedAgain) {
  const SharedFolder folder;
  const SharedService service(Answer);
  const auto host = [&](const std::function<void(ILocatorWorkspace*, ILocator*)>& visit) {
    setenv("XDG_DATA_HOME", ToUtf8(folder / u"").c_str(), 1);
    const LoadedLibrary library(VREL_LIBRARY);
    ComPtr<ILocatorManager> manager;
    ComPtr<ILocatorWorkspace> workspace;
    CreateInstance(kLocatorManagerClass, manager.Out());
    ASSERT_EQ(S_OK, manager->GetLocatorWorkspaceFromPath((folder / u"").c_str(), workspace.Out()));
    for (const auto& each : kLocators) {
      ComPtr<ILocator> locator;
      ComPtr<IArray> found;
      ComPtr<IUnknown> first;
      const auto address = NewPropertySet();
      address->SetProperty(u"Single Line Input", Variant(each.address));
      ASSERT_EQ(S_OK, workspace->GetLocator(each.name, locator.Out()));
      ASSERT_EQ(S_OK, locator.As<IAddressCandidates>()->FindCandidates(address.Get(), found.Out()));
      ASSERT_EQ(1, CountOf(found.Get())) << ToUtf8(each.name);
      found->Element(0, first.Out());
      EXPECT_EQ(ToUtf8(each.found), TextOf(first.As<IPropertySet>().Get(), u"Match_addr"));
      visit(workspace.Get(), locator.Get());
    }
  };
  InNewProcess([&] {
    WriteWholeFile(folder / u"Streets.loc",
                   "Category = Address\nCLSID = {85C5AFF4-4C67-4CE1-A3D6-2A64DAA9EF7F}\nUICLSID =\n"
                   "ServerConnectionURL = " +
                       service.Address() +
                       "/\nServerCredential = s3cret\nFindServiceName = find.xml\n"
                       "RequestTimeout = 10\n");
    WriteWholeFile(folder / u"China.loc",
                   "Category = Address\nCLSID = {B14A53FF-BA8A-4115-88DD-109BE5AACC78}\nUICLSID =\n"
                   "GeocodingServicesConnectionURL = " +
                       service.Address() +
                       "/\nGeocodingCredential = s3cret\nReverseGeocodingCredential =\n"
                       "RequestTimeout = 10\n");
    WriteWholeFile(folder / u"China.loc.xml",
                   ToUtf8(u"<ROOT><DirectCity NAME='北京市' CODE='010'/></ROOT>"));
    host([](ILocatorWorkspace* workspace, ILocator* locator) {
      EXPECT_EQ(S_OK, workspace->SaveLocator(locator));
    });
  });
  for (const auto& each : kLocators) {
    std::string file;
    ASSERT_TRUE(ReadWholeFile(folder / (String(each.name) + u".loc"), &file));
    EXPECT_THAT(file, testing::HasSubstr("Credential = "));
    EXPECT_THAT(file, testing::Not(testing::HasSubstr("s3cret")));
  }
  InNewProcess([&] { host([](ILocatorWorkspace*, ILocator*) {}); });
}

}  // namespace

}  // namespace Vrel
