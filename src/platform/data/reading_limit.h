// Bounds what this thread takes from GeoPackages that somebody else has chosen: a view may have no
// end, any texts and slow functions. All of it may compute for a minute.
//
//   const ReadingLimit limit({.steps = 25'000'000, .sorted_bytes = 1 << 30, .longest = 1 << 20});
//   hr = table->OpenCursor(nullptr, VARIANT_TRUE, cursor.Out());    // fails beyond them
#ifndef PLATFORM_DATA_READING_LIMIT_H_
#define PLATFORM_DATA_READING_LIMIT_H_

#include <cstdint>

namespace Vrel {

class [[nodiscard]] ReadingLimit {
 public:
  struct Bounds {
    uint64_t steps;         // of SQLite, which reads a row of ten columns with 25
    uint64_t sorted_bytes;  // in files for temporary data
    int longest;            // bytes of a text, a shape or a row
  };
  explicit ReadingLimit(const Bounds& bounds);  // takes the place of an outer one
  ~ReadingLimit();
  ReadingLimit(const ReadingLimit&) = delete;
  ReadingLimit& operator=(const ReadingLimit&) = delete;

  // For those who read. Outside all limits they take what they need.
  static bool TakeSteps(uint64_t count) { return Take(&Bounds::steps, count); }
  static bool TakeSortedBytes(uint64_t count) { return Take(&Bounds::sorted_bytes, count); }
  static int Longest();  // below 0: as long as SQLite allows
  // A view calls functions that take long for long texts: from now on none is longer than 32 KB.
  static void Shorten();

 private:
  static bool Take(uint64_t Bounds::*what, uint64_t count);  // false when less is left

  Bounds left_;
  const double end_;  // of the time that the thread has computed, in seconds
  ReadingLimit* const outer_;
};

}  // namespace Vrel

#endif  // PLATFORM_DATA_READING_LIMIT_H_
