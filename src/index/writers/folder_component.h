// Components that are plain files in a folder: those of a suggestions index and of a broker index.
//
//   const CHndl<CCompFileStream> out = CreateFolderComponent(folder, u"2.bounds", {2});
//   …
//   out->Close();                                 // reports what failed
#ifndef INDEX_WRITERS_FOLDER_COMPONENT_H_
#define INDEX_WRITERS_FOLDER_COMPONENT_H_

#include <initializer_list>

#include "index/search/component_files.h"
#include "platform/core/path.h"
#include "storage/streams/comp_file_stream.h"

namespace Vrel {

// Begins with the version and these words. Replaces what has the name. A failure throws.
inline CHndl<CCompFileStream> CreateFolderComponent(const String& folder, std::u16string_view name,
                                                    std::initializer_list<uint32_t> words = {}) {
  auto stream = MakeEngineObject<CCompFileStream>(CZStream::kWriting);
  stream->Open(JoinPath(folder, name), CCompFileStream::kComponentWords);
  stream->WriteUInt32(kComponentVersion);
  for (uint32_t word : words) stream->WriteUInt32(word);
  return stream;
}

}  // namespace Vrel

#endif  // INDEX_WRITERS_FOLDER_COMPONENT_H_
