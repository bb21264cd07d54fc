#include "index/search/word_substitutions.h"

#include "index/structures/dictionary/gg_s_dictionary.h"

namespace Vrel {

WordSubstitutions::WordSubstitutions(const std::map<String, StringArray>& words) {
  StringArray texts;
  for (const auto& [word, alternatives] : words) {
    texts.push_back(word);
    alternatives_.push_back(alternatives);
  }
  words_ = BuildMemoryTree(texts);
}

void WordSubstitutions::Find(const char16_t* text, uint32_t length, uint32_t position,
                             Search* search, std::vector<WordSubstitution>* out) const {
  CGGFrontier& frontier = search->frontier_;
  CSubstStrategy& same_word = *search->same_word_;
  size_t count = 0;
  frontier.Start(words_->GetRoot());
  for (uint32_t i = position; i < length && !frontier.GetPaths().empty(); ++i) {
    frontier.Advance(text, length, i, same_word, same_word);
    for (const auto& path : frontier.GetPaths()) {
      if (!path.node.EndsWord()) continue;
      for (const String& other : alternatives_[path.node.GetFirstId()]) {
        if (count == out->size()) out->emplace_back();
        (*out)[count].text = other;
        (*out)[count++].length = i + 1 - position;
      }
    }
  }
  out->resize(count);
}

}  // namespace Vrel
