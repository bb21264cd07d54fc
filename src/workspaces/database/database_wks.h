// The base of the locator workspaces over databases. They list and open all their locators at once;
// they refuse to look one up by its name, and so nearly every change.
#ifndef WORKSPACES_DATABASE_DATABASE_WKS_H_
#define WORKSPACES_DATABASE_DATABASE_WKS_H_

#include "interfaces/workspaces/folder/local_locator_workspace.h"
#include "platform/data/workspace.h"
#include "workspaces/entries/loc_wks.h"

namespace Vrel {

class DatabaseWks : public WithFaces<LocWks, IDatabaseLocatorWorkspace> {
 public:
  HRESULT GetDatabaseWorkspace(IWorkspace** out) override;
  HRESULT GetLocatorWorkspaceName(ILocatorWorkspaceName** out) override;
  HRESULT GetIndexTableNames(IEnumBSTR** out) override;  // of the address locators

 protected:
  explicit DatabaseWks(IWorkspace* workspace) : workspace_(workspace) {}

  // All locators and styles of an ILocatorWorkspace::Kind and category, with their properties.
  virtual Entries ReadEntries(int32_t kind, std::u16string_view category) = 0;
  virtual StringArray ListIndexTables();

  // Empty unless `with_properties`: hosts get opened locators here, no list of names.
  Entries ListEntries(int32_t kind, std::u16string_view category, bool with_properties) final;
  Entry FindEntry(int32_t type, const String& qualified_name) final;
  // Whether a record has the name under which a new one would store its index.
  bool Exists(const String& qualified_name, const LocInfoBase* renamed) final;
  // Claims the name by a file beside the database: making an index table under a name that exists
  // would empty the old table.
  std::unique_ptr<PathClaim> ClaimName(const String& qualified_name) final;
  void RenameEntry(LocInfoBase* entry, const String& new_name) final;
  // The metadata and the index table.
  void DeleteDependents(const String& qualified_name) override;
  ComPtr<IWorkspace> GetWorkspace() final { return workspace_; }

  const ComPtr<IWorkspace> workspace_;

 private:
  // The form in which the store would write the name of a new locator.
  String GetNewSafeName(const String& qualified_name);
};

// The description of the database that its locators store. Throws when its name has no such form.
String DescribeDatabase(ILocatorWorkspace* workspace);

}  // namespace Vrel

#endif  // WORKSPACES_DATABASE_DATABASE_WKS_H_
