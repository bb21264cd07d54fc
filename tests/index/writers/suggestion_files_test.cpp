/*
 * Writes the files that suggestions are read from and checks them twice: as bytes, which fixes the
 * format, and through the classes that read them. Pairs and Texts put the input of a writer into
 * temporary files, the writers put their output into folder_, and Open loads that folder as an
 * index. Keys are not stored with the lists of a relationship or the words of a dictionary: the
 * place of an entry is its number, which is why the writers refuse input in a wrong order.
 */
#include "index/writers/suggestion_files.h"

#include <gmock/gmock.h>

#include "index/build_output.h"
#include "index/search/gg_data_manager.h"
#include "index/structures/dictionary/dictionary_fixture.h"
#include "index/structures/dictionary/gg_hashed_dictionary.h"
#include "index/structures/labels/label_text_store.h"
#include "storage/container_fixture.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using Numbers = std::vector<uint32_t>;

class SuggestionWriters : public testing::Test {
 protected:
  // Each call starts the same array afresh and returns a reference to it, so the pairs of an
  // earlier call are gone.
  CTmpFileArray<UIntPair>& Pairs(const std::vector<UIntPair>& pairs) {
    pairs_.Create(output_.folder / u"pairs.tmp");
    for (const UIntPair& pair : pairs) pairs_.Append(pair);
    return pairs_;
  }
  CFileStringStorage& Texts(const StringArray& texts) {
    texts_.Create(output_.folder / u"texts.tmp");
    for (const String& text : texts) texts_.Append(text);
    return texts_;
  }
  CHndl<CGGDataManager> Open() const {
    auto index = MakeEngineObject<CGGDataManager>();
    index->LoadIndexDirectory(OpenFolder(folder_));
    index->LoadDeferredComponents();
    return index;
  }
  std::string Bytes(std::u16string_view name) const { return FileBytes(JoinPath(folder_, name)); }

  BuildOutput output_;
  // Ends with a slash because file names are appended to it directly. It is made from output_,
  // which must therefore be declared before it.
  const String folder_ = ToWide(output_.folder.Native()) + u"/";
  CTmpFileArray<UIntPair> pairs_;
  CFileStringStorage texts_;
};

TEST_F(SuggestionWriters, KeepSearchKeysAsHashes) {
  std::vector<uint64_t> hashes = {HashText(u"A"), HashText(u"MAIN ST"), HashText(u"ΑΘΗΝΑ")};
  // A fixed value, since stored hashes are found again only while HashText gives the same result
  // for the same text.
  EXPECT_EQ(hashes[0], 0x00811D69050C5D5E);
  // In ascending order the index of a hash here is also the position that Find has to report.
  std::sort(hashes.begin(), hashes.end());
  CTmpFileArray<uint64_t> keys;
  keys.Create(output_.folder / u"keys.tmp");
  for (uint64_t hash : hashes) keys.Append(hash);
  StoreSearchKeys(keys, folder_);

  EXPECT_EQ(Bytes(u"searchkeys.hggd").substr(0, 12), NumberBytes(0x00010000, 0, 0xFFFFFFFF));
  const auto index = Open();
  CHndl<CGGHashedDictionary> dictionary;
  ASSERT_TRUE(index->GetHashedDictionary(0, &dictionary));
  EXPECT_EQ(dictionary->GetCount(), 3);
  for (uint32_t i = 0; i < 3; ++i) {
    uint32_t position = kNoId;
    EXPECT_TRUE(dictionary->Find(hashes[i], &position));
    EXPECT_EQ(position, i);
  }
  uint32_t position;
  EXPECT_TRUE(dictionary->Find(u"MAIN ST", &position));
  // Case is not folded by the dictionary, so a caller has to bring the text in the form that was
  // hashed.
  EXPECT_FALSE(dictionary->Find(u"main st", &position));
}

TEST_F(SuggestionWriters, LeadFromKeysToAddresses) {
  BuildKeyToAddresses(Pairs({{0, 5}, {0, 6}, {0, 7}, {1, 9}}), folder_);
  // Behind the header stand the number of keys and where each list starts, counted in 32-bit
  // values from that number. Key 0 starts at 3: three values follow, the mark 0xFFFFFFFF, the
  // first id 5 and the length 3, which stand for 5, 6, 7. Key 1 starts at 7 with one value, 9.
  EXPECT_THAT(ReadValues<uint32_t>({}, folder_ + u"KeyToAddresses.rel", 12),
              ElementsAre(2, 3, 7, 3, 0xFFFFFFFF, 5, 3, 1, 9));
  BuildKeyToAddresses(Pairs({{0, 5}, {0, 6}, {0, 7}, {1, 9}, {2, 8}, {2, 3}}), folder_);
  EXPECT_EQ(Bytes(u"KeyToAddresses.rel").substr(0, 12), NumberBytes(0x00010000, 1, 255));
  EXPECT_THAT(ReadValues<uint32_t>({}, folder_ + u"KeyToAddresses.rel", 12),
              ElementsAre(3, 4, 8, 10, 3, 0xFFFFFFFF, 5, 3, 1, 9, 2, 8, 3));

  BuildFlatRelationship(Pairs({{0, 7}, {1, 3}, {1, 8}, {2, 1}}), folder_, u"Near");
  // A key with one id holds it in place with the top bit set: 0x80000007 is id 7. Key 1 has two,
  // so it holds the byte offset 20, where the count 2 and the ids 3 and 8 stand.
  EXPECT_EQ(Bytes(u"Near.flrel"), NumberBytes(0x00010000, 3, 0x80000007, 20, 0x80000001, 2, 3, 8));

  const auto index = Open();
  CHndl<CGGRelationshipI> addresses;
  ASSERT_TRUE(index->GetRelationshipByName(u"KeyToAddresses.rel", &addresses));
  EXPECT_THAT(Ids(*addresses->GetIds(0)), ElementsAre(5, 6, 7));
  EXPECT_THAT(Ids(*addresses->GetIds(2)), ElementsAre(8, 3));  // the order is a ranking
  CHndl<CFlatRelationship> near;
  Numbers near_ids;
  ASSERT_TRUE(index->GetFlatRelationshipByName(u"Near.flrel", &near));
  near->GetIds(1, &near_ids);
  EXPECT_THAT(near_ids, ElementsAre(3, 8));
}

TEST_F(SuggestionWriters, RefusePairsThatWouldMoveOtherKeys) {
  // In turn: keys that do not start at 0, a gap, a key that comes back after another, an id that
  // needs the top bit, and the highest key.
  const std::vector<UIntPair> wrong[] = {
      {{1, 5}}, {{0, 5}, {2, 5}}, {{0, 5}, {1, 5}, {0, 6}}, {{0, 0x80000000}}, {{0xFFFFFFFF, 1}}};
  for (const std::vector<UIntPair>& pairs : wrong) {
    EXPECT_THROW(BuildKeyToAddresses(Pairs(pairs), folder_), CException);
    EXPECT_THROW(BuildFlatRelationship(Pairs(pairs), folder_, u"Near"), CException);
  }
  // Without pairs the flat relationship is refused and leaves no file, while the other writer
  // accepts them.
  EXPECT_THROW(BuildFlatRelationship(Pairs({}), folder_, u"None"), CException);
  EXPECT_FALSE(FileExists(folder_ + u"None.flrel"));
  BuildKeyToAddresses(Pairs({}), folder_);
  EXPECT_THROW(BuildKeyToAddresses(Pairs({}), folder_ + u"missing"), CException);
}

TEST_F(SuggestionWriters, NameTheirDictionaries) {
  const StringArray words = {u"AVE", u"B", u"BLVD"};
  StoreFieldDictionary(Texts(words), u"all_words", folder_);
  StoreFieldDictionary(words, u"Types", folder_);
  EXPECT_EQ(Bytes(u"Types.ggd").substr(0, 8), NumberBytes(0x00010000, 255));
  const auto index = Open();
  for (const char16_t* name : {u"all_words.ggd", u"Types.ggd"}) {
    CHndl<CGGDictionaryI> dictionary;
    ASSERT_TRUE(index->GetDictionaryByName(name, &dictionary));
    EXPECT_THAT(Found(*dictionary, u"BLVD"), ElementsAre(2));
    EXPECT_EQ(WordOf(*dictionary, 1), u"B");
  }

  // Words must ascend and be unique, so neither a wrong order nor a repeated word is taken.
  EXPECT_THROW(StoreFieldDictionary(StringArray{u"B", u"AVE"}, u"Types", folder_), CException);
  EXPECT_THROW(StoreFieldDictionary(StringArray{u"AVE", u"AVE"}, u"Types", folder_), CException);
}

TEST_F(SuggestionWriters, KeepLabelsWordByWord) {
  const StringArray labels = {u"12 Main St.", u"", u"Main", u" (a) ,b/c\\;", u"12 Main St."};
  BuildAddressLabels(Texts(labels), folder_);
  // Of equally frequent words the later one comes first: blank, Main, St, 12, full stop.
  const std::string bytes = Bytes(u"Labels.csa");
  EXPECT_EQ(bytes.substr(0, 12), NumberBytes(0x00010000, uint64_t{28}));
  // Six starts, then the codes, two to a 32-bit value. The first label starts at 6, behind the
  // starts, and its six codes 4, 1, 2, 1, 3, 5 (12, blank, Main, blank, St, full stop) take three
  // values, so the next starts at 9. The blank label takes none. The fourth has eleven codes and
  // is filled up to six values, from 10 to 16.
  EXPECT_EQ(bytes.substr(44, 36), NumberBytes(6, 9, 9, 10, 16, 19, uint16_t{4}, uint16_t{1},
                                              uint16_t{2}, uint16_t{1}, uint16_t{3}, uint16_t{5}));
}

TEST_F(SuggestionWriters, NumberRareWordsInTwoHalves) {
  // Of equally frequent words the last one is number 1.
  constexpr uint32_t kCount = 40000;
  StringArray labels;
  // Descending, so that the label at index 0 holds word number 1 and each later label the next
  // number.
  for (uint32_t i = kCount; i > 0; --i) labels.push_back(Format("%05u", i));
  BuildAddressLabels(Texts(labels), folder_);
  const std::string bytes = Bytes(u"Labels.csa");
  // Skips the 40001 starts; each label then takes one 32-bit value, and that of word n is the
  // n-th.
  const auto codes = [&](uint32_t number) { return bytes.substr(44 + 4 * (kCount + number), 4); };
  EXPECT_EQ(codes(32767), NumberBytes(uint16_t{0x7FFF}, uint16_t{0}));
  // From 32768 on a number takes two codes: its low 15 bits with the top bit set, then the rest.
  // 40000 is 32768 + 7232, which gives 0x8000 + 0x1C40 = 0x9C40 and 1.
  EXPECT_EQ(codes(32768), NumberBytes(uint16_t{0x8000}, uint16_t{1}));
  EXPECT_EQ(codes(40000), NumberBytes(uint16_t{0x9C40}, uint16_t{1}));
}

TEST_F(SuggestionWriters, KeepLabelsOfManyWords) {
  StringArray labels = {u""};
  // The 66000 different numbers alone are more than 16 bits can tell apart.
  for (int i = 0; i < 66000; i += 2) labels.push_back(Format("%d St %d", i, i + 1));
  for (bool is_empty : {false, true}) {
    if (is_empty) labels.clear();
    BuildAddressLabels(Texts(labels), folder_);
    LabelTextStore texts;
    texts.Load(CreateIndexComponentStream(folder_ + u"Labels.csa", 64, nullptr));
    ASSERT_EQ(texts.GetCount(), labels.size());
    String text;
    for (uint32_t i = 0; i < labels.size(); ++i) {
      ASSERT_TRUE(texts.GetText(i, &text));
      ASSERT_EQ(text, labels[i]);
    }
  }
  // The second round left a file without labels. Its header of 4 + 3 * 8 bytes gives the places of
  // three parts: 28, 48 and 56. The first part still has one start, 1.
  EXPECT_EQ(Bytes(u"Labels.csa"),
            NumberBytes(0x00010000, uint64_t{28}, uint64_t{48}, uint64_t{56}, uint64_t{1},
                        uint64_t{0}, 1, uint64_t{0}, uint64_t{0}));
}

}  // namespace

}  // namespace Vrel
