// The log tells what is wrong with a request that is answered as if nobody knew its address.
//
//   LogMistake(u"A request has no address.");
#ifndef LOCATORS_BASE_REQUEST_LOG_H_
#define LOCATORS_BASE_REQUEST_LOG_H_

#include <functional>
#include <utility>

#include "module/diag/locator_log.h"

namespace Vrel {

// Ten times at most for requests of a thread that follow each other with the same mistake: a table may
// have it in a million rows.
inline void LogMistake(std::u16string_view text) {
  constexpr int kMostLines = 10;
  thread_local size_t last = 0;
  thread_local int count = 0;
  if (!LocatorLogIsOn()) return;
  const size_t hash = std::hash<std::u16string_view>()(text);
  if (std::exchange(last, hash) != hash) count = 0;
  if (count == kMostLines) return;
  ++count;
  LocatorLog(u"%s\n", text);
}

}  // namespace Vrel

#endif  // LOCATORS_BASE_REQUEST_LOG_H_
