// Components as the data manager opens them, without an index around them.
//
//   auto compressed = CompressedComponent([](CCompFileStream& out) {
//     out.WriteUInt32(0x00010000);
//     StoreValues<uint32_t>(values, out, 512);
//   });
//   auto mapped = MappedComponent(NumberBytes(0x00010000, 7, 8));
#ifndef TESTS_INDEX_STRUCTURES_COMPONENT_FIXTURE_H_
#define TESTS_INDEX_STRUCTURES_COMPONENT_FIXTURE_H_

#include <algorithm>
#include <concepts>
#include <random>
#include <string>
#include <string_view>
#include <utility>

#include "storage/container_fixture.h"
#include "storage/index-files/comp_storage_writer.h"
#include "storage/index-files/mm_file.h"
#include "storage/streams/component_stream.h"
#include "storage/written_stream.h"

namespace Vrel {

template <std::invocable<CCompFileStream&> Write>
CHndl<IStreamAdapter> CompressedComponent(Write&& write) {
  return WrittenStream(write);
}

// The same bytes, mapped and read through a buffer. `bytes` of a compressed one must fill whole
// words.
inline CHndl<IStreamAdapter> MappedComponent(std::string_view bytes) {
  TempFolder folder;  // the mapping outlives the file's name
  WriteBytes(folder / u"index.dat", bytes);
  return MakeEngineObject<CMMFStream>(MakeEngineObject<CMMFile>(folder / u"index.dat"), 0,
                                      bytes.size());
}

inline CHndl<IStreamAdapter> CompressedComponent(std::string_view bytes) {
  return CompressedComponent([&](CCompFileStream& out) {
    out.WriteBits(bytes.data(), bytes.size() * 8);
    out.AlignToWord();
  });
}

// All bytes of a component, to damage and to open again.
inline std::string ComponentBytes(const CHndl<IStreamAdapter>& stream) {
  std::string bytes(stream->GetSize(), '\0');
  stream->Seek(0);
  stream->ReadBytes(static_cast<uint32_t>(bytes.size()), bytes.data());
  stream->Seek(0);
  return bytes;
}

// Calls `read` with the file cut at many lengths and with single bytes changed. Whatever is in
// them, the answer must be a clean failure or a sound result.
template <class Read>
void ForDamagedBytes(const std::string& bytes, int count, Read&& read) {
  std::mt19937 random(count);
  for (int i = 0; i < count; ++i) {
    std::string damaged = bytes;
    if (i % 4 == 0) {
      damaged.resize(bytes.size() * i / count / 4 * 4);
    } else {  // every other time in the header
      const size_t place = random() % (i % 2 ? std::min<size_t>(bytes.size(), 64) : bytes.size());
      damaged[place] = static_cast<char>(damaged[place] ^ (1 + random() % 255));
    }
    read(damaged);
  }
}

}  // namespace Vrel

#endif  // TESTS_INDEX_STRUCTURES_COMPONENT_FIXTURE_H_
