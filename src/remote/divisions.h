// The administrative divisions of a country whose addresses are written in Chinese, and which of
// its cities an address names.
//
//   std::shared_ptr<const Divisions> divisions;
//   if (HRESULT hr = LoadDivisions(document, &divisions); Failed(hr)) return hr;
//   divisions->FindCityInText(u"吉林省长春市朝阳区");                         // "长春市"
//
// An address names the province before the city and the city before the district. That a name
// occurs is not enough: streets are called after cities (北京路), cities begin like their province
// (吉林市 lies in 吉林省), and districts carry names of cities elsewhere (朝阳区).
//
// Many threads may ask at a time. Names are compared unit by unit, and lists keep the order of the
// document within each province and city.
#ifndef REMOTE_DIVISIONS_H_
#define REMOTE_DIVISIONS_H_

#include <map>
#include <memory>
#include <set>
#include <vector>

#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

struct IXMLDOMDocument;

class Divisions {
 public:
  // A city or county town of a province.
  struct Member {
    // By the document's letter: "A" to "E", and what is none of them.
    enum Level : int32_t { kA, kB, kC, kD, kE, kOther };
    String name;
    int32_t level;
    bool operator==(const Member&) const = default;
  };

  std::set<String> direct_cities;  // cities without a province
  std::map<String, std::vector<Member>> provinces;
  std::map<String, StringArray> city_counties;  // the county towns of each city
  std::map<String, String, std::less<>> codes;  // of all the above that have one

  // The city that an address lies in, or the empty text. Only one that has a code is found.
  String FindCityInText(std::u16string_view address) const;
  // The direct city or province with which the address begins, or the empty text.
  String FindLeadingRegion(std::u16string_view address) const;
  // The empty text for a name without one.
  String GetCityCode(std::u16string_view name) const;
  size_t CountNames() const;  // that are looked for in each address

 private:
  class Search;
};

// Reads a document like this one. Its element names may be in any letter case; its include elements
// give way to what they name.
//
//   <ROOT>
//     <DirectCity NAME="北京市" CODE="010"/>
//     <Province NAME="吉林省">
//       <CityOfProvince NAME="长春市" CODE="0431" TYPE="A">
//         <CountyTown NAME="农安县" CODE="0431" TYPE="D"/>
//
// "TYPE" may be missing, and the "CODE" of a province; the other codes may be empty. The first code
// of a name counts. `out` changes only when a ROOT was read; a document without one is S_OK.
HRESULT LoadDivisions(IXMLDOMDocument* document, std::shared_ptr<const Divisions>* out);

}  // namespace Vrel

#endif  // REMOTE_DIVISIONS_H_
