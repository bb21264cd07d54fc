// Classes that stored texts name: by programmatic identifier, "vrelMorvex.GxFilterTables", or by
// class identifier, "{7504221A-…}".
#ifndef MODULE_VALUES_CLASS_TEXTS_H_
#define MODULE_VALUES_CLASS_TEXTS_H_

#include "platform/com/com.h"

namespace Vrel {

struct IArray;
struct IPropertySet;

// A programmatic identifier of another product line, which begins otherwise, leads to the "vrel"
// class that is named the same from the first "." on. No such class: the error of CLSIDFromString.
HRESULT ClsidFromProgIdOrString(const char16_t* class_text, GUID* out);

// For a property that holds one class text or an array of them: a list of new objects of these
// classes, or of their class identifiers. A class that is not there adds nothing, an empty value
// gives an empty list.
HRESULT CreateObjectFromClassText(IPropertySet* set, const char16_t* name, bool create_objects,
                                  IArray** out);

}  // namespace Vrel

#endif  // MODULE_VALUES_CLASS_TEXTS_H_
