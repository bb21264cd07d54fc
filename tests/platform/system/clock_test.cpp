#include "platform/system/clock.h"

#include <gtest/gtest.h>

namespace Vrel {

namespace {

TEST(Clock, AFileTimeIsTheLocalTimeAndReadsBack) {
  const std::tm before = LocalTime();
  std::tm read;
  ASSERT_TRUE(FileTimeToLocalTime(LocalFileTime(), &read));
  const std::tm after = LocalTime();
  const auto text = [](std::tm time) {
    char buffer[40];
    strftime(buffer, sizeof buffer, "%Y-%m-%d %H:%M:%S", &time);
    return std::string(buffer);
  };
  EXPECT_LE(text(before), text(read));
  EXPECT_LE(text(read), text(after));

  ASSERT_TRUE(FileTimeToLocalTime(0, &read));
  EXPECT_EQ("1601-01-01 00:00:00", text(read));
  ASSERT_TRUE(FileTimeToLocalTime(133'536'384'125'000'000, &read));
  EXPECT_EQ("2024-02-29 00:00:12", text(read));
  ASSERT_TRUE(FileTimeToLocalTime(2'650'467'743'999'999'999, &read));
  EXPECT_EQ("9999-12-31 23:59:59", text(read));
  EXPECT_FALSE(FileTimeToLocalTime(2'650'467'744'000'000'000, &read));
  EXPECT_FALSE(FileTimeToLocalTime(-1, &read));
}

TEST(Clock, CountersAdvanceTogether) {
  const int64_t counter = QueryPerformanceCounter();
  const uint32_t ticks = GetTickCount();
  while (QueryPerformanceCounter() - counter < 3 * kPerformanceFrequency / 1000) {
  }
  EXPECT_GE(GetTickCount() - ticks, 2u);
  EXPECT_LE(GetTickCount() - ticks, 60'000u);
}

// Log lines multiply a difference of counts by a million, unsigned, before they divide.
TEST(Clock, ElapsedMicrosecondsOfTwentyDaysDoNotOverflow) {
  const uint64_t difference = uint64_t{20} * 24 * 3600 * QueryPerformanceFrequency();
  const uint64_t microseconds = difference * 1'000'000 / QueryPerformanceFrequency();
  EXPECT_EQ(480u, microseconds / 3'600'000'000);
}

TEST(Clock, ATimeOfDayIsFormatted) {
  std::tm time = {};
  time.tm_hour = 9;
  time.tm_min = 41;
  time.tm_sec = 7;
  const String text = FormatTime(time);  // "9:41:07 AM", "09:41:07", "9.41.07"
  EXPECT_LT(text.find(u"9"), text.find(u"41"));
  EXPECT_LT(text.find(u"41"), text.find(u"07"));
  EXPECT_NE(String::npos, text.find(u"07"));
}

}  // namespace

}  // namespace Vrel
