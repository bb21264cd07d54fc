#include "composite/batch/geocoding_batch.h"

#include <chrono>

#include "composite/unmatched_result.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/batch_geocoding.h"
#include "interfaces/locators/locator_impl.h"
#include "interfaces/locators/locator_performance_properties_impl.h"
#include "module/values/field_names.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/com/failure.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace Geocoding {

namespace {

// An address with its key, as the participants see it.
class KeyedRow final : public ComObject<IRow> {
 public:
  KeyedRow(const ComPtr<IRow>& row, int32_t key_column, uint64_t key)
      : row_(row), key_column_(key_column), key_(key) {}
  HRESULT GetValue(int32_t index, VARIANT* out) override {
    if (index != key_column_) return row_->GetValue(index, out);
    return Guard([&] { return Variant(Format(u"%d", key_)).CopyTo(out); });
  }
  HRESULT SetValue(int32_t, const VARIANT&) override { return E_NOTIMPL; }
  HRESULT GetFields(IFields** out) override { return row_->GetFields(out); }

 private:
  const ComPtr<IRow> row_;
  const int32_t key_column_;
  const uint64_t key_;
};

// Rows are asked for their columns one by one, and the participants' threads come from the caller.
HRESULT ApplySettings(ILocator* locator, const std::optional<int32_t>& threads) {
  if (const auto settings = QueryFor<ILocatorPerformancePropertiesImpl>(locator)) {
    const HRESULT hr = settings->SetBatchPresortCacheSize(0);
    return Failed(hr) || !threads ? hr : settings->SetNumThreads(*threads);
  }
  const auto implementation = QueryFor<ILocatorImpl>(locator);
  if (!implementation) return E_NOINTERFACE;
  ComPtr<IPropertySet> properties;
  Check(implementation->GetProperties(properties.Out()));
  if (!properties) return E_INVALIDARG;
  Check(properties->SetProperty(u"BatchPresortCacheSize", Variant(0)));
  if (threads) Check(properties->SetProperty(u"NumThreads", Variant(*threads)));
  return implementation->SetProperties(properties.Get());
}

}  // namespace

// ---- A participant's own batch -----------------------------------------------------------------

struct GeocodingBatch::Job final : CGeocodingTaskI {
  Job(GeocodingBatch* batch, size_t participant, size_t run)
      : batch(batch),
        task(batch->setup_.participants[participant]),
        participant(participant),
        run(run) {
    to_participant = rows->CreateOutputEndpoint();
    to_dispatcher = batch->queue_->CreateOutputEndpoint();
  }

  void Run(HRESULT refused) override {
    SetErrorInfo(nullptr);
    HRESULT hr = refused;
    if (Succeeded(hr)) hr = task.participant->settings_status;
    if (Succeeded(hr)) hr = Guard([&] { return Match(); });
    if (Failed(hr)) ExplainFailure(hr, ParticipantHasFailed(*task.participant, hr));
    if (Succeeded(hr)) {
      hr = to_dispatcher->Push({.kind = Item::kRunEnd, .run = run});
    }
    if (Failed(hr)) batch->Fail(hr);
  }

  HRESULT Match() {
    ILocator* locator = task.participant->locator.Get();
    Check(ApplySettings(locator, task.threads));
    const auto geocoding = QueryFor<IAddressGeocoding>(locator);
    if (!geocoding) return E_NOINTERFACE;

    ComPtr<IFields> fields;
    Check(geocoding->GetMatchFields(fields.Out()));
    names = ListFieldNames(fields.Get());
    String list;
    for (const String& name : names) list += (list.empty() ? u"" : u",") + ListedName(name);

    BString output_key;
    Check(MakeUniqueRowInfoFieldName(fields.Get(), output_key.Out()));
    const ComPtr<IPropertySet> copies = NewPropertySet();
    Check(copies->SetProperty(output_key.c_str(), Variant(batch->key_name_)));
    const auto input =
        MakeObject<InMemTable>(batch->setup_.input_fields.Get(), batch->key_name_.c_str(),
                               InMemTable::Input{rows, batch->is_stopped_});
    const auto output =
        MakeObject<InMemTable>(fields.Get(), output_key.c_str(),
                               InMemTable::Output([this](IRowBuffer* row) { return Take(row); }));

    ITable* const answers = output.Get();
    if (const auto with_options = QueryFor<IBatchGeocoding2>(locator)) {
      return with_options->MatchTable2(input.Get(), task.columns.c_str(), task.options.Get(),
                                       nullptr, answers, list.c_str(), copies.Get(),
                                       batch->stop_.Get());
    }
    return geocoding->MatchTable(input.Get(), task.columns.c_str(), nullptr, answers, list.c_str(),
                                 copies.Get(), batch->stop_.Get());
  }

  // An answer, on a thread of the participant, who may use the row again.
  HRESULT Take(IRowBuffer* row) {
    if (!row) return E_INVALIDARG;
    Variant value;
    Check(row->GetValue(static_cast<int32_t>(names.size()), value.Out()));
    Item item{.kind = Item::kAnswer, .key = ToNumber<uint64_t>(VariantToText(value)), .run = run};
    const ComPtr<IPropertySet> match = NewPropertySet();
    for (size_t i = 0; i < names.size(); ++i) {
      Check(row->GetValue(static_cast<int32_t>(i), value.Out()));
      if (value.Kind() == VT_EMPTY || value.Kind() == VT_NULL) continue;
      Check(match->SetProperty(names[i].c_str(), value));
    }
    // Unlike a request, an address without a match has an answer in a table.
    String status;
    GetPropertyAsString(match.Get(), u"Status", &status);
    if (!status.starts_with(u'U')) {
      ComPtr<IPropertySet> own;  // with a shape of its own, which is projected in its place
      Check(CopyPropertySet(match.Get(), own.Out()));
      item.found = batch->setup_.convert(*task.participant, own.Get());
    }
    return to_dispatcher->Push(std::move(item));
  }

  GeocodingBatch* const batch;
  const BatchParticipant& task;
  const size_t participant;
  const size_t run;  // its place in `runs_`
  const CRefHandle<RowQueue> rows = MakeCounted<RowQueue>();
  CRefHandle<RowQueue::COutputEndpoint> to_participant;
  CRefHandle<Queue::COutputEndpoint> to_dispatcher;
  StringArray names;  // of the columns of its answers, but for the last one, which holds the key
};

// ---- The batch ---------------------------------------------------------------------------------

GeocodingBatch::GeocodingBatch(BatchSetup setup)
    : setup_(std::move(setup)),
      brake_(stop_.Get()),
      queue_(MakeCounted<Queue>()),
      new_rows_(queue_->CreateOutputEndpoint()) {
  Check(MakeUniqueRowInfoFieldName(setup_.input_fields.Get(), key_name_.Out()));
  Check(setup_.input_fields->GetCount(&key_column_));
}

GeocodingBatch::~GeocodingBatch() = default;

void GeocodingBatch::Stop() {
  *is_stopped_ = true;
  stop_->Cancel();
  setup_.rows->Stop(S_FALSE);  // it may wait for rows that another batch still has to deliver
}

void GeocodingBatch::Fail(HRESULT hr) {
  {
    HmAutoLock guard(lock_);
    if (Succeeded(result_) && !IsStopped()) {
      result_ = hr;
      GetErrorInfo(error_.Out());
    }
  }
  Stop();
}

void GeocodingBatch::AskHost() {
  // A tracker that throws ends the batch, too: the threads have to be waited for.
  const HRESULT hr = StatusOf([&] {
    VARIANT_BOOL go_on = VARIANT_TRUE;
    if (setup_.tracker && Succeeded(setup_.tracker->Continue(&go_on)) && !go_on) Stop();
  });
  if (Failed(hr)) Fail(hr);
}

void GeocodingBatch::HearParticipants() {
  VARIANT_BOOL go_on = VARIANT_TRUE;
  if (Succeeded(stop_->Continue(&go_on)) && !go_on && !IsStopped()) Stop();
}

HRESULT GeocodingBatch::Run(const std::function<HRESULT()>& feed) {
  constexpr uint32_t kFlushMs = 500;
  CRefHandle<CThread> dealing, feeding;
  const auto log = [&](const char* line) {
    if (setup_.log) setup_.log->Log(line, kLogNormal);
  };
  log("Starting dispatcher");
  HRESULT hr = CThread::Start(
      [&] {
        const HRESULT status = CBatchGeocodingDispatcher(this).Run();
        if (Failed(status)) Fail(status);
        return status;
      },
      &dealing);
  if (Failed(hr)) return hr;
  hr = CThread::Start(
      [&] {
        HRESULT status = Guard(feed);
        if (Failed(status)) Fail(status);
        status = new_rows_->Push({.kind = Item::kInputEnd});
        if (Failed(status)) Fail(status);
        return status;
      },
      &feeding);
  if (Failed(hr)) Fail(hr);

  log("Waiting for dispatcher to complete");
  HmWaitable* const events[] = {&dealing->Handle(), &has_many_};
  while (HmKernel::WaitAny(events, kFlushMs) != 0) {
    if (!is_holding_) Write();
    AskHost();
  }
  dealing->Join();
  log("Waiting for selector thread to complete");
  if (feeding) feeding->Join();
  log("Waiting for results from locators");
  completion_.Wait();

  if (is_holding_ && (Failed(result_) || !(IsStopped() || is_good_(found_)))) finished_.clear();
  // What was finished before a cancel or a failure is written all the same.
  HRESULT written = Write();
  if (Succeeded(written)) written = setup_.rows->FlushOutput();
  if (Succeeded(result_) && Failed(written)) return written;
  if (error_) SetErrorInfo(error_.Get());
  return result_;
}

HRESULT GeocodingBatch::Add(std::unique_ptr<CMemRowInfo> row) {
  std::erase_if(row->participants,
                [&](const ChosenParticipant& each) { return !TakesPart(each.participant->index); });
  brake_.OnItemProduced();
  const HRESULT hr = new_rows_->Push({.kind = Item::kRow, .row = std::move(row)});
  return Failed(hr) || !IsStopped() ? hr : S_FALSE;
}

void GeocodingBatch::HoldAnswers(std::function<bool(size_t found)> is_good) {
  is_good_ = std::move(is_good);
  is_holding_ = true;
}

void GeocodingBatch::Finish(CMemRowInfo* row) {
  Check(CreateUnmatchedResultSet(&row->match));
  Check(setup_.rows->SetResult(row->output.Get(), row->match.Get()));
  found_ += row->best.IsFound();
  HmAutoLock guard(finished_lock_);
  finished_.push_back(std::move(row->output));
  if (is_holding_) {
    brake_.OnItemConsumed();  // all are kept, however many there are
  } else if (finished_.size() == kManyRows) {
    has_many_.Set();
  }
}

HRESULT GeocodingBatch::Write() {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::milliseconds kStep(100);
  std::vector<ComPtr<IRowBuffer>> rows;
  {
    HmAutoLock guard(finished_lock_);
    rows.swap(finished_);
  }
  Clock::time_point asked = Clock::now();
  for (ComPtr<IRowBuffer>& row : rows) {
    if (Succeeded(written_)) written_ = setup_.rows->WriteOutputRow(row.Get());
    row.Reset();  // now, not after the last one
    brake_.OnItemConsumed();
    if (Clock::now() - asked < kStep) continue;
    AskHost();
    asked = Clock::now();
  }
  if (!rows.empty()) setup_.rows->ReportProgress();
  if (Failed(written_)) Fail(written_);
  return written_;
}

HRESULT GeocodingBatch::StartRun(size_t participant, size_t* run) {
  ParticipantWorker* const worker = setup_.participants[participant].participant->worker.Get();
  if (!worker) return E_UNEXPECTED;
  return Guard([&] {
    *run = runs_.size();
    runs_.push_back(std::make_unique<Job>(this, participant, *run));
    return completion_.Post(*worker, runs_.back().get());
  });
}

HRESULT GeocodingBatch::SendRow(size_t run, CMemRowInfo* row) {
  return Guard([&] {
    return runs_[run]->to_participant->Push(
        ComPtr<IRow>(MakeObject<KeyedRow>(row->input, key_column_, row->key)));
  });
}

HRESULT GeocodingBatch::SendEnd(size_t run) { return runs_[run]->to_participant->Push(nullptr); }

size_t GeocodingBatch::ParticipantOf(size_t run) const { return runs_[run]->participant; }

}  // namespace Geocoding

}  // namespace Vrel
