#include "workspaces/folder/second_names.h"

#include <sys/stat.h>
#include <unistd.h>

#include "platform/system/file_place.h"
#include "storage/locator/locator_storage.h"

namespace Vrel {

namespace {

constexpr std::u16string_view kRenaming = u".renaming";
constexpr char16_t kBecomes = u'=';  // in no name of a locator

bool HasEntry(const String& path) {
  return FileExists(path + u".loc") || FileExists(path + u".lot");
}

// Names of one file, or of one link. On a file system that ignores letter case both spellings may find
// the file's only name.
bool AreTwoNames(const String& a, const String& b) {
  struct stat first, second;
  return lstat(NativePath(a).c_str(), &first) == 0 && lstat(NativePath(b).c_str(), &second) == 0 &&
         first.st_dev == second.st_dev && first.st_ino == second.st_ino && first.st_nlink > 1;
}

// Deletes a name only when the file has another one.
void KeepOneName(const String& old_path, const String& new_path) {
  const bool is_new = HasEntry(new_path);
  if (HasEntry(old_path) == is_new) return;
  for (const char16_t* extension : kFilesBesideEntry) {
    const String needed = (is_new ? new_path : old_path) + extension,
                 other = (is_new ? old_path : new_path) + extension;
    if (!FileExists(needed)) {  // without second names the files are renamed one after the other
      MoveFile(other, needed, /*replace=*/false);
      continue;
    }
    if (AreTwoNames(needed, other)) DeleteFile(other);
  }
}

}  // namespace

SecondNames::SecondNames(const String& folder, const String& old_name, const String& new_name)
    : folder_(folder), old_name_(old_name), new_name_(new_name) {
  // Deletes leftovers under the new name, which Finish would take for this locator's files.
  for (const char16_t* extension : kFilesBesideEntry) {
    if (!FileExists(folder + old_name + extension)) DeleteFile(folder + new_name + extension);
  }
  // Two long names may not fit into one file name: then the second names stay after a kill.
  claim_.Take(folder + old_name + kBecomes + new_name + String(kRenaming));
  for (const char16_t* extension : kFilesBesideEntry) {
    const FilePlace old(NativePath(folder + old_name + extension));
    FilePlace(NativePath(folder + new_name + extension)).Do([&](int there, const char* name) {
      return old.Do(linkat, there, name, 0);  // also where there is no such file
    });
  }
}

// Without memory the second names stay.
SecondNames::~SecondNames() {
  Guard([&] { KeepOneName(folder_ + old_name_, folder_ + new_name_); });
}

void SecondNames::Finish(const String& folder, const String& file) {
  const size_t middle = file.find(kBecomes);
  PathClaim claim;
  if (middle == String::npos || !file.ends_with(kRenaming) || !claim.TakeOver(folder + file)) {
    return;
  }
  const String new_name = file.substr(middle + 1, file.size() - kRenaming.size() - middle - 1);
  KeepOneName(folder + file.substr(0, middle), folder + new_name);
}

}  // namespace Vrel
