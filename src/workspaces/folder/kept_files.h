// Keeps the entry and the definition of a locator as they are while both change: the locator has the
// old ones or the new ones, never one of each.
//
//   const auto kept = std::make_shared<KeptFiles>(folder, u"Streets");
//   undo.Add([=] { kept->Restore(); });
//   … write Streets.loc and Streets.loc.xml …
//   undo.Keep();
//
// The old files are kept as "Streets.old=loc" and "Streets.old=xml", and count as long as the first
// one is there. After a process was killed Finish brings them back: "Streets.saving" says so.
#ifndef WORKSPACES_FOLDER_KEPT_FILES_H_
#define WORKSPACES_FOLDER_KEPT_FILES_H_

#include "platform/core/text.h"
#include "platform/system/files.h"

namespace Vrel {

class KeptFiles {
 public:
  // The folder ends with a separator. Throws a StatusError when the files cannot be kept. Waits for
  // another one who changes them, but not for long: then this does nothing.
  KeptFiles(const String& folder, const String& name);
  ~KeptFiles();
  KeptFiles(const KeptFiles&) = delete;
  KeptFiles& operator=(const KeptFiles&) = delete;

  void Restore();

  static String ClaimPath(const String& folder, const String& name);
  // Ends the change that a file of the folder tells of, unless its process is still at it.
  static void Finish(const String& folder, const String& file);

 private:
  const String path_;  // of the locator's files, without their extensions
  PathClaim claim_;
  bool is_first_;
};

}  // namespace Vrel

#endif  // WORKSPACES_FOLDER_KEPT_FILES_H_
