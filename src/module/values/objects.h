// From one object to another: a copy, the thing that a name stands for, or the elements of a list,
// asked for one interface.
//
//   ComPtr<IPoint> point;
//   if (HRESULT hr = CloneAs(location, point.Out()); Failed(hr)) return hr;
//   ComPtr<IWorkspace> workspace;
//   if (HRESULT hr = OpenName(name, workspace.Out()); Failed(hr)) return hr;
#ifndef MODULE_VALUES_OBJECTS_H_
#define MODULE_VALUES_OBJECTS_H_

#include <vector>

#include "platform/com/com_object.h"
#include "platform/data/arrays.h"
#include "platform/data/names.h"

namespace Vrel {

// E_FAIL when the object cannot be copied (null too), E_NOINTERFACE when the copy lacks I.
template <class I>
HRESULT CloneAs(IUnknown* object, I** out) {
  return GuardOut(out, [&] {
    const auto source = QueryFor<IClone>(object);
    ComPtr<IUnknown> copy;
    if (source) Check(source->Clone(copy.Out()));
    return copy ? copy->QueryInterface(I::kIid, reinterpret_cast<void**>(out)) : E_FAIL;
  });
}

// E_NOINTERFACE when the object is no name (null too) or what it names has no such interface.
template <class I>
HRESULT OpenName(IUnknown* name, I** out) {
  return GuardOut(out, [&] {
    const auto opener = QueryFor<IName>(name);
    ComPtr<IUnknown> opened;
    if (!opener) return E_NOINTERFACE;
    Check(opener->Open(opened.Out()));
    return opened ? opened->QueryInterface(I::kIid, reinterpret_cast<void**>(out)) : E_POINTER;
  });
}

// In order; null for an element that lacks I. Throws a StatusError.
template <class I>
std::vector<ComPtr<I>> ElementsOf(IArray* list) {
  std::vector<ComPtr<I>> elements(CountOf(list));
  for (int32_t i = 0; i < static_cast<int32_t>(elements.size()); ++i) {
    ComPtr<IUnknown> element;
    Check(list->Element(i, element.Out()));
    elements[i] = element.As<I>();
  }
  return elements;
}

}  // namespace Vrel

#endif  // MODULE_VALUES_OBJECTS_H_
