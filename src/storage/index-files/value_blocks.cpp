/*
 * Decodes compressed values block by block and keeps each decoded block small. The ValueBlocks
 * constructor checks the header and the directory and packs the block offsets; Decode finds a
 * block's place among them, pulls its words through BlockWords and hands the decompressed values
 * to ValueBlock, which picks the narrowest form. The methods called after construction are const,
 * and the one that moves the stream's own position holds its lock.
 */
#include "storage/index-files/value_blocks.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstring>

#include "storage/coders/block_coders.h"
#include "storage/index-files/comp_storage_writer.h"

namespace Vrel {

// ---- ValueBlock --------------------------------------------------------------------------------

namespace {

// Calls use(number), a 0 of the type that takes 1 << shift bytes.
template <class Use>
void WithWidth(uint8_t shift, Use&& use) {
  // The switch runs once per call and not once per value: the caller's loop is compiled for each
  // width.
  switch (shift) {
    case 0:
      return use(uint8_t{0});
    case 1:
      return use(uint16_t{0});
    case 2:
      return use(uint32_t{0});
    default:
      return use(uint64_t{0});
  }
}

}  // namespace

template <class T>
void ValueBlock<T>::Assign(const std::vector<T>& values) {
  T bits = 0;
  for (const T value : values) bits |= value;
  // The OR of all values is as wide as the largest one. With 70000 as the largest it has 17 bits,
  // which take 3 bytes, rounded up to 4: shift_ is 2. The 1 gives zeros, or no values at all, one
  // byte each.
  shift_ =
      static_cast<uint8_t>(std::countr_zero(std::bit_ceil((std::bit_width(bits | 1u) + 7u) / 8)));
  const size_t size = (values.size() << shift_) + sizeof(T);
  // Memory is kept while it is between one and two times the size needed, so a large block does
  // not leave its memory to small ones after it.
  if (bytes_.capacity() < size || bytes_.capacity() > 2 * size) {
    decltype(bytes_)().swap(bytes_);  // which frees, other than = {}
    bytes_.reserve(size);
  }
  bytes_.resize(size);
  WithWidth(shift_, [&](auto number) {
    uint8_t* place = bytes_.data();
    for (const T value : values) {
      number = static_cast<decltype(number)>(value);
      std::memcpy(place, &number, sizeof(number));
      place += sizeof(number);
    }
  });
}

// Copies just the stored bytes of each value, so it needs neither the mask nor the padding that
// operator[] relies on.
template <class T>
void ValueBlock<T>::View::CopyTo(T* out, uint32_t first, size_t count) const {
  WithWidth(shift_, [&](auto number) {
    const uint8_t* place = data_ + first * sizeof(number);
    for (size_t i = 0; i < count; ++i, place += sizeof(number)) {
      std::memcpy(&number, place, sizeof(number));
      out[i] = static_cast<T>(number);
    }
  });
}

namespace {

bool IsEnd(char16_t unit) { return unit == u'\n' || unit == 0; }

// Reads the digits from `next` on, which then stands behind them, and gives what ToPlainNumber gives
// for them.
int32_t ReadPlainNumber(const char16_t*& next, const char16_t* end) {
  // Any number of 9 digits fits an int32_t, one of 10 may not. Longer runs wrap around in
  // `number`, which is defined for unsigned types, and are then refused by their length.
  constexpr ptrdiff_t kMostDigits = 9;
  const char16_t* const begin = next;
  uint32_t number = 0;
  for (; next < end && *next >= u'0' && *next <= u'9'; ++next)
    number = number * 10 + (*next - u'0');
  if (next == begin) return IRecordBatch::kEmpty;
  // "0" is plain, "007" is not: as a number it could not be told from "7".
  const bool is_plain = next - begin <= kMostDigits && (*begin != u'0' || next - begin == 1);
  return is_plain ? static_cast<int32_t>(number) : IRecordBatch::kNoNumber;
}

}  // namespace

// Anything behind the digits makes it no number: "12a" stops before the "a". An empty text gives
// kEmpty, as nothing is left over.
int32_t ToPlainNumber(std::u16string_view text) {
  const char16_t* next = text.data();
  const char16_t* const end = next + text.size();
  const int32_t number = ReadPlainNumber(next, end);
  return next == end ? number : IRecordBatch::kNoNumber;
}

// Everything is cleared first, because View takes an empty starts_ to mean numbers. AssignNumbers
// leaves numbers_ alone when it fails, so only one of the two forms is ever filled.
void ValueBlock<String>::Assign(std::u16string_view text, uint32_t count) {
  *this = ValueBlock();
  if (AssignNumbers(text, count)) return;
  // One entry more than texts, so that GetText finds each end from the next start. "ab", a line
  // feed and "c" give 0, 3 and 5: the last text gets a place for its end mark even without one.
  starts_.reserve(count + 1);
  starts_.push_back(0);
  for (uint32_t end = 0; starts_.size() <= count; starts_.push_back(++end)) {
    while (end < text.size() && !IsEnd(text[end])) ++end;
    if (end >= text.size() && starts_.size() < count) throw CArchiveException();
  }
  text_.assign(text.begin(), text.end());
}

bool ValueBlock<String>::AssignNumbers(std::u16string_view text, uint32_t count) {
  std::vector<uint32_t> numbers(count);
  const char16_t* next = text.data();
  const char16_t* const end = next + text.size();
  for (uint32_t& stored : numbers) {
    const int32_t number = ReadPlainNumber(next, end);
    // Only the last text may stop at the end of the input; an earlier one there means that texts
    // are missing, and Assign then throws on its second way.
    const bool is_whole = next < end ? IsEnd(*next) : &stored == &numbers.back();
    if (!is_whole || number == IRecordBatch::kNoNumber) return false;
    stored = number == IRecordBatch::kEmpty ? 0 : static_cast<uint32_t>(number) + 1;
    ++next;
  }
  numbers_.Assign(numbers);
  return true;
}

void ValueBlock<String>::View::CopyTo(String* out, uint32_t first, size_t count) const {
  for (uint32_t i = first; i < first + count; ++i, ++out) {
    if (has_texts_) {
      out->assign(block_.GetText(i));
    } else if (const uint32_t number = numbers_[i]) {
      // Ten characters hold any uint32_t, and to_chars puts no zero behind them.
      char digits[10];
      out->assign(digits, std::to_chars(digits, std::end(digits), number - 1).ptr);
    } else {
      out->clear();
    }
  }
}

// ---- ValueBlocks -------------------------------------------------------------------------------

namespace {

// The words from a position on, copied so many at a time.
class BlockWords final : public CZWordStream {
 public:
  BlockWords(CCompFileStream& stream, uint64_t position, uint32_t count)
      : CZWordStream(kReading, count), stream_(stream), next_(position) {
    // Nothing is buffered yet, so the first word asked for comes from Refill.
    count_ = 0;
  }

 private:
  void Refill() override {
    count_ = stream_.CopyWords(next_, buffer_.get(), capacity_);
    next_ += uint64_t{count_} * 4;
    position_ = 0;
  }
  void WriteBuffer() override { throw CNotSupportedException(); }

  CCompFileStream& stream_;
  uint64_t next_;  // in bytes
};

}  // namespace

template <class T>
ValueBlocks<T>::ValueBlocks(CHndl<CCompFileStream> stream, uint64_t start)
    : stream_(std::move(stream)), start_(start) {
  // Seek and the reads after it share the stream's one position.
  HmAutoLock reading(stream_->GetLock());
  stream_->Seek(start);
  uint64_t directory = stream_->ReadUInt32();
  // This mark says that the directory's offset and the count take 64 bits each. The header then
  // has 4 + 8 + 8 + 4 = 24 bytes instead of 12, and no block may begin before its end.
  const bool wide = directory == 0xFFFFFFFF;
  if (wide) directory = stream_->Read(64);
  count_ = wide ? stream_->Read(64) : stream_->ReadUInt32();
  block_size_ = stream_->ReadUInt32();
  if (block_size_ == 0 || block_size_ > QBIndex::CCompStorageWriter<T>::kMostInBlock) {
    throw CNotSupportedException();
  }
  shift_ = std::has_single_bit(block_size_) ? std::countr_zero(block_size_) : kNoShift;
  if (count_ == 0) {
    block_count_ = 0;
    return;
  }

  // Each block takes at least one word of what lies before the directory.
  const uint64_t blocks = (count_ - 1) / block_size_ + 1;
  // The limit also bounds the memory that a damaged count could claim below. 1000 values in blocks
  // of 256 make 999 / 256 + 1 = 4 blocks.
  if (directory > stream_->GetSize() - start ||
      blocks > std::min<uint64_t>(directory / 4, 0xFFFFFFFF)) {
    throw CArchiveException();
  }
  block_count_ = static_cast<uint32_t>(blocks);
  stream_->Seek(start + directory);
  std::vector<uint64_t> offsets;
  if (wide) {
    QBIndex::CUINT64Decompressor().Decompress(offsets, *stream_, block_count_);
  } else {
    std::vector<uint32_t> narrow;
    QBIndex::CUINT32Decompressor().Decompress(narrow, *stream_, block_count_);
    offsets.assign(narrow.begin(), narrow.end());
  }
  if (offsets.size() != block_count_) throw CArchiveException();
  uint64_t end = wide ? 24 : 12;
  // Offsets have to rise by a word or more, so Decode can subtract neighbours and the last one is
  // the largest.
  for (uint64_t offset : offsets) {
    if (offset < end || offset >= directory || offset % 4 != 0) throw CArchiveException();
    end = offset + 4;
  }
  // A last offset of 400000 bytes is 100000 words, which has 17 bits, so each entry takes 3 bytes.
  offset_bytes_ = static_cast<uint8_t>((std::bit_width(offsets.back() / 4) + 7) / 8);
  offsets_.resize(blocks * offset_bytes_ + sizeof(uint64_t));  // so that a whole one can be read
  // Each copy writes 8 bytes, and the next entry overwrites the surplus ones. The order must be
  // upwards, or finished entries would be lost.
  for (size_t i = 0; i < blocks; ++i) {
    const uint64_t words = offsets[i] / 4;
    std::memcpy(&offsets_[i * offset_bytes_], &words, sizeof(words));
  }
}

// Reads 8 bytes and masks off those of the following entries: with 3 bytes each, the low 24 bits
// stay.
template <class T>
uint64_t ValueBlocks<T>::GetPosition(uint32_t block) const {
  uint64_t words;
  std::memcpy(&words, &offsets_[uint64_t{block} * offset_bytes_], sizeof(words));
  return start_ + (words & ~uint64_t{0} >> (64 - 8 * offset_bytes_)) * 4;
}

template <class T>
void ValueBlocks<T>::DecodeNumbers(CCompStream& in, uint32_t block, std::vector<T>& out) const
    requires(!std::is_same_v<T, String>) {
  const uint32_t count = GetValueCount(block);
  QBIndex::NumberDecompressor<T>().Decompress(out, in, count);
  if (out.size() != count) throw CArchiveException();
}

template <class T>
void ValueBlocks<T>::Decode(uint32_t block, ValueBlock<T>& out) const {
  constexpr uint64_t kMostAtOnce = 4096, kUsual = 256;
  const uint64_t position = GetPosition(block);
  // This sets only how much is copied at once, not where reading ends. The last block has no
  // successor to measure by, so it starts with the usual amount and refills as needed.
  const uint64_t count =
      block + 1 < block_count_ ? (GetPosition(block + 1) - position) / 4 : kUsual;
  BlockWords words(*stream_, position, static_cast<uint32_t>(std::min(count, kMostAtOnce)));
  CCompStream in(CZStream::kReading, &words);
  if constexpr (std::is_same_v<T, String>) {
    const uint32_t count = GetValueCount(block);
    if (QBIndex::CStringDecompressor::ReadCount(in, count) != count) {
      throw CArchiveException();
    }
    String text;
    QBIndex::CStringDecompressor::DecodeString(text, in);
    out.Assign(text, count);
  } else {
    std::vector<T> values;
    DecodeNumbers(in, block, values);
    out.Assign(values);
  }
}

template <class T>
std::vector<T> ValueBlocks<T>::DecodeAll() const requires(!std::is_same_v<T, String>) {
  std::vector<T> all;
  // Otherwise reserve would throw its own kind of exception for such a count.
  if (count_ > all.max_size()) throw CArchiveException();
  all.reserve(count_);
  // Unlike Decode this moves the stream's own position, so the lock is held to the last block.
  HmAutoLock reading(stream_->GetLock());
  std::vector<T> block;
  for (uint32_t i = 0; i < block_count_; ++i) {
    stream_->Seek(GetPosition(i));
    DecodeNumbers(*stream_, i, block);
    all.insert(all.end(), block.begin(), block.end());
  }
  return all;
}

template class ValueBlock<uint32_t>;
template class ValueBlock<uint64_t>;
template class ValueBlocks<uint32_t>;
template class ValueBlocks<uint64_t>;
template class ValueBlocks<String>;

}  // namespace Vrel
