// The misspelling rules of a definition, as its character_equivalency_table elements give them.
//
//   <character_equivalency_table name="default">
//     <entry type="group" from="áàâ" to="a" cost="0.5"/>
//     <noise_chars list="AEIOU"/><double_chars list="LNST"/><ignore_end_chars list="S"/>
//     <allowed_penalties list="0,1,1,2"/>
//   </character_equivalency_table>
//
//   auto table = MakeObject<LE::CharacterEquivalencyTable>();
//   table->ReadXml(element);                                     // throws a StatusError
//   ComPtr<ISearchStrategy> strategy;
//   CreateSoundexLikeStrategy(table.Get(), nullptr, strategy.Out());
//
// Any number of threads may read a table that is filled: each list that it hands out has its own
// cursor.
#ifndef ENGINE_DEFINITION_CHARACTER_EQUIVALENCY_TABLE_H_
#define ENGINE_DEFINITION_CHARACTER_EQUIVALENCY_TABLE_H_

#include <vector>

#include "interfaces/engine/definition/character_equivalency_table.h"
#include "platform/com/com_object.h"

namespace Vrel {

struct IXMLDOMNode;

namespace LE {

class CharacterEquivalencyTable final : public ComObject<ICharacterEquivalencyTable> {
 public:
  // Adds the rules of the element's children; other children are passed over.
  void ReadXml(IXMLDOMNode* element);
  // Where there is no definition: accented, Greek and Cyrillic letters stand for Latin ones, and
  // vowels may be missing.
  static HRESULT BuildDefault(ICharacterEquivalencyTable** out);
  // The same letters, and one typing error: a letter is another one, missing or too many.
  static HRESULT BuildForOneError(ICharacterEquivalencyTable** out);

  HRESULT GetTransitions(ITransitionList** out) override;
  HRESULT GetNoiseChars(ICharsList** out) override;
  HRESULT GetDoubleChars(ICharsList** out) override;
  HRESULT GetIgnoreEndChars(ICharsList** out) override;
  HRESULT GetAllowedPenalties(ICharsList** out) override;

 private:
  static ComPtr<CharacterEquivalencyTable> MakeWithDefaultLetters();

  std::vector<ComPtr<ITransitionItem>> transitions_;
  std::vector<ComPtr<ICharsItem>> noise_, doubles_, ends_, penalties_;
};

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_CHARACTER_EQUIVALENCY_TABLE_H_
