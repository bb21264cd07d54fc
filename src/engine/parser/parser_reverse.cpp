// Not built yet: what lies near a place, and the labels of suggestions.

#include "engine/parser/parser.h"

namespace Vrel {

HRESULT Parser::ReverseGeocode(const char16_t*, const double*, double, double) { return E_NOTIMPL; }

HRESULT Parser::BuildSuggestionData(VARIANT_BOOL, VARIANT_BOOL, const char16_t*, const char16_t*,
                                    const char16_t*, const char16_t*, VARIANT_BOOL, VARIANT_BOOL,
                                    uint32_t*) {
  return E_NOTIMPL;
}
HRESULT Parser::BuildSuggestionLabels(VARIANT_BOOL, uint32_t, VARIANT_BOOL, IPropertySet**) {
  return E_NOTIMPL;
}

}  // namespace Vrel
