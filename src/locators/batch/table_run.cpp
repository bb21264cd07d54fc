#include "locators/batch/table_run.h"

#include <algorithm>

#include "module/values/properties.h"
#include "platform/system/process.h"
#include "platform/system/waits.h"

namespace Vrel {

TableRun::TableRun(ITableGeocoding* locator, BatchLocateInfo* rows, ITrackCancel* tracker)
    : read([this](size_t most, std::vector<Row>* out) { return rows_.NextInputRows(most, out); }),
      write([this](std::span<const Row> answered, bool may_wait) {
        return rows_.WriteOutputRows(answered, may_wait);
      }),
      locator_(locator),
      rows_(*rows),
      tracker_(tracker) {
  Check(locator_->NewRowMatcher(first_.Out()));
  String category;
  if (rows_.options) GetPropertySingleText(rows_.options.Get(), u"category", &category);
  if (!category.empty()) of_all.emplace_back(u"category", Variant(category));
}

size_t TableRun::CountThreads(int32_t wanted) {
  const uint32_t processors = ProcessorCount();
  return wanted < 1 ? processors : std::min<uint32_t>(wanted, processors);
}

HRESULT TableRun::Match(size_t threads) {
  workers_.clear();
  workers_.resize(threads);
  AskHost();
  if (threads == 0) {
    MatchRows(std::nullopt);
  } else {
    Check(StartWorker(0));
    // A worker that has ended has started the next one, if it ever does.
    for (const Worker& worker : workers_) {
      if (!worker) break;
      while (HmKernel::Wait(worker->Handle(), 500) != 0) AskHost();
    }
    rows_.ReportProgress();
  }
  // With what was said about the failure on its thread.
  if (error_) SetErrorInfo(error_.Get());
  return failure_;
}

HRESULT TableRun::StartWorker(size_t number) {
  return Geocoding::CThread::Start([this, number] { MatchRows(number); }, &workers_[number]);
}

// Matches rows until the input ends, the host stops the table or a thread fails. Without a worker it
// runs on the host's own thread and asks the host after every row.
void TableRun::MatchRows(std::optional<size_t> worker) {
  const HRESULT hr = Guard([&] {
    ComPtr<IRowMatcher> matcher = worker.value_or(0) == 0 ? first_ : nullptr;
    // Few: a small table is shared among all workers, and a slow row holds no others back. More workers
    // than processors wait for a server, which gets one row of each at a time.
    const size_t most = worker && workers_.size() <= ProcessorCount() ? 16 : 1;
    // While another thread writes, this one goes on with the next rows.
    constexpr size_t kMostAnswered = 64;
    std::vector<Row> block, answered;
    HRESULT next = S_OK;
    for (bool is_first = true; (next = read(most, &block)) == S_OK; is_first = false) {
      // A failure is ignored: the table goes on with the workers it has.
      if (is_first && worker && *worker + 1 < workers_.size()) StartWorker(*worker + 1);
      if (!matcher) Check(locator_->NewRowMatcher(matcher.Out()));
      for (Row& row : block) {
        MatchRow(row, matcher.Get());
        if (rows_.IsStopped()) break;
        answered.push_back(std::move(row));
      }
      if (IsThere(write(answered, answered.size() >= kMostAnswered))) answered.clear();
      if (!worker) AskHost();
    }
    if (Succeeded(next)) Check(write(answered, /*may_wait=*/true));
    return next;
  });
  if (Failed(hr)) Fail(hr);
}

void TableRun::MatchRow(const Row& row, IRowMatcher* matcher) {
  const ComPtr<IPropertySet> request = NewPropertySet();
  ComPtr<IPropertySet> match;
  Check(rows_.GetRequest(row.input.Get(), request.Get()));
  for (const auto& [name, value] : of_all) Check(request->SetProperty(name.c_str(), value));
  const HRESULT hr = matcher->MatchRow(request.Get(), stop_.Get(), match.Out());
  if (rows_.IsStopped()) return;  // the answer may be cut short, or a failure
  if (!match) Check(hr);
  if (match && on_match) on_match(request.Get(), match.Get());
  Check(rows_.SetResult(row.output.Get(), match.Get()));
}

// A tracker that throws ends the table, too: the workers have to be waited for.
void TableRun::AskHost() {
  const HRESULT hr = StatusOf([&] {
    rows_.ReportProgress();
    VARIANT_BOOL go_on = VARIANT_TRUE;
    if (tracker_) tracker_->Continue(&go_on);
    if (!go_on) Stop(S_FALSE);
  });
  if (Failed(hr)) Fail(hr);
}

void TableRun::Fail(HRESULT hr) {
  std::lock_guard lock(lock_);
  if (Failed(failure_)) return;
  failure_ = hr;
  GetErrorInfo(error_.Out());
  Stop(hr);
}

void TableRun::Stop(HRESULT answer) {
  rows_.Stop(answer);
  stop_->Cancel();
}

}  // namespace Vrel
