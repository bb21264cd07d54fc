#include <algorithm>

#include "index/structures/component.h"
#include "index/writers/folder_component.h"
#include "index/writers/suggestion_files.h"
#include "module/core/string_hash_set.h"
#include "module/util/texts.h"

namespace {

// A separator is a word, too: together the words are the label.
constexpr char16_t kSeparators[] = u" .,;()/\\";

struct Word {
  uint32_t count = 0;   // how often the labels have it
  uint32_t number = 0;  // from 1 on
};
using Words = StringHashSet<Word>;

Words CountWords(CFileStringStorage& labels) {
  Words words;
  std::vector<std::u16string_view> parts;
  for (uint64_t i = 0; i < labels.GetCount(); ++i) {
    SplitTokens(labels.Get(i), kSeparators, false, &parts);
    for (std::u16string_view part : parts) {
      auto found = words.find(part);
      if (found == words.end()) found = words.emplace(part, Word()).first;
      if (found->second.count != 0xFFFFFFFF) ++found->second.count;
    }
  }
  return words;
}

// The most frequent words get the smallest numbers, which take the least room. Returns the texts by
// number.
std::vector<const String*> NumberWords(Words& words) {
  std::vector<Words::value_type*> order;
  for (Words::value_type& word : words) order.push_back(&word);
  std::sort(order.begin(), order.end(), [](const auto* a, const auto* b) {
    if (a->second.count != b->second.count) return a->second.count > b->second.count;
    return a->first > b->first;
  });
  std::vector<const String*> texts;
  for (Words::value_type* word : order) {
    texts.push_back(&word->first);
    word->second.number = static_cast<uint32_t>(texts.size());
  }
  return texts;
}

// The table of the labels: where the codes of each begin, where the last ones end, and all codes.
class LabelTable {
 public:
  LabelTable(const String& folder, uint64_t label_count) : codes_begin_(label_count + 1) {
    starts_.Create(JoinPath(folder, u"starts.tmp"));
    codes_.Create(JoinPath(folder, u"codes.tmp"));
  }

  uint64_t GetSize() const { return codes_begin_ + codes_.GetCount(); }
  // Before each label and behind the last one.
  void StartLabel() {
    if (has_half_) AddCode(0);
    if (GetSize() > 0xFFFFFFFF) throw CNotSupportedException();
    starts_.Append(static_cast<uint32_t>(GetSize()));
  }
  void Add(uint32_t word) {
    constexpr uint32_t kFirstOfTwo = 0x8000;
    if (word < kFirstOfTwo) return AddCode(word);
    AddCode(word % kFirstOfTwo + kFirstOfTwo);
    AddCode(word / kFirstOfTwo);
  }
  void Write(CCompFileStream& stream) {
    for (uint64_t i = 0; i < starts_.GetCount(); ++i) stream.WriteUInt32(starts_.At(i));
    for (uint64_t i = 0; i < codes_.GetCount(); ++i) stream.WriteUInt32(codes_.At(i));
  }

 private:
  void AddCode(uint32_t code) {
    if (has_half_) codes_.Append(half_ | code << 16);
    half_ = code;
    has_half_ = !has_half_;
  }

  const uint64_t codes_begin_;
  CTmpFileArray<uint32_t> starts_;
  CTmpFileArray<uint32_t> codes_;  // two in each
  uint32_t half_ = 0;
  bool has_half_ = false;
};

void WriteLabels(LabelTable& table, uint64_t label_count, const std::vector<const String*>& words,
                 CCompFileStream& stream) {
  constexpr uint64_t kTable = 28;
  const uint64_t word_places = kTable + 16 + table.GetSize() * 4;
  const uint64_t characters = word_places + 8 + words.size() * 4;
  for (uint64_t place : {kTable, word_places, characters}) stream.Write(place, 64);

  stream.Write(table.GetSize(), 64);
  stream.Write(label_count, 64);
  table.Write(stream);

  stream.Write(words.size(), 64);
  uint64_t size = 0;
  for (const String* word : words) {
    if (size > 0xFFFFFFFF) throw CNotSupportedException();
    stream.WriteUInt32(static_cast<uint32_t>(size));
    size += word->size() + 1;
  }
  stream.Write(size, 64);
  for (const String* word : words) stream.WriteBits(word->c_str(), (word->size() + 1) * 16);
}

}  // namespace

bool BuildAddressLabels(CFileStringStorage& labels, const String& folder, const String& name) {
  return Guarded([&] {
    Words words = CountWords(labels);
    const std::vector<const String*> texts = NumberWords(words);
    LabelTable table(folder, labels.GetCount());
    std::vector<std::u16string_view> parts;
    for (uint64_t i = 0; i < labels.GetCount(); ++i) {
      table.StartLabel();
      SplitTokens(labels.Get(i), kSeparators, false, &parts);
      for (std::u16string_view part : parts) table.Add(words.find(part)->second.number);
    }
    table.StartLabel();
    const auto stream = CreateFolderComponent(folder, name + kLabelTextsExt);
    WriteLabels(table, labels.GetCount(), texts, *stream);
    stream->Close();
  });
}
