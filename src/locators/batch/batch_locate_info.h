// The rows of a batch: gives each address of a table to whoever matches it, and writes the answers
// into another table, into rows that are there already, or into the input itself.
//
//   BatchLocateInfo batch;
//   HRESULT hr = batch.Init(locator, request);          // batch_request.h
//   if (Failed(hr)) return hr;
//   return batch.MatchInTurn(tracker, [&](IRow* address, IRowBuffer* answer) {
//     …
//     Check(batch.GetRequest(address, request.Get()));
//     … match the request …
//     Check(batch.SetResult(answer, result.Get()));
//     Check(batch.WriteOutputRow(answer));
//   });
//
// Threads: one prepares the batch. Then any number may run the loop, each with a row of its own.
#ifndef LOCATORS_BATCH_BATCH_LOCATE_INFO_H_
#define LOCATORS_BATCH_BATCH_LOCATE_INFO_H_

#include <atomic>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "locators/batch/batch_presort_cache.h"
#include "locators/batch/rows_by_key.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"
#include "platform/data/rows.h"
#include "platform/data/tables.h"
#include "platform/progress/progress.h"

namespace Vrel {

struct BatchRequest;

inline constexpr HRESULT kBatchFieldMissing = static_cast<HRESULT>(0x80040653);
inline constexpr HRESULT kBatchColumnMissing = static_cast<HRESULT>(0x80040202);

// The `fields_to_copy` of a batch that writes each answer into the output's row with the same key.
// Without a name, the key is the table's own identifier. Throws a StatusError when it has none.
ComPtr<IPropertySet> MakeRecordKeys(ITable* input, const char16_t* input_key, ITable* output,
                                    const char16_t* output_key);

// The names under which a locator takes the columns of an address, in their order: those of its
// fields, then that of the whole line, if that has a field of its own. Throws a StatusError.
StringArray ReadInputNames(IUnknown* locator);

// The answer to a host that leaves out what a batch needs: E_INVALIDARG with a sentence.
HRESULT FailWithoutArguments();

class BatchLocateInfo {
 public:
  BatchLocateInfo() = default;
  BatchLocateInfo(const BatchLocateInfo&) = delete;
  BatchLocateInfo& operator=(const BatchLocateInfo&) = delete;

  // ---- Before the first row --------------------------------------------------------------------

  // kBatchFieldMissing: the output has not all output fields, a table not all fields to copy, or the input
  // none of the address fields, or no column in the place of one. One that it lacks beside others never has
  // a value, and the log says so.
  HRESULT Init(IUnknown* locator, const BatchRequest& request);
  ComPtr<IPropertySet> options;  // those of the request, for whoever matches the rows

  // ---- What the lists mean ---------------------------------------------------------------------

  // Input i of the locator has the name input_names()[i] in requests, and its value stands in column
  // address_columns()[i] of an input row, -1 for none.
  const StringArray& input_names() const { return input_names_; }
  const std::vector<int32_t>& address_columns() const { return address_columns_; }
  // Output i has the name output_names()[i] in results, and its value goes into column
  // output_columns()[i] of an output row, -1 for none.
  const StringArray& output_names() const { return output_names_; }
  const std::vector<int32_t>& output_columns() const { return output_columns_; }
  // Gives outputs the names of results that have these fields. An output gets the field that it is named like.
  // One with another name gets the field of its place, if no output is named like that one, in a list that has
  // an output for each field or only outputs with other names.
  void NameResults(const StringArray& fields);

  // ---- Each row --------------------------------------------------------------------------------

  struct Row {
    ComPtr<IRow> input;
    ComPtr<IRowBuffer> output;
    int32_t number = 0;  // in the input, from 1 on
  };
  // Up to `most` rows, since threads would otherwise wait for each other more than they match. Only
  // rows that go from one stored table into new rows of another come in blocks: where the input is
  // still being filled, its writer may be waiting for earlier answers. S_FALSE at the end. After it,
  // or after a failure, everyone gets the same answer again.
  HRESULT NextInputRows(size_t most, std::vector<Row>* rows);
  // From now on NextInputRows gives this answer, S_FALSE or a failure; it also stops waiting for a
  // table that is still being filled. The first call counts. From any thread.
  void Stop(HRESULT answer);

  // The values of an input row, as properties of the request.
  HRESULT GetRequest(IRowBuffer* input, IPropertySet* request) const;
  // The properties of a result, into the fields that the list of output fields names. A missing
  // "Ref_ID" is -1.
  HRESULT SetResult(IRowBuffer* output, IPropertySet* result) const;
  // One property of a result. A crossing has most properties twice, as "City1" and "City2"; "City"
  // then gives that of its first street.
  static Variant GetResultValue(IPropertySet* result, const String& name);
  // Texts are cut to the field's length, and an empty one is no value for a number. A column below
  // 0 gives kBatchColumnMissing.
  HRESULT SetOutputValue(IRowBuffer* output, int32_t column, const VARIANT& value) const;

  // The row is done: it is stored, and counted by the "Status" of its result.
  HRESULT WriteOutputRow(IRowBuffer* output);
  // The same for several. S_FALSE, and nothing is written, when another thread is writing and this
  // one may not wait. Only blocks can be left for later.
  HRESULT WriteOutputRows(std::span<const Row> rows, bool may_wait = true);
  bool IsStopped() const { return stop_ != S_OK; }

  // Tells the tracker of the rows written since the last call. From any thread.
  void ReportProgress();
  // Once after the last row: only then is everything in the output.
  HRESULT FlushOutput();

  // All of that on one thread, until the tracker, which may be null, ends it: `match` writes each output
  // row. Throws what that throws.
  template <class Match>
  HRESULT MatchInTurn(ITrackCancel* tracker, const Match& match) {
    std::vector<Row> rows;
    VARIANT_BOOL go_on = VARIANT_TRUE;
    while (go_on && IsThere(NextInputRows(1, &rows))) {
      match(rows[0].input.Get(), rows[0].output.Get());
      ReportProgress();
      if (tracker) tracker->Continue(&go_on);
    }
    return FlushOutput();
  }

 private:
  // A value that goes with the row: into the new one, or as the key of the one that is there.
  struct Copy {
    String input_name, output_name;
    int32_t input = -1, output = -1;  // columns
  };
  struct OutputField {
    String name;
    bool nullable = true;
    int32_t length = 0;        // in characters, below 1 for no limit
    uint16_t kind = VT_EMPTY;  // of its values
  };

  void ReadLists(const BatchRequest& request);
  ComPtr<ICursor> OpenInput(const BatchRequest& request) const;
  ComPtr<IQueryFilter> MakeFilter(ITable* input, const char16_t* where) const;
  void MapInput(IUnknown* locator, const BatchRequest& request);
  void MapOutput(bool may_lack_columns);
  void ListLastingColumns();
  void ReadOutputFields(IFields* fields);
  ComPtr<ICursor> OpenOutputCursor() const;

  struct Report {  // what a row's events tell
    BString status, locator_name;
  };
  Report FinishRow(IRowBuffer* output) const;  // before it is stored
  void Count(const Report& report);            // needs the lock of the output

  HRESULT ReadRow(Row* row);  // needs the lock of the input; does not wait
  HRESULT PrepareOutputRow(Row* row);
  HRESULT PrepareNewOutputRow(Row* row) const;
  HRESULT FindOutputRow(IRow* input, IRowBuffer** output);

  // Set by Init, then only read.
  enum class Answers { kNewRows, kRowsOfInput, kRowsByKey } answers_ = Answers::kNewRows;
  bool in_blocks_ = false;
  ComPtr<ITable> output_table_;
  ComPtr<IRowSink> output_sink_;  // in place of a table
  ComPtr<IBatchEvents> events_;
  ComPtr<ITrackCancel> tracker_;
  StringArray address_names_, input_names_, output_names_;
  std::vector<int32_t> address_columns_, output_columns_;
  int32_t input_count_ = 0;
  std::vector<Copy> copies_;
  ComPtr<IFields> input_fields_;
  std::vector<int32_t> lasting_columns_;    // columns that are copied from each row of a host
  std::vector<OutputField> output_fields_;  // all of the output, by column
  int32_t status_column_ = -1, match_type_column_ = -1, locator_name_column_ = -1;
  int32_t shape_column_ = -1;

  std::atomic<HRESULT> stop_ = S_OK;

  std::mutex input_lock_;
  BatchInput input_;
  std::optional<BatchPresortCache> presort_;

  // Never taken together with the input's.
  std::mutex output_lock_;
  ComPtr<ICursor> output_cursor_;
  RowsByKey output_rows_;                            // those that are there already
  uint32_t matched_ = 0, tied_ = 0, unmatched_ = 0;  // since the last report
  StringArray locator_names_;
};

}  // namespace Vrel

#endif  // LOCATORS_BATCH_BATCH_LOCATE_INFO_H_
