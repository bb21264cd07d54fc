/*
 * Moves runs of bits between memory and a CZWordStream by way of the one word the stream holds.
 * WriteBits and ReadBits both go in 32-bit pieces and finish byte by byte, so what one stores the
 * other returns at any bit offset.
 */
#include "storage/streams/comp_stream.h"

#include <cstring>

namespace Vrel {

CZWordStream::CZWordStream(Mode mode, uint32_t capacity)
    : CZStream(mode), capacity_(capacity), count_(capacity) {
  if (capacity == 0) throw std::bad_alloc();
  buffer_ = std::make_unique_for_overwrite<uint32_t[]>(capacity);
}

void CZWordStream::RefillEmpty() {
  if (position_ > count_) throw CArchiveException();
  Refill();
  if (position_ >= count_) throw CArchiveException();
}

// The last word only reaches the word stream's buffer here; moving that buffer to storage is left
// to the word stream.
void CCompStream::Close() {
  if (HasPendingBits()) FlushWord();
  words_ = nullptr;
}

void CCompStream::FlushWord() {
  Words().Put(word_);
  word_ = 0;
  bit_count_ = 0;
}

void CCompStream::WriteBits(const void* source, uint64_t bits) {
  const uint8_t* bytes = static_cast<const uint8_t*>(source);
  for (; bits >= 32; bits -= 32, bytes += 4) {
    uint32_t word;
    std::memcpy(&word, bytes, 4);
    WriteUInt32(word);
  }
  for (; bits > 0; ++bytes) {
    uint32_t take = static_cast<uint32_t>(std::min<uint64_t>(bits, 8));
    // Higher bits would mix with those that follow, so of a last byte with 3 bits left only
    // `*bytes & 7` is written.
    Write(*bytes & (0xFF >> (8 - take)), take);
    bits -= take;
  }
}

void CCompStream::ReadBits(void* destination, uint64_t bits) {
  uint8_t* bytes = static_cast<uint8_t*>(destination);
  // At 32 the held word is used up, so the copy can bypass it. Take stops where its buffer ends,
  // hence the loop.
  if (bit_count_ == 32) {  // whole words are copied at once
    while (bits >= 32) {
      const uint64_t words = Words().Take(bytes, bits / 32);
      bits -= words * 32;
      bytes += words * 4;
    }
  }
  for (; bits >= 32; bits -= 32, bytes += 4) {
    uint32_t word = ReadUInt32();
    std::memcpy(bytes, &word, 4);
  }
  for (; bits > 0; ++bytes) {
    uint32_t take = static_cast<uint32_t>(std::min<uint64_t>(bits, 8));
    *bytes = static_cast<uint8_t>(ReadSome(take));
    bits -= take;
  }
}

void CCompStream::SkipBits(uint64_t bits) {
  // ReadSome takes at most 32 bits: 70 are skipped as 32, 32 and 6.
  for (; bits > 32; bits -= 32) ReadSome(32);
  ReadSome(static_cast<uint32_t>(bits));
}

void WriteStreamString(CCompStream& stream, std::u16string_view text) {
  if (text.size() > UINT32_MAX) throw CNotSupportedException();
  stream.WriteUInt32(static_cast<uint32_t>(text.size()));
  stream.WriteBits(text.data(), text.size() * 16);
}

}  // namespace Vrel
