/*
 * Writes and reads blocks that begin with a count, which the reader checks against the caller's
 * bound before it makes room for values. Numbers pass through the sequence coder twice, once to be
 * scanned and once to be written, so a whole block must be at hand. Texts are joined into one
 * buffer, which is coded in memory first so that the shorter of two forms can be chosen.
 */
#include "storage/coders/block_coders.h"

#include "storage/coders/group_code.h"
#include "storage/coders/lznl_coder.h"
#include "storage/coders/num_len.h"
#include "storage/streams/word_mem_stream.h"

namespace Vrel {

namespace QBIndex {
namespace {

// Width and layout belong to the format: writer and reader both take them from here and must
// agree.
template <class T>
constexpr uint32_t kCountWidth = sizeof(T) == 4 ? 7 : 15;
template <class T>
constexpr HeaderLayout kLayout = sizeof(T) == 4 ? HeaderLayout::kFirst : HeaderLayout::kSecond;

uint32_t ReadBlockCount(uint32_t width, CCompStream& stream, uint32_t most) {
  // Read as 64 bits so that a count too large for 32 is refused; cut to 32 bits, 2^32 + 1 would
  // pass as 1.
  uint64_t count = ReadGroupCode<uint64_t>(width, stream);
  if (count > most) throw CArchiveException();
  return static_cast<uint32_t>(count);
}

}  // namespace

// ---- Numbers -----------------------------------------------------------------------------------

template <class T>
void NumberCompressor<T>::Compress(std::span<const T> values, CCompStream& stream) {
  WriteGroupCode(kCountWidth<T>, values.size(), stream);
  NumLenCompDisp<T, kLayout<T>> sequence(stream);
  // Both passes must see the same values in the same order, as the second relies on what the first
  // gathered.
  sequence.BeginScan();
  for (T value : values) sequence.Scan(value);
  sequence.EndScan();
  sequence.BeginCompress();
  for (T value : values) sequence.Compress(value);
  sequence.EndCompress();
}

template <class T>
void NumberDecompressor<T>::Decompress(std::vector<T>& values, CCompStream& stream, uint32_t most) {
  values.resize(ReadBlockCount(kCountWidth<T>, stream, most));
  NumLenDecompDisp<T, kLayout<T>> sequence(stream);
  sequence.BeginDecode();
  sequence.DecodeBlock(values.data(), values.size());
}

// The template bodies stand in this file alone, so other files can link just the types named here.
template struct NumberCompressor<uint32_t>;
template struct NumberCompressor<uint64_t>;
template struct NumberDecompressor<uint32_t>;
template struct NumberDecompressor<uint64_t>;

// ---- Texts -------------------------------------------------------------------------------------
//
//   buffer  each text followed by a line feed, then a zero unit; 16-bit units, low byte first
//   stored  0, its length in bytes as G7 and its bytes; or 1 and its bytes by LZNL, when that takes
//           fewer

void CStringCompressor::Compress(std::span<const String> values, CCompStream& stream) {
  String buffer;
  for (const String& value : values) {
    // A reader finds the ends of texts by these two units, so they cannot occur inside one: "a",
    // line feed, "b" comes back as "a b".
    for (char16_t unit : value) buffer += unit == u'\n' || unit == 0 ? u' ' : unit;
    buffer += u'\n';
  }
  buffer += u'\0';
  const std::span<const uint8_t> bytes(reinterpret_cast<const uint8_t*>(buffer.data()),
                                       buffer.size() * 2);

  CZWordMemStream words;
  CCompStream coded(CZStream::kWriting, &words);
  CLZNLCoder().Encode(bytes, coded);
  // Full words plus the bits still waiting in the stream: 3 words and 5 bits make 101. Taken
  // before Close, which hands over the last, partly filled word.
  const uint64_t bits = words.GetWords().size() * 32 + coded.GetBitCount();
  coded.Close();

  WriteGroupCode(7, values.size(), stream);
  // 101 bits take 13 bytes, so a buffer of 14 bytes is written coded and one of 12 as it is. A tie
  // goes to the plain form.
  if ((bits + 7) / 8 < bytes.size()) {
    stream.WriteBit(1);
    stream.WriteBits(words.GetWords().data(), bits);
  } else {
    stream.WriteBit(0);
    WriteGroupCode(7, bytes.size(), stream);
    stream.WriteBits(bytes.data(), bytes.size() * 8);
  }
}

uint32_t CStringDecompressor::ReadCount(CCompStream& stream, uint32_t most) {
  return ReadBlockCount(7, stream, most);
}

// Continues where ReadCount stopped, so that must be called first on the same stream.
void CStringDecompressor::DecodeString(String& buffer, CCompStream& stream) {
  if (stream.ReadBit()) {
    CLZNLDecoder().Decode(buffer, stream);
    return;
  }
  const uint64_t size = ReadGroupCode(7, stream);
  // The bytes are 16-bit units, so an odd size means damage.
  if (size % 2 != 0) throw CArchiveException();
  buffer.clear();
  AppendBits(stream, size * 8, buffer);
}

}  // namespace QBIndex

}  // namespace Vrel
