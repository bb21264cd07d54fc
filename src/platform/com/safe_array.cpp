/*
 * Arrays of one kind of value, each in a single block: a header with kind and count, then the
 * elements. Elements go in and out as variants. BorrowValue makes a variant of an element's bits
 * without taking ownership, and VariantCopy then makes a copy that the receiver owns. The array
 * owns its texts, objects and variants until SafeArrayDestroy releases them with the block.
 */
#include <cstdlib>

#include "platform/com/storage.h"

namespace Vrel {

using com_detail::BorrowValue;
using com_detail::SizeInUnion;
using com_detail::SizeOfKind;

namespace {

// The header is 8 bytes long and aligned to 8, so the elements are too. Element 3 of a VT_I4 array
// begins at byte 8 + 3 * 4 = 20 of the block.
char* Elements(SAFEARRAY* array) { return reinterpret_cast<char*>(array + 1); }

}  // namespace

SAFEARRAY* SafeArrayCreateVector(uint16_t kind, uint32_t count) {
  if (SizeOfKind(kind) == 0 || kind == VT_ERROR) return nullptr;
  // The zeros matter: texts and objects start as null pointers, so elements that were never set
  // can be replaced or destroyed like others.
  auto* array =
      static_cast<SAFEARRAY*>(std::calloc(1, sizeof(SAFEARRAY) + size_t{count} * SizeOfKind(kind)));
  if (!array) return nullptr;
  array->kind = kind;
  array->count = count;
  return array;
}

uint16_t SafeArrayKind(const SAFEARRAY* array) { return array ? array->kind : uint16_t{VT_EMPTY}; }

uint32_t SafeArrayCount(const SAFEARRAY* array) { return array ? array->count : 0; }

void* SafeArrayAccessData(SAFEARRAY* array) { return array ? Elements(array) : nullptr; }

HRESULT SafeArrayGetElement(SAFEARRAY* array, uint32_t index, VARIANT* out) {
  if (!out) return E_POINTER;
  // Does not release what the variant held before; the caller passes an empty one.
  VariantInit(out);
  if (!array || index >= array->count) return E_INVALIDARG;
  const VARIANT value =
      BorrowValue(array->kind, Elements(array) + size_t{index} * SizeOfKind(array->kind));
  return VariantCopy(out, &value);
}

HRESULT SafeArrayPutElement(SAFEARRAY* array, uint32_t index, const VARIANT& value) {
  if (!array || index >= array->count) return E_INVALIDARG;
  char* place = Elements(array) + size_t{index} * SizeOfKind(array->kind);
  if (array->kind == VT_VARIANT) return VariantCopy(reinterpret_cast<VARIANT*>(place), &value);
  if (value.vt != array->kind) return E_INVALIDARG;
  VARIANT copy;
  VariantInit(&copy);
  // The copy is made before the old element is touched: when it fails, the array is unchanged.
  if (HRESULT hr = VariantCopy(&copy, &value); Failed(hr)) return hr;
  VARIANT old = BorrowValue(array->kind, place);
  std::memcpy(place, &copy.ullVal, SizeInUnion(array->kind));
  // Releases what the element owned, through the bits saved before they were overwritten.
  VariantClear(&old);
  return S_OK;
}

SAFEARRAY* SafeArrayCopy(const SAFEARRAY* array) {
  if (!array) return nullptr;
  SAFEARRAY* copy = SafeArrayCreateVector(array->kind, array->count);
  if (!copy) return nullptr;
  const uint32_t size = SizeOfKind(array->kind);
  const auto* from = reinterpret_cast<const char*>(array + 1);
  char* to = Elements(copy);
  if (array->kind != VT_BSTR && array->kind != VT_UNKNOWN && array->kind != VT_VARIANT) {
    std::memcpy(to, from, size_t{array->count} * size);
    return copy;
  }
  for (uint32_t i = 0; i < array->count; ++i, from += size, to += size) {
    if (Failed(SafeArrayPutElement(copy, i, BorrowValue(array->kind, from)))) {
      // The elements not reached yet are still zeros, so a half-filled copy can be destroyed as a
      // whole.
      SafeArrayDestroy(copy);
      return nullptr;
    }
  }
  return copy;
}

void SafeArrayDestroy(SAFEARRAY* array) {
  if (!array) return;
  const uint32_t size = SizeOfKind(array->kind);
  char* place = Elements(array);
  if (array->kind == VT_VARIANT || array->kind == VT_BSTR || array->kind == VT_UNKNOWN) {
    for (uint32_t i = 0; i < array->count; ++i, place += size) {
      VARIANT value = BorrowValue(array->kind, place);
      VariantClear(&value);
    }
  }
  std::free(array);
}

}  // namespace Vrel
