// Tables of addresses. The engine drives the batch: it asks for row after row, matches each and
// hands it back, all on the calling thread.
//
//   1. The rows know their input and output (BatchLocateInfo).
//   2. Each column of the output is held against the fields of the engine's answers (Columns).
//   3. The engine runs; a row that cannot be read or written ends it (Rows).
//   4. What was written becomes part of the output, also after a cancel, but not after a failure.
#include <algorithm>

#include "classic/engine/local_locator_lib.h"
#include "interfaces/locators/locator.h"
#include "locators/batch/batch_locate_info_concatenate.h"
#include "locators/batch/batch_locate_info_features.h"
#include "module/diag/cancel_trackers.h"

namespace Vrel {

namespace {

// The outputs as the engine fills them: one for each field of its answers, in their order. Those
// that the batch wants lie in the batch's own buffers.
class Columns {
 public:
  Columns(const std::vector<LE_OutputField>& fields, BatchLocateInfoCallbacks* rows)
      : rows_(rows), places_(fields.size(), kUnwanted) {
    const StringArray& names = rows->output_names();
    std::vector<size_t> renamed;
    for (size_t i = 0; i < names.size(); ++i) {
      const auto field = std::ranges::find_if(fields, [&](const LE_OutputField& each) {
        return CompareNoCase(ToWide(each.name), names[i]) == 0;
      });
      if (field == fields.end()) {
        renamed.push_back(i);
      } else {
        places_[field - fields.begin()] = i;
      }
    }
    for (const size_t i : renamed) {
      if (i < places_.size() && places_[i] == kUnwanted) places_[i] = i;
    }
    for (const size_t place : places_) {
      const bool is_wanted = place != kUnwanted;
      types.push_back(is_wanted ? rows->outputs.types[place] : LE_Type{LE_Type::kText, 0});
      values.push_back(is_wanted ? rows->outputs.values[place] : nothing_);
    }
    indicators.assign(places_.size(), 0);
  }

  // What nobody filled has no value.
  void ToBatch() const {
    std::ranges::fill(rows_->indicators, int16_t{1});
    for (size_t i = 0; i < places_.size(); ++i) {
      if (places_[i] != kUnwanted) rows_->indicators[places_[i]] = indicators[i];
    }
  }

  std::vector<LE_Type> types;
  std::vector<void*> values;
  std::vector<int16_t> indicators;

 private:
  static constexpr size_t kUnwanted = static_cast<size_t>(-1);
  BatchLocateInfoCallbacks* const rows_;
  std::vector<size_t> places_;  // in the batch's outputs
  char nothing_[1] = {};
};

// What the engine calls for each row. It knows only that a call failed, this also why.
struct Rows {
  static int32_t Next(void* context, void** row) {
    ComPtr<IRowBuffer> output;
    const int32_t code = static_cast<Rows*>(context)->Answer(
        [&](BatchLocateInfoCallbacks* rows) { return rows->FillInputRow(output.Out()); });
    if (code == 0) *row = output.Detach();  // otherwise nobody gives it back
    return code;
  }
  static int32_t Store(void* context, void* row, int32_t status) {
    const auto output = ComPtr<IRowBuffer>::Attach(static_cast<IRowBuffer*>(row));
    if (status == LE_END) return 0;
    const auto self = static_cast<Rows*>(context);
    return self->Answer([&](BatchLocateInfoCallbacks* rows) {
      self->columns->ToBatch();
      return rows->StoreResultRow(output.Get());
    });
  }

  BatchLocateInfoCallbacks* rows = nullptr;
  const Columns* columns = nullptr;
  HRESULT failure = S_OK;
  ComPtr<IErrorInfo> error = {};

 private:
  template <class Call>
  int32_t Answer(Call call) {
    const HRESULT hr = Guard([&] { return call(rows); });
    if (Succeeded(hr)) return hr == S_FALSE ? LE_END : 0;
    failure = hr;
    GetErrorInfo(error.Out());
    return -1;
  }
};

}  // namespace

HRESULT LocalLocatorLib::Run(ILocator* locator, BatchLocateInfoCallbacks* batch,
                             ITrackCancel* tracker) {
  // Only now: while it was made ready, the batch asked the locator for its fields.
  LE_Locator* const engine = Open(locator);
  std::vector<LE_OutputField> fields;
  int32_t code = LE_locator_describe_output(engine, &fields);
  if (code != 0) return SetLocationEngineErrorInfo(code);
  Columns columns(fields, batch);
  Rows rows{batch, &columns};
  code = LE_batch_locate(engine, &rows, batch->inputs.types, batch->inputs.values, Rows::Next,
                         columns.types, columns.values, columns.indicators, Rows::Store, tracker);
  if (Failed(rows.failure)) {
    if (rows.error) SetErrorInfo(rows.error.Get());
    return rows.failure;
  }
  if (code != 0 && code != LE_CANCELLED) return SetLocationEngineErrorInfo(code);
  return batch->FlushOutput();
}

HRESULT LocalLocatorLib::MatchTable(ILocator* locator, ITable* input,
                                    const char16_t* address_fields, const char16_t* where_clause,
                                    IUnknown* output, const char16_t* output_fields,
                                    IPropertySet* fields_to_copy, VARIANT_BOOL separate_output,
                                    ITrackCancel* tracker) {
  if (!locator || !input || !address_fields || !output || !output_fields || !fields_to_copy) {
    return E_POINTER;
  }
  SetErrorInfo(nullptr);
  return Guard([&] {
    const OutputSwitchGuard load_mode(separate_output ? output : nullptr);
    BatchLocateInfoFeatures batch;
    Check(batch.Init(locator, input, address_fields, where_clause, output, output_fields,
                     fields_to_copy, tracker, separate_output != 0, /*keep_rows=*/false));
    const auto progress = TrackCancelHelper::InitWithProgressor(tracker, input, where_clause);
    return Run(locator, &batch, tracker);
  });
}

HRESULT LocalLocatorLib::MatchTable2(ILocator* locator, ITable* input,
                                     const char16_t* address_fields, const char16_t* where_clause,
                                     IUnknown* output, const char16_t* output_fields,
                                     IPropertySet* fields_to_copy, VARIANT_BOOL separate_output,
                                     VARIANT_BOOL record_output_fields, ITrackCancel* tracker) {
  if (!locator || !input || !address_fields || !output || !output_fields || !fields_to_copy) {
    return E_POINTER;
  }
  SetErrorInfo(nullptr);
  return Guard([&] {
    const OutputSwitchGuard load_mode(separate_output ? output : nullptr);
    BatchLocateInfoConcatenate batch;
    if (record_output_fields) {
      Check(GetOutputFields(locator, batch.output_field_descriptions.Out()));
    }
    Check(batch.Init(locator, input, address_fields, where_clause, output, output_fields,
                     fields_to_copy, tracker, separate_output != 0, /*keep_rows=*/false));
    const auto progress = TrackCancelHelper::InitWithProgressor(tracker, input, where_clause);
    return Run(locator, &batch, tracker);
  });
}

HRESULT LocalLocatorLib::MatchRows(ILocator* locator, ICursor* rows, const char16_t* address_fields,
                                   IUnknown* output, const char16_t* output_fields,
                                   IPropertySet* fields_to_copy, ITrackCancel* tracker) {
  if (!locator || !rows || !address_fields || !output || !output_fields || !fields_to_copy) {
    return E_POINTER;
  }
  SetErrorInfo(nullptr);
  return Guard([&] {
    BatchLocateInfoFeatures batch;
    Check(batch.InitForRowSource(locator, rows, address_fields, QueryFor<IRowSink>(output).Get(),
                                 output_fields, fields_to_copy, tracker));
    return Run(locator, &batch, tracker);
  });
}

}  // namespace Vrel
