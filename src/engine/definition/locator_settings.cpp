#include "engine/definition/locator_settings.h"

#include <algorithm>

#include "platform/data/property_set.h"

namespace Vrel {

namespace LE {

HRESULT TrackedProperties::SetProperty(const char16_t* name, const Variant& value) {
  if (!set_) return E_INVALIDARG;
  Variant old;
  if (Succeeded(set_->GetProperty(name, old.Out())) && VariantEqual(old, value)) return S_OK;
  const bool is_new = std::ranges::none_of(
      changes_, [&](const String& other) { return CompareNoCase(other, ViewOf(name)) == 0; });
  if (is_new) changes_.emplace_back(ViewOf(name));
  return set_->SetProperty(name, value);
}

const SettingBase* TrackedProperties::Find(std::u16string_view name) const {
  const auto at = std::ranges::find(settings_, name, &SettingBase::Name);
  return at == settings_.end() ? nullptr : *at;
}

}  // namespace LE

}  // namespace Vrel
