// The error of a single request that lacks an argument.
#ifndef LOCATORS_BASE_MISSING_REQUEST_H_
#define LOCATORS_BASE_MISSING_REQUEST_H_

#include "platform/com/failure.h"

namespace Vrel {

// The code with a sentence.
inline HRESULT FailWithoutRequest(HRESULT code) {
  return FailWith(code,
                  u"A request needs an address, as a property set, or a point, and a place for the "
                  u"answer.");
}

}  // namespace Vrel

#endif  // LOCATORS_BASE_MISSING_REQUEST_H_
