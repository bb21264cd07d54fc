// The diagnostic log: where messages go that have no caller to return to, such as failed
// allocations, the progress of an index build and the traces of requests.
//
//   LocatorLog("  Extracting %s dictionary... ", name);
//   LocatorLog("done. (%u ms)\n", GetTickCount() - start);
//
// A text goes to the logger that a host has installed. With LOCATION_VERBOSE set to TRUE or 1 when
// the library is loaded, it also goes to the file that LOCATION_ERRLOG names, by default
// location.errlog beside the host program. It never goes to a terminal: it holds names and texts
// from files of others. Line ends have to be in the text.
//
// Any thread may log; nothing ever fails for the caller. While nobody listens, a call costs the
// reading of one flag, beside what its arguments cost: where those are dear, ask LocatorLogIsOn.
#ifndef MODULE_DIAG_LOCATOR_LOG_H_
#define MODULE_DIAG_LOCATOR_LOG_H_

#include <atomic>

#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

struct ILocatorLogger;

namespace locator_log_detail {
extern std::atomic<bool> is_on;
}
inline bool LocatorLogIsOn() { return locator_log_detail::is_on.load(std::memory_order_relaxed); }

// Formats as Format does (platform/core/text.h): the type of a value says whether a text is 8-bit.
void LocatorLogV(std::string_view format, const FormatValue* values, size_t count) noexcept;
void LocatorLogV(std::u16string_view format, const FormatValue* values, size_t count) noexcept;
template <class Unit, class... Values>
void LocatorLog(const Unit* format, const Values&... values) {
  if (!LocatorLogIsOn()) [[likely]]
    return;
  const FormatValue list[] = {FormatValue(values)..., FormatValue(0)};
  LocatorLogV(format, list, sizeof...(Values));
}

// A text as it stands in the file of any log. It holds names, settings and requests of others: a terminal that shows the
// file obeys what stands in them, and a line of their own would look like one of ours. So all its lines but the first
// begin with a tab.
String LinesForLog(String text);

// ---- The logger that a host installs for the whole process -------------------------------------

// E_FAIL and null when none is installed.
HRESULT GetLocatorLogger(ILocatorLogger** out);
// The first one stays until it was removed as often as any was added. E_POINTER for null.
HRESULT PushLocatorLogger(ILocatorLogger* logger);
HRESULT PopLocatorLogger();

}  // namespace Vrel

#endif  // MODULE_DIAG_LOCATOR_LOG_H_
