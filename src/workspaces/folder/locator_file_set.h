// Finds the entry files of locators in the folders of a workspace.
//
//   for (const String& path : LocatorFileSet(folders).ListAll(ILocatorWorkspace::kBoth)) …
//   const String path = LocatorFileSet(folders).FindNamed(ILocatorWorkspace::kBoth, u"Streets");
#ifndef WORKSPACES_FOLDER_LOCATOR_FILE_SET_H_
#define WORKSPACES_FOLDER_LOCATOR_FILE_SET_H_

#include "platform/core/text.h"

namespace Vrel {

// Each ends with a separator, or is empty and not searched. A workspace over a folder has only the
// first, the default workspace the other two.
struct LocatorFolders {
  String workspace;
  String user;
  String system;

  // Where new locators go.
  const String& OfNew() const { return user.empty() ? workspace : user; }
};

// A name without the process's user and a dot in front.
std::u16string_view StripOwnerPrefix(std::u16string_view name);

class LocatorFileSet {
 public:
  explicit LocatorFileSet(LocatorFolders folders) : folders_(std::move(folders)) {}

  // Paths of the files of an ILocatorWorkspace::Kind. Styles are not listed in the first folder.
  StringArray ListAll(int32_t kind) const;
  // The path of a locator or style by its name, empty when there is none. In the user's folder
  // names begin with the user's own and a dot; the files do not. Letter case does not count, but
  // the exact spelling wins.
  String FindNamed(int32_t kind, std::u16string_view name) const;

 private:
  LocatorFolders folders_;
};

}  // namespace Vrel

#endif  // WORKSPACES_FOLDER_LOCATOR_FILE_SET_H_
