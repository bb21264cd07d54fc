// The inputs of a request that a definition declares: one line, and the fields of a record.
//
//   <inputs>
//     <default_input name="Line" length="200" grammar_ref="OneLine"/>
//     <input name="City" length="60">
//       <caption>City</caption><caption xml:lang="fr">Ville</caption>
//       <recognized_name>TOWN</recognized_name>
//     </input>
//   </inputs>
//
//   LE::AddressInputs inputs;
//   inputs.ReadXml(document);
//   for (size_t i = 0; i < inputs.size(); ++i) … inputs[i].name …
#ifndef ENGINE_DEFINITION_ADDRESS_INPUTS_H_
#define ENGINE_DEFINITION_ADDRESS_INPUTS_H_

#include <vector>

#include "engine/definition/keyed_text.h"
#include "platform/core/values.h"

namespace Vrel {

struct IField;
struct IFields;
struct IPropertySet;
struct IXMLDOMNode;

namespace LE {

struct AddressInput {
  String name;
  KeyedText caption;
  int32_t length = 0;            // in characters; 100 always fit
  StringArray recognized_names;  // of a host's fields that carry this input
  bool required = false;
  bool listed = true;  // offered to hosts and read from records

  void ReadXml(IXMLDOMNode* element);  // throws a StatusError
  // How long a text for this input may be.
  size_t LongestText() const { return length > 100 ? static_cast<size_t>(length) : 100; }
};

class AddressInputs {
 public:
  // Replaces what was read. Throws a StatusError.
  void ReadXml(IXMLDOMNode* document);

  // All inputs: those of records in their order, then the default one, then the category.
  size_t size() const { return fields_.size() + 2; }
  AddressInput& operator[](size_t index);
  const AddressInput& operator[](size_t index) const {
    return const_cast<AddressInputs&>(*this)[index];
  }
  int32_t Find(std::u16string_view name) const;  // letter case aside; -1: none

  const std::vector<AddressInput>& fields() const { return fields_; }
  const AddressInput& default_input() const { return default_input_; }
  const String& default_grammar_ref() const { return default_grammar_ref_; }

  // What hosts see of them: the listed fields, or the default input when there are no fields.
  HRESULT CreateInputFields(IFields** out) const;
  HRESULT CreateDefaultInputField(IField** out) const;
  // One array of texts for each listed field, then that of the default input.
  HRESULT CreateRecognizedNames(IPropertySet** out) const;

 private:
  std::vector<AddressInput> fields_;
  AddressInput default_input_;
  String default_grammar_ref_;
  AddressInput category_;
};

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_ADDRESS_INPUTS_H_
