// Who a locator is and where it is stored, as the workspace that opens it says.
//
//   class CompletingLocator final : public WithFaces<StoredLocator, ILocator, ILocatorImpl, …> {
#ifndef LOCATORS_BASE_STORED_LOCATOR_H_
#define LOCATORS_BASE_STORED_LOCATOR_H_

#include <mutex>

#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_dataset.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "module/com/unknown.h"
#include "platform/core/text.h"

namespace Vrel {

class StoredLocator : public WithFaces<Unknown, ILocatorDataset, ILocatorDatasetImpl> {
 public:
  HRESULT GetLocatorName(ILocatorName** out) override;
  HRESULT GetLocatorWorkspace(ILocatorWorkspace** out) override;
  HRESULT SetLocatorWorkspaceName(ILocatorWorkspaceName* name) override;

 protected:
  using WithFaces::WithFaces;
  StoredLocator(const StoredLocator& other);

  // Threads that share a locator take turns: each call holds the lock while it uses the locator's
  // state, and may make further calls. It is not held while a host's tracker is asked, nor while
  // another locator is, but for the participants of a composite one. Brokers hold it for a whole
  // table, too. Remote and completing locators do not take it.
  using Turn = std::lock_guard<std::recursive_mutex>;
  mutable std::recursive_mutex lock_;

  // Takes over the name, description and category of another one. Throws a StatusError.
  void CopyIdentity(ILocator* source);

  String name_;
  String category_;
  String description_;
  bool is_style_ = false;
  ComPtr<ILocatorWorkspaceName> workspace_name_;  // may be null
};

}  // namespace Vrel

#endif  // LOCATORS_BASE_STORED_LOCATOR_H_
