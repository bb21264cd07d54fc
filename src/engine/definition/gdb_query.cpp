#include "engine/definition/gdb_query.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "engine/definition/definition_xml.h"
#include "engine/definition/names.h"
#include "engine/definition/property_list.h"
#include "engine/definition/ux_coordref_wrapper.h"
#include "module/shapes/geometry_fields.h"
#include "module/values/objects.h"
#include "module/values/texts.h"
#include "module/values/variants.h"
#include "module/workspaces/sql_names.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"

namespace Vrel {

namespace LE {

namespace {

constexpr double kNotANumber = std::numeric_limits<double>::quiet_NaN();

// The place of a column whose name may have its table in front, -1 for none. `bare` becomes the name
// without the table. Names of columns may have dots of their own.
template <class Owner>
int32_t FindColumn(Owner* owner, const String& column, String* bare) {
  for (*bare = column;;) {
    if (const int32_t at = FindField(owner, bare->c_str()); at >= 0) return at;
    const size_t dot = bare->find(u'.');
    if (dot == String::npos) return -1;
    bare->erase(0, dot + 1);
  }
}

void Enlarge(double* minimum, double* maximum, double other_minimum, double other_maximum) {
  // Unknown bounds are NaN, which fmin and fmax ignore.
  *minimum = std::fmin(*minimum, other_minimum);
  *maximum = std::fmax(*maximum, other_maximum);
}

}  // namespace

String AndConditions(const String& a, const String& b) {
  if (Trim(a).empty()) return b;
  return Trim(b).empty() ? a : u"(" + a + u") AND (" + b + u")";
}

// ---- One query ---------------------------------------------------------------------------------

HRESULT GDBQuery::Execute(const char16_t* condition, IRealRecordsProgressor* progressor) {
  progressor_ = ComPtr<IRealRecordsProgressor>(progressor);
  record_count_ = 0;
  // Executing a join reads all its records, which is not done twice.
  if (is_unread_ && condition_ == ViewOf(condition)) return S_OK;
  is_unread_ = false;
  row_.Reset();
  cursor_.Reset();
  return Guard([&] {
    condition_ = ViewOf(condition);
    const ComPtr<ITableStore> store = definition_.workspace.As<ITableStore>();
    if (!store) return E_NOINTERFACE;
    OpenCursor(store.Get(), AndConditions(definition_.where, String(ViewOf(condition))));
    BindFields(store.Get());
    ComPtr<IField> shape;
    if (const HRESULT hr = FindGeometryField(cursor_fields_.Get(), shape.Out()); Failed(hr)) {
      return FailWith(hr, u"The reference table %s has no shapes.", definition_.tables);
    }
    Check(shape->GetGeometryDefinition(geometry_.Out()));
    is_unread_ = true;
    return S_OK;
  });
}

void GDBQuery::OpenCursor(ITableStore* store, const String& where) {
  if (definition_.tables.size() != 1) {
    ComPtr<IQueryDefinition> query;
    Check(store->CreateQuery(query.Out()));
    Check(query->PutTables(Join(definition_.tables, u",").c_str()));
    Check(query->PutFields(Join(definition_.columns, u",").c_str()));
    Check(query->PutWhere(where.c_str()));
    Check(query->Evaluate(cursor_.Out()));
  } else {
    ComPtr<ITable> table;
    Check(store->OpenTable(definition_.tables[0].c_str(), table.Out()));
    const auto filter = CreateObject<IQueryFilter>(kQueryFilterClass);
    if (!filter) throw std::bad_alloc();
    for (const String& name : definition_.columns) Check(filter->AddSubField(name.c_str()));
    Check(filter->PutWhere(where.c_str()));
    Check(table->OpenCursor(filter.Get(), VARIANT_TRUE, cursor_.Out()));
  }
  Check(cursor_->GetFields(cursor_fields_.Out()));
}

void GDBQuery::BindFields(ITableStore* store) {
  fields_.clear();
  extent_.Reset();
  const ComPtr<ISqlSyntax> syntax = QueryFor<ISqlSyntax>(store);
  for (const String& column : definition_.columns) {
    String name = column, bare;
    if (syntax) Check(UnquoteFieldName(syntax.Get(), &name));
    const int32_t at = FindColumn(cursor_fields_.Get(), name, &bare);
    if (at < 0) Refuse(nullptr, {u"the reference data has no column %s", column});
    ComPtr<IField> field;
    int32_t type = 0;
    Check(cursor_fields_->GetField(at, field.Out()));
    Check(field->GetType(&type));
    if (type == kFieldGeometry) ReadExtent(store, name);
    fields_.push_back(at);
  }
}

// Reads the extent of the table that has the column.
void GDBQuery::ReadExtent(ITableStore* store, const String& column) {
  for (const String& name : definition_.tables) {
    ComPtr<ITable> table;
    Check(store->OpenTable(name.c_str(), table.Out()));
    String bare;
    if (FindColumn(table.Get(), column, &bare) < 0) continue;
    BString own_name;
    if (const auto dataset = table.As<IDataset>()) Check(dataset->GetName(own_name.Out()));
    // A column name without a table belongs to the first table that has such a column.
    if (bare != column && !IsSameName(own_name.Str() + u"." + bare, column)) continue;
    const ComPtr<ITableExtent> extent = table.As<ITableExtent>();
    if (!extent) throw StatusError{E_NOINTERFACE};
    Check(extent->GetExtent(extent_.Out()));
    return;
  }
}

HRESULT GDBQuery::NextRecord() {
  if (!cursor_) return E_UNEXPECTED;  // the last Execute has failed
  is_unread_ = false;
  const HRESULT hr = cursor_->NextRow(row_.Out());
  if (hr != S_OK) return hr;
  ++record_count_;
  return progressor_ ? progressor_->OnRecordsRead(record_count_) : S_OK;
}

HRESULT GDBQuery::GetFieldCount(int32_t* out) {
  return HandOut(static_cast<int32_t>(definition_.columns.size()), out);
}

HRESULT GDBQuery::GetValue(int32_t field, VARIANT* out) {
  if (!out) return E_POINTER;
  if (field < 0 || static_cast<size_t>(field) >= fields_.size()) return E_FAIL;
  return row_ ? row_->GetValue(fields_[field], out) : E_UNEXPECTED;
}

ComPtr<IField> GDBQuery::At(int32_t field) const {
  ComPtr<IField> found;
  if (field < 0 || static_cast<size_t>(field) >= fields_.size()) throw StatusError{E_FAIL};
  Check(cursor_fields_->GetField(fields_[field], found.Out()));
  return found;
}

HRESULT GDBQuery::GetFieldName(int32_t field, BSTR* out) {
  return GuardOut(out, [&] { return At(field)->GetName(out); });
}

HRESULT GDBQuery::GetFieldTypeName(int32_t field, BSTR* out) {
  return GuardOut(out, [&] {
    int32_t type = 0;
    Check(At(field)->GetType(&type));
    return HandOut(FieldTypeName(type), out);
  });
}

HRESULT GDBQuery::GetCoordref(ICoordref** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return geometry_ ? UxCoordrefWrapper::Create(geometry_.Get(), out) : E_UNEXPECTED;
}

bool GDBQuery::HasExtent() const {
  VARIANT_BOOL is_empty = VARIANT_TRUE;
  return extent_ && extent_->IsEmpty(&is_empty) == S_OK && !is_empty;
}

ComPtr<ISpatialReference> GDBQuery::GetSpatialReference() const {
  ComPtr<ISpatialReference> reference;
  if (geometry_) Check(geometry_->GetSpatialReference(reference.Out()));
  return reference;
}

HRESULT GDBQuery::GetExtent(ShapeExtent* out) {
  if (!out) return E_POINTER;
  return Guard([&] {
    if (!geometry_) return E_UNEXPECTED;
    ShapeExtent extent{{}, kNotANumber, kNotANumber, kNotANumber, kNotANumber};
    const ComPtr<ISpatialReference> reference = GetSpatialReference();
    if (HasExtent()) {
      Check(extent_->GetBounds(&extent.x_min, &extent.y_min, &extent.x_max, &extent.y_max));
    } else if (reference) {
      Check(reference->GetXYRange(&extent.x_min, &extent.x_max, &extent.y_min, &extent.y_max));
    }
    VARIANT_BOOL has_z = VARIANT_FALSE, has_m = VARIANT_FALSE;
    Check(geometry_->GetHasZ(&has_z));
    Check(geometry_->GetHasM(&has_m));
    if (has_z && reference) Check(reference->GetZRange(&extent.z_min, &extent.z_max));
    if (has_m && reference) Check(reference->GetMRange(&extent.m_min, &extent.m_max));
    *out = extent;
    return S_OK;
  });
}

// ---- Several queries ---------------------------------------------------------------------------

namespace {

// Different texts may describe the same system: projecting then does not change the shapes.
bool HaveOneText(ISpatialReference* first, ISpatialReference* second) {
  BString texts[2];
  Check(first->GetText(texts[0].Out()));
  Check(second->GetText(texts[1].Out()));
  return texts[0].Str() == texts[1].Str();
}

}  // namespace

void MultiQuery::Add(ComPtr<GDBQuery> query, std::vector<int32_t> columns) {
  bool is_projected = false;
  if (!parts_.empty()) {
    const auto first = parts_[0].query->GetSpatialReference(), own = query->GetSpatialReference();
    is_projected = first && own && !HaveOneText(first.Get(), own.Get());
  }
  parts_.push_back({std::move(query), std::move(columns), is_projected});
}

void MultiQuery::AddValues(const StringArray& names) {
  for (size_t i = 0; i < names.size(); ++i) {
    auto value = std::make_unique<SimpleValue>();
    value->SetName(names[i]);
    const auto part =
        std::ranges::find_if(parts_, [&](const Part& each) { return each.columns[i] >= 0; });
    if (part != parts_.end()) {
      BString type;
      Check(part->query->GetFieldTypeName(part->columns[i], type.Out()));
      value->SetType(type.Str());
    }
    columns_.push_back(value.get());
    AddOwned(std::move(value));
  }
}

ComPtr<IGeometry> MultiQuery::Project(IGeometry* shape) const {
  ComPtr<IGeometry> copy;  // the row may give the same one again
  Check(CloneAs(shape, copy.Out()));
  if (!Try([&] { return copy->Project(parts_[0].query->GetSpatialReference().Get()); })) {
    Check(copy->SetEmpty());
  }
  return copy;
}

HRESULT MultiQuery::Execute(const char16_t* condition, IRealRecordsProgressor* progressor) {
  return Guard([&] {
    condition_ = ViewOf(condition);
    progressor_ = ComPtr<IRealRecordsProgressor>(progressor);
    current_ = 0;
    return parts_.empty() ? S_FALSE : parts_[0].query->Execute(condition, progressor);
  });
}

HRESULT MultiQuery::Next() {
  while (current_ < parts_.size()) {
    GDBQuery& query = *parts_[current_].query;
    const HRESULT hr = query.NextRecord();
    if (hr == S_OK) return Guard([&] { ReadRecord(parts_[current_]); });
    if (hr != S_FALSE) return hr;
    if (++current_ == parts_.size()) break;
    GDBQuery& next = *parts_[current_].query;
    if (HRESULT hr = next.Execute(condition_.c_str(), progressor_.Get()); Failed(hr)) return hr;
    next.CountFrom(query.record_count());
  }
  return S_FALSE;
}

void MultiQuery::ReadRecord(const Part& part) {
  for (size_t i = 0; i < columns_.size(); ++i) {
    Variant value;
    if (part.columns[i] >= 0) Check(part.query->GetValue(part.columns[i], value.Out()));
    if (const auto shape = part.is_projected ? ObjectOf<IGeometry>(value) : nullptr) {
      value = Variant(Project(shape.Get()));
    }
    columns_[i]->Set(std::move(value));
  }
}

HRESULT MultiQuery::GetCoordref(ICoordref** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return parts_.empty() ? E_UNEXPECTED : parts_[0].query->GetCoordref(out);
}

// The sides of a projected box are curved, so the result gets a margin: no shape may lie outside.
HRESULT MultiQuery::GetProjectedExtent(const Part& part, ShapeExtent* out) const {
  if (HRESULT hr = part.query->GetExtent(out); Failed(hr) || !part.is_projected) return hr;
  return Guard([&] {
    constexpr double kMargin = 0.01;  // of its width
    const ComPtr<IGeometry> projected =
        Project(MakeEnvelope(out->x_min, out->y_min, out->x_max, out->y_max,
                             part.query->GetSpatialReference().Get())
                    .Get());
    VARIANT_BOOL is_empty = VARIANT_FALSE;
    Check(projected->IsEmpty(&is_empty));
    out->x_min = out->y_min = out->x_max = out->y_max = kNotANumber;
    if (is_empty) return;
    Check(projected.As<IEnvelope>()->GetBounds(&out->x_min, &out->y_min, &out->x_max, &out->y_max));
    const double x_margin = kMargin * (out->x_max - out->x_min),
                 y_margin = kMargin * (out->y_max - out->y_min);
    out->x_min -= x_margin;
    out->x_max += x_margin;
    out->y_min -= y_margin;
    out->y_max += y_margin;
  });
}

HRESULT MultiQuery::GetExtent(ShapeExtent* out) {
  if (!out) return E_POINTER;
  if (parts_.empty()) return E_UNEXPECTED;
  std::optional<ShapeExtent> all;
  for (const Part& part : parts_) {
    if (!part.query->HasExtent()) continue;
    ShapeExtent extent;
    if (HRESULT hr = GetProjectedExtent(part, &extent); Failed(hr)) return hr;
    if (!all) all = extent;
    Enlarge(&all->x_min, &all->x_max, extent.x_min, extent.x_max);
    Enlarge(&all->y_min, &all->y_max, extent.y_min, extent.y_max);
    Enlarge(&all->z_min, &all->z_max, extent.z_min, extent.z_max);
    Enlarge(&all->m_min, &all->m_max, extent.m_min, extent.m_max);
  }
  if (!all) return parts_[0].query->GetExtent(out);
  *out = *all;
  return S_OK;
}

}  // namespace LE

}  // namespace Vrel
