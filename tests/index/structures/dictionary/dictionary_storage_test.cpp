// The way of a dictionary: written into a folder, copied into the locator's storage or mapped, and
// read from there by many threads.
#include <atomic>
#include <thread>

#include "index/structures/dictionary/dictionary_fixture.h"
#include "storage/index-files/compound_file_factory.h"
#include "storage/index-files/uncompressed_file_factory.h"
#include "storage/locator/folder_storage.h"
#include "storage/locator/locator_storage.h"
#include "storage/locator/stores.h"

namespace Vrel {

namespace {

// Holds one set of words with its tree and reads it back through whichever factory a test has set
// up. The tests differ only in how the bytes get into the store.
class StoredDictionaryThreads : public testing::Test {
 protected:
  StoredDictionaryThreads() {
    // Five digits keep the words sorted up to "Straße 34993", and the Cyrillic word sorts after
    // them, so an index in words_ is also a word id.
    for (int i = 0; i < 5000; ++i) words_.push_back(Format(u"Straße %05d", i * 7));
    words_.push_back(u"Ярославль");
    array_ = TreeArray(words_);
  }

  // Each thread opens the component, from the factory that they share, and reads all words and
  // finds some.
  void Read(const String& name, CSimpleFileFactoryI& files) {
    std::atomic<int> right = 0;
    std::mutex opening;  // a factory serves one thread at a time
    std::vector<std::thread> threads;
    for (uint32_t t = 0; t < 8; ++t) {
      threads.emplace_back([&, t] {
        CHndl<IStreamAdapter> stream;
        {
          std::lock_guard guard(opening);
          stream = CreateIndexComponentStream(name, 1024, &files);
        }
        // Passes over the two 32-bit numbers that both tests write ahead of the tree.
        stream->Seek(8);
        const CHndl<CGGDictionaryI> dictionary = OpenTreeDictionary(stream, 7, u"");
        const uint32_t count = dictionary->GetWordCount();
        for (uint32_t i = 0; i < count; ++i) {
          // Each thread starts an eighth further on and wraps around, so that they read different
          // places at once. With 5001 words thread 1 starts at 625.
          const uint32_t id = (i + t * count / 8) % count;
          right += WordOf(*dictionary, id) == words_[id];
          if (i % 100 == 0) right += Found(*dictionary, words_[id]) == std::vector<uint32_t>{id};
        }
      });
    }
    for (std::thread& thread : threads) thread.join();
    // For 5001 words each thread counts 5001 texts and 51 searches, at 0, 100 and so on to 5000,
    // which makes 40416.
    EXPECT_EQ(right, 8 * (words_.size() + words_.size() / 100 + 1));
  }

  FileStore store_;
  std::vector<String> words_;
  std::vector<uint32_t> array_;
};

TEST_F(StoredDictionaryThreads, ReadTheLocatorsStorage) {
  const String index = store_.folder / u"index";
  {
    // The block ends the life of the writer and its factory before the folder is copied.
    ASSERT_TRUE(CreateFolder(index));
    const auto files = MakeEngineObject<CCompoundFileFactory>();
    files->Init(MakeObject<LE::FolderStorageOpener>(index).Get());
    CCompFileStream out(CZStream::kWriting);
    out.Open(u"7.ggd", CCompFileStream::kComponentWords, files.Get());
    out.WriteUInt32(0x00010000);
    out.WriteUInt32(7);
    StoreValues<uint32_t>(array_, out, 512);
    out.Close();
  }
  {
    const auto target = store_.Create(4096);
    ComPtr<LE::IFileStorage> source;
    ASSERT_EQ(S_OK, LE::FolderStorage::CreateForFolder(index.c_str(), source.Out()));
    ASSERT_EQ(S_OK, CopyStorage(source.Get(), target.Get()));
    // The storage is committed and released at the end of this block, before it is opened again by
    // its path.
    ASSERT_EQ(S_OK, target->Commit());
  }
  const auto files = MakeEngineObject<CCompoundFileFactory>();
  files->Init(MakeObject<LE::FolderStorageOpener>(store_.path).Get());
  Read(u"7.ggd", *files);
}

TEST_F(StoredDictionaryThreads, ReadAMappedContainer) {
  std::string bytes = NumberBytes(0x00010000, 7);
  bytes.append(reinterpret_cast<const char*>(array_.data()), array_.size() * sizeof(uint32_t));
  // Another component goes first, so that the words do not start at the beginning of the
  // container's contents.
  WriteBytes(store_.path, MakeContainer({{u"1.urel", "other"}, {u"7.uggd", bytes}}));
  const auto files = MakeEngineObject<CUncompressedFileFactory>();
  ASSERT_TRUE(files->Init(store_.path));
  Read(u"7.uggd", *files);
}

}  // namespace

}  // namespace Vrel
