// Locators that ask a web service on this machine, opened from files in a folder as hosts do it.
//
//   RemoteLocators locators([](const std::string& path) { return FoundIn(…); });
//   auto locator = locators.OpenNAVTEQ();
//   EXPECT_EQ(u"M", TextOf(Geocode(locator.As<IAddressGeocoding>().Get(), …).Get(), u"Status"));
#ifndef TESTS_REMOTE_REMOTE_TEST_H_
#define TESTS_REMOTE_REMOTE_TEST_H_

#include <gmock/gmock.h>

#include "file_locators.h"
#include "http_server.h"
#include "module/values/objects.h"
#include "platform/data/arrays.h"
#include "remote/navteq_address_locator.h"
#include "remote/tarnwell_address_locator.h"

namespace Vrel {

// One result of the NAVTEQ service.
struct Place {
  // The texts are pointers that the struct does not own: they must last until Found or FoundBy has
  // copied them into the XML.
  const char* label;
  double longitude, latitude;
  // A share of 1 as text: Found writes it as it is, while FoundBy turns "0.9" into a score of 90
  // for the other service.
  const char* relevance = "1.0";
  // Raw XML set behind the Address element; the Tarnwell form in FoundBy leaves it out.
  const char* more = "";  // further elements
};
inline std::string Found(const std::vector<Place>& places) {
  std::string xml =
      "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
      "<ns2:Search xmlns:ns2=\"http://service.test/search\">\n  <Response>\n    <View>\n";
  for (const Place& place : places) {
    // Nothing is escaped, so a text with & or < would break the XML. Coordinates get six decimals:
    // 10.499 becomes 10.499000.
    xml += "      <Result>\n        <Relevance>" + std::string(place.relevance) +
           "</Relevance>\n        <MatchLevel>houseNumber</MatchLevel>\n        <Location>\n"
           "          <NavigationPosition><Latitude>" +
           std::to_string(place.latitude) + "</Latitude><Longitude>" +
           std::to_string(place.longitude) +
           "</Longitude></NavigationPosition>\n          <Address><Label>" + place.label +
           "</Label></Address>" + place.more + "\n        </Location>\n      </Result>\n";
  }
  return xml + "    </View>\n  </Response>\n</ns2:Search>\n";
}

enum class Service { kNAVTEQ, kTarnwell };
inline std::string NameOf(Service service) {
  return service == Service::kNAVTEQ ? "NAVTEQ" : "Tarnwell";
}

// The same results as either service gives them.
inline std::string FoundBy(Service service, const std::vector<Place>& places) {
  if (service == Service::kNAVTEQ) return Found(places);
  std::string xml = "<?xml version=\"1.0\"?>\n<GeocodeResponse>\n";
  for (const Place& place : places) {
    // The score runs to 100 where relevance runs to 1. The town is Ulm for every place.
    xml += "  <result>\n    <score>" + std::to_string(100 * std::atof(place.relevance)) +
           "</score>\n    <cityname>Ulm</cityname>\n    <formatted_address>" + place.label +
           "</formatted_address>\n    <longitude>" + std::to_string(place.longitude) +
           "</longitude><latitude>" + std::to_string(place.latitude) + "</latitude>\n  </result>\n";
  }
  return xml + "</GeocodeResponse>\n";
}

// Every Open method here writes the settings to a .loc file that points to `server` and then opens
// that file, so a locator goes through the same reading as a stored one. Opening again under the
// same name writes the file anew.
struct RemoteLocators : FileLocators {
  explicit RemoteLocators(HttpServer::Handler handler) : server(std::move(handler)) {}

  // Each line is "key = value".
  void StoreEntry(const char16_t* name, const GUID& clsid, const std::string& lines) {
    // ASSERT leaves just this method; the caller goes on to Open even if the file was not written.
    ASSERT_TRUE(WriteWholeFile(
        folder / name + u".loc",
        "Category = Address\nUICLSID = \nCLSID = " + ToUtf8(GuidToText(clsid)) + "\n" + lines));
  }
  ComPtr<ILocator> OpenNAVTEQ(int seconds = 20, const char16_t* name = u"Web") {
    StoreEntry(name, kNAVTEQAddressLocatorClass,
               "ServerConnectionURL = " + ToUtf8(server.Address(u"/")) +
                   "\nServerCredential = s3cret\nFindServiceName = find.xml\nRequestTimeout = " +
                   std::to_string(seconds) + "\n");
    return Open(name);
  }
  // `lines` are further properties; the divisions are the children of the metadata's ROOT.
  ComPtr<ILocator> OpenTarnwell(const std::string& lines = {}, const std::string& divisions = {},
                                int seconds = 20) {
    const std::string url = ToUtf8(server.Address(u"/"));
    // The credentials stand at the start of the path and differ in their last part, so LastPath
    // shows whether the geocoding, the reverse or the map service was asked, although one server
    // plays all three.
    StoreEntry(u"Web", kTarnwellAddressLocatorClass,
               "GeocodingServicesConnectionURL = " + url +
                   "\nGeocodingCredential = s3cret\nReverseGeocodingCredential = s3cret/back\n"
                   "LocatorWorkspaceString = \nMapServiceConnectionURL = " +
                   url + "\nMapCredential = s3cret/map\nRequestTimeout = " +
                   std::to_string(seconds) + "\n" + lines);
    // Must be written before Open, which reads the known cities from it.
    EXPECT_TRUE(WriteWholeFile(folder / u"Web.loc.xml", "<ROOT>" + divisions + "</ROOT>"));
    return Open(u"Web");
  }
  // One that asks for every address.
  ComPtr<ILocator> OpenService(Service service, int seconds = 20) {
    // With this setting Tarnwell sends addresses whose city it does not know; by default "Ulm"
    // would lead to no request.
    return service == Service::kNAVTEQ ? OpenNAVTEQ(seconds)
                                       : OpenTarnwell("UseService_2.1 = True", {}, seconds);
  }
  // What the server was last asked.
  std::string LastPath() {
    // There must have been a request, as back() needs one. From "GET /find.xml HTTP/1.1" the four
    // characters of "GET " are skipped and the text up to the next space is kept: "/find.xml".
    const std::string head = server.Requests().back();
    return head.substr(4, head.find(' ', 4) - 4);
  }

  HttpServer server;
  ClassForTest<NAVTEQAddressLocator, kNAVTEQAddressLocatorClass> navteq_;
  ClassForTest<TarnwellAddressLocator, kTarnwellAddressLocatorClass> tarnwell_;
};

// The corners are in the units of `reference`, which are degrees unless another one is named.
inline ComPtr<IEnvelope> NewBox(double x_min, double y_min, double x_max, double y_max,
                                const char16_t* reference = kWgs84Text) {
  const ComPtr<ISpatialReference> system = MakeSpatialReference(reference);
  return MakeEnvelope(x_min, y_min, x_max, y_max, system.Get());
}

// Takes the expected code so that tests of a failure, such as E_FAIL, can use it as well.
inline Candidates FindAll(ILocator* locator, IPropertySet* address, HRESULT expected = S_OK) {
  ComPtr<IArray> found;
  EXPECT_EQ(expected, QueryFor<IAddressCandidates>(locator)->FindCandidates(address, found.Out()));
  return ElementsOf<IPropertySet>(found.Get());
}

inline ComPtr<IPropertySet> PropertiesOf(IUnknown* locator) {
  ComPtr<IPropertySet> properties;
  EXPECT_EQ(S_OK, QueryFor<ILocatorImpl>(locator)->GetProperties(properties.Out()));
  return properties;
}

}  // namespace Vrel

#endif  // TESTS_REMOTE_REMOTE_TEST_H_
