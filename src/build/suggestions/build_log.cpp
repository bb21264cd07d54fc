/*
 * Renders numbers with commas between groups of three digits and uses that to log memory figures;
 * when either memory query fails, no line is written.
 */
#include "build/suggestions/build_log.h"

#include "platform/system/process.h"

namespace Vrel {

String FormatWithThousandsSeparators(uint64_t number) {
  String text = Format(u"%u", number);
  // Goes from the right, so earlier insertions never shift the next place: 1234567 gets a comma at
  // 4, then at 1. A length of 3 or less ends it, so 123456 gets no leading comma.
  for (size_t at = text.size(); at > 3;) text.insert(at -= 3, 1, u',');
  return text;
}

void LogMemoryStatus(const BuildLog& log, std::string_view prefix) {
  constexpr uint64_t kKilobyte = 1024;
  if (!Geocoding::WritesTo(log)) return;
  ProcessMemoryInfo process;
  SystemMemoryInfo system;
  if (!ProcessMemory(&process) || !SystemMemory(&system)) return;
  const auto kilobytes = [](uint64_t bytes) {
    return FormatWithThousandsSeparators(bytes / kKilobyte);
  };
  LogLine(log, Geocoding::kLogNormal, u"%s WorkSet=%s, Peak=%s, PrivateUsage=%s", prefix,
          kilobytes(process.working_set), kilobytes(process.peak),
          kilobytes(process.private_bytes));
  LogLine(log, Geocoding::kLogNormal, u"%s Physical mem avail = %s, virtual avail = %s", prefix,
          kilobytes(system.available_physical),
          FormatWithThousandsSeparators(system.address_space));
}

}  // namespace Vrel
