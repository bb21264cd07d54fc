/*
 * Keeps a list of numbers, or of bit strings packed into one byte array, and moves it to and from
 * a bit stream. In both kinds words_ has one element per entry, which gives the count; bits_ and
 * data_ are used by the variable kind. Writer and reader carry the length of the previous entry
 * along, so entries can be read only in sequence.
 */
#include "storage/coders/grow_data_table.h"

#include <algorithm>

#include "storage/coders/group_code.h"

namespace Vrel {

namespace {

uint32_t ReadCount(CBitWindow& window, uint32_t most) {
  const uint64_t count = ReadGroupCode<uint64_t>(5, window);
  if (count > most) throw CArchiveException();
  return static_cast<uint32_t>(count);
}

}  // namespace

uint32_t CGrowDataTable::GetValue(uint32_t index) const {
  if (fixed_) return words_[index];
  // Longer entries do not fit the result, and the shift below would reach the width of its type.
  if (bits_[index] > 32) throw CArchiveException();
  uint32_t value = 0;
  // The lowest byte comes first: a 12-bit entry with the bytes 0xBC, 0x0A gives 0xABC. An entry
  // without bits gives 0.
  for (uint32_t shift = 0, place = words_[index]; shift < bits_[index]; shift += 8) {
    value |= uint32_t{data_[place++]} << shift;
  }
  return value;
}

// `data` must hold the bits rounded up to whole bytes, as the next entry begins on a byte of its
// own.
void CGrowDataTable::Append(std::span<const uint8_t> data, uint32_t bits) {
  words_.push_back(static_cast<uint32_t>(data_.size()));
  bits_.push_back(bits);
  data_.insert(data_.end(), data.begin(), data.end());
}

void CGrowDataTable::WriteTable(CCompStream& stream) const {
  WriteGroupCode(5, Count(), stream);
  stream.WriteBit(fixed_);
  WriteEntries(stream);
}

void CGrowDataTable::WriteTableNoKind(CCompStream& stream) const {
  WriteGroupCode(5, Count(), stream);
  WriteEntries(stream);
}

void CGrowDataTable::WriteEntries(CCompStream& stream) const {
  if (fixed_) {
    for (uint32_t value : words_) WriteGroupCode(5, value, stream);
    return;
  }
  WriteGroupCode(5, data_.size(), stream);
  uint32_t before = 0;
  for (size_t i = 0; i < words_.size(); ++i) {
    uint32_t bits = bits_[i];
    // Lengths of 12 and then 5 bits are written as 0 with 12, then 1 with 7.
    stream.WriteBit(bits < before);
    WriteGroupCode(5, bits < before ? before - bits : bits - before, stream);
    stream.WriteBits(data_.data() + words_[i], bits);
    before = bits;
  }
}

void CGrowDataTable::ReadTable(CBitWindow& window, uint32_t most) {
  const uint32_t count = ReadCount(window, most);
  fixed_ = window.Read(1);
  ReadEntries(count, window);
}

// The kind is not in the stream, so fixed_ must already be right when this is called.
void CGrowDataTable::ReadTableNoKind(CBitWindow& window, uint32_t most) {
  ReadEntries(ReadCount(window, most), window);
}

void CGrowDataTable::ReadEntries(uint32_t count, CBitWindow& window) {
  words_.clear();
  bits_.clear();
  data_.clear();
  words_.reserve(count);
  if (fixed_) {
    CBitWindow local = window;  // in registers
    for (; count > 0; --count) words_.push_back(ReadGroupCode(5, local));
    // Without this the caller would read the same bits again.
    window = local;
    return;
  }
  const uint32_t area = ReadGroupCode(5, window);
  uint64_t bits = 0;
  for (; count > 0; --count) {
    bool shorter = window.Read(1);
    uint32_t difference = ReadGroupCode(5, window);
    // The lengths are unsigned: a larger difference would wrap around to a huge one.
    if (shorter && difference > bits) throw CArchiveException();
    bits = shorter ? bits - difference : bits + difference;
    // Checked before the bytes are added, so data_ never outgrows the area and the subtraction
    // cannot wrap. With an area of 3, an entry of 12 bits takes 2 bytes, and one of 9 bits after
    // it is refused.
    if ((bits + 7) / 8 > area - data_.size()) throw CArchiveException();
    words_.push_back(static_cast<uint32_t>(data_.size()));
    bits_.push_back(static_cast<uint32_t>(bits));
    for (uint64_t left = bits, take; left > 0; left -= take) {
      // 12 bits are read as 8 and 4; the upper half of the last byte stays zero, which GetValue
      // relies on.
      take = std::min<uint64_t>(left, 8);
      data_.push_back(static_cast<uint8_t>(window.Read(static_cast<uint32_t>(take))));
    }
  }
}

}  // namespace Vrel
