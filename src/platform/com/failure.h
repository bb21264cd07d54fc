// A failure that says more than its code.
//
//   if (!OpenKey()) return FailWith(E_FAIL, u"The key file " + path + u" cannot be read.");
//   throw StatusError{FailWith(E_FAIL, text)};             // in the body of a Guard
#ifndef PLATFORM_COM_FAILURE_H_
#define PLATFORM_COM_FAILURE_H_

#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

// Leaves the sentence as the thread's error information (GetErrorInfo) and gives the code back.
HRESULT FailWith(HRESULT code, const String& text);
// The same for a failure of something below, unless that has left a sentence itself. Clear the
// error information before: SetErrorInfo(nullptr).
HRESULT ExplainFailure(HRESULT code, const String& text);
// Takes the sentence of the last failure off the thread; empty when it left none.
String TakeErrorText();
// Why the last call failed, for people: takes its sentence off the thread, or says what its code means
// when it left none.
//
//   if (HRESULT hr = folder->GetLocator(name, locator.Out()); Failed(hr)) Show(ReasonOf(hr));
String ReasonOf(HRESULT code);

}  // namespace Vrel

#endif  // PLATFORM_COM_FAILURE_H_
