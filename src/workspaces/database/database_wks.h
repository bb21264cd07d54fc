// What the locator workspaces of databases have in common. They list and open their locators
// together; a single one by its name they refuse, and with it nearly all that changes one.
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

  // Hosts see no names here, only opened locators.
  Entries ListEntries(int32_t kind, std::u16string_view category, bool with_properties) final;
  Entry FindEntry(int32_t type, const String& qualified_name) final;
  // Whether a record has the name under which a new one would store its index.
  bool Exists(const String& qualified_name, const LocInfoBase* renamed) final;
  // By a file beside that of the database: the index is a table, and a second one of its name would
  // empty the first.
  std::unique_ptr<PathClaim> ClaimName(const String& qualified_name) final;
  void RenameEntry(LocInfoBase* entry, const String& new_name) final;
  // The metadata and the index table.
  void DeleteDependents(const String& qualified_name) override;
  ComPtr<IWorkspace> GetWorkspace() final { return workspace_; }

  const ComPtr<IWorkspace> workspace_;

 private:
  // As the store would write the name of a new locator.
  String GetNewSafeName(const String& qualified_name);
};

// As locators store it; empty when the name has no such form.
String DescribeDatabase(ILocatorWorkspace* workspace);

}  // namespace Vrel

#endif  // WORKSPACES_DATABASE_DATABASE_WKS_H_
