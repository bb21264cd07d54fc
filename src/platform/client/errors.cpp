/*
 * Gives texts for the codes of locator functions and hands out the last failure of a connection.
 */
#include "platform/client/errors.h"

#include "platform/data/store.h"

namespace Vrel {

const char16_t* QO_error_get_stringW(int32_t code) {
  switch (code) {
    case kQoNotConnected:
      return u"The connection to the database is closed.";
    case kQoStoreFailed:
      return u"The locators in the database cannot be read or written.";
    case kQoNotFound:
      return u"The locator was not found.";
    case kQoExists:
      return u"A locator with this name already exists.";
    case kQoBadName:
      return u"The name is not valid.";
    default:
      return u"";
  }
}

QO_ExtError QO_connection_get_ext_errorW(const QO_Connection& connection) {
  // Held while last_error is copied, as another thread may be writing it. Without a store the lock
  // gets null.
  const ConnectionLock lock(connection.store ? connection.store->db() : nullptr);
  return connection.last_error;
}

}  // namespace Vrel
