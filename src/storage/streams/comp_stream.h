// The bit stream in which every component of an index is written and read.
//
//   CCompStream out(CZStream::kWriting, &words);
//   out.Write(5, 3);                      // three bits
//   out.WriteUInt32(count);
//   out.Close();                          // stores the last word; reports what failed
//
//   CCompStream in(CZStream::kReading, &words);
//   uint64_t three = in.Read(3);
//   uint32_t count = in.ReadUInt32();
//
// Bit i of a stream is bit i % 8 of byte i / 8. A value occupies the next free bits, its lowest
// first; nothing aligns it. Storage holds whole little-endian 32-bit words, the last one padded
// with zeros.
//
// The stream holds one word; a CZWordStream moves the words to and from storage. A reader loads a
// word only when it needs a bit of it, so reading to the exact end never asks for more. One thread
// at a time.
#ifndef STORAGE_STREAMS_COMP_STREAM_H_
#define STORAGE_STREAMS_COMP_STREAM_H_

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <memory>

#include "platform/core/text.h"
#include "platform/system/errors.h"

namespace Vrel {

// Buffers of words go to storage as they lie in memory.
static_assert(std::endian::native == std::endian::little);

// Every stream either writes or reads.
class CZStream {
 public:
  enum Mode : uint32_t { kWriting = 0, kReading = 1 };

  explicit CZStream(Mode mode) : mode_(mode) {}
  CZStream(const CZStream&) = delete;
  CZStream& operator=(const CZStream&) = delete;

 protected:
  const Mode mode_;
};

// The buffer of words between a bit stream and its storage. This base keeps the buffer; derived
// classes move it. Positions and counts are words.
class CZWordStream : public CZStream {
 public:
  CZWordStream(Mode mode, uint32_t capacity);
  virtual ~CZWordStream() = default;

  void Put(uint32_t word) {
    if (position_ >= capacity_) throw CArchiveException();
    buffer_[position_++] = word;
    if (position_ == capacity_) WriteBuffer();
  }
  uint32_t Take() {
    if (position_ >= count_) RefillEmpty();
    return buffer_[position_++];
  }
  // Copies as many of `count` words as are buffered, at least one; returns their number.
  uint32_t Take(void* words, uint64_t count) {
    if (position_ >= count_) RefillEmpty();
    const uint32_t taken = static_cast<uint32_t>(std::min<uint64_t>(count, count_ - position_));
    std::memcpy(words, buffer_.get() + position_, uint64_t{taken} * 4);
    position_ += taken;
    return taken;
  }

 protected:
  // Reading, with all words taken: loads the next ones, sets count_ and starts at position 0.
  // Throws at the end of the data.
  virtual void Refill() = 0;
  // Writing: moves the first position_ words to storage and makes room.
  virtual void WriteBuffer() = 0;

  std::unique_ptr<uint32_t[]> buffer_;
  uint32_t capacity_;
  uint32_t count_;         // valid words in reading, capacity_ in writing
  uint32_t position_ = 0;  // words taken or stored

 private:
  friend class CBitWindow;
  void RefillEmpty();
};

class CCompStream : public CZStream {
 public:
  // `words` has the same mode and outlives the stream's use of it.
  explicit CCompStream(Mode mode, CZWordStream* words = nullptr) : CZStream(mode) { Start(words); }

  bool IsOpen() const { return words_ != nullptr; }
  void Close();  // a writer that is not closed loses its last word

  // ---- Writing ----

  // The low `bits` bits of a value that has no others; up to 64.
  void Write(uint64_t value, uint32_t bits) {
    if (bits > 32) {
      WriteSome(static_cast<uint32_t>(value), 32);
      value >>= 32;
      bits -= 32;
    }
    WriteSome(value, bits);
  }
  void WriteBit(uint32_t bit) { Write(bit != 0, 1); }
  void WriteUInt32(uint32_t value) { Write(value, 32); }
  // Eight bits of each byte, the lowest first.
  void WriteBits(const void* source, uint64_t bits);
  // Stores the current word as it is, even an empty one, and starts the next.
  void FlushWord();

  // ---- Reading ----

  // Up to 64 bits.
  uint64_t Read(uint32_t bits) {
    if (bits <= 32) return ReadSome(bits);
    uint64_t low = ReadSome(32);
    return low | ReadSome(bits - 32) << 32;
  }
  uint32_t ReadBit() { return static_cast<uint32_t>(ReadSome(1)); }
  uint16_t ReadUInt16() { return static_cast<uint16_t>(ReadSome(16)); }
  uint32_t ReadUInt32() { return static_cast<uint32_t>(ReadSome(32)); }
  // Unused high bits of the last byte become 0.
  void ReadBits(void* destination, uint64_t bits);
  void SkipBits(uint64_t bits);
  // Of the current word, 1 to 32 (writing: bits already placed, 0 to 31).
  uint32_t GetBitCount() const { return bit_count_; }

 protected:
  // The state after opening, seeking and aligning: at the first bit of the next word.
  void Start(CZWordStream* words) {
    words_ = words;
    word_ = 0;
    bit_count_ = mode_ == kReading ? 32 : 0;
  }
  bool HasPendingBits() const { return mode_ == kWriting && bit_count_ > 0; }

  CZWordStream* words_;  // not owned; null when closed

 private:
  friend class CBitWindow;

  void NextWord() {
    word_ = Words().Take();
    bit_count_ = 0;
  }
  CZWordStream& Words() const {
    if (!words_) throw CNotSupportedException();
    return *words_;
  }

  void WriteSome(uint64_t value, uint32_t bits) {  // up to 32
    uint64_t filled = word_ | value << bit_count_;
    if (bit_count_ + bits >= 32) {
      Words().Put(static_cast<uint32_t>(filled));
      filled >>= 32;
      bit_count_ -= 32;
    }
    word_ = static_cast<uint32_t>(filled);
    bit_count_ += bits;
  }

  uint64_t ReadSome(uint32_t bits) {  // up to 32
    uint64_t value = uint64_t{word_} >> bit_count_;
    uint32_t left = 32 - bit_count_;
    if (bits > left) {
      NextWord();
      value |= uint64_t{word_} << left;
      bits -= left;
      bit_count_ = bits;
      return value & ((uint64_t{1} << (left + bits)) - 1);
    }
    bit_count_ += bits;
    return value & ((uint64_t{1} << bits) - 1);
  }

  uint32_t word_;
  uint32_t bit_count_;  // placed in word_, or consumed of it; a reader never rests at 0
};

// Appends `bits` bits to a vector or text. A damaged count takes no memory: it is only believed as
// far as bits follow it.
template <class Container>
void AppendBits(CCompStream& stream, uint64_t bits, Container& out) {
  constexpr uint64_t kAtOnce = 8 * 0x10000, kUnit = 8 * sizeof(typename Container::value_type);
  while (bits > 0) {
    uint64_t take = std::min(bits, kAtOnce);
    size_t start = out.size();
    out.resize(start + (take + kUnit - 1) / kUnit);
    stream.ReadBits(out.data() + start, take);
    bits -= take;
  }
}

// A 32-bit count of units, then the units.
void WriteStreamString(CCompStream& stream, std::u16string_view text);

}  // namespace Vrel

#endif  // STORAGE_STREAMS_COMP_STREAM_H_
