#include "platform/core/values.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <stdexcept>
#include <vector>

#include "platform/com/com_object.h"

namespace Vrel {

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

Variant::Variant(const VARIANT& value) : Variant() {
  HRESULT hr = VariantCopy(&value_, &value);
  if (hr == E_OUTOFMEMORY) throw std::bad_alloc();
  if (Failed(hr)) throw std::invalid_argument("a value that cannot be copied");
}

Variant Variant::Array(SAFEARRAY* array) {
  if (!array) throw std::bad_alloc();
  Variant value;
  value.value_.vt = VT_ARRAY | SafeArrayKind(array);
  value.value_.parray = array;
  return value;
}

bool Variant::operator==(const Variant& other) const {
  return VariantEqual(value_, other.value_, /*objects_by_content=*/false);
}

String ToText(const VARIANT& value) {
  if (value.vt == VT_EMPTY || value.vt == VT_NULL) return {};
  if (value.vt == VT_BSTR) return {value.bstrVal, value.bstrVal + SysStringLen(value.bstrVal)};
  Variant text;
  HRESULT hr = VariantChangeType(text.Out(), &value, VT_BSTR);
  if (hr == E_OUTOFMEMORY) throw std::bad_alloc();
  if (Failed(hr)) throw std::invalid_argument("an array or object has no text");
  return ToText(text);
}

// ---- Values as one line of text ----------------------------------------------------------------

namespace {

// A number as it stands in the text; nothing for a kind that is no number.
String NumberToText(const VARIANT& value) {
  switch (value.vt) {
    case VT_I1:
    case VT_UI1:
    case VT_I2:
    case VT_UI2:
    case VT_I4:
    case VT_UI4:
    case VT_I8:
    case VT_UI8:
      return ToText(value);
    case VT_BOOL:
      return Format(u"%d", value.boolVal);
    case VT_R4:
      return Format(u"%f", double{value.fltVal});
    case VT_R8:
    case VT_DATE:
      return Format(u"%f", value.dblVal);
  }
  return {};
}

// The whole part of a number, cut to the bytes of the kind. False for a kind that is no number.
bool NumberFromDouble(uint16_t kind, double number, VARIANT* out) {
  constexpr double kEnd = 0x1p63;
  VariantInit(out);
  auto whole = static_cast<int64_t>(std::clamp(number, -kEnd, std::nextafter(kEnd, 0)));
  switch (kind) {
    case VT_I1:
    case VT_UI1:
      out->bVal = static_cast<uint8_t>(whole);
      break;
    case VT_I2:
    case VT_UI2:
    case VT_BOOL:
      out->uiVal = static_cast<uint16_t>(whole);
      break;
    case VT_I4:
    case VT_UI4:
      out->ulVal = static_cast<uint32_t>(whole);
      break;
    case VT_R4:
      out->fltVal = static_cast<float>(number);
      break;
    case VT_R8:
    case VT_DATE:
      out->dblVal = number;
      break;
    default:
      return false;
  }
  out->vt = kind;
  return true;
}

// Reads one number of the kind off the front; false when there is none, and then `out` is 0.
bool TakeNumber(std::u16string_view* text, uint16_t kind, VARIANT* out) {
  std::u16string_view rest;
  VariantInit(out);
  if (kind == VT_I8 || kind == VT_UI8) {  // more digits than a double holds
    out->vt = kind;
    if (kind == VT_I8) {
      out->llVal = ToNumber<int64_t>(*text, &rest);
    } else {
      out->ullVal = ToNumber<uint64_t>(*text, &rest);
    }
  } else if (!NumberFromDouble(kind, ToNumber<double>(*text, &rest), out)) {
    return false;
  }
  bool found = rest.size() < text->size();
  *text = rest;
  return found;
}

bool TakeUnits(std::u16string_view* text, std::u16string_view units) {
  *text = TrimLeft(*text);
  if (!text->starts_with(units)) return false;
  text->remove_prefix(units.size());
  return true;
}

}  // namespace

HRESULT VariantToDisplayText(const VARIANT* value, BSTR* out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (!value) return E_POINTER;
  const uint16_t kind = value->vt & ~VT_ARRAY;
  if (kind & VT_BYREF || kind == 6 || kind == 9 || kind == VT_ERROR || kind == VT_VARIANT ||
      kind == VT_UNKNOWN) {
    return E_INVALIDARG;
  }
  return Guard([&] {
    const bool is_text = kind == VT_EMPTY || kind == VT_NULL || kind == VT_BSTR;
    String text = is_text ? String() : Format(u"{{%u}}", kind);
    if (!(value->vt & VT_ARRAY)) {
      text += is_text ? ToText(*value) : NumberToText(*value);
      return HandOut(text, out);
    }
    const uint32_t count = SafeArrayCount(value->parray);
    const bool brackets = !is_text || count > 1;
    if (brackets) text += u'[';
    for (uint32_t i = 0; i < count; ++i) {
      Variant element;
      HRESULT hr = SafeArrayGetElement(value->parray, i, element.Out());
      if (Failed(hr)) return hr;
      if (i) text += u',';
      text += is_text ? ToText(element) : NumberToText(element);
    }
    if (brackets) text += u']';
    return HandOut(text, out);
  });
}

HRESULT ParseNumberList(const char16_t* text, VARIANT* out) {
  if (!out) return E_POINTER;
  VariantInit(out);
  std::u16string_view left = ViewOf(text);
  if (!left.starts_with(u"{{")) return E_FAIL;
  left.remove_prefix(2);
  VARIANT kind, number;
  if (!TakeNumber(&left, VT_R8, &kind) || !TakeUnits(&left, u"}}")) return E_FAIL;
  if (!(kind.dblVal >= 0 && kind.dblVal < 0x2000)) return E_FAIL;
  const auto type = static_cast<uint16_t>(kind.dblVal);

  if (!TakeUnits(&left, u"[")) {
    if (!TakeNumber(&left, type, &number) || !Trim(left).empty()) return E_FAIL;
    *out = number;
    return S_OK;
  }
  return Guard([&] {
    std::vector<VARIANT> numbers;
    do {
      TakeNumber(&left, type, &number);  // a place without a number reads as 0
      if (number.vt != type) return E_FAIL;
      numbers.push_back(number);
    } while (TakeUnits(&left, u","));
    if (!TakeUnits(&left, u"]") || !Trim(left).empty()) return E_FAIL;
    SAFEARRAY* array = SafeArrayCreateVector(type, static_cast<uint32_t>(numbers.size()));
    if (!array) return E_FAIL;
    Variant list = Variant::Array(array);
    for (uint32_t i = 0; i < numbers.size(); ++i) {
      if (Failed(SafeArrayPutElement(array, i, numbers[i]))) return E_FAIL;
    }
    *out = list.Detach();
    return S_OK;
  });
}

// ---- Identifiers -------------------------------------------------------------------------------

bool GuidFromText(std::u16string_view text, GUID* out) {
  return Succeeded(CLSIDFromString(String(text).c_str(), out));
}

String GuidToText(const GUID& id) {
  BString text = BString::Attach(StringFromGUID2(id));
  if (text.IsNull()) throw std::bad_alloc();
  return text.Str();
}

}  // namespace Vrel
