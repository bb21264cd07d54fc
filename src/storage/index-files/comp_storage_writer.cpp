/*
 * Writes the storage front to back with zeros for its sizes, which are filled in last. Values
 * gather in memory until a block is full; it is then coded at the stream's next word and its
 * offset noted. Finish writes the rest and the directory, then goes back to the header.
 */
#include "storage/index-files/comp_storage_writer.h"

#include <algorithm>
#include <limits>

#include "storage/coders/block_coders.h"

namespace Vrel {

namespace QBIndex {
namespace {

void Compress(const std::vector<uint32_t>& values, CCompStream& stream) {
  CUINT32Compressor().Compress(values, stream);
}
void Compress(const std::vector<uint64_t>& values, CCompStream& stream) {
  CUINT64Compressor().Compress(values, stream);
}
void Compress(const std::vector<String>& values, CCompStream& stream) {
  CStringCompressor().Compress(values, stream);
}

}  // namespace

template <class T>
CCompStorageWriter<T>::CCompStorageWriter(CCompFileStream& stream, uint32_t values_per_block,
                                          bool wide)
    : stream_(&stream), values_per_block_(values_per_block), wide_(wide) {
  if (values_per_block == 0 || values_per_block > kMostInBlock) throw CNotSupportedException();
  start_ = stream.AlignToWord();
  if (wide) stream.WriteUInt32(0xFFFFFFFF);
  WriteSize(0, 0);
  stream.WriteUInt32(values_per_block);
}

template <class T>
void CCompStorageWriter<T>::WriteSize(uint64_t directory, uint64_t count) {
  const uint32_t bits = wide_ ? 64 : 32;
  stream_->Write(directory, bits);
  stream_->Write(count, bits);
}

template <class T>
void CCompStorageWriter<T>::WriteBlock() {
  // Asked of the stream each time, since blocks of other writers may lie in between.
  directory_.push_back(stream_->AlignToWord() - start_);
  Compress(block_, *stream_);
  count_ += block_.size();
  block_.clear();
}

template <class T>
void CCompStorageWriter<T>::Finish() {
  // With 512 values per block, 1000 values leave 488 for here.
  if (!block_.empty()) WriteBlock();
  const uint64_t directory = stream_->AlignToWord() - start_;
  // Each block begins before the directory, so this also covers the offsets that are cut to 32
  // bits below.
  if (!wide_ && std::max(directory, count_) > std::numeric_limits<uint32_t>::max()) {
    throw CNotSupportedException();
  }
  if (!directory_.empty()) {
    if (wide_) {
      Compress(directory_, *stream_);
    } else {
      Compress(std::vector<uint32_t>(directory_.begin(), directory_.end()), *stream_);
    }
  }
  const uint64_t end = stream_->AlignToWord();
  // Skips the 4 bytes of the wide layout's marker, which stay as they are.
  stream_->Seek(start_ + (wide_ ? 4 : 0));
  WriteSize(directory, count_);
  stream_->Seek(end);
}

template class CCompStorageWriter<uint32_t>;
template class CCompStorageWriter<uint64_t>;
template class CCompStorageWriter<String>;

}  // namespace QBIndex

}  // namespace Vrel
