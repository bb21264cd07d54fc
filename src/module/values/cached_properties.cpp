/*
 * Keeps cached properties in step with the property set they are read from. They enter themselves
 * in the owner's list when constructed and leave it when destroyed, so the owner must outlive
 * them. Attach and SetProperty mark them stale.
 */
#include "module/values/cached_properties.h"

#include <algorithm>

namespace Vrel {

void CachedPropertySet::Attach(ComPtr<IPropertySet> set) {
  set_ = std::move(set);
  for (CachedPropertyBase* property : properties_) {
    property->Reset();
    property->state_ = CachedPropertyBase::kStale;
  }
}

HRESULT CachedPropertySet::SetProperty(const char16_t* name, const Variant& value) {
  if (!set_) return E_INVALIDARG;
  Variant old;
  // An equal value is neither written nor noted as a change, and the caches stay valid.
  if (Succeeded(set_->GetProperty(name, old.Out())) && VariantEqual(old, value)) return S_OK;
  const auto is_this = [&](const String& other) { return CompareNoCase(other, ViewOf(name)) == 0; };
  // Each changed name is listed once, whatever its letter case.
  if (std::ranges::none_of(changes_, is_this)) changes_.emplace_back(ViewOf(name));
  for (CachedPropertyBase* property : properties_) {
    if (is_this(property->name_)) property->state_ = CachedPropertyBase::kStale;
  }
  return set_->SetProperty(name, value);
}

const CachedPropertyBase* CachedPropertySet::Find(std::u16string_view name) const {
  const auto at = std::ranges::find(properties_, name, &CachedPropertyBase::name_);
  // Letter case counts here, unlike in SetProperty.
  return at == properties_.end() ? nullptr : *at;
}

CachedPropertyBase::CachedPropertyBase(CachedPropertySet* owner, std::u16string_view name)
    : owner_(owner), name_(name) {
  owner->properties_.push_back(this);
}
CachedPropertyBase::~CachedPropertyBase() { std::erase(owner_->properties_, this); }

}  // namespace Vrel
