/*
 * Builds the property set that stands for a request without a match, unless the caller's holder
 * already has one.
 */
#include "composite/unmatched_result.h"

#include "platform/com/com_object.h"
#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

HRESULT CreateUnmatchedResultSet(ComPtr<IPropertySet>* holder) {
  if (*holder) return S_OK;
  // The holder is assigned only after each property is set, so a failure midway leaves it empty.
  return Guard([&] {
    const ComPtr<IPropertySet> result = NewPropertySet();
    const auto shape = CreateObject<IPoint>(kPointClass);
    if (!shape) return E_OUTOFMEMORY;
    Check(result->SetProperty(u"Loc_name", Variant::Null()));
    Check(result->SetProperty(u"Status", Variant(u"U")));
    Check(result->SetProperty(u"Score", Variant(0.0)));
    Check(result->SetProperty(u"Shape", Variant(shape)));
    *holder = result;
    return S_OK;
  });
}

}  // namespace Vrel
