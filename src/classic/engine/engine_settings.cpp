/*
 * Reads the property set of a locator into EngineSettings, works out where its index file lies,
 * and picks out the properties that concern its data. EngineProperties does the reading and
 * handles absent values. The constructor depends on its order: the table entry names the property
 * with the columns, the columns become roles, the roles get part numbers, and only from these come
 * the components. Knows and FindRole then answer from the finished lists, which the code for
 * requests and results uses to decide what fields there are.
 */
#include "classic/engine/engine_settings.h"

#include <algorithm>

#include "module/values/properties.h"
#include "module/values/texts.h"
#include "module/values/units.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

// The position in this list and the next is the number of the part, so both have to keep the order
// of the part constants. The names are also what roles and input fields are compared with,
// ignoring case.
constexpr const char16_t* kPartNames[kAddressParts] = {
    u"House", u"PreDir", u"PreType", u"StreetName", u"StreetType", u"SufDir", u"Zone"};
// What users see; an alias that is the name itself would hide the field from them.
constexpr const char16_t* kPartAliases[kAddressParts] = {
    u"House number", u"Prefix direction", u"Prefix type", u"Street name",
    u"Street type",  u"Suffix direction", u"Zone name"};

// Any other text counts as false, "1" and "yes" included.
bool IsTrue(std::u16string_view text) { return CompareNoCase(text, u"true") == 0; }

// These roles tell where a row lies, its ID or its ranges and zones by side. They get no part
// number and so no component of their own, though LeftFrom still makes House known and LeftZone or
// RightZone makes Zone known.
bool IsStructural(std::u16string_view role) {
  constexpr std::u16string_view kRoles[] = {u"ID",        u"Shape",   u"LeftFrom", u"LeftTo",
                                            u"RightFrom", u"RightTo", u"LeftZone", u"RightZone"};
  return std::any_of(std::begin(kRoles), std::end(kRoles),
                     [&](std::u16string_view other) { return CompareNoCase(role, other) == 0; });
}

// `PreDir,"Prefix direction",,FALSE`: a role, its name for users, and whether it is required.
FieldRole ReadRole(const String& entry) {
  // The example above gives the role PreDir with the part of that name, not required. An entry
  // without a comma is all role.
  FieldRole role;
  role.role = Trim(std::u16string_view(entry).substr(0, entry.find(u',')));
  for (size_t part = 0; part < kAddressParts; ++part) {
    if (CompareNoCase(role.role, kPartNames[part]) == 0) role.part = part;
  }
  const size_t last = entry.rfind(u',');
  // Only the word "false" behind the last comma makes a role optional; a lone "ID" or an empty
  // last item leaves it required.
  role.required = last == String::npos ||
                  CompareNoCase(Trim(std::u16string_view(entry).substr(last + 1)), u"false") != 0;
  return role;
}

// The names set the number of fields. The other lists may be shorter: a missing alias becomes the
// name, a missing flag means not required and a missing size is 0.
std::vector<EngineInput> ReadFields(const EngineProperties& properties) {
  const StringArray names = properties.Texts(u"Fields"),
                    aliases = properties.Texts(u"FieldAliases"),
                    required = properties.Texts(u"FieldsRequired"),
                    sizes = properties.Texts(u"FieldSizes");
  std::vector<EngineInput> fields;
  for (size_t i = 0; i < names.size(); ++i) {
    fields.push_back({names[i], i < aliases.size() ? aliases[i] : names[i],
                      i < required.size() && IsTrue(required[i]),
                      i < sizes.size() ? ToNumber<int32_t>(sizes[i]) : 0});
  }
  return fields;
}

}  // namespace

// ---- Properties --------------------------------------------------------------------------------

StringArray EngineProperties::Texts(const String& name) const {
  return GetPropertyVariant(set_, name.c_str()).texts;
}

String EngineProperties::Text(const String& name) const {
  StringArray texts = Texts(name);
  return texts.empty() ? String() : std::move(texts[0]);
}

// Puts a long text that is stored in several pieces together again, with nothing between them.
String EngineProperties::Joined(const String& name) const { return Join(Texts(name), u""); }

double EngineProperties::Number(const String& name, double absent) const {
  const String text = Text(name);
  std::u16string_view rest;
  const double number = ToNumber<double>(text, &rest);
  // If the rest is as long as the text, nothing was read as a number. That holds for a missing
  // property as well as for one like "abc", and both give `absent`.
  return rest.size() == text.size() ? absent : number;
}

// `absent` counts only when the property has no text at all. A text other than "true" gives false
// even where the default is true.
bool EngineProperties::Flag(const String& name, bool absent) const {
  const PropertyValue property = GetPropertyVariant(set_, name.c_str());
  if (property.value.Kind() == VT_BOOL) return property.value.Get().boolVal != 0;
  return property.texts.empty() ? absent : IsTrue(property.texts[0]);
}

// ---- Settings ----------------------------------------------------------------------------------

EngineSettings::EngineSettings(IPropertySet* set) {
  const EngineProperties properties(set);
  mode = ToNumber<int32_t>(properties.Text(u"Mode"));
  input_type = ToNumber<int32_t>(properties.Text(u"InputAddressType"));
  all_candidates = properties.Flag(u"CandidateMode");
  const StringArray place = DelimitedList(properties.Text(u"SearchNear"), u" ", false, true);
  // The place needs exactly two numbers, x and y, with a space between them. With any other count
  // `near` stays unset.
  if (place.size() == 2) near = {ToNumber<double>(place[0]), ToNumber<double>(place[1])};

  fields = ReadFields(properties);
  supports_intersections = properties.Flag(u"SupportIntersections");
  String connectors_text = properties.Text(u"IntersectionConnectors");
  // SplitAtConnector compares the connectors with words in upper case, so one left in lower case
  // would never be found.
  MakeUpper(&connectors_text);
  connectors = DelimitedList(connectors_text, u" ", true, true);
  if (connectors.empty()) connectors = {u"&"};
  // Passing the member itself as the value for an absent property keeps its default.
  min_match_score = properties.Number(u"MinimumMatchScore", min_match_score);
  min_candidate_score = properties.Number(u"MinimumCandidateScore", min_candidate_score);
  spelling_sensitivity = properties.Number(u"SpellingSensitivity", spelling_sensitivity);
  match_if_tie = properties.Flag(u"MatchIfScoresTie", match_if_tie);

  side_offset = properties.Number(u"SideOffset", side_offset);
  end_offset = properties.Number(u"EndOffset", end_offset);
  side_offset_unit = VariantToUnits(Variant(properties.Text(u"SideOffsetUnits")));
  reverse_distance = properties.Number(u"ReverseDistance", reverse_distance);
  // An absent unit must not be converted, or it would replace the default unit.
  if (const String unit = properties.Text(u"ReverseDistanceUnits"); !unit.empty()) {
    reverse_distance_unit = VariantToUnits(Variant(unit));
  }
  writes_xy = properties.Flag(u"WriteXYCoordFields");
  writes_address = properties.Flag(u"WriteStandardizedAddressField");
  writes_id = properties.Flag(u"WriteReferenceIDField");
  writes_percent = properties.Flag(u"WritePercentAlongField");

  has_reference_file = !properties.Text(u"Ref.File").empty();
  folder = properties.Text(u"DefaultPath");
  workspace = properties.Joined(u"RD.WorkspaceString");
  const String table_entry = properties.Text(u"RD.Table");
  // The table's entry is the text before the first comma, and it is part of the keys that follow.
  // For an entry T1 the table is in RD.Val.T1, its roles in RD.T1.Column and the field of the role
  // House in RD.Val.T1.House.
  const String entry(Trim(table_entry.substr(0, table_entry.find(u','))));
  if (!entry.empty()) table = properties.Text(u"RD.Val." + entry);
  for (const String& text : properties.Texts(u"RD." + entry + u".Column")) {
    FieldRole role = ReadRole(text);
    // Without a table this property holds the preferred names, not the field.
    if (!table.empty()) role.field = properties.Text(u"RD.Val." + entry + u"." + role.role);
    // A column that is neither a standard part nor structural gets the next free part number.
    // ReadRequest sizes its parts by part_count, so this has to be done before any request is
    // read.
    if (role.part == FieldRole::kNoPart && !IsStructural(role.role)) role.part = part_count++;
    roles.push_back(std::move(role));
  }

  alias_table = properties.Text(u"PlacenameAlias.Table");
  alias_workspace = properties.Joined(u"PlacenameAlias.WorkspaceString");
  alias_column = properties.Text(u"PlacenameAlias.AliasColumn");
  alias_address_columns = properties.Texts(u"PlacenameAlias.AddressColumns");

  for (size_t part = 0; part < kAddressParts; ++part) {
    // Without roles nothing is known about the columns, and the standard parts are all offered.
    // Otherwise a part needs its own role, or the ranges or zones by side that stand in for House
    // and Zone.
    const bool is_known = roles.empty() || FindRole(kPartNames[part]) ||
                          (part == kHouse && FindRole(u"LeftFrom")) ||
                          (part == kZone && (FindRole(u"LeftZone") || FindRole(u"RightZone")));
    if (is_known) components.push_back({part, kPartNames[part], kPartAliases[part]});
  }
  // A part that is an input, too, gets the alias of that input.
  for (AddressComponent& component : components) {
    for (const EngineInput& field : fields) {
      if (CompareNoCase(component.name, field.name) == 0 &&
          CompareNoCase(component.name, field.alias) != 0) {
        component.alias = field.alias;
      }
    }
  }
  for (const FieldRole& role : roles) {
    // The table's own columns follow the standard components and have the role as both name and
    // alias. Standard parts were added above and would otherwise appear twice.
    if (role.part == FieldRole::kNoPart || role.part < kAddressParts) continue;
    components.push_back({role.part, role.role, role.role});
  }
}

// Goes by the components and not the roles: House is known even if the table only has the range
// LeftFrom.
bool EngineSettings::Knows(size_t part) const {
  return std::any_of(components.begin(), components.end(),
                     [&](const AddressComponent& component) { return component.part == part; });
}

// Ignores case and returns the first role of that name. The pointer leads into `roles` and is
// valid only as long as that list does not change.
const FieldRole* EngineSettings::FindRole(std::u16string_view name) const {
  for (const FieldRole& role : roles) {
    if (CompareNoCase(role.role, name) == 0) return &role;
  }
  return nullptr;
}

// ---- The index and the data --------------------------------------------------------------------

IndexPlace FindIndexPlace(const EngineProperties& properties) {
  const String folder = properties.Text(u"DefaultPath");
  // A named index file takes precedence over one derived from the locator's name.
  if (!properties.Texts(u"RD.IndexFile").empty()) {
    String file = properties.Text(u"RD.IndexFileName");
    if (!file.empty() && !FileSystemPath(file).IsAbsolute()) {
      // A relative name is taken from the locator's folder. Without a folder it cannot be resolved
      // and the file stays empty.
      file = folder.empty() ? String() : JoinPath(folder, file);
    }
    return {file, false};
  }
  const String name = properties.Text(u"SafeLocatorName");
  // The derived name needs the index entry, the locator's name and its folder; if one is missing,
  // the result is empty.
  if (properties.Text(u"RD.LocatorIndex").empty() || name.empty() || folder.empty()) return {};
  // The name becomes part of a path, so one that is not a plain file name is refused and the file
  // stays in the folder. GuardEngine turns the exception into its code.
  if (!FileSystemPath::IsPlainName(name)) throw EngineError{LE_NOT_POSSIBLE, Excerpt(name)};
  return {JoinPath(folder, name + u".lox"), true};
}

ComPtr<IPropertySet> DataProperties(IPropertySet* properties) {
  // These are beginnings of names, compared without case: "Field" covers Fields, FieldAliases,
  // FieldsRequired and FieldSizes. Properties such as MinimumMatchScore or SideOffset are not
  // taken along.
  constexpr std::u16string_view kStarts[] = {u"RD.",      u"PlacenameAlias.", u"Field",
                                             u"Ref.File", u"DefaultPath",     u"SafeLocatorName"};
  ComPtr<IPropertySet> data = NewPropertySet();
  PropertySetIterator all;
  Check(all.Load(properties));
  for (size_t i = 0; i < all.Names().size(); ++i) {
    const std::u16string_view name = ViewOf(all.Names()[i]);
    const bool is_of_data = std::ranges::any_of(kStarts, [&](std::u16string_view start) {
      return CompareNoCase(name.substr(0, start.size()), start) == 0;
    });
    // Copies into a new set and leaves the given one unchanged. A failed write ends the copying
    // with an exception, so that no incomplete set is returned.
    if (is_of_data) Check(data->SetProperty(all.Names()[i], all.Values()[i]));
  }
  return data;
}

}  // namespace Vrel
