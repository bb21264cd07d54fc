/*
 * Opens the table that the settings name, finds out what its columns mean and hands out its rows
 * in standardized form. The constructor's steps build on each other: Open gets the table,
 * FindFields assigns columns to roles, FindRegions looks at the remaining names, and ChooseKey
 * picks the part to search by. Read and ReadAll both go through ReadRows, which fetches only the
 * columns asked for and calls back row by row until the callback returns false. Failures of the
 * data layer pass through CheckData and become exceptions.
 */
#include "classic/engine/reference_table.h"

#include <algorithm>
#include <cmath>

#include "classic/engine/region_names.h"
#include "module/shapes/geometry_fields.h"
#include "module/values/field_names.h"
#include "module/values/variants.h"
#include "module/workspaces/workspace_description.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/data/fields.h"
#include "platform/data/names.h"
#include "platform/data/sqlite.h"
#include "platform/geometry/coordinate_system.h"
#include "styles/dataset_name.h"

namespace Vrel {

namespace {

// SQLite looks up that many rows. With thousands in one condition it walks through the table instead:
// a street name that 4,000 of 200,000 rows have took 2.5 times as many instructions.
constexpr size_t kMostIds = 250;

// Ties a role to a member of one street side, 0 for left and 1 for right, so that FindFields and
// FillTexts need no case for each role.
struct SideRole {
  const char16_t* role;
  size_t side;
  String StreetSide::*member;
};
constexpr SideRole kSideRoles[] = {
    {u"LeftFrom", 0, &StreetSide::from},  {u"LeftTo", 0, &StreetSide::to},
    {u"RightFrom", 1, &StreetSide::from}, {u"RightTo", 1, &StreetSide::to},
    {u"LeftZone", 0, &StreetSide::zone},  {u"RightZone", 1, &StreetSide::zone},
};

// Of a column that tells where a street lies: "LEFT_CITY" and "CITY_L" are called "CITY", too.
std::optional<ReferenceTable::RegionKind> KindOfRegion(std::u16string_view column) {
  String name;
  for (const char16_t unit : column) {
    if (IsAlnum(unit)) name += ToUpper(unit);
  }
  // The empty affix comes first, so a name that is known as it stands wins over a shortened one.
  // "Left_City" has become "LEFTCITY" here and gives "CITY" once "LEFT" is cut off in front.
  for (const std::u16string_view more : {u"", u"LEFT", u"RIGHT", u"L", u"R", u"ADDR"}) {
    for (const bool is_in_front : {true, false}) {
      if (is_in_front ? !name.starts_with(more) : !name.ends_with(more)) continue;
      const String known =
          u' ' + name.substr(is_in_front ? more.size() : 0, name.size() - more.size()) + u' ';
      for (const auto kind :
           {ReferenceTable::kTowns, ReferenceTable::kStates, ReferenceTable::kCodes}) {
        // The blanks around the name make only whole entries of the list match, not pieces of
        // longer ones.
        if (FindNoCase(kRegionNames[kind], known) != known.npos) return kind;
      }
    }
  }
  return {};
}

}  // namespace

// The ends of the shape as a whole: with several parts, the start of the first and the end of the
// last. Three vertices give six numbers, of which 0, 1, 4 and 5 are taken; a single point is both
// ends. Without points the list is empty.
std::vector<Place> EndsOf(IGeometry* shape) {
  const auto points = QueryFor<IPointCollection>(shape);
  uint32_t parts = 0, vertices = 0;
  if (!points || Failed(points->GetCounts(&parts, &vertices)) || vertices == 0) return {};
  std::vector<double> xy(size_t{2} * vertices);
  Check(points->GetPoints(nullptr, xy.data(), nullptr, nullptr));
  return {{xy[0], xy[1]}, {xy[xy.size() - 2], xy.back()}};
}

void ReferenceTable::CheckData(HRESULT hr) const {
  // Kept apart so that ThrowEngineError reports LE_NO_MEMORY, not missing data. Success codes such
  // as S_FALSE pass, which ReadRows relies on.
  if (hr == E_OUTOFMEMORY) throw std::bad_alloc();
  if (Failed(hr)) throw EngineError{LE_NO_REFERENCE_DATA, Excerpt(name_)};
}

// ---- Opening -----------------------------------------------------------------------------------

ReferenceTable::ReferenceTable(const EngineSettings& settings) : name_(settings.table) {
  if (settings.has_reference_file) throw EngineError{LE_NOT_POSSIBLE, u"Ref.File"};
  if (name_.empty()) throw EngineError{LE_NO_REFERENCE_DATA, {}};
  Open(settings);
  FindFields(settings);
  FindRegions();
  ChooseKey(settings);
}

void ReferenceTable::Open(const EngineSettings& settings) {
  ComPtr<IWorkspaceName> workspace;
  ComPtr<ITableName> name;
  ComPtr<IUnknown> table;
  CheckData(OpenWorkspaceFromDescription(settings.workspace, settings.folder, workspace.Out()));
  CheckData(CreateDatasetName(workspace.Get(), name_, true, name.Out()));
  const ComPtr<IName> opener = name.As<IName>();
  CheckData(opener ? opener->Open(table.Out()) : E_NOINTERFACE);
  table_ = table.As<ITable>();
  // Null when the table does not offer this interface; GetState then returns its defaults.
  changes_ = table_.As<ITableChanges>();
  ComPtr<IFields> fields;
  CheckData(table_ ? table_->get_Fields(fields.Out()) : E_NOINTERFACE);
  GetGeometryFieldDefinition(fields.Get(), reference_.Out());  // none is no failure
  CheckData(GetSpatialReferenceInfo(reference_.Get(), &unit_));
}

void ReferenceTable::FindFields(const EngineSettings& settings) {
  has_part_.resize(settings.part_count);
  for (const FieldRole& role : settings.roles) {
    if (role.field.empty()) {
      // An optional role may stay without a field, but a field that is named must exist, whatever
      // the role.
      if (role.required) throw EngineError{LE_NO_FIELD, Excerpt(role.role)};
      continue;
    }
    const int32_t index = FindField(table_.Get(), role.field.c_str());
    if (index < 0) throw EngineError{LE_NO_FIELD, Excerpt(role.field)};
    if (role.part != FieldRole::kNoPart) {
      has_part_[role.part] = true;
      columns_.push_back({index, role.part, 0, nullptr});
    } else if (CompareNoCase(role.role, u"ID") == 0) {
      id_column_ = index;
      key_name_ = role.field;
    } else if (CompareNoCase(role.role, u"Shape") == 0) {
      shape_column_ = index;
      shape_name_ = role.field;
      // Shapes stay out of text_fields_, so that reading texts does not fetch geometry as well.
      continue;
    }
    text_fields_.push_back(role.field);
    for (const SideRole& side : kSideRoles) {
      if (CompareNoCase(role.role, side.role) != 0) continue;
      columns_.push_back({index, role.part, side.side, side.member});
      (side.member == &StreetSide::zone ? has_side_zones_ : has_ranges_) = true;
    }
  }
  if (id_column_ < 0) throw EngineError{LE_NO_FIELD, u"ID"};
  if (shape_column_ < 0) throw EngineError{LE_NO_FIELD, u"Shape"};
  BString own;
  // The table's own identifier, if it has one, replaces the ID role as the key by which Read
  // selects rows. The ID role's column still supplies reference_id.
  if (Succeeded(table_->GetIdentifierFieldName(own.Out()))) key_name_ = own.Str();
  key_column_ = FindField(table_.Get(), key_name_.c_str());
}

void ReferenceTable::FindRegions() {
  ComPtr<IFields> fields;
  CheckData(table_->get_Fields(fields.Out()));
  const StringArray names = ListFieldNames(fields.Get());
  for (const String& name : names) {
    const std::optional<RegionKind> kind = KindOfRegion(name);
    if (!kind) continue;
    const int32_t index = FindField(table_.Get(), name.c_str());
    // A town column that already serves as a part or zone is left out. A state or postal code
    // column with a role is still read, but does not set tells_, which stands for columns that add
    // something of their own.
    const bool has_role = std::ranges::count(columns_, index, &Column::index) > 0;
    if (has_role && *kind == kTowns) continue;  // zones are compared by themselves
    tells_[*kind] |= !has_role;
    region_columns_.push_back({index, name, *kind});
  }
}

void ReferenceTable::ChooseKey(const EngineSettings& settings) {
  auto has_input = [&](const FieldRole& role) {
    return std::ranges::any_of(settings.fields, [&](const EngineInput& field) {
      return CompareNoCase(field.name, role.role) == 0;
    });
  };
  const FieldRole* key = nullptr;
  bool key_has_input = false;
  for (const FieldRole& role : settings.roles) {
    if (!HasField(role.part) || role.part == kHouse) continue;
    // The street name wins outright. Otherwise the first part with a column is taken, until one
    // comes that has an input field, too: of a zone without input and a city with input, the city
    // becomes the key, and later parts do not replace it.
    const bool is_better = role.part == kStreetName || !key || (!key_has_input && has_input(role));
    if (!is_better) continue;
    key = &role;
    key_has_input = has_input(role);
    if (role.part == kStreetName) break;
  }
  if (!key) throw EngineError{LE_NO_FIELD, u"StreetName"};
  key_part_ = key->part;
  key_field_ = key->field;
}

double ReferenceTable::XScale(double y) const {
  if (!unit_.IsGeographic()) return 1;
  // A degree of longitude shrinks with latitude: at 60 degrees the factor is 0.5. The lower bound
  // keeps it above zero at the poles. Projected systems need no scaling.
  return std::max(std::cos(y * kDegree), 1e-6);
}

// ---- Reading -----------------------------------------------------------------------------------

TableState ReferenceTable::GetState() const {
  TableState state;
  if (changes_) {
    state.may_keep = changes_->GetChanges(&state.own_changes, &state.other_changes) == S_OK;
  }
  return state;
}

void ReferenceTable::Read(std::span<const int64_t> ids, Columns columns, const OnRow& row) const {
  // Carries the callback's stop out of ReadRows, which ends only its own query; without it the
  // next batch would start. 600 ids make batches of 250, 250 and 100. Rows come in the table's
  // order within a batch, not in that of the ids, and ids without a row are passed over.
  bool goes_on = true;
  while (!ids.empty() && goes_on) {
    const size_t count = std::min(ids.size(), kMostIds);
    std::string where = QuoteColumn(ToUtf8(key_name_)) + " IN (";
    for (size_t i = 0; i < count; ++i) where += (i > 0 ? "," : "") + std::to_string(ids[i]);
    ReadRows(ToWide(where + ")"), columns,
             [&](const ReferenceRow& next) { return goes_on = row(next); });
    ids = ids.subspan(count);
  }
}

void ReferenceTable::ReadAll(Columns columns, const OnRow& row) const {
  ReadRows({}, columns, row);
}

// An empty condition reads the whole table. The key is always fetched because FillId needs it for
// each row.
void ReferenceTable::ReadRows(const String& where, Columns columns, const OnRow& row) const {
  const auto filter = CreateObject<IQueryFilter>(kQueryFilterClass);
  CheckData(filter ? filter->PutWhere(where.c_str()) : E_OUTOFMEMORY);
  CheckData(filter->AddSubField(key_name_.c_str()));
  const bool has_shapes = columns == kShapes || columns == kAll;
  const bool has_texts = columns == kTexts || columns == kAll;
  if (has_shapes) CheckData(filter->AddSubField(shape_name_.c_str()));
  if (has_texts) {
    for (const String& name : text_fields_) CheckData(filter->AddSubField(name.c_str()));
    for (const RegionColumn& column : region_columns_) {
      CheckData(filter->AddSubField(column.name.c_str()));
    }
  }
  ComPtr<ICursor> cursor;
  CheckData(table_->OpenCursor(filter.Get(), VARIANT_TRUE, cursor.Out()));
  ComPtr<IRow> source;
  // One object serves all rows, so the Fill methods must overwrite what the last row left. Its
  // source is held only until the next row is fetched: a callback must not keep it.
  ReferenceRow next;
  for (;;) {
    const HRESULT hr = cursor->NextRow(source.Out());
    // Asked again at once. This has to come before CheckData, which would take the code for a
    // failure.
    if (hr == E_PENDING) continue;
    CheckData(hr);
    if (hr != S_OK) return;
    next.source = source.Get();
    FillId(source.Get(), &next);
    if (has_texts) FillTexts(source.Get(), &next);
    if (!row(next)) return;
  }
}

void ReferenceTable::FillId(IRow* source, ReferenceRow* row) const {
  Variant value;
  CheckData(source->GetValue(key_column_, value.Out()));
  row->id = ToKind(value, VT_I8).llVal;
}

void ReferenceTable::FillTexts(IRow* source, ReferenceRow* row) const {
  Variant value;
  CheckData(source->GetValue(id_column_, value.Out()));
  const VARIANT number = ToKind(value, VT_R8);
  // An ID that does not convert to a number leaves this empty; the row is used all the same.
  row->reference_id = number.vt == VT_R8 ? std::optional(number.dblVal) : std::nullopt;
  row->parts.assign(has_part_.size(), {});
  for (const Column& column : columns_) {
    CheckData(source->GetValue(column.index, value.Out()));
    const String text = VariantToText(value);
    // Columns with a member belong to one side of the street, the others to a part of the address.
    if (column.member) {
      row->sides[column.side].*column.member = StandardizeText(text);
    } else {
      row->parts[column.part] = StandardizePart(column.part, text);
    }
  }
  // Only after the loop, when all parts of the row are in place.
  if (HasField(kStreetName)) SplitStreetName(&row->parts);
  FillRegion(source, row);
}

void ReferenceTable::FillRegion(IRow* source, ReferenceRow* row) const {
  Variant value;
  row->region.clear();
  for (const RegionColumn& column : region_columns_) {
    CheckData(source->GetValue(column.index, value.Out()));
    const String text = StandardizeText(VariantToText(value));
    // A value of the wrong sort is dropped: a postal code in a town column, or a town in a code
    // column. State columns are exempt, since FindState yields an empty word for what it does not
    // know.
    const bool is_right = column.kind == kStates || IsPostalCode(text) == (column.kind == kCodes);
    const String word = column.kind == kStates ? String(FindState(text)) : PlainZone(text);
    if (is_right && !word.empty()) row->region += kRegionMarks[column.kind] + word + kRegionEnd;
  }
}

// Works only inside the callback, while the row's source is there, and only if shapes were among
// the columns asked for.
ComPtr<IGeometry> ReferenceTable::GetShape(const ReferenceRow& row) const {
  Variant value;
  CheckData(row.source->GetValue(shape_column_, value.Out()));
  return ObjectOf<IGeometry>(value);
}

}  // namespace Vrel
