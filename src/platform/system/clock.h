// Clocks.
#ifndef PLATFORM_SYSTEM_CLOCK_H_
#define PLATFORM_SYSTEM_CLOCK_H_

#include <cstdint>
#include <ctime>

#include "platform/core/text.h"

namespace Vrel {

// Never goes back; one origin for all processes since the machine started.
int64_t QueryPerformanceCounter();
inline constexpr int64_t kPerformanceFrequency = 10'000'000;  // counts a second
uint32_t GetTickCount();  // milliseconds; only differences mean something
std::tm LocalTime();
int64_t LocalFileTime();                 // local time in units of 100 ns since 1601-01-01
String FormatTime(const std::tm& time);  // time of day in the user's language

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_CLOCK_H_
