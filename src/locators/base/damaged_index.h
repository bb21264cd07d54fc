// What a locator says when it cannot read its index in the middle of a request.
#ifndef LOCATORS_BASE_DAMAGED_INDEX_H_
#define LOCATORS_BASE_DAMAGED_INDEX_H_

#include "interfaces/index/search/data_manager.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"

namespace Vrel {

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

#endif  // LOCATORS_BASE_DAMAGED_INDEX_H_
