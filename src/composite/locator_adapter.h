// One locator for all brokers of a process: repeated requests are answered from a cache, and up to
// ten matches run at once, each on a copy of the locator.
//
//   ComPtr<ILocator> locator;
//   HRESULT hr = LocatorAdapter::GetSharedAdapter(workspace, u"World", u"world", nullptr,
//                                                 locator.Out());
//
// All calls with the same key, workspace and name get the same adapter. With the key alone, a broker
// that came from elsewhere could lead this one's users to a locator of its choice, and with key and
// workspace to one that anybody may have put on the same server. Requests and answers are copied into and
// out of the cache, so a caller may change what it gets.
//
// A setting that changes its value, and new properties, empty the cache and reach each copy before
// its next match. Setting the same value again costs nothing.
#ifndef COMPOSITE_LOCATOR_ADAPTER_H_
#define COMPOSITE_LOCATOR_ADAPTER_H_

#include <array>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <vector>

#include "composite/forwarding_locator.h"
#include "platform/core/lock.h"

namespace Vrel {

struct ILocatorWorkspace;

class LocatorAdapter final : public ForwardingLocator {
 public:
  // The adapter of the key for the locator, made on first use, or the locator itself for an empty key.
  // `opened` is taken in place of the workspace's locator when it is there. Adapters live as long as
  // the process. Keys and names are told apart by letter case.
  static HRESULT GetSharedAdapter(ILocatorWorkspace* workspace, const String& locator_name,
                                  const String& key, ILocator* opened, ILocator** out);

  LocatorAdapter() : ForwardingLocator(E_POINTER) {}
  // E_NOINTERFACE for a locator that cannot be copied. Once; a second call changes nothing.
  HRESULT Initialize(ILocator* locator);

  // A copy. Locators may hand out their own set, and a change to that would go unseen.
  HRESULT GetProperties(IPropertySet** out) override;
  HRESULT SetProperties(IPropertySet* properties) override;
  HRESULT GetMinimumMatchScore(int32_t* out) override {
    return out ? ForwardingLocator::GetMinimumMatchScore(out) : E_INVALIDARG;
  }
  HRESULT GetMatchFields(IFields** out) override;

  // S_FALSE and no match when all copies are busy for 2 seconds, or as many times longer as the
  // property "RequestTimeout" says.
  HRESULT GeocodeAddress(IPropertySet* address, IPropertySet** match) override;
  HRESULT FindCandidates(IPropertySet* address, IArray** out) override;
  HRESULT FindMatchingCandidates(IPropertySet* address, IArray** out) override;
  HRESULT ReverseGeocode(IPoint* point, VARIANT_BOOL intersection, IPropertySet** out) override;
  // On a new copy of the locator: tables of several participants can depend on each other's
  // answers.
  HRESULT MatchTable(ITable* input, const char16_t* address_fields, const char16_t* where_clause,
                     IUnknown* output, const char16_t* output_fields, IPropertySet* fields_to_copy,
                     ITrackCancel* tracker) override;

 protected:
  HRESULT Run(const std::function<HRESULT()>& call) override;
  HRESULT Change(const Setting& setting) override;

 private:
  static constexpr size_t kCopies = 10;
  static constexpr size_t kMaxAnswers = 200;

  template <class I>
  HRESULT FindCandidates(IPropertySet* address, HRESULT (I::*find)(IPropertySet*, IArray**),
                         const char16_t* kind, IArray** out);
  void TellCopies(const Setting& setting);
  HRESULT MatchWithCopy(IPropertySet* address, IPropertySet** match);
  struct Copy;
  HRESULT BringUpToDate(Copy* copy);  // which nobody else uses

  // Both need the lock. Answers are property sets or arrays of them.
  template <class T>
  bool FindAnswer(IPropertySet* question, T** out);
  void KeepAnswer(IPropertySet* question, IUnknown* answer);

  HmCriticalSection lock_;  // guards the wrapped locator and what the adapter remembers
  struct Answer {
    ComPtr<IPropertySet> question;
    ComPtr<IUnknown> answer;
  };
  std::deque<Answer> answers_;  // newest first
  uint64_t generation_ = 0;     // counts how often the answers became invalid

  struct Copy {
    ComPtr<ILocator> locator;
    bool is_busy = false;
    uint64_t last_change = 0;  // that it was told of
  };
  struct NumberedChange {
    uint64_t number;
    Setting setting;
  };
  std::atomic<uint32_t> longest_wait_ = 2000;  // milliseconds
  HmCriticalSection copies_lock_;              // guards the rest; taken after the other one
  std::condition_variable_any has_free_copy_;
  std::array<Copy, kCopies> copies_;
  std::vector<NumberedChange> changes_;  // the last one of each setting, by number
  uint64_t change_count_ = 0;
};

}  // namespace Vrel

#endif  // COMPOSITE_LOCATOR_ADAPTER_H_
