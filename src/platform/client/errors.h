// Texts for the failures of the functions that keep locator records in an enterprise workspace.
#ifndef PLATFORM_CLIENT_ERRORS_H_
#define PLATFORM_CLIENT_ERRORS_H_

#include "platform/data/client_connection.h"

namespace Vrel {

// What the QO_ functions return: 0 for success, never a positive number.
enum QO_Result : int32_t {
  kQoNotConnected = -2001,
  kQoStoreFailed = -2002,  // the store cannot be read or written
  kQoNotFound = -2003,     // no such locator
  kQoExists = -2004,       // a locator of this name and owner exists
  kQoBadName = -2005,      // empty or malformed
};

// A short text, empty for codes that are not listed above.
const char16_t* QO_error_get_stringW(int32_t code);
// The last failure on the connection. Any thread may ask.
QO_ExtError QO_connection_get_ext_errorW(const QO_Connection& connection);

}  // namespace Vrel

#endif  // PLATFORM_CLIENT_ERRORS_H_
