#include "storage/coders/grow_data_table.h"

#include "storage/coders/group_code.h"

uint32_t CGrowDataTable::GetValue(uint32_t index) const {
  if (fixed_) return words_[index];
  if (bits_[index] > 32) throw CArchiveException();
  uint32_t value = 0;
  for (uint32_t shift = 0, place = words_[index]; shift < bits_[index]; shift += 8) {
    value |= uint32_t{data_[place++]} << shift;
  }
  return value;
}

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
    stream.WriteBit(bits < before);
    WriteGroupCode(5, bits < before ? before - bits : bits - before, stream);
    stream.WriteBits(data_.data() + words_[i], bits);
    before = bits;
  }
}

void CGrowDataTable::ReadTable(CCompStream& stream) {
  uint32_t count = ReadGroupCode(5, stream);
  fixed_ = stream.ReadBit();
  ReadEntries(count, stream);
}

void CGrowDataTable::ReadTableNoKind(CCompStream& stream) {
  ReadEntries(ReadGroupCode(5, stream), stream);
}

// Every entry has bits of its own, so the stream's end bounds what a damaged count can take.
void CGrowDataTable::ReadEntries(uint32_t count, CCompStream& stream) {
  words_.clear();
  bits_.clear();
  data_.clear();
  if (fixed_) {
    for (; count > 0; --count) words_.push_back(ReadGroupCode(5, stream));
    return;
  }
  const uint32_t area = ReadGroupCode(5, stream);
  uint64_t bits = 0;
  for (; count > 0; --count) {
    bool shorter = stream.ReadBit();
    uint32_t difference = ReadGroupCode(5, stream);
    if (shorter && difference > bits) throw CArchiveException();
    bits = shorter ? bits - difference : bits + difference;
    if ((bits + 7) / 8 > area - data_.size()) throw CArchiveException();
    words_.push_back(static_cast<uint32_t>(data_.size()));
    bits_.push_back(static_cast<uint32_t>(bits));
    AppendBits(stream, bits, data_);
  }
}
