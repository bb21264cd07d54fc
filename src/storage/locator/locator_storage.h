// Opens, deletes, renames and copies the storage that belongs to a locator: the ".lox" file beside
// it in a folder, the table "<name>_lox" in a database.
//
//   ComPtr<LE::IFileStorage> storage;
//   HRESULT hr = OpenLocatorStorage(workspace_name, properties, storage.Out());
//
// Which locator it is, is said by the name of its workspace and the locator's properties
// ("SafeLocatorName"), or by the workspace and the locator's name. A name that is no plain one,
// such as "..\Town", gives E_INVALIDARG and touches nothing.
//
// The default workspace has no folder of its own but looks into several: there a locator's property
// "DefaultPath" says in which one its files lie.
#ifndef STORAGE_LOCATOR_LOCATOR_STORAGE_H_
#define STORAGE_LOCATOR_LOCATOR_STORAGE_H_

#include <functional>
#include <memory>
#include <string_view>

#include "interfaces/storage/locator/file_storage.h"
#include "platform/com/com_object.h"
#include "platform/core/text.h"
#include "platform/system/files.h"
#include "platform/system/privacy.h"
#include "storage/streams/progress_stepper.h"

namespace Vrel {

struct IDataset;
struct ILocatorWorkspace;
struct ILocatorWorkspaceName;
struct IPropertySet;
struct IWorkspace;

// ---- Opening -----------------------------------------------------------------------------------

// Changes the index of a locator in a folder in several steps, but for everybody else all at once:
// while it lives, this thread finds what ReplaceLocatorStorage has written in place of the old one.
// Within it there may be others, as a host may rebuild a second locator when it is told of the
// progress of the first.
//
//   IndexReplacement next(path);              // of the ".lox"
//   BuildIndex(locator);
//   AddSuggestions(locator);
//   if (!next.Finish()) return HResultFromSystemError(LastError());
class IndexReplacement {
 public:
  explicit IndexReplacement(const String& path);
  ~IndexReplacement();
  IndexReplacement(const IndexReplacement&) = delete;
  IndexReplacement& operator=(const IndexReplacement&) = delete;

  bool HasIndex() const { return next_ != nullptr; }  // whether one has been written
  bool Finish();                                      // once it has

  // Where this thread finds the index that belongs at the path.
  static String Resolve(String path);
  // Puts a new storage into the place of the one that this thread finds at the path.
  static HRESULT Replace(const String& path, const std::function<HRESULT(const String&)>& write);
  // The one at work there, by either of its paths, since callers keep the one that Resolve gave them.
  static IndexReplacement* Find(const String& path);

 private:
  const String path_;
  const AsPrivateAs originals_;
  IndexReplacement* const outer_;  // the enclosing one of this thread
  std::unique_ptr<FileReplacement> next_;
};

// Keeps the index of a locator in a folder for this thread: the next time that it looks for it, it
// finds the one that was there when the object was made, whatever others have put in its place.
// Only the next time, since a host may change the locator when it is told of the progress. Does
// nothing where there is no such file.
class IndexHold {
 public:
  explicit IndexHold(const String& path);  // of the ".lox"
  ~IndexHold();
  IndexHold(const IndexHold&) = delete;
  IndexHold& operator=(const IndexHold&) = delete;

  // Where this thread finds the index that belongs at the path.
  static String Resolve(String path);

 private:
  const String path_;
  IndexHold* const outer_;  // the enclosing one of this thread
  CFile file_;
  bool is_found_ = false;
};

// Bytes of a new storage's segments: "StorageSegmentSizeKB", at most 1 MiB; 256 KiB when it is not
// set or no size.
int32_t GetStorageSegmentSize(IPropertySet* properties);

// To read it.
HRESULT OpenLocatorStorage(ILocatorWorkspaceName* workspace, IPropertySet* properties,
                           LE::IFileStorage** out);
HRESULT OpenLocatorStorageFromName(ILocatorWorkspace* workspace, const char16_t* name,
                                   LE::IFileStorage** out);

namespace LE {

// The same storages, opened whenever one is asked for.
class CFileStorageOpener final : public ComObject<IFileStorageOpener> {
 public:
  static HRESULT CreateForLocator(ILocatorWorkspaceName* workspace, IPropertySet* properties,
                                  IFileStorageOpener** out);
  static HRESULT CreateForName(ILocatorWorkspace* workspace, const char16_t* name,
                               IFileStorageOpener** out);

  // An open storage, for those who ask for an opener.
  static HRESULT CreateForStorage(IFileStorage* storage, IFileStorageOpener** out);

  HRESULT OpenStorage(IFileStorage** out) override { return open_(out); }
  HRESULT GetStoragePath(const char16_t** out) override;  // until the next call

 private:
  template <class Open, class Locate>
  static HRESULT Create(Open open, Locate locate, IFileStorageOpener** out);

  std::function<HRESULT(IFileStorage**)> open_;
  std::function<HRESULT(String*)> locate_;
  String path_;
};

}  // namespace LE

// ---- Replacing ---------------------------------------------------------------------------------

// Gets an empty storage and fills it. Any answer but S_OK means that the old one stays.
using FillStorage = std::function<HRESULT(LE::IFileStorage* storage)>;

// Replaces a storage that others may still use: the new one is written beside the old one and takes
// its place once it is complete and saved. Whoever has the old one open keeps it. In a database,
// where only a new locator gets a storage, the table is written directly and removed when that
// fails.
//
//   hr = ReplaceLocatorStorage(workspace, properties, [&](LE::IFileStorage* storage) {
//     return CopyStorage(source, storage, progress);
//   });
HRESULT ReplaceLocatorStorage(ILocatorWorkspaceName* workspace, IPropertySet* properties,
                              const FillStorage& fill);
HRESULT ReplaceLocatorStorage(ILocatorWorkspace* workspace, const char16_t* name,
                              IPropertySet* settings, const FillStorage& fill);

// Whether an item of a locator's storage belongs to its suggestions: "LocsInfo.dat", "Labels.csa".
// All others are the index by which it finds addresses.
bool IsSuggestionsItem(std::string_view name);

// ---- Where it is -------------------------------------------------------------------------------

// The path of the ".lox" file, or the table's name.
HRESULT GetLocatorFilePath(ILocatorWorkspaceName* workspace, IPropertySet* properties, String* out);
// The folder of a locator's file.
ComPtr<ILocatorWorkspace> OpenFolderOfLocator(std::u16string_view file);
// What a locator in a folder may have beside its entry, the ".loc". The definition comes last:
// where one of the others cannot be deleted, it is still there to build the locator anew.
inline constexpr const char16_t* kFilesBesideEntry[] = {u".lox", u".locb", u".loc.xml"};
// Tells an index that is there from all others (GetFileIdentity), for those who share it while it is open. Throws where
// whoever names it may not read it.
String IdentityOfIndex(const String& path);
// All its files, from the path of one of them.
StringArray FilesOfLocator(const String& file);
// The table of a storage in a database.
HRESULT OpenLocatorWorkspaceItem(ILocatorWorkspaceName* workspace, IPropertySet* properties,
                                 IDataset** out);

// ---- Deleting and renaming ---------------------------------------------------------------------

// In a folder the compiled definition (".locb") beside the storage goes with it. A missing storage
// gives E_FAIL, one that may not be deleted E_ACCESSDENIED. A renamed one never takes the place of
// another locator's.
HRESULT DeleteLocatorStorageFiles(ILocatorWorkspaceName* workspace, IPropertySet* properties);
HRESULT RenameLocatorStorageFiles(ILocatorWorkspaceName* workspace, IPropertySet* properties,
                                  const char16_t* new_name);

// ---- Copying -----------------------------------------------------------------------------------

// From the start of the source to its end.
HRESULT CopyStreamData(LE::ISequentialFile* source, LE::ISequentialFile* target);
// All files but those that `leave_out` names. E_ABORT when the tracker says stop.
HRESULT CopyStorage(LE::IFileStorage* source, LE::IFileStorage* target,
                    const BuildTracker& tracker = {},
                    const std::function<bool(std::string_view name)>& leave_out = {});

}  // namespace Vrel

#endif  // STORAGE_LOCATOR_LOCATOR_STORAGE_H_
