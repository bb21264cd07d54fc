/*
 * Rebuilds a label's text from word numbers. Load follows three offsets to the tables and keeps
 * access to them; GetText takes the range of a label's codes from two neighbouring table entries,
 * turns the codes into word numbers, and AppendWord copies each word's characters.
 */
#include "index/structures/labels/label_text_store.h"

#include "index/structures/component.h"

namespace Vrel {

void LabelTextStore::Load(const CHndl<IStreamAdapter>& stream) {
  ComponentReader in(stream);
  in.Read<uint32_t>();
  const auto labels = in.Read<uint64_t>(), words = in.Read<uint64_t>(),
             characters = in.Read<uint64_t>();
  in.Seek(labels);
  in.Read<uint64_t>();
  count_ = static_cast<uint32_t>(in.Read<uint64_t>());
  table_ = in.Tell();
  in.Seek(words);
  const uint64_t word_count = in.Read<uint64_t>();
  words_.Attach(stream, word_count, in.Tell());
  in.Seek(characters);
  const uint64_t character_count = in.Read<uint64_t>();
  characters_.Attach(stream, character_count, in.Tell());
  labels_ = MakeEngineObject<ComponentPages>(stream);
}

bool LabelTextStore::GetText(uint32_t index, String* out) const {
  constexpr uint16_t kFirstOfTwo = 0x8000;
  if (index >= count_) return false;
  out->clear();
  // The last label has an end as well, because the table holds one entry more than there are
  // labels. Entries count 4-byte units from table_, each with room for two codes.
  ComponentReader in(labels_->OpenAt(table_ + uint64_t{index} * 4));
  const auto begin = in.Read<uint32_t>(), end = in.Read<uint32_t>();
  if (begin > end) throw CArchiveException();
  in.Seek(table_ + uint64_t{begin} * 4);
  const auto codes = in.ReadList<uint16_t>((uint64_t{end} - begin) * 2);
  for (size_t i = 0; i < codes.size() && codes[i] != 0; ++i) {
    uint32_t word = codes[i];
    if (word >= kFirstOfTwo) {
      if (++i == codes.size() || codes[i] == 0) break;
      if (codes[i] >= kFirstOfTwo) throw CArchiveException();
      // Word 70000 is stored as 37232 and 2: 37232 - 32768 + 2 * 32768. As the second code is not
      // 0 here, the number cannot be 0, which AppendWord relies on when it subtracts 1.
      word = word - kFirstOfTwo + codes[i] * uint32_t{kFirstOfTwo};
    }
    AppendWord(word, out);
  }
  return true;
}

void LabelTextStore::AppendWord(uint32_t word, String* out) const {
  // No label is nearly as long; a damaged one must not fill the memory.
  constexpr size_t kMostUnits = 1 << 20;
  const uint64_t last = characters_.GetCount() - 1;
  for (uint64_t i = words_[word - 1]; i < last && characters_[i] != 0; ++i) {
    out->push_back(characters_[i]);
    if (out->size() > kMostUnits) throw CArchiveException();
  }
}

}  // namespace Vrel
