// Where tests build an index: a locator's storage in memory, whose components can be looked at, and
// a folder for the build.
//
//   BuildOutput output;
//   auto builder = MakeEngineObject<CGGIdxBuilder>();
//   builder->Init(source, output.files, output.scratch);
//   …
//   EXPECT_EQ(output.storage->files["3.rel"], NumberBytes(…));
//   EXPECT_EQ(ReadValues<uint32_t>(output.files, u"3.ggd", 8), …);
#ifndef TESTS_INDEX_BUILD_OUTPUT_H_
#define TESTS_INDEX_BUILD_OUTPUT_H_

#include <vector>

#include "memory_storage.h"
#include "storage/index-files/compound_file_factory.h"
#include "storage/index-files/fc_comp_storage.h"
#include "storage/locator/folder_storage.h"
#include "storage/streams/comp_file_stream.h"
#include "temp_folder.h"

namespace Vrel {

struct BuildOutput {
  BuildOutput() {
    auto factory = MakeEngineObject<CCompoundFileFactory>();
    factory->Init(storage.Get());
    files = factory;
  }

  TempFolder folder;
  String scratch = folder / u"build";
  ComPtr<MemoryStorageOpener> storage = MakeObject<MemoryStorageOpener>();
  CHndl<CSimpleFileFactoryI> files;
};

// The components that lie in a folder as plain files.
inline CHndl<CSimpleFileFactoryI> OpenFolder(const String& folder) {
  auto files = MakeEngineObject<CCompoundFileFactory>();
  files->Init(MakeObject<LE::FolderStorageOpener>(folder).Get());
  return files;
}

// All values of the storage that begins at the byte. Without a factory the name is a path.
template <class T>
std::vector<T> ReadValues(const CHndl<CSimpleFileFactoryI>& files, const String& name,
                          uint64_t start) {
  auto stream = MakeEngineObject<CCompFileStream>(CZStream::kReading);
  stream->Open(name, CCompFileStream::kComponentWords, files.Get());
  const auto storage = MakeEngineObject<CFCCompStorage<T>>(stream, start, 2);
  std::vector<T> values(storage->GetCount());
  if (!values.empty()) storage->GetRange(0, values.size(), values.data());
  return values;
}

}  // namespace Vrel

#endif  // TESTS_INDEX_BUILD_OUTPUT_H_
