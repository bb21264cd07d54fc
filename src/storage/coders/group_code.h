// The code of counts, sizes and parameters: a number in groups of `width` bits, the lowest first,
// each followed by one bit that is 1 when another group follows. Widths in use are 5, 7 and 15.
#ifndef STORAGE_CODERS_GROUP_CODE_H_
#define STORAGE_CODERS_GROUP_CODE_H_

#include "storage/streams/comp_stream.h"

namespace Vrel {

inline void WriteGroupCode(uint32_t width, uint64_t value, CCompStream& stream) {
  const uint64_t more = uint64_t{1} << width;
  for (; value >= more; value >>= width) stream.Write((value & (more - 1)) | more, width + 1);
  stream.Write(value, width + 1);
}

// From a CCompStream or a CBitWindow. Bits beyond T are read and dropped: no writer has them.
template <class T = uint32_t, class Stream>
[[gnu::always_inline]] inline T ReadGroupCode(uint32_t width, Stream& stream) {
  const uint64_t more = uint64_t{1} << width;
  uint64_t value = 0;
  for (uint32_t shift = 0;; shift += width) {
    uint64_t group = stream.Read(width + 1);
    if (shift < 64) value |= (group & (more - 1)) << shift;
    if (group < more) return static_cast<T>(value);
  }
}

}  // namespace Vrel

#endif  // STORAGE_CODERS_GROUP_CODE_H_
