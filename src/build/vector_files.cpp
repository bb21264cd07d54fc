/*
 * Reads counted lists of little-endian numbers through one template for three widths, and formats
 * counts for logs.
 */
#include "build/vector_files.h"

#include "platform/system/files.h"

namespace Vrel {

namespace {

// Starts at the last byte, the highest: 34 12 gives 0x1234 on any platform.
uint64_t ReadNumber(const uint8_t* bytes, size_t size) {
  uint64_t number = 0;
  for (size_t i = size; i-- > 0;) number = number << 8 | bytes[i];
  return number;
}

template <class T>
bool ReadVectorFile(const String& path, std::vector<T>* out) {
  // The list is filled only after the last piece has been read, so each failure leaves it empty.
  out->clear();
  return GuardBool([&] {
    CFile file;
    uint8_t head[8];
    if (!file.Open(path, FileMode::kRead) || file.Read(head, sizeof(head)) != sizeof(head)) {
      return false;
    }
    const uint64_t count = ReadNumber(head, sizeof(head));
    // Checked before the allocation, so a wrong count cannot ask for more memory than the file has
    // numbers. Dividing the length avoids the overflow that count * sizeof(T) could have.
    if (count == 0 || count > (file.GetLength() - sizeof(head)) / sizeof(T)) return false;
    std::vector<T> numbers(count);
    constexpr size_t kPiece = 1 << 16;
    std::vector<uint8_t> bytes(kPiece * sizeof(T));
    for (size_t i = 0; i < count;) {
      const size_t size = std::min(kPiece, numbers.size() - i) * sizeof(T);
      if (file.Read(bytes.data(), static_cast<uint32_t>(size)) != size) return false;
      for (size_t at = 0; at < size; at += sizeof(T)) {
        numbers[i++] = static_cast<T>(ReadNumber(&bytes[at], sizeof(T)));
      }
    }
    *out = std::move(numbers);
    return true;
  });
}

}  // namespace

bool ReadUInt16VectorFile(const String& path, std::vector<uint16_t>* out) {
  return ReadVectorFile(path, out);
}

bool ReadUInt32VectorFile(const String& path, std::vector<uint32_t>* out) {
  return ReadVectorFile(path, out);
}

bool ReadUInt64VectorFile(const String& path, std::vector<uint64_t>* out) {
  return ReadVectorFile(path, out);
}

String FormatWithThousandsSeparators(uint64_t number) {
  String text = Format(u"%u", number);
  // Works from the back, where earlier commas do not shift later places: 1234567 gets one at 4,
  // then at 1.
  for (size_t at = text.size(); at > 3;) text.insert(at -= 3, 1, u',');
  return text;
}

}  // namespace Vrel
