// How well a component of the request fits the value of a record.
//
//   CalculateScore            (text, text) -> from 0 to 1, see spelling_comparer.h
//   CalculatePermutableScore  the same, or word by word in any order when that gives more
//
// "SpellingSensitivity" must be there: the rules of the character table count from this `spell` on.
// "CharacterTable" names the table, whose object is the property "TransitionList::<name>".
// "CompareMode": with "TryIntegers" whole numbers are compared by value.
#ifndef ENGINE_PLUGINS_CALCULATE_SCORE_H_
#define ENGINE_PLUGINS_CALCULATE_SCORE_H_

#include "engine/plugins/base_plugin.h"
#include "engine/plugins/spelling_comparer.h"

namespace Vrel {

class CalculateScore : public BasePlugin<IRepeatablePluginMethod, IBoundedPluginMethod> {
 public:
  HRESULT Configure(IPropertySet* parameters) override {
    return parameters ? BasePlugin::Configure(parameters) : E_INVALIDARG;
  }

 protected:
  void ReadParameters(IPropertySet* parameters) override;
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;

  virtual double Compare(const String& first, const String& second, SpellingComparer::Mask mask) {
    return comparer_.Compare(first, second, mask);
  }

  SpellingComparer comparer_;

 private:
  struct Rules {
    ComPtr<ICharacterEquivalencyTable> table;
    double sensitivity = 0;
    bool try_integers = false;
  };
  Rules rules_;  // of the comparer
  String first_, second_;
};

class CalculatePermutableScore : public CalculateScore {
 protected:
  double Compare(const String& first, const String& second, SpellingComparer::Mask mask) override;

 private:
  std::vector<std::u16string_view> first_words_, second_words_;
};

}  // namespace Vrel

#endif  // ENGINE_PLUGINS_CALCULATE_SCORE_H_
