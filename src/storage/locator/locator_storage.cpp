#include "storage/locator/locator_storage.h"

#include <algorithm>
#include <memory>
#include <string_view>
#include <utility>

#include "interfaces/engine/definition/progress_indicator.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/entries/locator_workspace_impl.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "platform/com/com_object.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"
#include "platform/data/tables.h"
#include "platform/data/workspace.h"
#include "platform/system/files.h"
#include "storage/locator/file_storage.h"
#include "storage/locator/table_storage.h"

namespace Vrel {

namespace {

constexpr int32_t kKilobyte = 1024;
constexpr int32_t kUsualSegmentKilobytes = 256;
constexpr int32_t kMostSegmentKilobytes = 1024;
constexpr uint64_t kCopiedAtOnce = 262144;  // bytes
// Nested storages can hold each other in a damaged file, and two of them the same one.
constexpr int kDeepest = 64;
constexpr int kMostItems = 100'000;

const char* ModeText(StorageMode mode) {
  switch (mode) {
    case kReadStorage:
      return "rb";
    case kCreateStorage:
      return "wb";
    case kUpdateStorage:
      return "r+b";
  }
  return "";  // which every storage refuses
}

// ---- From a locator to the name of its storage. These throw. -----------------------------------

String SafeName(IPropertySet* properties) {
  String name;
  Check(GetPropertyAsString(properties, u"SafeLocatorName", &name));
  return name;
}

// The name becomes part of a path that is opened, emptied, moved and deleted.
String StorageName(ILocatorWorkspace* workspace, std::u16string_view locator) {
  if (!FileSystemPath::IsPlainName(locator)) throw StatusError{E_INVALIDARG};
  const auto names = QueryFor<ILocatorWorkspaceImpl>(workspace);
  if (!names) throw StatusError{E_NOINTERFACE};
  BString name;
  Check(names->GetIndexTableName(String(locator).c_str(), name.Out()));
  return name.Str();
}

ComPtr<ILocatorWorkspace> OpenLocatorWorkspace(ILocatorWorkspaceName* name) {
  if (!name) throw StatusError{E_INVALIDARG};
  ComPtr<ILocatorWorkspace> workspace;
  Check(OpenName(name, workspace.Out()));
  return workspace;
}

ComPtr<IWorkspace> OpenWorkspace(ILocatorWorkspaceName* name) {
  ComPtr<IWorkspaceName> workspace_name;
  if (name) Check(name->GetWorkspaceName(workspace_name.Out()));
  if (!workspace_name) throw StatusError{E_INVALIDARG};
  ComPtr<IWorkspace> workspace;
  Check(OpenName(workspace_name.Get(), workspace.Out()));
  return workspace;
}

void OpenStorage(IWorkspace* workspace, const String& name, StorageMode mode, int32_t segment_size,
                 LE::IFileStorage** out) {
  int32_t type;
  Check(workspace->GetType(&type));
  ComPtr<LE::FTblStorage> storage;
  if (type == kFolderWorkspace) {
    storage = MakeObject<LE::FileStorage>();
  } else {
    storage = MakeObject<LE::TableStorage>();
  }
  Check(storage->Open(workspace, nullptr, nullptr, name.c_str(), ModeText(mode), segment_size));
  *out = storage.Detach();
}

void OpenStorageIn(ILocatorWorkspace* workspace, std::u16string_view locator, StorageMode mode,
                   int32_t segment_size, LE::IFileStorage** out) {
  ComPtr<ILocatorWorkspaceName> name;
  Check(workspace->GetLocatorWorkspaceName(name.Out()));
  const ComPtr<IWorkspace> place = OpenWorkspace(name.Get());
  OpenStorage(place.Get(), StorageName(workspace, locator), mode, segment_size, out);
}

}  // namespace

// ---- Opening -----------------------------------------------------------------------------------

int32_t GetStorageSegmentSize(IPropertySet* properties) {
  int32_t kilobytes = kUsualSegmentKilobytes;
  GetPropertyAsLong(properties, u"StorageSegmentSizeKB", &kilobytes, kUsualSegmentKilobytes);
  if (kilobytes < 1) kilobytes = kUsualSegmentKilobytes;
  return std::min(kilobytes, kMostSegmentKilobytes) * kKilobyte;
}

HRESULT OpenLocatorStorage(ILocatorWorkspaceName* workspace, IPropertySet* properties,
                           StorageMode mode, LE::IFileStorage** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&] {
    ComPtr<IWorkspace> place;
    String name;
    Check(GetLocatorWorkspaceAndName(workspace, properties, place.Out(), &name));
    OpenStorage(place.Get(), name, mode, GetStorageSegmentSize(properties), out);
  });
}

HRESULT OpenLocatorStorageInWorkspace(ILocatorWorkspace* workspace, IPropertySet* properties,
                                      StorageMode mode, LE::IFileStorage** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (!workspace) return E_INVALIDARG;
  return Guard([&] {
    OpenStorageIn(workspace, SafeName(properties), mode, GetStorageSegmentSize(properties), out);
  });
}

HRESULT OpenLocatorStorageFromName(ILocatorWorkspace* workspace, const char16_t* name,
                                   StorageMode mode, int32_t segment_size, LE::IFileStorage** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (!workspace) return E_NOINTERFACE;
  if (segment_size < 1) segment_size = GetStorageSegmentSize(nullptr);
  return Guard([&] { OpenStorageIn(workspace, ViewOf(name), mode, segment_size, out); });
}

namespace LE {

template <class Open, class Locate>
HRESULT CFileStorageOpener::Create(Open open, Locate locate, IFileStorageOpener** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&] {
    auto opener = MakeObject<CFileStorageOpener>();
    opener->open_ = std::move(open);
    opener->locate_ = std::move(locate);
    *out = opener.Detach();
  });
}

HRESULT CFileStorageOpener::CreateForLocator(ILocatorWorkspaceName* workspace,
                                             IPropertySet* properties, StorageMode mode,
                                             IFileStorageOpener** out) {
  const ComPtr place(workspace);
  const ComPtr locator(properties);
  return Create(
      [=](IFileStorage** storage) {
        return OpenLocatorStorage(place.Get(), locator.Get(), mode, storage);
      },
      [=](String* path) { return GetLocatorFilePath(place.Get(), locator.Get(), path); }, out);
}

HRESULT CFileStorageOpener::CreateForWorkspaceItem(ILocatorWorkspace* workspace,
                                                   IPropertySet* properties, StorageMode mode,
                                                   IFileStorageOpener** out) {
  const ComPtr place(workspace);
  const ComPtr locator(properties);
  return Create(
      [=](IFileStorage** storage) {
        return OpenLocatorStorageInWorkspace(place.Get(), locator.Get(), mode, storage);
      },
      [=](String* path) {
        *path = StorageName(place.Get(), SafeName(locator.Get()));
        return S_OK;
      },
      out);
}

HRESULT CFileStorageOpener::CreateForName(ILocatorWorkspace* workspace, const char16_t* name,
                                          StorageMode mode, int32_t segment_size,
                                          IFileStorageOpener** out) {
  const ComPtr place(workspace);
  const String locator(ViewOf(name));
  return Create(
      [=](IFileStorage** storage) {
        return OpenLocatorStorageFromName(place.Get(), locator.c_str(), mode, segment_size,
                                          storage);
      },
      [=](String* path) {
        *path = StorageName(place.Get(), locator);
        return S_OK;
      },
      out);
}

HRESULT CFileStorageOpener::GetStoragePath(const char16_t** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&] {
    Check(locate_(&path_));
    *out = path_.c_str();
  });
}

}  // namespace LE

// ---- Where it is -------------------------------------------------------------------------------

HRESULT GetLocatorFilePath(ILocatorWorkspaceName* workspace, IPropertySet* properties,
                           String* out) {
  return Guard(
      [&] { *out = StorageName(OpenLocatorWorkspace(workspace).Get(), SafeName(properties)); });
}

HRESULT GetRenamedLocatorFilePath(ILocatorWorkspaceName* workspace, const char16_t* name,
                                  String* out) {
  return Guard([&] { *out = StorageName(OpenLocatorWorkspace(workspace).Get(), ViewOf(name)); });
}

HRESULT GetLocatorWorkspaceAndName(ILocatorWorkspaceName* workspace, IPropertySet* properties,
                                   IWorkspace** out, String* storage_name) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&] {
    ComPtr<IWorkspace> place = OpenWorkspace(workspace);
    Check(GetLocatorFilePath(workspace, properties, storage_name));
    *out = place.Detach();
  });
}

HRESULT OpenLocatorWorkspaceItem(ILocatorWorkspaceName* workspace, IPropertySet* properties,
                                 IDataset** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&] {
    ComPtr<IWorkspace> place;
    String name;
    ComPtr<ITable> table;
    Check(GetLocatorWorkspaceAndName(workspace, properties, place.Out(), &name));
    const auto tables = place.As<ITableStore>();
    if (!tables) return E_NOINTERFACE;
    Check(tables->OpenTable(name.c_str(), table.Out()));
    return table->QueryInterface(IDataset::kIid, reinterpret_cast<void**>(out));
  });
}

// ---- Deleting and renaming ---------------------------------------------------------------------

namespace {

constexpr const char16_t* kDefinition = u".locb";

String DefinitionPath(const String& storage) {
  FileSystemPath path(storage);
  path.SetExtension(kDefinition);
  return path.Text();
}

bool IsInFolder(ILocatorWorkspaceName* workspace) {
  int32_t kind;
  Check(workspace->GetKind(&kind));
  return kind == ILocatorWorkspaceName::kFolder;
}

}  // namespace

HRESULT DeleteLocatorStorageFiles(ILocatorWorkspaceName* workspace, IPropertySet* properties) {
  if (!workspace || !properties) return E_INVALIDARG;
  return Guard([&] {
    if (!IsInFolder(workspace)) {
      ComPtr<IDataset> table;
      Check(OpenLocatorWorkspaceItem(workspace, properties, table.Out()));
      return table->Delete();
    }
    String path;
    Check(GetLocatorFilePath(workspace, properties, &path));
    const HRESULT hr = DeleteFile(path)                ? S_OK
                       : LastError() == kErrorNotFound ? E_FAIL
                                                       : E_ACCESSDENIED;
    if (hr != E_ACCESSDENIED) DeleteFile(DefinitionPath(path));  // a locator that stays keeps it
    return hr;
  });
}

HRESULT RenameLocatorStorageFiles(ILocatorWorkspaceName* workspace, IPropertySet* properties,
                                  const char16_t* new_name) {
  if (!workspace || !properties) return E_INVALIDARG;
  return Guard([&] {
    String path, new_path;
    Check(GetLocatorFilePath(workspace, properties, &path));
    Check(GetRenamedLocatorFilePath(workspace, new_name, &new_path));
    if (!IsInFolder(workspace)) {
      ComPtr<IDataset> table;
      Check(OpenLocatorWorkspaceItem(workspace, properties, table.Out()));
      return table->Rename(new_path.c_str());
    }
    if (!MoveFile(path, new_path, false)) return E_FAIL;
    // Only now: a locator that keeps its name keeps its definition. One that lies there is stale.
    const String definition = DefinitionPath(new_path);
    if (!MoveFile(DefinitionPath(path), definition, true) && LastError() == kErrorNotFound) {
      DeleteFile(definition);
    }
    return S_OK;
  });
}

// ---- Copying -----------------------------------------------------------------------------------

namespace {

// Calls visit(kind, size, name) for all that the storage lists but "." and "..".
template <class Visit>
void ForEachItem(LE::IFileStorage* storage, Visit visit) {
  char name[260];
  int32_t kind;
  uint64_t size;
  HRESULT hr = storage->FindFirst(&kind, &size, name, sizeof(name));
  for (; hr == S_OK; hr = storage->FindNext(&kind, &size, name, sizeof(name))) {
    const std::string_view text = name;
    if (text != "." && text != "..") visit(kind, size, name);
  }
  Check(hr);
}

uint64_t SizeOf(LE::IFileStorage* storage, int depth, int* items) {
  if (depth > kDeepest) throw StatusError{E_FAIL};
  uint64_t total = 0;
  ForEachItem(storage, [&](int32_t kind, uint64_t size, const char* name) {
    if (++*items > kMostItems) throw StatusError{E_FAIL};
    if (kind == LE::IFileStorage::kFile) {
      total += size;
    } else if (kind == LE::IFileStorage::kStorage) {
      ComPtr<LE::IFileStorage> nested;
      Check(storage->OpenStorage(name, "rb", nested.Out()));
      total += SizeOf(nested.Get(), depth + 1, items);
    } else {
      throw StatusError{E_FAIL};
    }
  });
  return total;
}

// What was written is closed here: a release could not tell that the disk was full.
void CopyItems(LE::IFileStorage* source, LE::IFileStorage* target, IProgressIndicator* progress) {
  ForEachItem(source, [&](int32_t kind, uint64_t size, const char* name) {
    if (kind == LE::IFileStorage::kFile) {
      ComPtr<LE::ISequentialFile> from, to;
      Check(source->OpenFile(name, "rb", from.Out()));
      Check(target->OpenFile(name, "wb", to.Out()));
      Check(CopyStreamData(from.Get(), to.Get()));
      Check(to->Close());
      if (progress) progress->Step(static_cast<int64_t>(size));
    } else if (kind == LE::IFileStorage::kStorage) {
      ComPtr<LE::IFileStorage> from, to;
      Check(source->OpenStorage(name, "rb", from.Out()));
      Check(target->OpenStorage(name, "wb", to.Out()));
      CopyItems(from.Get(), to.Get(), progress);
      Check(to->Commit());
    } else {
      throw StatusError{E_INVALIDARG};
    }
  });
}

}  // namespace

HRESULT GetStorageSize(LE::IFileStorage* storage, uint64_t* out) {
  if (!out) return E_POINTER;
  *out = 0;
  if (!storage) return E_INVALIDARG;
  int items = 0;
  return Guard([&] { *out = SizeOf(storage, 0, &items); });
}

HRESULT CopyStreamData(LE::ISequentialFile* source, LE::ISequentialFile* target) {
  if (!source || !target) return E_INVALIDARG;
  return Guard([&] {
    uint64_t left;
    Check(source->GetSize(&left));
    const auto buffer = std::make_unique_for_overwrite<uint8_t[]>(std::min(left, kCopiedAtOnce));
    while (left > 0) {
      const auto count = static_cast<uint32_t>(std::min(left, kCopiedAtOnce));
      Check(source->Read(buffer.get(), 1, count));
      Check(target->Write(buffer.get(), 1, count));
      left -= count;
    }
  });
}

HRESULT CopyStorageWithProgress(LE::IFileStorage* source, LE::IFileStorage* target,
                                IProgressIndicator* progress) {
  uint64_t total;
  if (HRESULT hr = GetStorageSize(source, &total); Failed(hr)) return hr;  // finds loops as well
  if (!target) return E_INVALIDARG;
  return Guard([&] {
    if (progress) progress->SetRange(0, static_cast<int64_t>(total), 1);
    CopyItems(source, target, progress);
  });
}

}  // namespace Vrel
