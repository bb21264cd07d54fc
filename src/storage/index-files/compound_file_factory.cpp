#include "storage/index-files/compound_file_factory.h"

#include <algorithm>

#include "platform/com/com_object.h"

namespace Vrel {

void CCompoundFileFactory::Init(LE::IFileStorageOpener* opener) {
  storage_.Reset();
  opener_.Reset();
  if (!opener) throw StatusError{E_FAIL};
  Check(opener->OpenStorage(storage_.Out()));
  opener_ = ComPtr(opener);
}

void CCompoundFileFactory::Commit() { Check(storage_ ? storage_->Commit() : E_FAIL); }

HRESULT CCompoundFileFactory::OpenFile(const char16_t* name, bool read_only,
                                       LE::ISequentialFile** out) {
  if (!storage_) return E_FAIL;
  return storage_->OpenFile(ToUtf8(ViewOf(name)).c_str(), read_only ? "rb" : "wb", out);
}

std::vector<String> CCompoundFileFactory::ListFiles() {
  if (!storage_) throw StatusError{E_FAIL};
  std::vector<LE::StoredFile> files;
  Check(storage_->ListFiles(&files));
  std::vector<String> names;
  for (const LE::StoredFile& file : files) names.push_back(ToWide(file.name));
  return names;
}

bool CCompoundFileFactory::Exists(const char16_t* name) {
  return std::ranges::any_of(
      ListFiles(), [&](const String& item) { return CompareNoCase(item, ViewOf(name)) == 0; });
}

const char16_t* CCompoundFileFactory::GetPath() {
  const char16_t* path = nullptr;
  return opener_ && Succeeded(opener_->GetStoragePath(&path)) ? path : nullptr;
}

}  // namespace Vrel
