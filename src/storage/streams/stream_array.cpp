/*
 * Serves lists of 16-bit values from a mapped component or from vectors in memory; whether stream_
 * is set decides which. In both forms list i runs from offset i to offset i + 1, so its length
 * needs no field of its own and an empty list is two equal offsets.
 */
#include "storage/streams/stream_array.h"

#include <limits>

namespace Vrel {

void StreamCellArray::Attach(const CHndl<IStreamAdapter>& stream, uint64_t count, uint64_t offset) {
  const uint8_t* base = stream ? stream->GetMappedBase() : nullptr;
  if (!base) throw CNotSupportedException();
  const uint64_t size = stream->GetSize();
  // The table has count + 1 entries of four bytes, hence >=: 12 bytes hold three offsets, so at
  // most two lists. Dividing also avoids an overflow of count + 1.
  if (offset > size || count >= (size - offset) / 4) throw CNotSupportedException();
  stream_ = stream;
  table_ = base + offset;
  size_ = size - offset;
  count_ = count;
}

void StreamCellArray::Append(std::span<const uint16_t> values) {
  const uint64_t end = offsets_.back() + uint64_t{values.size()} * 2;
  if (stream_ || end > std::numeric_limits<uint32_t>::max()) throw CNotSupportedException();
  values_.insert(values_.end(), values.begin(), values.end());
  offsets_.push_back(static_cast<uint32_t>(end));
}

PackedValues<uint16_t> StreamCellArray::operator[](uint64_t index) const {
  if (index >= GetCount()) throw CNotSupportedException();
  if (!stream_) {
    return {reinterpret_cast<const uint8_t*>(values_.data()) + offsets_[index],
            (offsets_[index + 1] - offsets_[index]) / 2};
  }
  const PackedValues<uint32_t> table(table_, count_ + 1);
  const uint32_t start = table[index], end = table[index + 1];
  // Attach checks only the room for the table, so each access checks the offsets it uses.
  if (start > end || end > size_ || (end - start) % 2 != 0) throw CNotSupportedException();
  return {table_ + start, (end - start) / 2};
}

}  // namespace Vrel
