// The library behind classic locators in an enterprise database: as the local one, and it knows who
// may use a locator.
//
//   auto library = CreateObject<IRulLocatorLibrary>(kRulLocatorLibClass);
//   HRESULT hr = library->SetConnection(workspace);             // before any other call
#ifndef CLASSIC_ENGINE_RUL_LOCATOR_LIB_H_
#define CLASSIC_ENGINE_RUL_LOCATOR_LIB_H_

#include "classic/engine/local_locator_lib.h"
#include "workspaces/database/qo_conn.h"

namespace Vrel {

class RulLocatorLib final : public WithFaces<LocalLocatorLib, IRulLocatorLibrary> {
 public:
  explicit RulLocatorLib(IUnknown* outer = nullptr) : WithFaces(outer) {}

  HRESULT SetConnection(IWorkspace* workspace) override;
  HRESULT ChangePrivileges(IPropertySet* properties, VARIANT_BOOL grant,
                           const char16_t* user) override;
  // The privileges on the table that holds the locator's index. E_INVALIDARG without such a table.
  HRESULT GetPrivileges(IPropertySet* properties, int32_t* out) override;

 protected:
  GUID ClassIdentifier() const override { return kRulLocatorLibClass; }
  const char16_t* GetErrorSource() const override {
    return u"\"vrelLocation.DatabaseLocatorWorkspace\"";
  }

 private:
  QoConn connection_;
};

}  // namespace Vrel

#endif  // CLASSIC_ENGINE_RUL_LOCATOR_LIB_H_
