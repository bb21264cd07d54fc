#include "composite/mappings.h"

#include <algorithm>

#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

struct ByFrom {
  bool operator()(const std::pair<String, String>& a, std::u16string_view b) const {
    return CompareNoCase(a.first, b) < 0;
  }
  bool operator()(std::u16string_view a, const std::pair<String, String>& b) const {
    return CompareNoCase(a, b.first) < 0;
  }
};

}  // namespace

void Mappings::Add(std::u16string_view from, std::u16string_view to) {
  pairs_.emplace(std::upper_bound(pairs_.begin(), pairs_.end(), from, ByFrom()), from, to);
}

bool Mappings::KeepsNames() const {
  return std::ranges::all_of(pairs_, [](const auto& pair) { return pair.first == pair.second; });
}

const String* Mappings::Find(std::u16string_view name) const {
  const auto at = std::lower_bound(pairs_.begin(), pairs_.end(), name, ByFrom());
  return at != pairs_.end() && CompareNoCase(at->first, name) == 0 ? &at->second : nullptr;
}

const char16_t* Mappings::Lookup(const char16_t* name) const {
  const String* found = Find(ViewOf(name));
  return found ? found->c_str() : name;
}

HRESULT Mappings::Apply(IPropertySet* input, IPropertySet** out, const Mappings* first,
                        bool copy_objects) const {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (!input) return S_OK;
  if (KeepsNames() && (!first || first->KeepsNames())) return CopyPropertySet(input, out);
  return Guard([&] {
    Variant names, values;
    Check(input->GetAllProperties(names.Out(), values.Out()));
    if (names.Kind() == (VT_ARRAY | VT_BSTR)) {
      auto* name = static_cast<BSTR*>(SafeArrayAccessData(names.Get().parray));
      for (uint32_t i = 0, n = SafeArrayCount(names.Get().parray); i < n; ++i) {
        const String* found = first ? first->Find(ViewOf(name[i])) : nullptr;
        if (!found) found = Find(ViewOf(name[i]));
        if (!found) continue;
        BSTR renamed = BString(*found).Detach();
        SysFreeString(std::exchange(name[i], renamed));
      }
    }
    if (copy_objects && values.Kind() == (VT_ARRAY | VT_VARIANT)) {
      auto* value = static_cast<VARIANT*>(SafeArrayAccessData(values.Get().parray));
      for (uint32_t i = 0, n = SafeArrayCount(values.Get().parray); i < n; ++i) {
        if (value[i].vt != VT_UNKNOWN && !(value[i].vt & VT_ARRAY)) continue;
        Variant copy;
        Check(CloneValue(copy.Out(), value[i]));
        VariantClear(&value[i]);
        value[i] = copy.Detach();
      }
    }
    ComPtr<IPropertySet> set = NewPropertySet();
    Check(set->SetProperties(names, values));
    return set.CopyTo(out);
  });
}

}  // namespace Vrel
