// Words behind a buffer of a few, as a file has them: every refill and every write-back happens
// often.
#ifndef TESTS_STORAGE_STREAMS_PAGED_WORDS_H_
#define TESTS_STORAGE_STREAMS_PAGED_WORDS_H_

#include <algorithm>
#include <vector>

#include "storage/streams/comp_stream.h"

namespace Vrel {

class PagedWords final : public CZWordStream {
 public:
  explicit PagedWords(uint32_t capacity) : CZWordStream(kWriting, capacity) {}
  PagedWords(uint32_t capacity, std::vector<uint32_t> words)
      : CZWordStream(kReading, capacity), storage(std::move(words)) {
    count_ = 0;
  }

  void Close() {
    if (position_ > 0) WriteBuffer();
  }

  std::vector<uint32_t> storage;
  bool full = false;  // the next write-back fails
  int refills = 0;

 private:
  void Refill() override {
    ++refills;
    if (place_ == storage.size()) throw CArchiveException();
    count_ = static_cast<uint32_t>(std::min<size_t>(capacity_, storage.size() - place_));
    std::copy_n(storage.begin() + static_cast<ptrdiff_t>(place_), count_, buffer_.get());
    place_ += count_;
    position_ = 0;
  }
  void WriteBuffer() override {
    if (full) throw CException();
    storage.resize(std::max(storage.size(), place_ + position_));
    std::copy_n(buffer_.get(), position_, storage.begin() + static_cast<ptrdiff_t>(place_));
    place_ += position_;
    position_ = 0;
  }

  size_t place_ = 0;  // in storage, of the buffer's first word (writing) or of the next refill
};

}  // namespace Vrel

#endif  // TESTS_STORAGE_STREAMS_PAGED_WORDS_H_
