// The settings of the engine, as the properties of a classic locator give them.
//
//   EngineSettings settings(properties);
//   for (const AddressComponent& component : settings.components) … component.name …
//
// Properties that are not named here are accepted and not read.
#ifndef CLASSIC_ENGINE_ENGINE_SETTINGS_H_
#define CLASSIC_ENGINE_ENGINE_SETTINGS_H_

#include <optional>
#include <vector>

#include "classic/engine/street_line.h"
#include "interfaces/locators/distance_unit.h"
#include "platform/com/com.h"

namespace Vrel {

struct IPropertySet;

// The codes that callers distinguish. All others only have a text.
enum LE_Code : int32_t {
  LE_NO_MEMORY = -501,
  LE_NO_REFERENCE_DATA = -502,  // they cannot be opened or read
  LE_NO_FIELD = -503,           // the reference table has no such field for a role
  LE_INDEX_NOT_WRITTEN = -504,
  LE_NOT_POSSIBLE = -505,  // for this locator
  LE_NO_MATCH = -531,      // nothing was found
  LE_LOW_SCORE = -532,     // something was found, but nothing good enough
  LE_CANCELLED = -551,
  LE_INDEX_OF_OTHER_KIND = -558,  // or damaged; a refresh mends it
};

// Thrown within the engine. The detail stands in the text for the host.
struct EngineError {
  int32_t code;
  String detail;  // a table, a field, a file
};

// The properties of a locator as texts. The set stays with the caller.
class EngineProperties {
 public:
  explicit EngineProperties(IPropertySet* set) : set_(set) {}

  StringArray Texts(const String& name) const;
  String Text(const String& name) const;    // the first one
  String Joined(const String& name) const;  // a long text, stored in pieces
  double Number(const String& name, double absent) const;
  bool Flag(const String& name, bool absent = false) const;  // "true" in any letter case

 private:
  IPropertySet* const set_;
};

// What a request gives, as users see it.
struct EngineInput {
  static constexpr size_t kLine = ~size_t{0};  // the street line, or a piece of it

  String name, alias;
  bool required = false;
  int32_t length = 0;
  size_t part = kLine;
  bool is_second = false;  // of the second street of an intersection
};

// A part of an address as the locator describes it: one of AddressPart, or a role of its own.
struct AddressComponent {
  size_t part;
  String name;
  String alias;
};

// A field of the reference table, by the part that it plays.
struct FieldRole {
  String role;   // "StreetName", "LeftFrom"
  String field;  // empty: the table has none
  bool required = true;
  static constexpr size_t kNoPart = ~size_t{0};
  size_t part = kNoPart;  // ranges, the zones of both sides, ID and Shape have none of their own
};

// Where the index of a locator lies.
struct IndexPlace {
  String path;          // empty: in memory
  bool is_own = false;  // the locator's own file, and not one of the reference data
};

struct EngineSettings {
  explicit EngineSettings(IPropertySet* properties);

  enum Mode : int32_t { kMatch = 0, kStandardize = 1, kMatchStandardized = 2 };
  enum InputType : int32_t { kEither = 0, kAddress = 1, kIntersection = 2 };

  // ---- The request -----------------------------------------------------------------------------
  int32_t mode = kMatch;
  int32_t input_type = kEither;
  bool all_candidates = false;
  // Of equal matches the nearest to this place comes first. In the coordinates of the reference data.
  std::optional<std::pair<double, double>> near;

  // ---- The locator -----------------------------------------------------------------------------
  std::vector<EngineInput> fields;  // without their parts
  // The parts that the locator knows, in their order.
  std::vector<AddressComponent> components;
  size_t part_count = kAddressParts;  // AddressPart and the roles behind it
  bool Knows(size_t part) const;

  bool supports_intersections = false;
  StringArray connectors;  // in upper case
  double min_match_score = 90, min_candidate_score = 10;
  double spelling_sensitivity = 80;
  bool match_if_tie = true;

  double side_offset = 0, end_offset = 0;  // the latter in percent
  DistanceUnit side_offset_unit = DistanceUnit::kReferenceDataUnits;
  double reverse_distance = 100;
  DistanceUnit reverse_distance_unit = DistanceUnit::kMeters;

  bool writes_xy = false, writes_address = false, writes_id = false, writes_percent = false;

  // ---- The reference data ----------------------------------------------------------------------
  bool has_reference_file = false;  // which the engine cannot read
  String folder;                    // paths are relative to it
  String workspace;                 // its description
  String table;                     // empty: none is chosen
  std::vector<FieldRole> roles;
  const FieldRole* FindRole(std::u16string_view role) const;

  String alias_table, alias_workspace, alias_column;
  StringArray alias_address_columns;
};

// LE_NOT_POSSIBLE when the locator's name is no plain name.
IndexPlace FindIndexPlace(const EngineProperties& properties);

// Only what says which reference data and index a locator has: while that is equal, they stay open.
ComPtr<IPropertySet> DataProperties(IPropertySet* properties);

}  // namespace Vrel

#endif  // CLASSIC_ENGINE_ENGINE_SETTINGS_H_
