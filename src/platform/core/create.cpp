/*
 * Both creators end in CoCreateInstance; the context is dropped, and HmCreateXML passes no outer
 * object and kAnyContext.
 */
#include "platform/core/create.h"

namespace Vrel {

HRESULT HmCreateInstance(const GUID& clsid, IUnknown* outer, uint32_t, const GUID& iid,
                         void** out) {
  return CoCreateInstance(clsid, outer, iid, out);
}

HRESULT HmCreateXML(const GUID& clsid, const GUID& iid, void** out) {
  return HmCreateInstance(clsid, nullptr, kAnyContext, iid, out);
}

}  // namespace Vrel
