// The locators of an enterprise database: records that its client functions keep
// (platform/client/locators.h). New ones are the connected user's.
#ifndef WORKSPACES_DATABASE_DATABASE_LOCATOR_WORKSPACE_H_
#define WORKSPACES_DATABASE_DATABASE_LOCATOR_WORKSPACE_H_

#include "workspaces/database/database_wks.h"
#include "workspaces/database/qo_conn.h"

namespace Vrel {

class DatabaseLocatorWorkspace final : public DatabaseWks {
 public:
  // Throws a StatusError when the connection cannot be used.
  explicit DatabaseLocatorWorkspace(IWorkspace* workspace);

  // The records of the locators that a table was matched with.
  std::vector<QO_LocatorInfo> ListAttached(std::u16string_view table);
  // The one locator of a table, null when there is none.
  ComPtr<ILocator> OpenAttached(std::u16string_view table);

  HRESULT GetIndexTableName(const char16_t* name, BSTR* out) override;  // "user.Streets_lox"
  HRESULT GetMaxNameLength(int32_t* units) override;

 protected:
  Entries ReadEntries(int32_t kind, std::u16string_view category) override;
  Entry NewEntry() override;
  bool IsLocal() const override { return false; }
  String GetOwnerName() override { return connection_.Handle()->user; }
  // "database.owner.name"
  void SplitQualifiedName(std::u16string_view text, String* owner, String* name) const override;
  ComPtr<IWorkspace> GetMetadataWorkspace(String* name) override;

  GUID ClassIdentifier() const override { return Uuid("689E2885-F5ED-42E5-BEA0-5BC3E3FF95CD"); }
  const char16_t* GetErrorSource() const override {
    return u"\"vrelLocation.DatabaseLocatorWorkspace\"";
  }

 private:
  class DatabaseLocInfo;

  // With the connected user for a missing owner.
  String QualifyName(std::u16string_view name) const;

  QoConn connection_;
};

}  // namespace Vrel

#endif  // WORKSPACES_DATABASE_DATABASE_LOCATOR_WORKSPACE_H_
