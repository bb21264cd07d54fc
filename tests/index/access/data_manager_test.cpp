/*
 * Checks an opened index against the records it was built from: opening, sharing, reading,
 * searching and extracting. The fixture builds a town index in a test storage and keeps the source
 * records, so that what the interfaces return can be compared with them. Tests open the index with
 * CreateDataManager, or with GetSharedDataManager, which gives the same object for the same key
 * while somebody holds it. Some tests need no town: they load hand-made bytes, partly damaged,
 * into a single component, or build a dictionary from words in memory.
 */
#include "index/access/data_manager.h"

#include <gmock/gmock.h>

#include <atomic>
#include <map>
#include <thread>

#include "index/access/adapter.h"
#include "index/access/adapters.h"
#include "index/search/search_strategies.h"
#include "index/structures/component_fixture.h"
#include "index/structures/dictionary/gg_hashed_dictionary.h"
#include "index/structures/relationship/gg_relationship.h"
#include "index/town_index.h"
#include "interfaces/engine/plugins/primitive_shape.h"
#include "interfaces/index/search/database_record.h"
#include "interfaces/index/search/index_relationship.h"
#include "interfaces/index/search/orimund_search.h"
#include "interfaces/locators/completer.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/geometry/geometry.h"
#include "spelling_table.h"
#include "storage/container_fixture.h"
#include "storage_file.h"
#include "test_definition.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using Ids = std::vector<uint32_t>;

// Record i belongs to town i % 50, so 500 records give each of 50 towns ten, which lie 50 apart.
// Where i is divisible by 3 the second field is empty. Odd records lie at y = 45 and even ones at
// y = -45, while x runs from -180 to 179 and then starts over. Record 183, for example, is Town 33
// without people at (3, 45). The ids and counts that the tests expect follow from this.
std::vector<MadeRecord> MakeTowns(uint32_t count) {
  std::vector<MadeRecord> records;
  for (uint32_t i = 0; i < count; ++i) {
    records.push_back({{Format("Town %u", i % 50), i % 3 ? Format("%u people", i) : u"", u""},
                       PointShape(i % 360 - 180.0, i % 2 ? 45 : -45)});
  }
  return records;
}

// Builds a new town for each test, so a test may damage the files or change the definition without
// harm to the next one.
class DataManager : public testing::Test {
 protected:
  explicit DataManager(uint32_t count = 500)
      : towns_({u"Name", u"People", u"Shape"}, MakeTowns(count)) {
    // Only the names get an index: one dictionary and one relationship, both number 0. The tests
    // that count or fetch components rely on it.
    towns_.Build({u"Name"}, {});
  }
  // Opens an index of its own at each call, from whatever source_ holds at that time. A test can
  // thus put another storage into source_ and open that.
  ComPtr<IDataManager> Open() {
    ComPtr<IDataManager> index;
    EXPECT_EQ(CreateDataManager(source_, index.Out()), S_OK);
    return index;
  }
  // The rows' records. Each must have the values and the shape of its source.
  Ids Read(ISearchResult& rows) {
    Ids ids;
    // The loop also ends when Next fails, so callers compare the ids or their number to notice
    // rows that are missing.
    for (ComPtr<IDatabaseRecord> row; rows.Next(row.Out()) == S_OK;) {
      uint32_t id = 0;
      EXPECT_EQ(row->GetRecordId(&id), S_OK);
      ids.push_back(id);
      // An id beyond the source records throws here instead of reading past the end.
      const MadeRecord& expected = towns_.records.at(id);
      for (uint32_t field = 0; field < 2; ++field) {
        const char16_t* value = nullptr;
        EXPECT_EQ(row->GetFieldValue(field, &value), S_OK);
        EXPECT_EQ(String(value), expected.values[field]);
      }
      // The fields are 0 to 2, so 3 is the first that does not exist.
      const char16_t* value = nullptr;
      EXPECT_EQ(row->GetFieldValue(3, &value), E_FAIL);
      ComPtr<IPrimitiveShape> shape;
      double xy[2] = {};
      uint32_t first = 0;
      EXPECT_EQ(row->GetShape(0, shape.Out()), S_OK);
      EXPECT_EQ(shape->GetPoints(&first, xy, nullptr, nullptr), S_OK);
      // The coordinates may differ a little from the source after they were stored, hence the
      // tolerance.
      EXPECT_NEAR(xy[0], expected.shape.points[0].x, 1e-5);
      EXPECT_NEAR(xy[1], expected.shape.points[0].y, 1e-5);
    }
    return ids;
  }

  TownIndex towns_;
  ComPtr<TestDefinition> definition_ = MakeObject<TestDefinition>();
  // Must stay below the two members above: members are initialised in the order of their
  // declaration, and this one takes its pointers from both.
  IndexSource source_ = {definition_.Get(), towns_.storage.Get()};
};

// ---- Opening -----------------------------------------------------------------------------------

TEST_F(DataManager, SaysWhyAnIndexDoesNotOpen) {
  ComPtr<IDataManager> index;
  EXPECT_EQ(CreateDataManager(source_, nullptr), E_POINTER);
  EXPECT_EQ(CreateDataManager({definition_.Get()}, index.Out()), E_INVALIDARG);
  EXPECT_EQ(CreateDataManager({nullptr, towns_.storage.Get()}, index.Out()), E_INVALIDARG);
  // The definition's own error must come through unchanged, on both ways to open an index.
  definition_->failure = E_ACCESSDENIED;
  EXPECT_EQ(CreateDataManager(source_, index.Out()), E_ACCESSDENIED);
  EXPECT_EQ(GetSharedDataManager(source_, u"towns", index.Out()), E_ACCESSDENIED);
  definition_->failure = S_OK;
  // Names that differ only in case are accepted, and so is a further field that the index does not
  // have.
  definition_->field_names = {u"name", u"people", u"shape", u"computed"};
  EXPECT_EQ(GetSharedDataManager(source_, u"towns", index.Out()), S_OK);
  definition_->field_names = {u"Name", u"Street"};
  ComPtr<IDataManager> other;
  // The first key belongs to an index that is still held, the second to none. The definition is
  // compared in both cases, so an index that is already open is not handed out for a definition
  // that does not fit.
  for (const char16_t* key : {u"towns", u"not open yet"}) {
    EXPECT_EQ(GetSharedDataManager(source_, key, other.Out()), E_FAIL);
    EXPECT_EQ(TakeErrorText(),
              u"The index was made with another definition: it has the field People in place of "
              u"Street.");
  }
  // Without names the definition has nothing that could contradict the index, so the failure below
  // comes from the shortened file.
  definition_->field_names.clear();
  towns_.storage->files["0.rel"].resize(8);
  EXPECT_EQ(CreateDataManager(source_, index.Out()), E_FAIL);
  // The variable held the shared index until now: a failed call leaves nothing in it.
  EXPECT_FALSE(index);
}

// ---- Records -----------------------------------------------------------------------------------

TEST_F(DataManager, GivesRecordsAsTheyCame) {
  const ComPtr<IDataManager> index = Open();
  ComPtr<ISearchResult> all, some;
  ASSERT_EQ(index->GetAllRecords(all.Out()), S_OK);
  // Neither sorted nor free of duplicates: the rows must come in just this order, with record 3
  // twice, and again so after Reset.
  const uint32_t ids[] = {7, 3, 499, 3};
  ASSERT_EQ(index->GetRecords(ids, 4, some.Out()), S_OK);
  EXPECT_EQ(Read(*all).size(), 500);
  EXPECT_THAT(Read(*some), ElementsAre(7, 3, 499, 3));
  ASSERT_EQ(some->Reset(), S_OK);
  EXPECT_THAT(Read(*some), ElementsAre(7, 3, 499, 3));

  // The last record is 499. One id beyond it makes the whole call fail, though 0 is a good one.
  const uint32_t beyond[] = {0, 500};
  EXPECT_EQ(index->GetRecords(beyond, 2, some.Out()), E_INVALIDARG);
  EXPECT_EQ(index->GetRecords(nullptr, 0, some.Out()), E_INVALIDARG);
  uint64_t count = 0;
  EXPECT_EQ(index->GetStoredRecordCount(&count), S_OK);
  EXPECT_EQ(count, 500);
}

// ---- Components --------------------------------------------------------------------------------

TEST_F(DataManager, HandsOutItsComponents) {
  const ComPtr<IDataManager> index = Open();
  const auto more = index.As<IDataManagerImpl>();
  uint32_t count = 0;
  EXPECT_EQ(index->CheckDictionaries(), S_OK);
  EXPECT_EQ(index->GetDictionaryCount(&count), S_OK);
  EXPECT_EQ(count, 1);
  ComPtr<IDictionary> names;
  EXPECT_EQ(index->GetDictionary(1, names.Out()), E_FAIL);
  ASSERT_EQ(index->GetDictionary(0, names.Out()), S_OK);

  ComPtr<IIndexRelationship> records;
  ComPtr<IFindResult> found;
  ASSERT_EQ(more->GetRelationship(0, records.Out()), S_OK);
  ASSERT_EQ(records->Lookup(0, found.Out()), S_OK);
  Ids ids;
  for (uint32_t id; found->Next(&id) == S_OK;) ids.push_back(id);
  // Key 0 is Town 0, whose records are the multiples of 50 below 500.
  EXPECT_THAT(ids, ElementsAre(0, 50, 100, 150, 200, 250, 300, 350, 400, 450));
  // The 50 towns have the keys 0 to 49. A key past them is no error but has no records, and the
  // result of the lookup before must not stay in the variable.
  EXPECT_EQ(records->Lookup(50, found.Out()), S_FALSE);
  EXPECT_FALSE(found);

  ComPtr<IShapeStorage> shapes;
  ASSERT_EQ(more->GetShapeStorage(5, shapes.Out()), S_OK);
  ComPtr<IGeometry> shape;
  // A negative id is a wrong argument, whereas one past the last shape is only not found.
  EXPECT_EQ(shapes->GetShape(-1, shape.Out()), E_INVALIDARG);
  EXPECT_EQ(shapes->GetShape(100000, shape.Out()), E_FAIL);
  ASSERT_EQ(shapes->GetShape(0, shape.Out()), S_OK);
  ComPtr<ISpatialReference> reference;
  ASSERT_EQ(shape->GetSpatialReference(reference.Out()), S_OK);
  BString text;
  ASSERT_TRUE(reference);
  EXPECT_EQ(reference->GetText(text.Out()), S_OK);
  EXPECT_EQ(text, kWgs84Text);

  ComPtr<IDataFieldsInfo> fields;
  ASSERT_EQ(index->GetDataFieldsInfo(fields.Out()), S_OK);
  EXPECT_EQ(fields->GetFieldName(1, text.Out()), S_OK);
  EXPECT_EQ(text, u"People");
  EXPECT_EQ(fields->GetFieldType(3, text.Out()), E_INVALIDARG);
  ComPtr<ICompleter> completer;
  EXPECT_EQ(more->CreateCompleter(nullptr, nullptr, completer.Out()), E_NOINTERFACE);
}

// A damaged list is not an empty one.
TEST(IndexRelationship, SaysWhichKeysHaveRecords) {
  // Records 5 and 6 from byte 40 on, none, and a list that ends before it begins.
  const uint64_t starts[] = {40, 48, 48, 44};
  // Three keys need four starts, since a list ends where the next begins. The first two numbers
  // take 8 bytes and the starts 4 * 8, so the records begin at byte 40. Key 0 has bytes 40 to 48,
  // two records of 4 bytes each. Key 1 has 48 to 48, which is empty, and key 2 has 48 to 44, which
  // cannot be.
  auto records = MakeEngineObject<CGGRelationship>();
  records->Load(MappedComponent(NumberBytes(0, 3) +
                                NumberBytes(starts[0], starts[1], starts[2], starts[3]) +
                                NumberBytes(5, 6)));
  ComPtr<IIndexRelationship> relationship;
  ASSERT_EQ(Wrap(CHndl<CGGRelationshipI>(records), relationship.Out()), S_OK);
  ComPtr<IFindResult> found;
  uint32_t id = 0;
  ASSERT_EQ(relationship->Lookup(0, found.Out()), S_OK);
  EXPECT_EQ(found->Next(&id), S_OK);
  EXPECT_EQ(id, 5);
  // Key 3 is past the last one and is answered like the empty key 1. Only key 2 is reported as
  // damage, and none of them leaves a result.
  for (const auto& [key, hr] :
       std::map<uint32_t, HRESULT>{{1, S_FALSE}, {2, kIndexUnreadable}, {3, S_FALSE}}) {
    EXPECT_EQ(relationship->Lookup(key, found.Out()), hr) << key;
    EXPECT_FALSE(found);
  }
}

// No rights and too many open files are no damage.
TEST(ReadIndex, TellsWhyAFileCannotBeRead) {
  // Throws from within ReadIndex, as a reader of the index would, and gives the result code that
  // it makes of the exception.
  const auto fail = [](uint32_t error) {
    return ReadIndex([&] { throw CFileException(error, u"5.ggd"); });
  };
  EXPECT_EQ(fail(kErrorAccessDenied), E_ACCESSDENIED);
  EXPECT_EQ(TakeErrorText(), u"Access to the file was denied: \"5.ggd\".");
  EXPECT_EQ(fail(kErrorOther), kIndexUnreadable);  // nobody says why: a check sum is wrong
}

// Its hashes are decoded late, but nobody may take a damaged one for one without the text.
TEST(HashDictionary, IsNotHandedOutDamaged) {
  // The number of hashes comes first, then the hashes. The upper bits hold i, so they ascend, and
  // i * i stays below 2^40 and cannot reach those bits.
  std::vector<uint64_t> hashes{1000};
  for (uint64_t i = 1; i <= 1000; ++i) hashes.push_back(i << 40 | i * i);
  std::string bytes = ComponentBytes(
      CompressedComponent([&](CCompFileStream& out) { StoreValues<uint64_t>(hashes, out, 100); }));
  // The first round reads the bytes as they were written. The damage is done at its end, so only
  // the second round meets it. Load must get through both times, and it is Wrap that has to
  // notice.
  for (const HRESULT hr : {S_OK, kIndexUnreadable}) {
    auto texts = MakeEngineObject<CGGHashedDictionary>();
    texts->Load(CompressedComponent(bytes));
    ComPtr<IHashDictionary> out;
    EXPECT_EQ(Wrap(CHndl<CGGHashedDictionary>(texts), out.Out()), hr);
    std::fill_n(bytes.begin() + bytes.size() / 2, 600, '\xFF');  // more than a block takes
  }
}

// ---- Searching ---------------------------------------------------------------------------------

TEST_F(DataManager, SearchesWithAnyKeys) {
  constexpr CGGSDHit kTwoKeys[] = {{.id = 0}, {.id = 1}};
  const ComPtr<IDataManager> index = Open();
  ComPtr<IOrimundSearch> search;
  ASSERT_EQ(index->CreateSearch(nullptr, search.Out()), S_OK);
  ASSERT_EQ(search->Reset(), S_OK);
  ASSERT_EQ(search->AddCondition(kTwoKeys, 0), S_OK);
  ASSERT_EQ(search->Prepare(), S_OK);
  Ids found;
  // Each successful FindNext stands for one batch, and GetResult gives the rows of that batch. The
  // batches are joined in the order they come.
  while (search->FindNext() == S_OK) {
    ComPtr<ISearchResult> rows;
    ASSERT_EQ(search->GetResult(nullptr, rows.Out()), S_OK);
    const Ids batch = Read(*rows);
    found.insert(found.end(), batch.begin(), batch.end());
  }
  // Towns 0 and 1 are the first keys.
  Ids expected;
  // First 0, 50, ... 450, then 1, 51, ... 451: the records ascend within a key, not over both
  // keys.
  for (uint32_t town : {0, 1}) {
    for (uint32_t i = town; i < 500; i += 50) expected.push_back(i);
  }
  EXPECT_EQ(found, expected);
}

// Each strategy gives its own answer, also to a text that was asked before.
TEST_F(DataManager, MatchesAsTheStrategyWants) {
  const ComPtr<IDataManager> index = Open();
  ComPtr<IDictionary> names;
  ComPtr<ISearchStrategy> exact, alike;
  ASSERT_EQ(index->GetDictionary(0, names.Out()), S_OK);
  ASSERT_EQ(CreateExactStrategy(exact.Out()), S_OK);
  const auto spelling = MakeObject<TestTable>();
  // The table lets an a stand for an o, which is the one difference between "tawn 7" and "Town 7"
  // besides case.
  spelling->transitions = {{u"a", u"o"}};
  ASSERT_EQ(CreateSoundexLikeStrategy(spelling.Get(), nullptr, alike.Out()), S_OK);
  // The second round asks the same text again. If an answer were kept without regard to the
  // strategy, the exact one would now get the match of the other.
  for (int i = 0; i < 2; ++i) {
    std::vector<DictionaryMatch> matches;
    EXPECT_EQ(names->Match(u"tawn 7 x", 8, nullptr, false, exact.Get(), false, &matches), S_OK);
    EXPECT_THAT(matches, IsEmpty());
    EXPECT_EQ(names->Match(u"tawn 7 x", 8, nullptr, false, alike.Get(), false, &matches), S_OK);
    BString text;
    ASSERT_FALSE(matches.empty());
    // Six of the eight characters belong to the match: "tawn 7" without the " x" behind it.
    EXPECT_EQ(matches[0].length, 6);
    ASSERT_THAT(matches[0].keys, SizeIs(1));
    const CGGSDHit& hit = matches[0].keys[0];
    EXPECT_EQ(names.As<IDictionaryEx>()->GetKeyText(hit.id, text.Out()), S_OK);
    EXPECT_EQ(text, u"Town 7");
    EXPECT_FALSE(hit.exact);
    EXPECT_DOUBLE_EQ(hit.score, 1 - 1.0 / 9);
  }
}

// Record i lies at x = i / 100, so the area from 50 to 60 holds the records 5000 to 6000, both
// ends included: 1001. All of them must come. Others may come too, but far fewer than the 10000
// that the only key has.
TEST(Results, AreCutToTheAreaThatIsAskedFor) {
  constexpr uint32_t kCount = 10000;
  std::vector<MadeRecord> records;
  for (uint32_t i = 0; i < kCount; ++i) {
    records.push_back({{u"A"}, PointShape(i * 0.01, 0)});
  }
  TownIndex town({u"Name", u"Shape"}, std::move(records));
  town.Build({u"Name"}, {});
  const auto definition = MakeObject<TestDefinition>();
  ComPtr<IDataManager> index;
  ASSERT_EQ(CreateDataManager({definition.Get(), town.storage.Get()}, index.Out()), S_OK);
  ComPtr<IEnvelope> area;
  ASSERT_EQ(CreateInstance(kEnvelopeClass, area.Out()), S_OK);
  area->SetBounds(50, -1, 60, 1);

  ComPtr<IOrimundSearch> search;
  ASSERT_EQ(index->CreateSearch(nullptr, search.Out()), S_OK);
  search->Reset();
  // All records have the same name, so the key 0 stands for all of them and only the area can
  // leave any out.
  const CGGSDHit hit = {.id = 0};
  search->AddCondition({&hit, 1}, 0);
  ASSERT_EQ(search->Prepare(), S_OK);
  ASSERT_EQ(search->FindNext(), S_OK);
  ComPtr<ISearchResult> rows;
  ASSERT_EQ(search->GetResult(area.Get(), rows.Out()), S_OK);
  // One number is for the rows that came, the other for those that really lie in the area.
  uint32_t count = 0, inside = 0;
  for (ComPtr<IDatabaseRecord> row; rows->Next(row.Out()) == S_OK; ++count) {
    uint32_t id = 0;
    row->GetRecordId(&id);
    inside += id >= 5000 && id <= 6000;
  }
  EXPECT_EQ(inside, 1001);
  EXPECT_LT(count, 4000);  // shapes are kept in blocks of neighbours, which come as a whole
}

// Writes a part of the index to a file and opens that file as an index. Before this, arguments
// that are missing, a target that cannot be written, an area without records and an empty area
// must each give their own answer.
TEST_F(DataManager, ExtractsAnArea) {
  const ComPtr<IDataManager> index = Open();
  const String path = towns_.folder / u"extract.lox", scratch = towns_.folder / u"extract";
  const auto target = MakeObject<StorageFile>(path, "wb");
  const auto extract = [&](double x_min, double x_max, LE::IFileStorageOpener* storage,
                           const char16_t* folder) {
    const auto area = CreateObject<IEnvelope>(kEnvelopeClass);
    // When x_min is not below x_max the envelope stays as it was created, which is empty. That is
    // how the call with 0 and 0 below asks for an empty area.
    if (x_min < x_max) area->SetBounds(x_min, 0, x_max, 90);
    return index->ExtractIndex(area.Get(), storage, folder);
  };
  EXPECT_EQ(index->ExtractIndex(nullptr, target.Get(), scratch.c_str()), E_INVALIDARG);
  EXPECT_EQ(extract(0, 180, nullptr, scratch.c_str()), E_INVALIDARG);
  EXPECT_EQ(extract(0, 180, target.Get(), nullptr), E_INVALIDARG);
  // The folder "none" does not exist. It is ExtractIndex that must report this, with the error of
  // the system.
  const auto nowhere = MakeObject<StorageFile>(towns_.folder / u"none/extract.lox", "wb");
  EXPECT_EQ(extract(0, 180, nowhere.Get(), scratch.c_str()),
            HResultFromSystemError(kErrorPathNotFound));
  // The towns lie at whole numbers, so none is between 0.1 and 0.2. This is no failure, just
  // nothing to extract.
  EXPECT_EQ(extract(0.1, 0.2, target.Get(), scratch.c_str()), S_FALSE);
  EXPECT_EQ(ReasonOf(extract(0, 0, target.Get(), scratch.c_str())), u"The area is empty.");

  ASSERT_EQ(extract(0, 180, target.Get(), scratch.c_str()), S_OK);
  const auto extracted = MakeObject<StorageFile>(path, "rb");
  // From here on Open reads the extract in place of the town.
  source_.storage = extracted.Get();
  uint64_t count = 0;
  EXPECT_EQ(Open()->GetStoredRecordCount(&count), S_OK);
  // Only odd records lie north of 0, and x is at least 0 for the records 180 to 359. The records
  // from 360 on start again at -180 and reach only -41. Half of those 180 are odd: 90.
  EXPECT_EQ(count, 90);
}

// Three threads extract the same area from one index at once. State that they shared without
// taking turns would show as a failed call or as files that differ.
TEST(ExtractIndex, ThreadsTakeTurns) {
  TownIndex town({u"Name", u"People", u"Shape"}, MakeTowns(500));
  town.Build({u"Name", u"People"}, {{u"Name", u"People"}});
  const auto definition = MakeObject<TestDefinition>();
  ComPtr<IDataManager> index;
  ASSERT_EQ(CreateDataManager({definition.Get(), town.storage.Get()}, index.Out()), S_OK);
  ComPtr<MemoryStorageOpener> targets[3];
  std::vector<std::thread> threads;
  for (auto& target : targets) {
    target = MakeObject<MemoryStorageOpener>();
    // The loop variable is a reference to an element of the array, so each thread keeps its own
    // target after the loop has gone on. The folder for scratch files is its own as well.
    threads.emplace_back([&] {
      const TempFolder folder;
      const ComPtr<IEnvelope> north = MakeEnvelope(-180, 0, 180, 90);
      EXPECT_EQ(index->ExtractIndex(north.Get(), target.Get(), (folder / u"extract").c_str()),
                S_OK);
    });
  }
  // The targets are compared only after all threads have ended.
  for (std::thread& thread : threads) thread.join();
  EXPECT_TRUE(targets[0]->files == targets[1]->files && targets[0]->files == targets[2]->files);
}

// ---- Words in memory ---------------------------------------------------------------------------

StringArray Keys(IDictionary& dictionary) {
  // Lists the words in the order of their keys, so that the position in the list is the key.
  const auto words = QueryFor<IDictionaryEx>(&dictionary);
  StringArray keys;
  uint32_t count = 0;
  EXPECT_EQ(words->GetKeyCount(&count), S_OK);
  BString key;
  for (uint32_t i = 0; i < count; ++i) {
    EXPECT_EQ(words->GetKeyText(i, key.Out()), S_OK);
    keys.push_back(key.Str());
  }
  // The number of words is the first key that must not exist.
  EXPECT_EQ(words->GetKeyText(count, key.Out()), E_FAIL);
  return keys;
}

// Words that differ only in case are one word, kept as it came first: "Ab" stays, "ab" and "aB"
// are dropped. The rest is sorted by character codes, where capitals come before small letters:
// AD, Ab, Zoo, aC.
TEST(MemoryDictionary, HoldsEachWordOnceInAnyCase) {
  const char16_t* const words[] = {u"aC", u"Ab", u"AD", u"ab", u"Zoo", u"aB"};
  // Gets for each key the index of its word in the input. Key 0 is "AD", which is words[2]. It
  // needs room for as many entries as there are words, as those left over by duplicates are set to
  // kNoId.
  uint32_t positions[6];
  ComPtr<IDictionary> dictionary;
  ASSERT_EQ(CreateMemoryDictionary(words, 6, positions, dictionary.Out()), S_OK);
  EXPECT_THAT(Keys(*dictionary), ElementsAre(u"AD", u"Ab", u"Zoo", u"aC"));
  EXPECT_THAT(positions, ElementsAre(2, 1, 4, 0, kNoId, kNoId));

  ComPtr<ISearchStrategy> exact;
  ASSERT_EQ(CreateExactStrategy(exact.Out()), S_OK);
  for (uint32_t i = 0; i < 4; ++i) {
    // Goes from the key to the word and back: the word at positions[i] must lead to the key i and
    // to no other.
    const String word = words[positions[i]];
    ComPtr<IFindResult> found;
    ASSERT_EQ(dictionary.As<IDictionaryEx>()->Find(word.c_str(), static_cast<uint32_t>(word.size()),
                                                   exact.Get(), found.Out()),
              S_OK);
    uint32_t key = kNoId;
    EXPECT_EQ(found->Next(&key), S_OK);
    EXPECT_EQ(key, i);
    EXPECT_EQ(found->Next(&key), S_FALSE);
  }
  // No words at all and no array are told apart by the code.
  EXPECT_EQ(CreateMemoryDictionary(words, 0, positions, dictionary.Out()), E_FAIL);
  EXPECT_EQ(CreateMemoryDictionary(nullptr, 0, positions, dictionary.Out()), E_INVALIDARG);
}

// ---- Sharing -----------------------------------------------------------------------------------

TEST_F(DataManager, IsSharedWhileSomeoneHoldsIt) {
  ComPtr<IDataManager> first, second, other;
  ASSERT_EQ(GetSharedDataManager(source_, u"towns", first.Out()), S_OK);
  ASSERT_EQ(GetSharedDataManager(source_, u"towns", second.Out()), S_OK);
  // Keys are compared with their case, so this is an index of its own, and holding it does not
  // keep the one for "towns" open.
  ASSERT_EQ(GetSharedDataManager(source_, u"Towns", other.Out()), S_OK);
  EXPECT_EQ(first, second);
  EXPECT_NE(first, other);
  first.Reset();
  // While second still holds the index, asking again must not open a single file. Once both are
  // released, the same key has to read the files anew.
  const int opened = towns_.storage->opened;
  ASSERT_EQ(GetSharedDataManager(source_, u"towns", first.Out()), S_OK);
  EXPECT_EQ(first, second);
  EXPECT_EQ(towns_.storage->opened, opened);
  first.Reset();
  second.Reset();
  ASSERT_EQ(GetSharedDataManager(source_, u"towns", first.Out()), S_OK);
  EXPECT_GT(towns_.storage->opened, opened);
}

// Whether all ten records of a town come back.
bool FindsATown(IOrimundSearch& search, uint32_t key) {
  ComPtr<ISearchResult> rows;
  const CGGSDHit hit = {.id = key};
  // A search may have been used before, so Reset comes first. With a single key, the first batch
  // has all the records.
  if (search.Reset() != S_OK || search.AddCondition({&hit, 1}, 0) || search.Prepare() != S_OK ||
      search.FindNext() != S_OK || search.GetResult(nullptr, rows.Out()) != S_OK) {
    return false;
  }
  uint32_t count = 0, first = 0;
  for (ComPtr<IDatabaseRecord> row; rows->Next(row.Out()) == S_OK; ++count) {
    const char16_t* name = nullptr;
    uint32_t id = 0;
    if (row->GetRecordId(&id) != S_OK || row->GetFieldValue(0, &name) != S_OK) return false;
    if (count == 0) first = id;
    // The key need not be the number of the town, so the first record tells which town it is. If
    // that is 7, the others must be 57, 107 and so on up to 457, all named "Town 7".
    if (id != first + 50 * count || Format("Town %u", first) != name) return false;
  }
  return count == 10;
}

// Each holds it for a moment only, so that its last release often meets the next call.
TEST_F(DataManager, IsSharedByThreads) {
  // Raised by eight threads, hence atomic.
  std::atomic<int> failures = 0;
  const auto run = [&] {
    for (int round = 0; round < 100; ++round) {
      ComPtr<IDataManager> index, again;
      ComPtr<IOrimundSearch> search;
      // The second call comes while the first result is still held, so both must be the same
      // object whatever the other threads do. Both are released at the end of the round.
      const bool done = GetSharedDataManager(source_, u"towns", index.Out()) == S_OK &&
                        GetSharedDataManager(source_, u"towns", again.Out()) == S_OK &&
                        index == again && index->CreateSearch(nullptr, search.Out()) == S_OK &&
                        FindsATown(*search, static_cast<uint32_t>(round) % 50);
      if (!done) ++failures;
    }
  };
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) threads.emplace_back(run);
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(failures, 0);
}

}  // namespace

}  // namespace Vrel
