// Who a locator is and where it is stored, as the workspace that opens it says.
//
//   class CompletingLocator final
//       : public IdentityMembers<WithFaces<StoredLocator, ILocator, ILocatorImpl, …>> {
#ifndef LOCATORS_BASE_STORED_LOCATOR_H_
#define LOCATORS_BASE_STORED_LOCATOR_H_

#include <mutex>

#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_dataset.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "module/com/unknown.h"
#include "platform/core/values.h"
#include "platform/system/privacy.h"

namespace Vrel {

class StoredLocator : public WithFaces<Unknown, ILocatorDataset, ILocatorDatasetImpl> {
 public:
  HRESULT GetLocatorName(ILocatorName** out) override;
  HRESULT GetLocatorWorkspace(ILocatorWorkspace** out) override;
  HRESULT SetLocatorWorkspaceName(ILocatorWorkspaceName* name) override;

  // Who answers for what an open locator names: whoever has written the file from which it was made.
  friend NamedBy NamerOf(ILocator* locator);

 protected:
  using WithFaces::WithFaces;
  StoredLocator(const StoredLocator& other) : WithFaces(other) { TakeOver(other); }
  void TakeOver(const StoredLocator& other);  // all of it

  // Threads that share a locator take turns: each call holds the lock while it uses the locator's
  // state, and may make further calls. It is not held while a host's tracker is asked, nor while
  // another locator is, but for the participants of a composite one. Remote and completing locators take
  // it only here.
  // What a call opens is named by the file from which the locator was made.
  struct Lock : std::recursive_mutex {
    NamedBy file = OnBehalfOf::Current();
  };
  struct Turn {
    explicit Turn(Lock& lock) : guard(lock), by(lock.file) {}
    const std::lock_guard<std::recursive_mutex> guard;
    const OnBehalfOf by;
  };
  mutable Lock lock_;
  // For the members that hosts call: GuardOut and Guard in the caller's turn.
  template <class T, class Body>
  HRESULT InTurn(T* out, Body&& body) const {
    const Turn turn(lock_);
    return GuardOut(out, body);
  }
  template <class Body>
  HRESULT InTurn(Body&& body) const {
    const Turn turn(lock_);
    return Guard(body);
  }

  // Takes over the name, description and category of another one. Throws a StatusError.
  void CopyIdentity(ILocator* source);

  String name_;
  String category_;
  String description_;
  String display_name_;
  bool is_style_ = false;
  ComPtr<ILocatorWorkspaceName> workspace_name_;  // may be null
};

NamedBy NamerOf(ILocator* locator);

// The members of ILocator, ILocatorImpl and ILocatorDisplayName that tell who the locator is. Base
// offers those interfaces, or some of them, so the members are not marked as overrides. They refuse
// a null text by `kNoText`.
template <class Base, HRESULT kNoText = E_INVALIDARG>
class IdentityMembers : public Base {
 public:
  HRESULT GetName(BSTR* out) { return Tell(this->name_, out); }
  HRESULT GetDescription(BSTR* out) { return Tell(this->description_, out); }
  HRESULT GetCategory(BSTR* out) { return Tell(this->category_, out); }
  HRESULT GetDisplayName(BSTR* out) {
    const StoredLocator::Turn turn(this->lock_);
    return Tell(this->display_name_.empty() ? this->name_ : this->display_name_, out);
  }
  HRESULT SetName(const char16_t* text) { return Keep(text, &this->name_); }
  HRESULT SetDescription(const char16_t* text) { return Keep(text, &this->description_); }
  HRESULT SetCategory(const char16_t* text) { return Keep(text, &this->category_); }
  HRESULT SetDisplayName(const char16_t* text) {
    return Keep(text ? text : u"", &this->display_name_);
  }

 protected:
  using Base::Base;
  using WithFaces = IdentityMembers;  // by which derived classes call their base

 private:
  HRESULT Tell(const String& text, BSTR* out) const {
    const StoredLocator::Turn turn(this->lock_);
    return HandOut(text, out);
  }
  HRESULT Keep(const char16_t* text, String* out) {
    const StoredLocator::Turn turn(this->lock_);
    return Guard([&] { return text ? (*out = text, S_OK) : kNoText; });
  }
};

}  // namespace Vrel

#endif  // LOCATORS_BASE_STORED_LOCATOR_H_
