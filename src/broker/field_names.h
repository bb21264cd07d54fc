// What a broker's input fields are called: captions for people, and the column names by which a
// table's field is taken for the input; each in any number of languages.
//
//   <input name="City">
//     <caption xml:lang="de">Ort</caption>
//     <recognized_name xml:lang="de">Stadt</recognized_name>
//   </input>
//
//   FieldNameDictionaries names;
//   HRESULT hr = ReadInputFieldDefinitions(inputs, &names);
//   names.localized[u"City"]->Next(language.Out(), caption.Out());
//
// Names of elements and attributes are case-sensitive. A missing attribute and an empty text fail.
// Fill the dictionaries before reading them. An enumerator has one position, so callers get copies.
#ifndef BROKER_FIELD_NAMES_H_
#define BROKER_FIELD_NAMES_H_

#include <map>
#include <optional>
#include <set>
#include <vector>

#include "interfaces/broker/geocode_server_component.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"

namespace Vrel {

struct IXMLDOMNode;

// Names by language, in the order of the languages' codes.
template <class Interface, class Names>
class FieldNamesByLanguage : public ComObject<Interface> {
 public:
  HRESULT GetCount(int32_t* languages) override {
    return HandOut(static_cast<int32_t>(names_.size()), languages);
  }
  HRESULT Reset() override {
    last_.reset();
    return S_OK;
  }
  void CopyNames(const FieldNamesByLanguage& other) { names_ = other.names_; }

 protected:
  // The entry at the position, null at the end. Pass moves on.
  const std::pair<const String, Names>* Current() const {
    const auto at = last_ ? names_.upper_bound(*last_) : names_.begin();
    return at == names_.end() ? nullptr : &*at;
  }
  void Pass() { last_ = Current()->first; }

  std::map<String, Names> names_;

 private:
  std::optional<String> last_;  // the language that was given last
};

class CEnumLocalizedFieldNames final
    : public FieldNamesByLanguage<IEnumLocalizedFieldNames, String> {
 public:
  HRESULT Next(BSTR* language, BSTR* caption) override;
  HRESULT Add(const String& language, const String& caption);  // the first one of a language counts
};

class CEnumRecognizedFieldNames final
    : public FieldNamesByLanguage<IEnumRecognizedFieldNames, std::set<String>> {
 public:
  HRESULT Next(BSTR* language, VARIANT* names) override;
  HRESULT Add(const String& language, const String& name);
};

struct FieldNameDictionaries {  // by input field
  std::map<String, ComPtr<CEnumLocalizedFieldNames>> localized;
  std::map<String, ComPtr<CEnumRecognizedFieldNames>> recognized;
};

// All "input" children of the node. S_FALSE when there is none.
HRESULT ReadInputFieldDefinitions(IXMLDOMNode* node, FieldNameDictionaries* out);
// One input: the field that its attribute "name" names. A field may be described in several places.
HRESULT ReadNamedInputsElement(IXMLDOMNode* input, FieldNameDictionaries* out);

// Appends the texts of all "country" children.
HRESULT ReadCountryList(IXMLDOMNode* node, StringArray* out);

}  // namespace Vrel

#endif  // BROKER_FIELD_NAMES_H_
