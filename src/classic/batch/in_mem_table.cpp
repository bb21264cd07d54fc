/*
 * Passes rows between threads behind the face of a table and keeps none itself. Cursors hold a
 * reference to the table and lead back to it: reading goes through NextRow to the queue, inserting
 * through AddResultRow to the callback. Row buffers have the given fields and the key as the last
 * one. A table gets either a queue or a callback, and the direction it did not get answers
 * E_UNEXPECTED.
 */
#include "classic/batch/in_mem_table.h"

#include "module/values/variants.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

namespace {

// One class serves as plain row and as feature. The shape is no separate member but the value at
// shape_column_, so SetValue on that column also changes what GetShape returns.
class InMemRow final : public ComObject<IFeatureBuffer, IRow> {
 public:
  InMemRow(IFields* fields, size_t count, int32_t shape_column)
      : fields_(fields), shape_column_(shape_column), values_(count) {}

  HRESULT GetValue(int32_t index, VARIANT* out) override {
    if (!out) return E_POINTER;
    if (index < 0 || static_cast<size_t>(index) >= values_.size()) return E_INVALIDARG;
    return values_[index].CopyTo(out);
  }
  HRESULT SetValue(int32_t index, const VARIANT& value) override {
    if (index < 0 || static_cast<size_t>(index) >= values_.size()) return E_INVALIDARG;
    return Guard([&] { values_[index] = Variant(value); });
  }
  HRESULT GetFields(IFields** out) override { return fields_.CopyTo(out); }
  HRESULT GetShape(IGeometry** out) override {
    if (!out) return E_POINTER;
    *out = shape_column_ < 0 ? nullptr : ObjectOf<IGeometry>(values_[shape_column_]).Detach();
    return S_OK;
  }
  // Without a geometry field shape_column_ is -1: the shape is dropped with S_OK, and GetShape
  // answers null.
  HRESULT SetShape(IGeometry* geometry) override {
    if (shape_column_ >= 0) values_[shape_column_] = geometry ? Variant(geometry) : Variant::Null();
    return S_OK;
  }

 private:
  const ComPtr<IFields> fields_;
  const int32_t shape_column_;
  std::vector<Variant> values_;
};

class InMemCursor final : public ComObject<ICursor, IFeatureCursor> {
 public:
  explicit InMemCursor(InMemTable* table) : table_(table) {}

  HRESULT FindField(const char16_t* name, int32_t* out) override {
    return table_->FindField(name, out);
  }
  HRESULT GetFields(IFields** out) override { return table_->get_Fields(out); }
  HRESULT NextRow(IRow** out) override { return table_->NextRow(out); }
  HRESULT UpdateRow(IRow*) override { return E_NOTIMPL; }
  HRESULT InsertRow(IRowBuffer* row, VARIANT* identifier) override {
    // No row is stored, so there is no number to tell: each one gets 0.
    if (identifier) Variant(0).CopyTo(identifier);
    return table_->AddResultRow(row);
  }
  HRESULT Flush() override { return S_OK; }

 private:
  const ComPtr<InMemTable> table_;
};

}  // namespace

InMemTable::InMemTable(IFields* fields, const char16_t* key_name, Input input, Output output)
    : fields_(NewFields()), input_(std::move(input)), output_(std::move(output)) {
  if (!fields) throw StatusError{E_INVALIDARG};
  // The count of the given fields is also the index of the key, which is added behind them. With 5
  // fields the key is column 5, and a row buffer has 6 values.
  Check(fields->GetCount(&key_column_));
  for (int32_t i = 0; i < key_column_; ++i) {
    ComPtr<IField> field;
    int32_t type = 0;
    Check(fields->GetField(i, field.Out()));
    Check(field->GetType(&type));
    if (type == kFieldGeometry && shape_column_ < 0) shape_column_ = i;
    Check(fields_->AddField(field.Get()));
  }
  Check(fields_->AddField(NewField(key_name, kFieldText, kKeyLength).Get()));
}

HRESULT InMemTable::NewRowBuffer(IRowBuffer** out) {
  return GuardOut(out, [&] {
    *out = static_cast<IRow*>(
        MakeObject<InMemRow>(fields_.Get(), key_column_ + 1, shape_column_).Detach());
  });
}

HRESULT InMemTable::NewFeatureBuffer(IFeatureBuffer** out) {
  return GuardOut(out, [&] {
    *out = MakeObject<InMemRow>(fields_.Get(), key_column_ + 1, shape_column_).Detach();
  });
}

HRESULT InMemTable::OpenCursor(IQueryFilter*, VARIANT_BOOL, ICursor** out) {
  return GuardOut(out, [&] { *out = MakeObject<InMemCursor>(this).Detach(); });
}

HRESULT InMemTable::OpenFeatureInsertCursor(VARIANT_BOOL, IFeatureCursor** out) {
  return GuardOut(out, [&] { *out = MakeObject<InMemCursor>(this).Detach(); });
}

HRESULT InMemTable::NextRow(IRow** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (!input_.rows) return E_UNEXPECTED;
  constexpr uint32_t kWaitMs = 50;
  // The queue is made for a single consumer, so the lock stays held during the wait in Pop, and
  // other readers wait here.
  std::lock_guard lock(lock_);
  if (has_ended_) return E_FAIL;
  ComPtr<IRow> row;
  // A set stop leaves the row null, which below counts as the end; rows still in the queue are not
  // handed out.
  if (!input_.stop || !*input_.stop) {
    const HRESULT hr = input_.rows->Pop(kWaitMs, &row);
    // Here S_FALSE means that the time ran out. Passed on as it is, it would tell the reader that
    // the rows have ended.
    if (hr == S_FALSE) return E_PENDING;
    if (Failed(hr)) return hr;
  }
  has_ended_ = !row;
  *out = row.Detach();
  return has_ended_ ? S_FALSE : S_OK;
}

HRESULT InMemTable::AddResultRow(IRowBuffer* row) {
  return output_ ? Guard([&] { return output_(row); }) : E_UNEXPECTED;
}

}  // namespace Vrel
