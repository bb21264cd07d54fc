#include "storage/index-files/component_pages.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace Vrel {

namespace {

constexpr uint32_t kPage = 16384, kMostPages = 64;

// Copies a few numbers at once, since most are read one by one.
class PageStream final : public EngineObject<IStreamAdapter> {
 public:
  PageStream(CHndl<ComponentPages> pages, uint64_t position)
      : pages_(std::move(pages)), position_(position) {}

  uint64_t Tell() override { return position_; }
  void Seek(uint64_t position) override { position_ = position; }
  void ReadBytes(uint32_t bytes, void* buffer) override {
    if (bytes > sizeof(copied_)) {
      pages_->Copy(position_, bytes, buffer);
    } else {
      if (position_ < begin_ || position_ > end_ || bytes > end_ - position_) {
        CopyFrom(position_, bytes);
      }
      std::memcpy(buffer, copied_ + (position_ - begin_), bytes);
    }
    position_ += bytes;
  }
  const uint8_t* GetMappedBase() override { return nullptr; }
  uint64_t GetSize() override { return pages_->GetSize(); }

 private:
  void CopyFrom(uint64_t begin, uint32_t least) {
    const uint64_t left = pages_->GetSize() - std::min(begin, pages_->GetSize());
    const auto count = static_cast<uint32_t>(std::min<uint64_t>(sizeof(copied_), left));
    begin_ = end_ = begin;
    pages_->Copy(begin, std::max(count, least), copied_);  // throws where there are fewer
    end_ += count;
  }

  const CHndl<ComponentPages> pages_;
  uint64_t position_;
  uint64_t begin_ = 0, end_ = 0;  // of what is copied
  uint8_t copied_[64];
};

}  // namespace

ComponentPages::ComponentPages(CHndl<IStreamAdapter> stream)
    : stream_(std::move(stream)), size_(stream_->GetSize()) {
  if (!stream_->IsMapped()) {
    StartCache(static_cast<uint32_t>((size_ + kPage - 1) / kPage), 0, kMostPages, kPage);
  }
}

CHndl<IStreamAdapter> ComponentPages::OpenAt(uint64_t offset) {
  return MakeEngineObject<PageStream>(CHndl<ComponentPages>(this), offset);
}

void ComponentPages::Copy(uint64_t offset, uint32_t bytes, void* out) {
  if (offset > size_ || bytes > size_ - offset) throw CArchiveException();
  if (const uint8_t* base = stream_->GetMappedBase()) {
    if (bytes > 0) std::memcpy(out, base + offset, bytes);
    return;
  }
  for (auto* to = static_cast<uint8_t*>(out); bytes > 0;) {
    const auto page = static_cast<uint32_t>(offset / kPage);
    const uint32_t within = offset % kPage, here = std::min(bytes, kPage - within);
    const auto copy = [&](ComponentPage::View view) { std::memcpy(to, view.bytes + within, here); };
    if (!UseCached(page, copy)) {
      UseLoaded(
          page, [&](ComponentPage& loaded) { Load(page, &loaded); }, copy);
    }
    offset += here;
    to += here;
    bytes -= here;
  }
}

void ComponentPages::Load(uint32_t number, ComponentPage* page) const {
  const uint64_t begin = uint64_t{number} * kPage;
  const auto count = static_cast<uint32_t>(std::min<uint64_t>(kPage, size_ - begin) + 3) / 4;
  page->words.resize(count);
  const CHndl<CCompFileStream> bits = GetBitStream(stream_);
  for (uint32_t done = 0; done < count;) {
    done += bits->CopyWords(begin + done * 4, &page->words[done], count - done);
  }
}

}  // namespace Vrel
