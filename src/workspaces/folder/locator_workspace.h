// The locators and locator styles that are files in a folder, or in the default folders: the user's
// own, where new ones go, and the one that came with the installation.
//
//   ComPtr<LocatorWorkspace> town = LocatorWorkspace::Open(u"/data/town");
//   ComPtr<LocatorWorkspace> defaults = LocatorWorkspace::Open(u"");
//
// Files of the locator N, all in one folder and under one name:
//   N.loc        its entry (locator_file.h); N.lot is that of a style
//   N.loc.xml    its definition and metadata
//   N.lox        its index, N.locb what was compiled from its definition
//   n.adding     only while it is being made: reserves the name
//   N.saving     only while somebody changes it (kept_files.h)
//   N=M.renaming only while it gets the name M (second_names.h)
//
// In the default workspace the locators of the user's folder are named "<user>.N".
#ifndef WORKSPACES_FOLDER_LOCATOR_WORKSPACE_H_
#define WORKSPACES_FOLDER_LOCATOR_WORKSPACE_H_

#include "interfaces/workspaces/folder/local_locator_workspace.h"
#include "workspaces/entries/loc_wks.h"
#include "workspaces/folder/locator_file_set.h"
#include "workspaces/folder/style_files.h"

namespace Vrel {

class LocatorWorkspace final : public WithFaces<LocWks, ILocalLocatorWorkspace> {
 public:
  // Style files of the folder that came with the installation are read with `read_styles`.
  explicit LocatorWorkspace(LocatorFolders folders, StyleReader read_styles = nullptr)
      : folders_(std::move(folders)), read_styles_(read_styles) {}
  // Throws E_FAIL for a path that is no folder.
  static ComPtr<LocatorWorkspace> Open(std::u16string_view path);

  HRESULT GetFolderPath(BSTR* out) override;  // empty for the default workspace
  HRESULT GetLocatorWorkspaceName(ILocatorWorkspaceName** out) override;
  HRESULT GetIndexTableName(const char16_t* name, BSTR* out) override;  // the path of the ".lox"
  // Claims the locator. Databases store metadata, too, but look up no locator that could be claimed.
  HRESULT PutMetadata(const char16_t* name, IPropertySet* metadata) override;

  // The styles of style files are listed last.
  HRESULT GetLocatorNames(int32_t kind, const char16_t* category, IEnumLocatorName** out) override;
  HRESULT GetLocators(int32_t kind, const char16_t* category, IEnumLocator** out) override;
  HRESULT GetLocatorStyle(const char16_t* name, ILocatorStyle** out) override;
  HRESULT HasCompleterFormat(const char16_t* name, VARIANT_BOOL* out) override;

  std::unique_ptr<PathClaim> ClaimName(const String& qualified_name) override;
  // Of the claim on a new name. The folder ends with a separator.
  static String GetClaimPath(const String& folder, std::u16string_view qualified_name);
  // Puts a composite in the place of another one: any other locator stays, and has files that could be lost. At each
  // moment others find the old one or the new one.
  void ReplaceLocator(const String& name, ILocator* locator, IPropertySet* properties);

 protected:
  Entries ListEntries(int32_t kind, std::u16string_view category, bool with_properties) override;
  Entry FindEntry(int32_t type, const String& qualified_name) override;
  Entry NewEntry() override;
  // Unreadable entry files count, too. The default workspace checks the bare name in both folders.
  bool Exists(const String& qualified_name, const LocInfoBase* renamed) override;
  void FinishChanges() override;
  std::shared_ptr<void> ClaimChange(const LocInfoBase& entry, const String& new_name) override;
  void KeepFiles(const LocInfoBase& entry, UndoSteps* undo) override;
  std::shared_ptr<void> GiveSecondNames(const LocInfoBase& entry, const String& new_name) override;
  std::unique_ptr<IndexReplacement> ReplaceIndex(const LocInfoBase& entry) override;
  void RenameEntry(LocInfoBase* entry, const String& new_name) override;
  void DeleteDependents(const String& qualified_name) override;
  String GetOwnerName() override;
  String GetPlace() const override;
  // "Old.mxs" is the whole name of an older locator.
  void SplitQualifiedName(std::u16string_view text, String* owner, String* name) const override;
  ComPtr<IWorkspace> GetWorkspace() override;
  ComPtr<IWorkspace> GetMetadataWorkspace(String* name) override;

  const char16_t* GetErrorSource() const override { return u"\"vrelLocation.LocatorWorkspace\""; }

 private:
  // The path of the entry, empty when there is none. If its locator lacks a file or is claimed,
  // finishes what a killed process has left, and looks again.
  String FindWhole(int32_t kind, const String& qualified_name);
  // Where the files of a locator lie: beside its entry, under the entry's spelling of the name;
  // those of one without an entry where a new one would be.
  struct Files {
    String folder, name;
    String operator+(const char16_t* extension) const { return folder + name + extension; }
  };
  Files FindFiles(const String& qualified_name) const;

  std::vector<ComPtr<ILocator>> ListStylesOfFiles(int32_t kind, std::u16string_view category) const;

  const LocatorFolders folders_;
  const StyleReader read_styles_;
};

}  // namespace Vrel

#endif  // WORKSPACES_FOLDER_LOCATOR_WORKSPACE_H_
