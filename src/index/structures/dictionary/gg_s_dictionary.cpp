/*
 * Searches, matches and completes over the words of one tree, and turns ids back into words.
 * Search and FindCompletions drive the frontier through the input unit by unit and read ids off
 * the nodes reached; a node covers a contiguous range of ids, and Complete hands such ranges to a
 * filtered search. GetWord and CopyWord go down the tree by id instead, through a ring of words
 * read before. Frontier, caches and scratch buffers are used under lock_, so calls on one object
 * wait for each other.
 */
#include "index/structures/dictionary/gg_s_dictionary.h"

#include <bit>
#include <tuple>
#include <utility>

#include "index/structures/dictionary/gg_tree_writer.h"

namespace Vrel {

// ---- Opening -----------------------------------------------------------------------------------

CHndl<CGGDictionaryI> OpenTreeDictionary(const CHndl<IStreamAdapter>& stream, uint32_t field,
                                         std::u16string_view option) {
  return MakeEngineObject<CGGSDictionary>(MakeEngineObject<CGGTree>(stream), field, option);
}

CHndl<CGGTree> BuildMemoryTree(std::span<const String> words) {
  std::vector<uint32_t> array{0};
  GGTreeWriter writer([&](uint32_t value) { array.push_back(value); });
  for (const String& word : words) writer.Add(word);
  // Element 0 was kept free for this value, known only after the last word. The right side is
  // evaluated first, so the vector may still grow during Finish.
  array[0] = writer.Finish();
  return MakeEngineObject<CGGTree>(std::move(array));
}

CHndl<CGGDictionaryI> BuildMemoryTreeDictionary(std::span<const String> words) {
  return MakeEngineObject<CGGSDictionary>(BuildMemoryTree(words), 0, u"");
}

// ---- The object --------------------------------------------------------------------------------

CGGSDictionary::CGGSDictionary(CHndl<CGGTree> tree, uint32_t field, std::u16string_view option,
                               CHndl<CGGSDictionary> source)
    : tree_(std::move(tree)), field_(field), option_(option), source_(std::move(source)) {}

// The source counts the caches of its copies, so a copy takes its share back when it goes.
CGGSDictionary::~CGGSDictionary() {
  if (source_) source_->word_memory_ -= word_memory_;
}

void CGGSDictionary::AddWordMemory(uint64_t bytes) {
  word_memory_ += bytes;
  if (source_) source_->word_memory_ += bytes;
}

// A copy of a copy is tied to the first source, so AddWordMemory has to pass bytes up one level
// only. Caches start empty, and linked dictionaries are cloned too, while the tree, the
// relationships and the frequency tables are shared.
CHndl<CGGDictionaryI> CGGSDictionary::Clone() {
  HmAutoLock guard(lock_);
  auto copy = MakeEngineObject<CGGSDictionary>(tree_, field_, option_,
                                               source_ ? source_ : CHndl<CGGSDictionary>(this));
  copy->words_ = words_.Clone();
  copy->forms_ = forms_.Clone();
  copy->separators_ = separators_;
  copy->word_frequencies_ = word_frequencies_;
  copy->char_frequencies_ = char_frequencies_;
  copy->empty_word_matches_all_ = empty_word_matches_all_;
  return copy;
}

// ---- Links and tables --------------------------------------------------------------------------

bool CGGSDictionary::GetWordsDictionary(CHndl<CGGDictionaryI>* words,
                                        CHndl<CGGRelationshipI>* links) {
  return words_.Get(words, links);
}

bool CGGSDictionary::SetWordsDictionary(const CHndl<CGGDictionaryI>& words,
                                        const char16_t* separators,
                                        const CHndl<CGGRelationshipI>& links) {
  HmAutoLock guard(lock_);
  words_ = {words, links};
  separators_ = ViewOf(separators);
  // Kept matches were found through the old links.
  matches_.Clear();
  return !separators_.empty();
}

bool CGGSDictionary::GetStdDictionary(CHndl<CGGDictionaryI>* forms,
                                      CHndl<CGGRelationshipI>* links) {
  return forms_.Get(forms, links);
}

void CGGSDictionary::SetStdDictionary(const CHndl<CGGDictionaryI>& forms,
                                      const CHndl<CGGRelationshipI>& links) {
  HmAutoLock guard(lock_);
  forms_ = {forms, links};
  matches_.Clear();
}

uint32_t CGGSDictionary::GetFrequency(const Frequencies& table, uint32_t index) {
  return table && index < table->GetCount() ? table->GetAt(index) : 0;
}

// ---- Searching ---------------------------------------------------------------------------------

CHndl<CGGSearchResultI> CGGSDictionary::Search(const char16_t* text, uint32_t length,
                                               const CHndl<CGGSearchStrategyI>& strategy) {
  HmAutoLock guard(lock_);
  // The embedded search uses its own strategy, so only there may the caller's be null.
  if (!strategy && !find_embedded_) throw CNotSupportedException();
  std::vector<CGGSDSearchResult::Range> found;
  CGGSearchStrategyI& chosen = find_embedded_ ? *alias_strategy_ : *strategy;
  const CGGTreeNode root = tree_->GetRoot();
  // An input that stands only for itself needs no frontier: it is looked up directly and gives one
  // id or none.
  if (!find_embedded_ && AcceptsOnly(text, length, chosen)) {
    if (uint32_t id; FindWord(root, {text, length}, &id)) found.push_back({id, id});
  } else {
    frontier_.Start(root);
    for (uint32_t i = 0; i < length; ++i) {
      frontier_.Advance(text, length, i, chosen, chosen);
      if (!find_embedded_) continue;
      // A word may end at any unit, so words are collected after each, without errors. With the
      // input abc and the words b and bc, the root added after a lets b be found at the second
      // unit, and its path reaches bc at the third.
      CollectWords(0, &found);
      frontier_.Add({root});  // the next word may begin here
    }
    if (!find_embedded_) CollectWords(chosen.GetAllowedErrors(length), &found);
  }
  return MakeEngineObject<CGGSDSearchResult>(std::move(found));
}

// Tells whether the strategy accepts nothing but the text itself. An index build looks up its keys
// that way, one for each record and field: without the frontier that takes a third less time.
bool CGGSDictionary::AcceptsOnly(const char16_t* text, uint32_t length,
                                 CGGSearchStrategyI& strategy) {
  if (strategy.GetAllowedErrors(length) > 0) return false;
  for (uint32_t i = 0; i < length; ++i) {
    alternatives_.substitutions.clear();
    if (!strategy.GetCharAlternatives(text, length, i, &alternatives_)) {
      throw CNotSupportedException();
    }
    const auto& [units, may_drop, fuzzy, substitutions] = alternatives_;
    if (units.size() != 1 || units[0] != text[i] || !substitutions.empty()) return false;
  }
  return true;
}

void CGGSDictionary::CollectWords(uint32_t most_errors,
                                  std::vector<CGGSDSearchResult::Range>* found) const {
  for (const CGGSDPath& path : frontier_.GetPaths()) {
    if (path.errors > most_errors || !path.node.EndsWord()) continue;
    // A word comes before all longer words that begin with it, so the word that ends at a node has
    // the node's first id.
    const uint32_t id = path.node.GetFirstId();
    found->push_back({id, id});
  }
}

// ---- From ids to words -------------------------------------------------------------------------

bool CGGSDictionary::GetWord(uint32_t id, const char16_t** out) {
  if (id >= GetWordCount()) return false;
  // The pointer leads into the ring of known words and holds only until its entry is filled again,
  // 10000 newly read words later. CopyWord has no such limit.
  HmAutoLock guard(lock_);
  *out = KnowWord(id).c_str();
  return true;
}

bool CGGSDictionary::CopyWord(uint32_t id, String* out) {
  if (id >= GetWordCount()) return false;
  HmAutoLock guard(lock_);
  out->assign(KnowWord(id));
  return true;
}

// The low bits of the id pick a place, which names an entry of the ring. With 10000 words or more
// there are 16384 places, so ids 5 and 16389 share place 5 and displace each other there.
// Comparing the stored id detects this, and also a place whose entry the ring has since given to
// another word.
const String& CGGSDictionary::KnowWord(uint32_t id) {
  if (known_word_places_.empty()) {
    known_word_places_.resize(std::bit_ceil(std::min(GetWordCount(), kMostKnownWords)));
    AddWordMemory(known_word_places_.size() * sizeof(known_word_places_[0]));
  }
  uint16_t& place = known_word_places_[id & (known_word_places_.size() - 1)];
  if (place == 0 || known_words_[place - 1].id != id) {
    const uint16_t next = NextKnownWord();
    KnownWord& word = known_words_[next];
    // If ReadWord throws, the entry keeps an id that no look-up asks for, so a half-written text
    // is not taken for a word.
    word.id = kNoId;  // until it is read
    ReadWord(id, &word.text);
    word.id = id;
    place = next + 1;
  }
  return known_words_[place - 1].text;
}

uint16_t CGGSDictionary::NextKnownWord() {
  if (known_words_.size() < kMostKnownWords) {
    known_words_.emplace_back();
    AddWordMemory(sizeof(KnownWord));
    return static_cast<uint16_t>(known_words_.size() - 1);
  }
  const uint16_t next = oldest_known_word_;
  oldest_known_word_ = (next + 1) % kMostKnownWords;
  return next;
}

// Starts from the nodes of the word read last: neighbouring ids share most of them.
void CGGSDictionary::ReadWord(uint32_t id, String* out) {
  const auto holds = [&](const CGGTreeNode& node) {
    return node.GetFirstId() <= id && id <= node.GetLastId();
  };
  if (way_.empty()) way_.push_back(tree_->GetRoot());
  while (way_.size() > 1 && !holds(way_.back())) way_.pop_back();
  // The text has one unit for each node below the root, so both are cut to the same depth. In a
  // tree of abel and abet, reading abet after abel drops the node for l, keeps abe and goes on
  // with t.
  way_text_.resize(way_.size() - 1);
  while (!way_.back().HasOneWord() && !(way_.back().EndsWord() && id == way_.back().GetFirstId())) {
    children_.Load(way_.back());
    const uint32_t i = children_.FindId(id);
    if (i == children_.GetCount()) throw CArchiveException();
    const CGGTreeNode child = children_.GetChild(i);
    // Thrown before the two pushes, so that way_ and way_text_ still fit together for the next
    // word.
    if (!holds(child)) throw CArchiveException();
    way_text_.push_back(children_.GetUnit(i));
    way_.push_back(child);
  }
  *out = way_text_;
  if (way_.back().HasOneWord()) way_.back().AppendRest(out);
}

// ---- Matching ----------------------------------------------------------------------------------

void CGGSDictionary::ClearMatchCache() {
  HmAutoLock guard(lock_);
  matches_.Clear();
}

// Takes one of three ways. MatchLetters answers, uncached, when only the same letters are accepted
// and no links, prefix mode or integer option interfere; with linked words the intersection works
// on the result of MatchWord; otherwise MatchWord answers alone. When nothing matches, *out stays
// untouched.
bool CGGSDictionary::Match(const char16_t* text, uint32_t length, const uint8_t* exact_positions,
                           bool own_words_only, const CHndl<CGGSearchStrategyI>& strategy,
                           bool prefix_mode, CHndl<CGGMatchResultI>* out) {
  HmAutoLock guard(lock_);
  if (!strategy || (!text && length > 0)) throw CNotSupportedException();
  const bool is_linked = !own_words_only && (words_.words || forms_.words);
  if (length > 0 && !is_linked && !prefix_mode && !only_integers_ &&
      strategy->AcceptsSameLettersOnly()) {
    const CHndl<CGGSDSameWords> same = MatchLetters({text, length});
    if (same->IsEmpty()) return false;
    *out = same;
    return true;
  }
  CGGSMatchQuestion question{
      {text, length}, exact_positions, own_words_only, strategy, prefix_mode};
  CHndl<CGGSDMatchResult> result = matches_.Find(question);
  if (!result) {
    if (words_.words && words_.links && !own_words_only) {
      // Linked words are matched without prefix mode. The question is also what the result is kept
      // under, so the caller's value must be back before Keep.
      question.prefix_mode = false;
      result =
          intersection_.Match(question, {*words_.words, *words_.links, separators_, GetWordCount()},
                              alias_strategy_, MatchWord(question));
      question.prefix_mode = prefix_mode;
    } else {
      result = MatchWord(question);
    }
    if (result->IsEmpty()) return false;
    matches_.Keep(question, result);
  }
  *out = result->Copy();
  return true;
}

// ---- Completing --------------------------------------------------------------------------------

bool CGGSDictionary::SearchNear(const char16_t* text, bool last_word_complete,
                                const CHndl<CGGSearchStrategyI>& strategy,
                                ProximityFilter* proximity, StreamArray<uint32_t>* ranks,
                                StreamCellArray* categories, const std::set<uint16_t>* accepted,
                                uint32_t max_count, std::vector<CGGSDHit>* hits) {
  return Complete(text, last_word_complete, strategy, hits, [&](const auto& ranges) {
    CGGFilteredSearch search(max_count);
    if (!proximity) throw CNotSupportedException();
    search.proximity = proximity;
    search.categories = CategoryFilter(categories, accepted);
    if (ranks && ranks->GetCount() == GetWordCount()) search.ranks = ranks;
    search.CollectNear(ranges);
    return search.Finish();
  });
}

bool CGGSDictionary::SearchIds(const char16_t* text, bool last_word_complete,
                               const CHndl<CGGSearchStrategyI>& strategy,
                               StreamArray<uint32_t>* ranks, bool by_rank,
                               ProximityFilter* proximity, RecordIdFilter* ids,
                               StreamCellArray* categories, const std::set<uint16_t>* accepted,
                               uint32_t max_count, std::vector<CGGSDHit>* hits) {
  return Complete(text, last_word_complete, strategy, hits, [&](const auto& ranges) {
    CGGFilteredSearch search(max_count);
    search.proximity = proximity;
    search.ids = ids;
    search.categories = CategoryFilter(categories, accepted);
    // Ranks are used only if there is one for each word and a maximum rank is set. Without them,
    // or with an active category filter, by_rank has no effect.
    if (ranks && ranks->GetCount() == GetWordCount() && max_rank_ != kNoId) search.ranks = ranks;
    search.Collect(ranges, by_rank && search.ranks && !search.categories.IsActive());
    return search.Finish();
  });
}

bool CGGSDictionary::SearchIdsDefault(const char16_t* text, bool last_word_complete,
                                      const CHndl<CGGSearchStrategyI>& strategy, uint32_t max_count,
                                      std::vector<CGGSDHit>* hits) {
  return SearchIds(text, last_word_complete, strategy, nullptr, false, nullptr, nullptr, nullptr,
                   nullptr, max_count, hits);
}

// The frame of all completing searches: it empties the hits before anything can throw, and holds
// the lock while the ranges are found and while `collect` chooses from them.
template <class Collect>
bool CGGSDictionary::Complete(const char16_t* text, bool last_word_complete,
                              const CHndl<CGGSearchStrategyI>& strategy,
                              std::vector<CGGSDHit>* hits, Collect&& collect) {
  hits->clear();
  HmAutoLock guard(lock_);
  if (!strategy) throw CNotSupportedException();
  const CGGTreeNode root = tree_->GetRoot();
  // Here `collect` is not called, so filters, ranks and the maximum count play no part: the flag
  // alone decides about the one hit.
  if (ViewOf(text).empty() && root.HasOneWord() && root.EndsWord()) {  // the empty word alone
    if (empty_word_matches_all_) hits->push_back({.id = 0, .exact = true, .score = 1.0});
  } else {
    *hits = collect(FindCompletions(ViewOf(text), last_word_complete, *strategy));
  }
  return !hits->empty();
}

std::vector<CGGWordRange> CGGSDictionary::FindCompletions(std::u16string_view text,
                                                          bool last_word_complete,
                                                          CGGSearchStrategyI& strategy) {
  const uint32_t length = static_cast<uint32_t>(text.size());
  frontier_.Start(tree_->GetRoot());
  for (uint32_t i = 0; i < length; ++i) {
    frontier_.Advance(text.data(), length, i, strategy, strategy);
  }
  const uint32_t budget = strategy.GetAllowedErrors(length);
  std::vector<CGGWordRange> ranges;
  for (const CGGSDPath& path : frontier_.GetPaths()) {
    if (path.errors > budget) continue;
    // A path stands for all words below its node. Its cost is scored against the longer of the
    // path and the input.
    CGGWordRange range{path.node.GetFirstId(), path.node.GetLastId(), path.errors,
                       GetScore(path.cost, std::max(path.depth, length))};
    if (last_word_complete) {
      // The word itself comes first, then those that go on after a blank.
      children_.Load(path.node);
      // The blank sorts before letters and digits, so the words behind it directly follow the word
      // itself. If york has id 10, york mills 11 and yorkshire 12, the node york covers 10 to 12
      // and the blank cuts that to 10 to 11. Without york mills only york would remain, and a node
      // such as yor, where no word ends, is skipped.
      const uint32_t blank = children_.Find(u' ');
      if (blank < children_.GetCount()) {
        range.last = children_.GetChild(blank).GetLastId();
      } else if (path.node.EndsWord()) {
        range.last = range.first;
      } else {
        continue;
      }
    }
    ranges.push_back(range);
  }
  // The negated score puts the better of two otherwise equal ranges first. Of 4 to 9 with one
  // error each and scores 0.8 and 0.9, the second leads, and unique below keeps the first of equal
  // neighbours.
  std::sort(ranges.begin(), ranges.end(), [](const CGGWordRange& a, const CGGWordRange& b) {
    return std::tuple(a.errors, a.first, a.last, -a.score) <
           std::tuple(b.errors, b.first, b.last, -b.score);
  });
  const auto repeated =
      std::unique(ranges.begin(), ranges.end(), [](const CGGWordRange& a, const CGGWordRange& b) {
        return a.first == b.first && a.last == b.last;
      });
  ranges.erase(repeated, ranges.end());
  return ranges;
}

}  // namespace Vrel
