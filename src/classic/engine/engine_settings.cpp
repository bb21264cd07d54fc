#include "classic/engine/engine_settings.h"

#include <algorithm>

#include "module/values/units.h"
#include "platform/core/path.h"
#include "platform/core/values.h"

namespace Vrel {

namespace {

constexpr const char16_t* kPartNames[kAddressParts] = {
    u"House", u"PreDir", u"PreType", u"StreetName", u"StreetType", u"SufDir", u"Zone"};
// What users see; an alias that is the name itself would hide the field from them.
constexpr const char16_t* kPartAliases[kAddressParts] = {
    u"House number", u"Prefix direction", u"Prefix type", u"Street name",
    u"Street type",  u"Suffix direction", u"Zone name"};

// Property names are plain ASCII.
std::string FoldName(std::string_view name) {
  std::string folded(name);
  for (char& letter : folded) {
    if (letter >= 'A' && letter <= 'Z') letter += 'a' - 'A';
  }
  return folded;
}

bool IsTrue(std::u16string_view text) { return CompareNoCase(text, u"true") == 0; }

bool IsStructural(std::u16string_view role) {
  constexpr std::u16string_view kRoles[] = {u"ID",        u"Shape",   u"LeftFrom", u"LeftTo",
                                            u"RightFrom", u"RightTo", u"LeftZone", u"RightZone"};
  return std::any_of(std::begin(kRoles), std::end(kRoles),
                     [&](std::u16string_view other) { return CompareNoCase(role, other) == 0; });
}

// `PreDir,"Prefix direction",,FALSE`: a role, its name for users, and whether it is required.
FieldRole ReadRole(const String& entry) {
  FieldRole role;
  role.role = Trim(std::u16string_view(entry).substr(0, entry.find(u',')));
  for (size_t part = 0; part < kAddressParts; ++part) {
    if (CompareNoCase(role.role, kPartNames[part]) == 0) role.part = part;
  }
  const size_t last = entry.rfind(u',');
  role.required = last == String::npos ||
                  CompareNoCase(Trim(std::u16string_view(entry).substr(last + 1)), u"false") != 0;
  return role;
}

std::vector<LE_InputField> ReadFields(const EngineProperties& properties) {
  const StringArray names = properties.Texts("Fields"), aliases = properties.Texts("FieldAliases"),
                    required = properties.Texts("FieldsRequired"),
                    sizes = properties.Texts("FieldSizes");
  std::vector<LE_InputField> fields;
  for (size_t i = 0; i < names.size(); ++i) {
    fields.push_back({ToUtf8(names[i]), ToUtf8(i < aliases.size() ? aliases[i] : names[i]),
                      i < required.size() && IsTrue(required[i]),
                      i < sizes.size() ? ToNumber<int32_t>(sizes[i]) : 0});
  }
  return fields;
}

}  // namespace

// ---- Properties --------------------------------------------------------------------------------

EngineProperties::EngineProperties(const LE_Properties& properties) {
  for (const LE_Property& property : properties) {
    values_[FoldName(property.name)].push_back(property.value);
  }
}

const EngineProperties::Values* EngineProperties::Find(std::string_view name) const {
  const auto found = values_.find(FoldName(name));
  return found == values_.end() ? nullptr : &found->second;
}

bool EngineProperties::Has(std::string_view name) const { return Find(name); }

String EngineProperties::Text(std::string_view name) const {
  const Values* values = Find(name);
  return values ? ToWide(values->front()) : String();
}

StringArray EngineProperties::Texts(std::string_view name) const {
  StringArray texts;
  if (const Values* values = Find(name)) {
    for (std::string_view value : *values) texts.push_back(ToWide(value));
  }
  return texts;
}

String EngineProperties::Joined(std::string_view name) const {
  String joined;
  for (const String& text : Texts(name)) joined += text;
  return joined;
}

double EngineProperties::Number(std::string_view name, double absent) const {
  const Values* values = Find(name);
  if (!values) return absent;
  std::string_view rest;
  const double number = ToNumber<double>(values->front(), &rest);
  return rest.size() == values->front().size() ? absent : number;
}

bool EngineProperties::Flag(std::string_view name, bool absent) const {
  const Values* values = Find(name);
  return values ? FoldName(values->front()) == "true" : absent;
}

// ---- Settings ----------------------------------------------------------------------------------

EngineSettings::EngineSettings(const LE_Properties& list) {
  const EngineProperties properties(list);
  mode = ToNumber<int32_t>(properties.Text("Mode"));
  input_type = ToNumber<int32_t>(properties.Text("InputAddressType"));
  all_candidates = properties.Flag("CandidateMode");
  const StringArray place = DelimitedList(properties.Text("SearchNear"), u" ", false, true);
  if (place.size() == 2) near = {ToNumber<double>(place[0]), ToNumber<double>(place[1])};

  fields = ReadFields(properties);
  supports_intersections = properties.Flag("SupportIntersections");
  String connectors_text = properties.Text("IntersectionConnectors");
  MakeUpper(&connectors_text);
  connectors = DelimitedList(connectors_text, u" ", true, true);
  if (connectors.empty()) connectors = {u"&"};
  min_match_score = properties.Number("MinimumMatchScore", min_match_score);
  min_candidate_score = properties.Number("MinimumCandidateScore", min_candidate_score);
  spelling_sensitivity = properties.Number("SpellingSensitivity", spelling_sensitivity);
  match_if_tie = properties.Flag("MatchIfScoresTie", match_if_tie);

  side_offset = properties.Number("SideOffset", side_offset);
  end_offset = properties.Number("EndOffset", end_offset);
  side_offset_unit = VariantToUnits(Variant(properties.Text("SideOffsetUnits")));
  reverse_distance = properties.Number("ReverseDistance", reverse_distance);
  if (properties.Has("ReverseDistanceUnits")) {
    reverse_distance_unit = VariantToUnits(Variant(properties.Text("ReverseDistanceUnits")));
  }
  writes_xy = properties.Flag("WriteXYCoordFields");
  writes_address = properties.Flag("WriteStandardizedAddressField");
  writes_id = properties.Flag("WriteReferenceIDField");
  writes_percent = properties.Flag("WritePercentAlongField");

  has_reference_file = !properties.Text("Ref.File").empty();
  folder = properties.Text("DefaultPath");
  workspace = properties.Joined("RD.WorkspaceString");
  const String table_entry = properties.Text("RD.Table");
  const std::string entry = ToUtf8(Trim(table_entry.substr(0, table_entry.find(u','))));
  if (!entry.empty()) table = properties.Text("RD.Val." + entry);
  for (const String& text : properties.Texts("RD." + entry + ".Column")) {
    FieldRole role = ReadRole(text);
    // Without a table this property holds the preferred names, not the field.
    if (!table.empty()) role.field = properties.Text("RD.Val." + entry + "." + ToUtf8(role.role));
    if (role.part == FieldRole::kNoPart && !IsStructural(role.role)) role.part = part_count++;
    roles.push_back(std::move(role));
  }

  alias_table = properties.Text("PlacenameAlias.Table");
  alias_workspace = properties.Joined("PlacenameAlias.WorkspaceString");
  alias_column = properties.Text("PlacenameAlias.AliasColumn");
  alias_address_columns = properties.Texts("PlacenameAlias.AddressColumns");

  for (size_t part = 0; part < kAddressParts; ++part) {
    const bool is_known = roles.empty() || FindRole(kPartNames[part]) ||
                          (part == kHouse && FindRole(u"LeftFrom")) ||
                          (part == kZone && (FindRole(u"LeftZone") || FindRole(u"RightZone")));
    if (is_known) components.push_back({part, kPartNames[part], kPartAliases[part]});
  }
  // A part that is an input, too, gets the alias of that input.
  for (AddressComponent& component : components) {
    for (const LE_InputField& field : fields) {
      const String alias = ToWide(field.alias);
      if (CompareNoCase(component.name, ToWide(field.name)) == 0 &&
          CompareNoCase(component.name, alias) != 0) {
        component.alias = alias;
      }
    }
  }
  for (const FieldRole& role : roles) {
    if (role.part == FieldRole::kNoPart || role.part < kAddressParts) continue;
    components.push_back({role.part, role.role, role.role});
  }
}

bool EngineSettings::Knows(size_t part) const {
  return std::any_of(components.begin(), components.end(),
                     [&](const AddressComponent& component) { return component.part == part; });
}

const FieldRole* EngineSettings::FindRole(std::u16string_view name) const {
  for (const FieldRole& role : roles) {
    if (CompareNoCase(role.role, name) == 0) return &role;
  }
  return nullptr;
}

// ---- The index and the data --------------------------------------------------------------------

IndexPlace FindIndexPlace(const EngineProperties& properties) {
  const String folder = properties.Text("DefaultPath");
  if (properties.Has("RD.IndexFile")) {
    String file = properties.Text("RD.IndexFileName");
    if (!file.empty() && !FileSystemPath(file).IsAbsolute()) {
      file = folder.empty() ? String() : JoinPath(folder, file);
    }
    return {file, false};
  }
  const String name = properties.Text("SafeLocatorName");
  if (properties.Text("RD.LocatorIndex").empty() || name.empty() || folder.empty()) return {};
  if (!FileSystemPath::IsPlainName(name)) throw EngineError{LE_NOT_POSSIBLE, ToUtf8(name)};
  return {JoinPath(folder, name + u".lox"), true};
}

bool AreEqual(const LE_Properties& a, const LE_Properties& b) {
  return std::ranges::equal(a, b, [](const LE_Property& left, const LE_Property& right) {
    return left.name == right.name && left.value == right.value;
  });
}

bool HaveSameData(const LE_Properties& a, const LE_Properties& b) {
  auto concerns_data = [](const LE_Property& property) {
    const std::string name = FoldName(property.name);
    for (std::string_view start :
         {"rd.", "placenamealias.", "field", "ref.file", "defaultpath", "safelocatorname"}) {
      if (name.starts_with(start)) return true;
    }
    return false;
  };
  auto in_a = a.begin(), in_b = b.begin();
  for (;; ++in_a, ++in_b) {
    in_a = std::find_if(in_a, a.end(), concerns_data);
    in_b = std::find_if(in_b, b.end(), concerns_data);
    if (in_a == a.end() || in_b == b.end()) return in_a == a.end() && in_b == b.end();
    if (FoldName(in_a->name) != FoldName(in_b->name) || in_a->value != in_b->value) return false;
  }
}

}  // namespace Vrel
