// The connection of an enterprise database, and the form in which it stores a locator's properties.
#ifndef WORKSPACES_DATABASE_QO_CONN_H_
#define WORKSPACES_DATABASE_QO_CONN_H_

#include "platform/client/locators.h"
#include "platform/com/com.h"
#include "platform/data/workspace.h"

namespace Vrel {

struct IPropertySet;

// Keeps the workspace open. Members throw a StatusError.
class QoConn {
 public:
  // E_NOINTERFACE for a workspace of another kind; a closed one gives the code of the failure.
  void SetConnection(IWorkspace* workspace);

  QO_Connection* Handle() const { return handle_; }
  const ComPtr<IClientConnection>& Workspace() const { return workspace_; }
  // Leaves the text of a failed call for the host. 0 is no failure.
  void Check(int32_t error) const;

 private:
  ComPtr<IClientConnection> workspace_;
  QO_Connection* handle_ = nullptr;
};

// Texts only, cut to 254 units; names of 32 units and more are left out. Secrets are encrypted,
// E_FAIL when they cannot be.
void SetLocatorInfoProperties(IPropertySet* properties, QO_LocatorInfo* record);
void GetLocatorInfoProperties(const QO_LocatorInfo& record, IPropertySet* properties);

}  // namespace Vrel

#endif  // WORKSPACES_DATABASE_QO_CONN_H_
