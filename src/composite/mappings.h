// What the fields of a composite locator are called in one of its participants, and back.
//
//   Mappings input;
//   input.Add(u"Address", u"Street");
//   input.Lookup(u"ADDRESS");                          // "Street": letter case does not count
//   input.Lookup(u"City");                             // "City"
#ifndef COMPOSITE_MAPPINGS_H_
#define COMPOSITE_MAPPINGS_H_

#include <map>

#include "module/values/texts.h"
#include "platform/com/com.h"

namespace Vrel {

struct IPropertySet;

class Mappings {
 public:
  // Of two pairs with the same `from`, the first one counts.
  void Add(std::u16string_view from, std::u16string_view to);
  bool KeepsNames() const { return keeps_names_; }  // most locators call their fields alike

  // The name itself when there is no pair for it. Lives as long as the name and the table.
  const char16_t* Lookup(const char16_t* name) const;

  // A copy of the set with the names of the table. `first` is a table that is asked before this one, and may be null.
  HRESULT Apply(IPropertySet* input, IPropertySet** out, const Mappings* first = nullptr) const;

 private:
  const String* Find(std::u16string_view name) const;

  std::map<String, String, LessNoCase> pairs_;
  bool keeps_names_ = true;
};

}  // namespace Vrel

#endif  // COMPOSITE_MAPPINGS_H_
