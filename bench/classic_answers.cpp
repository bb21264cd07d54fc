// How often classic locators find a street by its own name and zone, and how often they answer
// elsewhere when the zone is that of a place without such a street:
//
//   cmake -S . -B out/release -G Ninja -DCMAKE_BUILD_TYPE=Release
//   cmake --build out/release --target bench_classic_answers
//   out/release/bench_classic_answers out [seed [requests]]
//
// Zones are postal codes or towns. Foreign ones come from the table, or from the whole country.
#include <cstdio>
#include <random>
#include <set>

#include "classic/engine/address_locator.h"
#include "classic/engine/local_locator_lib.h"
#include "classic_streets.h"
#include "goals.h"
#include "reference_streets.h"

using namespace Vrel;

namespace {

// What a locator takes for its zones, and for the name of a street: a part of it, or all.
struct Kind {
  const char* text;
  const char16_t *left_zone, *right_zone;
  const char16_t* Street::*zone;
  const char* everywhere;  // the column of all postal codes
  bool has_whole_names;
  bool has_gaps = false;  // one row in ten lacks its zone
};
constexpr Kind kKinds[] = {
    {"code", u"left_zip", u"right_zip", &Street::zip, "postal_code", false},
    {"code, whole names", u"left_zip", u"right_zip", &Street::zip, "postal_code", true},
    {"town", u"left_city", u"right_city", &Street::city, "place_name", false},
    {"code, with gaps", u"left_zip", u"right_zip", &Street::zip, "postal_code", false, true},
    {"town, with gaps", u"left_city", u"right_city", &Street::city, "place_name", false, true},
};

ComPtr<IPropertySet> PropertiesOf(const Kind& kind, const String& file) {
  ComPtr<IPropertySet> properties = ClassicProperties(file, kStreetColumns);
  const auto use = [&](const char16_t* role, const char16_t* column) {
    properties->SetProperty((u"RD.Val.Table1" + String(role)).c_str(), Variant(column));
  };
  use(u".LeftZone", kind.left_zone);
  use(u".RightZone", kind.right_zone);
  if (kind.has_whole_names) {
    use(u".PreDir", u"");
    use(u".StreetName", u"full_name");
    use(u".StreetType", u"");
  }
  properties->SetProperty(u"WriteReferenceIDField", Variant(u"TRUE"));
  return properties;
}

String Upper(const char16_t* text) {
  String upper = text;
  MakeUpper(&upper);
  return upper;
}

std::vector<Street> WithGaps(std::vector<Street> streets, const char16_t* Street::*zone) {
  std::mt19937 random;
  for (Street& street : streets) {
    if (random() % 10 == 0) street.*zone = u"";
  }
  return streets;
}

// Whether the parts that the locator knows make up the whole name: it has no direction behind it.
bool HasWholeName(const Street& street) {
  String name;
  for (const char16_t* part : {street.prefix_dir, street.name, street.suffix_type}) {
    if (*part) name += (name.empty() ? u"" : u" ") + String(part);
  }
  return name == street.full_name;
}

// Asks for streets of the table at random.
class Asker {
 public:
  Asker(const std::vector<Street>& streets, const Kind& kind, IAddressGeocoding* locator,
        uint32_t seed, size_t count)
      : streets_(streets), kind_(kind), locator_(locator), random_(seed) {
    for (const Street& street : streets) {
      if (!*(street.*kind.zone)) continue;
      const String zone = Upper(street.*kind.zone);
      zones_of_[Upper(street.full_name)].insert(zone);
      if (known_.insert(zone).second) own_zones_.push_back(zone);
    }
    for (const std::string& zone : ReadColumn("postal_codes.csv.xz", kind.everywhere)) {
      if (!known_.contains(Upper(ToWide(zone).c_str()))) foreign_zones_.push_back(ToWide(zone));
    }
    while (asked_.size() < count) {
      const Street& street = streets[random_() % streets.size()];
      if (street.left_from > 0 && *(street.*kind.zone) && HasWholeName(street)) {
        asked_.push_back(&street);
      }
    }
  }

  // Per cent of the addresses that are found on the right street.
  double FindOwn() {
    size_t right = 0;
    for (const Street* street : asked_) {
      const Street* found = Find(*street, street->left_from, street->*kind_.zone);
      right += found && Upper(found->full_name) == Upper(street->full_name) &&
               Upper(found->*kind_.zone) == Upper(street->*kind_.zone);
    }
    return PerCent(right);
  }
  // Per cent of those that are answered, although the number is far beyond the street.
  double FindFarNumbers() {
    size_t answered = 0;
    for (const Street* street : asked_) {
      answered += Find(*street, street->left_from + 5000, street->*kind_.zone) != nullptr;
    }
    return PerCent(answered);
  }
  // Per cent of the streets that are answered elsewhere when a zone without them is asked for.
  enum Foreign { kOfTable, kNearby, kOfCountry };
  double FindElsewhere(Foreign foreign) {
    size_t elsewhere = 0;
    for (const Street* street : asked_) {
      const String zone = ChooseZone(*street, foreign);
      const Street* found = Find(*street, street->left_from, zone.c_str());
      elsewhere += found && Upper(found->*kind_.zone) != Upper(zone.c_str());
    }
    return PerCent(elsewhere);
  }

 private:
  double PerCent(size_t count) const {
    return 100 * static_cast<double>(count) / static_cast<double>(asked_.size());
  }
  const Street* Find(const Street& street, int32_t number, const char16_t* zone) {
    String line = Format(u"%d %s", number, street.full_name);
    // Every other zone stands behind the street, as people write it into one field.
    const bool is_in_line = random_() % 2 == 0;
    if (is_in_line) line += (kind_.zone == &Street::zip ? u" " : u", ") + String(zone);
    const ComPtr<IPropertySet> answer =
        Geocode(locator_,
                NewRequest({{u"Street", line.c_str()}, {u"Zone", is_in_line ? u"" : zone}}).Get());
    const String status = TextOf(answer.Get(), u"Status");
    if (status != u"M" && status != u"T") return nullptr;
    return &streets_[ToNumber<size_t>(TextOf(answer.Get(), u"Ref_ID")) - 1];
  }
  // One where the table has no street of this name. Nearby ones share three of five digits, or
  // the first letter.
  String ChooseZone(const Street& street, Foreign foreign) {
    const StringArray& zones = foreign == kOfCountry ? foreign_zones_ : own_zones_;
    const std::set<String>& own = zones_of_[Upper(street.full_name)];
    const size_t same = foreign == kNearby ? (kind_.zone == &Street::zip ? 3 : 1) : 0;
    const String start = Upper(street.*kind_.zone).substr(0, same);
    for (int tries = 0;; ++tries) {
      const String& zone = zones[random_() % zones.size()];
      if (!own.contains(zone) && (zone.starts_with(start) || tries > 10000)) return zone;
    }
  }

  const std::vector<Street>& streets_;
  const Kind& kind_;
  IAddressGeocoding* const locator_;
  std::mt19937 random_;
  std::map<String, std::set<String>> zones_of_;  // by the name of the street
  std::set<String> known_;
  StringArray own_zones_, foreign_zones_;
  std::vector<const Street*> asked_;
};

}  // namespace

int main(int argc, char** argv) {
  const char* const folder = argc > 1 ? argv[1] : "out";
  const uint32_t seed = argc > 2 ? std::atoi(argv[2]) : 1;
  const size_t count = argc > 3 ? std::atoi(argv[3]) : 5000;
  const Streets official, derived("streets_derived.csv.xz");
  if (official.all().empty()) return std::puts("There is no reference data."), 0;
  std::vector<Street> streets = official.all();
  streets.insert(streets.end(), derived.all().begin(), derived.all().end());

  FileLocators town;
  ClassForTest<AddressLocator, kLocalAddressLocatorClass> locators;
  ClassForTest<LocalLocatorLib, kLocalLocatorLibClass> libraries;
  const String whole = town.folder / u"town.gpkg";
  CreateStreetTable(whole, u"Streets", streets);
  Goals goals(folder);
  for (const Kind& kind : kKinds) {
    String file = whole;
    if (kind.has_gaps) {
      file = town.folder / (String(kind.left_zone) + u".gpkg");
      CreateStreetTable(file, u"Streets", WithGaps(streets, kind.zone));
    }
    Check(WriteLocatorFile(town.folder / u"Streets.loc", u"Address", u"",
                           PropertiesOf(kind, file).Get()));
    Check(town.workspace->RebuildLocator(u"Streets", nullptr));
    const auto locator = town.OpenAs<IAddressGeocoding>();
    Asker asker(streets, kind, locator.Get(), seed, count);
    const std::string about = std::string(kind.text) + ": ";
    const double found = asker.FindOwn();
    goals.Add(about + "its own, found", "at least 99", found, "%", found >= 99);
    const auto add = [&](const char* measure, double per_cent) {
      goals.Add(about + measure, "at most 1", per_cent, "%", per_cent <= 1);
    };
    add("its own, number far beyond, answered", asker.FindFarNumbers());
    add("another of the table, elsewhere", asker.FindElsewhere(Asker::kOfTable));
    add("one nearby, elsewhere", asker.FindElsewhere(Asker::kNearby));
    add("one that the table lacks, elsewhere", asker.FindElsewhere(Asker::kOfCountry));
  }
  return goals.AreReached() ? 0 : 1;
}
