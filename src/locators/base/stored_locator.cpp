/*
 * Keeps the identity of a locator and the workspace it is stored in, and hands them out under the
 * locator's lock. A turn also makes what is opened meanwhile count as named by the file the
 * locator came from.
 */
#include "locators/base/stored_locator.h"

#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "module/values/objects.h"
#include "platform/core/values.h"

namespace Vrel {

void StoredLocator::TakeOver(const StoredLocator& other) {
  // Locks only the source. The mutex itself cannot be copied, so just the file is taken from its
  // lock.
  const Turn turn(other.lock_);
  lock_.file = other.lock_.file;
  name_ = other.name_;
  category_ = other.category_;
  description_ = other.description_;
  display_name_ = other.display_name_;
  is_style_ = other.is_style_;
  workspace_name_ = other.workspace_name_;
}

HRESULT StoredLocator::GetLocatorName(ILocatorName** out) {
  return InTurn(out, [&] {
    // Each call fills a new name object, so renaming it does not rename the locator.
    ComPtr<ILocatorName> name;
    Check(CreateInstance(kLocatorNameClass, name.Out()));
    Check(name->SetName(name_.c_str()));
    Check(name->SetDescription(description_.c_str()));
    Check(name->SetCategory(category_.c_str()));
    Check(name->SetStyleFlag(ToVariantBool(is_style_)));
    Check(name->SetWorkspaceName(workspace_name_.Get()));
    return name.CopyTo(out);
  });
}

HRESULT StoredLocator::GetLocatorWorkspace(ILocatorWorkspace** out) {
  const Turn turn(lock_);
  if (!out) return E_POINTER;
  *out = nullptr;
  return workspace_name_ ? OpenName(workspace_name_.Get(), out) : E_UNEXPECTED;
}

HRESULT StoredLocator::SetLocatorWorkspaceName(ILocatorWorkspaceName* name) {
  const Turn turn(lock_);
  if (!name) return E_INVALIDARG;
  workspace_name_ = ComPtr(name);
  return S_OK;
}

NamedBy NamerOf(ILocator* locator) {
  const auto* const stored = dynamic_cast<const StoredLocator*>(locator);
  // A locator of another class has no file of its own here, so whoever is current answers for it.
  return stored ? stored->lock_.file : OnBehalfOf::Current();
}

// All three texts are read before the first is stored, so a failing source leaves the identity
// unchanged. The display name is not taken over.
void StoredLocator::CopyIdentity(ILocator* source) {
  BString name, description, category;
  Check(source->GetName(name.Out()));
  Check(source->GetDescription(description.Out()));
  Check(source->GetCategory(category.Out()));
  const Turn turn(lock_);  // not while the other one is asked
  name_ = name.Str();
  description_ = description.Str();
  category_ = category.Str();
}

}  // namespace Vrel
