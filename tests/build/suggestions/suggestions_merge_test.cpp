/*
 * Checks that SuggestionsMerge joins the intermediate files of several locators into one index
 * with common numbers. MakeLocator writes these files directly instead of running the earlier
 * steps, so a test controls each number in them. The first test follows four labels of two
 * locators into the loaded index and the raw bytes of its files. The second makes the merge refuse
 * equal labels, items of different form, a wrong count of ranks and incomplete files.
 */
#include "build/suggestions/suggestions_merge.h"

#include <gmock/gmock.h>

#include "build/suggestions/intermediate_files.h"
#include "index/search/component_files.h"
#include "index/search/gg_data_manager.h"
#include "platform/com/com_object.h"
#include "storage/index-files/compound_file_factory.h"
#include "storage/locator/folder_storage.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

// A label has one cell and one key here. The order ranks the label among those with the same key.
struct Label {
  const char16_t *text, *cell;
  uint64_t key, order;
};

// The files of a locator each of whose labels is shown as it is searched.
SLocatorInfo MakeLocator(const TempFolder& folder, const String& name,
                         const std::vector<Label>& labels, uint32_t flags = kItemTag) {
  // The labels are written in the order given, and the tests pass them sorted.
  SLocatorInfo locator;
  locator.name = name;
  locator.label_file = folder / (name + u".addr");
  CLinesFile search(locator.GetIntermediatePath(u"search_labels"));
  CLinesFile shown(locator.GetIntermediatePath(u"uniq_labels"));
  CIntermediateWriter items(locator.GetIntermediatePath(u"rec_info"), 0);
  // The header of 12 bytes is written by hand: the flags, which tell the form of the items, and
  // the count. With kItemTag alone, an item is a tag, the count of shown labels and their numbers.
  items.WriteUInt32(flags);
  items.WriteUInt64(labels.size());
  StringArray cells;
  CTmpFileArray<UIntPair> links;
  links.Create(locator.GetIntermediatePath(u"links"));
  TextSet words;
  std::map<uint64_t, std::vector<uint64_t>> keys;
  for (uint32_t i = 0; i < labels.size(); ++i) {
    search.WriteLine(labels[i].text);
    shown.WriteLine(labels[i].text);
    if (flags & kItemTag) items.WriteUInt16(7);
    items.WriteUInt32(1);
    items.WriteUInt32(i);
    const auto cell = std::find(cells.begin(), cells.end(), labels[i].cell);
    // The position that find returns is already the number of a new cell, as end lies where it
    // will be added. It is taken before emplace_back, which may invalidate the iterator.
    links.Append({static_cast<uint32_t>(cell - cells.begin()), i});
    if (cell == cells.end()) cells.emplace_back(labels[i].cell);
    // The whole text goes in as one word, so the labels have to be single words.
    words.emplace(labels[i].text);
    // The order fills the upper half and the number of the label the lower half: order 5 and label
    // 0 give 5 << 32.
    keys[labels[i].key].push_back(labels[i].order << 32 | i);
  }
  search.Finish();
  shown.Finish();
  items.Finish();
  WriteLinkedItemsFile(locator.GetIntermediatePath(u"gh"), cells, &links);
  CLinesFile word_file(locator.GetIntermediatePath(u"wl"));
  for (const String& word : words) word_file.WriteLine(word);
  word_file.Finish();
  CIntermediateWriter key_file(locator.GetIntermediatePath(u"sk"), 1);
  for (const auto& [key, values] : keys) {
    key_file.WriteUInt64(key);
    key_file.WriteUInt32(static_cast<uint32_t>(values.size()));
    for (const uint64_t value : values) key_file.WriteUInt64(value);
  }
  // This writer was opened with 1 and gets one number at the end, the count of keys.
  key_file.Finish({keys.size()});
  return locator;
}

std::string BytesOf(const String& path) {
  std::string bytes;
  EXPECT_TRUE(ReadWholeFile(path, &bytes)) << ToUtf8(path);
  return bytes;
}

StringArray WordsOf(CGGDataManager& index, const char16_t* name) {
  StringArray words;
  CHndl<CGGDictionaryI> dictionary;
  // A dictionary that does not exist gives a word of its own, to tell it from an empty one.
  if (!index.GetDictionaryByName(name, &dictionary)) return {u"missing"};
  for (uint32_t i = 0; i < dictionary->GetWordCount(); ++i) {
    const char16_t* word = nullptr;
    EXPECT_TRUE(dictionary->GetWord(i, &word));
    words.emplace_back(word);
  }
  return words;
}

TEST(SuggestionsMerge, JoinsTheLabelsOfAllLocators) {
  TempFolder folder, out;
  // The search labels are sorted together as A, B, C, D and numbered 0 to 3. The shown texts
  // follow each other locator by locator instead: A and C are 0 and 1, so B is 2.
  const std::vector<SLocatorInfo> locators = {
      MakeLocator(folder, u"abc", {{u"A", u"9q8yy", 5, 5}, {u"C", u"", 6, 0}}),
      MakeLocator(folder, u"x", {{u"B", u"9q8yy", 5, 2}, {u"D", u"9q8yz", 7, 0}})};
  const CIndexGenerator words;
  const String path = ToWide(out.Native());
  int steps = 0;
  SuggestionsMerge(path, locators, words, {}).Run(true, [&] { ++steps; });
  EXPECT_EQ(steps, 8);

  // The factory gets an empty folder, so what the index finds can only come from path.
  TempFolder none;
  auto files = MakeEngineObject<CCompoundFileFactory>();
  ASSERT_TRUE(
      files->Init(MakeObject<LE::FolderStorageOpener>(ToWide(none.Native()), "rb").Get(), false));
  auto index = MakeEngineObject<CGGDataManager>();
  ASSERT_TRUE(index->LoadIndexDirectory(files, path));
  EXPECT_THAT(WordsOf(*index, SuggestionFiles::kAddresses), ElementsAre(u"A", u"B", u"C", u"D"));
  EXPECT_THAT(WordsOf(*index, SuggestionFiles::kQuadrants), ElementsAre(u"", u"9q8yy", u"9q8yz"));
  EXPECT_THAT(WordsOf(*index, SuggestionFiles::kAllWords), ElementsAre(u"A", u"B", u"C", u"D"));
  EXPECT_THAT(WordsOf(*index, SuggestionFiles::kAliases), ElementsAre(u"missing"));
  const auto ids_of = [&](const char16_t* name, uint32_t key) {
    CHndl<CFlatRelationship> relationship;
    std::vector<uint32_t> ids;
    EXPECT_TRUE(index->GetFlatRelationshipByName(name, &relationship));
    if (relationship) relationship->GetIds(key, &ids);
    return ids;
  };
  // Cell 1 is 9q8yy, which A and B share across the locators. C has no cell and leads to the empty
  // one, 0.
  EXPECT_THAT(ids_of(SuggestionFiles::kSpatialToAddresses, 1), ElementsAre(0, 1));
  EXPECT_THAT(ids_of(SuggestionFiles::kAddressesToSpatial, 2), ElementsAre(0));
  EXPECT_THAT(ids_of(SuggestionFiles::kAddressesToSpatial, 3), ElementsAre(2));

  // B's item shows the third of all labels.
  EXPECT_EQ(BytesOf(out / u"Labels.lfo").substr(12, 20),
            std::string("\x07\0\x01\0\0\0\0\0\0\0\x07\0\x01\0\0\0\x02\0\0\0", 20));
  // The second item starts 10 bytes after the first: 2 for the tag, 4 for the count and 4 for the
  // number. The length is passed to std::string because the bytes contain zeros.
  EXPECT_EQ(BytesOf(out / u"Labels.lfo.offsets").substr(8, 8),
            std::string("\x0A\0\0\0\0\0\0\0", 8));
  // No locator has ranks, so no file is written for them.
  EXPECT_FALSE(FileExists(out / u"Labels.lfo.ranks"));
  // The name of the first locator is stored as its length, 3, and its UTF-16 units.
  EXPECT_EQ(BytesOf(out / u"LocsInfo.dat").substr(0, 24),
            std::string("\0\0\x01\0\x02\0\0\0\0\0\0\0\x03\0\0\0a\0b\0c\0\0\0", 24));
}

TEST(SuggestionsMerge, RefusesLocatorsThatCannotBeJoined) {
  const struct {
    std::vector<Label> labels;
    uint32_t flags;
    HRESULT result;
  } cases[] = {
      {{{u"B", u"9q8yy", 5, 5}}, kItemTag, S_OK},
      {{{u"A", u"9q8yy", 5, 5}}, kItemTag, E_FAIL},
      {{{u"B", u"9q8yy", 5, 5}}, 0, E_FAIL},
  };
  // Equal cells and keys are no obstacle, as the first case shows. The same label in both locators
  // is one, and so are items without a tag next to items with one.
  for (const auto& each : cases) {
    TempFolder folder, out;
    const std::vector<SLocatorInfo> locators = {MakeLocator(folder, u"a", {{u"A", u"9q8yy", 5, 5}}),
                                                MakeLocator(folder, u"b", each.labels, each.flags)};
    const CIndexGenerator words;
    const String path = ToWide(out.Native());
    EXPECT_EQ(each.result,
              Guard([&] { SuggestionsMerge(path, locators, words, {}).Run(true, [] {}); }));
  }

  TempFolder folder, out;
  SLocatorInfo alone = MakeLocator(folder, u"a", {{u"A", u"", 1, 1}, {u"B", u"", 1, 2}});
  const CIndexGenerator words;
  const String path = ToWide(out.Native());
  const auto merge = [&] {
    // The locator is captured by reference, so each call sees the changes made to it since the
    // last.
    return Guard([&] { SuggestionsMerge(path, {&alone, 1}, words, {}).Run(true, [] {}); });
  };
  alone.ranks = {7, 8};
  EXPECT_EQ(S_OK, merge());
  EXPECT_EQ(BytesOf(out / u"Labels.lfo.ranks"), std::string("\x07\0\0\0\x08\0\0\0", 8));
  // Three ranks for two labels do not fit.
  alone.ranks.push_back(9);
  EXPECT_EQ(E_FAIL, merge());
  alone.ranks.clear();
  for (const char16_t* name :
       {u"search_labels", u"uniq_labels", u"rec_info", u"gh", u"wl", u"sk"}) {
    const String file = alone.GetIntermediatePath(name);
    const std::string bytes = BytesOf(file);
    // Each file is tried without its last 4 bytes and then missing altogether. It is written back
    // afterwards, so the next failure has one cause only.
    ASSERT_TRUE(WriteWholeFile(file, bytes.substr(0, bytes.size() - 4)));
    EXPECT_TRUE(Failed(merge())) << ToUtf8(file);
    ASSERT_TRUE(DeleteFile(file));
    EXPECT_TRUE(Failed(merge())) << ToUtf8(file);
    ASSERT_TRUE(WriteWholeFile(file, bytes));
  }
  // With all files restored the merge succeeds again, so the failures above came from the files.
  EXPECT_EQ(S_OK, merge());
}

}  // namespace

}  // namespace Vrel
