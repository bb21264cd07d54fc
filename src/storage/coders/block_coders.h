// Blocks of values: what the compressed value storages keep their values in.
//
//   QBIndex::CUINT32Compressor::Compress(values, stream);
//   QBIndex::CUINT32Decompressor::Decompress(values, stream, values_per_block);
//
//   32-bit numbers  their count as G7, then a sequence in the first layout (num_len.h)
//   64-bit numbers  their count as G15, then a sequence in the second layout
//   texts           their count as G7, then one buffer (lznl_coder.h)
//
// A block that claims more than `most` values is damaged: the caller knows how many it stands for,
// and a value can cost no bit at all, so nothing else bounds what it would take.
#ifndef STORAGE_CODERS_BLOCK_CODERS_H_
#define STORAGE_CODERS_BLOCK_CODERS_H_

#include <cstdint>
#include <span>
#include <vector>

#include "storage/streams/comp_stream.h"

namespace Vrel {

namespace QBIndex {

// T is uint32_t or uint64_t.
template <class T>
struct NumberCompressor {
  static void Compress(std::span<const T> values, CCompStream& stream);
};
using CUINT32Compressor = NumberCompressor<uint32_t>;
using CUINT64Compressor = NumberCompressor<uint64_t>;

template <class T>
struct NumberDecompressor {
  // Replaces the values.
  static void Decompress(std::vector<T>& values, CCompStream& stream, uint32_t most);
};
using CUINT32Decompressor = NumberDecompressor<uint32_t>;
using CUINT64Decompressor = NumberDecompressor<uint64_t>;

// Line feeds and zero units become blanks: the format ends a text with them.
struct CStringCompressor {
  static void Compress(std::span<const String> values, CCompStream& stream);
};

struct CStringDecompressor {
  // The count that a block begins with.
  static uint32_t ReadCount(CCompStream& stream, uint32_t most);
  // The rest of the block: all texts, each followed by a line feed, and a zero unit.
  static void DecodeString(String& buffer, CCompStream& stream);
};

extern template struct NumberCompressor<uint32_t>;
extern template struct NumberCompressor<uint64_t>;
extern template struct NumberDecompressor<uint32_t>;
extern template struct NumberDecompressor<uint64_t>;

}  // namespace QBIndex

}  // namespace Vrel

#endif  // STORAGE_CODERS_BLOCK_CODERS_H_
