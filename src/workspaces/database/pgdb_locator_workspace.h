// The locators of a local geodatabase, in two of its tables:
//
//   GDB_Locators           ID, Name, Category, Type (1 locator, 0 style), Description
//   GDB_LocatorProperties  PropId, LocName, PropName, PropValue, PropOrdNo (their order)
//
// A property with several texts has a row for each. The workspace refuses changes.
#ifndef WORKSPACES_DATABASE_PGDB_LOCATOR_WORKSPACE_H_
#define WORKSPACES_DATABASE_PGDB_LOCATOR_WORKSPACE_H_

#include "workspaces/database/database_wks.h"

namespace Vrel {

class PGDBLocatorWorkspace final : public DatabaseWks {
 public:
  explicit PGDBLocatorWorkspace(IWorkspace* workspace) : DatabaseWks(workspace) {}

  HRESULT GetIndexTableNameForLocator(const char16_t* name, BSTR* out) override;
  HRESULT GetMaxNameLength(int32_t* units) override;

  // The entry writes the two tables although the workspace itself refuses changes.
  Entry NewEntry() override;

 protected:
  Entries ReadEntries(int32_t kind, std::u16string_view category) override;
  StringArray ListIndexTables() override;  // the two tables too
  void CheckCanModify() override;
  String GetOwnerName() override { return {}; }

  const char16_t* GetErrorSource() const override {
    return u"\"vrelLocation.PGDBLocatorWorkspace\"";
  }

 private:
  class PGDBLocInfo;
};

}  // namespace Vrel

#endif  // WORKSPACES_DATABASE_PGDB_LOCATOR_WORKSPACE_H_
