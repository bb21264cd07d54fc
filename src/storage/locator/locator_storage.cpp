/*
 * Finds, opens, replaces, deletes, renames and copies the storage of a locator, which is a table
 * in a database or a file in a folder. FindStorage and StorageName turn a locator's name into a
 * table name or path, PlaceOf adds the database if there is one, and the rest branches on that.
 * Paths pass through IndexReplacement::Resolve and IndexHold::Resolve, which can lead a thread to
 * a file that is not yet, or no longer, at its path. Both keep a stack per thread, so their
 * objects must end in reverse order, on the thread that made them.
 */
#include "storage/locator/locator_storage.h"

#include <algorithm>
#include <memory>
#include <string_view>
#include <utility>

#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/entries/locator_workspace_impl.h"
#include "interfaces/workspaces/manager/locator_manager.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "platform/com/com_object.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"
#include "platform/data/tables.h"
#include "platform/data/workspace.h"
#include "platform/system/privacy.h"
#include "storage/locator/file_storage.h"
#include "storage/locator/table_storage.h"

namespace Vrel {

namespace {

constexpr int32_t kKilobyte = 1024;
constexpr int32_t kUsualSegmentKilobytes = 256;
constexpr int32_t kMostSegmentKilobytes = 1024;
constexpr uint64_t kCopiedAtOnce = 65536;  // bytes

// ---- From a locator to its storage. These throw. -----------------------------------------------

// The name becomes part of a path that is opened, emptied, moved and deleted.
void CheckName(std::u16string_view locator) {
  if (!FileSystemPath::IsPlainName(locator)) throw StatusError{E_INVALIDARG};
}

// The workspace knows how its storages are named. The result goes through Resolve, so during a
// replacement it may be the path of the scratch file and not the one that the workspace gave.
String StorageName(ILocatorWorkspace* workspace, std::u16string_view locator) {
  CheckName(locator);
  const auto names = QueryFor<ILocatorWorkspaceImpl>(workspace);
  if (!names) throw StatusError{E_NOINTERFACE};
  BString name;
  Check(names->GetIndexTableName(String(locator).c_str(), name.Out()));
  return IndexReplacement::Resolve(name.Str());
}

ComPtr<ILocatorWorkspace> OpenLocatorWorkspace(ILocatorWorkspaceName* name) {
  if (!name) throw StatusError{E_INVALIDARG};
  ComPtr<ILocatorWorkspace> workspace;
  Check(OpenName(name, workspace.Out()));
  return workspace;
}

// A missing name and a name without a workspace behind it both end in E_INVALIDARG.
ComPtr<IWorkspace> OpenWorkspace(ILocatorWorkspaceName* name) {
  ComPtr<IWorkspaceName> workspace_name;
  if (name) Check(name->GetWorkspaceName(workspace_name.Out()));
  if (!workspace_name) throw StatusError{E_INVALIDARG};
  ComPtr<IWorkspace> workspace;
  Check(OpenName(workspace_name.Get(), workspace.Out()));
  return workspace;
}

ComPtr<ILocatorWorkspaceName> NameOf(ILocatorWorkspace* workspace) {
  ComPtr<ILocatorWorkspaceName> name;
  Check(workspace->GetLocatorWorkspaceName(name.Out()));
  return name;
}

int32_t KindOf(ILocatorWorkspaceName* workspace) {
  if (!workspace) throw StatusError{E_INVALIDARG};
  int32_t kind;
  Check(workspace->GetKind(&kind));
  return kind;
}

// A workspace of no kind counts as a folder: its storage is a file too, and no database is opened
// for it.
bool IsInFolder(ILocatorWorkspaceName* workspace) {
  const int32_t kind = KindOf(workspace);
  return kind == ILocatorWorkspaceName::kFolder || kind == ILocatorWorkspaceName::kNothing;
}

String FindStorage(ILocatorWorkspaceName* name, IPropertySet* properties) {
  const String locator = RequiredText(properties, u"SafeLocatorName");
  // With a default folder the path is put together without opening a workspace: "/data" and "Town"
  // give "/data/Town.lox". The name is checked here because StorageName, which otherwise does it,
  // is not reached.
  if (KindOf(name) == ILocatorWorkspaceName::kNothing) {
    String folder;
    GetPropertyAsString(properties, u"DefaultPath", &folder);
    if (!folder.empty()) {
      CheckName(locator);
      return IndexReplacement::Resolve(JoinPath(folder, locator + u".lox"));
    }
  }
  return StorageName(OpenLocatorWorkspace(name).Get(), locator);
}

// Where a storage lies. OpenStorage and Replace look only at `database` to choose between table
// and file, so it must stay empty for a path.
struct Place {
  ComPtr<IWorkspace> database;  // none for a file
  String name;                  // the table's, or the file's path
};

Place PlaceOf(ILocatorWorkspaceName* workspace, String storage) {
  return {IsInFolder(workspace) ? ComPtr<IWorkspace>() : OpenWorkspace(workspace),
          std::move(storage)};
}
Place PlaceOf(ILocatorWorkspaceName* workspace, IPropertySet* properties) {
  return PlaceOf(workspace, FindStorage(workspace, properties));
}
Place PlaceOf(ILocatorWorkspace* workspace, const char16_t* locator) {
  return PlaceOf(NameOf(workspace).Get(), StorageName(workspace, ViewOf(locator)));
}

ComPtr<LE::IFileStorage> OpenStorage(const Place& place) {
  if (place.database) {
    const auto table = MakeObject<LE::TableStorage>();
    Check(table->Open(place.database, place.name.c_str()));
    return table;
  }
  const auto file = MakeObject<LE::FileStorage>();
  Check(file->Open(place.name.c_str()));
  return file;
}

void OpenTable(IWorkspace* database, const String& name, IDataset** out) {
  const auto tables = QueryFor<ITableStore>(database);
  if (!tables) throw StatusError{E_NOINTERFACE};
  ComPtr<ITable> table;
  Check(tables->OpenTable(name.c_str(), table.Out()));
  Check(table->QueryInterface(IDataset::kIid, reinterpret_cast<void**>(out)));
}

}  // namespace

// ---- Replacing in several steps ----------------------------------------------------------------

namespace {

// A pointer, since an object would keep the library loaded until the thread ends.
constinit thread_local IndexReplacement* replacement_of_thread = nullptr;
// The innermost hold of this thread. Each hold remembers the one before it in outer_, which makes
// a linked stack without any allocation.
constinit thread_local IndexHold* hold_of_thread = nullptr;

}  // namespace

// A missing index has no rights to keep: it becomes as private as the other files of the locator.
IndexReplacement::IndexReplacement(const String& path)
    : path_(path),
      originals_(FileExists(path) ? StringArray() : FilesOfLocator(path)),
      outer_(std::exchange(replacement_of_thread, this)) {}
// Puts back the one that was active before. Ending out of order would leave the thread with a
// pointer to a dead object.
IndexReplacement::~IndexReplacement() { replacement_of_thread = outer_; }

// Needs a Replace that succeeded before, since next_ is empty until then. On failure next_ stays,
// and Resolve goes on leading to the scratch file.
bool IndexReplacement::Finish() {
  if (!next_->Finish()) return false;
  next_.reset();  // from now on it is found where it belongs
  return true;
}

// Searches from the innermost outwards and gives null if none fits. The scratch path counts as
// well, so a path that Resolve has already translated still leads to its replacement.
IndexReplacement* IndexReplacement::Find(const String& path) {
  IndexReplacement* active = replacement_of_thread;
  while (active && path != active->path_ && !(active->next_ && path == active->next_->Scratch())) {
    active = active->outer_;
  }
  return active;
}

// A written but unfinished index wins over a held one, so this thread reads back what it has just
// written. Before the first successful Replace there is no scratch file to offer.
String IndexReplacement::Resolve(String path) {
  const IndexReplacement* const active = Find(path);
  return active && active->next_ ? active->next_->Scratch() : IndexHold::Resolve(std::move(path));
}

HRESULT IndexReplacement::Replace(const String& path,
                                  const std::function<HRESULT(const String&)>& write) {
  IndexReplacement* const active = Find(path);
  // Without an active replacement one is made for this call alone. Its constructor registers it,
  // so the inner call finds it and takes the other branch; the recursion goes one level deep.
  // Finish runs only after S_OK, and its error is read at once, before another call can change it.
  if (!active) {
    IndexReplacement alone(path);
    const HRESULT hr = Replace(path, write);
    return hr != S_OK || alone.Finish() ? hr : HResultFromSystemError(LastError());
  }
  // The result of an earlier Replace stays in next_ while `write` runs, so `write` can still read
  // it through Resolve. Only a new file that was written with S_OK takes its place; finishing is
  // left to the owner of the active replacement.
  auto next = std::make_unique<FileReplacement>();
  if (!next->Begin(active->path_)) return HResultFromSystemError(LastError());
  if (const HRESULT hr = write(next->Scratch()); hr != S_OK) return hr;
  active->next_ = std::move(next);
  return S_OK;
}

// Keeps the index open, so that its bytes remain readable through the descriptor even if another
// file takes over the path or the name is deleted. If it cannot be opened, Resolve simply gives
// the path back.
IndexHold::IndexHold(const String& path) : path_(path), outer_(hold_of_thread) {
  file_.Open(path, FileMode::kRead);
  hold_of_thread = this;  // last: without memory there is no object
}
IndexHold::~IndexHold() { hold_of_thread = outer_; }

String IndexHold::Resolve(String path) {
  IndexHold* hold = hold_of_thread;
  while (hold && (hold->is_found_ || path != hold->path_)) hold = hold->outer_;
  if (!hold || !hold->file_.IsOpen()) return path;
  // A hold answers once. The next Resolve of the same path passes it by and takes an outer hold,
  // or the path itself.
  hold->is_found_ = true;
  // On Linux this link leads to the open file itself, whatever now lies at its old path. Where it
  // cannot be found, for instance without /proc, the path has to do.
  String opened = Format(u"/proc/self/fd/%d", hold->file_.Descriptor());
  return FileExists(opened) ? opened : path;
}

// ---- Opening -----------------------------------------------------------------------------------

int32_t GetStorageSegmentSize(IPropertySet* properties) {
  // Values below 1 become the usual size and large ones are cut: 0 gives 262144 bytes and 5000
  // gives 1048576, the most that Directory::IsSegmentSize accepts. The cut comes before the
  // multiplication, which therefore cannot overflow.
  int32_t kilobytes = kUsualSegmentKilobytes;
  GetPropertyAsLong(properties, u"StorageSegmentSizeKB", &kilobytes, kUsualSegmentKilobytes);
  if (kilobytes < 1) kilobytes = kUsualSegmentKilobytes;
  return std::min(kilobytes, kMostSegmentKilobytes) * kKilobyte;
}

HRESULT OpenLocatorStorage(ILocatorWorkspaceName* workspace, IPropertySet* properties,
                           LE::IFileStorage** out) {
  return GuardOut(out, [&] { *out = OpenStorage(PlaceOf(workspace, properties)).Detach(); });
}

HRESULT OpenLocatorStorageFromName(ILocatorWorkspace* workspace, const char16_t* name,
                                   LE::IFileStorage** out) {
  return GuardOut(out, [&] {
    if (!workspace) return E_NOINTERFACE;
    *out = OpenStorage(PlaceOf(workspace, name)).Detach();
    return S_OK;
  });
}

namespace LE {

// The shared part of the three factories below: `open` yields the storage and `locate` its path.
// Both are stored, so what they capture must live as long as the opener.
template <class Open, class Locate>
HRESULT CFileStorageOpener::Create(Open open, Locate locate, IFileStorageOpener** out) {
  return GuardOut(out, [&] {
    auto opener = MakeObject<CFileStorageOpener>();
    opener->open_ = std::move(open);
    opener->locate_ = std::move(locate);
    *out = opener.Detach();
  });
}

HRESULT CFileStorageOpener::CreateForLocator(ILocatorWorkspaceName* workspace,
                                             IPropertySet* properties, IFileStorageOpener** out) {
  // The functions capture these by value and so hold references of their own; the caller may
  // release its own at once. The storage is looked up when a function runs, not here, so a
  // replacement that is active at that time counts.
  const ComPtr place(workspace);
  const ComPtr locator(properties);
  return Create(
      [=](IFileStorage** storage) {
        return OpenLocatorStorage(place.Get(), locator.Get(), storage);
      },
      [=](String* path) { return GetLocatorFilePath(place.Get(), locator.Get(), path); }, out);
}

HRESULT CFileStorageOpener::CreateForName(ILocatorWorkspace* workspace, const char16_t* name,
                                          IFileStorageOpener** out) {
  const ComPtr place(workspace);
  // A copy, since the caller's text need not outlive this call.
  const String locator(ViewOf(name));
  return Create(
      [=](IFileStorage** storage) {
        return OpenLocatorStorageFromName(place.Get(), locator.c_str(), storage);
      },
      [=](String* path) {
        *path = StorageName(place.Get(), locator);
        return S_OK;
      },
      out);
}

// For a storage that is already open: the opener hands out further references to the same object
// and reports an empty path.
HRESULT CFileStorageOpener::CreateForStorage(IFileStorage* storage, IFileStorageOpener** out) {
  const ComPtr opened(storage);
  return Create([=](IFileStorage** storage) { return opened.CopyTo(storage); },
                [](String* path) {
                  path->clear();
                  return S_OK;
                },
                out);
}

HRESULT CFileStorageOpener::GetStoragePath(const char16_t** out) {
  return GuardOut(out, [&] {
    // The text is kept in the opener and the pointer leads into it, so it holds only until the
    // next call or the opener's end.
    Check(locate_(&path_));
    *out = path_.c_str();
  });
}

}  // namespace LE

// ---- Replacing ---------------------------------------------------------------------------------

namespace {

// Fills a storage that has just been created and commits it. Only S_OK from `fill` leads to
// Commit; another success code is returned as it is, without one. Guard turns what `fill` throws
// into a result, so that Replace still gets to clean up after a failure.
HRESULT Write(LE::IFileStorage* storage, HRESULT created, const FillStorage& fill) {
  if (Failed(created)) return created;
  const HRESULT hr = Guard([&] { return fill(storage); });
  return hr == S_OK ? storage->Commit() : hr;
}

HRESULT Replace(const Place& place, IPropertySet* settings, const FillStorage& fill) {
  const int32_t segment_size = GetStorageSegmentSize(settings);
  if (!place.database) {
    // The lambda may be given a scratch path instead of place.name and must write there. Its
    // storage object is released when it returns, before a replacement made for this call is
    // finished.
    return IndexReplacement::Replace(place.name, [&](const String& path) {
      const auto file = MakeObject<LE::FileStorage>();
      return Write(file.Get(), file->Create(path.c_str(), segment_size), fill);
    });
  }
  const auto storage = MakeObject<LE::TableStorage>();
  const HRESULT hr =
      Write(storage.Get(), storage->Create(place.database, place.name.c_str(), segment_size), fill);
  if (hr != S_OK) {
    // What fails in here is dropped, because the caller needs the first error, the one in hr.
    Guard([&] {
      ComPtr<IDataset> table;
      OpenTable(place.database.Get(), place.name, table.Out());
      // The name may belong to a table of another sort, for instance when Create failed because of
      // it. Such a table must stay.
      if (LE::IsStorageTable(table.As<ITable>().Get())) table->Delete();
    });
  }
  return hr;
}

}  // namespace

HRESULT ReplaceLocatorStorage(ILocatorWorkspaceName* workspace, IPropertySet* properties,
                              const FillStorage& fill) {
  return Guard([&] { return Replace(PlaceOf(workspace, properties), properties, fill); });
}

HRESULT ReplaceLocatorStorage(ILocatorWorkspace* workspace, const char16_t* name,
                              IPropertySet* settings, const FillStorage& fill) {
  if (!workspace) return E_INVALIDARG;
  return Guard([&] { return Replace(PlaceOf(workspace, name), settings, fill); });
}

bool IsSuggestionsItem(std::string_view name) {
  static constexpr std::string_view kComponents[] = {"Addresses",
                                                     "quadrants",
                                                     "all_words",
                                                     "aliases",
                                                     "stAliases",
                                                     "countryCodes",
                                                     "searchkeys",
                                                     "StreetSplitters",
                                                     "Categories",
                                                     "Business",
                                                     "Types",
                                                     "TypesExt",
                                                     "KeyToAddresses",
                                                     "KeyToGeohashedAddresses",
                                                     "SpatialToAddresses",
                                                     "AddressesToSpatial",
                                                     "AddressesToCountryCodes",
                                                     "TypesToGeohashedShowLabels",
                                                     "WordToLabels",
                                                     "LabelsToRecords",
                                                     "Labels"};
  // Compares the part before the first dot, whole and with its case: "Labels.dat" counts,
  // "LabelsOld.dat" and "labels.dat" do not. LocsInfo counts only with exactly this extension.
  return name == "LocsInfo.dat" ||
         std::ranges::count(kComponents, name.substr(0, name.find('.'))) > 0;
}

// ---- Where it is -------------------------------------------------------------------------------

HRESULT GetLocatorFilePath(ILocatorWorkspaceName* workspace, IPropertySet* properties,
                           String* out) {
  return Guard([&] { *out = FindStorage(workspace, properties); });
}

ComPtr<ILocatorWorkspace> OpenFolderOfLocator(std::u16string_view file) {
  FileSystemPath path(file);
  path.MakeAbsolute();  // no folder would mean the default ones
  ComPtr<ILocatorManager> manager;
  ComPtr<ILocatorWorkspace> workspace;
  Check(CreateInstance(kLocatorManagerClass, manager.Out()));
  Check(manager->GetLocatorWorkspaceFromPath(path.GetPath(false).c_str(), workspace.Out()));
  return workspace;
}

String IdentityOfIndex(const String& path) {
  CFile file;
  String identity;
  // A file that is there but may not be read is an error of its own. After other failures the
  // identity is still looked for by path below. LastError is asked before FileExists, which could
  // change it.
  if (!file.Open(path, FileMode::kRead) && LastError() == kErrorAccessDenied && FileExists(path)) {
    throw StatusError{E_ACCESSDENIED};
  }
  // Asking through the descriptor ties the identity to the file that was opened, even if the path
  // gets another one meanwhile.
  if (!GetFileIdentity(Format(u"/proc/self/fd/%d", file.Descriptor()), &identity)) {
    GetFileIdentity(path, &identity);
  }
  return identity;
}

// Swaps the extension for each of the others: "/data/Town.lox" gives "/data/Town.loc" first, then
// one path for each entry of kFilesBesideEntry. Whether they exist is not checked.
StringArray FilesOfLocator(const String& file) {
  const String path = file.substr(0, file.size() - FileSystemPath(file).GetExtension().size());
  StringArray files = {path + u".loc"};
  for (const char16_t* extension : kFilesBesideEntry) files.push_back(path + extension);
  return files;
}

// For storages in a database only: the name that FindStorage gives is used as a table's, so
// callers ask IsInFolder first.
HRESULT OpenLocatorWorkspaceItem(ILocatorWorkspaceName* workspace, IPropertySet* properties,
                                 IDataset** out) {
  return GuardOut(out, [&] {
    const ComPtr<IWorkspace> place = OpenWorkspace(workspace);
    OpenTable(place.Get(), FindStorage(workspace, properties), out);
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

}  // namespace

HRESULT DeleteLocatorStorageFiles(ILocatorWorkspaceName* workspace, IPropertySet* properties) {
  if (!workspace || !properties) return E_INVALIDARG;
  return Guard([&] {
    if (!IsInFolder(workspace)) {
      ComPtr<IDataset> table;
      const HRESULT opened = OpenLocatorWorkspaceItem(workspace, properties, table.Out());
      // A missing table gives E_FAIL, the same as a missing file below, so callers need not know
      // the kind of workspace.
      if (opened == kTableNotFound) return E_FAIL;
      Check(opened);
      return table->Delete();
    }
    const String path = FindStorage(workspace, properties);
    // Three outcomes: deleted, not there, and there but not to be deleted. The definition goes in
    // the first two, so one whose index is already gone is cleaned up as well.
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
    if (!IsInFolder(workspace)) {
      const String new_path = StorageName(OpenLocatorWorkspace(workspace).Get(), ViewOf(new_name));
      ComPtr<IDataset> table;
      Check(OpenLocatorWorkspaceItem(workspace, properties, table.Out()));
      return table->Rename(new_path.c_str());
    }
    // Checked before anything moves, because the new name goes straight into a path and a
    // separator in it could lead to another folder.
    CheckName(ViewOf(new_name));
    const String path = FindStorage(workspace, properties);
    const String new_path =
        JoinPath(FileSystemPath(path).GetPath(true), new_name + String(u".lox"));
    // An index without an entry is what a killed process has left there.
    FileSystemPath entry(new_path);
    entry.SetExtension(u".loc");
    // Renaming Town to City may overwrite City.lox only if there is no City.loc. With both present
    // City is a real locator: the move fails and nothing has changed yet.
    if (!MoveFile(path, new_path, /*replace=*/!FileExists(entry.Text()))) return E_FAIL;
    // Only now: a locator that keeps its name keeps its definition. One that lies there is stale.
    const String definition = DefinitionPath(new_path);
    // If the renamed locator had no definition, one that lies under the new name would be taken
    // for its own, so it is deleted. After other errors it is left alone.
    if (!MoveFile(DefinitionPath(path), definition, true) && LastError() == kErrorNotFound) {
      DeleteFile(definition);
    }
    return S_OK;
  });
}

// ---- Copying -----------------------------------------------------------------------------------

HRESULT CopyStreamData(LE::ISequentialFile* source, LE::ISequentialFile* target) {
  if (!source || !target) return E_INVALIDARG;
  return Guard([&] {
    uint64_t left;
    // The size is asked once and decides how much is read: 150000 bytes go over as 65536, 65536
    // and 18928. The buffer is no larger than a small source needs, and an empty source leads to
    // no read at all. Closing the target is up to the caller.
    Check(source->GetSize(&left));
    const auto buffer = std::make_unique_for_overwrite<uint8_t[]>(std::min(left, kCopiedAtOnce));
    while (left > 0) {
      const auto count = static_cast<uint32_t>(std::min(left, kCopiedAtOnce));
      Check(source->Read(buffer.get(), count));
      Check(target->Write(buffer.get(), count));
      left -= count;
    }
  });
}

// Copies the items one by one and does not commit the target. That is left to the caller, as Write
// does it after a FillStorage.
HRESULT CopyStorage(LE::IFileStorage* source, LE::IFileStorage* target, const BuildTracker& tracker,
                    const std::function<bool(std::string_view name)>& leave_out) {
  if (!source || !target) return E_INVALIDARG;
  return Guard([&] {
    std::vector<LE::StoredFile> files;
    Check(source->ListFiles(&files));
    // Before the sizes are added up, so that the range covers just what is copied and the steps
    // below add up to it.
    if (leave_out) std::erase_if(files, [&](const auto& file) { return leave_out(file.name); });
    uint64_t total = 0;
    for (const LE::StoredFile& file : files) total += file.size;
    tracker.SetRange(static_cast<int64_t>(total));
    for (const LE::StoredFile& file : files) {
      // Asked once before each file, so a large one is finished before a cancel takes effect.
      if (!tracker.Continue()) throw StatusError{E_ABORT};
      ComPtr<LE::ISequentialFile> from, to;
      Check(source->OpenFile(file.name.c_str(), "rb", from.Out()));
      Check(target->OpenFile(file.name.c_str(), "wb", to.Out()));
      Check(CopyStreamData(from.Get(), to.Get()));
      Check(to->Close());  // a release could not tell that the disk was full
      tracker.Step(static_cast<int64_t>(file.size));
    }
  });
}

}  // namespace Vrel
