#include "module/values/variants.h"

#include "platform/data/rows.h"

namespace Vrel {

String VariantToText(const VARIANT& value) {
  if (value.vt == VT_BSTR) return String(ViewOfText(value.bstrVal));
  Variant text;
  if (Failed(VariantChangeType(text.Out(), &value, VT_BSTR))) return String();
  return String(ViewOfText(text.Get().bstrVal));
}

HRESULT GetBstrArrayFromVariant(const VARIANT& value, StringArray* out) {
  out->clear();
  if (value.vt & VT_BYREF) {
    Variant copy;
    if (HRESULT hr = VariantCopy(copy.Out(), &value); Failed(hr)) return hr;
    return copy.Kind() & VT_BYREF ? E_FAIL : GetBstrArrayFromVariant(copy, out);
  }
  if (value.vt == VT_EMPTY || value.vt == VT_NULL) return S_OK;
  if (value.vt == (VT_ARRAY | VT_BSTR)) {
    const uint32_t count = SafeArrayCount(value.parray);
    const BSTR* texts = static_cast<BSTR*>(SafeArrayAccessData(value.parray));
    for (uint32_t i = 0; i < count; ++i) out->emplace_back(ViewOfText(texts[i]));
    return S_OK;
  }
  if (value.vt & VT_ARRAY) return E_FAIL;
  Variant text;
  if (HRESULT hr = VariantChangeType(text.Out(), &value, VT_BSTR); Failed(hr)) return hr;
  out->emplace_back(ViewOfText(text.Get().bstrVal));
  return S_OK;
}

Variant StringArrayToSafeArray(const StringArray& texts) {
  Variant array =
      Variant::Array(SafeArrayCreateVector(VT_BSTR, static_cast<uint32_t>(texts.size())));
  BSTR* place = static_cast<BSTR*>(SafeArrayAccessData(array.Get().parray));
  for (const String& text : texts) *place++ = BString(text).Detach();
  return array;
}

Variant TextsToVariant(const StringArray& texts) {
  return texts.size() == 1 ? Variant(texts[0]) : StringArrayToSafeArray(texts);
}

Variant StringToVariantChunked(std::u16string_view text) {
  constexpr size_t kPiece = 254;
  if (text.size() <= kPiece) return Variant(text);
  StringArray pieces;
  for (size_t start = 0; start <= text.size(); start += kPiece) {
    pieces.emplace_back(text.substr(start, kPiece));
  }
  return StringArrayToSafeArray(pieces);
}

HRESULT VariantToString(const VARIANT& value, String* out) {
  out->clear();
  StringArray pieces;
  if (Failed(GetBstrArrayFromVariant(value, &pieces))) return E_FAIL;
  for (const String& piece : pieces) *out += piece;
  return S_OK;
}

HRESULT RowGetValueAsString(IRowBuffer* row, int32_t index, BString* out) {
  if (!row) return E_INVALIDARG;
  Variant value;
  if (HRESULT hr = row->GetValue(index, value.Out()); Failed(hr)) return hr;
  VARIANT text;
  VariantInit(&text);
  if (value.Kind() != VT_BSTR) {
    VariantChangeType(&text, &value.Get(), VT_BSTR);
  } else {
    text = value.Detach();
  }
  *out = BString::Attach(text.vt == VT_BSTR ? text.bstrVal : nullptr);
  return S_OK;
}

}  // namespace Vrel
