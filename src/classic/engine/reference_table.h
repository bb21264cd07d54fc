// The reference data of a classic locator: one table of street lines with house numbers, of points
// or of polygons, whose fields play the roles that the locator names.
//
//   ReferenceTable table(settings);
//   table.Read({3, 17}, ReferenceTable::kTexts, [&](const ReferenceRow& row) {
//     … row.parts[kStreetName] …
//     return true;
//   });
//
// Failures throw an EngineError.
#ifndef CLASSIC_ENGINE_REFERENCE_TABLE_H_
#define CLASSIC_ENGINE_REFERENCE_TABLE_H_

#include <functional>
#include <optional>
#include <span>

#include "classic/engine/engine_settings.h"
#include "module/values/units.h"
#include "platform/data/rows.h"
#include "platform/data/tables.h"

namespace Vrel {

// The house numbers and the zone on one side of a street line.
struct StreetSide {
  String from, to, zone;
};

// Two of them are equal as long as nobody has changed a row.
struct TableState {
  int64_t own_changes = -1, other_changes = -1;
  bool may_keep = false;  // what is read now
  bool IsEqual(const TableState& other) const {
    return own_changes == other.own_changes && other_changes == other.other_changes;
  }
};

struct ReferenceRow {
  int64_t id = 0;                      // the table's own identifier, or "ID"
  std::optional<double> reference_id;  // what the column "ID" says, if that is a number
  AddressParts parts;                  // in standard form, with a zone that holds for both sides
  StreetSide sides[2];                 // left and right
  String region;  // its towns, states and postal codes: "TCAMBRIDGE|SMA|C02139|"
  IRow* source = nullptr;
};

using Place = std::pair<double, double>;
// The first and the last point of a shape with several; nothing for others.
std::vector<Place> EndsOf(IGeometry* shape);

class ReferenceTable {
 public:
  // Opens the table. LE_NO_REFERENCE_DATA, LE_NO_FIELD, and LE_NOT_POSSIBLE for a reference file.
  explicit ReferenceTable(const EngineSettings& settings);

  const String& name() const { return name_; }
  const ComPtr<ISpatialReference>& reference() const { return reference_; }
  const MapUnit& unit() const { return unit_; }
  // How long a unit along x is beside one along y.
  double XScale(double y) const;
  bool HasField(size_t part) const { return part < has_part_.size() && has_part_[part]; }
  bool HasRanges() const { return has_ranges_; }
  bool HasSideZones() const { return has_side_zones_; }
  bool HasZones() const { return has_side_zones_ || HasField(kZone); }
  // Whether columns without a role tell the town, the state or the postal code. They are known by their names.
  enum RegionKind { kTowns, kStates, kCodes };
  bool Tells(RegionKind kind) const { return tells_[kind]; }
  // In the region of a row: in front of each name, by its kind, and behind it.
  static constexpr char16_t kRegionMarks[] = {u'T', u'S', u'C'}, kRegionEnd = u'|';
  // The part by which rows are found: the street name, else the first part with an input.
  size_t key_part() const { return key_part_; }
  // The field of the key, for telling indexes apart.
  const String& key_field() const { return key_field_; }
  // The column that tells rows apart.
  const String& id_field() const { return key_name_; }

  TableState GetState() const;

  enum Columns { kTexts, kShapes, kAll };
  // Reads the rows with these identifiers in their order, without those that are gone, until `row`
  // returns false. The row is the same object each time; what was not asked for is empty.
  using OnRow = std::function<bool(const ReferenceRow& row)>;
  void Read(std::span<const int64_t> ids, Columns columns, const OnRow& row) const;
  void ReadAll(Columns columns, const OnRow& row) const;
  // Null when the row has none.
  ComPtr<IGeometry> GetShape(const ReferenceRow& row) const;

 private:
  // Where the value of a column goes: into a part, or into a member of a side.
  struct Column {
    int32_t index;
    size_t part;
    size_t side;
    String StreetSide::*member;
  };

  void Open(const EngineSettings& settings);
  void FindFields(const EngineSettings& settings);
  void FindRegions();
  void ChooseKey(const EngineSettings& settings);
  void ReadRows(const String& where, Columns columns, const OnRow& row) const;
  void FillId(IRow* source, ReferenceRow* row) const;
  void FillTexts(IRow* source, ReferenceRow* row) const;
  void FillRegion(IRow* source, ReferenceRow* row) const;
  void CheckData(HRESULT hr) const;

  String name_;
  ComPtr<ITable> table_;
  ComPtr<ITableChanges> changes_;  // null for tables that do not tell
  ComPtr<ISpatialReference> reference_;
  MapUnit unit_;
  StringArray text_fields_;  // the columns that are no shape and not the key
  std::vector<Column> columns_;
  struct RegionColumn {
    int32_t index;
    String name;
    RegionKind kind;
  };
  std::vector<RegionColumn> region_columns_;
  // Rows are found by the table's own identifier, else by the column "ID".
  int32_t key_column_ = -1, id_column_ = -1, shape_column_ = -1;
  String key_name_, shape_name_;
  std::vector<bool> has_part_;
  bool has_ranges_ = false, has_side_zones_ = false;
  bool tells_[3] = {};
  size_t key_part_ = kStreetName;
  String key_field_;
};

}  // namespace Vrel

#endif  // CLASSIC_ENGINE_REFERENCE_TABLE_H_
