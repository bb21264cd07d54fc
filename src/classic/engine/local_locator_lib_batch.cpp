// Tables of addresses. The engine drives the batch: it asks for row after row, matches each and
// hands it back, all on the calling thread.
//
//   1. The rows know their input and output (BatchLocateInfo).
//   2. Each column of the output is held against the fields of the engine's answers (Columns).
//   3. The engine runs; a row that cannot be read or written ends it (TableRows).
//   4. What was written becomes part of the output, also after a cancel, but not after a failure.
//
// Other threads may use the library meanwhile: the batch holds the lock only from the moment a row
// was read until its answer is there.
#include <algorithm>
#include <optional>

#include "classic/engine/local_locator_lib.h"
#include "interfaces/locators/locator.h"
#include "locators/batch/batch_locate_info_concatenate.h"
#include "locators/batch/batch_locate_info_features.h"
#include "module/diag/cancel_trackers.h"
#include "module/values/properties.h"

namespace Vrel {

namespace {

// The buffers that the engine fills, one for each field of its answers. For fields that the batch
// wants they are the batch's own.
class Columns {
 public:
  Columns(const std::vector<LE_OutputField>& fields, BatchLocateInfoCallbacks* rows)
      : rows_(rows), places_(fields.size(), kUnwanted) {
    StringArray names;
    for (const LE_OutputField& field : fields) names.push_back(ToWide(field.name));
    const StringArray wanted = FieldsOfColumns(rows->output_names(), names);
    for (size_t i = 0; i < wanted.size(); ++i) {
      const auto field = std::ranges::find(names, wanted[i]);
      if (!wanted[i].empty()) places_[field - names.begin()] = i;
    }
    for (const size_t place : places_) {
      const bool is_wanted = place != kUnwanted;
      types.push_back(is_wanted ? rows->outputs.types[place] : LE_Type{LE_Type::kText, 0});
      values.push_back(is_wanted ? rows->outputs.values[place] : nothing_);
    }
    indicators.assign(places_.size(), 0);
  }

  // Outputs that the engine did not fill have no value.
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

}  // namespace

// The engine's callbacks for each row. They keep the reason of a failure for the caller.
class LocalLocatorLib::TableRows {
 public:
  TableRows(LocalLocatorLib* library, ILocator* locator, BatchLocateInfoCallbacks* batch)
      : library_(library), batch_(batch) {
    ComPtr<IPropertySet> set;
    Check(GetLocatorPropertySet(locator, set.Out()));
    Check(PropertySetToLEProperties(set.Get(), &properties_));
    const Turn turn(library->lock_);
    library->OpenWith(properties_);
    engine_ = library->engine_;
    change_ = library->changes_;
    std::vector<LE_OutputField> fields;
    CheckEngine(LE_locator_describe_output(engine_.get(), &fields));
    columns_.emplace(fields, batch);
  }

  HRESULT Match(ITrackCancel* tracker) {
    const int32_t code =
        LE_batch_locate(engine_.get(), this, batch_->inputs.types, batch_->inputs.values, Next,
                        columns_->types, columns_->values, columns_->indicators, Store, tracker);
    if (Failed(failure_)) {
      if (error_) SetErrorInfo(error_.Get());
      return failure_;
    }
    if (code != 0 && code != LE_CANCELLED) return SetLocationEngineErrorInfo(code);
    return batch_->FlushOutput();
  }

 private:
  static int32_t Next(void* context, void** row) {
    const auto self = static_cast<TableRows*>(context);
    ComPtr<IRowBuffer> output;
    int32_t code = self->Answer([&] { return self->batch_->FillInputRow(output.Out()); });
    if (code == 0) code = self->TakeTurn();
    if (code == 0) *row = output.Detach();  // after a failure the engine does not return the row
    return code;
  }
  static int32_t Store(void* context, void* row, int32_t status) {
    const auto self = static_cast<TableRows*>(context);
    self->turn_.unlock();
    const auto output = ComPtr<IRowBuffer>::Attach(static_cast<IRowBuffer*>(row));
    if (status == LE_END) return 0;
    return self->Answer([&] {
      self->columns_->ToBatch();
      return self->batch_->StoreResultRow(output.Get());
    });
  }

  // Locks the library until the row is stored; restores the batch's properties if needed.
  int32_t TakeTurn() {
    turn_.lock();
    if (library_->changes_ == change_) return 0;
    const int32_t code = LE_locator_set_property(engine_.get(), properties_);
    change_ = ++library_->changes_;
    if (code != 0) turn_.unlock();
    return code;
  }

  template <class Call>
  int32_t Answer(Call call) {
    const HRESULT hr = Guard(call);
    if (Succeeded(hr)) return hr == S_FALSE ? LE_END : 0;
    failure_ = hr;
    GetErrorInfo(error_.Out());
    return -1;
  }

  LocalLocatorLib* const library_;
  BatchLocateInfoCallbacks* const batch_;
  LE_Properties properties_;
  std::shared_ptr<LE_Locator> engine_;
  uint64_t change_ = 0;
  std::optional<Columns> columns_;
  std::unique_lock<std::recursive_mutex> turn_{library_->lock_, std::defer_lock};
  HRESULT failure_ = S_OK;
  ComPtr<IErrorInfo> error_;
};

HRESULT LocalLocatorLib::Run(ILocator* locator, BatchLocateInfoCallbacks* batch,
                             ITrackCancel* tracker) {
  // The engine is set up last, since Init asks the locator for its fields.
  return TableRows(this, locator, batch).Match(tracker);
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
