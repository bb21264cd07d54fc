// Gives the files of a locator a second name while it is renamed. So it is always complete: by its
// old name until its entry is renamed, by the new one from then on.
//
//   const SecondNames names(folder, u"Streets", u"Roads");
//   … rename the index and the definition, then the entry …
//
// The destructor keeps the names that match the entry; after a process was killed Finish does that,
// told by the file "Streets=Roads.renaming". On file systems without hard links, and where a file
// of another locator has the new name, the files are missing for others until the entry is renamed.
#ifndef WORKSPACES_FOLDER_SECOND_NAMES_H_
#define WORKSPACES_FOLDER_SECOND_NAMES_H_

#include "platform/core/text.h"
#include "platform/system/files.h"

namespace Vrel {

class SecondNames {
 public:
  // The folder ends with a separator, or is empty.
  SecondNames(const String& folder, const String& old_name, const String& new_name);
  ~SecondNames();
  SecondNames(const SecondNames&) = delete;
  SecondNames& operator=(const SecondNames&) = delete;

  // Ends the rename for which `file` is the claim, unless its process still runs.
  static void Finish(const String& folder, const String& file);

 private:
  const String folder_, old_name_, new_name_;
  PathClaim claim_;
};

}  // namespace Vrel

#endif  // WORKSPACES_FOLDER_SECOND_NAMES_H_
