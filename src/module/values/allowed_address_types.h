// The address types, such as "PointAddress", that a locator may answer with.
//
//   allowed.Parse(u"PointAddress,StreetAddress");
//   allowed.IsAllowed(u"pointaddress");                       // true
#ifndef MODULE_VALUES_ALLOWED_ADDRESS_TYPES_H_
#define MODULE_VALUES_ALLOWED_ADDRESS_TYPES_H_

#include <algorithm>

#include "platform/core/values.h"

namespace Vrel {

class CAllowedAddressTypesCollection {
 public:
  // Replaces the list. Null allows every type, a text without a name none.
  void Parse(const char16_t* text) {
    names_ = DelimitedList(ViewOf(text), u",", /*trim=*/false, /*drop_empty=*/true);
    text_ = text;
  }
  const BString& Text() const { return text_; }  // as it was given

  // Letter case does not count.
  bool IsAllowed(std::u16string_view type) const {
    return text_.IsNull() || std::ranges::any_of(names_, [&](const String& name) {
             return CompareNoCase(name, type) == 0;
           });
  }

 private:
  StringArray names_;
  BString text_;
};

}  // namespace Vrel

#endif  // MODULE_VALUES_ALLOWED_ADDRESS_TYPES_H_
