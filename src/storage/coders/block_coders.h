// Blocks of values: what the compressed value storages keep their values in.
//
//   CHndl<QBIndex::CCompressorI<uint32_t>> compressor =
//   MakeEngineObject<QBIndex::CUINT32Compressor>(); compressor->Compress(values, stream);
//   QBIndex::CUINT32Decompressor().Decompress(values, stream, values_per_block);
//
//   32-bit numbers  their count as G7, then a sequence in the first layout (num_len.h)
//   64-bit numbers  their count as G15, then a sequence in the second layout
//   texts           their count as G7, then one buffer (lznl_coder.h)
//
// A block stands for itself. The coders keep nothing between blocks, so storages can share them.
#ifndef STORAGE_CODERS_BLOCK_CODERS_H_
#define STORAGE_CODERS_BLOCK_CODERS_H_

#include <cstdint>
#include <span>
#include <vector>

#include "interfaces/module/core/counting.h"
#include "storage/streams/comp_stream.h"

namespace QBIndex {

// T is uint32_t, uint64_t or String.
template <class T>
struct CCompressorI {
  virtual void Compress(std::span<const T> values, CCompStream& stream) = 0;
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CCompressorI() = default;
};

template <class T>
struct CDecompressorI {
  // Replaces the values and returns the bytes of memory they are charged with. A block that claims
  // more than `most` values is damaged: the caller knows how many it stands for, and a value can
  // cost no bit at all, so nothing else bounds what it would take.
  virtual uint64_t Decompress(std::vector<T>& values, CCompStream& stream, uint32_t most) = 0;
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CDecompressorI() = default;
};

template <class T>
class NumberCompressor final : public EngineObject<CCompressorI<T>> {
 public:
  void Compress(std::span<const T> values, CCompStream& stream) override;
};
using CUINT32Compressor = NumberCompressor<uint32_t>;
using CUINT64Compressor = NumberCompressor<uint64_t>;

template <class T>
class NumberDecompressor final : public EngineObject<CDecompressorI<T>> {
 public:
  uint64_t Decompress(std::vector<T>& values, CCompStream& stream, uint32_t most) override;
};
using CUINT32Decompressor = NumberDecompressor<uint32_t>;
using CUINT64Decompressor = NumberDecompressor<uint64_t>;

// Line feeds and zero units become blanks: the format ends a text with them.
class CStringCompressor final : public EngineObject<CCompressorI<String>> {
 public:
  void Compress(std::span<const String> values, CCompStream& stream) override;
};

class CStringDecompressor final : public EngineObject<CDecompressorI<String>> {
 public:
  uint64_t Decompress(std::vector<String>& values, CCompStream& stream, uint32_t most) override;
  // The count that a block begins with.
  static uint32_t ReadCount(CCompStream& stream, uint32_t most);
  // The rest of the block, for who wants no text by itself: all texts, each followed by a line
  // feed, and a zero unit.
  static void DecodeString(String& buffer, CCompStream& stream);
};

extern template class NumberCompressor<uint32_t>;
extern template class NumberCompressor<uint64_t>;
extern template class NumberDecompressor<uint32_t>;
extern template class NumberDecompressor<uint64_t>;

}  // namespace QBIndex

#endif  // STORAGE_CODERS_BLOCK_CODERS_H_
