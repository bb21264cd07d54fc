// A list of numbers (a fixed table) or of bit strings (a variable one) as it stands in a bit
// stream. The symbols of every coded sequence travel so, as a fixed table.
//
//   count     G5
//   kind      1 bit, 1 for fixed; left out where the reader knows it
//   fixed     each number as G5
//   variable  the bytes of all entries, each rounded up, as G5; then for each entry
//             1 bit, 1 when it is shorter than the one before (the first: than 0),
//             the difference of their lengths in bits as G5, and its bits
//
// G5 is the group code of width 5.
#ifndef STORAGE_CODERS_GROW_DATA_TABLE_H_
#define STORAGE_CODERS_GROW_DATA_TABLE_H_

#include <cstdint>
#include <span>
#include <vector>

#include "storage/streams/bit_window.h"

namespace Vrel {

class CGrowDataTable {
 public:
  explicit CGrowDataTable(bool fixed = true) : fixed_(fixed) {}

  uint32_t Count() const { return static_cast<uint32_t>(words_.size()); }
  // Entry of a fixed table, or of a variable one as a number: CArchiveException above 32 bits.
  uint32_t GetValue(uint32_t index) const;

  void Append(uint32_t value) { words_.push_back(value); }    // fixed tables
  void Append(std::span<const uint8_t> data, uint32_t bits);  // variable tables

  void WriteTable(CCompStream& stream) const;
  void WriteTableNoKind(CCompStream& stream) const;
  // Replaces the content. Damaged sizes, and more than `most` entries, give CArchiveException.
  void ReadTable(CBitWindow& window, uint32_t most);
  void ReadTableNoKind(CBitWindow& window, uint32_t most);  // of this table's kind

 private:
  void WriteEntries(CCompStream& stream) const;
  void ReadEntries(uint32_t count, CBitWindow& window);

  bool fixed_;
  std::vector<uint32_t> words_;  // the numbers, or where each entry begins in data_
  std::vector<uint32_t> bits_;   // length of each entry of a variable table
  std::vector<uint8_t> data_;
};

}  // namespace Vrel

#endif  // STORAGE_CODERS_GROW_DATA_TABLE_H_
