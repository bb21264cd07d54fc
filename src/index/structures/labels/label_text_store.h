// The texts of the display labels, in which every word is stored once.
//
//   LabelTextStore texts;
//   texts.Load(stream);
//   if (!texts.GetText(label, &text)) …                       // no such label
//
// What is damaged throws CException. Any number of threads may read.
//
// Components (.csa), mapped or not:
//
//   uint32 version; uint64 byte offsets of the labels, the words and the characters
//   labels       uint64 number of words in the table; uint64 number of labels
//                uint32 per label where its codes begin in the table, in words, and where the last
//                       ones end; codes of all labels
//   words        uint64 number; uint32 per word where it begins among the characters
//   characters   uint64 number; uint16 characters, a 0 behind each word
//
// Codes have 16 bits and name words, counted from 1. From 32768 on there are two: the low 15 bits
// + 2^15, then the rest. A 0 fills the last 32 bits of a label.
#ifndef INDEX_STRUCTURES_LABELS_LABEL_TEXT_STORE_H_
#define INDEX_STRUCTURES_LABELS_LABEL_TEXT_STORE_H_

#include <cstdint>

#include "platform/core/text.h"
#include "storage/index-files/component_pages.h"
#include "storage/streams/stream_array.h"

namespace Vrel {

class LabelTextStore {
 public:
  void Load(const CHndl<IStreamAdapter>& stream);

  uint32_t GetCount() const { return count_; }
  bool GetText(uint32_t index, String* out) const;

 private:
  void AppendWord(uint32_t word, String* out) const;

  CHndl<ComponentPages> labels_;
  uint32_t count_ = 0;
  uint64_t table_ = 0;  // byte offset
  StreamArray<uint32_t> words_;
  StreamArray<uint16_t> characters_;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_LABELS_LABEL_TEXT_STORE_H_
