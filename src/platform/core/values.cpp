/*
 * Implements the owning text and variant holders, writes variants as plain text or as one line
 * with their kind in front, reads such number lines back, and turns identifiers into text and
 * back. Running out of memory shows in two ways: CopyText returns null, which HandOut reports as a
 * status, while constructors go through CopyTextOrThrow and throw. The line writer and the list
 * reader do their allocating work inside Guard. Both rely on com_detail::WithNumber to reach the
 * member of the variant that matches its kind.
 */
#include "platform/core/values.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <stdexcept>
#include <type_traits>
#include <vector>

#include "platform/com/com_object.h"
#include "platform/com/storage.h"

namespace Vrel {

namespace {

// Null when memory runs out or the text is too long for a BSTR.
BSTR CopyText(std::u16string_view text) {
  // The length parameter has 32 bits; without this test a text of 2^32 + 5 units would be cut to
  // 5.
  if (text.size() > UINT32_MAX) return nullptr;
  // A default view has a null data pointer; the literal gives the call a real address with nothing
  // to copy.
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
// View() reads a null as empty text, so copying through it alone would turn null into an allocated
// empty text.
BString::BString(const BString& other)
    : text_(other.text_ ? CopyTextOrThrow(other.View()) : nullptr) {}

HRESULT HandOut(std::u16string_view text, BSTR* out) {
  if (!out) return Refused(E_POINTER);
  *out = CopyText(text);
  // An empty text still gets a BSTR of its own, so null can only mean failure.
  return *out ? S_OK : E_OUTOFMEMORY;
}

// Delegating to the default constructor first gives VariantCopy an initialized target, and makes
// the destructor run if the body throws.
Variant::Variant(const VARIANT& value) : Variant() {
  HRESULT hr = VariantCopy(&value_, &value);
  if (hr == E_OUTOFMEMORY) throw std::bad_alloc();
  if (Failed(hr)) throw std::invalid_argument("a value that cannot be copied");
}

Variant Variant::Array(SAFEARRAY* array) {
  if (!array) throw std::bad_alloc();
  Variant value;
  // The array bit joins the elements' kind: VT_I4, 3, becomes 0x2003. From here on the variant
  // destroys the array.
  value.value_.vt = VT_ARRAY | SafeArrayKind(array);
  value.value_.parray = array;
  return value;
}

bool Variant::operator==(const Variant& other) const {
  return VariantEqual(value_, other.value_, /*objects_by_content=*/false);
}

String ToText(const VARIANT& value) {
  if (value.vt == VT_EMPTY || value.vt == VT_NULL) return {};
  // The stored length counts, not the first zero unit; a null BSTR has length 0 and gives an empty
  // text.
  if (value.vt == VT_BSTR) return {value.bstrVal, value.bstrVal + SysStringLen(value.bstrVal)};
  Variant text;
  HRESULT hr = VariantChangeType(text.Out(), &value, VT_BSTR);
  if (hr == E_OUTOFMEMORY) throw std::bad_alloc();
  if (Failed(hr)) throw std::invalid_argument("an array or object has no text");
  // `text` is a BSTR now, so this second call ends at the branch above.
  return ToText(text);
}

// ---- Values as one line of text ----------------------------------------------------------------

namespace {

// A number as it stands in the text; nothing for a kind that is no number.
String NumberToText(const VARIANT& value) {
  // Prints the stored number, -1 for true, where ToText would give a word that TakeNumber cannot
  // read.
  if (value.vt == VT_BOOL) return Format(u"%d", value.boolVal);
  String text;
  com_detail::WithNumber(value, [&](auto number) {
    constexpr bool is_real = std::is_floating_point_v<decltype(number)>;
    text = is_real ? Format(u"%f", static_cast<double>(number)) : ToText(value);
    return S_OK;
  });
  return text;
}

// Reads one number of the kind off the front, its whole part cut to the bytes of the kind. False when there is
// none, and then `out` is 0, or empty for a kind that is no number.
bool TakeNumber(std::u16string_view* text, uint16_t kind, VARIANT* out) {
  const size_t size = text->size();
  VariantInit(out);
  // A boolean is read through the 16-bit integer that shares its place; the real kind is put back
  // below.
  out->vt = kind == VT_BOOL ? uint16_t{VT_I2} : kind;
  const HRESULT hr = com_detail::WithNumber(*out, [&]<class T>(T& place) {
    if constexpr (std::is_integral_v<T> && sizeof(T) == 8) {  // more digits than a double holds
      place = ToNumber<T>(*text, text);
    } else if constexpr (std::is_integral_v<T>) {
      // 2^63 itself does not fit int64_t, so the upper limit is the next double below it. The
      // outer cast then keeps the low bytes: 70000 read as 16 bits gives 4464.
      constexpr double kEnd = 0x1p63;
      const double number = ToNumber<double>(*text, text);
      place =
          static_cast<T>(static_cast<int64_t>(std::clamp(number, -kEnd, std::nextafter(kEnd, 0))));
    } else {
      place = static_cast<T>(ToNumber<double>(*text, text));
    }
    return S_OK;
  });
  out->vt = Failed(hr) ? uint16_t{VT_EMPTY} : kind;
  return text->size() < size;
}

// Blanks in front are dropped even when the units do not match, so a caller can go on to try
// something else.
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
  // Without the array bit, an array of objects is refused by the same test as a single one.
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
    // Brackets tell a list of one number, "{{3}}[7]", from the single number "{{3}}7". A text
    // array with one element reads like the bare text.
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
  // Written as a negated range so that "not a number" fails too. The limit is VT_ARRAY, which
  // keeps the array and reference bits out of the kind.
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
      // "{{3}}[1,,3]" gives 1, 0, 3.
      TakeNumber(&left, type, &number);  // a place without a number reads as 0
      // TakeNumber leaves VT_EMPTY for a kind that is no number.
      if (number.vt != type) return E_FAIL;
      numbers.push_back(number);
    } while (TakeUnits(&left, u","));
    if (!TakeUnits(&left, u"]") || !Trim(left).empty()) return E_FAIL;
    SAFEARRAY* array = SafeArrayCreateVector(type, static_cast<uint32_t>(numbers.size()));
    if (!array) return E_FAIL;
    // The holder owns the array from here, so the failure returns below free it.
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
  // A view need not end in a zero, which the call expects; the String copy does.
  return Succeeded(CLSIDFromString(String(text).c_str(), out));
}

String GuidToText(const GUID& id) {
  BString text = BString::Attach(StringFromGUID2(id));
  if (text.IsNull()) throw std::bad_alloc();
  return text.Str();
}

}  // namespace Vrel
