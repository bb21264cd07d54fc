/*
 * Checks the clock functions against each other, since no fixed time can be expected of them.
 * Readings are bracketed by others taken before and after, or compared with a second counter, with
 * bounds wide enough for a slow machine.
 */
#include "platform/system/clock.h"

#include <gtest/gtest.h>

#include "platform/core/values.h"

namespace Vrel {

namespace {

TEST(Clock, AFileTimeIsTheLocalTime) {
  const auto text = [](std::tm time) {
    char buffer[40];
    strftime(buffer, sizeof buffer, "%Y-%m-%dT%H:%M:%S", &time);
    return ToWide(buffer);
  };
  const String before = text(LocalTime());
  double date;
  ASSERT_TRUE(DateFromFileTime(LocalFileTime(), &date));
  const String read = ToText(Variant::Date(date));
  // Year, month, day and time stand in this order with leading zeros, so comparing the texts
  // compares the times.
  EXPECT_LE(before, read);
  EXPECT_LE(read, text(LocalTime()));
}

TEST(Clock, CountersAdvanceTogether) {
  const int64_t counter = QueryPerformanceCounter();
  const uint32_t ticks = GetTickCount();
  while (QueryPerformanceCounter() - counter < 3 * kPerformanceFrequency / 1000) {
  }
  // Three milliseconds have passed by the other counter; one is left for the coarser steps of the
  // ticks.
  EXPECT_GE(GetTickCount() - ticks, 2u);
  EXPECT_LE(GetTickCount() - ticks, 60'000u);
}

// Log lines multiply a difference of counts by a million, unsigned, before they divide.
TEST(Clock, ElapsedMicrosecondsOfTwentyDaysDoNotOverflow) {
  // Twenty days are 1,728,000 seconds. Times a million, that leaves room in 64 bits for a
  // frequency of about 10.6 million; a higher one would overflow. 480 is the number of hours.
  const uint64_t difference = uint64_t{20} * 24 * 3600 * kPerformanceFrequency;
  const uint64_t microseconds = difference * 1'000'000 / kPerformanceFrequency;
  EXPECT_EQ(480u, microseconds / 3'600'000'000);
}

TEST(Clock, ATimeOfDayIsFormatted) {
  std::tm time = {};
  time.tm_hour = 9;
  time.tm_min = 41;
  time.tm_sec = 7;
  const String text = FormatTime(time);  // "9:41:07 AM", "09:41:07", "9.41.07"
  // The format depends on the locale, so just the order of the parts is checked.
  EXPECT_LT(text.find(u"9"), text.find(u"41"));
  EXPECT_LT(text.find(u"41"), text.find(u"07"));
  // Without this a missing 07 would pass: its position would be npos, which is larger than any
  // other.
  EXPECT_NE(String::npos, text.find(u"07"));
}

}  // namespace

}  // namespace Vrel
