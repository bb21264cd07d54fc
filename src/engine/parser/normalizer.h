// The ways to write a text by an alias list: an index holds its keys in each of them, so that
// "Saint James" is found by "St James" too.
//
//   ComPtr<IStandardizer> normalizer = MakeNormalizer(definition, document, u"names");
//   ComPtr<IStringEnum> forms;
//   normalizer->Standardize(u"St James", forms.Out());          // "Saint James"
//
// A normalizer is for one thread.
#ifndef ENGINE_PARSER_NORMALIZER_H_
#define ENGINE_PARSER_NORMALIZER_H_

#include <memory>

#include "engine/parser/synonym_dict.h"
#include "interfaces/engine/parser/standardizer.h"
#include "platform/com/com_object.h"

namespace Vrel {

struct IConfiguration;
struct IXMLDOMNode;

// Of an alias list that the definition has. Without a name one that knows no other forms. Throws a
// StatusError.
ComPtr<IStandardizer> MakeNormalizer(IConfiguration* definition, IXMLDOMNode* document,
                                     const String& alias_list);

class Normalizer final : public ComObject<IStandardizer> {
 public:
  // `spellings`, null for none, are those of the list's character table.
  Normalizer(std::shared_ptr<const SynonymDict> aliases,
             std::unique_ptr<LetterSpellings> spellings);

  // All forms that differ from the text by more than letter case, with heads in place of other
  // words and one blank for each run of separators. Possibly none.
  HRESULT Standardize(const char16_t* text, IStringEnum** out) override;

 private:
  const std::shared_ptr<const SynonymDict> aliases_;
  const std::unique_ptr<LetterSpellings> spellings_;
  CCharSet separators_;
  SynonymMatcher matcher_;
};

}  // namespace Vrel

#endif  // ENGINE_PARSER_NORMALIZER_H_
