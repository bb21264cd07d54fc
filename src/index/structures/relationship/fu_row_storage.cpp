/*
 * Reads single values out of bit-packed rows: the row table gives the byte where a row starts, and
 * the column gives the bit within it. Columns are checked once on construction, so reads rely on
 * their types and widths.
 */
#include "index/structures/relationship/fu_row_storage.h"

#include "platform/system/errors.h"

namespace Vrel {

using Reverse = CGGReverseRelationship;

CFURowStorage::CFURowStorage(const CHndl<IStreamAdapter>& stream, uint64_t start,
                             uint32_t row_count, std::vector<Column> columns)
    : stream_(dynamic_cast<CMMFStream*>(stream.Get())), columns_(std::move(columns)) {
  // Reading at bit positions needs the mapped stream, so other adapters are refused.
  if (!stream_) throw CNotSupportedException();
  for (const Column& column : columns_) {
    const bool is_text = column.type == Reverse::kText;
    const uint32_t least = is_text ? 16 : 1;
    const uint32_t most = is_text ? 16 : column.type == Reverse::kKeyId ? 32 : 64;
    if (column.type > Reverse::kDouble || column.bits < least || column.bits > most) {
      throw CArchiveException();
    }
  }
  rows_.Attach(stream, row_count, start);
}

void CFURowStorage::Read(uint64_t row, uint32_t column, String* out) const {
  const uint64_t start = GetStart(row);
  // Starts at the last column before this one whose place is known.
  uint32_t known = column;
  while (columns_[known].first_bit == kFollows) {
    // The first column has nothing before it to follow.
    if (known == 0) throw CArchiveException();
    --known;
  }
  uint64_t first_bit = columns_[known].first_bit;
  for (; known < column; ++known) {
    const auto& [type, place, bits] = columns_[known];
    // A text takes 16 bits for its length and 16 for each unit: one of 3 units at bit 10 takes 64,
    // so the next column starts at bit 74.
    first_bit += type == Reverse::kText ? 16 + bits * ReadBits(start, first_bit, 16) : bits;
  }
  const uint64_t units = ReadBits(start, first_bit, 16);
  out->resize(units);
  first_bit += 16;
  stream_->ReadBitsAt(start + first_bit / 8, first_bit % 8, units * 16, out->data());
}

uint64_t CFURowStorage::ReadNumber(uint64_t row, const Column& column) const {
  if (column.first_bit == kFollows) throw CNotSupportedException();
  return ReadBits(GetStart(row), column.first_bit, column.bits);
}

uint64_t CFURowStorage::GetStart(uint64_t row) const {
  const uint64_t start = rows_[row];
  if (start > stream_->GetSize()) throw CArchiveException();
  return start;
}

}  // namespace Vrel
