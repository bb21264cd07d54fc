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
  keeps_names_ = keeps_names_ && from == to;
}

const String* Mappings::Find(std::u16string_view name) const {
  const auto at = std::lower_bound(pairs_.begin(), pairs_.end(), name, ByFrom());
  return at != pairs_.end() && CompareNoCase(at->first, name) == 0 ? &at->second : nullptr;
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
      const String* found = first ? first->Find(ViewOf(name[i])) : nullptr;
      if (!found) found = Find(ViewOf(name[i]));
      if (found) SysFreeString(std::exchange(name[i], BString(*found).Detach()));
    }
    Check(copy->SetProperties(names, values));
    return copy.CopyTo(out);
  });
}

}  // namespace Vrel
