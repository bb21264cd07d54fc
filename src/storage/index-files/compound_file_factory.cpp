#include "storage/index-files/compound_file_factory.h"

#include <algorithm>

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

}  // namespace

bool CCompoundFileFactory::Init(LE::IFileStorageOpener* opener) {
  storage_.Reset();
  opener_ = ComPtr(opener);
  if (Done(opener ? opener->OpenStorage(storage_.Out()) : E_FAIL)) return true;
  opener_.Reset();
  return false;
}

bool CCompoundFileFactory::Commit() { return Done(storage_ ? storage_->Commit() : E_FAIL); }

HRESULT CCompoundFileFactory::OpenFile(const char16_t* name, bool read_only,
                                       LE::ISequentialFile** out) {
  if (!storage_) return E_FAIL;
  return storage_->OpenFile(ToUtf8(ViewOf(name)).c_str(), read_only ? "rb" : "wb", out);
}

bool CCompoundFileFactory::ListFiles(std::vector<String>* names) {
  names->clear();
  if (!storage_) return Done(E_FAIL);
  std::vector<LE::StoredFile> files;
  const HRESULT hr = storage_->ListFiles(&files);
  for (const LE::StoredFile& file : files) names->push_back(ToWide(file.name));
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
