// Reads many short values of a bit stream from 64 bits held in registers.
//
//   CBitWindow window(stream);
//   for (…) {
//     window.Fill();
//     if (window.Count() < size) window.Need(size);    // the buffered words end here
//     … window.Bits() …
//     window.Consume(size);
//   }
//   window.Finish();          // the stream goes on behind the last bit consumed
//
// Meanwhile the stream itself must not be read. Finish is left out only when an exception ends the
// reading; the stream must then be positioned anew.
#ifndef STORAGE_STREAMS_BIT_WINDOW_H_
#define STORAGE_STREAMS_BIT_WINDOW_H_

#include <cstring>

#include "storage/streams/comp_stream.h"

namespace Vrel {

class CBitWindow {
 public:
  explicit CBitWindow(CCompStream& stream)
      : bits_(uint64_t{stream.word_} >> stream.bit_count_),
        count_(32 - stream.bit_count_),
        next_(Begin(stream.Words()) + uint64_t{stream.words_->position_} * 4),
        end_(Begin(*stream.words_) + uint64_t{stream.words_->count_} * 4),
        stream_(&stream) {}

  // Takes in what is buffered, 56 bits or more unless the buffered words end before. Never loads
  // from storage.
  void Fill() {
    if (end_ - next_ >= 8) [[likely]] {
      // Bits above count_ may be set already; they are the same ones.
      uint64_t more;
      std::memcpy(&more, next_, 8);
      bits_ |= more << count_;
      next_ += (63 - count_) >> 3;
      count_ |= 56;
    } else {
      for (; count_ < 56 && next_ < end_; count_ += 8) bits_ |= uint64_t{*next_++} << count_;
    }
  }
  // Makes sure of `count` bits, up to 56, all of which are then consumed: words are loaded from
  // storage only for bits that are read. Throws at the end of the data.
  void Need(uint32_t count) {
    if (count_ >= count) return;
    Fill();
    if (count_ < count) [[unlikely]]
      *this = Load(*this, count);
  }
  uint64_t Bits() const { return bits_; }    // the next one lowest
  uint32_t Count() const { return count_; }  // of them are known
  void Consume(uint32_t count) {
    bits_ >>= count;
    count_ -= count;
  }
  uint64_t Read(uint32_t count) {  // up to 56
    Need(count);
    uint64_t value = bits_ & ((uint64_t{1} << count) - 1);
    Consume(count);
    return value;
  }

  void Finish() const {
    CZWordStream& words = *stream_->words_;
    uint64_t used = static_cast<uint64_t>(next_ - Begin(words)) * 8 - count_;
    uint32_t position = static_cast<uint32_t>(used / 32);
    uint32_t bit_count = used % 32;
    stream_->word_ = bit_count ? words.buffer_[position++] : 0;
    stream_->bit_count_ = bit_count ? bit_count : 32;
    words.position_ = position;
  }

 private:
  static const uint8_t* Begin(const CZWordStream& words) {
    return reinterpret_cast<const uint8_t*>(words.buffer_.get());
  }
  // By value, so that the caller's window stays in registers.
  static CBitWindow Load(CBitWindow window, uint32_t count);

  uint64_t bits_;
  uint32_t count_;  // 63 at most
  const uint8_t* next_;
  const uint8_t* end_;
  CCompStream* stream_;
};

}  // namespace Vrel

#endif  // STORAGE_STREAMS_BIT_WINDOW_H_
