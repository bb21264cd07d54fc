/*
 * Puts one window of memory between a file and small reads and writes, and stores texts through
 * it. The window covers the bytes from start_ to end_; an access it cannot serve loads it anew at
 * position_, after writing back what is dirty. Accesses larger than kWindow go straight to the
 * file. A text is a 32-bit count and its units, so "ab" takes 8 bytes.
 */
#include "storage/streams/cached_file.h"

#include <algorithm>
#include <cstring>

#include "platform/core/installation.h"
#include "platform/core/path.h"

namespace Vrel {

namespace QBIndex {

uint32_t CCachedFile::Read(void* buffer, uint32_t count) {
  if (count == 0) return 0;
  uint32_t done;
  if (count > kWindow) {
    // The direct read bypasses the window, so its changes have to be in the file first.
    WriteBack();
    file_.Seek(position_);
    done = file_.Read(buffer, count);
  } else {
    if (position_ < start_ || position_ + count > end_) LoadWindow();
    done = static_cast<uint32_t>(std::min<uint64_t>(count, end_ - position_));
    std::memcpy(buffer, window_.get() + (position_ - start_), done);
  }
  position_ += done;
  return done;
}

void CCachedFile::Write(const void* bytes, uint32_t count) {
  if (count == 0) return;
  if (count > kWindow) {
    // If kept, the window could hold stale bytes, and a later write-back would put them over the
    // new ones.
    DropWindow();
    file_.Seek(position_);
    file_.Write(bytes, count);
  } else {
    // The limit here is kWindow, not end_: appending within the window needs nothing from the
    // file.
    if (position_ < start_ || position_ + count > start_ + kWindow) LoadWindow();
    // The file ends with the window when that is not full: what lies between is zero.
    if (position_ > end_) std::memset(window_.get() + (end_ - start_), 0, position_ - end_);
    std::memcpy(window_.get() + (position_ - start_), bytes, count);
    end_ = std::max(end_, position_ + count);
    dirty_ = true;
  }
  position_ += count;
}

// Bytes appended in a dirty window are not in the file yet; without changes end_ may be kNowhere
// and must not count.
uint64_t CCachedFile::GetLength() const { return std::max(file_.GetLength(), dirty_ ? end_ : 0); }

void CCachedFile::WriteBack() {
  if (!dirty_) return;
  file_.Seek(start_);
  file_.Write(window_.get(), static_cast<uint32_t>(end_ - start_));
  dirty_ = false;
}

void CCachedFile::LoadWindow() {
  DropWindow();
  if (!window_) window_ = std::make_unique_for_overwrite<uint8_t[]>(kWindow);
  file_.Seek(position_);
  const uint32_t count = file_.Read(window_.get(), kWindow);
  start_ = position_;
  end_ = start_ + count;
}

void CCachedFile::DropWindow() {
  WriteBack();
  start_ = end_ = kNowhere;
}

CHndl<CCachedFile> OpenCachedFile(std::u16string_view path) {
  CFile file;
  const String unique = JoinPath(VrelOSDir::GetTempPathW(), u"bzm" + ScratchHold::NewPath(u""));
  if (!file.CreateScratch(path.empty() ? unique : String(path))) {
    throw CFileException(LastError(), path);
  }
  return MakeEngineObject<CCachedFile>(std::move(file));
}

void WriteText(std::u16string_view text, CCachedFile& file) {
  const uint32_t count = static_cast<uint32_t>(text.size());
  file.Write(&count, sizeof(count));
  file.Write(text.data(), count * 2);
}

void ReadText(String* text, CCachedFile& file) {
  uint32_t count;
  const auto read = [&](void* buffer, uint32_t bytes) {
    if (file.Read(buffer, bytes) != bytes) throw CArchiveException();
  };
  read(&count, sizeof(count));
  // A wrong count takes no memory that the file could not fill. To ask for each text takes the system's time.
  constexpr uint32_t kLong = 1 << 16;
  // With 150000 bytes left, a count of 100000 is refused, as only 75000 units can follow. Counts
  // up to kLong skip this and fail at the read below.
  if (count > kLong && count > (file.GetLength() - file.GetPosition()) / 2) {
    throw CArchiveException();
  }
  text->resize(count);
  read(text->data(), count * 2);
}

}  // namespace QBIndex

}  // namespace Vrel
