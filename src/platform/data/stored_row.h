// Row objects of stored tables.
#ifndef PLATFORM_DATA_STORED_ROW_H_
#define PLATFORM_DATA_STORED_ROW_H_

#include <memory>
#include <vector>

#include "platform/core/values.h"
#include "platform/data/cells.h"
#include "platform/data/rows.h"

namespace Vrel {

class CTable;

// The rows of one page of a cursor, one record (cells.h) behind the other.
struct Page {
  struct Entry {
    int64_t row_id;
    size_t offset;  // of its record
    size_t size;
  };
  std::vector<Entry> rows;
  std::unique_ptr<char[]> bytes;
  size_t size = 0;
  size_t capacity = 0;

  void Clear() {
    rows.clear();
    size = 0;
  }
  // Room for `count` more bytes; what was there may move.
  char* Append(size_t count) {
    if (capacity - size < count) Grow(count);
    size += count;
    return bytes.get() + size - count;
  }

 private:
  void Grow(size_t count);
};

// The values of a row: as fetched, with what was set since over them. Values are made when they are
// asked for.
class RowValues {
 public:
  // A new row.
  void Bind(ComPtr<CTable> table, TableInfoPtr info);
  // Shows a row of a page and keeps the page alive, for a row object that serves many rows.
  void Show(const std::shared_ptr<const Page>& page, const Page::Entry& entry);
  // Copies the row's record instead, so that one row does not keep a page of hundreds alive.
  void Copy(const Page& page, const Page::Entry& entry);

  CTable* table() const { return table_.Get(); }
  const TableInfoPtr& info() const { return info_; }
  int64_t row_id() const { return row_id_; }
  int32_t place = 0;  // as IPlacedRow has it; 0: behind all others
  bool is_stored() const { return is_stored_; }

  HRESULT GetValue(int32_t index, VARIANT* out) const;
  HRESULT SetValue(int32_t index, const VARIANT& value);
  // What was set and where it is, null for others.
  const VARIANT* FindSet(size_t index) const {
    return index < set_.size() && set_[index].is_set ? &set_[index].value.Get() : nullptr;
  }
  bool IsChanged(size_t index) const { return index < set_.size() && set_[index].is_changed; }
  void MarkStored(int64_t row_id);

 private:
  struct SetValueEntry {
    Variant value;
    bool is_set = false;
    bool is_changed = false;  // since it was fetched or stored
  };

  ComPtr<CTable> table_;
  TableInfoPtr info_;
  int64_t row_id_ = -1;           // of a stored row, which may be any number
  bool is_stored_ = false;        // not a new row
  const char* record_ = nullptr;  // null: nothing fetched
  std::shared_ptr<const Page> page_;
  std::unique_ptr<char[]> own_record_;
  std::vector<SetValueEntry> set_;  // empty until something is set
};

// How the layer finds its own values behind a row that a host has wrapped.
struct IStoredValues : IUnknown {
  static constexpr GUID kIid = Uuid("6F3E1B52-90C7-4D2A-8A41-5B7E0C93D6F8");
  virtual RowValues& Values() = 0;
};

// What every row object answers, over ComObject or Aggregable.
template <class Base>
class RowFaces : public Base {
 public:
  using Base::Base;

  HRESULT GetValue(int32_t index, VARIANT* out) override { return values_.GetValue(index, out); }
  HRESULT SetValue(int32_t index, const VARIANT& value) override {
    return values_.SetValue(index, value);
  }
  HRESULT GetFields(IFields** out) override;
  HRESULT GetShape(IGeometry** out) override;
  HRESULT SetShape(IGeometry* geometry) override;
  HRESULT Store() override;
  HRESULT GetClass(IObjectClass** out) override;
  HRESULT HasValueChanged(int32_t index, VARIANT_BOOL* out) override;
  RowValues& Values() override { return values_; }

 protected:
  RowValues values_;
};

using RowObject =
    ComObject<IFeatureBuffer, IStoredValues, IPlacedRow, OnDemand<IFeature>, OnDemand<IRowChanges>>;

class CRow final : public RowFaces<RowObject> {
 public:
  enum Kind { kBuffer, kRow };
  explicit CRow(Kind kind) : kind_(kind) {}
  HRESULT SetPlace(int32_t place) override {
    values_.place = place;
    return S_OK;
  }

 private:
  void* QueryMore(const GUID& iid) override;  // a buffer is no row
  Kind kind_;
};

}  // namespace Vrel

#endif  // PLATFORM_DATA_STORED_ROW_H_
