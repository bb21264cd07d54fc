// Metadata, memory, the style, extents, extraction and the data of suggestions. Not there yet.
#include "locators/file/orimund_locator.h"

namespace Vrel {

HRESULT OrimundLocator::UpdateMetadata(IPropertySet*, VARIANT_BOOL, IPropertySet**) {
  return E_NOTIMPL;
}
HRESULT OrimundLocator::SetMaxIndexCacheMemoryKB(int32_t) { return E_NOTIMPL; }
HRESULT OrimundLocator::GetIndexSizeKB(int32_t*) { return E_NOTIMPL; }
HRESULT OrimundLocator::GetStyleName(BSTR*) { return E_NOTIMPL; }
HRESULT OrimundLocator::GetStyleDescription(BSTR*) { return E_NOTIMPL; }
HRESULT OrimundLocator::GetStyleType(BSTR*) { return E_NOTIMPL; }
HRESULT OrimundLocator::ExtractByArea(IEnvelope*, IUnknown*, const char16_t*) { return E_NOTIMPL; }
HRESULT OrimundLocator::ExtractByShape(IGeometry*, IUnknown*, const char16_t*) { return E_NOTIMPL; }
HRESULT OrimundLocator::GetIndexExtent(IEnvelope**) { return E_NOTIMPL; }
HRESULT OrimundLocator::HasIndexData(IGeometry*, VARIANT_BOOL*) { return E_NOTIMPL; }
HRESULT OrimundLocator::WriteSuggestionData(int32_t, int32_t, const char16_t*, const char16_t*,
                                            const char16_t*, const char16_t*, const char16_t*,
                                            int32_t, VARIANT_BOOL, uint32_t*) {
  return E_NOTIMPL;
}
HRESULT OrimundLocator::ReadSuggestionData(VARIANT_BOOL, IDatabaseRecord*, int32_t, VARIANT_BOOL,
                                           IPropertySet**) {
  return E_NOTIMPL;
}
HRESULT OrimundLocator::Suggest(IPropertySet*, IArray**) { return E_NOTIMPL; }

}  // namespace Vrel
