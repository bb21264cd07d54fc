// An index in one mapped container: its components are read where they lie.
//
//   CHndl<CMMFStream> stream;
//   if (!OpenIndexFileStream(factory, u"3.urel", &stream)) return false;
//   const uint8_t* ids = stream->GetView(12, uint64_t{count} * 4);
#ifndef STORAGE_INDEX_FILES_MM_FILE_H_
#define STORAGE_INDEX_FILES_MM_FILE_H_

#include <cstring>
#include <type_traits>

#include "interfaces/storage/streams/stream_adapter.h"
#include "platform/system/files.h"
#include "platform/system/pages.h"

namespace Vrel {

// The whole container in memory, read-only, for as long as a stream needs it: mapped, or a copy of
// another user's.
class CMMFile final : public EngineObject<> {
 public:
  explicit CMMFile(const String& path);                      // throws CFileException
  const uint8_t* GetData() const { return mapping_.get(); }  // null for an empty file
  uint64_t GetSize() const { return size_; }

 private:
  CFile file_;  // its lock keeps writers from cutting the file underneath
  PageMemory mapping_;
  uint64_t size_ = 0;
};

// One component. No read leaves it, whatever the offset.
class CMMFStream final : public EngineObject<IStreamAdapter> {
 public:
  // The container's bytes from `begin` up to `end`; throws CArchiveException where it has none.
  CMMFStream(CHndl<CMMFile> file, uint64_t begin, uint64_t end);

  // ---- At any offset, from any thread ----

  // The address of `count` bytes, valid as long as the stream. Throws CNotSupportedException when the
  // component has fewer, as the others do.
  const uint8_t* GetView(uint64_t offset, uint64_t count) const {
    if (offset > size_ || count > size_ - offset) throw CNotSupportedException();
    return data_ + offset;
  }
  // `bits` bits, the first one `first_bit` (0 to 7) above the lowest of the byte at `offset`. Eight
  // to a byte, the last one filled up with zeros.
  void ReadBitsAt(uint64_t offset, uint32_t first_bit, uint64_t bits, void* buffer) const;
  // Up to 64 of them as a number.
  uint64_t ReadNumberAt(uint64_t offset, uint32_t first_bit, uint32_t bits) const;

  // ---- One after the other ----

  uint64_t Tell() override { return position_; }
  void Seek(uint64_t position) override { position_ = position; }
  void ReadBytes(uint32_t bytes, void* buffer) override;
  const uint8_t* GetMappedBase() override { return data_; }
  uint64_t GetSize() override { return size_; }

 private:
  CHndl<CMMFile> file_;
  const uint8_t* data_;
  uint64_t size_;
  uint64_t position_ = 0;
};

}  // namespace Vrel

#endif  // STORAGE_INDEX_FILES_MM_FILE_H_
