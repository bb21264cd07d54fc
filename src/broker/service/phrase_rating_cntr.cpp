/*
 * Rates locators by the groups of words from a text that they know. ReadText folds the text into
 * words, phrases, countries and a postal code, ListGroups combines them, and ScoreGroups adds up
 * points for each locator. If that decides, MakeRatings scales the scores to 100; otherwise a
 * table of priorities is tried for a lone house number, and then the ratings by single words.
 * Countries and specificators may raise the result. Scores refer to locators by their position in
 * the constructor's list, which positions_ finds by name.
 */
#include "broker/service/phrase_rating_cntr.h"

#include <algorithm>
#include <set>

#include "broker/service/word_runs.h"
#include "engine/definition/definition_xml.h"
#include "module/values/texts.h"
#include "platform/core/values.h"

namespace Vrel {

namespace {

constexpr char16_t kSeparators[] = u" ,?\u00AC";

StringArray SplitNames(const String& list) {
  std::vector<std::u16string_view> names;
  SplitTokens(list, u",", true, &names);
  return StringArray(names.begin(), names.end());
}

// Even an empty list counts as 1, so WeighGroup can divide by the result.
uint32_t CountNames(const String& list) {
  return static_cast<uint32_t>(std::ranges::count(list, u',')) + 1;
}

// The score that a group of words adds to each locator that knows it.
uint32_t WeighGroup(const String& text, uint32_t words, uint32_t locators) {
  // The weight grows with the words and is shared among the locators that know the group: two
  // words known to 3 locators give each 2 * 100 / 3 = 66, four words known to one give 800. Past
  // five words the factor stays at 16.
  constexpr uint32_t kFactors[] = {1, 1, 2, 4, 8, 16};
  if (words > 5) return 1600 / locators;
  if (words >= 2) return kFactors[words] * 100 / locators;
  // A single word known to 4 locators gives each 200 / 4 = 50, known to 5 it gives nothing. A
  // number counts just as a house number that one locator alone knows.
  if (locators >= 5) return 0;
  if (!IsNumericText(text)) return kFactors[words] * 200 / locators;
  return locators == 1 && IsHouseNumberToken(text) ? kFactors[words] * 200 : 0;
}

}  // namespace

// ---- Setting up --------------------------------------------------------------------------------

CPhraseRatingCntr::CPhraseRatingCntr(const RecognitionDataSet& global,
                                     const std::vector<LocatorFreqData>& locators,
                                     const CSingleWordRatingCntr& single_words,
                                     uint32_t ranked_locators, const char16_t* priority_table)
    : locators_(locators),
      ranked_locators_(ranked_locators),
      single_words_(single_words),
      completer_(global) {
  if (global.relationships.empty()) throw StatusError{E_FAIL};
  groups_ = global.hashed_dictionaries[0];
  lists_of_groups_ = global.relationships[0];
  locator_lists_ = global.dictionaries[0];
  for (const LocatorFreqData& locator : locators) {
    // The number equals the locator's index in `locators` as long as the names differ; a repeated
    // name would shift those after it.
    positions_.try_emplace(locator.name, static_cast<uint32_t>(positions_.size()));
  }
  Check(generator_.SetConfigurableInternals(global.definition.Get(), u"", false));
  // A null or empty path means no table; one that is given but cannot be loaded fails the
  // constructor.
  if (const String path(ViewOf(priority_table)); !path.empty()) {
    if (!priorities_.emplace().Load(path)) throw StatusError{E_FAIL};
  }
  LoadCountrySpecificators(global.definition.Get());
}

void CPhraseRatingCntr::LoadCountrySpecificators(IConfiguration* definition) {
  ComPtr<IXMLDOMNode> document, section;
  Check(definition->GetDocument(document.Out()));
  Check(document->selectSingleNode(
      u"/locators/locator/grammar/section[@desc=\"Country specificators\"]", section.Out()));
  if (!section) return;
  LE::ForEachChild(section.Get(), u"def", [&](IXMLDOMNode* country) {
    const std::optional<String> name = LE::FindAttribute(country, u"name");
    if (!name) return;
    for (String& text : LE::ChildTexts(country, u"spec")) {
      if (!text.empty()) specificators_.emplace(*name, std::move(text));
    }
  });
}

// ---- Rating ------------------------------------------------------------------------------------

std::vector<uint32_t> CPhraseRatingCntr::RateWords(std::u16string_view text,
                                                   std::u16string_view separators,
                                                   RatingDetailList* details) const {
  if (details) details->clear();
  const Request request = ReadText(text);
  std::vector<WordGroup> groups = ListGroups(request);
  Scores scores = ScoreGroups(request.countries, &groups);
  std::vector<uint32_t> ratings;
  // A decision is not enough by itself: the deciding group may be known just to locators that are
  // not in the list, and then no score rises above 0.
  if (scores.is_decided && scores.best > 0) {
    // Has to come before MakeRatings, into which the scores are moved.
    if (details) Explain(groups, scores, request.is_corrected, details);
    ratings = MakeRatings(std::move(scores), text);
    RaiseCountries(request.countries, &ratings);
  } else if (ScoreByPriority(groups, &scores)) {
    ratings = MakeRatings(std::move(scores), text);
  } else {
    ratings = single_words_.RateWords(text, separators, details);
  }
  RaiseBySpecificators(request.words, separators, &ratings);
  return ratings;
}

CPhraseRatingCntr::Request CPhraseRatingCntr::ReadText(std::u16string_view text) const {
  Request request;
  String folded(text);
  generator_.NormalizeText(false, &folded);
  String rest, code;
  // The code is cut out of the text if the groups know it; otherwise it stays there and is treated
  // like other words.
  if (generator_.ExtractPostalCode(folded, &rest, &code) && FindLocators(code)) {
    folded = std::move(rest);
    request.postal_code = std::move(code);
  }
  request.countries = generator_.FindCountryNames(folded);

  StringArray in_order = SplitWords(folded, kSeparators);
  generator_.GenerateSearchKeys(completer_.words(), completer_.exact_strategy(), &in_order);
  generator_.ApplyStreetTypeMapping(&in_order);
  AddHouseNumberPrefixes(&in_order);
  const StringArray words = generator_.GetTellingWords(JoinWords(in_order), kSeparators);

  StringArray phrases;
  // Looks at neighbouring words in the order of the text, before their spelling is corrected. The
  // callback returns false even for a known phrase, so that the search goes on and several can be
  // collected.
  FindWordRun(in_order, 2, [&](const String& phrase, size_t, size_t) {
    if (completer_.IsKnownPhrase(phrase, words)) phrases.push_back(phrase);
    return false;
  });
  request.words = completer_.CorrectSpelling(words, &request.is_corrected);
  if (!phrases.empty()) {
    request.words.insert(request.words.end(), phrases.begin(), phrases.end());
    // unique drops just neighbouring repeats, hence the sorting, which gives up the order of the
    // text.
    std::ranges::sort(request.words);
    const auto repeated = std::ranges::unique(request.words);
    request.words.erase(repeated.begin(), repeated.end());
  }
  return request;
}

// None when there are too many of them to be looked up.
std::vector<CPhraseRatingCntr::WordGroup> CPhraseRatingCntr::ListGroups(
    const Request& request) const {
  constexpr uint64_t kMostGroups = 600;
  const auto count = static_cast<uint32_t>(request.words.size());
  // Tries groups of up to four words, then of up to three if there would be more than 600. If both
  // are too many, the list is empty, even of the postal code, and RateWords falls back on single
  // words.
  for (uint32_t largest : {4, 3}) {
    if (CIndexGenerator::CountWordCombinations(count, largest) > kMostGroups) continue;
    std::vector<WordGroup> groups = generator_.BuildWordGroups(request.words, largest);
    // The weight of 2 lets a postal code decide by itself in ScoreGroups, like a group of two
    // words.
    if (!request.postal_code.empty()) groups.push_back({request.postal_code, 2});
    return groups;
  }
  return {};
}

std::optional<String> CPhraseRatingCntr::FindLocators(const String& group) const {
  // The group's position in the dictionary leads to the number of a list, of which the first found
  // is taken, and that number to the names, parted by commas. A group missing at one of the first
  // two steps is unknown, not an error.
  uint32_t position = 0, list = 0;
  if (group.empty() ||
      Failed(groups_->Find(group.c_str(), static_cast<uint32_t>(group.size()), &position))) {
    return {};
  }
  ComPtr<IFindResult> found;
  if (!IsThere(lists_of_groups_->Lookup(position, found.Out()))) return {};
  Check(found->Reset());
  if (!IsThere(found->Next(&list))) return {};
  BString names;
  Check(locator_lists_->GetKeyText(list, names.Out()));
  return names.Str();
}

CPhraseRatingCntr::Scores CPhraseRatingCntr::ScoreGroups(const StringArray& countries,
                                                         std::vector<WordGroup>* groups) const {
  Scores scores;
  for (uint32_t i = 0; i < locators_.size(); ++i) scores.locators.push_back({0, i});
  for (size_t i = 0; i < groups->size(); ++i) {
    // A copy, because push_back below can move the elements while the group is in use. The size is
    // read anew in each round, so added pairs are scored in this same loop.
    const WordGroup group = (*groups)[i];
    const std::optional<String> names = FindLocators(group.text);
    if (!names) continue;
    const uint32_t count = CountNames(*names);
    if (group.weight >= 2) scores.is_decided = true;
    if (IsHouseNumberToken(group.text)) {
      if (count == 1) {
        scores.is_decided = true;
      } else {
        // A house number known to several locators is tried again, paired with a country of the
        // text that is among them. Weight 2 lets a known pair decide; the search in `groups` keeps
        // it from counting twice.
        for (const String& country : countries) {
          if (names->find(country) == names->npos) continue;
          WordGroup pair = {MakeWordPair(country, group.text), 2};
          if (std::ranges::find(*groups, pair) == groups->end()) groups->push_back(std::move(pair));
        }
      }
    }
    const uint32_t weight = WeighGroup(group.text, group.weight, count);
    if (weight == 0) continue;
    for (const String& name : SplitNames(*names)) {
      const auto locator = positions_.find(name);
      // Names that are not loaded get no score, but they are part of `count` and so lessen the
      // share of the others.
      if (locator == positions_.end()) continue;
      uint32_t& score = scores.locators[locator->second].score;
      score += weight;
      scores.best = std::max(scores.best, score);
      // The entries of one group follow each other, which Explain relies on.
      scores.reasons.emplace_back(i, locator->second);
    }
  }
  return scores;
}

bool CPhraseRatingCntr::ScoreByPriority(const std::vector<WordGroup>& groups,
                                        Scores* scores) const {
  // Applies to a single house number and nothing else; a pair that ScoreGroups has added already
  // rules it out.
  if (!priorities_ || groups.size() != 1 || groups[0].weight != 1 ||
      !IsHouseNumberToken(groups[0].text)) {
    return false;
  }
  const std::optional<String> names = FindLocators(groups[0].text);
  if (!names) return false;
  bool is_any_found = false;
  // Priorities replace the scores of ScoreGroups: 0.25 gives 25, and MakeRatings then scales the
  // best to 100.
  scores->best = 0;
  for (const String& name : SplitNames(*names)) {
    const auto locator = positions_.find(name);
    if (locator == positions_.end()) continue;
    const double percent = std::clamp(priorities_->GetPriority(name) * 100, 0.0, 100.0);
    uint32_t& score = scores->locators[locator->second].score;
    score = static_cast<uint32_t>(percent);
    scores->best = std::max(scores->best, score);
    is_any_found = true;
  }
  return is_any_found;
}

// ---- From scores to ratings --------------------------------------------------------------------

std::vector<uint32_t> CPhraseRatingCntr::MakeRatings(Scores scores,
                                                     std::u16string_view text) const {
  std::vector<Score>& sorted = scores.locators;
  std::ranges::sort(sorted, [](const Score& a, const Score& b) {
    return std::pair(a.score, a.locator) > std::pair(b.score, b.locator);
  });
  const double factor = scores.best > 0 ? 100.0 / scores.best : 100.0;
  const auto to_rating = [&](double score) { return static_cast<uint32_t>(score * factor + 0.5); };
  std::vector<uint32_t> ratings(sorted.size());
  std::optional<StringArray> words;  // for ties
  for (size_t i = 0, end; i < sorted.size(); i = end) {
    const uint32_t score = sorted[i].score;
    // Finds the end of a run of equal scores. Zeros are not gathered, so each is a run of its own
    // and gets the rating 0 without a tie to break.
    for (end = i + 1; end < sorted.size() && score > 0 && sorted[end].score == score;) ++end;
    // A tie that starts past the ranked locators keeps equal ratings; one that starts before them
    // is broken as a whole.
    if (end == i + 1 || i >= ranked_locators_) {
      for (size_t k = i; k < end; ++k) ratings[sorted[k].locator] = to_rating(score);
      continue;
    }
    if (!words) {
      String folded(text);
      generator_.NormalizeText(false, &folded);
      words = generator_.GetTellingWords(folded, kSeparators);
      generator_.GenerateSearchKeys(completer_.words(), completer_.exact_strategy(), &*words);
    }
    // The locator that has the words most often keeps the score; the others lie between it and the
    // next lower one.
    const std::vector<uint64_t> extra = BreakTie(&sorted[i], end - i, *words);
    const uint64_t most = std::ranges::max(extra);
    // Take scores of 200, 200 and 100 with extras of 8000 and 4000. The first keeps 200 and is
    // rated 100; the second gets 0.5 * (200 - 100) + 100 = 150, rated 75; the third is rated 50.
    // If none of the tied has the words, they all keep their score.
    const uint32_t next = end < sorted.size() ? sorted[end].score : 0;
    for (size_t k = i; k < end; ++k) {
      const double share =
          most == 0 ? 1.0 : static_cast<double>(extra[k - i]) / static_cast<double>(most);
      // At least 1, so that a locator with a score is not rated like one without.
      ratings[sorted[k].locator] = std::max(1u, to_rating(share * (score - next) + next));
    }
  }
  return ratings;
}

// The weight of each tied locator: its shares of the words, weighted by their lengths.
std::vector<uint64_t> CPhraseRatingCntr::BreakTie(const Score* tied, size_t count,
                                                  const StringArray& words) const {
  size_t longest = 0;
  for (const String& word : words) longest = std::max(longest, word.size());
  std::vector<uint64_t> extra(count);
  std::vector<double> frequencies(count);
  for (const String& word : words) {
    double all = 0;
    for (size_t k = 0; k < count; ++k) {
      frequencies[k] = static_cast<double>(locators_[tied[k].locator].GetWordFrequency(word));
      all += frequencies[k];
    }
    // A word that none of them has cannot tell them apart, and its sum would be a division by
    // zero.
    if (all == 0) continue;
    // If the longest word has 6 letters, one of 4 weighs 400 / 6 = 66. For the longest, with
    // weight 100, frequencies of 30 and 10 add 7500 and 2500.
    const auto weight = static_cast<double>(word.size() * 100 / longest);
    for (size_t k = 0; k < count; ++k) {
      extra[k] += static_cast<uint64_t>(frequencies[k] * weight * 100 / all + 0.5);
    }
  }
  return extra;
}

void CPhraseRatingCntr::RaiseCountries(const StringArray& countries,
                                       std::vector<uint32_t>* ratings) const {
  for (const String& country : countries) {
    const auto locator = positions_.find(country);
    if (locator == positions_.end()) continue;
    uint32_t& rating = (*ratings)[locator->second];
    // Just below the best, which has 100: a rating of 40 becomes 99, and 100 is kept.
    rating = std::max(rating, 99u);
  }
}

void CPhraseRatingCntr::RaiseBySpecificators(const StringArray& words,
                                             std::u16string_view separators,
                                             std::vector<uint32_t>* ratings) const {
  const std::set<std::u16string_view> given(words.begin(), words.end());
  for (const auto& [name, text] : specificators_) {
    const auto locator = positions_.find(name);
    // A locator rated 0 is not raised, even if its specificator is in the text.
    if (locator == positions_.end() || (*ratings)[locator->second] == 0) continue;
    const StringArray wanted = SplitWordsCJK(text, separators);
    // The words of the specificator must all be given, in whatever order. The rating of 200 then
    // lies above the 100 at which MakeRatings ends.
    if (!wanted.empty() && wanted.size() <= words.size() &&
        std::ranges::all_of(wanted, [&](const String& word) { return given.contains(word); })) {
      (*ratings)[locator->second] = 200;
    }
  }
}

void CPhraseRatingCntr::Explain(const std::vector<WordGroup>& groups, const Scores& scores,
                                bool is_corrected, RatingDetailList* details) const {
  details->push_back({Format(u"Combinations={%d}", groups.size()), {}});
  const auto& reasons = scores.reasons;
  for (size_t i = 0; i < reasons.size();) {
    const size_t group = reasons[i].first;
    String text = Format(u"%s-[%d]: ", groups[group].text, groups[group].weight);
    text += locators_[reasons[i].second].name;
    // Joins the locators of one group into one line, such as "main st-[2]: Canada,Chile". Groups
    // that gave no score do not appear.
    for (++i; i < reasons.size() && reasons[i].first == group; ++i) {
      text += u',' + locators_[reasons[i].second].name;
    }
    details->push_back({std::move(text), {}});
  }
  if (is_corrected) details->push_back({u"CorrectedSpelling", {}});
}

}  // namespace Vrel
