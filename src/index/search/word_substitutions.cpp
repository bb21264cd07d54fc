/*
 * Finds the listed words that begin at a text position by walking a tree of capitals one unit at a
 * time. The id of a word in the tree serves as the index of its alternatives, so both must be
 * filled in the same order.
 */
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
                             std::vector<WordSubstitution>* out) const {
  size_t count = 0;
  CGGTreeNode node = words_->GetRoot();
  for (uint32_t i = position; i < length; ++i) {
    const char16_t unit = ToUpper(text[i]);
    std::u16string_view next(&unit, 1);
    if (!node.Follow(&next)) break;
    // A longer word may follow: with ST and STE listed, "Ste" yields alternatives for 2 and for 3
    // units.
    if (!node.EndsWord()) continue;
    for (const String& other : alternatives_[node.GetFirstId()]) {
      if (count == out->size()) out->emplace_back();
      (*out)[count].text = other;
      (*out)[count++].length = i + 1 - position;
    }
  }
  // Cuts off entries left from an earlier call.
  out->resize(count);
}

}  // namespace Vrel
