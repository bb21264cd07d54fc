#include "engine/parser/synonym_dict.h"

#include "module/diag/locator_log.h"

namespace Vrel {

namespace {
constexpr uint32_t kMostVariants = 4096;
constexpr int32_t kAsWritten = -1;
}  // namespace

void SynonymDict::AddGroup(StringArray phrases) {
  if (phrases.empty()) return;
  for (const String& phrase : phrases) Add(phrase, static_cast<int32_t>(groups_.size()));
  groups_.push_back(std::move(phrases));
}

// ---- Cutting a text into segments --------------------------------------------------------------

void SynonymMatcher::Start(std::u16string_view text, const SynonymDict& dictionary,
                           const CCharSet* separators, Mode mode, LetterSpellings* spellings) {
  dictionary_ = &dictionary;
  mode_ = mode;
  variants_ = 0;
  words_.clear();
  segments_.clear();
  if (dictionary.use_separators) {
    CutWords(text, separators, spellings);
  } else {
    CutCharacters(text, spellings);
  }
  for (Segment& segment : segments_) Restart(&segment);
}

void SynonymMatcher::CutWords(std::u16string_view text, const CCharSet* separators,
                              LetterSpellings* spellings) {
  // The words first, each a segment of its own.
  const auto separates = [&](char16_t unit) {
    return IsSpace(unit) || (separators && separators->Contains(unit));
  };
  for (size_t i = 0; i < text.size();) {
    if (separates(text[i])) {
      ++i;
      continue;
    }
    size_t end = i + 1;
    while (end < text.size() && !separates(text[end])) ++end;
    if (!words_.empty()) words_ += u' ';
    segments_.push_back({static_cast<uint32_t>(words_.size()), static_cast<uint32_t>(end - i),
                         static_cast<uint32_t>(end), WordTrie::kNoKey, end < text.size()});
    words_ += text.substr(i, end - i);
    i = end;
  }

  // Then those that one key covers become one.
  size_t kept = 0;
  for (size_t i = 0; i < segments_.size(); ++kept) {
    Segment segment = segments_[i++];
    const std::u16string_view rest = std::u16string_view(words_).substr(segment.begin);
    if (size_t length = FindLongest(rest, true, spellings, &segment.key)) {
      const size_t end = segment.begin + length;
      while (i < segments_.size() && segments_[i].begin < end) {
        segment.end = segments_[i].end;
        segment.blank_behind = segments_[i++].blank_behind;
      }
      segment.length = static_cast<uint32_t>(length);
    }
    segments_[kept] = segment;
  }
  segments_.resize(kept);
}

void SynonymMatcher::CutCharacters(std::u16string_view text, LetterSpellings* spellings) {
  words_ = text;
  for (size_t i = 0; i < text.size();) {
    int32_t key = WordTrie::kNoKey;
    const size_t length = FindLongest(text.substr(i), false, spellings, &key);
    if (length == 0 && !segments_.empty() && segments_.back().key == WordTrie::kNoKey) {
      ++segments_.back().length;
      segments_.back().end = static_cast<uint32_t>(++i);
      continue;
    }
    const uint32_t taken = static_cast<uint32_t>(std::max<size_t>(length, 1));
    segments_.push_back(
        {static_cast<uint32_t>(i), taken, static_cast<uint32_t>(i) + taken, key, false});
    i += taken;
  }
}

size_t SynonymMatcher::FindLongest(std::u16string_view text, bool whole_words,
                                   LetterSpellings* spellings, int32_t* key) const {
  size_t longest = 0;
  dictionary_->FindPrefixes(text, spellings, [&](size_t length, int32_t found) {
    if (length < longest || (whole_words && length < text.size() && text[length] != u' ')) return;
    longest = length;
    *key = found;
  });
  return longest;
}

// ---- Variants ----------------------------------------------------------------------------------

std::u16string_view SynonymMatcher::Chosen(const Segment& segment) const {
  if (segment.group == kAsWritten) return Written(segment);
  return dictionary_->Group(dictionary_->Values(segment.key)[segment.group])[segment.phrase];
}

void SynonymMatcher::Restart(Segment* segment) const {
  segment->group = segment->key == WordTrie::kNoKey || mode_ == kHeads ? kAsWritten : 0;
  segment->phrase = 0;
}

bool SynonymMatcher::Advance(Segment* segment) const {
  if (segment->key == WordTrie::kNoKey) return false;
  const std::span<const int32_t> groups = dictionary_->Values(segment->key);
  if (segment->group != kAsWritten && mode_ == kAllPhrases) {
    const auto phrases = static_cast<int32_t>(dictionary_->Group(groups[segment->group]).size());
    if (++segment->phrase < phrases) return true;
  }
  segment->phrase = 0;
  while (++segment->group < static_cast<int32_t>(groups.size())) {
    if (mode_ == kAllPhrases || CompareNoCase(Chosen(*segment), Written(*segment)) != 0)
      return true;
  }
  return false;
}

bool SynonymMatcher::Next() {
  if (variants_ == kMostVariants) {
    LocatorLog("More than %u ways to write '%s': the others are left out\n", kMostVariants, words_);
    ++variants_;
  }
  if (variants_ > kMostVariants) return false;
  size_t first = 0;
  if (variants_ > 0) {
    for (first = segments_.size(); first > 0; --first) {
      if (Advance(&segments_[first - 1])) break;
      Restart(&segments_[first - 1]);
    }
    if (first == 0) {
      variants_ = kMostVariants + 1;
      return false;
    }
    --first;
  }
  ++variants_;
  Write(first);
  return true;
}

// Writes the variant from the segment `first` on; what stands before it has not changed.
void SynonymMatcher::Write(size_t first) {
  ends_.resize(first);
  size_t length = 0;
  if (first > 0) length = ends_.back().variant + (segments_[first - 1].blank_behind ? 1 : 0);
  text_.resize(length);
  replaced_.resize(length);
  for (size_t i = first; i < segments_.size(); ++i) {
    const Segment& segment = segments_[i];
    text_ += Chosen(segment);
    replaced_.resize(text_.size(), segment.group != kAsWritten);
    ends_.push_back({segment.end, static_cast<uint32_t>(text_.size())});
    if (!segment.blank_behind) continue;
    text_ += u' ';
    replaced_.push_back(0);
  }
}

}  // namespace Vrel
