/*
 * Serves locator requests through one shared engine, which is opened or adjusted from the
 * locator's properties. Requests for candidates, addresses and fields pass through Ask, which
 * takes the lock, has Open provide the engine and lets the caller's function turn its records into
 * property sets or fields. Table requests go to Match, which keeps its own hold on an engine and
 * takes the lock row by row. Index operations go through ChangeIndex, which drops the open engine
 * first. Open and OpenWith use engine_ and frozen_ without locking, so they must be called with
 * lock_ held.
 */
#include "classic/engine/local_locator_lib.h"

#include <algorithm>

#include "interfaces/locators/locator.h"
#include "interfaces/locators/reverse_geocoding.h"
#include "locators/batch/batch_request.h"
#include "module/diag/cancel_trackers.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/data/arrays.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

// Given by ReadValues for a value of a kind that it does not turn into text. The header promises
// this code to callers, so it must stay.
constexpr HRESULT kBadValue = static_cast<HRESULT>(0x8004020B);
constexpr HRESULT kNothingNear = static_cast<HRESULT>(0x80040217);

// Properties that a locator changes for a single call; they take effect even during a batch.
constexpr const char16_t* kLiveProperties[] = {u"Mode", u"CandidateMode", u"InputAddressType",
                                               u"MinimumCandidateScore", u"SearchNear"};

// The values of a request as texts.
StringArray ReadValues(const VARIANT& values) {
  std::span<const VARIANT> all(&values, 1);
  // A lone value is a request of one text, and an array of variants gives one text for each
  // element. Arrays of other element types count as a request without texts.
  if (values.vt == (VT_ARRAY | VT_VARIANT)) {
    all = {static_cast<const VARIANT*>(SafeArrayAccessData(values.parray)),
           SafeArrayCount(values.parray)};
  } else if (values.vt & VT_ARRAY) {
    all = {};
  }
  constexpr uint16_t kKinds[] = {VT_EMPTY, VT_NULL, VT_I2, VT_I4, VT_R4, VT_R8, VT_BSTR};
  StringArray texts;
  for (const VARIANT& value : all) {
    // Empty and null values are let through, so that a field without a value keeps its place among
    // the texts.
    if (std::ranges::find(kKinds, value.vt) == std::end(kKinds)) throw StatusError{kBadValue};
    texts.push_back(VariantToText(value));
  }
  return texts;
}

}  // namespace

// ---- The engine --------------------------------------------------------------------------------

LocatorEngine& LocalLocatorLib::OpenWith(IPropertySet* properties) {
  AskEngine([&] {
    // SetProperties tells whether the open engine can go on with these properties. If not, the old
    // one is let go before the new one is made; should making it fail, engine_ stays null and the
    // next request starts afresh.
    if (engine_ && engine_->SetProperties(properties)) return;
    engine_.reset();
    engine_ = std::make_shared<LocatorEngine>(properties);
  });
  return *engine_;
}

LocatorEngine& LocalLocatorLib::Open(ILocator* locator) {
  if (!locator) throw StatusError{E_POINTER};
  ComPtr<IPropertySet> properties;
  Check(GetLocatorPropertySet(locator, properties.Out()));
  // Within a batch the properties of the first successful opening hold, and only those in
  // kLiveProperties come from the locator that is asked. They are put into a copy, so the frozen
  // set keeps its values.
  if (frozen_) {
    ComPtr<IPropertySet> mixed;
    Check(CopyPropertySet(frozen_.Get(), mixed.Out()));
    for (const char16_t* name : kLiveProperties) {
      Variant value;
      const bool is_there = properties->GetProperty(name, value.Out()) == S_OK;
      // A live property that the locator lacks is removed as well; otherwise the value from the
      // start of the batch would stay in force.
      Check(is_there ? mixed->SetProperty(name, value) : mixed->RemoveProperty(name));
    }
    properties = std::move(mixed);
  }
  LocatorEngine& engine = OpenWith(properties.Get());
  // Set after OpenWith, so that an opening that throws freezes nothing.
  if (is_batch_ && !frozen_) frozen_ = engine.properties();
  return engine;
}

// Calls `ask` with the engine, one thread at a time.
template <class Out, class Call>
HRESULT LocalLocatorLib::Ask(ILocator* locator, Out* out, Call ask) {
  return GuardOut(out, [&] {
    // Clears the thread's old error information, which would otherwise seem to belong to this
    // call.
    SetErrorInfo(nullptr);
    // The turn lasts until `ask` returns, since the engine's results and field lists are read
    // there.
    const Turn turn(lock_);
    return ask(Open(locator));
  });
}

HRESULT LocalLocatorLib::BeginBatchLocate() {
  const Turn turn(lock_);
  is_batch_ = true;
  // Beginning again during a batch also drops the frozen properties, so the next request sets them
  // anew.
  frozen_.Reset();
  return S_OK;
}

HRESULT LocalLocatorLib::EndBatchLocate() {
  const Turn turn(lock_);
  is_batch_ = false;
  frozen_.Reset();
  return S_OK;
}

HRESULT LocalLocatorLib::ValidateLocator(ILocator* locator) {
  const Turn turn(lock_);
  // The capture calls Open before AskEngine starts, so a failure of Open goes straight to Guard.
  return Guard([&] { AskEngine([&, &engine = Open(locator)] { engine.Validate(); }); });
}

HRESULT LocalLocatorLib::SetMaxIndexCacheMemoryKB(ILocator* locator, int32_t kilobytes) {
  const Turn turn(lock_);
  return Guard([&] { Open(locator).SetCacheSize(kilobytes); });
}

HRESULT LocalLocatorLib::GetIndexSizeKB(ILocator* locator, int32_t* out) {
  return Ask(locator, out,
             [&](LocatorEngine& engine) { AskEngine([&] { *out = engine.GetIndexSizeKB(); }); });
}

// ---- Single requests ---------------------------------------------------------------------------

HRESULT LocalLocatorLib::MatchAddress(ILocator* locator, const VARIANT& values, IArray** out) {
  return FindCandidates(locator, values, nullptr, out);
}

HRESULT LocalLocatorLib::FindCandidates(ILocator* locator, const VARIANT& values, IEnvelope* extent,
                                        IArray** out) {
  return Ask(locator, out, [&](LocatorEngine& engine) {
    const StringArray request = ReadValues(values);
    double box[4];
    // An empty extent does not restrict the search, as for other locators.
    const bool has_extent =
        extent && Succeeded(extent->GetBounds(&box[0], &box[1], &box[2], &box[3]));
    const ComPtr<IArray> found = NewArray();
    AskEngine([&] {
      std::vector<Variant> result;
      // A result other than 0 is no failure for the caller, who then gets an empty array.
      if (engine.Locate(request, has_extent ? box : nullptr) != 0) return;
      while (engine.NextResult(&result)) {
        const ComPtr<IPropertySet> candidate = NewPropertySet();
        // The values run in step with outputs(), so the position gives the name.
        for (size_t i = 0; i < result.size(); ++i) {
          Check(candidate->SetProperty(engine.outputs()[i].name.c_str(), result[i]));
        }
        Check(found->Add(candidate.Get()));
      }
    });
    return found.CopyTo(out);
  });
}

HRESULT LocalLocatorLib::ReverseGeocode(ILocator* locator, IPoint* point, VARIANT_BOOL intersection,
                                        IPropertySet** out) {
  return Ask(locator, out, [&](LocatorEngine& engine) {
    if (!point) return E_POINTER;
    ComPtr<IPoint> found;
    StringArray texts;
    if (!AskEngine([&] { return engine.FindNearest(point, intersection != 0, &found, &texts); })) {
      return SetError(kNothingNear, 1035, IReverseGeocoding::kIid);
    }
    const ComPtr<IPropertySet> address = NewPropertySet();
    Check(address->SetProperty(u"Shape", Variant(found)));
    // The texts run in step with inputs(), so the address bears the same names that
    // GetAddressInputs gives.
    for (size_t i = 0; i < texts.size(); ++i) {
      Check(address->SetProperty(engine.inputs()[i].name.c_str(), Variant(texts[i])));
    }
    return address.CopyTo(out);
  });
}

// ---- Fields ------------------------------------------------------------------------------------

HRESULT LocalLocatorLib::GetAddressInputs(ILocator* locator, IFields** out) {
  return Ask(locator, out, [&](LocatorEngine& engine) {
    const ComPtr<IFieldsEdit> fields = NewFields();
    for (const EngineInput& input : engine.inputs()) {
      Check(fields->AddField(
          NewInputField(input.name.c_str(), input.alias.c_str(), input.length, input.required)
              .Get()));
    }
    return fields.CopyTo<IFields>(out);
  });
}

HRESULT LocalLocatorLib::GetOutputFields(ILocator* locator, IFields** out) {
  return Ask(locator, out, [&](LocatorEngine& engine) {
    const ComPtr<IFieldsEdit> fields = NewFields();
    for (const EngineOutput& output : engine.outputs()) {
      const ComPtr<IFieldEdit> field = NewField(output.name.c_str(), output.type, output.length);
      if (output.type == kFieldGeometry) {
        // Points in the system of the reference data.
        ComPtr<ISpatialReference> reference = AskEngine([&] { return engine.GetReference(); });
        // The geometry field gets a definition even when the engine has no reference to give, then
        // with the unknown one.
        if (!reference) reference = MakeSpatialReference(kUnknownReferenceText);
        Check(field->PutGeometryDefinition(
            MakeGeometryDefinition(IGeometry::kPoint, reference.Get()).Get()));
      }
      Check(fields->AddField(field.Get()));
    }
    return fields.CopyTo<IFields>(out);
  });
}

// ---- Tables ------------------------------------------------------------------------------------

namespace {

// The values of a row for the inputs of the locator. One text when the columns are joined.
StringArray ReadAddress(const BatchLocateInfo& rows, bool joins_columns, IRow* row) {
  // Sized by the inputs when nothing is joined: a column below 0 leaves an empty text, and the
  // later values keep their places.
  StringArray address(joins_columns ? 1 : rows.input_names().size());
  for (size_t i = 0; i < rows.address_columns().size(); ++i) {
    const int32_t column = rows.address_columns()[i];
    Variant value;
    if (column < 0) continue;
    Check(row->GetValue(column, value.Out()));
    if (!joins_columns) {
      if (i < address.size()) address[i] = VariantToText(value);
    } else if (value.Kind() == VT_BSTR || ToKind(value, VT_R8).dblVal != 0) {  // 0 is no house
      address[0] += VariantToText(value) + u' ';
    }
  }
  return address;
}

}  // namespace

// One request after the other, with the settings that the locator has now. Other threads may use the
// library meanwhile, and open another engine locator: each row then brings back its own properties.
HRESULT LocalLocatorLib::Match(ILocator* locator, const BatchRequest& request) {
  if (!locator || !request.IsComplete()) return E_POINTER;
  SetErrorInfo(nullptr);
  return Guard([&] {
    // Declared before `rows` and so destroyed after it: the guard still stands while the rows are
    // being closed.
    const OutputSwitchGuard load_mode(request.separate_output ? request.output : nullptr);
    BatchLocateInfo rows;
    Check(rows.Init(locator, request));
    const TrackCancelHelper progress(request.input ? request.tracker : nullptr, request.input,
                                     request.where);
    ComPtr<IPropertySet> set;
    Check(GetLocatorPropertySet(locator, set.Out()));
    std::unique_lock turn(lock_);
    // Goes straight to OpenWith, since Open would mix in the frozen properties of a batch.
    OpenWith(set.Get());
    // This hold keeps the engine alive when another request or an index operation replaces or
    // drops engine_ between two rows.
    const std::shared_ptr<LocatorEngine> engine = engine_;
    const ComPtr<IPropertySet> properties = engine->properties();
    StringArray fields;
    for (const EngineOutput& output : engine->outputs()) fields.push_back(output.name);
    // From here on the lock is taken only around the engine calls of a row; its values are read
    // and written without it.
    turn.unlock();

    rows.NameResults(fields);
    const StringArray& wanted = rows.output_names();
    std::vector<Variant> result;
    return rows.MatchInTurn(request.tracker, [&](IRow* input, IRowBuffer* output) {
      const StringArray address = ReadAddress(rows, request.joins_columns, input);
      turn.lock();
      const bool is_found = AskEngine([&] {
        // Another request may have changed, say, the Mode of this same engine since the last row.
        // With the properties back, the positions in `fields` fit `result` again.
        engine->SetProperties(properties.Get());
        // NextResult is called once: a row gets the first result and no others.
        return engine->Locate(address, nullptr) == 0 && engine->NextResult(&result);
      });
      turn.unlock();
      for (size_t i = 0; i < wanted.size(); ++i) {
        const int32_t column = rows.output_columns()[i];
        const auto field = std::ranges::find(fields, wanted[i]);
        if (column < 0) continue;
        Variant value;
        // `result` outlives the row and may still hold an earlier one, so it is read only when
        // this row was found.
        if (field != fields.end() && is_found) value = result[field - fields.begin()];
        if (!is_found && wanted[i] == u"Status") value = u"U";
        if (!is_found && wanted[i] == u"Score") value = 0;
        // A column without a value is written as Null. For a row without a match these are all but
        // Status, which gets "U", and Score, which gets 0.
        Check(rows.SetOutputValue(output, column,
                                  value.Kind() == VT_EMPTY ? Variant::Null() : value));
      }
      Check(rows.WriteOutputRow(output));
    });
  });
}

HRESULT LocalLocatorLib::MatchTable(ILocator* locator, ITable* input,
                                    const char16_t* address_fields, const char16_t* where_clause,
                                    IUnknown* output, const char16_t* output_fields,
                                    IPropertySet* fields_to_copy, VARIANT_BOOL separate_output,
                                    ITrackCancel* tracker) {
  return Match(locator, {.input = input,
                         .address_fields = address_fields,
                         .where = where_clause,
                         .output = output,
                         .output_fields = output_fields,
                         .fields_to_copy = fields_to_copy,
                         .separate_output = separate_output != 0,
                         .tracker = tracker});
}

HRESULT LocalLocatorLib::MatchTable2(ILocator* locator, ITable* input,
                                     const char16_t* address_fields, const char16_t* where_clause,
                                     IUnknown* output, const char16_t* output_fields,
                                     IPropertySet* fields_to_copy, VARIANT_BOOL separate_output,
                                     VARIANT_BOOL record_output_fields, ITrackCancel* tracker) {
  // With joins_columns ReadAddress builds a single line, where MatchTable gives a text for each
  // input.
  return Match(locator, {.input = input,
                         .address_fields = address_fields,
                         .where = where_clause,
                         .output = output,
                         .output_fields = output_fields,
                         .fields_to_copy = fields_to_copy,
                         .separate_output = separate_output != 0,
                         .may_lack_columns = record_output_fields != 0,
                         .joins_columns = true,
                         .tracker = tracker});
}

HRESULT LocalLocatorLib::MatchRows(ILocator* locator, ICursor* rows, const char16_t* address_fields,
                                   IUnknown* output, const char16_t* output_fields,
                                   IPropertySet* fields_to_copy, ITrackCancel* tracker) {
  const auto sink = QueryFor<IRowSink>(output);
  // A null output is let through here, but one that is no IRowSink is refused. The local `sink`
  // holds the interface until Match returns, as the request only gets a plain pointer.
  if (output && !sink) return E_INVALIDARG;
  return Match(locator, {.rows = rows,
                         .address_fields = address_fields,
                         .sink = sink.Get(),
                         .output_fields = output_fields,
                         .fields_to_copy = fields_to_copy,
                         .tracker = tracker});
}

// ---- Index files -------------------------------------------------------------------------------

// Closes the engine first, so that the next request opens the changed data.
template <class Call>
HRESULT LocalLocatorLib::ChangeIndex(IPropertySet* properties, Call call) {
  if (!properties) return E_INVALIDARG;
  return Guard([&] {
    {
      // The inner block ends the turn before `call` runs, so index work does not hold up other
      // requests. A Match that is under way keeps its engine through its own pointer.
      const Turn turn(lock_);
      engine_.reset();
    }
    AskEngine(call);
  });
}

HRESULT LocalLocatorLib::DefineLocator(IPropertySet* properties, VARIANT_BOOL, const char16_t*,
                                       ITrackCancel* tracker) {
  if (!properties) return E_INVALIDARG;
  Variant maker;
  // Returns ahead of ChangeIndex, so the open engine stays as it is. The refresh flag is not read:
  // BuildIndexFile is called with or without it.
  if (properties->GetProperty(u"Locator.FactoryCLSID", maker.Out()) != S_OK) return S_OK;
  return ChangeIndex(properties, [&] { BuildIndexFile(properties, tracker); });
}

HRESULT LocalLocatorLib::RenameLocator(IPropertySet* properties, const char16_t* new_name,
                                       ITrackCancel*) {
  return ChangeIndex(properties, [&] { RenameIndexFile(properties, String(ViewOf(new_name))); });
}

HRESULT LocalLocatorLib::DeleteLocator(IPropertySet* properties, ITrackCancel*) {
  return ChangeIndex(properties, [&] { DeleteIndexFile(properties); });
}

HRESULT LocalLocatorLib::CopyLocator(IPropertySet* properties, IPropertySet* target,
                                     ITrackCancel*) {
  if (!target) return E_INVALIDARG;
  return ChangeIndex(properties, [&] { CopyIndexFile(properties, target); });
}

}  // namespace Vrel
