// The answer to a request without a match, and the field by which a batch identifies its rows.
#ifndef COMPOSITE_UNMATCHED_RESULT_H_
#define COMPOSITE_UNMATCHED_RESULT_H_

#include "platform/com/com.h"

namespace Vrel {

struct IFields;
struct IPropertySet;

// "Loc_name" null, "Status" "U", "Score" 0 and an empty point as "Shape". A holder that has a
// result already keeps it.
HRESULT CreateUnmatchedResultSet(ComPtr<IPropertySet>* holder);

// Nobody can answer the request: it names a category that the locator does not know.
inline constexpr HRESULT kUnknownCategory = static_cast<HRESULT>(0x8004021B);

// The first name "RowInfo_<n>" that no field has, in any letter case.
HRESULT MakeUniqueRowInfoFieldName(IFields* fields, BSTR* out);

}  // namespace Vrel

#endif  // COMPOSITE_UNMATCHED_RESULT_H_
