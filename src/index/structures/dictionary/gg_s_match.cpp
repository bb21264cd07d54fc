// The match of a text with the words of one tree, found in a single walk:
//
//   1. Where integers count as numbers, leading zeros are passed over, and the text ends behind its
//      digits.
//   2. Behind each unit the paths that stand at the end of a word are the matches of that length;
//      at the end of a word in the text, also those that lack one of the letters that may be
//      missing there.
//   3. Standardized forms with the same length stand for the words that they lead to.
//   4. In prefix mode the last unit matches all words below the paths.

#include <algorithm>

#include "index/structures/dictionary/gg_s_dictionary.h"

namespace Vrel {

namespace {

using Run = CGGSDSearchResultM::Run;

struct FormsOfLength {
  uint32_t length;
  CHndl<CGGSearchResultI> forms;
};

// Longest first.
std::vector<FormsOfLength> MatchForms(CGGDictionaryI& dictionary,
                                      const CGGSMatchQuestion& question) {
  std::vector<FormsOfLength> found;
  CHndl<CGGMatchResultI> matches;
  if (!dictionary.Match(question.text.data(), static_cast<uint32_t>(question.text.size()),
                        question.exact_positions, true, question.strategy, question.prefix_mode,
                        &matches)) {
    return found;
  }
  matches->Reset();
  for (FormsOfLength each; matches->Next(&each.length, &each.forms);) found.push_back(each);
  return found;
}

void AddWordsOfForms(const FormsOfLength& match, CGGRelationshipI& links, std::vector<Run>* hits) {
  match.forms->Reset(nullptr);
  for (CGGSDHit form; match.forms->NextItem(&form);) {
    const CHndl<CGGSearchResultI> words = links.GetIds(form.id);
    words->Reset(nullptr);
    // Rank 0 and distance 0 put these words before words of the tree with the same score.
    for (uint32_t id; words->Next(&id);) {
      hits->push_back({{id, form.exact, form.score, 0, 0.0}, id});
    }
  }
}

}  // namespace

CHndl<CGGSDSameWords> CGGSDictionary::MatchLetters(std::u16string_view text) {
  const auto found = MakeEngineObject<CGGSDSameWords>();
  const uint32_t start = SkipZeros(text);
  ways_.assign(1, {tree_->GetRoot(), start});
  AddLeadingZeros([&](const CGGTreeNode& node) { ways_.push_back({node, start}); });
  while (!ways_.empty()) {
    auto [node, i] = ways_.back();
    ways_.pop_back();
    for (;;) {
      children_.Load(node);
      if (!children_.FollowText(text, &i)) break;
      if (children_.EndsWord() && i > start && text[i - 1] != u' ')
        found->Add(i, node.GetFirstId());
      if (i == text.size()) break;
      const char16_t upper = ToUpper(text[i]), lower = ToLower(text[i]);
      const uint32_t none = children_.GetCount(), first = children_.Find(upper);
      const uint32_t second = upper == lower ? none : children_.Find(lower);
      ++i;
      if (first != none) {
        if (second != none) ways_.push_back({children_.GetChild(second), i});
        node = children_.GetChild(first);
      } else if (second != none) {
        node = children_.GetChild(second);
      } else {
        break;
      }
    }
  }
  found->Sort();
  return found;
}

CHndl<CGGSDMatchResult> CGGSDictionary::MatchWord(const CGGSMatchQuestion& question) {
  const std::u16string_view text = question.text;
  CGGSearchStrategyI& strategy = *question.strategy;
  auto result = MakeEngineObject<CGGSDMatchResult>();
  const CGGTreeNode root = tree_->GetRoot();
  frontier_.Start(root);
  AddLeadingZeros([&](const CGGTreeNode& node) { frontier_.Add({node}); });
  const uint32_t start = SkipZeros(text);
  uint32_t end = static_cast<uint32_t>(text.size());
  if (only_integers_) {
    end = static_cast<uint32_t>(std::find_if_not(text.begin(), text.end(), IsDigit) - text.begin());
  }
  const CGGTreeNode first = frontier_.GetPaths().back().node;
  if (text.empty() && empty_word_matches_all_ && first.HasOneWord() && first.EndsWord()) {
    hits_.assign(1, {{.id = 0, .exact = true, .score = 1.0}, 0});
    result->Add(0, MakeEngineObject<CGGSDSearchResultM>(hits_));
  }

  std::vector<FormsOfLength> forms;
  if (forms_.words && forms_.links && !question.own_words_only) {
    forms = MatchForms(*forms_.words, question);
  }
  for (uint32_t i = start; i < end && !(frontier_.GetPaths().empty() && forms.empty()); ++i) {
    const bool is_exact = question.IsExactAt(i);
    frontier_.Advance(text.data(), end, i, is_exact ? *alias_strategy_ : strategy, strategy);
    hits_.clear();
    if (text[i] != u' ') {
      const uint32_t budget = strategy.GetAllowedErrors(i - start);
      if (question.prefix_mode && i + 1 == end) {
        AddBegunWords(end, budget);
      } else {
        const bool may_lack = !is_exact && (i + 1 == end || text[i + 1] == u' ');
        AddEndedWords(root, i, end, budget, may_lack ? strategy.GetEndChars() : u"");
      }
    }
    for (; !forms.empty() && forms.back().length <= i + 1; forms.pop_back()) {
      if (forms.back().length == i + 1) AddWordsOfForms(forms.back(), *forms_.links, &hits_);
    }
    if (!hits_.empty()) result->Add(i + 1, MakeEngineObject<CGGSDSearchResultM>(hits_));
  }
  return result;
}

uint32_t CGGSDictionary::SkipZeros(std::u16string_view text) const {
  return try_integers_ ? static_cast<uint32_t>(std::min(text.find_first_not_of(u'0'), text.size()))
                       : 0;
}

template <class Add>
void CGGSDictionary::AddLeadingZeros(Add&& add) {
  if (!try_integers_) return;
  for (CGGTreeNode node = tree_->GetRoot();; add(node)) {
    children_.Load(node);
    const uint32_t zero = children_.Find(u'0');
    if (zero == children_.GetCount()) return;
    node = children_.GetChild(zero);
  }
}

void CGGSDictionary::AddEndedWords(const CGGTreeNode& root, uint32_t position, uint32_t end,
                                   uint32_t budget, std::u16string_view end_chars) {
  const auto add = [&](const CGGTreeNode& node, bool is_exact, double score) {
    const uint32_t id = node.GetFirstId();
    hits_.push_back({{.id = id, .exact = is_exact, .score = score}, id});
  };
  for (const CGGSDPath& path : frontier_.GetPaths()) {
    if (path.errors > budget) continue;
    if (path.node.EndsWord() && !(path.node == root)) {
      add(path.node, path.errors == 0, GetScore(path.cost, std::max(end, path.depth)));
    }
    if (end_chars.empty() || path.errors == budget) continue;
    children_.Load(path.node);
    for (char16_t missing : end_chars) {
      const uint32_t i = children_.Find(missing);
      if (i == children_.GetCount()) continue;
      const CGGTreeNode child = children_.GetChild(i);
      if (child.EndsWord()) {
        add(child, false, GetScore(path.cost + 1, std::max(position, path.depth) + 1));
      }
    }
  }
}

// Subtrees of several paths may overlap, so KeepBestHits first finds the cheapest path of each
// word. Then only words with a cost are read: their score depends on their length.
void CGGSDictionary::AddBegunWords(uint32_t end, uint32_t budget) {
  for (const CGGSDPath& path : frontier_.GetPaths()) {
    if (path.errors > budget) continue;
    hits_.push_back({{.id = path.node.GetFirstId(), .exact = path.errors == 0, .score = -path.cost},
                     path.node.GetLastId()});
  }
  KeepBestHits(&hits_);
  std::vector<Run> begun;
  std::swap(begun, hits_);
  String word;
  for (Run& run : begun) {
    const double cost = -run.hit.score;
    if (cost == 0.0) {
      run.hit.score = 1.0;
      hits_.push_back(run);
      continue;
    }
    for (uint64_t id = run.hit.id; id <= run.last; ++id) {
      run.hit.id = static_cast<uint32_t>(id);
      ReadWord(run.hit.id, &word);
      run.hit.score = GetScore(cost, std::max(end, static_cast<uint32_t>(word.size())));
      hits_.push_back({run.hit, run.hit.id});
    }
  }
}

}  // namespace Vrel
