/*
 * Reads the inputs that a definition's locator element declares and offers them to hosts as field
 * objects and as lists of recognized names. ReadXml fills the state. Index access then shows the
 * declared fields, the default input and the category as one sequence, and Find searches that
 * sequence. The Create methods only read the state, so they belong after ReadXml.
 */
#include "engine/definition/address_inputs.h"

#include "engine/definition/definition_xml.h"
#include "engine/definition/names.h"
#include "module/values/variants.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace LE {

namespace {

ComPtr<IFieldEdit> CreateInputField(const AddressInput& input) {
  // A host gets only the default caption text here, not the captions in other languages.
  return NewInputField(input.name.c_str(), input.caption.GetDefault().c_str(), input.length,
                       input.required);
}

}  // namespace

void AddressInput::ReadXml(IXMLDOMNode* element) {
  name = RequiredAttribute(element, u"name");
  caption.ReadXml(element, u"caption");  // one that cannot be read counts as absent
  ReadAttribute(element, u"length", &length);
  GetXmlAttributeBool(element, u"required", &required);
  recognized_names = ChildTexts(element, u"recognized_name");
}

// Clears the object before the first check, so even a null document leaves it empty, and a second
// read never adds to the first.
void AddressInputs::ReadXml(IXMLDOMNode* document) {
  *this = AddressInputs();
  if (!document) throw StatusError{E_INVALIDARG};
  const ComPtr<IXMLDOMNode> locator = FindLocatorElement(document);
  const ComPtr<IXMLDOMNode> inputs = RequiredChild(locator.Get(), u"inputs");
  const ComPtr<IXMLDOMNode> single = FindUniqueChild(inputs.Get(), u"default_input");
  if (!single) Refuse(inputs.Get(), u"have no default_input");
  default_input_.ReadXml(single.Get());
  default_grammar_ref_ = RequiredAttribute(single.Get(), u"grammar_ref");
  ForEachChild(inputs.Get(), u"input",
               [&](IXMLDOMNode* input) { fields_.emplace_back().ReadXml(input); });
  // The category has no element in the XML, so it is set up again here after each reset.
  category_.name = u"Category";
  category_.caption.SetDefault(u"Category");
  category_.length = 2000;
}

AddressInput& AddressInputs::operator[](size_t index) {
  // With three fields, 0 to 2 are those fields, 3 is the default input and 4 the category; a
  // larger index also ends at the category.
  if (index < fields_.size()) return fields_[index];
  return index == fields_.size() ? default_input_ : category_;
}

int32_t AddressInputs::Find(std::u16string_view name) const {
  for (size_t i = 0; i < size(); ++i) {
    // Goes in index order, so a declared field is found before a default input of the same name.
    if (IsSameName((*this)[i].name, name)) return static_cast<int32_t>(i);
  }
  return -1;
}

HRESULT AddressInputs::CreateInputFields(IFields** out) const {
  return GuardOut(out, [&] {
    const ComPtr<IFieldsEdit> result = NewFields();
    // The default input stands in only when no field is declared. Fields that are all unlisted
    // give an empty set.
    if (fields_.empty()) Check(result->AddField(CreateInputField(default_input_).Get()));
    for (const AddressInput& input : fields_) {
      if (input.listed) Check(result->AddField(CreateInputField(input).Get()));
    }
    return result.CopyTo(out);
  });
}

HRESULT AddressInputs::CreateDefaultInputField(IField** out) const {
  return GuardOut(out, [&] { return CreateInputField(default_input_).CopyTo(out); });
}

HRESULT AddressInputs::CreateRecognizedNames(IPropertySet** out) const {
  return GuardOut(out, [&] {
    const ComPtr<IPropertySet> result = NewPropertySet();
    auto add = [&](const AddressInput& input) {
      Check(
          result->SetProperty(input.name.c_str(), StringArrayToSafeArray(input.recognized_names)));
    };
    for (const AddressInput& input : fields_) {
      if (input.listed) add(input);
    }
    add(default_input_);
    return result.CopyTo(out);
  });
}

}  // namespace LE

}  // namespace Vrel
