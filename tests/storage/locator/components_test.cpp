// The way of an index: written into a folder, copied into the locator's storage, read from there.
#include <gtest/gtest.h>

#include <atomic>
#include <random>
#include <thread>

#include "storage/container_fixture.h"
#include "storage/index-files/comp_storage_writer.h"
#include "storage/index-files/compound_file_factory.h"
#include "storage/index-files/fc_comp_storage.h"
#include "storage/index-files/uncompressed_file_factory.h"
#include "storage/locator/folder_storage.h"
#include "storage/locator/locator_storage.h"
#include "storage/locator/stores.h"
#include "storage/streams/component_stream.h"

namespace Vrel {

namespace {

// The path may name a folder or a storage file, because the opener takes both. So the same
// function serves to write the index into its folder and to read it back from the locator's
// storage.
CHndl<CSimpleFileFactoryI> FilesOf(const String& path) {
  const auto factory = MakeEngineObject<CCompoundFileFactory>();
  factory->Init(MakeObject<LE::FolderStorageOpener>(path).Get());
  return factory;
}

class ComponentsThreads : public testing::Test {
 protected:
  void SetUp() override {
    std::mt19937 random(1);
    numbers_.resize(200'000);
    // The remainder binds first, so each number is shifted by 0 to 31 bits. Without the shift half
    // of them would need all 32 bits, and small numbers would hardly occur.
    for (uint32_t& number : numbers_) number = random() >> random() % 32;
    // 20,000 names are drawn from 5000 possible ones, so many of them repeat. The ß makes
    // characters and bytes differ in number.
    for (int i = 0; i < 20'000; ++i) names_.push_back(Format("Straße %d", random() % 5000));

    const String index = store_.folder / u"index";
    ASSERT_TRUE(CreateFolder(index));
    {
      // The block ends the life of the stream and its factory before the folder is copied. One
      // stream object writes both components, each closed before the next is opened.
      const auto files = FilesOf(index);
      CCompFileStream out(CZStream::kWriting);
      out.Open(u"3.ids", CCompFileStream::kComponentWords, files.Get());
      StoreValues<uint32_t>(numbers_, out, 512);
      out.Close();
      out.Open(u"ä.names", CCompFileStream::kComponentWords, files.Get());
      StoreValues<String>(names_, out, 256);
      out.Close();
    }
    const auto target = store_.Create(65536);
    ComPtr<LE::IFileStorage> source;
    ASSERT_EQ(S_OK, LE::FolderStorage::CreateForFolder(index.c_str(), source.Out()));
    ASSERT_EQ(S_OK, CopyStorage(source.Get(), target.Get()));
    // Without the commit the tests could not open the file: an uncommitted storage is refused.
    ASSERT_EQ(S_OK, target->Commit());
  }

  FileStore store_;
  std::vector<uint32_t> numbers_;
  StringArray names_;
};

// Runs in several threads at once, so it answers with a bool that the caller counts instead of
// asserting itself. It reads the single values first and the whole range after them, through the
// same storage object.
template <class T>
bool ReadsBack(const std::vector<T>& values, const String& name, CSimpleFileFactoryI* files,
               uint32_t seed) {
  // Asking this often makes it likely that the threads are inside the shared factory at the same
  // time.
  for (int i = 0; i < 2000; ++i) {
    if (!files->Exists(name.c_str())) return false;
  }
  const auto storage = MakeEngineObject<CFCCompStorage<T>>(
      GetBitStream(CreateIndexComponentStream(name, 4096, files)), 0, 20);
  std::mt19937 random(seed);
  bool equal = storage->GetCount() == values.size();
  // After a first difference no further value is read here, as && stops at false. A wrong count
  // therefore also keeps GetAt from being called.
  for (int i = 0; i < 500; ++i) {
    const size_t at = random() % values.size();
    equal = equal && storage->GetAt(at) == values[at];
  }
  std::vector<T> all(values.size());
  storage->GetRange(0, all.size(), all.data());
  return equal && all == values;
}

// Each thread opens streams of its own from one opened storage.
TEST_F(ComponentsThreads, ReadTheLocatorsStorage) {
  std::atomic<int> failed = 0;
  const auto files = FilesOf(store_.path);
  std::vector<std::thread> threads;
  for (uint32_t t = 0; t < 8; ++t) {
    // The number t is captured by value because the loop goes on changing it. The rest is captured
    // by reference and outlives the threads, which are joined below.
    threads.emplace_back([&, t] {
      if (!ReadsBack(numbers_, u"3.ids", files.Get(), t)) ++failed;
      if (!ReadsBack(names_, u"ä.names", files.Get(), t)) ++failed;
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(0, failed);
}

// The same bytes in a mapped container give the same values at the same places.
TEST_F(ComponentsThreads, ReadAsFromAContainer) {
  const std::string bytes = FileBytes(store_.folder / u"index/3.ids");
  const String path = store_.folder / u"container";
  WriteBytes(path, MakeContainer({{u"3.ids", bytes}}));
  const auto container = MakeEngineObject<CUncompressedFileFactory>();
  ASSERT_TRUE(container->Init(path));
  const auto files = FilesOf(store_.path);
  const auto coded = CreateIndexComponentStream(u"3.ids", 64, files.Get()),
             mapped = CreateIndexComponentStream(u"3.ids", 64, container.Get());
  // Places are drawn from the length of the file and used in both streams, so their sizes have to
  // agree before anything is read.
  ASSERT_EQ(coded->GetSize(), mapped->GetSize());
  std::mt19937 random(2);
  for (int i = 0; i < 2000; ++i) {
    // Every fifth round seeks and the next four read on from there. Five reads take at most 5 * 79
    // = 395 bytes, which the 500 bytes kept free at the end always cover.
    if (i % 5 == 0) {
      const uint64_t place = random() % (bytes.size() - 500);
      coded->Seek(place);
      mapped->Seek(place);
    }
    // Both buffers start as zeros and are compared over all 80 bytes, so a stream that writes more
    // than count bytes is found as well.
    char read[2][80] = {};
    const uint32_t count = random() % 80;
    coded->ReadBytes(count, read[0]);
    mapped->ReadBytes(count, read[1]);
    ASSERT_EQ(0, memcmp(read[0], read[1], sizeof(read[0])));
    // Also holds after a read of 0 bytes, which must leave both places as they were.
    ASSERT_EQ(coded->Tell(), mapped->Tell());
  }
}

}  // namespace

}  // namespace Vrel
