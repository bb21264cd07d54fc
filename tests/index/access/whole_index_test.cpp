// From records to a locator's file, and back out of it as the engine reads it.
//
// VREL_TEST_RECORDS=200000 takes more records than a quick test does.

#include <gtest/gtest.h>
#include <unistd.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <functional>
#include <map>
#include <random>
#include <thread>

#include "full_disk.h"
#include "in_child.h"
#include "index/access/data_manager.h"
#include "index/search/search_strategies.h"
#include "index/structures/spatial/spatial_index_desc.h"
#include "index/writers/build_steps.h"
#include "interfaces/engine/plugins/primitive_shape.h"
#include "interfaces/index/search/database_record.h"
#include "interfaces/index/search/orimund_search.h"
#include "made_records.h"
#include "memory_storage.h"
#include "module/core/basic_enumerator.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/geometry/geometry.h"
#include "storage/container_fixture.h"
#include "storage/index-files/compound_file_factory.h"
#include "storage/locator/directory.h"
#include "storage/test_tracker.h"
#include "storage_file.h"
#include "temp_folder.h"
#include "test_definition.h"

namespace Vrel {

namespace {

using Ids = std::vector<uint32_t>;
// Damage counts pages of this size in the finished file, so writer and damage must use the same
// number.
constexpr int32_t kSegment = 4096;  // small, so that most bytes of a storage count

// The numbers are positions in kFields and in the values of each record, and the searches pass
// them on as field numbers, so both lists must keep the same order.
enum Field : uint32_t { kStreet, kCity, kShape, kZip, kNumber, kNote };
const StringArray kFields = {u"Street", u"City", u"Shape", u"Zip", u"Number", u"Note"};

// Many records stand in one place, a tenth of a degree wide at most.
MadeRecord MakeAddress(uint32_t record) {
  static constexpr std::u16string_view kStreets[] = {u"Main Street", u"Улица Мира", u"東京",
                                                     u"Ελλάδος"};
  // The product wraps at 32 bits and the shift leaves 24 of them, so neighbouring records get
  // values far apart, and a record number gives the same address on each run. Record 1 gives
  // 10368889, hence street 89 ("Улица Мира 89"), no city, code 00041, number 889 and a point at x
  // 33, y 1.
  const uint32_t mixed = record * 2654435761u >> 8;
  const uint32_t street = mixed % 997;
  const double x = mixed % 89, y = record % 41;
  MadeRecord made = {
      {street % 13 ? Format(u"%s %u", kStreets[street % 4], street) : u"",
       record / 300 % 5 ? Format(u"City %u", record / 300) : u"", u"", Format(u"%05u", mixed % 301),
       Format(u"%u", mixed % 2000), record % 3 ? Format(u"note \U0001F600 %u", record) : u""},
      {true, {}, {}, {}}};
  // Records whose number is a multiple of 4 keep the null shape. In the other kinds the first
  // point lies at x, y or at most 0.1 from it on each axis, which ExpectNeighbours relies on.
  if (record % 4 == 1) made.shape = PointShape(x, y);
  if (record % 4 == 2) made.shape = PartsShape({{{x, y}, {x + 0.1, y}}, {{x, y + 0.1}, {x, y}}});
  if (record % 4 == 3) {  // two squares with one centre
    const double half = record % 8 == 3 ? 0.05 : 0.1;
    made.shape = PartsShape({{{x - half, y - half},
                              {x - half, y + half},
                              {x + half, y + half},
                              {x + half, y - half},
                              {x - half, y - half}}});
  }
  return made;
}

struct WholeIndex : testing::Test {
  static std::vector<MadeRecord> MakeAddresses(uint32_t count) {
    std::vector<MadeRecord> records;
    for (uint32_t i = 0; i < count; ++i) records.push_back(MakeAddress(i));
    return records;
  }

  // All steps of a build, up to the file on the disk or another storage. A failure tells which step
  // it was and what it met.
  testing::AssertionResult Build(const std::vector<MadeRecord>& records, bool wide = false,
                                 const BuildTracker& tracker = {},
                                 LE::IFileStorageOpener* storage = nullptr) {
    const auto files = MakeEngineObject<CCompoundFileFactory>();
    const auto file = MakeObject<StorageFile>(path, "wb", kSegment);
    const auto spatial_indexes = MakeObject<LE::BasicEnumerator<IUnknownEnum>>();
    spatial_indexes->Add(MakeObject<LE::SpatialIndexDesc>(kCity, u"City", 360, 180));
    const auto source = MakeEngineObject<MadeRecords>(ToWide(folder.Native()), kFields, records);
    auto builder = MakeEngineObject<CGGIdxBuilder>();
    const StringArray city_street = {u"City", u"Street"}, zip_street = {u"Zip", u"Street"};
    // The steps run from top to bottom. Keys are made for streets first and cities second, and
    // StreetSearch takes dictionary 0 for streets and 1 for cities, so a new order here has to be
    // followed there.
    const std::pair<const char*, std::function<void()>> steps[] = {
        {"open the storage", [&] { files->Init(storage ? storage : file.Get()); }},
        {"read all records",
         [&] { builder->Init(source, files, folder / u"build", {.wide = wide}, tracker); }},
        {"store the fields", [&] { StoreDataFieldsInfo(*builder); }},
        {"store the shapes", [&] { StoreShapes(*builder); }},
        {"keys of streets", [&] { BuildL1Dictionaries(*builder, u"Street", {}, u" "); }},
        {"keys of cities", [&] { BuildL1Dictionaries(*builder, u"City"); }},
        {"keys of postal codes", [&] { BuildL1Dictionaries(*builder, u"Zip"); }},
        {"records of cities", [&] { BuildL1Relationship(*builder, u"City"); }},
        {"records of cities with streets", [&] { BuildL2Relationship(*builder, city_street); }},
        {"records of codes with streets", [&] { BuildL2Relationship(*builder, zip_street); }},
        {"values of records", [&] { BuildReverseRelationship(*builder, kFields); }},
        {"spatial index", [&] { BuildSpatialIndex(*builder, spatial_indexes); }}};
    SetLastError(0);
    testing::AssertionResult result = testing::AssertionSuccess();
    for (const auto& [name, step] : steps) {
      if (Try(step)) continue;
      result = testing::AssertionFailure()
               << "Step \"" << name << "\" failed with error " << LastError() << "; the disk has "
               << std::filesystem::space(folder.Native()).available << " bytes left.";
      break;
    }
    builder.Reset();
    // Commit runs after a failed step too, and the tests for cancelled builds and full disks want
    // such a file to be refused. Its own failure is reported only when all steps went well, so the
    // message names what went wrong first.
    if (const HRESULT hr = StatusOf([&] { files->Commit(); }); Failed(hr) && result) {
      result = testing::AssertionFailure() << "Commit failed. " << ToUtf8(ReasonOf(hr));
    }
    return result;
  }

  // Hands back the status as it is, since several tests want opening to fail. The definition and
  // the file leave scope on return, so what the manager needs of them later it must hold itself.
  HRESULT Open(IDataManager** out, LE::IFileStorageOpener* storage = nullptr) const {
    const auto definition = MakeObject<TestDefinition>();
    const auto file = MakeObject<StorageFile>(path, "rb");
    return CreateDataManager(
        {.definition = definition.Get(), .storage = storage ? storage : file.Get()}, out);
  }

  // Declared before path, because members are initialized in this order and path is made from the
  // folder.
  TempFolder folder;
  String path = folder / u"Town.lox";
};

// ---- Reading it back ---------------------------------------------------------------------------

class Reader {
 public:
  // The records are kept by reference and must outlive the reader. The search belongs to this
  // reader alone, while the index may be shared. Dictionaries are filed by the field they report,
  // not by their number.
  Reader(const std::vector<MadeRecord>& records, IDataManager* index)
      : records_(records), index_(index) {
    EXPECT_EQ(index_->CreateSearch(nullptr, search_.Out()), S_OK);
    EXPECT_EQ(CreateExactStrategy(exact_.Out()), S_OK);
    uint32_t count = 0;
    EXPECT_EQ(index_->GetDictionaryCount(&count), S_OK);
    for (uint32_t i = 0, field = 0; i < count; ++i) {
      ComPtr<IDictionary> dictionary;
      EXPECT_EQ(index_->GetDictionary(i, dictionary.Out()), S_OK);
      EXPECT_EQ(dictionary->GetField(&field), S_OK);
      dictionaries_[field] = dictionary.As<IDictionaryEx>();
    }
  }

  void ExpectAllRows() {
    ComPtr<ISearchResult> rows;
    ASSERT_EQ(index_->GetAllRecords(rows.Out()), S_OK);
    const Ids ids = Read(*rows);
    ASSERT_EQ(ids.size(), records_.size());
    for (uint32_t i = 0; i < ids.size(); ++i) ASSERT_EQ(ids[i], i);
  }

  // That the search finds those records that have the same values there.
  void ExpectAlike(uint32_t record, const std::vector<Field>& fields) {
    const StringArray& values = records_[record].values;
    Ids expected, found;
    for (uint32_t i = 0; i < records_.size(); ++i) {
      if (std::ranges::all_of(fields,
                              [&](Field f) { return records_[i].values[f] == values[f]; })) {
        expected.push_back(i);
      }
    }
    ASSERT_EQ(search_->Reset(), S_OK);
    for (Field field : fields) {
      ASSERT_TRUE(AddKey(field, values[field])) << record << " " << field;
    }
    ASSERT_EQ(search_->Prepare(), S_OK);
    while (search_->FindNext() == S_OK) {
      ComPtr<ISearchResult> rows;
      ASSERT_EQ(search_->GetResult(nullptr, rows.Out()), S_OK);
      std::ranges::copy(Read(*rows), std::back_inserter(found));
    }
    // Only sorted numbers are compared, so the order of rows and batches is free. Doubles are not
    // removed, so a row that is found twice fails the test.
    std::ranges::sort(found);
    EXPECT_EQ(found, expected) << record << " " << fields.size();
  }

  // Made addresses stand on whole numbers, and their shapes reach at most 0.1 from there on each
  // axis. Around such a place, 0.4 takes in the shapes that stand there and leaves out the next
  // place, whose shapes are at least 0.9 away, so a look at first points is enough to tell the
  // expected rows.
  void ExpectNeighbours(double x, double y) {
    Ids expected;
    for (uint32_t i = 0; i < records_.size(); ++i) {
      const SShpSourceShape& shape = records_[i].shape;
      if (!shape.is_null && std::hypot(shape.points[0].x - x, shape.points[0].y - y) < 0.4) {
        expected.push_back(i);
      }
    }
    const double point[] = {x, y};
    ComPtr<ISearchResult> rows;
    ASSERT_EQ(search_->FindNear(point, 0.4, rows.Out()), S_OK);
    Ids found = Read(*rows);
    std::ranges::sort(found);
    EXPECT_EQ(found, expected) << x << " " << y;
  }

 private:
  // Empty texts are searched, but never matched.
  bool AddKey(Field field, const String& text) {
    ComPtr<IFindResult> found;
    const uint32_t length = static_cast<uint32_t>(text.size());
    std::vector<CGGSDHit> keys;
    // The field must have a dictionary, as those in kSearches do: Build makes keys for streets,
    // cities and codes.
    if (dictionaries_[field]->Find(text.c_str(), length, exact_.Get(), found.Out()) != S_OK) {
      return false;
    }
    for (uint32_t key; found->Next(&key) == S_OK;) keys.push_back({.id = key});
    return search_->AddCondition(keys, field) == S_OK;
  }

  // The rows' records. Each must have the values and the shape that went in.
  Ids Read(ISearchResult& rows) {
    Ids ids;
    for (ComPtr<IDatabaseRecord> row; rows.Next(row.Out()) == S_OK;) {
      uint32_t id = 0;
      EXPECT_EQ(row->GetRecordId(&id), S_OK);
      ids.push_back(id);
      const MadeRecord& made = records_.at(id);
      for (uint32_t field = 0; field < kFields.size(); ++field) {
        const char16_t* value = nullptr;
        if (field == kShape) continue;
        EXPECT_EQ(row->GetFieldValue(field, &value), S_OK);
        EXPECT_EQ(String(ViewOf(value)), made.values[field]);
      }
      ExpectShape(*row, made.shape);
    }
    return ids;
  }
  static void ExpectShape(IDatabaseRecord& row, const SShpSourceShape& made) {
    ComPtr<IPrimitiveShape> shape;
    bool is_empty = false;
    uint32_t parts = 0, points = 0;
    ASSERT_EQ(row.GetShape(0, shape.Out()), S_OK);
    ASSERT_EQ(shape->IsEmpty(&is_empty), S_OK);
    ASSERT_EQ(is_empty, made.is_null);
    if (is_empty) return;
    ASSERT_EQ(shape->GetPartCount(&parts), S_OK);
    ASSERT_EQ(shape->GetPointCount(0, &points), S_OK);
    ASSERT_EQ(parts, made.parts.size());
    ASSERT_EQ(points, made.points.size());
    Ids first_points(parts);
    std::vector<double> xy(2 * points);
    ASSERT_EQ(shape->GetPoints(first_points.data(), xy.data(), nullptr, nullptr), S_OK);
    for (uint32_t i = 0; i < points; ++i) {
      ASSERT_NEAR(xy[2 * i], made.points[i].x, 1e-5);
      ASSERT_NEAR(xy[2 * i + 1], made.points[i].y, 1e-5);
    }
  }

  const std::vector<MadeRecord>& records_;
  const ComPtr<IDataManager> index_;
  ComPtr<IOrimundSearch> search_;
  ComPtr<ISearchStrategy> exact_;
  std::map<uint32_t, ComPtr<IDictionaryEx>> dictionaries_;
};

const std::vector<Field> kSearches[] = {{kCity}, {kStreet}, {kCity, kStreet}, {kZip, kStreet}};

TEST_F(WholeIndex, GivesAnotherProcessWhatWentIn) {
  const char* const wanted = std::getenv("VREL_TEST_RECORDS");
  const std::vector<MadeRecord> records = MakeAddresses(wanted ? std::atoi(wanted) : 3000);
  for (const bool wide : {false, true}) {
    ASSERT_TRUE(Build(records, wide));
    // The outcome leaves the child as a number: 2 when the index does not open, 1 when an
    // expectation failed, 0 when all held. Failures noted in the child are not in the parent's own
    // record, so the number has to carry them.
    const int result = InChild(false, [&] {
      ComPtr<IDataManager> index;
      if (Open(index.Out()) != S_OK) return 2;
      Reader reader(records, index.Get());
      reader.ExpectAllRows();
      for (uint32_t i = 0; i < 20; ++i) {
        const uint32_t record = i * 7919 % static_cast<uint32_t>(records.size());
        for (const auto& fields : kSearches) reader.ExpectAlike(record, fields);
        reader.ExpectNeighbours(i * 3 % 89, i);
      }
      return HasFailure() ? 1 : 0;
    });
    EXPECT_EQ(result, 0);
  }
}

// With caches that hold next to nothing, and others of any size.
TEST_F(WholeIndex, AnswersThreadsAtOnce) {
  const std::vector<MadeRecord> records = MakeAddresses(2500);
  ASSERT_TRUE(Build(records));
  ComPtr<IDataManager> index;
  ASSERT_EQ(Open(index.Out()), S_OK);
  std::vector<std::thread> threads;
  for (uint32_t thread = 0; thread < 6; ++thread) {
    threads.emplace_back([&, thread] {
      Reader reader(records, index.Get());
      for (uint32_t i = 0; i < 12; ++i) {
        // 7919 shares no factor with 2500, so the 72 pairs of thread and step give 72 different
        // records.
        const uint32_t record = (thread * 12 + i) * 7919 % 2500;
        for (const auto& fields : kSearches) reader.ExpectAlike(record, fields);
        reader.ExpectNeighbours(record % 89, i);
        // Changes the budget of the shared index while other threads may be in the middle of a
        // search. The value is ((thread * i) % 5) * 100, from 0 to 400: thread 3 at step 4 sets
        // 200, and threads 0 and 5 set 0 each time.
        index->SetMemoryBudget(static_cast<int32_t>(thread * i % 5 * 100));
      }
      reader.ExpectAllRows();
    });
  }
  for (std::thread& thread : threads) thread.join();
}

// ---- Records of every kind ---------------------------------------------------------------------

TEST_F(WholeIndex, MayHoldLittleOrLongTexts) {
  // In street and city, longer and longest share their first 100,000 letters and differ only after
  // them, so a comparison that stops early would mix them up.
  const String line(100'000, u'ж');
  const MadeRecord empty = {{u"", u"", u"", u"", u"0", u""}, {true, {}, {}, {}}};
  const MadeRecord full = {{u"A", u"B", u"", u"C", u"1", u"D"}, PointShape(1, 2)};
  const MadeRecord longer = {{line + u"a", line + u" b", u"", line, u"2", line}, PointShape(1, 2)};
  const MadeRecord longest = {{line + u"b", line + u" c", u"", line, u"2", line + line},
                              PointShape(180, 90)};
  const MadeRecord odd = {{u"\xD800", u"\xFFFF\x1C", u"", u"-\x1F", u"0", u" \xDC00\t\r"},
                          PointShape(-180, -90)};
  // The first list has no records at all: the build must still succeed, the index must open, and
  // all questions must find nothing.
  const std::vector<MadeRecord> lists[] = {
      {},
      {empty},
      {full},
      {full, full, full},
      {empty, empty, empty, full},
      {longer, full, longest},
      {odd, full},
  };
  for (const std::vector<MadeRecord>& records : lists) {
    SCOPED_TRACE(&records - lists);
    ASSERT_TRUE(Build(records));
    ComPtr<IDataManager> index;
    ASSERT_EQ(Open(index.Out()), S_OK);
    Reader reader(records, index.Get());
    reader.ExpectAllRows();
    for (uint32_t i = 0; i < records.size(); ++i) {
      for (const auto& fields : kSearches) reader.ExpectAlike(i, fields);
    }
    reader.ExpectNeighbours(1, 2);
  }
}

// ---- Damage ------------------------------------------------------------------------------------

// What an index answers, by question: values and shapes of the rows that some searches find. A call
// that fails gives no answer.
class Answers {
 public:
  // Asks everything at once and files the results in by_question under keys such as "exact 0 row 0
  // shape", for search, batch, row and item. The same question has the same key for each index, so
  // the answers of a damaged one can be compared with those of a sound one.
  explicit Answers(IDataManager& index) : index_(index) {
    ComPtr<ISearchResult> rows;
    if (index.GetAllRecords(rows.Out()) == S_OK) ReadRows("all", *rows);
    if (index.CreateSearch(nullptr, search_.Out()) != S_OK) return;
    EXPECT_EQ(search_->Reset(), S_OK);
    const double point[] = {5, 5};
    if (search_->FindNear(point, 3, rows.Out()) == S_OK) ReadRows("square", *rows);
    EXPECT_EQ(CreateExactStrategy(exact_.Out()), S_OK);
    EXPECT_EQ(CreateSoundexLikeStrategy(nullptr, nullptr, alike_.Out()), S_OK);
    uint32_t count = 0;
    index.GetDictionaryCount(&count);
    for (uint32_t i = 0; i < count; ++i) ReadKeys(i);
    Search("exact", *exact_, {{kCity, u"City 1"}, {kStreet, u"Main Street 396"}});
    Search("alike", *alike_, {{kStreet, u"Main Stret 4"}, {kZip, u"00120"}});
    Search("street", *alike_, {{kStreet, u"Main Street 44"}});
    search_->SetLocation(5, 5);
    Search("nearest", *exact_, {{kCity, u"City 1"}});
  }

  std::map<std::string, std::string> by_question;

 private:
  struct Condition {
    Field field;
    std::u16string_view text;
  };

  void Answer(const std::string& question, HRESULT hr, const std::string& answer) {
    if (hr == S_OK) by_question[question] = answer;
  }

  void ReadKeys(uint32_t number) {
    const std::string question = "dictionary " + std::to_string(number);
    ComPtr<IDictionary> dictionary;
    uint32_t field = 0, count = 0;
    if (index_.GetDictionary(number, dictionary.Out()) != S_OK) return;
    Answer(question, dictionary->GetField(&field), std::to_string(field));
    dictionaries_[field] = dictionary;
    const auto keys = dictionary.As<IDictionaryEx>();
    Answer(question + " keys", keys->GetKeyCount(&count), std::to_string(count));
    // The step spreads about ten keys over the dictionary: with 25 keys it is 3, which reads keys
    // 0, 3, 6 and so on up to 24. The added 1 keeps the step from being 0 when there are fewer
    // than ten keys.
    for (uint32_t key = 0; key < count; key += count / 10 + 1) {
      BString text;
      const HRESULT hr = keys->GetKeyText(key, text.Out());
      Answer(question + " key " + std::to_string(key), hr, ToUtf8(text.Str()));
    }
  }

  void Search(const std::string& question, ISearchStrategy& strategy,
              const std::vector<Condition>& conditions) {
    std::vector<DictionaryMatch> matches;
    for (const auto& [field, text] : conditions) {
      const ComPtr<IDictionary>& dictionary = dictionaries_[field];
      // A damaged index may lack the dictionary of a field, and the lookup above then yields a
      // null pointer. Without a dictionary or a match the question stays unanswered.
      if (!dictionary ||
          dictionary->Match(text.data(), static_cast<uint32_t>(text.size()), nullptr, false,
                            &strategy, false, &matches) != S_OK ||
          matches.empty()) {
        return;
      }
      search_->AddCondition(matches[0].keys, field);
    }
    if (search_->Prepare() == S_OK) {
      // The limits of 10 batches here and 30 rows in ReadRows bound the work, even if damage made
      // an index report rows without end.
      for (int batch = 0; batch < 10 && search_->FindNext() == S_OK; ++batch) {
        const std::string number = question + ' ' + std::to_string(batch);
        ComPtr<ISearchResult> rows;
        if (search_->GetResult(nullptr, rows.Out()) == S_OK) ReadRows(number, *rows);
      }
    }
    search_->Reset();
  }

  void ReadRows(const std::string& question, ISearchResult& rows) {
    ComPtr<IDatabaseRecord> row;
    for (int number = 0; number < 30 && rows.Next(row.Out()) == S_OK; ++number) {
      const std::string place = question + " row " + std::to_string(number) + ' ';
      uint32_t id = 0;
      Answer(place, row->GetRecordId(&id), std::to_string(id));
      for (uint32_t field = 0; field < kFields.size(); ++field) {
        const char16_t* value = nullptr;
        const HRESULT hr = row->GetFieldValue(field, &value);
        Answer(place + std::to_string(field), hr, ToUtf8(ViewOf(value)));
      }
      ComPtr<IPrimitiveShape> shape;
      uint32_t parts = 0, points = 0;
      if (row->GetShape(0, shape.Out()) != S_OK || shape->GetPartCount(&parts) != S_OK ||
          shape->GetPointCount(0, &points) != S_OK) {
        continue;
      }
      Ids first_points(parts);
      // Widened before it is doubled: a damaged count of 0x80000000 would wrap to 0 in 32 bits and
      // leave GetPoints a buffer without room.
      std::vector<double> xy(2 * size_t{points});
      const HRESULT hr = shape->GetPoints(first_points.data(), xy.data(), nullptr, nullptr);
      std::string answer;
      for (double value : xy) answer += std::to_string(value) + ' ';
      Answer(place + "shape", hr, answer);
    }
  }

  IDataManager& index_;
  ComPtr<IOrimundSearch> search_;
  ComPtr<ISearchStrategy> exact_, alike_;
  std::map<uint32_t, ComPtr<IDictionary>> dictionaries_;
};

// The remainder of a round by this number picks the kind in Damage, and the test takes its other
// choices from the quotient, so a new kind needs a higher number here.
constexpr uint32_t kDamages = 7;  // kinds

// Cuts a storage file or changes it somewhere, each round in its own way. True when it was cut.
bool Damage(std::string* bytes, uint32_t round) {
  constexpr size_t kDirectory = 4096, kFirstPage = kDirectory + 8;
  std::mt19937 random(round);
  const auto any_page = [&] {
    // Page starts are 4104, 8200, 12296 and so on, and a shorter rest at the end is never drawn.
    // The file must hold at least one whole page, or the remainder would be taken by zero.
    return kFirstPage + random() % ((bytes->size() - kFirstPage) / kSegment) * kSegment;
  };
  // Most damage is noticed where a component begins, so half of it is done there.
  const auto any_place = [&]() -> size_t {
    const uint32_t kind = random() % 8;
    return kind == 0  ? random() % kFirstPage
           : kind < 4 ? any_page() + random() % 64
                      : random() % bytes->size();
  };
  switch (round % kDamages) {
    case 0:
      // The new length is below the old one, down to 0. Only this kind reports a cut, after which
      // the test compares answers even without check sums.
      bytes->resize(random() % bytes->size());
      return true;
    case 1:
      (*bytes)[any_place()] ^= static_cast<char>(1 << random() % 8);
      break;
    case 2:
      for (int left = random() % 20 + 1; left > 0; --left) {
        (*bytes)[any_place()] = static_cast<char>(random());
      }
      break;
    case 3: {  // a number of 32 bits that is much too large or small
      constexpr uint32_t kNumbers[] = {0, 1, 0x7FFFFFFF, 0x80000000, 0xFFFFFFF0, 0xFFFFFFFF};
      size_t place = std::min(any_place(), bytes->size() - 4);
      // From the first page on, the place is rounded down to a multiple of 4, so 4107 becomes
      // 4104. The number then falls on a step of four bytes and not across two of them.
      if (place >= kFirstPage) place = place / 4 * 4;
      std::memcpy(bytes->data() + place, &kNumbers[random() % std::size(kNumbers)], 4);
      break;
    }
    case 4:
      std::memset(bytes->data() + any_page(), 0, kSegment);
      break;
    case 5: {  // one component ends too early
      LE::Directory directory;
      directory.Load(bytes->substr(0, kDirectory), true);
      LE::Directory::Item& item = directory.items[random() % directory.items.size()];
      // The new length lies between 0 and one less than the old. An empty component is left alone,
      // since a remainder by 0 is undefined.
      if (item.length > 0) item.length = random() % item.length;
      const std::string image = directory.Save(true);
      bytes->replace(0, image.size(), image);
      break;
    }
    default: {
      char* const page = bytes->data() + any_page();
      std::swap_ranges(page, page + kSegment, bytes->data() + any_page());
    }
  }
  return false;
}

// VREL_TEST_DAMAGES=0-20000 takes more rounds than a quick test does, and shows the one it is at.
TEST_F(WholeIndex, SurvivesDamageAnywhere) {
  uint32_t first = 0, end = 300;
  const char* const wanted = std::getenv("VREL_TEST_DAMAGES");
  if (wanted) {
    ASSERT_EQ(std::sscanf(wanted, "%u-%u", &first, &end), 2);
  }
  struct {
    bool wide;
    std::string sound;
    std::map<std::string, std::string> answers;
  } ways[] = {{false, {}, {}}, {true, {}, {}}};
  for (auto& way : ways) {
    ASSERT_TRUE(Build(MakeAddresses(700), way.wide));
    way.sound = FileBytes(path);
    ComPtr<IDataManager> index;
    ASSERT_EQ(Open(index.Out()), S_OK);
    way.answers = Answers(*index).by_question;
    // Each kind of search has to answer on the sound file, or the comparison below could pass with
    // nothing to compare. Row 29 is the last that ReadRows takes.
    for (const char* row : {"all row 29", "square row 0", "exact 0 row 0", "alike 0 row 0",
                            "street 0 row 0", "nearest 0 row 0"}) {
      EXPECT_TRUE(way.answers.contains(row + std::string(" shape"))) << row;
    }
  }
  uint32_t opened = 0;
  for (uint32_t round = first; round < end; ++round) {
    SCOPED_TRACE(round);
    if (wanted) std::fprintf(stderr, "\r%u", round);
    // Armed anew in each round. A round that takes longer ends the process by SIGALRM, so an
    // endless loop shows up as a failure.
    alarm(20);  // seconds
    // The quotient round / 7 picks the other settings, so 28 rounds run through all combinations.
    // Round 40 has kind 5, the wide file and no check sums; round 47 has kind 5, the other file
    // and check sums.
    auto& way = ways[round / kDamages % 2];
    std::string bytes = way.sound;
    // Half of the files have no check sums, as other systems write them.
    const bool has_sums = round / kDamages / 2 % 2 == 1;
    // Zeros over the mark keep the length and all positions. If the mark were not there, replace
    // would throw for the position npos, and the round would not run with sums unnoticed.
    if (!has_sums) bytes.replace(bytes.find("SUMS"), 4, 4, '\0');
    const bool is_cut = Damage(&bytes, round);
    WriteBytes(path, bytes);
    ComPtr<IDataManager> index;
    if (Open(index.Out()) != S_OK) continue;
    if (!has_sums) ++opened;
    const Answers answers(*index);
    const bool is_written_so =
        round % kDamages == 5;  // a directory that was saved with other lengths
    // What gets past here must answer as the sound file did or not at all: files that were cut,
    // and files with check sums unless their directory was rewritten. The others may answer
    // wrongly and only have to come through the questions.
    if (!is_cut && (!has_sums || is_written_so)) continue;
    for (const auto& [question, answer] : answers.by_question) {
      // A question that the sound file did not answer yields an empty text here, so an answer with
      // any content fails.
      ASSERT_EQ(answer, way.answers[question]) << question;
    }
  }
  alarm(0);
  // Half of the rounds have no check sums, and about a quarter of those have to open, which is
  // more than 37 for 300 rounds. Otherwise hardly any damaged file would be asked.
  EXPECT_GT(opened, (end - first) / 8);
  // Linux gives the peak in KiB, so the limit is 1 GiB. It is the peak of the whole process and
  // would reveal memory taken by a damaged count.
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  EXPECT_LT(usage.ru_maxrss, 1 << 20) << "KiB";
}

// ---- A disk that does not answer
// -----------------------------------------------------------------

// A search for streets in a city, with everything that it reads.
class StreetSearch {
 public:
  // Dictionary 0 must be the streets and 1 the cities, in the order in which Build makes their
  // keys.
  explicit StreetSearch(IDataManager& index) {
    EXPECT_EQ(index.CreateSearch(nullptr, search_.Out()), S_OK);
    EXPECT_EQ(CreateSoundexLikeStrategy(nullptr, nullptr, alike_.Out()), S_OK);
    EXPECT_EQ(index.GetDictionary(0, streets_.Out()), S_OK);
    EXPECT_EQ(index.GetDictionary(1, cities_.Out()), S_OK);
  }

  // E_FAIL when nothing matches.
  HRESULT Find(const XYExtent* near, std::u16string_view street, std::string* rows) {
    // With near, the search goes by city from a corner of the area, the area is passed to
    // GetResult, and street is not used. Without it, both city and street are conditions. After a
    // failure rows may hold part of an answer.
    rows->clear();
    return Guard([&] {
      Check(search_->Reset());
      if (near) Check(search_->SetLocation(near->x_min, near->y_min));
      AddMatches(*cities_, kCity, u"City 1");
      if (!near) AddMatches(*streets_, kStreet, street);
      Check(search_->Prepare());
      const auto area = near ? CreateObject<IEnvelope>(kEnvelopeClass) : nullptr;
      if (near) Check(area->SetBounds(near->x_min, near->y_min, near->x_max, near->y_max));
      while (IsThere(search_->FindNext())) {
        ComPtr<ISearchResult> batch;
        Check(search_->GetResult(area.Get(), batch.Out()));
        ReadRows(*batch, rows);
      }
    });
  }

 private:
  void AddMatches(IDictionary& dictionary, Field field, std::u16string_view text) {
    std::vector<DictionaryMatch> matches;
    Check(dictionary.Match(text.data(), static_cast<uint32_t>(text.size()), nullptr, false,
                           alike_.Get(), false, &matches));
    if (matches.empty()) throw StatusError{E_FAIL};
    Check(search_->AddCondition(matches[0].keys, field));
  }
  static void ReadRows(ISearchResult& batch, std::string* rows) {
    for (ComPtr<IDatabaseRecord> row;;) {
      const HRESULT hr = batch.Next(row.Out());
      // Next reports the end of a batch as E_FAIL, so that status ends the loop quietly, while all
      // others go on to Check.
      if (hr == E_FAIL) return;
      Check(hr);
      uint32_t id = 0, points = 0;
      Check(row->GetRecordId(&id));
      rows->append(std::to_string(id));
      for (uint32_t field = 0; field < kFields.size(); ++field) {
        const char16_t* value = nullptr;
        Check(row->GetFieldValue(field, &value));
        rows->append(ToUtf8(ViewOf(value)));
      }
      ComPtr<IPrimitiveShape> shape;
      Check(row->GetShape(0, shape.Out()));
      Check(shape->GetPointCount(0, &points));
      rows->append(std::to_string(points));
    }
  }

  ComPtr<IOrimundSearch> search_;
  ComPtr<ISearchStrategy> alike_;
  ComPtr<IDictionary> streets_, cities_;
};

// One read after the other fails. Each time the search must say so, or find everything, and then
// find everything once reads work again.
TEST_F(WholeIndex, NeverTakesAFailedReadForTheEnd) {
  const auto storage = MakeObject<MemoryStorageOpener>();
  ASSERT_TRUE(Build(MakeAddresses(20000), false, {}, storage.Get()));
  const XYExtent near = {5, 5, 8, 8};
  for (const XYExtent* area : {static_cast<const XYExtent*>(nullptr), &near}) {
    std::string expected;
    int failed = 0;
    // The first pass, with -1, gives the expected rows with all reads working. The passes after it
    // allow 0, 1, 2 and more reads before one fails, until a search ends without reaching the
    // failing read.
    for (int good_reads = -1;; ++good_reads) {
      SCOPED_TRACE(good_reads);
      ComPtr<IDataManager> index;
      // Opened anew in each pass, while reads still work, so that nothing kept from the pass
      // before can hide a read, and only the search meets the failure.
      ASSERT_EQ(Open(index.Out(), storage.Get()), S_OK);
      StreetSearch search(*index);
      std::string rows;
      index->SetMemoryBudget(0);
      storage->good_reads = good_reads;
      const HRESULT hr = search.Find(area, u"Main Stret 4", &rows);
      // A count below 0 tells that the failing read was reached. Setting it back to -1 lets the
      // second search below read undisturbed from the same index.
      const bool has_failed = std::exchange(storage->good_reads, -1) < 0;
      if (good_reads == -1) expected = rows;
      if (hr == S_OK) {
        ASSERT_EQ(rows, expected);
      } else {
        ASSERT_EQ(hr, kIndexUnreadable);
        ++failed;
      }
      ASSERT_EQ(search.Find(area, u"Main Stret 4", &rows), S_OK);
      ASSERT_EQ(rows, expected);
      if (good_reads >= 0 && !has_failed) break;
    }
    EXPECT_GT(expected.size(), 100);
    EXPECT_GT(failed, 5);
  }
}

TEST_F(WholeIndex, TakesNoBadRequestForABrokenDisk) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  const auto storage = MakeObject<MemoryStorageOpener>();
  ASSERT_TRUE(Build(MakeAddresses(2000), false, {}, storage.Get()));
  ComPtr<IDataManager> index;
  ASSERT_EQ(Open(index.Out(), storage.Get()), S_OK);
  StreetSearch search(*index);
  std::string rows;
  // A text without a match gives E_FAIL. Areas with infinite or undefined bounds may give any
  // status except the one for an unreadable index.
  EXPECT_EQ(search.Find(nullptr, u"Xylophone", &rows), E_FAIL);
  for (const XYExtent& area : {XYExtent{kInfinity, 5, kInfinity, 8}, XYExtent{5, 5, kInfinity, 8},
                               XYExtent{5, 5, std::nan(""), 8}}) {
    EXPECT_NE(search.Find(&area, u"", &rows), kIndexUnreadable);
  }
}

// ---- Builds that do not get to their end -------------------------------------------------------

TEST_F(WholeIndex, NeverOpensAfterACancelledBuild) {
  const std::vector<MadeRecord> records = MakeAddresses(20);
  // The first build counts how often the tracker is asked. The loop then makes one build for each
  // question and cancels it there, which the small number of records keeps short.
  const auto counter = MakeObject<Tracker>();
  ASSERT_TRUE(Build(records, false, counter.Get()));
  ComPtr<IDataManager> index;
  ASSERT_EQ(Open(index.Out()), S_OK);
  index.Reset();
  for (int at = 1; at <= counter->questions; ++at) {
    const auto tracker = MakeObject<Tracker>();
    tracker->cancel_at = at;
    EXPECT_FALSE(Build(records, false, tracker.Get())) << at;
    // The sound file that stood at this path must not open any more either, or an old index would
    // pass for the new one.
    EXPECT_NE(Open(index.Out()), S_OK) << at;
  }
}

// A limit for the length of files stops each build somewhere else.
TEST_F(WholeIndex, NeverOpensWhenTheDiskWasFull) {
  const std::vector<MadeRecord> records = MakeAddresses(300);
  int failed = 0;
  // The limits are 0, 256, 640, 1216, 2080 and so on, each at least half as large again as the
  // last, until a build fits.
  for (uint64_t limit = 0;; limit += limit / 2 + 256) {
    bool is_built = false;
    {
      const FullDisk full(limit);
      is_built = static_cast<bool>(Build(records));
    }
    ComPtr<IDataManager> index;
    // Holds both ways: a file must not open after a failed build, and must open after one that
    // reported success.
    ASSERT_EQ(Open(index.Out()) == S_OK, is_built) << limit;
    if (is_built) {
      Reader(records, index.Get()).ExpectAllRows();
      break;
    }
    ++failed;
  }
  EXPECT_GE(failed, 10);
}

}  // namespace

}  // namespace Vrel
