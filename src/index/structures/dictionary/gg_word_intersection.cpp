/*
 * Finds the texts that contain the words of a question in whatever order, and merges them with the
 * match of the whole question. For each word, the texts of all dictionary words found for it are
 * marked in a bitmap, and a running list shrinks to the marked ones. After each word that list
 * becomes the candidates for the question up to the word's end. Bitmap and list are members that
 * each pass overwrites, so an object can serve only one call at a time.
 */
#include "index/structures/dictionary/gg_word_intersection.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "platform/system/errors.h"

namespace Vrel {

namespace {

constexpr uint32_t kManyTexts = 10000;

// Single words may not lose letters: too many would fit.
class NoDroppedLetters {
 public:
  explicit NoDroppedLetters(CGGSearchStrategyI& strategy) : strategy_(strategy) {
    strategy_.SetDropAllowed(false);
  }
  // Runs also when MarkTexts throws, so that the question's strategy does not stay restricted
  // after the search.
  ~NoDroppedLetters() { strategy_.SetDropAllowed(true); }
  NoDroppedLetters(const NoDroppedLetters&) = delete;
  NoDroppedLetters& operator=(const NoDroppedLetters&) = delete;

 private:
  CGGSearchStrategyI& strategy_;
};

}  // namespace

// The words are views into `text`, so their addresses give their offsets, which MatchWords relies
// on. Separators at the end yield no empty word.
std::vector<std::u16string_view> SplitWordsWithEnds(std::u16string_view text,
                                                    std::u16string_view separators) {
  std::vector<std::u16string_view> words;
  for (size_t begin = 0, end; begin < text.size(); begin = end) {
    begin = std::min(text.find_first_not_of(separators, begin), text.size());
    end = std::min(text.find_first_of(separators, begin), text.size());
    if (begin < end) words.push_back(text.substr(begin, end - begin));
  }
  return words;
}

CHndl<CGGSDMatchResult> CGGWordIntersection::Match(const CGGSMatchQuestion& question,
                                                   const Words& words,
                                                   const CHndl<CGGSearchStrategyI>& alias,
                                                   const CHndl<CGGSDMatchResult>& whole) {
  std::vector<Entry> entries;
  // False means that no word was rare enough to tell anything. No entry has been added then, so
  // the second pass starts from an empty list.
  if (!MatchWords(question, words, alias, false, &entries)) {
    MatchWords(question, words, alias, true, &entries);
  }
  if (entries.empty()) return whole;
  // What the first of several words matches by itself is of little use.
  if (entries.size() > 2) entries.erase(entries.begin());
  if (!whole->IsEmpty()) {
    const Entry& longest = whole->GetLongest();
    const auto place = std::find_if(entries.begin(), entries.end(), [&](const Entry& entry) {
      return entry.length >= longest.length;
    });
    if (place != entries.end() && place->length == longest.length) {
      // A common word's entry shares its candidates with the entry before it. Adding to them in
      // place would change the shorter match too.
      place->candidates = place->candidates->Copy();
      place->candidates->Add(*longest.candidates);
    } else {
      entries.insert(place, longest);
    }
  }
  auto result = MakeEngineObject<CGGSDMatchResult>();
  for (Entry& entry : entries) result->Add(entry.length, std::move(entry.candidates));
  return result;
}

bool CGGWordIntersection::MatchWords(const CGGSMatchQuestion& question, const Words& words,
                                     const CHndl<CGGSearchStrategyI>& alias, bool take_common,
                                     std::vector<Entry>* entries) {
  const NoDroppedLetters guard(*question.strategy);
  bool is_first = true;
  texts_.clear();
  for (const std::u16string_view word : SplitWordsWithEnds(question.text, words.separators)) {
    const size_t begin = word.data() - question.text.data();
    const auto& strategy = question.IsExactAt(begin) ? alias : question.strategy;
    const bool tells = MarkTexts(word, words, strategy, take_common);
    if (tells) {
      KeepMarkedTexts(std::exchange(is_first, false));
      if (texts_.empty()) break;
    } else if (is_first) {
      // Common words before the first telling one have no list to pass on, so they get no entry.
      continue;
    }
    const uint32_t length = static_cast<uint32_t>(begin + word.size());
    entries->push_back({length, tells ? ListTexts() : entries->back().candidates});
  }
  return !is_first;
}

// Returns false, with the marks untouched, when one of the dictionary words found has more than
// kManyTexts texts and `take_common` is off.
bool CGGWordIntersection::MarkTexts(std::u16string_view word, const Words& words,
                                    const CHndl<CGGSearchStrategyI>& strategy, bool take_common) {
  const CHndl<CGGSearchResultI> found =
      words.dictionary.Search(word.data(), static_cast<uint32_t>(word.size()), strategy);
  if (!take_common) {
    found->Reset(nullptr);
    for (uint32_t id; found->Next(&id);) {
      if (words.texts.GetIdCount(id) > kManyTexts) return false;
    }
  }
  marks_.assign(words.text_count / 64 + 1, 0);
  found->Reset(nullptr);
  for (uint32_t id; found->Next(&id);) {
    const CHndl<CGGSearchResultI> texts = words.texts.GetIds(id);
    texts->Reset(nullptr);
    for (uint32_t text; texts->Next(&text);) {
      // Keeps the write within the bitmap: text 70 is bit 6 of marks_[1].
      if (text >= words.text_count) throw CArchiveException();
      marks_[text / 64] |= uint64_t{1} << text % 64;
    }
  }
  return true;
}

void CGGWordIntersection::KeepMarkedTexts(bool is_first) {
  if (!is_first) {
    std::erase_if(texts_, [&](uint32_t text) { return !(marks_[text / 64] >> text % 64 & 1); });
    return;
  }
  // Goes through the bits from the lowest up, clearing each in turn. So the list is ascending
  // without duplicates, and erasing keeps it so.
  for (size_t i = 0; i < marks_.size(); ++i) {
    for (uint64_t left = marks_[i]; left != 0; left &= left - 1) {
      texts_.push_back(static_cast<uint32_t>(i * 64 + std::countr_zero(left)));
    }
  }
}

// Needs the ascending order to join neighbours: 3, 4, 5, 9 become the runs 3 to 5 and 9.
CHndl<CGGSDSearchResultM> CGGWordIntersection::ListTexts() const {
  std::vector<CGGSDSearchResultM::Run> runs;
  for (uint32_t text : texts_) {
    if (!runs.empty() && runs.back().last + 1 == text) {
      runs.back().last = text;
    } else {
      runs.push_back({{.id = text}, text});
    }
  }
  return MakeEngineObject<CGGSDSearchResultM>(std::move(runs));
}

}  // namespace Vrel
