// Words in memory: what a bit stream writes and reads without a file.
//
//   CZWordMemStream words;
//   CCompStream out(CZStream::kWriting, &words);
//   …
//   out.Close();
//   … words.GetWords() …
#ifndef STORAGE_STREAMS_WORD_MEM_STREAM_H_
#define STORAGE_STREAMS_WORD_MEM_STREAM_H_

#include <algorithm>
#include <span>

#include "storage/streams/comp_stream.h"

namespace Vrel {

class CZWordMemStream final : public CZWordStream {
 public:
  // A writer; the room grows when it is full.
  explicit CZWordMemStream(uint32_t capacity = 256) : CZWordStream(kWriting, capacity) {}
  // A reader of `count` words that fill(uint32_t* out) puts there.
  template <class Fill>
  CZWordMemStream(uint32_t count, Fill&& fill) : CZWordStream(kReading, count + 1) {
    fill(buffer_.get());
    count_ = count;
  }

  void Reset() { position_ = 0; }  // to the first word
  // Written so far, or all there are to read.
  std::span<const uint32_t> GetWords() const {
    return {buffer_.get(), mode_ == kWriting ? position_ : count_};
  }

 private:
  void Refill() override { throw CArchiveException(); }  // all words are in the buffer
  void WriteBuffer() override {
    uint32_t capacity = capacity_ * 2;
    if (capacity < capacity_) throw std::bad_alloc();
    auto larger = std::make_unique_for_overwrite<uint32_t[]>(capacity);
    std::copy_n(buffer_.get(), position_, larger.get());
    buffer_ = std::move(larger);
    capacity_ = capacity;
  }
};

}  // namespace Vrel

#endif  // STORAGE_STREAMS_WORD_MEM_STREAM_H_
