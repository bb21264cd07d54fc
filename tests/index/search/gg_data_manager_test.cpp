/*
 * Writes the components of small indexes byte by byte, opens them with CGGDataManager and checks
 * what it finds, joins, shares or refuses. Helpers such as Relationship and Dictionary return the
 * bytes of one component, which a test puts into the storage in memory under a component's name.
 * Open then loads them into a new manager, and the test asks that manager by name, field or
 * position. The last test takes another path: it writes one container to a folder and opens it
 * through a factory of its own.
 */
#include "index/search/gg_data_manager.h"

#include <gmock/gmock.h>

#include <thread>

#include "index/search/component_files.h"
#include "index/structures/dictionary/alias_strategy.h"
#include "index/structures/dictionary/dictionary_fixture.h"
#include "index/structures/shape/shape_fixture.h"
#include "interfaces/engine/definition/ref_data_description.h"
#include "interfaces/engine/definition/string_enum.h"
#include "memory_storage.h"
#include "storage/index-files/compound_file_factory.h"
#include "storage/index-files/uncompressed_file_factory.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::Pair;
using Numbers = std::vector<uint32_t>;

// The number 0xFFFFFFFF is written as -1, and several fields are joined by an underscore in the
// order given.
TEST(ComponentFiles, AreNamedByTheirFields) {
  EXPECT_EQ(ComponentName(3, kDictionaryExt), u"3.ggd");
  EXPECT_EQ(ComponentName(0xFFFFFFFF, kDictionaryExt), u"-1.ggd");
  EXPECT_EQ(ComponentName({3, 5}, kL2DictionaryExt), u"3_5.l2d");
}

// ---- Components --------------------------------------------------------------------------------

template <class Write>
std::string Written(Write&& write) {
  return ComponentBytes(CompressedComponent(write));
}

// Key i leads to ids[i].
std::string Relationship(const Numbers& fields, const Numbers& ids) {
  // The values are the count, then for each key the position of its list, then the lists, each a
  // length and its ids. For the ids 7 and 9 they are 2, 3, 5, 1, 7, 1, 9: key 1 finds 5 in its
  // place, and there a list of one id, 9.
  const uint32_t count = static_cast<uint32_t>(ids.size());
  Numbers values{count};
  for (uint32_t i = 0; i < count; ++i) values.push_back(1 + count + 2 * i);
  for (uint32_t id : ids) values.insert(values.end(), {1, id});
  return Written([&](CCompFileStream& out) {
    out.WriteUInt32(kComponentVersion);
    out.WriteUInt32(static_cast<uint32_t>(fields.size()));
    for (uint32_t field : fields) out.WriteUInt32(field);
    StoreValues<uint32_t>(values, out, 512);
  });
}

std::string FieldNumbers(uint32_t field, const Numbers& numbers) {
  return Written([&](CCompFileStream& out) {
    out.WriteUInt32(kComponentVersion);
    out.WriteUInt32(field);
    StoreValues<uint32_t>(numbers, out, 512);
  });
}

std::string Dictionary(uint32_t field, const StringArray& words) {
  return FieldNumbers(field, TreeArray(words));
}

// Padding to four digits makes the order of the texts that of the numbers; without it "10" would
// come before "2".
StringArray ManyWords() {
  StringArray words;
  for (int i = 0; i < 2000; ++i) words.push_back(Format("%04d", i));
  return words;
}

// Ids run from 0 without a gap, so the first one that has no word ends the list.
StringArray Words(CGGDictionaryI& dictionary) {
  StringArray words;
  const char16_t* word;
  for (uint32_t id = 0; dictionary.GetWord(id, &word); ++id) words.push_back(word);
  return words;
}

// A length in characters, not bytes, then two bytes for each character and no zero at the end:
// "name" takes 4 + 8 bytes.
std::string Text(std::u16string_view text) {
  return NumberBytes(static_cast<uint32_t>(text.size())) +
         std::string(reinterpret_cast<const char*>(text.data()), text.size() * 2);
}

// Two fields, each with a name and a type. SHAPE is stored with the type "text", yet the manager
// is expected to call it "geometry".
const std::string kFields = NumberBytes(kComponentVersion, 2) + Text(u"name") + Text(u"text") +
                            Text(u"SHAPE") + Text(u"text") + std::string(2, '\0');
// Both ends of x come before those of y, while ShapeExtent holds the two lower ends first. All
// eight values differ, so that a mix-up shows.
const std::string kBounds =
    NumberBytes(kComponentVersion, 2, 10.0, 30.0, 20.0, 40.0, 5.0, 6.0, 7.0, 8.0);
const std::string kCounters = NumberBytes(kComponentVersion, 1, -1, 1234);
// Key 0 of these lists is expected to give the id 7, so the top bit of the stored number is not
// part of the id.
const std::string kLists = NumberBytes(kComponentVersion, 1, 0x80000007);

// Stays kNoId when the list of key 0 is empty.
uint32_t FirstId(CGGRelationshipI& relationship) {
  uint32_t id = kNoId;
  relationship.GetIds(0)->Next(&id);
  return id;
}

// ---- Opening -----------------------------------------------------------------------------------

class DataManager : public testing::Test {
 protected:
  DataManager() { files_->Init(storage_.Get()); }
  bool Open(const IndexOptions& options = {}) {
    // A new manager for each opening, so that nothing from an earlier one, whether it succeeded or
    // failed, can answer for the files of now.
    index_ = MakeEngineObject<CGGDataManager>();
    return Try([&] { index_->LoadIndexDirectory(files_, options); });
  }
  uint32_t IdByName(const char16_t* name) {
    CHndl<CGGRelationshipI> relationship;
    return index_->GetRelationshipByName(name, &relationship) ? FirstId(*relationship) : kNoId;
  }

  TempFolder folder_;
  ComPtr<MemoryStorageOpener> storage_ = MakeObject<MemoryStorageOpener>();
  CHndl<CCompoundFileFactory> files_ = MakeEngineObject<CCompoundFileFactory>();
  CHndl<CGGDataManager> index_ = MakeEngineObject<CGGDataManager>();
};

TEST_F(DataManager, FindsComponentsByTheirNames) {
  // Each relationship leads to an id of its own, which tells the tests below which one was found.
  // Two of them differ only in the order of their fields, and one has its ending in capitals.
  storage_->files = {{"3.rel", Relationship({3}, {7})},
                     {"3_5.rel", Relationship({3, 5}, {8})},
                     {"5_3.REL", Relationship({5, 3}, {9})},
                     {"7.rel", Relationship({7}, {10})},
                     {"datafieldsinfo.fld", kFields},
                     {"2.bounds", kBounds},
                     {"_.cntrs", kCounters},
                     {"notes.txt", "no component"},
                     {"rel", "neither"},
                     {"WordToLabels.flrel", kLists}};
  ASSERT_TRUE(Open());

  // The flat lists are not counted, nor are the files whose names are not those of components.
  EXPECT_EQ(index_->GetRelationshipCount(), 4);
  // Stored as "3_5.rel": capitals make no difference to a name.
  EXPECT_EQ(IdByName(u"3_5.REL"), 8);
  EXPECT_EQ(IdByName(u"7.rel"), 10);
  EXPECT_EQ(IdByName(u"5.rel"), kNoId);
  CHndl<CGGRelationshipI> relationship;
  ASSERT_TRUE(index_->GetRelationshipByFields({5, 3}, &relationship));
  EXPECT_EQ(FirstId(*relationship), 9);
  EXPECT_FALSE(index_->GetRelationshipByFields({5}, &relationship));
  EXPECT_FALSE(index_->GetRelationship(4, &relationship));

  ShapeExtent extent;
  ASSERT_TRUE(index_->GetExtent(&extent));
  EXPECT_EQ(extent, (ShapeExtent{{10, 20, 30, 40}, 5, 6, 7, 8}));
  EXPECT_EQ(index_->GetRecordCount(), 1234);
  CHndl<CDataFieldsInfo> fields;
  ASSERT_TRUE(index_->GetDataFieldsInfo(&fields));
  const char16_t *name, *type;
  ASSERT_TRUE(fields->GetFieldName(1, &name) && fields->GetFieldType(1, &type));
  EXPECT_THAT(std::pair(String(name), String(type)), Pair(u"SHAPE", u"geometry"));
  EXPECT_FALSE(fields->GetFieldName(2, &name));
}

TEST_F(DataManager, RefusesDamagedComponents) {
  EXPECT_THROW(index_->LoadIndexDirectory({}), CNotSupportedException);
  storage_->files["3.rel"] = Relationship({3}, {7});
  // The index opens before anything is added, so a later refusal is due to the added file alone.
  ASSERT_TRUE(Open());
  // The form of a container outside of one, and damaged files.
  for (const auto& [name, bytes] : std::map<std::string, std::string>{
           {"5.urel", NumberBytes(1, 5, 0)},
           {"5.rel", "short"},
           {"datafieldsinfo.fld", NumberBytes(kComponentVersion, 2, 0x80000000, 0)},
           {"2.bounds", kBounds.substr(0, 64)}}) {
    storage_->files[name] = bytes;
    EXPECT_FALSE(Open()) << name;
    storage_->files.erase(name);
    // With the bad file gone the same storage opens again.
    EXPECT_TRUE(Open());
  }
  storage_->failure = E_FAIL;  // of the listing
  EXPECT_FALSE(Open());
}

TEST_F(DataManager, OpensOrFailsCleanlyWhenDamaged) {
  const std::map<std::string, std::string> sound = {{"2.ggd", Dictionary(2, {u"Main", u"Oak"})},
                                                    {"2.frqb", FieldNumbers(2, {30, 40})},
                                                    {"datafieldsinfo.fld", kFields},
                                                    {"2.bounds", kBounds}};
  int opened = 0;
  for (const auto& [name, bytes] : sound) {
    // One file at a time is damaged while the other three stay sound.
    ForDamagedBytes(bytes, 60, [&](const std::string& damaged) {
      storage_->files = sound;
      storage_->files[name] = damaged;
      // Refusing damaged bytes is a right answer. What does open must still bear being read.
      if (!Open()) return;
      ++opened;
      CHndl<CGGDictionaryI> keys;
      // An exception is allowed here, since damage may show only when the words are read. The
      // names of the fields further down are read outside of Try, so there an exception fails the
      // test.
      Try([&] {
        if (!index_->GetDictionary(0, &keys)) return;
        keys->GetWordFrequency(1);
        Words(*keys);
      });
      CHndl<CDataFieldsInfo> fields;
      const char16_t* text;
      ASSERT_TRUE(index_->GetDataFieldsInfo(&fields));
      for (uint32_t i = 0; i < fields->GetFieldCount(); ++i) fields->GetFieldName(i, &text);
    });
  }
  // If all damaged files were refused, the reading above would never run and the test would show
  // nothing about it.
  EXPECT_GT(opened, 0);
}

TEST_F(DataManager, ReadsSuggestionsWhenAskedAndOnlyOnce) {
  // No label and no text.
  const std::string labels = NumberBytes(0x00010001, 0, 0);
  // The three offsets follow from the sizes. The version and the offsets take 4 + 3 * 8 = 28
  // bytes; the first section has 8 + 8 + 4 = 20 and ends at 48; the second has 8 and ends at 56,
  // where the last begins.
  const std::string texts = NumberBytes(kComponentVersion, uint64_t{28}, uint64_t{48}, uint64_t{56},
                                        uint64_t{1}, uint64_t{0}, 1, uint64_t{0}, uint64_t{0});
  storage_->files = {{"3.rel", Relationship({3}, {7})},
                     {"AddressesToSpatial.flrel", kLists},
                     {"KEYTOADDRESSES.rel", Relationship({0}, {9})},
                     {"Labels.lfo", labels},
                     {"WordToLabels.flrel", "damaged"}};
  // Opening succeeds although the lists of words are damaged, because the files for suggestions
  // are not read yet. Only 3.rel is counted until they are.
  ASSERT_TRUE(Open());
  EXPECT_EQ(index_->GetRelationshipCount(), 1);
  CHndl<CFlatRelationship> lists;
  EXPECT_FALSE(index_->GetFlatRelationshipByName(u"AddressesToSpatial.flrel", &lists));

  EXPECT_THROW(index_->LoadDeferredComponents(), CException);  // without the texts of the labels
  storage_->files["Labels.csa"] = texts;
  // The texts are there now, but the damaged lists still stop the loading.
  EXPECT_THROW(index_->LoadDeferredComponents(), CException);
  storage_->files["WordToLabels.flrel"] = kLists;
  // Loading works once the files are sound, even after two failures. The second call must add
  // nothing, which the counts below check.
  for (int i = 0; i < 2; ++i) index_->LoadDeferredComponents();
  EXPECT_EQ(index_->GetRelationshipCount(), 2);
  EXPECT_TRUE(index_->GetFlatRelationshipByName(u"AddressesToSpatial.flrel", &lists));
  EXPECT_EQ(index_->GetLabelsCollectionCount(), 1);
  CHndl<CGGAddressLabelsCollectionI> found;
  EXPECT_TRUE(index_->GetLabelsCollection(0, &found));
  ASSERT_TRUE(index_->GetFlatRelationshipByName(SuggestionFiles::kWordToLabels, &lists));
  Numbers ids;
  lists->GetIds(0, &ids);
  EXPECT_THAT(ids, ElementsAre(7));
}

TEST_F(DataManager, JoinsWhatBelongsToAField) {
  // The number before the dot joins the files of field 2: its keys, their words and standard
  // forms, the links to both, and two kinds of frequencies. The frequencies of field 9 have no
  // dictionary and must not keep the index from opening.
  storage_->files = {{"2.ggd", Dictionary(2, {u"Main St", u"Oak St"})},
                     {"2.ggw", Dictionary(2, {u"Main", u"Oak", u"St"})},
                     {"2.wdr", Relationship({2}, {1})},
                     {"2.std", Dictionary(2, {u"MAIN", u"OAK"})},
                     {"2.str", Relationship({2}, {0})},
                     {"2.frqb", FieldNumbers(2, {30, 40})},
                     {"2.lfrq", FieldNumbers(2, {7, 8, 9})},
                     {"9.frqb", FieldNumbers(9, {1})},
                     {"-1.ggd", Dictionary(kNoId, {u"UK"})}};
  ASSERT_TRUE(Open());
  index_->CheckDictionaries();
  CHndl<CGGDictionaryI> keys, words, forms;
  CHndl<CGGRelationshipI> links;
  ASSERT_TRUE(index_->GetDictionaryByField(2, &keys));
  EXPECT_THAT(Words(*keys), ElementsAre(u"Main St", u"Oak St"));
  EXPECT_EQ(keys->GetWordFrequency(1), 40);
  EXPECT_EQ(keys->GetCharFrequency(2), 9);
  ASSERT_TRUE(keys->GetWordsDictionary(&words, &links));
  EXPECT_THAT(Words(*words), ElementsAre(u"Main", u"Oak", u"St"));
  // The links to the words begin with 1 and those to the standard forms with 0, so that one cannot
  // pass for the other.
  EXPECT_EQ(FirstId(*links), 1);
  ASSERT_TRUE(keys->GetStdDictionary(&forms, &links));
  EXPECT_THAT(Words(*forms), ElementsAre(u"MAIN", u"OAK"));
  EXPECT_EQ(FirstId(*links), 0);
  // Words without the links to their keys are refused.
  storage_->files.erase("2.wdr");
  EXPECT_FALSE(Open());
}

TEST_F(DataManager, SplitsTextsAsTheirFieldWantsIt) {
  storage_->files = {{"2.ggd", Dictionary(2, {u"Main-St"})},
                     {"2.ggw", Dictionary(2, {u"Main", u"St"})},
                     {"2.wdr", Relationship({2}, {0, 0})}};
  // A separator's position is the number of its field. The first list has the hyphen at 2, so
  // "Main-St" falls into words that match in another order. The second has it only for the fields
  // 0 and 1, and "St-Main" finds nothing.
  for (const auto& [separators, is_found] :
       {std::pair{StringArray{u"", u"", u"-"}, true}, {StringArray{u"-", u"-"}, false}}) {
    IndexOptions options;
    options.separators = separators;
    ASSERT_TRUE(Open(options));
    CHndl<CGGDictionaryI> streets;
    CHndl<CGGMatchResultI> matches;
    ASSERT_TRUE(index_->GetDictionaryByField(2, &streets));
    EXPECT_EQ(streets->Match(u"St-Main", 7, nullptr, false, MakeEngineObject<CAliasStrategy>(),
                             false, &matches),
              is_found);
  }
}

TEST_F(DataManager, GivesDictionariesTheirMode) {
  const auto towns = [](uint32_t field) { return Dictionary(field, {u"Bern", u"Zug"}); };
  storage_->files = {{"1.ggd_chn", towns(1)}, {"2.ggd", towns(2)}, {"3.ggd", towns(3)}};
  IndexOptions options;
  // Modes also go by field number, and field 3 lies past their end. Field 1 finds the town inside
  // a longer text although its mode is another one, field 2 does so by its mode, and field 3, with
  // neither ending nor mode, does not.
  options.search_modes = {u"", u"OnlyIntegers", u"CHNBrokering"};
  ASSERT_TRUE(Open(options));
  for (uint32_t field : {1, 2, 3}) {
    CHndl<CGGDictionaryI> dictionary;
    ASSERT_TRUE(index_->GetDictionaryByField(field, &dictionary));
    EXPECT_EQ(Found(*dictionary, u"near Bern").size(), field < 3 ? 1 : 0) << field;
  }
}

TEST_F(DataManager, SharesRelationshipsAndShapes) {
  storage_->files["3.rel"] = Relationship({3}, {7});
  ShapeFixture shapes;
  shapes.Add({{{10, 50}, {11, 51}}});
  storage_->files["7.shs"] = shapes.CompressedBytes();
  storage_->files["7.bounds"] = kBounds;
  storage_->files["5.orel"] = Written([](CCompFileStream& out) {
    for (uint32_t word : {1, 2, 3}) out.WriteUInt32(word);
    StoreValues<uint32_t>(Numbers{1, 8}, out, 512);
  });
  ASSERT_TRUE(Open());
  // Both kinds of relationship are asked for twice and must give the same object, with the name it
  // was asked by.
  for (const auto& [name, id] : {std::pair{u"3.rel", 7u}, {u"5.orel", 8u}}) {
    CHndl<CGGRelationshipI> first, second;
    ASSERT_TRUE(index_->GetRelationshipByName(name, &first));
    ASSERT_TRUE(index_->GetRelationshipByName(name, &second));
    EXPECT_EQ(first, second);
    EXPECT_EQ(String(first->GetName()), name);
    EXPECT_EQ(FirstId(*first), id);
  }
  CHndl<CGGShapeStorage> first, second;
  ASSERT_TRUE(index_->GetShapeStorage(0, &first) && index_->GetShapeStorage(0, &second));
  EXPECT_EQ(first, second);
  EXPECT_EQ(second->GetShapeCount(), 1);
  ShapeExtent extent;
  ASSERT_TRUE(index_->GetExtent(&extent));
  EXPECT_NEAR(extent.x_max, 11, 1e-6);  // not the stored bounds
}

// ---- Records near a point ----------------------------------------------------------------------

// The grid has one value: in the cell at (10.5, 50.5) the key leads to the records.
void AddSpatialIndex(uint32_t field, double start_x, double start_y, double size, uint32_t columns,
                     uint32_t rows, uint32_t key, const Numbers& records,
                     std::map<std::string, std::string>* files) {
  const auto place = [&](double at, double start) { return uint32_t((at - start) / size); };
  // Cells are counted row by row. With cells of 10 degrees from (-180, -90) and 36 columns, the
  // point lies in row 14 and column 19, which is cell 14 * 36 + 19 = 523.
  const uint32_t cell = place(50.5, start_y) * columns + place(10.5, start_x);
  std::string cells = NumberBytes(start_x, start_y, -size, -size, columns, rows);
  // Each cell holds where its values begin, and the next cell's number is where they end. The
  // numbers are 0 up to this cell and 1 after it, so it alone has a value and the others are
  // empty.
  for (uint32_t i = 0; i < columns * rows; ++i) cells += NumberBytes(uint32_t{i > cell});
  std::string ids;
  for (uint32_t record : records) ids += NumberBytes(record);
  const std::string end = std::to_string(field) + ".bin";
  (*files)["spandex_cell_" + end] = cells;
  (*files)["spandex_val_" + end] = NumberBytes(key, 0);
  (*files)["spandex_rec_" + end] = ids;
}

TEST_F(DataManager, FindsRecordsNearAPoint) {
  ShapeFixture shapes;
  shapes.Add({{{10.5, 50.5}}});
  // Fields f0 to f5 exist, so 3 is a field without a grid and 6 is no field at all.
  std::string fields = NumberBytes(kComponentVersion, 6);
  for (int i = 0; i < 6; ++i) fields += Text(Format("f%d", i)) + Text(u"text");
  storage_->files = {{"2.ggd", Dictionary(2, {u"Bern"})},
                     {"5.ggd", Dictionary(5, {u"Aare", u"Main"})},
                     {"-1.ggd", Dictionary(kNoId, {u"CH"})},
                     {"0.shs", shapes.CompressedBytes()},
                     {"datafieldsinfo.fld", fields}};
  // The first grid covers the globe in steps of 10 degrees, the second only 50 by 75 degrees in
  // steps of 5. Record 8 is the one they have in common.
  AddSpatialIndex(2, -180, -90, 10, 36, 18, 0, {7, 8}, &storage_->files);
  AddSpatialIndex(5, 0, 0, 5, 10, 15, 1, {8, 9}, &storage_->files);
  ASSERT_TRUE(Open());

  const SearchCondition city{.field = 2, .candidates = {{0, 1.0}}};
  const SearchCondition street{.field = 5, .candidates = {{0, 1.0}, {1, 1.0}}};
  const SearchCondition other{.field = 3, .candidates = {{0, 1.0}}};
  EXPECT_THAT(Ids(*index_->ProximitySearch({city}, 10, 50)), ElementsAre(7, 8));
  // Records must meet both conditions, and the order of the conditions must not matter.
  for (const auto& conditions : {std::vector{city, street}, {street, city}}) {
    EXPECT_THAT(Ids(*index_->ProximitySearch(conditions, 10, 50)), ElementsAre(8));
  }
  // One condition on a field without a grid leaves the whole search without a result.
  EXPECT_FALSE(index_->ProximitySearch({city, other}, 10, 50));
  EXPECT_FALSE(index_->ProximitySearch({}, 10, 50));

  for (const auto& [field, has_one] : {std::pair{2u, true}, {3u, false}, {6u, false}}) {
    EXPECT_EQ(index_->HasProximityIndex(field), has_one);
  }

  // As many cells on the globe, however small the grid is.
  const ComPtr<IUnknownEnum> list = index_->GetSpatialIndexDescriptions();
  // The numbers follow from the size of a cell: 360 / 5 = 72 and 180 / 5 = 36 for field 5,
  // although its own grid has 10 columns and 15 rows.
  std::vector<std::tuple<int, String, int, int>> descriptions;
  for (ComPtr<IUnknown> item; list->Next(item.Out()) == S_OK;) {
    int32_t field;
    const char16_t* name;
    int64_t per_x, per_y;
    ASSERT_EQ(item.As<ISpatialIndexDesc>()->GetDescription(&field, &name, &per_x, &per_y), S_OK);
    descriptions.emplace_back(field, name, per_x, per_y);
  }
  EXPECT_THAT(descriptions,
              ElementsAre(std::tuple(2, u"f2", 36, 18), std::tuple(5, u"f5", 72, 36)));
}

// ---- Memory and threads ------------------------------------------------------------------------

TEST_F(DataManager, KeepsBudgetsBeyond32Bits) {
  storage_->files["3.rel"] = Relationship({3}, Numbers(20000, 7));
  ASSERT_TRUE(Open());
  // This is 700 * 1024 * 1024.
  EXPECT_EQ(index_->GetMemoryBudget(), 734003200);
  const auto limit = [&](uint64_t budget) {
    uint64_t bytes = 0, used, wanted;
    index_->SetMemoryBudget(budget);
    index_->GetMemoryUsage(&bytes, &used, &wanted);
    return bytes;
  };
  // The low 32 bits of 4 << 30 are all zero, so a budget cut to 32 bits would give the same limit
  // as none. Each call sets its budget before it reads the limit, so the order of the two does not
  // matter.
  EXPECT_GT(limit(uint64_t{4} << 30), limit(0));
}

TEST_F(DataManager, Threads) {
  const StringArray towns = ManyWords();
  storage_->files = {{"2.ggd", Dictionary(2, towns)}, {"3.rel", Relationship({3}, {7})}};
  ASSERT_TRUE(Open());
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    // The threads use the index and the list of towns by reference, so they must be joined before
    // the test ends.
    threads.emplace_back([&] {
      for (int round = 0; round < 10; ++round) {
        CHndl<CGGDictionaryI> dictionary;
        ASSERT_TRUE(index_->GetDictionaryByField(2, &dictionary));
        EXPECT_EQ(Words(*dictionary), towns);
        EXPECT_EQ(IdByName(u"3.rel"), 7);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

TEST_F(DataManager, ReadsAContainerInPlace) {
  // The numbers stand as they are, without compression. The first 4 + 4 + 4 + 8 + 8 = 28 bytes end
  // where the id begins, and the two offsets, 28 and 32, enclose its four bytes.
  const std::string relationship = NumberBytes(1, 3, 1, uint64_t{28}, uint64_t{32}, 7);
  const auto open = [&](const std::vector<std::pair<String, std::string>>& components) {
    WriteBytes(folder_ / u"town.dat", MakeContainer(components));
    auto files = MakeEngineObject<CUncompressedFileFactory>();
    return Try([&] {
      CheckDone(files->Init(folder_ / u"town.dat"));
      index_ = MakeEngineObject<CGGDataManager>();
      index_->LoadIndexDirectory(files);
    });
  };
  ASSERT_TRUE(open({{u"3.UREL", relationship}, {u"datafieldsinfo.ufld", kFields}}));
  EXPECT_EQ(IdByName(u"3.urel"), 7);
  // The compressed form is refused inside a container, just as the container's form is refused
  // outside of one.
  EXPECT_FALSE(open({{u"3.rel", Relationship({3}, {7})}}));
}

}  // namespace

}  // namespace Vrel
