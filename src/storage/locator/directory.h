// The directory of a storage: its files and, in a storage file, the segments that hold their bytes.
//
//   Directory directory;
//   directory.Load(image, true);                   // StatusError E_FAIL for a damaged one
//   …
//   image = directory.Save(true);
//
// Little-endian, without gaps. What is marked stands there only in a storage file.
//
//   u32 0xFFFFFFFF          i32 segment size     i32 items      i32 segments (file)
//   for each item:          i64 length           i32 first and i32 last segment, -1 for none
//                           name and a zero, 256 bytes at most
//                           u32 0
//   i32 first segment that no item needs (file), -1 for none
//   for each segment (file): i32 next of its item, below 0 at the end
//                            i64 offset in the file    u32 length
//
// Behind it a storage file has check sums; other readers ignore them, other writers leave zeros:
//
//   u32 "SUMS"              for each segment: u64 check sum of its bytes (check_sum.h), 0 for unknown
//   u64 check sum of all before it
#ifndef STORAGE_LOCATOR_DIRECTORY_H_
#define STORAGE_LOCATOR_DIRECTORY_H_

#include <cstdint>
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
    int64_t offset;
    uint32_t length;
    uint64_t sum;  // 0: unknown, or found right
  };
  struct Item {
    std::string name;
    int64_t length = 0;
    std::vector<Segment> segments;  // in the order of the bytes
    bool is_whole = true;           // false while it is written, and when that failed
  };

  // Afterwards no segment belongs to two items, and all of an item are full; the last may be
  // shorter. They hold the item's length, so whoever reads may trust it.
  void Load(std::string_view image, bool segmented);
  std::string Save(bool segmented) const;

  int32_t segment_size = 0;
  std::vector<Item> items;
};

}  // namespace LE

}  // namespace Vrel

#endif  // STORAGE_LOCATOR_DIRECTORY_H_
