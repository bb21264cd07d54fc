// Errors that stay together: the failures of several participants, tables or calls within one
// request become one list, which the caller reads as the thread's error information.
//
//   AddErrorRecord(hr, ILocator::kIid, u"CompositeLocator", text.c_str());
//   if (int32_t error = QO_locator_create(connection, record)) {
//     return SetQoErrorInfo(connection, error, ILocatorWorkspace::kIid);
//   }
#ifndef MODULE_COM_ERROR_RECORDS_H_
#define MODULE_COM_ERROR_RECORDS_H_

#include "platform/client/errors.h"
#include "platform/com/com.h"

namespace Vrel {

// Adds to the list that is the thread's error information, or begins one, which drops what was
// there. Fails only when the list cannot be made.
HRESULT AddErrorRecord(HRESULT code, const GUID& iid, const char16_t* source, const char16_t* text);

// The status code for what a QO_ function returned.
HRESULT HResultFromQoError(int32_t error);
// The text of the code and, in brackets, what the connection adds to it. `connection` may be null.
String GetQoErrorText(const QO_Connection* connection, int32_t error);
// Adds a record with both and returns the status code, or why there is no record.
HRESULT SetQoErrorInfo(const QO_Connection* connection, int32_t error, const GUID& iid);

}  // namespace Vrel

#endif  // MODULE_COM_ERROR_RECORDS_H_
