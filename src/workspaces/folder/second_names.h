// The files of a locator under two names while it gets another one. So it is whole at every moment:
// by the old name until its entry is renamed, by the new one from then on.
//
//   const SecondNames names(folder, u"Streets", u"Roads");
//   … rename the index and the definition, then the entry …
//
// At the end, whatever has happened, the files have the name that the entry has. After a process was
// killed Finish does that: "Streets=Roads.renaming" is what it has left. On file systems without
// second names, and where a file of another locator has been left under the new name, others miss
// the files between their renaming and that of the entry.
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

  // Ends the rename that a file of the folder tells of, unless its process is still at it.
  static void Finish(const String& folder, const String& file);

 private:
  const String folder_, old_name_, new_name_;
  PathClaim claim_;
};

}  // namespace Vrel

#endif  // WORKSPACES_FOLDER_SECOND_NAMES_H_
