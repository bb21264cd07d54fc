#include "platform/system/clock.h"

#include <unicode/udat.h>

#include <iterator>

#include "platform/system/late_function.h"

namespace Vrel {

VREL_LATE(VREL_LIBRARY_ICU_I18N, udat_close);
VREL_LATE(VREL_LIBRARY_ICU_I18N, udat_format);
VREL_LATE(VREL_LIBRARY_ICU_I18N, udat_open);

namespace {

constexpr int64_t kFileTimeSecond = 10'000'000;  // units of 100 ns
constexpr int64_t kSecondsFrom1601To1970 = 11'644'473'600;

int64_t Now(clockid_t clock) {
  timespec now;
  clock_gettime(clock, &now);
  return now.tv_sec * kFileTimeSecond + now.tv_nsec / 100;
}

}  // namespace

int64_t QueryPerformanceCounter() { return Now(CLOCK_MONOTONIC); }

uint32_t GetTickCount() {
  return static_cast<uint32_t>(QueryPerformanceCounter() / (kPerformanceFrequency / 1000));
}

std::tm LocalTime() {
  const time_t now =
      Now(CLOCK_REALTIME) / kFileTimeSecond;  // time() lags behind by some milliseconds
  std::tm local = {};
  localtime_r(&now, &local);
  return local;
}

int64_t LocalFileTime() {
  const int64_t now = Now(CLOCK_REALTIME);
  const time_t seconds = now / kFileTimeSecond;
  std::tm local = {};
  localtime_r(&seconds, &local);
  return now + (kSecondsFrom1601To1970 + local.tm_gmtoff) * kFileTimeSecond;
}

String FormatTime(const std::tm& time) {
  UErrorCode status = U_ZERO_ERROR;
  UDateFormat* const format =
      udat_open(UDAT_MEDIUM, UDAT_NONE, UserLocale(), u"GMT", -1, nullptr, 0, &status);
  if (U_FAILURE(status)) return {};
  char16_t text[64];
  const int32_t length =
      udat_format(format, ((time.tm_hour * 60 + time.tm_min) * 60 + time.tm_sec) * 1000.0, text,
                  std::size(text), nullptr, &status);
  udat_close(format);
  return U_FAILURE(status) ? String() : String(text, length);
}

}  // namespace Vrel
