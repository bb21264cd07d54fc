// From a name object to the thing that it names.
#ifndef MODULE_UTIL_OPEN_NAME_H_
#define MODULE_UTIL_OPEN_NAME_H_

#include "platform/data/names.h"

// Opens what the object names and asks it for one interface:
//
//   ComPtr<IWorkspace> workspace;
//   if (HRESULT hr = OpenName(name, workspace.Out()); Failed(hr)) return hr;
//
// E_NOINTERFACE when the object is no name (null too) or what it names has no such interface.
template <class I>
HRESULT OpenName(IUnknown* name, I** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  ComPtr<IName> opener = QueryFor<IName>(name);
  if (!opener) return E_NOINTERFACE;
  ComPtr<IUnknown> opened;
  if (HRESULT hr = opener->Open(opened.Out()); Failed(hr)) return hr;
  if (!opened) return E_POINTER;
  return opened->QueryInterface(I::kIid, reinterpret_cast<void**>(out));
}

#endif  // MODULE_UTIL_OPEN_NAME_H_
