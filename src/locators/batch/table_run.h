// Matches the rows of a table, each as a single request, on one thread or many:
//
//   BatchLocateInfo rows;                             // initialised over the input and the output
//   TableRun run(locator, &rows, tracker);
//   Check(run.Match(TableRun::CountThreads(wanted)));
//   return rows.FlushOutput();
//
//   1. Each thread takes rows, matches them with a matcher of its own (IRowMatcher) and writes them, until
//      none is left. It starts the next thread when it has got rows, so a small table needs few.
//   2. Meanwhile the calling thread tells the host how far they are, and asks whether to go on.
//
// Other threads may use the locator meanwhile, and so may the host's tracker.
#ifndef LOCATORS_BATCH_TABLE_RUN_H_
#define LOCATORS_BATCH_TABLE_RUN_H_

#include <functional>
#include <mutex>
#include <span>
#include <utility>
#include <vector>

#include "locators/batch/batch_locate_info.h"
#include "locators/batch/row_matcher.h"
#include "module/diag/cancel_trackers.h"
#include "module/diag/thread.h"

namespace Vrel {

class TableRun {
 public:
  using Row = BatchLocateInfo::Row;

  // From here on nobody changes the locator. Throws a StatusError.
  TableRun(ITableGeocoding* locator, BatchLocateInfo* rows, ITrackCancel* tracker);

  // As many as wanted, but no more than there are processors; those for a number below 1.
  static size_t CountThreads(int32_t wanted);
  // Matches all rows, with 0 threads on the calling one. The first failure ends it and is the result; a
  // cancel is a success.
  HRESULT Match(size_t threads);
  // Tells the host how far the table is. No more rows are read when it does not want to go on.
  void AskHost();

  // Properties of each request. At first those of the run's options that every locator knows: "category".
  std::vector<std::pair<String, Variant>> of_all;
  // Where rows come from and go to, on any thread. At first the table's input and output.
  std::function<HRESULT(size_t most, std::vector<Row>* rows)> read;
  std::function<HRESULT(std::span<const Row> rows, bool may_wait)> write;
  // Gets each match, on any thread; may be empty.
  std::function<void(IPropertySet* request, IPropertySet* match)> on_match;

 private:
  using Worker = Geocoding::CRefHandle<Geocoding::CThread>;

  HRESULT StartWorker(size_t number);
  void MatchRows(std::optional<size_t> worker);
  void MatchRow(const Row& row, IRowMatcher* matcher);
  void Fail(HRESULT hr);
  void Stop(HRESULT answer);  // no more rows are read, and whoever asks a server stops waiting

  ITableGeocoding* const locator_;
  BatchLocateInfo& rows_;
  ITrackCancel* const tracker_;  // may be null
  const ComPtr<CEventCancellationTracker> stop_ =
      MakeObject<CEventCancellationTracker>();  // of the threads
  ComPtr<IRowMatcher> first_;                   // of the first thread
  std::mutex lock_;                             // of the next two
  HRESULT failure_ = S_OK;
  ComPtr<IErrorInfo> error_;
  std::vector<Worker> workers_;  // each starts the next one
};

}  // namespace Vrel

#endif  // LOCATORS_BATCH_TABLE_RUN_H_
