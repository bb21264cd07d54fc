/*
 * Builds spatial indexes from made records, searches them and compares the answers with a plain
 * pass over the records. SpatialIndexes turns the records into shapes and a table of values, lets
 * SpatIndexBuilder write three files for a field into storage, and opens these as they are or
 * repacked in a mapped container. A builder is asked for ReadShapeInfo before its first
 * BuildFieldIndex. Near starts a search outward from a place, and Query reads one to its end. The
 * last tests fix the bytes of the files, write some by hand and damage others.
 */
#include "index/structures/spatial/spat_index.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>
#include <random>
#include <thread>
#include <tuple>

#include "index/structures/relationship/gg_reverse_relationship.h"
#include "index/structures/shape/shape_fixture.h"
#include "index/structures/spatial/spat_index_builder.h"
#include "index/structures/spatial/spat_index_cursor.h"
#include "memory_storage.h"
#include "storage/index-files/compound_file_factory.h"
#include "storage/index-files/uncompressed_file_factory.h"
#include "storage/test_tracker.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Ids = std::vector<uint32_t>;
using Geocoding::CRefHandle;
using Geocoding::MakeCounted;
using Index = CRefHandle<SpatIndex>;

// ---- An index of made records ------------------------------------------------------------------

struct Record {
  uint32_t keys[2];  // of the data fields 3 and 5
  std::optional<SShapePoint> place;
};

// Open and Map read what lies in storage, so Build or files set by hand have to come first. Both
// pass on the coordref as it is at that moment, so SetCoordref acts on indexes opened later and
// leaves the files as they were built.
class SpatialIndexes {
 public:
  explicit SpatialIndexes(std::vector<Record> made, const String& coordref = kWgs84Text)
      : records(std::move(made)) {
    files_->Init(storage.Get());
    shapes_.coordref.text = coordref;
    // Shape 0 stays empty for records without a place; the others count up from 1 in the order of
    // the records, here, in the loop below and in MakeValues. Records with, without and with a
    // place thus have shapes 1, 0 and 2. A second point, 1, 1, follows each place, and the first
    // one is the place that counts.
    shapes_.Add({});
    for (const Record& record : records) {
      if (record.place) shapes_.Add({{*record.place, {1, 1}}});
    }
    // As they are stored: in steps.
    SShapeData shape;
    uint32_t id = 0;
    const auto stored = shapes_.Load()[0];
    for (Record& record : records) {
      if (record.place && stored->GetShapeData(++id, &shape)) record.place = shape.points[0];
    }
  }

  SpatIndexBuilder MakeBuilder(const BuildTracker& tracker = {}) {
    return {files_, shapes_.Load()[0], MakeValues(), folder_ / u"", tracker};
  }
  void Build(uint64_t column_divisions, uint64_t row_divisions) {
    SpatIndexBuilder builder = MakeBuilder();
    builder.ReadShapeInfo();
    for (uint32_t field : {3, 5}) {
      builder.BuildFieldIndex(field, u"", column_divisions, row_divisions);
    }
  }

  // Puts a new index into out before opening it, so after a failure out holds an index that is not
  // open, and the status tells why.
  HRESULT Open(uint32_t field, Index* out) const {
    *out = MakeCounted<SpatIndex>();
    return StatusOf([&] { (*out)->Open(files_, field, shapes_.coordref); });
  }
  Index Open(uint32_t field) const {
    Index index;
    EXPECT_EQ(Open(field, &index), S_OK);
    return index;
  }
  void SetCoordref(const String& text) { shapes_.coordref.text = text; }
  // The same index in a mapped container.
  Index Map(uint32_t field) const {
    // Turns the three stored files into their mapped form. The cell file begins with four doubles
    // and two 32-bit counts; the mapped one has further numbers, counts of 64 bits, and cell sizes
    // with the sign turned, as they are stored negative. The other two get a count in front, of 8
    // bytes for a value and 4 for a record: 24 bytes of values count as 3. A field that was not
    // built throws from at().
    const auto read = [&](const char* part) {
      return storage->files.at(std::string("spandex_") + part + "_" + std::to_string(field) +
                               ".bin");
    };
    const std::string cells = read("cell"), values = read("val"), records = read("rec");
    double place[4];
    uint32_t counts[2];
    std::memcpy(place, cells.data(), sizeof(place));
    std::memcpy(counts, cells.data() + sizeof(place), sizeof(counts));
    const uint64_t columns = counts[0], rows = counts[1];
    WriteBytes(folder_ / u"town.dat",
               MakeContainer({{SpatialIndexFileName(u"cell", field, true),
                               NumberBytes(place[0], place[1], 0.0, 0.0, -place[2], -place[3],
                                           columns, rows, columns * rows) +
                                   cells.substr(sizeof(place) + sizeof(counts))},
                              {SpatialIndexFileName(u"val", field, true),
                               NumberBytes(uint64_t{values.size() / 8}) + values},
                              {SpatialIndexFileName(u"rec", field, true),
                               NumberBytes(uint64_t{records.size() / 4}) + records}}));
    auto files = MakeEngineObject<CUncompressedFileFactory>();
    EXPECT_TRUE(files->Init(folder_ / u"town.dat"));
    Index mapped = MakeCounted<SpatIndex>();
    mapped->Open(files, field, shapes_.coordref);
    return mapped;
  }

  std::vector<Record> records;
  ComPtr<MemoryStorageOpener> storage = MakeObject<MemoryStorageOpener>();

 private:
  // Fields in the order shape, 5, 3.
  CHndl<CGGReverseRelationship> MakeValues() const {
    Ids columns[3];
    uint32_t shape = 0;
    for (const Record& record : records) {
      columns[0].push_back(record.place ? ++shape : 0);
      columns[1].push_back(record.keys[1]);
      columns[2].push_back(record.keys[0]);
    }
    auto values = MakeEngineObject<CGGReverseRelationship>();
    values->Load(CompressedComponent([&](CCompFileStream& out) {
      const uint32_t count = static_cast<uint32_t>(records.size());
      for (uint32_t word : {0x00010000u, 3u, 7u, 5u, 3u, count, 3u, 0u, 0u, 0u}) {
        out.WriteUInt32(word);
      }
      const uint64_t starts = out.AlignToWord();
      for (int i = 0; i < 3; ++i) out.WriteUInt32(0);
      for (uint32_t i = 0; i < 3; ++i) {
        const uint64_t start = out.AlignToWord();
        StoreValues<uint32_t>(columns[i], out, 100);
        const uint64_t end = out.AlignToWord();
        // The start of a column is known only now, so it goes into the slot kept for it, the third
        // at starts + 8. Without the second Seek the next column would be written over the slots.
        out.Seek(starts + 4 * i);
        out.WriteUInt32(static_cast<uint32_t>(start));
        out.Seek(end);
      }
    }));
    return values;
  }

  TempFolder folder_;
  CHndl<CCompoundFileFactory> files_ = MakeEngineObject<CCompoundFileFactory>();
  ShapeFixture shapes_{.block_size = 50};
};

Ids Read(CGGSearchResultI& result) {
  Ids ids;
  for (uint32_t id; result.Next(&id);) ids.push_back(id);
  return ids;
}

CHndl<CGGSearchResultI> Near(const Index& index, uint32_t key, double x, double y) {
  return SearchNear({{index, {key}}}, x, y);
}

// A key without records still has a result, which reads as empty. A place that cannot be projected
// has none, and this function dereferences it, so such places are asked through Near alone.
Ids Query(const Index& index, uint32_t key, double x, double y, const XYExtent* extent = nullptr) {
  const CHndl<CGGSearchResultI> result = Near(index, key, x, y);
  if (extent) result->Reset(extent);
  return Read(*result);
}

Ids Sorted(Ids ids) {
  std::sort(ids.begin(), ids.end());
  return ids;
}

Record At(uint32_t key, double x, double y, uint32_t other_key = 0) {
  return {{key, other_key}, SShapePoint{x, y}};
}

std::vector<Record> MakeRecords(uint32_t count, const XYExtent& extent) {
  std::mt19937 random(count);
  std::uniform_real_distribution<double> x(extent.x_min, extent.x_max),
      y(extent.y_min, extent.y_max);
  std::vector<Record> records;
  for (uint32_t i = 0; i < count; ++i) {
    records.push_back(At(static_cast<uint32_t>(random() % 7), x(random), y(random),
                         static_cast<uint32_t>(random() % 3)));
    if (i % 20 == 0) records.back().place.reset();
  }
  return records;
}

const XYExtent kTown = {-72.5, 42, -71, 43};
const XYExtent kGlobe = {-180, -85, 180, 85};
const XYExtent kPacific = {170, -50, 190, 10};  // as some sources number it
const XYExtent kMeridian = {10, -80, 10.5, 80};

// ---- Searching ---------------------------------------------------------------------------------

// In degrees, where east and west of the date line are neighbours.
double GetDistance(const SShapePoint& place, double x, double y) {
  // From 179 to -179 the remainder of -358 by 360 is 2, so the two lie 2 degrees apart.
  return std::hypot(std::remainder(place.x - x, 360), place.y - y);
}

TEST(SpatialIndex, GivesEachRecordOfAKeyOnceInBothForms) {
  std::mt19937 random(1);
  for (const XYExtent& area : {kTown, kGlobe, kPacific, kMeridian}) {
    SpatialIndexes made(MakeRecords(500, area));
    made.Build(720, 250);
    const Index forms[] = {made.Open(3), made.Map(3)};
    for (uint32_t i = 0; i < 30; ++i) {
      // 200.0 makes the subtraction one of doubles; in unsigned numbers it would wrap below zero.
      const double x = random() % 400 - 200.0, y = random() % 180 - 90.0;
      const uint32_t key = i % 8;
      Ids all;
      for (uint32_t id = 0; id < made.records.size(); ++id) {
        if (made.records[id].place && made.records[id].keys[0] == key) all.push_back(id);
      }
      const Ids found = Query(forms[0], key, x, y);
      EXPECT_EQ(Sorted(found), all) << key;
      EXPECT_EQ(found, Query(forms[1], key, x, y));
    }
  }
}

TEST(SpatialIndex, GivesAllRecordsOfAnExtent) {
  std::mt19937 random(2);
  for (const XYExtent& area : {kTown, kGlobe, kPacific, kMeridian}) {
    SpatialIndexes made(MakeRecords(500, area));
    made.Build(720, 250);
    const Index index = made.Open(3);
    for (uint32_t i = 0; i < 100; ++i) {
      // The nearest record, as it is searched for.
      const auto& [x, y, z, m] = made.records[1 + i].place.value_or(SShapePoint{179.5, 1});
      const uint32_t key = i % 7;
      const CHndl<CGGSearchResultI> ids = Near(index, key, x, y);
      uint32_t id;
      ASSERT_TRUE(ids->Next(&id));
      double nearest = GetDistance(*made.records[id].place, x, y);
      // The first record given need not be the nearest, but none nearer can lie outside this box:
      // if the first is 3 degrees away, the box reaches 3 degrees to each side. So the smallest
      // distance among the records found there has to be the smallest of all.
      const XYExtent near = {x - nearest, y - nearest, x + nearest, y + nearest};
      ids->Reset(&near);
      Ids found = Sorted(Read(*ids));
      EXPECT_EQ(std::adjacent_find(found.begin(), found.end()), found.end());
      for (uint32_t other : found) {
        nearest = std::min(nearest, GetDistance(*made.records[other].place, x, y));
      }
      for (const Record& record : made.records) {
        if (record.place && record.keys[0] == key) {
          EXPECT_GE(GetDistance(*record.place, x, y), nearest);
        }
      }
    }
  }
}

TEST(SpatialIndex, LetsAnExtentCountFromTheEleventhRecordOn) {
  std::vector<Record> records;  // 0 to 39 from west to east, eight in each cell of one degree
  for (int i = 0; i < 40; ++i) records.push_back(At(1, i > 0 ? i / 8.0 + 0.01 : 0, 0));
  SpatialIndexes made(records);
  made.Build(360, 180);
  const Index index = made.Open(3);
  const XYExtent east = {4.5, -1, 4.6, 1}, nowhere = {50, 50, 51, 51};
  // The cell of the centre gives records 0 to 7, fewer than ten, so the next one, with 8 to 15, is
  // given whatever the extent says. From then on only cells that the extent touches follow: none
  // for nowhere, and for east the cell from 4 to 5 with all its eight records, 32 to 39.
  Ids first(16), expected;
  std::iota(first.begin(), first.end(), 0);
  expected = first;
  EXPECT_EQ(Query(index, 1, 0, 0, &nowhere), expected);
  for (uint32_t id = 32; id < 40; ++id) expected.push_back(id);
  EXPECT_EQ(Query(index, 1, 0, 0, &east), expected);
}

TEST(SpatialIndex, FindsRecordsThatMeetEveryCondition) {
  std::mt19937 random(3);
  for (const XYExtent& area : {kTown, kGlobe, kMeridian}) {
    SpatialIndexes made(MakeRecords(500, area));
    SpatIndexBuilder builder = made.MakeBuilder();
    builder.ReadShapeInfo();
    builder.BuildFieldIndex(3, u"", 1000, 700);
    builder.BuildFieldIndex(5, u"", 360, 180);
    // Key 9 occurs in no record and must simply add nothing. The two fields have different grids,
    // and either may lead: the set found stays the same, while the order follows the keys of the
    // leading condition as they are listed.
    const SpatialCondition conditions[] = {{made.Open(3), {2, 9, 6, 0}}, {made.Open(5), {1, 0}}};
    Ids all;
    for (uint32_t id = 0; id < made.records.size(); ++id) {
      const auto& [keys, place] = made.records[id];
      if (place && (keys[0] == 2 || keys[0] == 6 || keys[0] == 0) && keys[1] < 2) all.push_back(id);
    }
    for (size_t first : {0, 1}) {
      const Ids found = Read(*SearchNear({conditions[first], conditions[1 - first]}, -71.5, 42.5));
      EXPECT_EQ(Sorted(found), all);
      // Key after key of the leading condition.
      std::vector<uint32_t> keys;
      for (uint32_t id : found) keys.push_back(made.records[id].keys[first]);
      keys.erase(std::unique(keys.begin(), keys.end()), keys.end());
      EXPECT_EQ(keys, first == 0 ? Ids({2, 6, 0}) : Ids({1, 0}));
    }
  }
}

// ---- Places in other coordinates ---------------------------------------------------------------

// The globe from above the equator at Greenwich, in metres: a disk, and nothing beyond it.
constexpr char16_t kGlobeFromAbove[] = u"+proj=ortho +lat_0=0 +lon_0=0 +R=6371000";

TEST(SpatialIndex, ProjectsPlacesAndQueries) {
  SpatialIndexes made({At(1, 1e6, 1e6), At(1, 7e6, 0), At(1, 1.1e6, 1e6), At(1, -2e6, -1e6)},
                      kGlobeFromAbove);
  made.Build(3600, 1800);
  const Index index = made.Open(3);
  // Record 1 lies at 7000 km, outside the disk of 6371 km, and is missing from the index. The same
  // place as a centre, like one that is not a number, gives no search at all, and an extent out
  // there throws.
  EXPECT_THAT(Query(index, 1, -1.5e6, -1e6), ElementsAre(3, 0, 2));
  EXPECT_FALSE(Near(index, 1, 7e6, 0));
  EXPECT_FALSE(Near(index, 1, NAN, 0));
  const CHndl<CGGSearchResultI> ids = Near(index, 1, 0, 0);
  const XYExtent beyond = {8e6, 8e6, 9e6, 9e6};
  EXPECT_THROW(ids->Reset(&beyond), StatusError);
  made.SetCoordref(u"no coordinate system");  // by damage
  EXPECT_THROW(Near(made.Open(3), 1, 0, 0), CArchiveException);
}

TEST(SpatialIndex, HasNoFilesWithoutPlaces) {
  for (const auto& [coordref, record] : {std::pair{kWgs84Text, Record{}},
                                         {u"no coordinate system", At(1, 2, 3)},
                                         {u"", At(1, 500000, 4000000)}}) {
    SpatialIndexes made({record}, coordref);
    made.Build(360, 180);
    EXPECT_THAT(made.storage->files, IsEmpty());
  }
}

// A country has millions, and a request near a place wants a few.
TEST(SpatialIndex, ReadsOnlyTheRecordsThatAreWanted) {
  SpatialIndexes made(MakeRecords(20000, kTown));
  made.Build(360, 180);
  const Index index = made.Open(3);
  SpatialRecords& records = *index->GetRecords();
  const uint64_t unread = records.GetMemoryUsed(), all = records.GetMemoryWanted() - unread;
  uint32_t id;
  ASSERT_TRUE(Near(index, 6, -71, 43)->Next(&id));
  EXPECT_GT(records.GetMemoryUsed(), unread);
  // One record asked for may bring in at most half of what remained unread. The counts below then
  // show that reading in pieces loses none.
  EXPECT_LE(records.GetMemoryUsed() - unread, all / 2);
  std::vector<size_t> found, expected(7);
  for (const Record& record : made.records) expected[record.keys[0]] += record.place.has_value();
  for (uint32_t key = 0; key < 7; ++key) found.push_back(Query(index, key, -72, 42).size());
  EXPECT_EQ(found, expected);
}

TEST(SpatialIndexThreads, ShareOneIndex) {
  std::vector<Record> records = MakeRecords(300, {-3e6, -3e6, 3e6, 3e6});
  SpatialIndexes made(records, kGlobeFromAbove);
  made.Build(360, 180);
  const Index index = made.Open(3);
  const auto ask = [&](uint32_t i) { return Query(index, i % 7, 1e4 * i, -2e4 * i); };
  std::vector<Ids> expected;
  for (uint32_t i = 0; i < 50; ++i) expected.push_back(ask(i));
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 8; ++thread) {
    threads.emplace_back([&] {
      for (uint32_t i = 0; i < 50; ++i) EXPECT_EQ(ask(i), expected[i]);
    });
  }
  for (std::thread& thread : threads) thread.join();
}

// ---- Files -------------------------------------------------------------------------------------

TEST(SpatialIndex, HasThreeFiles) {
  SpatialIndexes made(
      {At(9, 2.5, 1.5), At(8, 0, 0), At(9, 2.5, 1.5), At(7, 2.5, 1.5), {{9, 0}, {}}});
  made.Build(360, 180);
  const SShapePoint low = *made.records[1].place;
  // The numbers behind 3 and 2 tell where the values of a cell begin. Cell 0 has value 0, key 8
  // from place 0 of the records file: record 1. Cells 1 to 4 begin where the next one does and are
  // empty. Cell 5 has the rest: key 7 from place 1, record 3, and key 9 from place 2, records 0
  // and 2. Keys rise within a cell, and record 4, without a place, is nowhere.
  EXPECT_EQ(made.storage->files["spandex_cell_3.bin"],
            NumberBytes(low.x, low.y, -1.0, -1.0, 3, 2, 0, 1, 1, 1, 1, 1));
  EXPECT_EQ(made.storage->files["spandex_val_3.bin"], NumberBytes(8, 0, 7, 1, 9, 2));
  EXPECT_EQ(made.storage->files["spandex_rec_3.bin"], NumberBytes(1, 3, 0, 2));
}

TEST(SpatialIndex, HasAsManyCellsAsItsPlacesNeed) {
  for (const auto& [span, columns] : {std::pair{0, 1}, {1, 1}, {2, 3}}) {
    SpatialIndexes made({At(1, 0, 0), At(1, span, 0)});
    made.Build(360, 180);
    EXPECT_EQ(made.Open(3)->GetGrid().columns, columns) << span;
    EXPECT_EQ(made.Open(3)->GetGrid().rows, 1);
  }
  // The next field begins with the widened extent of the first one.
  SpatialIndexes made({At(1, 0, 0), At(1, 10, 10)});
  SpatIndexBuilder builder = made.MakeBuilder();
  builder.ReadShapeInfo();
  EXPECT_THROW(builder.BuildFieldIndex(5, u"", 0, 180), CException);
  EXPECT_THROW(builder.BuildFieldIndex(5, u"", 1u << 31, ~uint64_t{0}), CException);
  builder.BuildFieldIndex(5, u"", 24, 12);
  // The order of the two fields matters. With 24 divisions a cell is 15 degrees wide, and field 5
  // widens the extent to that, so field 3 has 16 columns of one degree though its places lie only
  // 10 degrees apart. The refused calls before do not keep the builder from going on.
  builder.BuildFieldIndex(3, u"", 360, 180);
  EXPECT_THROW(builder.BuildFieldIndex(4, u"", 360, 180), CException);  // no stored field
  EXPECT_EQ(made.Open(5)->GetGrid().columns, 1);
  EXPECT_EQ(made.Open(3)->GetGrid().columns, 16);
}

TEST(SpatialIndex, EndsWhenTheBuildIsCancelled) {
  SpatialIndexes made(MakeRecords(12000, kTown));
  const auto tracker = MakeObject<Tracker>();
  SpatIndexBuilder builder = made.MakeBuilder(tracker.Get());
  builder.ReadShapeInfo();
  builder.BuildFieldIndex(3, u"Street", 3600, 1800);
  // The steps reported add up to three for each record, those without a place included.
  EXPECT_EQ(std::accumulate(tracker->steps.begin(), tracker->steps.end(), int64_t{0}), 3 * 12000);
  // Counted from the questions asked so far, so the next build is stopped on its way. A new
  // builder with the same tracker then ends while it reads the shapes.
  tracker->cancel_at = tracker->questions + 2;
  EXPECT_THROW(builder.BuildFieldIndex(3, u"Street", 3600, 1800), CException);
  EXPECT_THROW(made.MakeBuilder(tracker.Get()).ReadShapeInfo(), CException);
}

// A grid of 3 x 2 cells, the first one at 100, -10.
class SpatialIndexFiles : public testing::Test {
 protected:
  SpatialIndexFiles() : made({}) {
    // Values are pairs of a key and the place where its records begin. Cell 0 has value 0, key 4
    // with record 10. Cell 2 has values 1 and 2, key 4 with 11 and key 7 with 12. Cell 5 has value
    // 3, key 4 with 13 and 14. Cells with kNoId are empty, and so is cell 4, which begins where
    // cell 5 does.
    SetCells(100.0, -10.0, -2.0, -5.0, 3, 2, 0, kNoId, 1, kNoId, 3, 3);
    made.storage->files["spandex_val_3.bin"] = NumberBytes(4, 0, 4, 1, 7, 2, 4, 3);
    made.storage->files["spandex_rec_3.bin"] = NumberBytes(10, 11, 12, 13, 14);
  }
  template <class... Numbers>
  void SetCells(Numbers... numbers) {
    // Each number is written in its own type, so places and sizes need a decimal point: -2 would
    // take four bytes instead of eight and shift the rest.
    made.storage->files["spandex_cell_3.bin"] = NumberBytes(numbers...);
  }
  SpatialIndexes made;
};

TEST_F(SpatialIndexFiles, TellWhereCellsAndRecordsBegin) {
  const Index index = made.Open(3);
  index->LoadLists();
  std::vector<uint32_t> counts;
  for (uint32_t cell = 0; cell < 8; ++cell) counts.push_back(index->FindValues(cell).GetCount());
  EXPECT_THAT(counts, ElementsAre(1, 0, 2, 0, 0, 1, 0, 0));
  // 105 lies in column 2, so cell 2 comes first with 11, then cell 5 above it with 13 and 14, and
  // cell 0, two columns away, last.
  EXPECT_THAT(Query(index, 4, 105, -10), ElementsAre(11, 13, 14, 10));
  EXPECT_THAT(Query(index, 5, 105, -10), IsEmpty());
}

TEST_F(SpatialIndexFiles, MaySpanTheGlobe) {
  // Positive cell sizes come without counts, which follow from the globe: 360 / 120 columns and
  // 180 / 90 rows. The centre is cell 2, which has key 7 alone. Its neighbour to the east is cell
  // 0 across the date line, so 10 comes before 11 of cell 1.
  SetCells(-180.0, -90.0, 120.0, 90.0, 0, 1, 2, 3, 4, 4);
  const Index index = made.Open(3);
  EXPECT_EQ(index->GetGrid().columns, 3);
  EXPECT_EQ(index->GetGrid().rows, 2);
  EXPECT_THAT(Query(index, 4, 179, -90), ElementsAre(10, 11, 13, 14));
}

TEST_F(SpatialIndexFiles, AreRefusedWhenDamaged) {
  Index index;
  // Cell sizes of different sign are refused, and so are sizes of zero.
  SetCells(100.0, -10.0, -2.0, 5.0, 3, 2, 0, 0, 1, 3, 3, 3);
  EXPECT_EQ(made.Open(3, &index), E_FAIL);
  SetCells(100.0, -10.0, 0.0, 0.0, 0, 0, 0, 0);
  EXPECT_EQ(made.Open(3, &index), E_FAIL);
  EXPECT_EQ(made.Open(4, &index), HResultFromSystemError(kErrorNotFound));

  SpatialIndexes sound(MakeRecords(60, kTown));
  sound.Build(3600, 1800);
  for (auto& [name, bytes] : sound.storage->files) {
    // The copy stays whole while bytes, which is the file itself, is overwritten, so each file is
    // damaged alone and put back before the next. Opening may fail, and a search in what did open
    // may throw.
    const std::string kept = bytes;
    ForDamagedBytes(kept, 300, [&](const std::string& damaged) {
      bytes = damaged;
      if (sound.Open(3, &index) == S_OK) {
        for (uint32_t key = 0; key < 7; ++key) {
          Try([&] { Query(index, key, -72, 42.5); });
        }
      }
    });
    bytes = kept;
  }
}

}  // namespace

}  // namespace Vrel
