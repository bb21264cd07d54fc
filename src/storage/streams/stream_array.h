// Fixed-size values of an index component: left where they are when the component is mapped, else
// read into memory once. Whoever uses them sees no difference.
//
//   StreamArray<uint32_t> starts;
//   starts.Attach(stream, count, stream->Tell());
//   uint32_t first = starts[key];                   // throws for a key beyond the count
//
// Copies share the values. Reading is safe from many threads.
#ifndef STORAGE_STREAMS_STREAM_ARRAY_H_
#define STORAGE_STREAMS_STREAM_ARRAY_H_

#include <algorithm>
#include <cstring>
#include <memory>
#include <span>
#include <type_traits>
#include <vector>

#include "interfaces/storage/streams/stream_adapter.h"
#include "platform/system/errors.h"

namespace Vrel {

// Values in memory at any address, aligned or not. The array that they belong to keeps them.
template <class T>
class PackedValues {
  static_assert(std::is_trivially_copyable_v<T>);

 public:
  PackedValues() = default;
  PackedValues(const uint8_t* data, uint64_t count) : data_(data), count_(count) {}

  uint64_t GetCount() const { return count_; }
  T operator[](uint64_t index) const {
    if (index >= count_) throw CNotSupportedException();
    T value;
    std::memcpy(&value, data_ + index * sizeof(T), sizeof(T));
    return value;
  }
  PackedValues From(uint64_t first) const {
    if (first > count_) throw CNotSupportedException();
    return {data_ + first * sizeof(T), count_ - first};
  }
  PackedValues Slice(uint64_t first, uint64_t count) const {
    if (first > count_ || count > count_ - first) throw CNotSupportedException();
    return {data_ + first * sizeof(T), count};
  }
  void CopyTo(T* out, uint64_t first, uint64_t count) const {
    const PackedValues slice = Slice(first, count);
    if (count > 0) std::memcpy(out, slice.data_, count * sizeof(T));
  }

 protected:
  const uint8_t* data_ = nullptr;
  uint64_t count_ = 0;
};

template <class T>
class StreamArray : public PackedValues<T> {
 public:
  StreamArray() = default;
  explicit StreamArray(std::vector<T> values);

  // `count` values from byte `offset` of the component on. The stream then stands behind them.
  // Throws CNotSupportedException when the component holds fewer.
  void Attach(const CHndl<IStreamAdapter>& stream, uint64_t count, uint64_t offset);

 private:
  std::shared_ptr<const void> owner_;  // the values themselves, or the mapped component
};

// Lists of 16-bit values, found through a table of count + 1 offsets:
//
//   uint32 start of list 0, start of list 1, … end of the last list    in bytes from the table
//   uint16 values
class StreamCellArray {
 public:
  // The lists of a mapped component whose table begins at byte `offset`; others throw.
  void Attach(const CHndl<IStreamAdapter>& stream, uint64_t count, uint64_t offset);
  // One more list in memory. Not after Attach.
  void Append(std::span<const uint16_t> values);

  uint64_t GetCount() const { return stream_ ? count_ : offsets_.size() - 1; }
  // Valid as long as the array stays unchanged. Throws for an index beyond the count and for a list
  // that does not lie within the component.
  PackedValues<uint16_t> operator[](uint64_t index) const;

 private:
  CHndl<IStreamAdapter> stream_;  // empty for lists in memory
  const uint8_t* table_ = nullptr;
  uint64_t size_ = 0;  // bytes from the table to the end of the component
  uint64_t count_ = 0;

  std::vector<uint32_t> offsets_ = {0};  // in bytes from the first value
  std::vector<uint16_t> values_;
};

template <class T>
StreamArray<T>::StreamArray(std::vector<T> values) {
  auto kept = std::make_shared<const std::vector<T>>(std::move(values));
  this->data_ = reinterpret_cast<const uint8_t*>(kept->data());
  this->count_ = kept->size();
  owner_ = std::move(kept);
}

template <class T>
void StreamArray<T>::Attach(const CHndl<IStreamAdapter>& stream, uint64_t count, uint64_t offset) {
  if (!stream) throw CNotSupportedException();
  const uint64_t size = stream->GetSize();
  if (offset > size || count > (size - offset) / sizeof(T)) throw CNotSupportedException();
  const uint64_t bytes = count * sizeof(T);
  if (const uint8_t* base = stream->GetMappedBase()) {
    stream->Seek(offset + bytes);
    owner_ = std::make_shared<CHndl<IStreamAdapter>>(stream);
    this->data_ = base + offset;
  } else {
    stream->Seek(offset);
    auto values = std::make_shared_for_overwrite<uint8_t[]>(bytes);
    constexpr uint64_t kAtOnce = 1 << 30;
    for (uint64_t done = 0; done < bytes; done += kAtOnce) {
      stream->ReadBytes(static_cast<uint32_t>(std::min(bytes - done, kAtOnce)),
                        values.get() + done);
    }
    this->data_ = values.get();
    owner_ = std::move(values);
  }
  this->count_ = count;
}

}  // namespace Vrel

#endif  // STORAGE_STREAMS_STREAM_ARRAY_H_
