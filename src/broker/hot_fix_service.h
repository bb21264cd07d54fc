// Ready answers for addresses that the participants get wrong. They are the features of a service;
// one of their fields holds the address text that each of them answers.
//
//   HotFix.FeatureService = /data/fixes.gpkg     HotFix.NameField = Address
//   HotFix.User, HotFix.Password                 HotFix.RefreshIntervalHours = 1
//
// User and password have to be there and are not used. The features are read at once and again by
// the first request after the interval, which is at least ten times as long as the reading took;
// while they cannot be read, the old ones stay. A relative path counts from the broker's folder.
#ifndef BROKER_HOT_FIX_SERVICE_H_
#define BROKER_HOT_FIX_SERVICE_H_

#include <chrono>
#include <memory>

#include "platform/com/com.h"
#include "platform/core/lock.h"
#include "platform/core/text.h"

namespace Vrel {

class HotFixList;
struct IPropertySet;

class HotFixService {
 public:
  HotFixService();
  ~HotFixService();

  // Fails when a setting is missing. A service that cannot be read is only logged.
  HRESULT ReadSettings(IPropertySet* properties);

  // Finds the feature whose name sounds like the whole text; separators and letter case do not
  // count. Of several, exactly spelled names come first, then the order of the service decides. A
  // "searchExtent" excludes features outside of it. The answer is a copy. S_FALSE without one.
  HRESULT Match(const String& text, IPropertySet* request, IPropertySet** out);

 private:
  using Clock = std::chrono::steady_clock;
  using Seconds = std::chrono::duration<double>;
  void Load();

  String service_, name_field_;
  Seconds interval_{3600};

  HmCriticalSection lock_;                        // guards the next two
  std::chrono::time_point<Clock, Seconds> next_;  // when they are read again
  std::unique_ptr<const HotFixList> list_;        // null before a first success
};

}  // namespace Vrel

#endif  // BROKER_HOT_FIX_SERVICE_H_
