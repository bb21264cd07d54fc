// Changes of a locator run one after the other. Its entry and its definition change together: the
// locator has the old ones or the new ones, never one of each.
//
//   const LocatorClaim claim(folder, u"Streets");
//   const auto kept = std::make_shared<KeptFiles>(folder, u"Streets");
//   undo.Add([=] { kept->Restore(); });
//   … write Streets.loc and Streets.loc.xml …
//   undo.Keep();
//
// The claim is the file "Streets.saving". The old files are kept as "Streets.old=loc" and
// "Streets.old=xml", and count as long as the first one is there. After a process was killed Finish
// brings them back.
#ifndef WORKSPACES_FOLDER_KEPT_FILES_H_
#define WORKSPACES_FOLDER_KEPT_FILES_H_

#include "platform/core/text.h"
#include "platform/system/file_place.h"
#include "platform/system/files.h"

namespace Vrel {

// While it lives nobody else saves, deletes or renames the locator or gives it another index, in
// whatever process. Look its entry up again: until then somebody may have changed it.
class LocatorClaim {
 public:
  // The folder ends with a separator. Waits for others, but not for long: then it throws
  // E_ACCESSDENIED, and a sentence says why. A folder where nothing can be written has no claims:
  // there the change itself fails.
  LocatorClaim(const String& folder, const String& name);

  static String GetPath(const String& folder, const String& name);

 private:
  PathClaim claim_;
};

class KeptFiles {
 public:
  // For the holder of the claim. Throws a StatusError when the files cannot be kept.
  KeptFiles(const String& folder, const String& name);
  ~KeptFiles();
  KeptFiles(const KeptFiles&) = delete;
  KeptFiles& operator=(const KeptFiles&) = delete;

  void Restore();

  // Undoes the change for which `file` is the claim, unless its process still runs.
  static void Finish(const String& folder, const String& file);

 private:
  const String path_;        // of the locator's files, without their extensions
  const FilePlace kept_[2];  // the copies
};

}  // namespace Vrel

#endif  // WORKSPACES_FOLDER_KEPT_FILES_H_
