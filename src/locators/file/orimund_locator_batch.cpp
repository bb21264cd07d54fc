// Tables of addresses.
//
// Each row takes the way of a single request (MatchContext::GeocodeAddress). With threads, every
// one of them takes the next row when it has done one, so the output's rows come in any order:
//
//   1. The batch opens its input and output (BatchLocateInfo).
//   2. Each worker matches rows with a context of its own until none is left (BatchRun::MatchRows).
//      Each starts the next one when it has got rows, so a small table needs few.
//   3. Meanwhile the calling thread tells the host how far they are, and asks whether to go on.
//   4. What was written becomes part of the output, or nothing when a row could not be read,
//      matched or written.
//
// Other threads may use the locator meanwhile, and so may the host's tracker.
#include <algorithm>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "locators/file/orimund_locator.h"
#include "module/diag/thread.h"
#include "module/values/properties.h"
#include "module/workspaces/workspaces.h"
#include "platform/system/process.h"
#include "platform/system/waits.h"

namespace Vrel {

// What the threads of one batch share.
class OrimundLocator::BatchRun {
 public:
  BatchRun(OrimundLocator* locator, ITrackCancel* tracker) : locator_(locator), tracker_(tracker) {}
  ~BatchRun() { End(); }

  BatchLocateInfo rows;

  HRESULT Match(bool with_threads) {
    Check(Begin());
    String category;
    if (rows.options &&
        Succeeded(GetPropertyAsString(rows.options.Get(), u"category", &category))) {
      category_ = std::move(category);
    }
    if (with_threads) {
      const uint32_t processors = ProcessorCount();
      const auto wanted = static_cast<uint32_t>(std::max(locator_->num_threads_.load(), 0));
      workers_.resize(wanted < 1 || wanted > processors ? processors : wanted);
      Check(StartWorker(0));
      // A worker that has ended has started the next one, if it ever does.
      for (const Worker& worker : workers_) {
        if (!worker) break;
        while (HmKernel::Wait(worker->Handle(), 500) != 0) AskHost();
      }
      rows.ReportProgress();
    } else {
      MatchRows(std::nullopt);
    }
    End();
    // The first failure, with what was said about it on its thread.
    if (error_) SetErrorInfo(error_.Get());
    return Failed(failure_) ? failure_ : rows.FlushOutput();
  }

 private:
  using Worker = Geocoding::CRefHandle<Geocoding::CThread>;

  // From here to the end nobody changes the opened locator.
  HRESULT Begin() {
    const Turn turn(locator_->lock_);
    if (HRESULT hr = locator_->EnsureInitialized(); Failed(hr)) return hr;
    ++locator_->running_tables_;
    is_running_ = true;
    return S_OK;
  }

  void End() {
    if (!std::exchange(is_running_, false)) return;
    const Turn turn(locator_->lock_);
    --locator_->running_tables_;
  }

  HRESULT StartWorker(size_t number) {
    return Geocoding::CThread::Start(
        [this, number] {
          MatchRows(number);
          return S_OK;
        },
        &workers_[number]);
  }

  // Matches rows until the input ends, the host stops the batch or a thread fails. Without a worker
  // it runs on the host's own thread and asks the host after every row. There, and on the first
  // worker, the locator's own context matches each row, under the lock.
  void MatchRows(std::optional<size_t> worker) {
    const HRESULT hr = Guard([&] {
      std::unique_ptr<MatchContext> context;
      // Few: a small table is shared among all workers, and a slow row holds no others back.
      const size_t most = worker ? 16 : 1;
      // While another thread writes, this one goes on with the next rows.
      constexpr size_t kMostAnswered = 64;
      std::vector<BatchLocateInfo::Row> block, answered;
      HRESULT next = S_OK;
      for (bool is_first = true; (next = rows.NextInputRows(most, &block)) == S_OK;
           is_first = false) {
        if (worker && is_first) {
          // A failure is ignored: the batch goes on with the workers it has.
          if (*worker + 1 < workers_.size()) StartWorker(*worker + 1);
          if (*worker > 0) context = CloneContext();
        }
        for (BatchLocateInfo::Row& row : block) {
          MatchRow(row, context.get());
          answered.push_back(std::move(row));
          if (rows.IsStopped()) break;
        }
        if (IsThere(rows.WriteOutputRows(answered, answered.size() >= kMostAnswered))) {
          answered.clear();
        }
        if (!worker) AskHost();
      }
      if (Succeeded(next)) Check(rows.WriteOutputRows(answered));
      return next;
    });
    if (Failed(hr)) Fail(hr);
  }

  // Without a context it takes that of the locator.
  void MatchRow(const BatchLocateInfo::Row& row, MatchContext* context) {
    const ComPtr<IPropertySet> request = NewPropertySet();
    ComPtr<IPropertySet> match;
    Check(rows.GetRequest(row.input.Get(), request.Get()));
    if (category_) Check(request->SetProperty(u"category", Variant(*category_)));
    const auto match_by = [&](MatchContext* matcher) {
      Check(matcher->GeocodeAddress(request.Get(), match.Out()));
      matcher->WriteElapsedTime(match.Get());  // of unmatched rows, too
    };
    if (context) {
      match_by(context);
    } else {
      const Turn turn(locator_->lock_);
      match_by(locator_->context_.get());
    }
    Check(rows.SetResult(row.output.Get(), match.Get()));
  }

  std::unique_ptr<MatchContext> CloneContext() {
    const Turn turn(locator_->lock_);
    return locator_->context_->Clone();
  }

  // A tracker that throws ends the batch, too: the workers have to be waited for.
  void AskHost() {
    const HRESULT hr = StatusOf([&] {
      rows.ReportProgress();
      VARIANT_BOOL go_on = VARIANT_TRUE;
      if (tracker_) tracker_->Continue(&go_on);
      if (!go_on) rows.Stop(S_FALSE);
    });
    if (Failed(hr)) Fail(hr);
  }

  void Fail(HRESULT hr) {
    std::lock_guard lock(lock_);
    if (Failed(failure_)) return;
    failure_ = hr;
    GetErrorInfo(error_.Out());
    rows.Stop(hr);
  }

  OrimundLocator* const locator_;
  ITrackCancel* const tracker_;
  bool is_running_ = false;
  std::optional<String> category_;  // that the host asks for
  std::mutex lock_;
  HRESULT failure_ = S_OK;
  ComPtr<IErrorInfo> error_;
  std::vector<Worker> workers_;  // each starts the next one
};

HRESULT OrimundLocator::MatchBatch(const BatchRequest& request) {
  const HRESULT hr = request.Write([&] {
    Check(CheckLocatorValid());
    const OutputSwitchGuard load_mode(request.separate_output ? request.output : nullptr);
    BatchRun run(this, request.tracker);
    Check(request.Open(Outer(), &run.rows));
    const TrackCancelHelper progress = request.ShowProgress();
    return run.Match(!request.by_key && UsesThreads(request.input, request.output));
  });
  const Turn turn(lock_);
  return TellDamagedIndex(hr, name_);
}

// Only folders hold locators that many threads may read.
bool OrimundLocator::UsesThreads(IUnknown* input, IUnknown* output) const {
  int32_t kind = ILocatorWorkspaceName::kNothing;
  {
    const Turn turn(lock_);
    if (workspace_name_) workspace_name_->GetKind(&kind);
  }
  return use_multithreading_ && num_threads_ != 1 &&
         kind != ILocatorWorkspaceName::kLocalGeodatabase &&
         kind != ILocatorWorkspaceName::kEnterpriseDatabase && !IsInPersonalGeodatabase(input) &&
         !IsInPersonalGeodatabase(output);
}

}  // namespace Vrel
