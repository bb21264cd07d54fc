// A locator's storage in memory, opened as often as asked.
//
//   auto opener = MakeObject<MemoryStorageOpener>();
//   opener->files["3.ggd"] = bytes;
//   factory->Init(opener.Get(), false);
#ifndef TESTS_STORAGE_MEMORY_STORAGE_H_
#define TESTS_STORAGE_MEMORY_STORAGE_H_

#include <algorithm>
#include <cstring>
#include <map>
#include <string>

#include "interfaces/storage/locator/file_storage.h"
#include "platform/com/com_object.h"

namespace Vrel {

// The state that an opener, its storages and their files share. The latter two hold plain pointers
// to it, so the opener must outlive them.
struct MemoryFiles {
  std::map<std::string, std::string> files;
  HRESULT failure = S_OK;  // of every write and of the end of every listing
  bool cut_reads = false;  // deliver half, and say nothing
  int opened = 0;          // storages handed out
};

// Reads and writes directly in the string of the map, with a position of its own. The reference
// stays good while other names are added, because std::map does not move its elements, but
// removing the item would leave it dangling.
class MemoryStorageFile final : public ComObject<LE::ISequentialFile, LE::IRandomAccessFile> {
 public:
  MemoryStorageFile(MemoryFiles* owner, std::string* bytes) : owner_(owner), bytes_(*bytes) {}
  HRESULT Open(const char16_t*, const char*) override { return E_NOTIMPL; }
  HRESULT Read(void* buffer, uint32_t size, uint32_t count) override {
    // Widened before multiplying, so that on a 64-bit platform the product of two 32-bit numbers
    // cannot overflow.
    size_t wanted = size_t{size} * count;
    if (wanted > bytes_.size() - position_) return E_FAIL;
    // With cut_reads a request for 10 bytes copies 5 and still returns S_OK, so the caller must
    // notice for itself that the rest of its buffer is untouched.
    if (owner_->cut_reads) wanted /= 2;
    std::memcpy(buffer, bytes_.data() + position_, wanted);
    position_ += wanted;
    return S_OK;
  }
  HRESULT Write(const void* bytes, uint32_t size, uint32_t count) override {
    const size_t end = position_ + size_t{size} * count;
    // Only ever grows the string, so overwriting the middle keeps the tail. Four bytes at position
    // 3 of a text of 5 give end = 7 and a text of 7.
    bytes_.resize(std::max(bytes_.size(), end));
    std::memcpy(bytes_.data() + position_, bytes, end - position_);
    position_ = end;
    // The bytes are stored even when a failure is set.
    return owner_->failure;
  }
  HRESULT ReadByte(void* buffer) override { return Read(buffer, 1, 1); }
  HRESULT GetSize(uint64_t* bytes) override { return *bytes = bytes_.size(), S_OK; }
  HRESULT Reserved() override { return S_OK; }
  HRESULT GetBufferSize(uint32_t* bytes) override { return *bytes = 0, S_OK; }
  HRESULT Tell(uint64_t* position) override { return *position = position_, S_OK; }
  HRESULT Close() override { return S_OK; }
  HRESULT Seek(int64_t offset, int32_t) override {
    // The second parameter is ignored and the offset counts from the start. The size itself is a
    // valid place, where writing appends, and anything beyond it is refused.
    if (offset < 0 || static_cast<uint64_t>(offset) > bytes_.size()) return E_FAIL;
    position_ = static_cast<size_t>(offset);
    return S_OK;
  }

 private:
  MemoryFiles* owner_;
  std::string& bytes_;
  size_t position_ = 0;
};

class MemoryStorage final : public ComObject<LE::IFileStorage> {
 public:
  explicit MemoryStorage(MemoryFiles* owner) : owner_(owner) {}
  HRESULT OpenFile(const char* name, const char* mode, LE::ISequentialFile** out) override {
    // Opening for writing creates the item or empties an existing one, at once and for every
    // storage of this opener. Any other mode needs the item to exist.
    if (*mode == 'w') owner_->files[name].clear();
    const auto found = owner_->files.find(name);
    if (found == owner_->files.end()) return HResultFromSystemError(2);
    *out = MakeObject<MemoryStorageFile>(owner_, &found->second).Detach();
    return S_OK;
  }
  HRESULT OpenStorage(const char*, const char*, IFileStorage**) override { return E_NOTIMPL; }
  HRESULT FindFirst(int32_t* kind, uint64_t* size, char* name, uint32_t name_size) override {
    // Starts the listing, so it must be called before FindNext, which has no valid place to go on
    // from otherwise.
    next_ = owner_->files.begin();
    return FindNext(kind, size, name, name_size);
  }
  HRESULT FindNext(int32_t* kind, uint64_t* size, char* name, uint32_t name_size) override {
    // A failure that was set is told only after the last item, so a caller that takes any end for
    // a good one is found out.
    if (next_ == owner_->files.end()) return Failed(owner_->failure) ? owner_->failure : S_FALSE;
    *kind = kFile;
    *size = next_->second.size();
    // copy returns the number of characters copied, which is where the terminator goes. A buffer
    // of 4 turns "3.ggd" into "3.g", and name_size must be at least 1, or the subtraction wraps
    // around.
    name[next_->first.copy(name, name_size - 1)] = 0;
    ++next_;
    return S_OK;
  }
  HRESULT OpenFileById(int32_t*, const char*, LE::ISequentialFile**) override { return E_NOTIMPL; }
  // Has nothing to do, as writes go straight into the shared map.
  HRESULT Commit() override { return S_OK; }

 private:
  MemoryFiles* owner_;
  std::map<std::string, std::string>::iterator next_;
};

// Is itself the MemoryFiles that it passes to each storage, so a test can fill files, set failures
// and count openings on the opener. What one storage writes is there in the next.
class MemoryStorageOpener final : public ComObject<LE::IFileStorageOpener>, public MemoryFiles {
 public:
  HRESULT OpenStorage(LE::IFileStorage** out) override {
    ++opened;
    *out = MakeObject<MemoryStorage>(this).Detach();
    return S_OK;
  }
  HRESULT GetStoragePath(const char16_t** out) override { return *out = u"/town.lox", S_OK; }
};

}  // namespace Vrel

#endif  // TESTS_STORAGE_MEMORY_STORAGE_H_
