// Finding the city of an address among 3,500 administrative divisions, beside a plain loop that
// searches the address once for each name:
//
//   cmake -S . -B out/release -G Ninja -DCMAKE_BUILD_TYPE=Release
//   cmake --build out/release --target bench_remote_divisions && out/release/bench_remote_divisions
//
// Asked for is a ratio of at most 3.
#include <random>

#include "compare.h"
#include "module/xml/xml.h"
#include "remote/divisions.h"

using namespace Vrel;

namespace {

// Names of two to four units, as cities and county towns have them: 30 provinces with 10 cities,
// each with 10 or 11 towns.
const std::shared_ptr<const Divisions>& Country() {
  static const std::shared_ptr<const Divisions> country = [] {
    std::mt19937 random(1);
    auto name = [&](const char16_t* end) {
      String text;
      for (size_t i = 1 + random() % 3; i > 0; --i) {
        text += static_cast<char16_t>(0x4E00 + random() % 3000);
      }
      return text + end;
    };
    String xml = u"<ROOT>";
    const auto open = [&](const char16_t* element, const char16_t* end, const char16_t* type) {
      xml +=
          Format("<%s NAME='%s' CODE='%d' TYPE='%s'>", element, name(end), random() % 10000, type);
    };
    for (int province = 0; province < 30; ++province) {
      open(u"Province", u"省", u"");
      for (int city = 0; city < 10; ++city) {
        open(u"CityOfProvince", u"市", u"A");
        for (int town = 0; town < 10 + city % 3 / 2; ++town) {
          open(u"CountyTown", u"县", u"D");
          xml += u"</CountyTown>";
        }
        xml += u"</CityOfProvince>";
      }
      xml += u"</Province>";
    }
    xml += u"</ROOT>";
    ComPtr<IXMLDOMDocument> document;
    std::shared_ptr<const Divisions> read;
    if (LoadXmlDocumentFromText(xml.c_str(), document.Out()) != S_OK ||
        LoadDivisions(document.Get(), &read) != S_OK) {
      std::abort();
    }
    return read;
  }();
  return country;
}

void FindCity(benchmark::State& state, bool names_province) {
  const Divisions& country = *Country();
  std::vector<std::u16string_view> names;
  for (const auto& [province, members] : country.provinces) {
    names.push_back(province);
    for (const auto& member : members) names.push_back(member.name);
  }
  const auto& [province, members] = *std::next(country.provinces.begin(), 20);
  const String address =
      (names_province ? province : String()) + members[0].name + u"中山大道1234号";
  if (country.FindCityInText(address) != members[0].name) return state.SkipWithError("not found");
  Compare(
      state, [&] { benchmark::DoNotOptimize(country.FindCityInText(address)); },
      [&] {
        size_t found = 0;
        for (std::u16string_view name : names) found += address.find(name) != String::npos;
        benchmark::DoNotOptimize(found);
      });
  state.counters["names"] = static_cast<double>(names.size());
}
BENCHMARK_CAPTURE(FindCity, with_province, true);
BENCHMARK_CAPTURE(FindCity, without_province, false);

}  // namespace

BENCHMARK_MAIN();
