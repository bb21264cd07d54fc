// Small holders over the component model's texts, variants and identifiers.
//
//   BString name;
//   if (HRESULT hr = field->GetName(name.Out()); Failed(hr)) return hr;
//   set->SetProperty(u"Name", Variant(name));
#ifndef PLATFORM_CORE_VALUES_H_
#define PLATFORM_CORE_VALUES_H_

#include "platform/com/com_object.h"
#include "platform/core/text.h"

namespace Vrel {

// Owns one BSTR. A null stays null, yet reads as the empty text. Copies keep the length and every
// unit, zeros too. Constructors throw std::bad_alloc when memory runs out.
class BString {
 public:
  BString() = default;
  BString(std::u16string_view text);
  BString(const char16_t* text);  // null stays null
  BString(const String& text) : BString(std::u16string_view(text)) {}
  BString(const BString& other);
  BString(BString&& other) noexcept : text_(other.Detach()) {}
  ~BString() { SysFreeString(text_); }
  BString& operator=(BString other) noexcept {
    std::swap(text_, other.text_);
    return *this;
  }

  static BString Attach(BSTR text) {  // takes the text over
    BString holder;
    holder.text_ = text;
    return holder;
  }
  BSTR Detach() { return std::exchange(text_, nullptr); }  // hands the text to the caller
  BSTR* Out() {  // the place for a result; frees the old text first
    SysFreeString(Detach());
    return &text_;
  }

  BSTR Get() const { return text_; }
  bool IsNull() const { return !text_; }
  uint32_t Length() const { return SysStringLen(text_); }
  bool IsEmpty() const { return Length() == 0; }
  const char16_t* c_str() const { return text_ ? text_ : u""; }
  std::u16string_view View() const { return {c_str(), Length()}; }
  operator std::u16string_view() const { return View(); }
  String Str() const { return String(View()); }
  friend bool operator==(const BString& a, std::u16string_view b) { return a.View() == b; }
  friend bool operator==(const BString& a, const char16_t* b) { return a.View() == ViewOf(b); }
  friend bool operator==(const BString& a, const BString& b) { return a.View() == b.View(); }

 private:
  BSTR text_ = nullptr;
};

// A value for an out-pointer of a component method: E_POINTER without a place. Texts are copied:
// E_OUTOFMEMORY without memory. Objects have ComPtr::CopyTo.
HRESULT HandOut(std::u16string_view text, BSTR* out);
template <std::same_as<bool> T>
HRESULT HandOut(T flag, VARIANT_BOOL* out) {
  if (!out) return Refused(E_POINTER);
  *out = ToVariantBool(flag);
  return S_OK;
}
template <class T>
requires(!std::is_pointer_v<T>) HRESULT HandOut(const T& value, T* out) {
  if (!out) return Refused(E_POINTER);
  *out = value;
  return S_OK;
}

// Owns one VARIANT and clears it; copies as VariantCopy does and throws when that fails.
class Variant {
 public:
  Variant() { VariantInit(&value_); }
  template <std::same_as<bool> T>  // an address, such as that of an 8-bit text, is no bool
  Variant(T value) : Variant(VT_BOOL) {
    value_.boolVal = ToVariantBool(value);
  }
  Variant(int16_t value) : Variant(VT_I2) { value_.iVal = value; }
  Variant(int32_t value) : Variant(VT_I4) { value_.lVal = value; }
  Variant(uint32_t value) : Variant(VT_UI4) { value_.ulVal = value; }
  Variant(int64_t value) : Variant(VT_I8) { value_.llVal = value; }
  Variant(uint64_t value) : Variant(VT_UI8) { value_.ullVal = value; }
  Variant(float value) : Variant(VT_R4) { value_.fltVal = value; }
  Variant(double value) : Variant(VT_R8) { value_.dblVal = value; }
  Variant(std::u16string_view text) : Variant(BString(text)) {}
  Variant(const char16_t* text) : Variant(BString(text)) {}
  Variant(const String& text) : Variant(BString(text)) {}
  Variant(BString text) : Variant(VT_BSTR) { value_.bstrVal = text.Detach(); }
  Variant(IUnknown* object) : Variant(VT_UNKNOWN) {  // adds a reference
    value_.punkVal = object;
    if (object) object->AddRef();
  }
  template <class T>
  Variant(const ComPtr<T>& object) : Variant(static_cast<IUnknown*>(object.Get())) {}
  Variant(const VARIANT& value);  // a copy
  Variant(const Variant& other) : Variant(other.value_) {}
  Variant(Variant&& other) noexcept : value_(other.Detach()) {}
  ~Variant() { VariantClear(&value_); }
  Variant& operator=(Variant other) noexcept {
    std::swap(value_, other.value_);
    return *this;
  }

  static Variant Null() { return Variant(VT_NULL); }
  static Variant Date(double days) {
    Variant value(VT_DATE);
    value.value_.date = days;
    return value;
  }
  // Takes an array over; its elements' kind makes the variant's. Null means that memory ran out.
  static Variant Array(SAFEARRAY* array);
  static Variant Attach(const VARIANT& value) {  // takes the value over
    Variant holder;
    holder.value_ = value;
    return holder;
  }
  VARIANT Detach() {
    VARIANT value = value_;
    VariantInit(&value_);
    return value;
  }
  VARIANT* Out() {  // the place for a result; clears the old value first
    VariantClear(&value_);
    return &value_;
  }
  HRESULT CopyTo(VARIANT* out) const {  // for an out-pointer whose old content does not count
    if (!out) return E_POINTER;
    VariantInit(out);
    return VariantCopy(out, &value_);
  }

  uint16_t Kind() const { return value_.vt; }
  const VARIANT& Get() const { return value_; }
  operator const VARIANT&() const { return value_; }
  // Same kind and same value; null and empty text are equal; arrays element by element; objects by
  // identity.
  bool operator==(const Variant& other) const;

 private:
  explicit Variant(decltype(VT_EMPTY) kind) {
    VariantInit(&value_);
    value_.vt = kind;
  }
  VARIANT value_;
};

// Empty and null give the empty text, a boolean "True" or "False", numbers a point. An array or
// object throws std::invalid_argument, which a component method turns into E_FAIL.
String ToText(const VARIANT& value);

// A value as one line that can be stored in a text: texts as they stand, several as "[a,b]",
// numbers with their kind in front, "{{17}}[1,2,3]". Null out: E_POINTER; objects and variants
// inside arrays: E_INVALIDARG.
HRESULT VariantToDisplayText(const VARIANT* value, BSTR* out);
// Reads numbers in that form; anything else gives E_FAIL.
HRESULT ParseNumberList(const char16_t* text, VARIANT* out);

// "{F0BA6ABC-…}" to an identifier and back.
bool GuidFromText(std::u16string_view text, GUID* out);
String GuidToText(const GUID& id);

}  // namespace Vrel

#endif  // PLATFORM_CORE_VALUES_H_
