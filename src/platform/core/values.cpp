#include "platform/core/values.h"

#include <new>

namespace {

// Null when memory runs out or the text is too long for a BSTR.
BSTR CopyText(std::u16string_view text) {
  if (text.size() > UINT32_MAX) return nullptr;
  return SysAllocStringLen(text.data() ? text.data() : u"", static_cast<uint32_t>(text.size()));
}

BSTR CopyTextOrThrow(std::u16string_view text) {
  BSTR copy = CopyText(text);
  if (!copy) throw std::bad_alloc();
  return copy;
}

}  // namespace

BString::BString(std::u16string_view text) : text_(CopyTextOrThrow(text)) {}
BString::BString(const char16_t* text) : text_(text ? CopyTextOrThrow(text) : nullptr) {}
BString::BString(const BString& other)
    : text_(other.text_ ? CopyTextOrThrow(other.View()) : nullptr) {}

HRESULT HandOut(std::u16string_view text, BSTR* out) {
  if (!out) return E_POINTER;
  *out = CopyText(text);
  return *out ? S_OK : E_OUTOFMEMORY;
}
