// What locators say of requests that fail.
#ifndef LOCATORS_BASE_REQUEST_FAILURES_H_
#define LOCATORS_BASE_REQUEST_FAILURES_H_

#include "interfaces/index/search/data_manager.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"

namespace Vrel {

// The code for a lacking argument, with a sentence.
inline HRESULT FailWithoutRequest(HRESULT code) {
  return FailWith(code,
                  u"A request needs an address, as a property set, or a point, and a place for the "
                  u"answer.");
}

// The code, with a sentence when it is kIndexUnreadable.
inline HRESULT TellDamagedIndex(HRESULT hr, const String& locator) {
  if (hr != kIndexUnreadable) return hr;
  return Guard([&] {
    return FailWith(hr,
                    u"The index of the locator %s is damaged, or was replaced while "
                    u"it was open: open it anew, or make it anew.",
                    locator);
  });
}

}  // namespace Vrel

#endif  // LOCATORS_BASE_REQUEST_FAILURES_H_
