/*
 * Keeps the values of one row and puts row objects over them. A value is looked for first among
 * those that were set and then in the fetched record, which lies in a shared page or in a copy the
 * row owns. Bind comes first, because the column description it brings decides which indexes are
 * valid; Show or Copy then bring a record, and a new row has none. Store hands the values to the
 * table under its lock, and MarkStored brings them up to date once the write is committed.
 */
#include "platform/data/stored_row.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "platform/com/class_table.h"
#include "platform/com/failure.h"
#include "platform/data/stored_table.h"

namespace Vrel {

// ---- Page --------------------------------------------------------------------------------------

void Page::Grow(size_t count) {
  // The largest of three sizes wins: with capacity 4096 and size 4000, 200 more bytes give 8192,
  // but 10000 more give 14000. Pointers into the old block end here, which is why an Entry keeps
  // an offset.
  constexpr size_t kFirst = 4096;
  size_t larger = std::max({kFirst, capacity * 2, size + count});
  std::unique_ptr<char[]> moved(new char[larger]);
  // A page that has no block yet has a null pointer, which memcpy must not get even for zero
  // bytes.
  if (size) std::memcpy(moved.get(), bytes.get(), size);
  bytes = std::move(moved);
  capacity = larger;
}

// ---- RowValues ---------------------------------------------------------------------------------

void RowValues::Bind(ComPtr<CTable> table, TableInfoPtr info) {
  table_ = std::move(table);
  info_ = std::move(info);
}

// The object goes on to another row here, so values set on the former one must go or they would
// cover the new record. The page pointer is replaced only when it differs, which spares the
// reference count while rows of one page follow each other.
void RowValues::Show(const std::shared_ptr<const Page>& page, const Page::Entry& entry) {
  if (page_ != page) page_ = page;
  record_ = page->bytes.get() + entry.offset;
  row_id_ = entry.row_id;
  is_stored_ = true;
  set_.clear();
}

// A record can be moved as a block, since GetValue finds its variable bytes from the start of the
// record. Values set before stay over the copy.
void RowValues::Copy(const Page& page, const Page::Entry& entry) {
  own_record_.reset(new char[entry.size]);
  std::memcpy(own_record_.get(), page.bytes.get() + entry.offset, entry.size);
  record_ = own_record_.get();
  row_id_ = entry.row_id;
  is_stored_ = true;
}

HRESULT RowValues::GetValue(int32_t index, VARIANT* out) const {
  if (!out) return Refused(E_POINTER);
  VariantInit(out);
  if (!info_) return Refused(E_UNEXPECTED);
  size_t count = info_->columns.size();
  if (index < 0 || static_cast<size_t>(index) >= count) return Refused(E_INVALIDARG);
  if (const VARIANT* value = FindSet(index)) return VariantCopy(out, value);
  // A new row answers with an empty VARIANT and S_OK for a column nobody has set.
  if (!record_) return S_OK;
  const Cell* cells = reinterpret_cast<const Cell*>(record_);
  const HRESULT hr = Guard([&] {
    // The record is one cell for each column, then the bytes that the cells refer to: with 5
    // columns these start at 5 * sizeof(Cell).
    return ValueFromCell(info_->columns[index], cells[index], record_ + count * sizeof(Cell), out);
  });
  // Only E_FAIL from the shape column gets a text that names the row; other results pass as they
  // are.
  if (hr != E_FAIL || index != info_->shape) return hr;
  return FailWith(hr, u"The shape in row %d of the table %s is damaged.", row_id_, info_->name);
}

// The identifier is refused because its value comes from the insert. Setting a value equal to the
// old one still counts as a change.
HRESULT RowValues::SetValue(int32_t index, const VARIANT& value) {
  if (!info_) return Refused(E_UNEXPECTED);
  size_t count = info_->columns.size();
  if (index < 0 || static_cast<size_t>(index) >= count || index == info_->identifier) {
    return E_INVALIDARG;
  }
  return Guard([&] {
    // Copying and resizing may throw, so both come before the old entry is replaced.
    Variant copy(value);
    if (set_.empty()) set_.resize(count);
    set_[index] = {std::move(copy), true, true};
  });
}

// Entries lose their change mark but stay set, since the record below them still has the old
// values. A row that was stored before keeps its number and ends at the exchange.
void RowValues::MarkStored(int64_t row_id) {
  for (SetValueEntry& entry : set_) entry.is_changed = false;
  if (std::exchange(is_stored_, true)) return;
  row_id_ = row_id;
  if (info_->identifier < 0) return;
  if (set_.empty()) set_.resize(info_->columns.size());
  // Not marked as changed, or the next Update would write the identifier. The cast loses nothing
  // for numbers from Insert, which refuses those beyond 32 bits.
  set_[info_->identifier] = {Variant(static_cast<int32_t>(row_id)), true, false};
}

// ---- Row objects -------------------------------------------------------------------------------

template <class Base>
HRESULT RowFaces<Base>::GetFields(IFields** out) {
  if (!out) return Refused(E_POINTER);
  *out = nullptr;
  return values_.info() ? values_.info()->fields.CopyTo(out) : E_UNEXPECTED;
}

// Goes through GetValue, so a shape that was set but not stored yet is found too. No shape column,
// or a value that holds no object, is a success without a shape.
template <class Base>
HRESULT RowFaces<Base>::GetShape(IGeometry** out) {
  return GuardOut(out, [&] {
    Variant shape;
    if (!values_.info()) return E_UNEXPECTED;
    if (values_.info()->shape < 0) return S_OK;
    Check(values_.GetValue(values_.info()->shape, shape.Out()));
    if (shape.Kind() == VT_UNKNOWN) *out = QueryFor<IGeometry>(shape.Get().punkVal).Detach();
    return S_OK;
  });
}

template <class Base>
HRESULT RowFaces<Base>::SetShape(IGeometry* geometry) {
  if (!values_.info()) return Refused(E_UNEXPECTED);
  if (values_.info()->shape < 0) return S_OK;
  return values_.SetValue(values_.info()->shape, geometry ? Variant(geometry) : Variant());
}

// The lock is declared before the write scope and so outlives it. MarkStored follows the commit:
// if writing fails, the row keeps its change marks, and a new row stays new.
template <class Base>
HRESULT RowFaces<Base>::Store() {
  if (!values_.table()) return Refused(E_UNEXPECTED);
  return Guard([&] {
    CTable& table = *values_.table();
    StoreLock lock(table.store());
    WriteScope write(table.store(), WriteScope::kOneStatement);
    if (values_.is_stored()) {
      table.Update(values_);
      write.Commit();
      values_.MarkStored(values_.row_id());
    } else {
      int64_t row_id = table.Insert(values_);
      write.Commit();
      values_.MarkStored(row_id);
    }
  });
}

template <class Base>
HRESULT RowFaces<Base>::GetClass(IObjectClass** out) {
  if (!out) return Refused(E_POINTER);
  *out = values_.table();
  if (*out) (*out)->AddRef();
  return *out ? S_OK : E_UNEXPECTED;
}

template <class Base>
HRESULT RowFaces<Base>::HasValueChanged(int32_t index, VARIANT_BOOL* out) {
  if (!out) return Refused(E_POINTER);
  *out = VARIANT_FALSE;
  if (!values_.info()) return Refused(E_UNEXPECTED);
  if (index < 0 || static_cast<size_t>(index) >= values_.info()->columns.size()) {
    return E_INVALIDARG;
  }
  if (values_.IsChanged(index)) *out = VARIANT_TRUE;
  return S_OK;
}

void* CRow::QueryMore(const GUID& iid) {
  if (kind_ == kBuffer) return nullptr;
  if (iid == IRowChanges::kIid) return static_cast<IRowChanges*>(this);
  return com_detail::MatchFace<IFeature>(this, iid);
}

// CRow is declared in the header while these bodies are here, so the template is instantiated for
// it explicitly.
template class RowFaces<RowObject>;

// ---- Row objects made by class -----------------------------------------------------------------

namespace {

using WrappedRow = WithFaces<Aggregable, IFeature, IFeatureBuffer, IRowChanges, IStoredValues,
                             IRowBinding, IRelatedObjectEvents>;

class CBoundRow final : public RowFaces<WrappedRow> {
 public:
  explicit CBoundRow(IUnknown* outer) : RowFaces(outer) {}

  HRESULT Bind(ITable* table, int32_t identifier) override {
    if (!table) return E_INVALIDARG;
    return Guard([&] {
      // A buffer knows which of the layer's tables stands behind this one.
      ComPtr<IRowBuffer> buffer;
      Check(table->NewRowBuffer(buffer.Out()));
      ComPtr<IStoredValues> stored = buffer.As<IStoredValues>();
      if (!stored || !stored->Values().table()) return E_INVALIDARG;  // nor is a row's own buffer
      // Filled apart and moved in at the end, so that a failing Read leaves the object with the
      // values it had.
      RowValues bound;
      bound.Bind(ComPtr<CTable>(stored->Values().table()), stored->Values().info());
      if (identifier != -1) {  // that of a new row
        StoreLock lock(bound.table()->store());
        bound.table()->Read(identifier, &bound);
      }
      values_ = std::move(bound);
      return S_OK;
    });
  }
  HRESULT OnRelatedObjectChanged(IRelationshipClass*, IRow*) override { return S_OK; }
};

}  // namespace

static const ClassRows class_rows = {{kFeatureRowClass, CreateComponent<CBoundRow>},
                                     {kPlainRowClass, CreateComponent<CBoundRow>}};

}  // namespace Vrel
