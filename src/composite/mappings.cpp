/*
 * Translates the names in a property set through a table of pairs. While pairs are added, a flag
 * records whether one of them changes a name; Apply reads it to hand back a plain copy without
 * walking the names.
 */
#include "composite/mappings.h"

#include <utility>

#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"

namespace Vrel {

// The flag compares exactly, so "city" to "City" counts as a change although Find ignores case.
void Mappings::Add(std::u16string_view from, std::u16string_view to) {
  pairs_.emplace(from, to);
  keeps_names_ = keeps_names_ && from == to;
}

const String* Mappings::Find(std::u16string_view name) const {
  const auto at = pairs_.find(name);
  return at != pairs_.end() ? &at->second : nullptr;
}

const char16_t* Mappings::Lookup(const char16_t* name) const {
  const String* found = Find(ViewOf(name));
  return found ? found->c_str() : name;
}

HRESULT Mappings::Apply(IPropertySet* input, IPropertySet** out, const Mappings* first) const {
  return GuardOut(out, [&] {
    if (!input) return S_OK;
    ComPtr<IPropertySet> copy;
    Variant names, values;
    Check(CopyPropertySet(input, copy.Out()));
    if (KeepsNames() && (!first || first->KeepsNames())) return copy.CopyTo(out);
    Check(copy->GetAllProperties(names.Out(), values.Out()));
    if (names.Kind() != (VT_ARRAY | VT_BSTR)) return copy.CopyTo(out);
    auto* name = static_cast<BSTR*>(SafeArrayAccessData(names.Get().parray));
    for (uint32_t i = 0, n = SafeArrayCount(names.Get().parray); i < n; ++i) {
      // A hit in `first` hides this table's pair for the same name.
      const String* found = first ? first->Find(ViewOf(name[i])) : nullptr;
      if (!found) found = Find(ViewOf(name[i]));
      // The array owns its strings, so the old one is freed and the new one handed over.
      if (found) SysFreeString(std::exchange(name[i], BString(*found).Detach()));
    }
    Check(copy->SetProperties(names, values));
    return copy.CopyTo(out);
  });
}

}  // namespace Vrel
