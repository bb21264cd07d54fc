// Lists of numbers by record, as files of the suggestions' build.
//
//   std::vector<uint16_t> positions;
//   if (!ReadUInt16VectorFile(path, &positions)) return false;
//
// Little-endian: u64 count, then the numbers. What follows them is not read.
#ifndef BUILD_VECTOR_FILES_H_
#define BUILD_VECTOR_FILES_H_

#include <cstdint>
#include <vector>

#include "platform/core/text.h"

namespace Vrel {

// False for a file that is missing, holds no number or fewer than it says; the list is then empty.
bool ReadUInt16VectorFile(const String& path, std::vector<uint16_t>* out);
bool ReadUInt32VectorFile(const String& path, std::vector<uint32_t>* out);
bool ReadUInt64VectorFile(const String& path, std::vector<uint64_t>* out);

// "1,234,567", for logs.
String FormatWithThousandsSeparators(uint64_t number);

}  // namespace Vrel

#endif  // BUILD_VECTOR_FILES_H_
