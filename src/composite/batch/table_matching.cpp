// Whole tables: the call of a host, and the two ways in which the rows are matched.
//
//   row by row      on the caller's thread, as a single request: without multithreading, with one
//                   participant, and for rows that are changed in place
//   many threads    each participant matches a table of its own; see geocoding_batch.h
#include <algorithm>

#include "composite/batch/geocoding_batch.h"
#include "composite/composite_locator.h"
#include "composite/participant_settings.h"
#include "composite/unmatched_result.h"
#include "engine/definition/failures.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/data/workspace.h"

namespace Vrel {

using Geocoding::BatchParticipant;
using Geocoding::BatchSetup;
using Geocoding::CMemRowInfo;
using Geocoding::GeocodingBatch;

// ---- The call of a host ------------------------------------------------------------------------

// Counts the running tables. It locks the composite only while a table begins and ends.
class CompositeLocator::RunningTable {
 public:
  RunningTable(CompositeLocator* composite, const BatchRequest& request) : composite_(composite) {
    const Turn turn(composite->lock_);
    Check(composite->EnsureInitialized());
    // Settled once for the whole table: a request by key, or a personal geodatabase on either
    // side, keeps it off the threads even if the composite could use them.
    use_threads_ = composite->CanUseThreads() && !request.by_key &&
                   !IsInPersonalGeodatabase(request.input) &&
                   !IsInPersonalGeodatabase(request.output);
    // A table that already runs has told the participants.
    if (request.input && !request.by_key && composite->running_tables_ == 0) {
      for (const auto& participant : composite->setup_.participants) {
        SetParticipantMultithreading(participant->locator.Get(), composite->share_data_managers_,
                                     use_threads_);
      }
    }
    // Comes last: when a check above throws, the destructor does not run, and the count must not
    // have gone up.
    ++composite->running_tables_;
  }
  ~RunningTable() {
    const Turn turn(composite_->lock_);
    --composite_->running_tables_;
    // Only the table that took the workers gives them back; another one that ends meanwhile leaves
    // the flag alone.
    if (is_on_workers_) composite_->has_table_on_workers_ = false;
  }
  RunningTable(const RunningTable&) = delete;
  RunningTable& operator=(const RunningTable&) = delete;

  // False without threads, or when another table has the workers: each would wait for some that the
  // other one holds.
  bool TakeWorkers() {
    // The test and the setting of the flag share one turn, so two tables that start together
    // cannot both get the workers.
    const Turn turn(composite_->lock_);
    if (!use_threads_ || composite_->has_table_on_workers_) return false;
    return is_on_workers_ = composite_->has_table_on_workers_ = true;
  }

 private:
  CompositeLocator* const composite_;
  bool use_threads_ = false;
  bool is_on_workers_ = false;
};

// Chooses the way for a table. `table` lives until the matching has returned, so its place in the
// count and the workers are held for all of it.
HRESULT CompositeLocator::MatchBatch(const BatchRequest& asked) {
  return asked.Write([&] {
    RunningTable table(this, asked);
    BatchRequest request = asked;
    if (ReadInputColumns(asked.address_fields).is_one_line) {
      request.first_name = setup_.single_line.name;
    }
    const bool has_work_for_all = request.rows || setup_.participants.size() != 1;
    // TakeWorkers stands last since it has an effect: a table that goes row by row for another
    // reason must not occupy the workers. With one participant and no `rows` the second way is
    // taken; with two participants the first, if the output is separate and the workers are free.
    return has_work_for_all && request.separate_output && table.TakeWorkers()
               ? MatchTableProcMT(request)
               : MatchRowByRow(request);
  });
}

// ---- Row by row --------------------------------------------------------------------------------

namespace {

// An unmatched row would hide that the reference data cannot be read, or that nobody knows the
// category which the host asks for.
bool EndsBatch(HRESULT failure) {
  return IsReadFailure(failure) || failure == E_ACCESSDENIED || failure == kUnknownCategory;
}

}  // namespace

// Sends each address through GeocodeAddress, the way of a single request. `tables_in_rows_` is up
// while this runs and comes down however it ends.
HRESULT CompositeLocator::MatchRowByRow(const BatchRequest& request) {
  struct CountTable {
    std::atomic<int>& tables;
    explicit CountTable(std::atomic<int>& tables) : tables(tables) { ++tables; }
    ~CountTable() { --tables; }
  } const one_thread(tables_in_rows_);
  struct BatchEvents {
    CompositeLocator* composite;
    // In a destructor, so that the participants hear of the end also when a row throws.
    ~BatchEvents() { composite->TellParticipants(&IBatchLocateEvents::OnBatchEnd); }
  };

  return Guard([&] {
    String category;
    if (request.options) GetPropertySingleText(request.options, u"category", &category);
    TellParticipants(&IBatchLocateEvents::OnBatchStart);
    const BatchEvents end{this};
    return request.MatchInTurn(Outer(), [&](IPropertySet* address) {
      if (!category.empty()) Check(address->SetProperty(u"category", Variant(category)));
      ComPtr<IPropertySet> match;
      const HRESULT matched = GeocodeAddress(address, match.Out());
      // After a participant's failure, `match` may still hold what an earlier participant gave.
      if (!match || EndsBatch(matched)) Check(matched);
      // Null when the address was answered with success but no match; a failure gets here only
      // beside a match.
      return match;
    });
  });
}

// ---- On many threads ---------------------------------------------------------------------------

HRESULT CompositeLocator::DescribeBatchParticipant(const WL& participant, const String& columns,
                                                   IPropertySet* options, BatchParticipant* out) {
  return Guard([&] {
    *out = {&participant, columns, ComPtr(options), {}};
    Variant threads;
    // For a participant named Streets this reads "CL.Streets.NumThreads". A missing property
    // leaves `threads` without a value.
    const String key = u"CL." + participant.name + u".NumThreads";
    if (Succeeded(properties_->GetProperty(key.c_str(), threads.Out()))) {
      out->threads = ToKind(threads, VT_I4).lVal;
    }
    if (!participant.flags.use_directly) return;
    // A copy, because `options` is the same object for all participants: written there, the name
    // of one would reach the others too.
    ComPtr<IPropertySet> own = NewPropertySet();
    if (options) Check(CopyPropertySet(options, own.Out()));
    Check(own->SetProperty(u"useServiceDirectly", Variant(true)));
    Check(own->SetProperty(u"sourceCountry", Variant(participant.name)));
    out->options = own;
  });
}

void CompositeLocator::DescribeBatchParticipants(IPropertySet* options, const InputColumns& columns,
                                                 std::vector<BatchParticipant>* out) {
  const Turn turn(lock_);
  // A category that no participant has excludes none.
  String category;
  if (options && ChoosesBatchByOwnCategories()) {
    GetPropertySingleText(options, u"category", &category);
  }
  // Must be in ascending order for the binary search below. When it is empty, everybody takes
  // part.
  const std::vector<size_t> of_category = ParticipantIndicesForCategories(category);
  for (const auto& participant : setup_.participants) {
    const bool takes_part =
        of_category.empty() || std::ranges::binary_search(of_category, participant->index);
    // Each participant gets an entry, also one that takes no part and has empty columns, so that
    // an index means the same here as in `setup_.participants`.
    Check(DescribeBatchParticipant(
        *participant, takes_part ? MapParticipantInputFields(*participant, columns) : String(),
        options, &out->emplace_back()));
  }
  Check(ApplyRuntimeMemoryLimit());
}

HRESULT CompositeLocator::MatchTableProcMT(const BatchRequest& request) {
  return RunBatch(request, [this](GeocodingBatch* batch) {
    const auto log = GetBatchLog();
    if (log) log->Log("Starting BatchSelectLocators thread", Geocoding::kLogNormal);
    return BatchSelectLocators(batch);
  });
}

// Prepares what a threaded batch needs and runs it with `feed` as its source of rows. The order of
// the locals matters, since they go in reverse: the batch first, then the rows that it points to,
// and after them the guard of the output.
HRESULT CompositeLocator::RunBatch(const BatchRequest& request, const FeedBatch& feed) {
  if (!request.fields_to_copy) return E_POINTER;
  return Guard([&] {
    const auto log = GetBatchLog();
    if (log) log->Log("Start init of helpers", Geocoding::kLogLow);
    Check(StartWorkerThreads());
    const OutputSwitchGuard load_mode(request.output);
    if (log) log->Log("Initializing batch locate info", Geocoding::kLogDump);
    BatchLocateInfo rows;
    Check(request.OpenForMatches(Outer(), &rows));
    if (!rows.HasStatusColumn()) {
      return FailWith(E_INVALIDARG,
                      u"A locator that asks others on many threads needs an output with a column "
                      u"\"Status\".");
    }
    const TrackCancelHelper progress = request.ShowProgress();

    BatchSetup setup;
    setup.rows = &rows;
    Check(request.GetInputFields(setup.input_fields.Out()));
    setup.convert = [this](const WL& participant, IPropertySet* match) {
      return ConvertMatch(participant, participant.output_map, match);
    };
    setup.tracker = request.tracker;
    setup.options = ComPtr(request.options);
    setup.log = log;
    setup.host_log = ComPtr(GetHostLog());
    InputColumns columns = ReadInputColumns(request.address_fields);
    // A participant is not asked for the sake of columns that the input lacks.
    for (size_t i = 0; i < columns.of_fields.size(); ++i) {
      if (rows.address_columns()[i] >= 0) continue;
      columns.of_fields[i].clear();
      // `of_fields` has the setup's inputs first and the single line after them: with two inputs,
      // index 2 is the line, and a missing column for it clears `of_line` as well.
      if (i == setup_.inputs.size()) columns.of_line.clear();
    }
    // Must follow the loop: the mapping reads the cleared lists, and a participant that is left
    // without columns takes no part.
    DescribeBatchParticipants(request.options, columns, &setup.participants);

    if (log) log->Log("Initializing dispatcher", Geocoding::kLogDump);
    GeocodingBatch batch(std::move(setup));
    return batch.Run([&] { return feed(&batch); });
  });
}

// The feeding loop. It ends when NextRow has no more row or Add says that the batch is stopped.
// Add takes the row away, so NextRow fills an empty pointer each time.
HRESULT CompositeLocator::BatchSelectLocators(GeocodingBatch* batch) {
  std::unique_ptr<CMemRowInfo> row;
  while (IsThere(NextRow(*batch, &row)) && IsThere(batch->Add(std::move(row)))) {
  }
  return S_OK;
}

HRESULT CompositeLocator::NextRow(const GeocodingBatch& batch, std::unique_ptr<CMemRowInfo>* out) {
  return Guard([&] {
    BatchLocateInfo& rows = *batch.setup().rows;
    auto row = std::make_unique<CMemRowInfo>();
    const HRESULT hr = rows.NextInputRow(row->input.Out(), row->output.Out());
    // Goes out unchanged, the end of the input included, and `out` is left as it was.
    if (hr != S_OK) return hr;
    const ComPtr<IPropertySet> address = NewPropertySet();
    Check(rows.GetRequest(row->input.Get(), address.Get()));
    ChooseForRow(address.Get(), batch.setup().options.Get(), row.get());
    *out = std::move(row);
    return S_OK;
  });
}

void CompositeLocator::ChooseForRow(IPropertySet* address, IPropertySet*, CMemRowInfo* row) {
  Choice choice;
  Check(ChooseParticipants(address, &choice));
  // Starts from the text of the address, whose number and place later answers may be checked
  // against.
  row->best = BestAnswer(choice.text);
  row->participants = std::move(choice.participants);
}

}  // namespace Vrel
