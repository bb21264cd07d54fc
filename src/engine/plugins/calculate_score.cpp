#include "engine/plugins/calculate_score.h"

#include <algorithm>

#include "interfaces/engine/definition/character_equivalency_table.h"
#include "module/values/properties.h"
#include "module/values/texts.h"
#include "platform/data/property_set.h"

namespace Vrel {

void CalculateScore::ReadParameters(IPropertySet* set) {
  double sensitivity = 0;
  Check(GetPropertyAsDouble(set, u"SpellingSensitivity", &sensitivity));
  String name, mode;
  GetPropertyAsString(set, u"CharacterTable", &name);
  GetPropertyAsString(set, u"CompareMode", &mode);
  Variant table;
  GetPropertyAsVariant(set, (u"TransitionList::" + name).c_str(), &table);
  rules_ = {ObjectOf<ICharacterEquivalencyTable>(table), sensitivity,
            CompareNoCase(mode, u"TryIntegers") == 0};
}

void CalculateScore::Run(const PluginArguments& arguments, IPropertySet*, Variant* out) {
  arguments.Expect(2, 2, E_INVALIDARG);
  String copy;
  for (const auto& [index, text] : {std::pair(0, &first_), {1, &second_}}) {
    *text = arguments.ViewText(index, &copy);
    MakeUpper(text);
  }

  // In place of an original text there may be a mask of letters that were replaced already.
  SpellingComparer::Mask mask;
  VARIANT replaced;
  VariantInit(&replaced);
  const bool is_first = Succeeded(arguments.GetOriginal(0, &replaced));
  if ((is_first || Succeeded(arguments.GetOriginal(1, &replaced))) &&
      replaced.vt == (VT_BYREF | VT_UI1) && replaced.byref) {
    mask = {static_cast<const uint8_t*>(replaced.byref), (is_first ? first_ : second_).size()};
  }
  VariantClear(&replaced);
  // Done here, since most methods of an opened locator never run.
  comparer_.Configure(rules_.table.Get(), rules_.sensitivity, rules_.try_integers);
  comparer_.BeginRequest();
  *out = Compare(first_, second_, mask);
}

double CalculatePermutableScore::Compare(const String& first, const String& second,
                                         SpellingComparer::Mask mask) {
  const double whole = comparer_.Compare(first, second, mask);
  if (whole >= 1.0) return whole;
  constexpr std::u16string_view kSeparators = u" ,-";
  const auto split = [&](std::u16string_view text, std::vector<std::u16string_view>* words) {
    SplitTokens(text.substr(0, SpellingComparer::kLongestText), kSeparators, true, words);
    return words->size();
  };
  const size_t count = std::max(split(first, &first_words_), split(second, &second_words_));
  if (count == 0) return whole;

  double sum = 0, best_of_all = -1;
  for (std::u16string_view word : first_words_) {
    if (second_words_.empty()) break;
    double best = -1;
    auto partner = second_words_.begin();
    for (auto other = partner; other != second_words_.end(); ++other) {
      const double similarity = comparer_.Compare(word, *other, {});
      if (similarity <= best) continue;
      best = similarity;
      partner = other;
    }
    second_words_.erase(partner);
    sum += best;
    best_of_all = std::max(best_of_all, best);
  }
  const double mean = sum / static_cast<double>(count);
  // One good word lifts the others.
  return std::max(whole, best_of_all >= 0.8 ? 0.2 * mean + 0.8 : mean);
}

}  // namespace Vrel
