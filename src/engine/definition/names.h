// Lists of names, such as the fields of a locator definition.
//
//   StringArray fields = ItemsOf(definition, &IConfiguration::GetFieldNames);
//   int32_t city = FindName(fields, u"CITY");                   // by its place; letter case aside
#ifndef ENGINE_DEFINITION_NAMES_H_
#define ENGINE_DEFINITION_NAMES_H_

#include <functional>

#include "interfaces/engine/definition/configuration.h"
#include "module/core/basic_enumerator.h"

namespace Vrel {

namespace LE {

inline bool IsSameName(std::u16string_view a, std::u16string_view b) {
  // Most names differ in their first letter.
  return a.size() == b.size() && (a.empty() || ToUpper(a[0]) == ToUpper(b[0])) &&
         CompareNoCase(a, b) == 0;
}

// The first item of a list whose name is this one, or null. `name_of` is the member that holds it.
template <class List, class Name>
auto* FindByName(List& items, Name name_of, std::u16string_view name) {
  for (auto& item : items) {
    if (IsSameName(std::invoke(name_of, item), name)) return &item;
  }
  return static_cast<decltype(&*items.begin())>(nullptr);
}

// -1 when it is not there.
inline int32_t FindName(const StringArray& names, std::u16string_view name) {
  for (size_t i = 0; i < names.size(); ++i) {
    if (IsSameName(names[i], name)) return static_cast<int32_t>(i);
  }
  return -1;
}

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_NAMES_H_
