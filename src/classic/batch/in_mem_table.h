// A table without rows of its own. A batch reads addresses from it while another thread still fills
// its queue, or writes answers into it that go straight to whoever waits for them.
//
//   const auto queue = Geocoding::MakeCounted<RowQueue>();
//   const auto input = MakeObject<InMemTable>(fields, u"Key", InMemTable::Input{queue, stop});
//   const auto output = MakeObject<InMemTable>(
//       match_fields, u"Key", InMemTable::Output([&](IRowBuffer* row) { … }));
//   geocoding->MatchTable(input.Get(), u"Road,Town", nullptr, output->Identity(), …);
//
// Both have the given fields and behind them one text field, the key by which an answer is known to
// belong to an address.
#ifndef CLASSIC_BATCH_IN_MEM_TABLE_H_
#define CLASSIC_BATCH_IN_MEM_TABLE_H_

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>

#include "locators/batch/batch_locate_info.h"
#include "module/core/queue.h"
#include "platform/data/fields.h"
#include "platform/data/rows.h"
#include "platform/data/tables.h"

namespace Vrel {

// A null row is the end.
using RowQueue = Geocoding::CMultiProducerSingleConsumerQueue<ComPtr<IRow>>;

class InMemTable final : public ComObject<ITable, IFeatureClass, ISharedOutput> {
 public:
  static constexpr int32_t kKeyLength = 10;  // characters

  struct Input {
    Geocoding::CRefHandle<RowQueue> rows;
    // Once true it ends the rows at once; may be null. Asking a tracker for each row would cost
    // more than handing out the row.
    std::shared_ptr<const std::atomic<bool>> stop;
  };
  // Gets every row on the thread that inserts it, so several at a time, and null for an inserted
  // null. The row is the writer's, who may use it again.
  using Output = std::function<HRESULT(IRowBuffer* row)>;
  // The fields are shared, their collection is copied. Throws std::bad_alloc and StatusError.
  InMemTable(IFields* fields, const char16_t* key_name, Input input)
      : InMemTable(fields, key_name, std::move(input), {}) {}
  InMemTable(IFields* fields, const char16_t* key_name, Output output)
      : InMemTable(fields, key_name, {}, std::move(output)) {}

  // S_OK with a row; E_PENDING when none came within 50 ms: ask again; S_FALSE once at the end, and
  // E_FAIL from then on. E_UNEXPECTED for an output. Any thread.
  HRESULT NextRow(IRow** out);
  HRESULT AddResultRow(IRowBuffer* row);

  // ---- ITable and IFeatureClass: what is missing here answers E_NOTIMPL ------------------------

  HRESULT FindField(const char16_t* name, int32_t* out) override {
    return fields_->FindField(name, out);
  }
  HRESULT get_Fields(IFields** out) override { return fields_.CopyTo(out); }
  HRESULT NewRowBuffer(IRowBuffer** out) override;
  HRESULT NewFeatureBuffer(IFeatureBuffer** out) override;
  HRESULT OpenCursor(IQueryFilter*, VARIANT_BOOL, ICursor** out) override;  // all rows
  HRESULT OpenInsertCursor(VARIANT_BOOL, ICursor** out) override {
    return OpenCursor(nullptr, VARIANT_FALSE, out);
  }
  HRESULT OpenFeatureInsertCursor(VARIANT_BOOL, IFeatureCursor** out) override;

  HRESULT AddField(IField*) override { return E_NOTIMPL; }
  HRESULT AddIndex(IIndex*) override { return E_NOTIMPL; }
  HRESULT HasIdentifierField(VARIANT_BOOL*) override { return E_NOTIMPL; }
  HRESULT GetIdentifierFieldName(BSTR*) override { return E_NOTIMPL; }
  HRESULT CreateRow(IRow**) override { return E_NOTIMPL; }
  HRESULT DeleteRows(IQueryFilter*) override { return E_NOTIMPL; }
  HRESULT CountRows(IQueryFilter*, int32_t*) override { return E_NOTIMPL; }
  HRESULT OpenUpdateCursor(IQueryFilter*, VARIANT_BOOL, ICursor**) override { return E_NOTIMPL; }
  HRESULT GetShapeFieldName(BSTR*) override { return E_NOTIMPL; }
  HRESULT CreateFeature(IFeature**) override { return E_NOTIMPL; }
  HRESULT OpenFeatureUpdateCursor(IQueryFilter*, VARIANT_BOOL, IFeatureCursor**) override {
    return E_NOTIMPL;
  }

 private:
  InMemTable(IFields* fields, const char16_t* key_name, Input input, Output output);

  const ComPtr<IFieldsEdit> fields_;
  int32_t key_column_ = -1;
  int32_t shape_column_ = -1;

  std::mutex lock_;  // one reader at a time
  const Input input_;
  bool has_ended_ = false;
  const Output output_;
};

}  // namespace Vrel

#endif  // CLASSIC_BATCH_IN_MEM_TABLE_H_
