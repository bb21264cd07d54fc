// What the functions that keep locator records in an enterprise workspace need of it.
#ifndef PLATFORM_DATA_CLIENT_CONNECTION_H_
#define PLATFORM_DATA_CLIENT_CONNECTION_H_

#include <cstdint>

#include "platform/core/text.h"

namespace Vrel {

class Store;

// The last failure; all zero and empty after a success.
struct QO_ExtError {
  int32_t error = 0;
  String first;   // what was tried
  String second;  // why it failed
};

// Belongs to the workspace, which hands it out through IClientConnection. Hold the store's lock while you use it: the
// workspace does the same.
struct QO_Connection {
  Store* store = nullptr;  // null: not connected
  String user;
  QO_ExtError last_error;
};

}  // namespace Vrel

#endif  // PLATFORM_DATA_CLIENT_CONNECTION_H_
