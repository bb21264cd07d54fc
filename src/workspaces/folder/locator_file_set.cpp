#include "workspaces/folder/locator_file_set.h"

#include "interfaces/workspaces/entries/locator_workspace.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "platform/system/errors.h"
#include "platform/system/files.h"
#include "platform/system/process.h"
#include "workspaces/folder/legacy_index_file.h"

namespace Vrel {

namespace {

bool IsSameFolder(const String& a, const String& b) {
  return !a.empty() && FileSystemPath::EqualNoCase(a, b);
}

void AddMatchingFiles(const String& folder, std::u16string_view pattern, StringArray* paths) {
  std::vector<FolderEntry> entries;
  if (folder.empty()) return;
  if (!ListFolder(folder, pattern, &entries)) {
    const uint32_t error = LastError();
    if (error == kErrorNotFound || error == kErrorPathNotFound) return;
    const HRESULT hr = HResultFromSystemError(error);
    throw StatusError{
        FailWith(hr, u"The folder %s cannot be read: %s", folder, Sentence(ReasonOf(hr)))};
  }
  for (const FolderEntry& entry : entries) {
    if (!entry.is_folder) paths->push_back(folder + entry.name);
  }
}

// An older locator needs its companion; of its kind of data only these are known.
bool IsLegacyLocator(const String& path) {
  constexpr std::u16string_view kLetters = u"xaptrndlcso";
  return IsLegacyIndexFile(path) && kLetters.find(ToLower(path.back())) != kLetters.npos &&
         FileExists(LegacyCompanionFile(path));
}

// One file by its name.
String FindFile(const String& folder, std::u16string_view name) {
  if (folder.empty()) return {};
  const String exact = folder + String(name);
  if (FileExists(exact)) return exact;
  StringArray found;
  AddMatchingFiles(folder, name, &found);
  return found.empty() ? String() : found[0];
}

}  // namespace

std::u16string_view StripOwnerPrefix(std::u16string_view name) {
  const String prefix = GetUserName() + u".";
  const bool is_own =
      name.size() > prefix.size() && CompareNoCase(name.substr(0, prefix.size()), prefix) == 0;
  return is_own ? name.substr(prefix.size()) : name;
}

StringArray LocatorFileSet::ListAll(int32_t kind) const {
  LocatorFolders folders = folders_;
  if (IsSameFolder(folders.user, folders.system)) folders.user.clear();
  if (IsSameFolder(folders.workspace, folders.system) ||
      IsSameFolder(folders.workspace, folders.user)) {
    folders.workspace.clear();
  }
  StringArray paths;
  if (kind != ILocatorWorkspace::kStyles) {
    AddMatchingFiles(folders.workspace, u"*.loc", &paths);
    StringArray older;
    AddMatchingFiles(folders.workspace, u"*", &older);
    std::copy_if(older.begin(), older.end(), std::back_inserter(paths), IsLegacyLocator);
    AddMatchingFiles(folders.user, u"*.loc", &paths);
    AddMatchingFiles(folders.system, u"*.loc", &paths);
  }
  if (kind != ILocatorWorkspace::kLocators) {
    AddMatchingFiles(folders.user, u"*.lot", &paths);
    AddMatchingFiles(folders.system, u"*.lot", &paths);
  }
  return paths;
}

String LocatorFileSet::FindNamed(int32_t kind, std::u16string_view name) const {
  if (!FileSystemPath::IsPlainName(name)) return {};
  if (kind != ILocatorWorkspace::kStyles && IsLegacyIndexFile(name)) {
    const String path = FindFile(folders_.workspace, name);
    if (!path.empty() && IsLegacyLocator(path)) return path;
  }
  const std::u16string_view own_name = StripOwnerPrefix(name);
  for (const auto& [other_kind, extension] :
       {std::pair{ILocatorWorkspace::kStyles, u".loc"}, {ILocatorWorkspace::kLocators, u".lot"}}) {
    if (kind == other_kind) continue;
    String path = FindFile(folders_.workspace, String(name) + extension);
    if (path.empty() && own_name != name) {
      path = FindFile(folders_.user, String(own_name) + extension);
    }
    if (path.empty()) path = FindFile(folders_.system, String(name) + extension);
    if (!path.empty()) return path;
  }
  return {};
}

}  // namespace Vrel
