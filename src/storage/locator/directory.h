// The directory of a storage: its items and, in a storage file, the segments that hold their bytes.
//
//   Directory directory(true);
//   directory.Load(image);                         // StatusError E_FAIL for a damaged one
//   …
//   image = directory.Save();
//
// Little-endian, without gaps. What is marked stands there only in a storage file.
//
//   u32 reserved            i32 segment size     i32 items      i32 segments (file)
//   for each item:          i64 length           i32 first and i32 last segment, -1 for none
//                           name and a zero, 256 bytes at most
//                           u32 0
//   i32 first free segment (file), -1 for none
//   for each segment (file): i32 next of its item or of the free ones, below 0 at the end
//                            i64 offset in the file    u32 length
//
// Behind it a storage file has check sums; other readers ignore them, other writers leave zeros:
//
//   u32 "SUMS"              for each segment: u64 check sum of its bytes (check_sum.h), 0 for unknown
//   u64 check sum of all before it
#ifndef STORAGE_LOCATOR_DIRECTORY_H_
#define STORAGE_LOCATOR_DIRECTORY_H_

#include <cstdint>
#include <deque>
#include <string>
#include <string_view>
#include <vector>

namespace Vrel {

namespace LE {

struct Directory {
  static constexpr size_t kLongestName = 255;  // in bytes
  // For storages that are written: whoever writes an item takes memory for a segment.
  static bool IsSegmentSize(int32_t bytes) { return bytes >= 1 && bytes <= 1'048'576; }

  struct Segment {
    int32_t next;
    int64_t offset;
    uint32_t length;
    uint64_t sum = 0;
  };
  struct Item {
    // False when bytes that a file has accepted could not be written: its release cannot tell.
    bool IsWhole() const { return unwritten < 0; }

    std::string_view name;  // with a zero behind
    int64_t length = 0;
    std::vector<int32_t> segments;  // in the order of the bytes
    // Not stored:
    int64_t unwritten = -1;   // where a segment begins that could not be written, -1 for none
    int32_t openings = 0;     // files open on it
    bool has_writer = false;  // one of them writes; forgotten when a reader beside it closes
  };

  explicit Directory(bool segmented) : segmented(segmented) {}
  // Afterwards no segment belongs to two items, and all of an item are full; the last may be
  // shorter. They hold the item's length, so whoever reads may trust it.
  void Load(std::string_view image);
  std::string Save() const;

  const bool segmented;
  uint32_t reserved = 0xFFFFFFFF;
  int32_t segment_size = 0;
  std::vector<Item> items;
  std::vector<Segment> segments;
  int32_t first_free = -1;
  std::deque<std::string> names;  // of the items

 private:
  void LoadSums(std::string_view image, size_t place);
  void SaveSums(std::string* image) const;
};

}  // namespace LE

}  // namespace Vrel

#endif  // STORAGE_LOCATOR_DIRECTORY_H_
