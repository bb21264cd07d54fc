// How the threads of tables ask one participant for their rows:
//
//   one that many threads can ask   each gets a matcher of its own, as many as are allowed
//   one on a server                 rows that come while it answers others go there together, as one table:
//                                   a request for each row would take many times as long
//   any other                       one thread after the other
#ifndef COMPOSITE_PARTICIPANT_ROWS_H_
#define COMPOSITE_PARTICIPANT_ROWS_H_

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <span>
#include <thread>
#include <vector>

#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/locator.h"
#include "locators/batch/row_matcher.h"
#include "platform/com/com_object.h"

namespace Vrel {

// Each row as a request of its own, for a locator without matchers.
class SingleRequests final : public ComObject<IRowMatcher> {
 public:
  explicit SingleRequests(ILocator* locator) : locator_(QueryFor<IAddressGeocoding>(locator)) {}
  HRESULT MatchRow(IPropertySet* address, ITrackCancel*, IPropertySet** match) override;

 private:
  const ComPtr<IAddressGeocoding> locator_;
};

class ParticipantRows {
 public:
  // So many threads ask a server, mostly to wait: it gets as many rows in one request.
  static constexpr size_t kTogether = 256;

  // Up to `threads` ask at a time.
  ParticipantRows(ILocator* locator, size_t threads, bool is_on_server);
  // As GeocodeAddress, on any thread.
  HRESULT Match(IPropertySet* address, ITrackCancel* tracker, IPropertySet** match);
  // Whether it has failed for so many rows, one after the other, that none of them is to blame.
  bool HasGivenUp() const { return failures_ >= 20; }

 private:
  struct Row {
    IPropertySet* address;
    // Only rows with the same ones go together.
    ITrackCancel* tracker;
    ComPtr<IPropertySet> options;
    ComPtr<IPropertySet> match = {};
    HRESULT status = E_PENDING;
    bool is_done = false;
  };
  HRESULT MatchAlone(IPropertySet* address, ITrackCancel* tracker, IPropertySet** match);
  HRESULT MatchTogether(IPropertySet* address, ITrackCancel* tracker, IPropertySet** match);
  void MatchTable(std::span<Row* const> rows);

  const ComPtr<ILocator> locator_;
  const bool is_on_server_;
  std::atomic<int> failures_ = 0;  // since the last answer
  std::mutex lock_;                // of what follows
  std::condition_variable changes_;
  struct Free {
    ComPtr<IRowMatcher> matcher;
    std::thread::id last;  // whose processor has its data at hand
  };
  std::vector<Free> free_;
  size_t to_make_ = 0;  // matchers

  std::vector<Row*> waiting_;
  bool is_asking_ = false;
};

}  // namespace Vrel

#endif  // COMPOSITE_PARTICIPANT_ROWS_H_
