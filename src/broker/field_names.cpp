#include "broker/field_names.h"

#include "module/values/variants.h"
#include "module/xml/xml.h"
#include "platform/core/values.h"

namespace Vrel {

// ---- Enumerators -------------------------------------------------------------------------------

HRESULT CEnumLocalizedFieldNames::Next(BSTR* language, BSTR* caption) {
  if (!language || !caption) return E_POINTER;
  const auto* current = Current();
  if (!current) return S_FALSE;
  return Guard([&] {
    BString code(current->first), text(current->second);
    Pass();
    *language = code.Detach();
    *caption = text.Detach();
  });
}

HRESULT CEnumLocalizedFieldNames::Add(const String& language, const String& caption) {
  if (language.empty() || caption.empty()) return E_FAIL;
  return Guard([&] { names_.emplace(language, caption); });
}

HRESULT CEnumRecognizedFieldNames::Next(BSTR* language, VARIANT* names) {
  if (!language || !names) return E_POINTER;
  const auto* current = Current();
  if (!current) return S_FALSE;
  return Guard([&] {
    BString code(current->first);
    Variant texts = StringArrayToSafeArray({current->second.begin(), current->second.end()});
    Pass();
    *language = code.Detach();
    *names = texts.Detach();
  });
}

HRESULT CEnumRecognizedFieldNames::Add(const String& language, const String& name) {
  if (language.empty() || name.empty()) return E_FAIL;
  return Guard([&] { names_[language].insert(name); });
}

// ---- Reading -----------------------------------------------------------------------------------

namespace {

// Adds the names of one kind to those that the field has. A field whose first reading fails is not
// entered.
template <class Names>
HRESULT ReadNames(IXMLDOMNode* input, const char16_t* element, const String& field,
                  std::map<String, ComPtr<Names>>* out) {
  return Guard([&] {
    const auto known = out->find(field);
    const ComPtr<Names> names = known != out->end() ? known->second : MakeObject<Names>();
    Check(ForEachChildElement(input, element, [&](IXMLDOMNode* node) {
      String language, text;
      Check(GetXmlAttributeText(node, u"xml:lang", &language, /*required=*/true));
      Check(GetXmlElementText(node, &text));
      return names->Add(language, text);
    }));
    (*out)[field] = names;
    return S_OK;
  });
}

}  // namespace

HRESULT ReadNamedInputsElement(IXMLDOMNode* input, FieldNameDictionaries* out) {
  String field;
  HRESULT hr = GetXmlAttributeText(input, u"name", &field, /*required=*/true);
  if (Succeeded(hr)) hr = ReadNames(input, u"caption", field, &out->localized);
  if (Succeeded(hr)) hr = ReadNames(input, u"recognized_name", field, &out->recognized);
  return hr;
}

HRESULT ReadInputFieldDefinitions(IXMLDOMNode* node, FieldNameDictionaries* out) {
  return ForEachChildElement(
      node, u"input", [&](IXMLDOMNode* input) { return ReadNamedInputsElement(input, out); });
}

HRESULT ReadCountryList(IXMLDOMNode* node, StringArray* out) {
  const HRESULT hr = ForEachChildElement(node, u"country", [&](IXMLDOMNode* country) {
    return GetXmlElementText(country, &out->emplace_back());
  });
  return Failed(hr) ? hr : S_OK;
}

}  // namespace Vrel
