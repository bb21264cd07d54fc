#include "module/values/variants.h"

#include <chrono>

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

bool TmToVariantDate(const tm* time, double* date) {
  if (!time || time->tm_year > 9999 - 1900 || time->tm_year < -1900 || time->tm_mon < 0 ||
      time->tm_mon > 11 || time->tm_mday < 1 || time->tm_mday > 31 || time->tm_hour < 0 ||
      time->tm_hour > 23 || time->tm_min < 0 || time->tm_min > 59 || time->tm_sec < 0 ||
      time->tm_sec > 59) {
    return false;
  }
  const std::chrono::year_month_day day{std::chrono::year(time->tm_year + 1900),
                                        std::chrono::month(time->tm_mon + 1u),
                                        std::chrono::day(time->tm_mday + 0u)};
  if (!day.ok()) return false;
  const int days = std::chrono::sys_days(day).time_since_epoch().count() + 25569;  // of 1970
  const double part = ((time->tm_hour * 60 + time->tm_min) * 60 + time->tm_sec) / 86400.0;
  *date = days < 0 ? days - part : days + part;
  return true;
}

}  // namespace Vrel
