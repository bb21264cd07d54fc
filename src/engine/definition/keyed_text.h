// A text of a locator definition that may be given several times, once for each language:
//
//   <caption>Street</caption>
//   <caption xml:lang="fr">Rue</caption>
//   <caption>or road</caption>
//
//   LE::KeyedText caption;
//   if (HRESULT hr = caption.ReadXml(input, u"caption"); Failed(hr)) return hr;
//   caption.GetDefault();                              // u"Street\nor road"
//
// Several elements of one language are the lines of one text, and become as many elements when the
// text is written. Letter case does not count in the names of languages.
#ifndef ENGINE_DEFINITION_KEYED_TEXT_H_
#define ENGINE_DEFINITION_KEYED_TEXT_H_

#include <vector>

#include "platform/core/text.h"
#include "platform/xml/xml.h"

namespace Vrel {

namespace LE {

class KeyedText {
 public:
  // The text without a language, else the first one, else the empty text.
  const String& GetDefault() const;
  void SetDefault(const char16_t* text);

  // Adds the texts of the children of that name to those that are there.
  HRESULT ReadXml(IXMLDOMNode* node, const char16_t* element);
  // Replaces all children of that name, in front of `before` or at the end.
  HRESULT WriteXml(IXMLDOMNode* parent, IXMLDOMNode* before, const char16_t* element) const;

 private:
  struct Entry {
    String text;
    String language;
  };
  Entry* Find(std::u16string_view language);

  std::vector<Entry> entries_;
};

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_KEYED_TEXT_H_
