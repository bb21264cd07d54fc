// What the functions that keep locator records in an enterprise workspace need of it.
#ifndef PLATFORM_DATA_CLIENT_CONNECTION_H_
#define PLATFORM_DATA_CLIENT_CONNECTION_H_

#include <cstdint>

#include "platform/core/text.h"

struct sqlite3;

namespace Vrel {

// The last failure; all zero and empty after a success.
struct QO_ExtError {
  int32_t error = 0;
  int32_t extended = 0;
  String first;   // what was tried, at most 511 units
  String second;  // the database's message, at most 4095 units
};

// Belongs to the workspace, which hands it out through IClientConnection. Hold the connection's own
// lock (sqlite3_db_mutex) while you use it: the workspace does the same.
struct QO_Connection {
  sqlite3* handle = nullptr;  // null: not connected
  String user;
  String database;
  QO_ExtError last_error;
};

}  // namespace Vrel

#endif  // PLATFORM_DATA_CLIENT_CONNECTION_H_
