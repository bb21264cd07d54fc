#include "platform/client/errors.h"

#include <sqlite3.h>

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
  struct Lock {
    explicit Lock(sqlite3* handle) : mutex(handle ? sqlite3_db_mutex(handle) : nullptr) {
      sqlite3_mutex_enter(mutex);  // a null one is no lock
    }
    ~Lock() { sqlite3_mutex_leave(mutex); }
    sqlite3_mutex* mutex;
  } lock(connection.handle);
  return connection.last_error;
}

}  // namespace Vrel
