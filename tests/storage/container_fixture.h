// Mapped containers for tests (the product only reads them), and whole files as bytes.
//
//   TempFolder folder;
//   WriteBytes(folder / u"index.dat", MakeContainer({{u"3.urel", bytes}, …}));
#ifndef TESTS_STORAGE_CONTAINER_FIXTURE_H_
#define TESTS_STORAGE_CONTAINER_FIXTURE_H_

#include <fstream>
#include <string>
#include <utility>
#include <vector>

#include "platform/system/files.h"

namespace Vrel {

inline std::string FileBytes(const String& path) {
  std::ifstream file(NativePath(path), std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

inline void WriteBytes(const String& path, std::string_view bytes) {
  DeleteFile(path);  // many systems write a file to the disk at once when it replaces its own bytes
  std::ofstream(NativePath(path), std::ios::binary) << bytes;
}

// The little-endian bytes of numbers, one after the other.
template <class... Numbers>
std::string NumberBytes(Numbers... numbers) {
  std::string bytes;
  (bytes.append(reinterpret_cast<const char*>(&numbers), sizeof(numbers)), ...);
  return bytes;
}

// Components stand in the order given, each at a multiple of 8 bytes.
inline std::string MakeContainer(const std::vector<std::pair<String, std::string>>& components) {
  uint64_t end = 8;
  for (const auto& [name, bytes] : components) end += 20 + name.size() * 2;
  std::string table = NumberBytes(uint32_t{0x00010000}, static_cast<uint32_t>(components.size()));
  std::string data;
  for (const auto& [name, bytes] : components) {
    const uint64_t begin = (end + 7) / 8 * 8;
    data.append(begin - end, '\0').append(bytes);
    end = begin + bytes.size();
    table += NumberBytes(begin, end, static_cast<uint32_t>(name.size()));
    table.append(reinterpret_cast<const char*>(name.data()), name.size() * 2);
  }
  return table + data;
}

}  // namespace Vrel

#endif  // TESTS_STORAGE_CONTAINER_FIXTURE_H_
