#include "module/values/properties.h"

#include <algorithm>

#include "interfaces/locators/locator_impl.h"
#include "interfaces/locators/locator_settings_copy.h"
#include "module/values/secrets.h"
#include "module/values/variants.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

// Reads a property that is no array and hands it to `convert`, which writes `out`.
template <class T, class U, class Convert>
HRESULT ReadSingle(IPropertySet* set, const char16_t* name, T* out, const U& absent,
                   Convert&& convert) {
  if (!set) return E_INVALIDARG;
  Variant value;
  HRESULT hr = set->GetProperty(name, value.Out());
  if (Succeeded(hr) && (value.Kind() & VT_ARRAY)) hr = E_FAIL;
  if (Failed(hr)) {
    *out = T(absent);
  } else {
    *out = convert(value);
  }
  return hr;
}

}  // namespace

// ---- One value ---------------------------------------------------------------------------------

HRESULT GetPropertyAsString(IPropertySet* set, const char16_t* name, String* out,
                            std::u16string_view absent) {
  return ReadSingle(set, name, out, absent, VariantToText);
}

String RequiredText(IPropertySet* set, const char16_t* name) {
  String text;
  const HRESULT hr = GetPropertyAsString(set, name, &text);
  if (Failed(hr)) throw StatusError{FailWith(hr, u"The property %s is missing.", name)};
  return text;
}

HRESULT GetPropertyAsBool(IPropertySet* set, const char16_t* name, bool* out, bool absent) {
  return ReadSingle(set, name, out, absent,
                    [](const Variant& value) { return ToKind(value, VT_BOOL).boolVal != 0; });
}

HRESULT GetPropertyAsLong(IPropertySet* set, const char16_t* name, int32_t* out, int32_t absent) {
  return ReadSingle(set, name, out, absent,
                    [](const Variant& value) { return ToKind(value, VT_I4).lVal; });
}

HRESULT GetPropertyAsULong(IPropertySet* set, const char16_t* name, uint32_t* out,
                           uint32_t absent) {
  return ReadSingle(set, name, out, absent,
                    [](const Variant& value) { return ToKind(value, VT_UI4).ulVal; });
}

HRESULT GetPropertyAsDouble(IPropertySet* set, const char16_t* name, double* out, double absent) {
  return ReadSingle(set, name, out, absent,
                    [](const Variant& value) { return ToKind(value, VT_R8).dblVal; });
}

HRESULT GetPropertyAsVariant(IPropertySet* set, const char16_t* name, Variant* out) {
  return ReadSingle(set, name, out, Variant(), [](Variant& value) { return std::move(value); });
}

HRESULT GetPropertyClsid(IPropertySet* set, const char16_t* name, GUID* out) {
  String text;
  if (HRESULT hr = GetPropertyAsString(set, name, &text); Failed(hr)) return hr;
  return CLSIDFromString(text.c_str(), out);
}

HRESULT GetPropertyBoolDefault(IPropertySet* set, const char16_t* name, bool* out, bool absent) {
  String text;
  HRESULT hr = GetPropertySingleText(set, name, &text, u'"');
  if (!set) return hr;
  *out = absent;
  if (Failed(hr)) return hr;
  const std::u16string_view word = Trim(text);
  const bool is_true = CompareNoCase(word, u"TRUE") == 0;
  if (!is_true && CompareNoCase(word, u"FALSE") != 0) return E_FAIL;
  *out = is_true;
  return S_OK;
}

HRESULT SetPropertyBoolText(IPropertySet* set, const char16_t* name, bool value) {
  return set ? set->SetProperty(name, Variant(value ? u"True" : u"False")) : E_INVALIDARG;
}

HRESULT GetPropertyByteCount(IPropertySet* set, const char16_t* name, uint64_t* out) {
  String text;
  HRESULT hr = GetPropertyAsString(set, name, &text);
  if (!set) return hr;
  *out = 0;
  if (Failed(hr)) return hr;

  std::u16string_view rest;
  const double number = ToNumber<double>(std::u16string_view(text), &rest);
  const std::u16string_view unit = Trim(rest);
  double factor = unit.empty() ? 1 : 0;
  if (CompareNoCase(unit, u"KB") == 0) factor = 0x1p10;
  if (CompareNoCase(unit, u"MB") == 0) factor = 0x1p20;
  if (CompareNoCase(unit, u"GB") == 0) factor = 0x1p30;
  if (number < 0 || factor == 0) return E_FAIL;
  const double bytes = number * factor;
  *out = bytes < 0x1p64 ? static_cast<uint64_t>(bytes) : ~uint64_t{0};
  return S_OK;
}

uint64_t GetRuntimeMemoryLimit(IPropertySet* set) {
  uint64_t bytes = 0;
  return Failed(GetPropertyByteCount(set, u"RuntimeMemoryLimit", &bytes)) ? 0x20000000 : bytes;
}

// ---- One or several texts ----------------------------------------------------------------------

PropertyValue GetPropertyVariant(IPropertySet* set, const char16_t* name) {
  PropertyValue property;
  property.status = set ? set->GetProperty(name, property.value.Out()) : E_INVALIDARG;
  if (Failed(property.status)) return property;
  property.status =
      Failed(GetBstrArrayFromVariant(property.value, &property.texts)) ? E_FAIL : S_OK;
  return property;
}

HRESULT GetPropertyStrings(IPropertySet* set, const char16_t* name, StringArray* out) {
  if (!set) return E_INVALIDARG;
  PropertyValue property = GetPropertyVariant(set, name);
  *out = std::move(property.texts);
  if (Failed(property.status)) return property.status;
  if (out->empty() && !(property.value.Kind() & VT_ARRAY)) out->emplace_back();
  return S_OK;
}

HRESULT GetPropertySingleText(IPropertySet* set, const char16_t* name, String* out,
                              char16_t quote) {
  StringArray texts;
  HRESULT hr = GetPropertyStrings(set, name, &texts);
  if (!set) return hr;
  out->clear();
  if (Failed(hr)) return hr;
  if (texts.size() > 1) return E_FAIL;
  if (texts.empty()) return S_OK;
  *out = std::move(texts[0]);
  if (quote && out->size() > 1 && out->front() == quote && out->back() == u'"') {
    *out = out->substr(1, out->size() - 2);
  }
  return S_OK;
}

HRESULT SetPropertyTextChunked(IPropertySet* set, const char16_t* name, std::u16string_view text) {
  return set ? set->SetProperty(name, StringToVariantChunked(text)) : E_INVALIDARG;
}

HRESULT ParseDelimitedToSafeArray(IPropertySet* set, const char16_t* name,
                                  std::u16string_view text) {
  if (!set) return E_INVALIDARG;
  return set->SetProperty(name, StringArrayToSafeArray(DelimitedList(text, u",", true, false)));
}

HRESULT PropertySetFromNameValuePairs(std::span<const NameValuePair> pairs, IPropertySet* set) {
  if (!set) return E_INVALIDARG;
  std::vector<const NameValuePair*> sorted;
  for (const auto& pair : pairs) sorted.push_back(&pair);
  std::stable_sort(sorted.begin(), sorted.end(), [](const auto* a, const auto* b) {
    return CompareNoCase(a->first, b->first) < 0;
  });
  StringArray values;
  for (size_t i = 0; i < sorted.size(); ++i) {
    values.push_back(sorted[i]->second);
    const String& name = sorted[i]->first;
    if (i + 1 < sorted.size() && CompareNoCase(name, sorted[i + 1]->first) == 0) continue;
    if (HRESULT hr = set->SetProperty(name.c_str(), TextsToVariant(values)); Failed(hr)) return hr;
    values.clear();
  }
  return S_OK;
}

HRESULT PropertySetToNameValuePairs(IPropertySet* set, std::vector<NameValuePair>* out) {
  out->clear();
  PropertySetIterator all;
  if (HRESULT hr = all.Load(set); Failed(hr)) return hr;
  StringArray texts;
  for (size_t i = 0; i < all.Names().size(); ++i) {
    const VARIANT& value = all.Values()[i];
    if (value.vt == VT_BOOL) {
      texts = {value.boolVal ? u"true" : u"false"};
    } else {
      GetBstrArrayFromVariant(value, &texts);  // none for what is no text
    }
    for (String& text : texts) out->emplace_back(ViewOfText(all.Names()[i]), std::move(text));
  }
  return S_OK;
}

// ---- All values --------------------------------------------------------------------------------

HRESULT PropertySetIterator::Load(IPropertySet* set) {
  names_ = {};
  values_ = {};
  if (!set) return E_INVALIDARG;
  if (HRESULT hr = set->GetAllProperties(name_array_.Out(), value_array_.Out()); Failed(hr)) {
    return hr;
  }
  if (name_array_.Kind() != (VT_ARRAY | VT_BSTR) ||
      value_array_.Kind() != (VT_ARRAY | VT_VARIANT)) {
    return E_FAIL;
  }
  SAFEARRAY* names = name_array_.Get().parray;
  SAFEARRAY* values = value_array_.Get().parray;
  const uint32_t count = SafeArrayCount(names);
  if (SafeArrayCount(values) != count) return E_FAIL;
  names_ = {static_cast<BSTR*>(SafeArrayAccessData(names)), count};
  values_ = {static_cast<VARIANT*>(SafeArrayAccessData(values)), count};
  return S_OK;
}

// Where a locator lies is known from its folder. A stranger's file may name the place of another one,
// whose index would be written anew.
static constexpr const char16_t* kPlaces[] = {u"DefaultPath", u"SafeLocatorName",
                                              u"LocatorWorkspaceString"};

bool IsPlace(std::u16string_view name) {
  return std::ranges::any_of(kPlaces, [&](auto place) { return CompareNoCase(name, place) == 0; });
}

HRESULT RemovePlaces(IPropertySet* set) {
  for (const char16_t* place : kPlaces) {
    if (HRESULT hr = set->RemoveProperty(place); Failed(hr)) return hr;
  }
  return S_OK;
}

bool IsDeniedOverride(std::u16string_view name) {
  const auto is_in = [&](const char16_t* part) { return FindNoCase(name, part) != name.npos; };
  static constexpr const char16_t* kChosen[] = {u"CLSID",
                                                u"URL",
                                                u"ConnectionFile",
                                                u"WorkspaceString",
                                                u"RD.Val",
                                                u"RD.Table",
                                                u"RD.IndexFileName",
                                                u"PlacenameAlias.",
                                                u"CL.",
                                                u"BrokerDataFolder"};
  return is_in(u"::") && (IsSecret(name) || std::ranges::any_of(kPlaces, is_in) ||
                          std::ranges::any_of(kChosen, is_in));
}

HRESULT GetPrefixedProperties(IPropertySet* set, const char16_t* prefix,
                              const char16_t* class_prefix) {
  PropertySetIterator all;
  if (HRESULT hr = all.Load(set); Failed(hr)) return hr;
  const String start = String(ViewOf(prefix)) + u"::";
  HRESULT found = S_FALSE;
  for (size_t i = 0; i < all.Names().size(); ++i) {
    const std::u16string_view name = ViewOf(all.Names()[i]);
    if (CompareNoCase(name.substr(0, start.size()), start) != 0) continue;
    if (IsDeniedOverride(name)) continue;
    found = set->SetProperty(all.Names()[i] + start.size(), all.Values()[i]);
    if (Failed(found)) return found;
  }
  if (!class_prefix) return found;
  for (const char16_t* word : {prefix, class_prefix}) {
    Variant clsid;
    if (Failed(set->GetProperty((String(word) + u"::CLSID").c_str(), clsid.Out()))) continue;
    if (HRESULT hr = set->SetProperty(u"CLSID", clsid); Failed(hr)) return hr;
  }
  return S_OK;
}

// ---- Properties with a meaning -----------------------------------------------------------------

HRESULT GetLocatorPropertySet(IUnknown* locator, IPropertySet** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  const ComPtr<ILocatorImpl> face = QueryFor<ILocatorImpl>(locator);
  return face ? face->GetProperties(out) : E_NOINTERFACE;
}

HRESULT CopyLocatorPropertySet(IUnknown* locator, IPropertySet** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (const auto settings = QueryFor<ILocatorSettingsCopy>(locator)) {
    return settings->CopySettings(out);
  }
  ComPtr<IPropertySet> properties;
  const HRESULT hr = GetLocatorPropertySet(locator, properties.Out());
  return Failed(hr) ? hr : CopyPropertySet(properties.Get(), out);
}

bool HasLocatorIndex(IPropertySet* set) {
  static constexpr GUID kFileBasedLocator = Uuid("DA70B7E3-10B2-42E3-BFF7-6C81355862BC");
  if (!GetPropertyVariant(set, u"RD.LocatorIndex").texts.empty()) return true;
  GUID clsid;
  return Succeeded(GetPropertyClsid(set, u"CLSID", &clsid)) && clsid == kFileBasedLocator;
}

HRESULT SetConfigKeyword(IPropertySet* set, const char16_t* keyword) {
  if (!set) return E_INVALIDARG;
  if (ViewOf(keyword).empty()) return set->RemoveProperty(u"ConfigKeyword");
  return set->SetProperty(u"ConfigKeyword", Variant(keyword));
}

}  // namespace Vrel
