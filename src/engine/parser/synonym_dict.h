// Groups of words and phrases of which each may take the place of the others: an alias list.
//
//   SynonymDict types;
//   types.AddGroup({u"Street", u"St", u"Str"});      // the first one is the group's head
//   types.Build();
//
//   SynonymMatcher matcher;
//   matcher.Start(u"N. Main St", types, &separators, SynonymMatcher::kHeads, nullptr);
//   while (matcher.Next()) Use(matcher.Text());      // "N Main St", "N Main Street"
//
// A matcher cuts a text into segments, the longest keys that it finds and what lies between them,
// and puts every combination of what each segment may be written as together again, the last
// segment changing fastest. It keeps its memory from one text to the next.
#ifndef ENGINE_PARSER_SYNONYM_DICT_H_
#define ENGINE_PARSER_SYNONYM_DICT_H_

#include <cstdint>
#include <vector>

#include "engine/parser/word_trie.h"
#include "module/values/char_set.h"

namespace Vrel {

class SynonymDict : public WordTrie {
 public:
  // The head first, the others in the order in which they are offered.
  void AddGroup(StringArray phrases);
  const StringArray& Group(int32_t value) const { return groups_[value]; }

  String name;
  bool loaded = false;
  bool use_separators = true;    // keys match whole words only
  uint16_t character_table = 0;  // in Grammar::character_tables; 0: none

 private:
  std::vector<StringArray> groups_;
};

class SynonymMatcher {
 public:
  enum Mode {
    kAllPhrases,  // a matched segment as every phrase of its groups
    kHeads,       // every segment as it was written, then as the heads of its groups
  };
  // Where a segment ends, in the text that was given and in the variant.
  struct SegmentEnd {
    uint32_t text, variant;
  };

  // The dictionary must outlive the matcher's use; `separators`, null for white space only, count
  // when the dictionary looks for whole words. `spellings` are those of its character table.
  void Start(std::u16string_view text, const SynonymDict& dictionary, const CCharSet* separators,
             Mode mode, LetterSpellings* spellings);
  // The next variant; false after the last one, and after 4096, which the log tells.
  bool Next();

  const String& Text() const { return text_; }
  // One byte for each unit of the text: 1 when it comes from a synonym.
  const std::vector<uint8_t>& Replaced() const { return replaced_; }
  const std::vector<SegmentEnd>& Ends() const { return ends_; }

 private:
  struct Segment {
    uint32_t begin, length;         // in words_: as it was written
    uint32_t end;                   // in the text that was given
    int32_t key;                    // WordTrie::kNoKey for what matched nothing
    bool blank_behind;              // a separator follows
    int32_t group = 0, phrase = 0;  // the choice; group -1: as it was written
  };

  void CutWords(std::u16string_view text, const CCharSet* separators, LetterSpellings* spellings);
  void CutCharacters(std::u16string_view text, LetterSpellings* spellings);
  // The length of the longest key at the beginning of the text.
  size_t FindLongest(std::u16string_view text, bool whole_words, LetterSpellings* spellings,
                     int32_t* key) const;
  bool Advance(Segment* segment) const;
  void Restart(Segment* segment) const;
  std::u16string_view Chosen(const Segment& segment) const;
  std::u16string_view Written(const Segment& segment) const {
    return std::u16string_view(words_).substr(segment.begin, segment.length);
  }
  void Write(size_t first);

  const SynonymDict* dictionary_ = nullptr;
  Mode mode_ = kAllPhrases;
  uint32_t variants_ = 0;
  String words_;  // the text with one blank for each run of separators
  std::vector<Segment> segments_;
  String text_;
  std::vector<uint8_t> replaced_;
  std::vector<SegmentEnd> ends_;
};

}  // namespace Vrel

#endif  // ENGINE_PARSER_SYNONYM_DICT_H_
