// What a host asks of a locator when it has a table or rows to match, and the members by which it
// asks.
//
//   class RemoteLocator : public TableMembers<WithFaces<StoredLocator, IBatchGeocoding, …>> {
//    protected:
//     HRESULT MatchBatch(const BatchRequest& request) override {
//       return request.Write([&] {
//         return request.MatchInTurn(Outer(), [&](IPropertySet* address) {
//           ComPtr<IPropertySet> match;
//           Check(GeocodeAddress(address, match.Out()));
//           return match;
//         });
//       });
//     }
//   };
#ifndef LOCATORS_BATCH_BATCH_REQUEST_H_
#define LOCATORS_BATCH_BATCH_REQUEST_H_

#include "interfaces/locators/address_geocoding.h"
#include "locators/batch/batch_locate_info.h"
#include "module/diag/cancel_trackers.h"
#include "module/values/field_names.h"
#include "module/workspaces/workspaces.h"
#include "platform/com/com_object.h"

namespace Vrel {

// The arguments of one call. Texts and objects are the caller's. Lists of fields are texts with commas between the
// names (ReadNameList in fields.h). Fields to copy are properties: the name is that of the output's field, the value
// that of the input's field.
struct BatchRequest {
  ITable* input = nullptr;  // one of these two
  ICursor* rows = nullptr;
  const char16_t* address_fields = nullptr;
  const char16_t* where = nullptr;  // may be null
  IPropertySet* options = nullptr;  // may be null
  IUnknown* output = nullptr;       // a table, or
  IRowSink* sink = nullptr;
  const char16_t* output_fields = nullptr;
  IPropertySet* fields_to_copy = nullptr;
  // Each answer goes into a new row of the output, with the fields to copy; a stored table has them in the order of the
  // input. Without it an answer goes into the input's own row, or, where the output is another table, into the row whose
  // fields to copy have the values of the input.
  bool separate_output = true;
  bool by_key = false;            // the latter
  bool may_lack_columns = false;  // the output, some of the output fields
  // All columns of an address are one value together. Else each belongs to the input of its place, and those behind the
  // last input to none.
  bool joins_columns = false;
  String first_name = {};  // of the first column in requests; empty: that of the first input
  ITrackCancel* tracker = nullptr;  // may be null

  bool IsComplete() const {
    return (input || rows) && address_fields && (output || sink) && output_fields && fields_to_copy;
  }
  // Calls what writes the answers. After a failure an output in a database is as before.
  HRESULT Write(const std::function<HRESULT()>& write) const {
    return input ? EditTable(output, write) : Guard(write);
  }
  // Columns get the locator's match fields as NameResults tells.
  HRESULT OpenForMatches(IUnknown* locator, BatchLocateInfo* batch) const {
    ComPtr<IFields> fields;
    Check(batch->Init(locator, *this));
    Check(QueryFor<IAddressGeocoding>(locator)->GetMatchFields(fields.Out()));
    batch->NameResults(ListFieldNames(fields.Get()));
    return S_OK;
  }
  TrackCancelHelper ShowProgress() const { return {tracker, input, where}; }
  // One row after the other, on the calling thread: `match` answers its address. Throws what that throws.
  template <class Match>
  HRESULT MatchInTurn(IUnknown* locator, const Match& match) const {
    const OutputSwitchGuard load_mode(separate_output ? output : nullptr);
    BatchLocateInfo batch;
    Check(OpenForMatches(locator, &batch));
    const TrackCancelHelper progress = ShowProgress();
    return batch.MatchInTurn(tracker, [&](IRow* row, IRowBuffer* answer) {
      const ComPtr<IPropertySet> address = NewPropertySet();
      Check(batch.GetRequest(row, address.Get()));
      Check(batch.SetResult(answer, match(address.Get()).Get()));
      Check(batch.WriteOutputRow(answer));
    });
  }
};

// Makes one function of the members of IAddressGeocoding and IBatchGeocoding2 that match tables and
// rows. They refuse a call that lacks something: MatchRecordBatch by `kIncompleteKeys`. Base offers
// those interfaces, or some of them, so the members are not marked as overrides.
template <class Base, HRESULT kIncompleteKeys = E_INVALIDARG>
class TableMembers : public Base {
 public:
  HRESULT MatchTable(ITable* input, const char16_t* address_fields, const char16_t* where,
                     IUnknown* output, const char16_t* output_fields, IPropertySet* fields_to_copy,
                     ITrackCancel* tracker) {
    return MatchTable2(input, address_fields, nullptr, where, output, output_fields, fields_to_copy,
                       tracker);
  }
  HRESULT MatchTable2(ITable* input, const char16_t* address_fields, IPropertySet* options,
                      const char16_t* where, IUnknown* output, const char16_t* output_fields,
                      IPropertySet* fields_to_copy, ITrackCancel* tracker) {
    return Match({.input = input,
                  .address_fields = address_fields,
                  .where = where,
                  .options = options,
                  .output = output,
                  .output_fields = output_fields,
                  .fields_to_copy = fields_to_copy,
                  .separate_output = !IsSameObject(input, output),
                  .tracker = tracker});
  }
  HRESULT MatchRowBatch(ICursor* rows, const char16_t* address_fields, IRowSink* output,
                        const char16_t* output_fields, IPropertySet* fields_to_copy,
                        ITrackCancel* tracker) {
    return MatchRowBatch2(rows, address_fields, nullptr, output, output_fields, fields_to_copy,
                          tracker);
  }
  HRESULT MatchRowBatch2(ICursor* rows, const char16_t* address_fields, IPropertySet* options,
                         IRowSink* output, const char16_t* output_fields,
                         IPropertySet* fields_to_copy, ITrackCancel* tracker) {
    return Match({.rows = rows,
                  .address_fields = address_fields,
                  .options = options,
                  .sink = output,
                  .output_fields = output_fields,
                  .fields_to_copy = fields_to_copy,
                  .tracker = tracker});
  }
  HRESULT MatchRecordBatch(ITable* input, const char16_t* address_fields, const char16_t* input_key,
                           ITable* output, const char16_t* output_fields,
                           const char16_t* output_key, const char16_t* where,
                           ITrackCancel* tracker) {
    if (!input || !address_fields || !output || !output_fields) return kIncompleteKeys;
    return Guard([&] {
      const ComPtr<IPropertySet> keys = MakeRecordKeys(input, input_key, output, output_key);
      return MatchBatch({.input = input,
                         .address_fields = address_fields,
                         .where = where,
                         .output = output,
                         .output_fields = output_fields,
                         .fields_to_copy = keys.Get(),
                         .separate_output = false,
                         .by_key = true,
                         .tracker = tracker});
    });
  }

 protected:
  using Base::Base;
  using WithFaces = TableMembers;  // by which derived classes call their base

  // The request is complete. It may throw a StatusError.
  virtual HRESULT MatchBatch(const BatchRequest& request) = 0;

 private:
  HRESULT Match(const BatchRequest& request) {
    return request.IsComplete() ? Guard([&] { return MatchBatch(request); })
                                : FailWithoutArguments();
  }
};

}  // namespace Vrel

#endif  // LOCATORS_BATCH_BATCH_REQUEST_H_
