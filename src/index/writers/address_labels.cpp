/*
 * Packs address labels into one component, in which a label is a run of 16-bit codes for its
 * words. Two passes are needed, because a word's number depends on how frequent it is, which is
 * known only after the last label. ReadWords therefore keeps the labels as provisional word
 * numbers in a temporary file while WordTable collects the texts. SortWords then ranks the words,
 * LabelTable encodes the labels by rank, and WriteLabels stores the codes and the texts in that
 * same order.
 */
#include <algorithm>
#include <numeric>

#include "index/writers/folder_component.h"
#include "index/writers/suggestion_files.h"
#include "module/values/texts.h"

namespace Vrel {

namespace {

// A separator is a word, too: together the words are the label.
constexpr char16_t kSeparators[] = u" .,;()/\\";
constexpr uint32_t kNoWord = 0xFFFFFFFF;

// The distinct words, numbered as they come. They lie one behind the other, which takes half of the
// time and less than half of the room that a map of strings does.
class WordTable {
 public:
  uint32_t GetCount() const { return static_cast<uint32_t>(ends_.size() - 1); }
  // The view points into units_, so it may dangle after the next FindOrAdd.
  std::u16string_view Get(uint32_t word) const {
    return std::u16string_view(units_).substr(ends_[word], ends_[word + 1] - ends_[word]);
  }
  uint32_t FindOrAdd(std::u16string_view text) {
    // The multiplication carries differences in the low bits up to the high ones, which decide the
    // place.
    const uint32_t hash = HashProc(text) * 0x9E3779B1;
    size_t place = GetPlace(hash);
    for (; slots_[place].word != kNoWord; place = (place + 1) % slots_.size()) {
      if (slots_[place].hash == hash && Get(slots_[place].word) == text) return slots_[place].word;
    }
    const uint32_t word = GetCount();
    // Ends are kept in 32 bits, so the joined text must not outgrow them.
    if (units_.size() + text.size() > 0xFFFFFFFF) throw CNotSupportedException();
    units_ += text;
    ends_.push_back(static_cast<uint32_t>(units_.size()));
    slots_[place] = {hash, word};
    // At least a quarter of the slots stays free, so a search always meets an empty one. With 1024
    // slots, the 768th word doubles the table.
    if (ends_.size() > slots_.size() / 4 * 3) Grow();
    return word;
  }

 private:
  struct Slot {
    uint32_t hash = 0;
    uint32_t word = kNoWord;
  };

  // Scales the hash to the table without a division: 0x80000000 lands in slot 512 of 1024. The
  // 64-bit product cannot overflow here.
  size_t GetPlace(uint32_t hash) const { return uint64_t{hash} * slots_.size() >> 32; }
  void Grow() {
    std::vector<Slot> old(slots_.size() * 2);
    std::swap(old, slots_);
    for (const Slot& slot : old) {
      if (slot.word == kNoWord) continue;
      // The words are distinct and their hashes stored, so moving them needs no look at the texts.
      size_t place = GetPlace(slot.hash);
      while (slots_[place].word != kNoWord) place = (place + 1) % slots_.size();
      slots_[place] = slot;
    }
  }

  String units_;
  std::vector<uint32_t> ends_ = {0};  // in units_; that of word i is element i + 1
  std::vector<Slot> slots_ = std::vector<Slot>(1024);
};

// Appends the words of each label, and kNoWord behind it. Returns how often each word stands there.
std::vector<uint32_t> ReadWords(CFileStringStorage& labels, WordTable& words,
                                CTmpFileArray<uint32_t>& labels_in_words) {
  std::vector<uint32_t> counts;
  std::vector<std::u16string_view> parts;
  for (uint64_t i = 0; i < labels.GetCount(); ++i) {
    SplitTokens(labels.Get(i), kSeparators, false, &parts);
    for (std::u16string_view part : parts) {
      const uint32_t word = words.FindOrAdd(part);
      // New words are numbered without gaps, so one more counter is enough.
      if (word == counts.size()) counts.push_back(0);
      // A full counter stays at its maximum; wrapping to 0 would make the commonest word look
      // rare.
      if (counts[word] != 0xFFFFFFFF) ++counts[word];
      labels_in_words.Append(word);
    }
    labels_in_words.Append(kNoWord);
  }
  return counts;
}

// The most frequent words come first: small numbers take the least room.
std::vector<uint32_t> SortWords(const WordTable& words, const std::vector<uint32_t>& counts) {
  std::vector<uint32_t> order(counts.size());
  std::iota(order.begin(), order.end(), 0);
  std::sort(order.begin(), order.end(), [&](uint32_t a, uint32_t b) {
    // Ties are broken by text, so equal input gives equal numbers whatever the sort does.
    return counts[a] != counts[b] ? counts[a] > counts[b] : words.Get(a) > words.Get(b);
  });
  return order;
}

// The table of the labels: where the codes of each begin, where the last ones end, and all codes.
class LabelTable {
 public:
  // Starts count 32-bit units from the beginning of the table, including the starts themselves.
  // With 2 labels there are 3 starts, and the first codes begin at 3. EndLabel must therefore be
  // called once per label.
  LabelTable(const String& folder, uint64_t label_count) : codes_begin_(label_count + 1) {
    starts_.Create(JoinPath(folder, u"starts.tmp"));
    codes_.Create(JoinPath(folder, u"codes.tmp"));
    EndLabel();  // the first one begins here
  }

  uint64_t GetSize() const { return codes_begin_ + codes_.GetCount(); }
  void EndLabel() {
    // A label begins at a whole unit, so an odd code is padded with 0, which no word has as its
    // number.
    if (has_half_) AddCode(0);
    if (GetSize() > 0xFFFFFFFF) throw CNotSupportedException();
    starts_.Append(static_cast<uint32_t>(GetSize()));
  }
  void Add(uint32_t word) {
    constexpr uint32_t kFirstOfTwo = 0x8000;
    if (word < kFirstOfTwo) return AddCode(word);
    // The top bit announces a second code. Word 100000 becomes 34464 (1696 plus the bit), then 3.
    AddCode(word % kFirstOfTwo + kFirstOfTwo);
    AddCode(word / kFirstOfTwo);
  }
  void Write(CCompFileStream& stream) {
    for (uint64_t i = 0; i < starts_.GetCount(); ++i) stream.WriteUInt32(starts_.At(i));
    for (uint64_t i = 0; i < codes_.GetCount(); ++i) stream.WriteUInt32(codes_.At(i));
  }

 private:
  void AddCode(uint32_t code) {
    // The earlier code takes the low half: 5 and 7 give 0x00070005.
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

void WriteLabels(LabelTable& table, uint64_t label_count, const WordTable& words,
                 const std::vector<uint32_t>& order, CCompFileStream& stream) {
  constexpr uint64_t kTable = 28;
  // The places are computed in advance, as they stand before the parts they point to. With a table
  // of 6 units and 5 words, the words' starts are at 28 + 16 + 24 = 68 and the characters at 68 +
  // 8 + 20 = 96.
  const uint64_t word_places = kTable + 16 + table.GetSize() * 4;
  const uint64_t characters = word_places + 8 + order.size() * 4;
  for (uint64_t place : {kTable, word_places, characters}) stream.Write(place, 64);

  stream.Write(table.GetSize(), 64);
  stream.Write(label_count, 64);
  table.Write(stream);

  stream.Write(order.size(), 64);
  uint64_t size = 0;
  for (uint32_t word : order) {
    if (size > 0xFFFFFFFF) throw CNotSupportedException();
    stream.WriteUInt32(static_cast<uint32_t>(size));
    // The closing zero counts, too: behind a word of 2 characters at 0, the next begins at 3.
    size += words.Get(word).size() + 1;
  }
  stream.Write(size, 64);
  for (uint32_t word : order) {
    stream.WriteBits(words.Get(word).data(), words.Get(word).size() * 16);
    stream.Write(0, 16);
  }
}

}  // namespace

void BuildAddressLabels(CFileStringStorage& labels, const String& folder) {
  WordTable words;
  CTmpFileArray<uint32_t> labels_in_words;
  labels_in_words.Create(JoinPath(folder, u"words.tmp"));
  std::vector<uint32_t> numbers = ReadWords(labels, words, labels_in_words);
  const std::vector<uint32_t> order = SortWords(words, numbers);
  // The counts are no longer needed after sorting, so ranks replace them. Counts {4, 9, 2} give
  // the order {1, 0, 2} and the numbers {2, 1, 3}.
  for (uint32_t i = 0; i < order.size(); ++i) numbers[order[i]] = i + 1;

  LabelTable table(folder, labels.GetCount());
  for (uint64_t i = 0; i < labels_in_words.GetCount(); ++i) {
    const uint32_t word = labels_in_words.At(i);
    if (word == kNoWord) {
      table.EndLabel();
    } else {
      table.Add(numbers[word]);
    }
  }
  const auto stream = CreateFolderComponent(folder, String(u"Labels") + kLabelTextsExt);
  WriteLabels(table, labels.GetCount(), words, order, *stream);
  stream->Close();
}

}  // namespace Vrel
