// The answer to a request without a match.
#ifndef COMPOSITE_UNMATCHED_RESULT_H_
#define COMPOSITE_UNMATCHED_RESULT_H_

#include "platform/com/com.h"

namespace Vrel {

struct IPropertySet;

// "Loc_name" null, "Status" "U", "Score" 0 and an empty point as "Shape". A holder that has a
// result already keeps it.
HRESULT CreateUnmatchedResultSet(ComPtr<IPropertySet>* holder);

// Nobody can answer the request: it names a category that the locator does not know.
inline constexpr HRESULT kUnknownCategory = static_cast<HRESULT>(0x8004021B);

}  // namespace Vrel

#endif  // COMPOSITE_UNMATCHED_RESULT_H_
