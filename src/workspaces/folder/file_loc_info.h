// The entry of a locator in a folder: one ".loc", ".lot" or older index file (locator_file.h).
//
//   FileLocInfo found(workspace, folders, path);
//   if (Failed(found.ReadFile(/*with_properties=*/false))) …               // none of ours
//
//   FileLocInfo made(workspace, folders);
//   made.SetType(LocInfoBase::kLocator);
//   made.SetName(u"Streets");
//   made.Create();
//
// All files of a locator lie in the folder of its entry; a new one in the default workspace lies in
// the user's.
#ifndef WORKSPACES_FOLDER_FILE_LOC_INFO_H_
#define WORKSPACES_FOLDER_FILE_LOC_INFO_H_

#include "platform/system/privacy.h"
#include "workspaces/entries/loc_wks.h"
#include "workspaces/folder/locator_file_set.h"

namespace Vrel {

class FileLocInfo final : public LocInfoBase {
 public:
  // A new one, or that of an existing file.
  FileLocInfo(LocWks* workspace, const LocatorFolders& folders, const String& path = {});

  // E_FAIL for a file that is no entry; another code for one that cannot be read.
  HRESULT ReadFile(bool with_properties);
  String GetPath() const;  // of its file
  NamedBy GetNamer() const override { return namer_; }

  void CheckCanStore() override;
  void Create() override;
  void Save() override;
  void Delete() override;

 protected:
  String GetWorkspaceDescription() const override;
  String GetDefaultPath() const override;
  ComPtr<ILocatorImpl> ReadStyle() const override;

 private:
  void Write();
  void CheckWritten(HRESULT hr) const;  // throws with a sentence for the user
  // Locators in the user's folder belong to the user, all others have no owner.
  void UpdateOwner();

  const LocWks* const workspace_;
  const LocatorFolders folders_;
  const String path_;    // empty for a new one
  const String folder_;  // with a separator at its end
  NamedBy namer_ = OnBehalfOf::Current();
};

}  // namespace Vrel

#endif  // WORKSPACES_FOLDER_FILE_LOC_INFO_H_
