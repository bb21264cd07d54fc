// The coding of texts: repetitions are replaced by how far back and how long they are.
//
//   CLZNLCoder().Encode(bytes, stream);
//   CLZNLDecoder().Decode(buffer, stream);
//
//   length     of the bytes, as G5
//   distances  head of a sequence in the first layout (num_len.h), differences from the base 1
//   lengths    the same for the lengths of matches
//   tokens     0 and 8 bits: a byte
//              1, a distance and a length: that many bytes again, from so far back
//              1 and the distance 0: the end
//
// A match is 3 to 255 bytes long and may overlap the bytes it produces.
#ifndef STORAGE_CODERS_LZNL_CODER_H_
#define STORAGE_CODERS_LZNL_CODER_H_

#include <cstdint>
#include <span>

#include "storage/streams/comp_stream.h"

namespace Vrel {

namespace QBIndex {

class CLZNLCoder {
 public:
  static constexpr uint32_t kMinMatch = 3;
  static constexpr uint32_t kMaxMatch = 255;

  // At each place the longest match of all that went before, the nearest of equally long ones.
  void Encode(std::span<const uint8_t> bytes, CCompStream& stream) const;
};

class CLZNLDecoder {
 public:
  // Replaces the buffer by the bytes, two in a unit. Anything that breaks the rules above is a
  // CArchiveException, and memory is taken only for bytes that come.
  void Decode(String& buffer, CCompStream& stream) const;
};

}  // namespace QBIndex

}  // namespace Vrel

#endif  // STORAGE_CODERS_LZNL_CODER_H_
