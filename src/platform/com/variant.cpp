/*
 * Clears, copies and compares VARIANT values that own or refer to something. A copy stands by
 * itself: texts and arrays are duplicated, objects gain a reference, and references are followed,
 * except one to bytes, which stays an address. Comparing recurses, since arrays compare their
 * elements as values and objects may be asked about their content.
 */
#include "platform/com/storage.h"

namespace Vrel {

using com_detail::BorrowValue;
using com_detail::SizeInUnion;
using com_detail::SizeOfKind;

namespace {

// A copy of what a by-reference value points to.
HRESULT CopyReferred(const VARIANT& source, VARIANT* copy) {
  uint16_t kind = source.vt & ~VT_BYREF;
  if (!source.byref) return E_INVALIDARG;
  if (kind == VT_VARIANT) {
    // A reference to a reference would allow a circle.
    const auto* value = static_cast<const VARIANT*>(source.byref);
    return value->vt == (VT_BYREF | VT_VARIANT) ? E_INVALIDARG : VariantCopy(copy, value);
  }
  if (!(kind & VT_ARRAY) && SizeOfKind(kind) == 0) return E_INVALIDARG;
  VARIANT value = BorrowValue(kind, source.byref);
  return VariantCopy(copy, &value);
}

// Two nulls are the same, one null is not. By content only a is asked, through IClone; when it
// lacks that, the two differ.
bool SameObjects(IUnknown* a, IUnknown* b, bool by_content) {
  if (IsSameObject(a, b)) return true;
  if (!by_content || !a || !b) return false;
  ComPtr<IClone> clone = QueryFor<IClone>(a);
  VARIANT_BOOL equal = VARIANT_FALSE;
  return clone && Succeeded(clone->IsEqual(b, &equal)) && equal;
}

bool SameArrays(SAFEARRAY* a, SAFEARRAY* b, bool by_content) {
  if (a == b) return true;
  if (!a || !b || a->kind != b->kind || a->count != b->count) return false;
  const auto* place_a = static_cast<const char*>(SafeArrayAccessData(a));
  const auto* place_b = static_cast<const char*>(SafeArrayAccessData(b));
  const uint32_t size = SizeOfKind(a->kind);
  for (uint32_t i = 0; i < a->count; ++i, place_a += size, place_b += size) {
    // Elements go through VariantEqual, so they follow the same rules as single values.
    const VARIANT value = BorrowValue(a->kind, place_a);
    if (!VariantEqual(value, BorrowValue(a->kind, place_b), by_content)) return false;
  }
  return true;
}

}  // namespace

// Pointers to two interfaces of one object can differ, so both are asked for IUnknown, which COM
// requires to be the same each time.
bool IsSameObject(IUnknown* a, IUnknown* b) {
  if (a == b) return true;
  return a && b && QueryFor<IUnknown>(a) == QueryFor<IUnknown>(b);
}

void com_detail::ClearHeld(VARIANT* value) {
  uint16_t kind = value->vt;
  VARIANT old;
  old.ullVal = value->ullVal;
  VariantInit(value);  // first: releasing an object may run code that looks at this value
  if (kind == VT_BSTR) {
    SysFreeString(old.bstrVal);
  } else if (kind == VT_UNKNOWN) {
    if (old.punkVal) old.punkVal->Release();
  } else if (!(kind & VT_BYREF)) {
    // Whatever is left counts as an array, so a plain number must not be passed in.
    SafeArrayDestroy(old.parray);
  }
}

HRESULT com_detail::CopyHeld(VARIANT* target, const VARIANT* source) {
  VARIANT copy;
  copy.vt = source->vt;
  copy.ullVal = source->ullVal;
  if (source->vt == VT_BSTR) {
    if (source->bstrVal) {
      copy.bstrVal = SysAllocStringLen(source->bstrVal, SysStringLen(source->bstrVal));
      if (!copy.bstrVal) return E_OUTOFMEMORY;
    }
  } else if (source->vt == VT_UNKNOWN) {
    if (source->punkVal) source->punkVal->AddRef();
  } else if (source->vt & VT_BYREF) {
    if (source->vt != (VT_BYREF | VT_UI1)) {
      // Emptied first, because it still carries the source's type and address, which VariantCopy
      // would take for its old value.
      VariantInit(&copy);
      if (HRESULT hr = CopyReferred(*source, &copy); Failed(hr)) return hr;
    }
  } else if (source->parray) {
    copy.parray = SafeArrayCopy(source->parray);
    if (!copy.parray) return E_OUTOFMEMORY;
  }
  // Only now is the target touched: a failure above leaves it as it was, and the source may be the
  // target itself or lie in an array that it holds.
  VariantClear(target);
  target->vt = copy.vt;
  target->ullVal = copy.ullVal;
  return S_OK;
}

bool VariantEqual(const VARIANT& a, const VARIANT& b, bool objects_by_content) {
  if (a.vt != b.vt) return false;
  if ((a.vt & VT_ARRAY) && !(a.vt & VT_BYREF)) {
    return SameArrays(a.parray, b.parray, objects_by_content);
  }
  switch (a.vt) {
    case VT_EMPTY:
    case VT_NULL:
      return true;
    case VT_BSTR:
      return VarBstrCmp(a.bstrVal, b.bstrVal);
    case VT_UNKNOWN:
      return SameObjects(a.punkVal, b.punkVal, objects_by_content);
    case VT_BOOL:
      return (a.boolVal != 0) == (b.boolVal != 0);
    case VT_R4:
      return a.fltVal == b.fltVal;
    case VT_R8:
    case VT_DATE:
      return a.dblVal == b.dblVal;
    // Only the bytes that the kind uses are compared, not the rest of the union.
    default:
      // Whole numbers; a by-reference value is its address.
      return std::memcmp(&a.ullVal, &b.ullVal,
                         a.vt & VT_BYREF ? sizeof(void*) : SizeOfKind(a.vt)) == 0;
  }
}

}  // namespace Vrel
