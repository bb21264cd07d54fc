// Bits as a test writes and reads them.
#ifndef TESTS_STORAGE_CODERS_CODED_H_
#define TESTS_STORAGE_CODERS_CODED_H_

#include <string>
#include <type_traits>
#include <vector>

#include "storage/streams/bit_window.h"
#include "storage/streams/paged_words.h"

namespace Vrel {

// The words that `write` puts into a stream.
template <class Write>
std::vector<uint32_t> Coded(Write&& write) {
  PagedWords words(3);
  CCompStream stream(CZStream::kWriting, &words);
  write(stream);
  stream.Close();
  words.Close();
  return words.storage;
}

// What `read` makes of them, from a CCompStream or a CBitWindow and a buffer of a few words.
template <class Read>
auto Decoded(const std::vector<uint32_t>& coded, Read&& read, uint32_t buffered = 5) {
  PagedWords words(buffered, coded);
  CCompStream stream(CZStream::kReading, &words);
  if constexpr (std::is_invocable_v<Read, CCompStream&>) {
    return read(stream);
  } else {
    CBitWindow window(stream);
    return read(window);
  }
}

// Bytes of the words: "03 60 …".
inline std::string Hex(const std::vector<uint32_t>& words) {
  std::string text;
  for (uint32_t word : words) {
    for (int i = 0; i < 4; ++i, word >>= 8) {
      text += text.empty() ? "" : " ";
      text += "0123456789abcdef"[word >> 4 & 15];
      text += "0123456789abcdef"[word & 15];
    }
  }
  return text;
}

}  // namespace Vrel

#endif  // TESTS_STORAGE_CODERS_CODED_H_
