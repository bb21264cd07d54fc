// How many threads ask one locator at a time for the rows of a table, without waiting for each other.
//
//   ComPtr<IRowMatcher> matcher;  // one for each thread
//   Check(QueryFor<ITableGeocoding>(locator)->NewRowMatcher(matcher.Out()));
//   HRESULT hr = matcher->MatchRow(address.Get(), tracker, match.Out());
#ifndef LOCATORS_BATCH_ROW_MATCHER_H_
#define LOCATORS_BATCH_ROW_MATCHER_H_

#include "platform/data/property_set.h"
#include "platform/progress/progress.h"

namespace Vrel {

// Answers as GeocodeAddress of its locator does, which nobody can change until it is released. A failure
// without a match ends the table, one with a match only tells why that may not be the best. After the
// tracker has ended the table, an answer may be cut short.
struct IRowMatcher : IUnknown {
  static constexpr GUID kIid = Uuid("987D2861-2C2B-41D5-8D7A-03D46CD3EEB0");
  virtual HRESULT MatchRow(IPropertySet* address, ITrackCancel* tracker, IPropertySet** match) = 0;
};

struct ITableGeocoding : IUnknown {
  static constexpr GUID kIid = Uuid("726C8D20-F8AD-44F7-9D8B-1D92E55E4670");
  virtual HRESULT NewRowMatcher(IRowMatcher** out) = 0;
};

}  // namespace Vrel

#endif  // LOCATORS_BATCH_ROW_MATCHER_H_
