// A text of a locator definition that may be given several times, once for each language or
// standard:
//
//   <caption>Street</caption>
//   <caption xml:lang="fr">Rue</caption>
//   <caption>or road</caption>
//
//   LE::KeyedText caption(u"xml:lang");
//   if (HRESULT hr = caption.ReadXml(input, u"caption"); Failed(hr)) return hr;
//   caption.GetDefault();                              // u"Street\nor road"
//
// Several elements with one key are the lines of one text, and become as many elements when the
// text is written. Keys are compared without letter case.
#ifndef ENGINE_DEFINITION_KEYED_TEXT_H_
#define ENGINE_DEFINITION_KEYED_TEXT_H_

#include "module/core/simple_array.h"
#include "platform/core/text.h"
#include "platform/xml/xml.h"

namespace Vrel {

namespace LE {

class KeyedText {
 public:
  explicit KeyedText(const char16_t* key_attribute) : key_attribute_(key_attribute) {}
  KeyedText(const KeyedText&) = default;
  // Takes the texts and keeps its own names of the attribute and the elements.
  KeyedText& operator=(const KeyedText& other) {
    entries_ = other.entries_;
    return *this;
  }

  // The text without a key, else the first one, else the empty text.
  const String& GetDefault() const;
  void SetDefault(const char16_t* text);

  // Adds the texts of the children of that name to those that are there.
  HRESULT ReadXml(IXMLDOMNode* node, const char16_t* element);
  // Replaces all children of that name, in front of `before` or at the end. Null: the name that was
  // read.
  HRESULT WriteXml(IXMLDOMNode* parent, IXMLDOMNode* before,
                   const char16_t* element = nullptr) const;

 private:
  struct Entry {
    String text;
    String key;
  };
  Entry* Find(std::u16string_view key);

  SimpleArray<Entry, 4> entries_;
  String key_attribute_;
  String element_;
};

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_KEYED_TEXT_H_
