// Creates component objects, the framework's and the library's own.
#ifndef PLATFORM_CORE_CREATE_H_
#define PLATFORM_CORE_CREATE_H_

#include "platform/com/com.h"

namespace Vrel {

inline constexpr uint32_t kAnyContext = 23;  // every context means "in this process"

// A failure leaves null and is returned; an unknown class is an ordinary failure.
HRESULT HmCreateInstance(const GUID& clsid, IUnknown* outer, uint32_t context, const GUID& iid,
                         void** out);

// Create and ask for one interface; an empty holder when either fails.
template <class T>
ComPtr<T> CreateObject(const GUID& clsid) {
  ComPtr<T> object;
  HmCreateInstance(clsid, nullptr, kAnyContext, T::kIid, reinterpret_cast<void**>(object.Out()));
  return object;
}

// The only maker of XML documents and schema caches (platform/xml/xml.h).
HRESULT HmCreateXML(const GUID& clsid, const GUID& iid, void** out);

}  // namespace Vrel

#endif  // PLATFORM_CORE_CREATE_H_
