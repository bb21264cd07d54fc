#include "remote/divisions.h"

#include <array>

#include "module/xml/xml.h"
#include "platform/com/com_object.h"

namespace Vrel {

// ---- Finding names in an address ---------------------------------------------------------------

namespace {

constexpr size_t kNone = String::npos;

// Streets are called after cities: "北京路". A name followed by one of these, with fewer than
// `reach` units between, belongs to a street.
struct StreetSuffix {
  std::u16string_view text;
  int reach;
};
constexpr StreetSuffix kStreetSuffixes[] = {{u"路", 2}, {u"街", 2}, {u"大道", 2},
                                            {u"弄", 2}, {u"巷", 2}, {u"胡同", 1}};
constexpr std::u16string_view kDistrict = u"区";
constexpr std::u16string_view kAutonomousRegion = u"自治区";
constexpr std::u16string_view kUnitMarkers[] = {kDistrict, u"县", u"自治州", u"市"};

// The city 吉林市 gets an older name, so that it is not taken for its province. In an address without
// the city, the province is removed: it adds nothing.
String Prepare(std::u16string_view address) {
  String text(address);
  if (text.find(u"吉林市") != kNone) {
    ReplaceAll(&text, u"吉林市", u"吉林乌拉");
  } else {
    ReplaceAll(&text, u"吉林省", u"");
    ReplaceAll(&text, u"吉林", u"");
  }
  return String(Trim(text));
}

}  // namespace

// One address in which names are looked for.
class Divisions::Search {
 public:
  Search(const Divisions& divisions, std::u16string_view address)
      : divisions_(divisions), text_(Prepare(address)) {
    for (char16_t unit : text_) units_ |= Bit(unit);
  }

  String FindCity() {
    for (const String& city : divisions_.direct_cities) {
      if (const size_t at = Find(city); at != kNone && !IsStreetNamePart(city, at)) {
        candidates_.push_back({&city, at});
      }
    }
    const size_t direct_count = candidates_.size();
    for (const auto& [name, members] : divisions_.provinces) {
      const size_t at = Find(name);
      if (at == kNone || IsStreetNamePart(name, at)) continue;
      province_ = {&name, at};
      AddMembers(members, /*flag=*/false);
    }
    if (candidates_.size() == direct_count) {
      bool flag = false;
      for (const auto& [name, members] : divisions_.provinces) flag = AddMembers(members, flag);
    }

    Place best{nullptr, kNone};
    for (const Place& each : candidates_) {
      if (each.at < best.at && !IsProvinceItself(each)) best = each;
    }
    if (!best.name || !divisions_.codes.contains(*best.name) || !NoUnitMarkerBefore(best.at)) {
      return {};
    }
    return *best.name;
  }

  String FindRegion() const {
    for (const String& city : divisions_.direct_cities) {
      if (Find(city) == 0) return city;
    }
    for (const auto& [name, members] : divisions_.provinces) {
      if (Find(name) == 0) return name;
    }
    return {};
  }

 private:
  struct Place {
    const String* name;
    size_t at;  // of its first occurrence
  };

  // A name whose first unit the address lacks need not be searched for: three times as fast as
  // without this test.
  static uint64_t Bit(char16_t unit) { return uint64_t{1} << (unit % 64); }
  size_t Find(const String& name) const {
    if (name.empty() || !(units_ & Bit(name[0]))) return kNone;
    return text_.find(name);
  }

  bool IsStreetNamePart(const String& name, size_t at) const {
    const size_t end = at + name.size();
    if (at == 0) {
      const size_t district = text_.find(kDistrict);
      if (district == end - 1 || district == end) return true;
    }
    for (const StreetSuffix& suffix : kStreetSuffixes) {
      const size_t found = text_.find(suffix.text);
      if (found == kNone) continue;
      // The suffix may overlap the last unit of the name. Only the first one that occurs counts.
      return found + 1 >= end && found < end + suffix.reach;
    }
    return false;
  }

  // A name behind "…区" or "…县" is that of a street or house, not of the city. The marker of an
  // autonomous region is none of a district.
  bool NoUnitMarkerBefore(size_t at) const {
    std::u16string_view rest = text_;
    if (const size_t region = rest.find(kAutonomousRegion); region != kNone) {
      const size_t end = region + kAutonomousRegion.size();
      rest.remove_prefix(end);
      at = at < end ? kNone : at - end;  // a city before the region counts as behind every marker
    }
    for (std::u16string_view marker : kUnitMarkers) {
      if (rest.find(marker) < at) return false;
    }
    return true;
  }

  // Adds the members that the address may mean. The flag says that a county town of the last city
  // of level C stands in the address too; the members that follow then count even as street names.
  bool AddMembers(const std::vector<Member>& members, bool flag) {
    for (const Member& member : members) {
      const size_t at = Find(member.name);
      if (at == kNone || member.level == Member::kE) continue;
      if (member.level == Member::kC) flag = HasCountyTownOf(member.name);
      if (flag || !IsStreetNamePart(member.name, at)) candidates_.push_back({&member.name, at});
    }
    return flag;
  }

  bool HasCountyTownOf(const String& city) const {
    const auto towns = divisions_.city_counties.find(city);
    if (towns == divisions_.city_counties.end()) return false;
    for (const String& town : towns->second) {
      if (const size_t at = Find(town); at != kNone && at > 0) return true;
    }
    return false;
  }

  // Whether the city's name was only found within the name of its province.
  bool IsProvinceItself(const Place& city) const {
    return province_.name && province_.name->find(*city.name) != kNone &&
           city.at + 1 < province_.at + province_.name->size();
  }

  const Divisions& divisions_;
  const String text_;
  uint64_t units_ = 0;  // a bit for each unit of the text
  std::vector<Place> candidates_;
  Place province_{nullptr, kNone};
};

String Divisions::FindCityInText(std::u16string_view address) const {
  return Search(*this, address).FindCity();
}

String Divisions::FindLeadingRegion(std::u16string_view address) const {
  return Search(*this, address).FindRegion();
}

String Divisions::GetCityCode(std::u16string_view name) const {
  const auto found = codes.find(name);
  return found == codes.end() ? String() : found->second;
}

size_t Divisions::CountNames() const {
  size_t count = direct_cities.size() + provinces.size();
  for (const auto& [name, members] : provinces) count += members.size();
  return count;
}

// ---- Reading the document ----------------------------------------------------------------------

namespace {

bool IsNamed(IXMLDOMNode* element, std::u16string_view name) {
  String found;
  Check(GetXmlNodeName(element, &found));
  return CompareNoCase(found, name) == 0;
}

template <class Body>
void ForEachElement(IXMLDOMNode* parent, Body&& body) {
  for (auto child = FirstXmlChild(parent); child; child = NextXmlSibling(child.Get())) {
    int32_t type = 0;
    Check(child->nodeType(&type));
    if (type == IXMLDOMNode::kElement) body(child.Get());
  }
}

// Reads "NAME" and keeps the code under it.
String Register(IXMLDOMNode* element, bool needs_code, Divisions* out) {
  String name, code;
  Check(GetXmlAttributeText(element, u"NAME", &name, /*required=*/true));
  Check(GetXmlAttributeText(element, u"CODE", &code, needs_code));
  if (!code.empty()) out->codes.emplace(name, code);
  return name;
}

Divisions::Member ToMember(String name, IXMLDOMNode* element) {
  String type;
  Check(GetXmlAttributeText(element, u"TYPE", &type));
  const char16_t letter = type.size() == 1 ? ToUpper(type[0]) : u'\0';
  const bool is_level = letter >= u'A' && letter <= u'E';
  return {std::move(name), is_level ? letter - u'A' : Divisions::Member::kOther};
}

void ReadProvince(IXMLDOMNode* province, Divisions* out) {
  // A province that comes twice has the members of both.
  auto& members = out->provinces[Register(province, /*needs_code=*/false, out)];
  ForEachElement(province, [&](IXMLDOMNode* city) {
    if (!IsNamed(city, u"CityOfProvince")) return;
    const String city_name = Register(city, /*needs_code=*/true, out);
    members.push_back(ToMember(city_name, city));
    ForEachElement(city, [&](IXMLDOMNode* town) {
      if (!IsNamed(town, u"CountyTown")) return;
      const String town_name = Register(town, /*needs_code=*/true, out);
      members.push_back(ToMember(town_name, town));
      out->city_counties[city_name].push_back(town_name);
    });
  });
}

}  // namespace

HRESULT LoadDivisions(IXMLDOMDocument* document, std::shared_ptr<const Divisions>* out) {
  return Guard([&] {
    Check(ResolveXmlIncludes(document));
    ForEachElement(document, [&](IXMLDOMNode* root) {
      if (!IsNamed(root, u"ROOT")) return;
      const auto read = std::make_shared<Divisions>();
      ForEachElement(root, [&](IXMLDOMNode* child) {
        if (IsNamed(child, u"DirectCity")) {
          read->direct_cities.insert(Register(child, /*needs_code=*/true, read.get()));
        } else if (IsNamed(child, u"Province")) {
          ReadProvince(child, read.get());
        }
      });
      *out = read;
    });
  });
}

}  // namespace Vrel
