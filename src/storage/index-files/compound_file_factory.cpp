#include "storage/index-files/compound_file_factory.h"

#include <algorithm>
#include <utility>

#include "platform/system/errors.h"

namespace Vrel {

namespace {

// A storage answers with status codes, the engine's files with true or false and a last error.
bool Done(HRESULT hr) {
  if (Succeeded(hr)) return true;
  constexpr HRESULT kSystem = HResultFromSystemError(0x10000);
  SetLastError((hr & ~0xFFFF) == kSystem ? static_cast<uint32_t>(hr & 0xFFFF) : kErrorOther);
  return false;
}

// One file of a locator's storage.
class CSubFile final : public EngineObject<CSimpleFileI> {
 public:
  explicit CSubFile(ComPtr<LE::IFileStorage> storage) : storage_(std::move(storage)) {}
  ~CSubFile() override { Close(); }

  bool Open(const char16_t* name, bool read_only) override {
    Close();
    const std::string item = ToUtf8(ViewOf(name));
    if (!Done(storage_->OpenFile(item.c_str(), read_only ? "rb" : "wb", file_.Out()))) return false;
    return true;
  }
  bool Close() override {
    const ComPtr<LE::ISequentialFile> file = std::move(file_);
    return !file || Done(file->Close());
  }
  uint32_t Read(void* buffer, uint32_t count) override {
    const int64_t position = Tell(), size = GetSize();
    if (position < 0 || size < 0) Fail();
    const uint32_t left = static_cast<uint32_t>(std::clamp<int64_t>(size - position, 0, count));
    if (left == 0) return 0;
    if (!Done(file_->Read(buffer, left))) Fail();
    // A storage that has lost a piece of the file may deliver less without a word.
    if (Tell() - position != left) Fail();
    return left;
  }
  bool Write(const void* bytes, uint32_t count) override {
    return IsOpen() && Done(file_->Write(bytes, count));
  }
  int64_t Tell() override {
    uint64_t position;
    return IsOpen() && Done(file_->Tell(&position)) ? static_cast<int64_t>(position) : -1;
  }
  int64_t GetSize() override {
    uint64_t size;
    return IsOpen() && Done(file_->GetSize(&size)) ? static_cast<int64_t>(size) : -1;
  }
  bool Seek(uint64_t from_start) override { return Done(file_ ? file_->Seek(from_start) : E_FAIL); }
  bool Flush() override { return IsOpen(); }
  uint32_t ReadAt(uint64_t from_start, void* buffer, uint32_t count) override {
    const uint64_t size = GetSize();
    if (size > INT64_MAX || from_start >= size) return 0;
    const uint32_t left = static_cast<uint32_t>(std::min<uint64_t>(size - from_start, count));
    const HRESULT hr = file_->ReadAt(from_start, left, buffer);
    if (hr == E_NOTIMPL) return 0;
    if (!Done(hr)) Fail();
    return left;
  }

 private:
  bool IsOpen() const {
    if (!file_) SetLastError(kErrorInvalidHandle);
    return static_cast<bool>(file_);
  }
  [[noreturn]] static void Fail() { throw CFileException::FromSystemError(LastError()); }

  ComPtr<LE::IFileStorage> storage_;
  ComPtr<LE::ISequentialFile> file_;
};

}  // namespace

bool CCompoundFileFactory::Init(IUnknown* object, bool close_after_open) {
  storage_.Reset();
  opener_ = QueryFor<LE::IFileStorageOpener>(object);
  close_after_open_ = close_after_open;
  if (OpenStorage()) return true;
  opener_.Reset();
  return false;
}

bool CCompoundFileFactory::OpenStorage() {
  if (storage_) return true;
  return Done(opener_ ? opener_->OpenStorage(storage_.Out()) : E_FAIL) && storage_;
}

bool CCompoundFileFactory::Commit() { return Done(storage_ ? storage_->Commit() : E_FAIL); }

bool CCompoundFileFactory::NewFile(CHndl<CSimpleFileI>* out) {
  if (!OpenStorage()) return false;
  *out = MakeEngineObject<CSubFile>(storage_);
  if (close_after_open_) storage_.Reset();
  return true;
}

bool CCompoundFileFactory::ListFiles(std::vector<String>* names) {
  names->clear();
  if (!OpenStorage()) return false;
  HmAutoLock guard(list_lock_);
  int32_t kind;
  uint64_t size;
  char name[1024];
  HRESULT hr = storage_->FindFirst(&kind, &size, name, sizeof(name));
  for (; hr == S_OK; hr = storage_->FindNext(&kind, &size, name, sizeof(name))) {
    names->push_back(ToWide(name));
  }
  return Done(hr);
}

bool CCompoundFileFactory::Exists(const char16_t* name) {
  std::vector<String> names;
  return ListFiles(&names) && std::any_of(names.begin(), names.end(), [&](const String& item) {
           return CompareNoCase(item, ViewOf(name)) == 0;
         });
}

const char16_t* CCompoundFileFactory::GetPath() {
  const char16_t* path = nullptr;
  return opener_ && Succeeded(opener_->GetStoragePath(&path)) ? path : nullptr;
}

}  // namespace Vrel
