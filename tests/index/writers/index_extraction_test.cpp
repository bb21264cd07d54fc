/*
 * Extracts from an index the records whose shapes meet a polygon or a box, and compares the result
 * with an index built directly from the same records. Index builds and opens the indexes, Extract
 * runs one extraction and sorts its outcome into three answers, and ExpectEqualRecords compares by
 * content what may differ in its bytes. One test assembles a mapped container by hand to cover
 * another set of layouts. The last test disturbs extractions with cancellations, a full disk and
 * unusable input, and expects that nothing is left that opens.
 */
#include "index/writers/extract/index_extraction.h"

#include <gmock/gmock.h>

#include <functional>

#include "index/build_output.h"
#include "index/search/gg_data_manager.h"
#include "index/structures/dictionary/dictionary_fixture.h"
#include "index/structures/shape/shape_fixture.h"
#include "index/structures/spatial/spatial_index_desc.h"
#include "index/writers/build_steps.h"
#include "made_records.h"
#include "module/core/basic_enumerator.h"
#include "platform/core/create.h"
#include "platform/geometry/geometry.h"
#include "storage/index-files/uncompressed_file_factory.h"
#include "storage/test_tracker.h"

namespace Vrel {

namespace {

// The order gives the field numbers used in file names and lookups below: Shape is 0, Street 1 and
// City 2, up to District with 5.
const StringArray kFields = {u"Shape", u"Street", u"City", u"Number", u"Note", u"District"};

// A point, a line or an area of one unit, or none. Many lie in one place.
struct Place {
  // Everything follows from the record number, so a test can work out the place again without
  // keeping it. Record 8 has kind 1 and lies at (94.25, 88.25). The added quarter is exact in
  // binary and keeps the coordinates off whole numbers.
  explicit Place(uint32_t record)
      : kind(record % 7), x(record * 37 % 101 + 0.25), y(record * 11 % 89 + 0.25) {}
  uint32_t kind;
  double x, y;
};

// Gives the same address for the same number at each call. Record 1 has mixed = 10368889, which
// makes it Elm Street 1, City 3, Number 889, note 1 and District 1, with a line from (37.25,
// 11.25) to (38.25, 12.25).
MadeRecord MakeAddress(uint32_t record) {
  const Place place(record);
  // The product wraps at 32 bits, which is well defined for unsigned numbers. The shift drops its
  // lowest 8 bits, whose pattern repeats after 256 records.
  const uint32_t mixed = record * 2654435761u >> 8;
  const auto& [kind, x, y] = place;
  // City and District come from the place, so they go together with the area, while the street and
  // the number are spread over it. The city is empty where mixed is a multiple of 5.
  MadeRecord made = {{u"", Format("%s Street %u", mixed % 3 ? u"Elm" : u"Oak", record % 500),
                      mixed % 5 ? Format("City %u", static_cast<uint32_t>(x) / 10) : u"",
                      Format("%u", mixed % 1000), Format("note %u", record),
                      Format("District %u", static_cast<uint32_t>(y) / 10)},
                     PointShape(x, y)};
  // Kind 0 loses its point and has no shape, and kind 1 gets one part with two points. The other
  // kinds stay points.
  if (kind == 0) made.shape = {true, {}, {}, {}};
  if (kind == 1) made.shape = PartsShape({{{x, y}, {x + 1, y + 1}}});
  return made;
}

// Works on its own copy of the key, so the caller's stays as it is. Elm Street 1 adds the form Elm
// ST 1.
void AddAbbreviated(String key, StringArray* forms) {
  ReplaceAll(&key, u"Street", u"ST");
  forms->push_back(std::move(key));
}

struct Index : BuildOutput {
  // District is searched, but not stored; Number and Note are only stored.
  void Build(const std::vector<MadeRecord>& records) {
    const auto builder = MakeEngineObject<CGGIdxBuilder>();
    const auto source = MakeEngineObject<MadeRecords>(ToWide(folder.Native()), kFields, records);
    source->fields[0].type = u"geometry";
    builder->Init(source, files, scratch);
    StoreDataFieldsInfo(*builder);
    StoreShapes(*builder);
    BuildL1Dictionaries(*builder, u"Street", AddAbbreviated, u" ");
    for (const char16_t* field : {u"City", u"District"}) {
      BuildL1Dictionaries(*builder, field);
    }
    BuildL1Relationship(*builder, u"Street");
    for (const StringArray& fields : {StringArray{u"City", u"Street"}, {u"District", u"City"}}) {
      BuildL2Relationship(*builder, fields);
    }
    // District is left out, so its values can be found through the dictionary and the relationship
    // but not read back from a record. The resulting file is 0_1_2_3_4.rev.
    BuildReverseRelationship(*builder, {u"Street", u"City", u"Number", u"Note", u"Shape"});
    const auto spatial_indexes = MakeObject<LE::BasicEnumerator<IUnknownEnum>>();
    spatial_indexes->Add(MakeObject<LE::SpatialIndexDesc>(1, u"Street", 360, 180));
    BuildSpatialIndex(*builder, spatial_indexes);
  }
  // Null if the load throws, so that tests can check that an index does not open.
  CHndl<CGGDataManager> Open() const {
    auto index = MakeEngineObject<CGGDataManager>();
    return Try([&] { index->LoadIndexDirectory(files); }) ? index : nullptr;
  }
};

// An empty selection is told apart from a failure, although neither gives an index.
enum Answer { kExtracted, kNothingSelected, kFailed };

// The builder ends with this function, so a caller that opens the target sees what is left after
// the builder has gone.
Answer Extract(const CHndl<CGGDataManager>& from, IGeometry* selection, const Index& to,
               const BuildTracker& tracker = {}) {
  const auto builder = MakeEngineObject<CGGIdxBuilder>();
  // There is no source of records here; the data comes from the other index.
  builder->InitForDataManager(to.files, to.scratch, tracker);
  const uint64_t budget = from->GetMemoryBudget();
  bool is_any = false;
  const bool is_done = Try([&] { is_any = ExtractIndex(*builder, *from, selection); });
  // Checked after a failure as well: an extraction must leave the memory budget of its source
  // index as it found it.
  EXPECT_EQ(from->GetMemoryBudget(), budget);
  // If ExtractIndex throws, nothing is assigned to is_any and is_done is false, which gives
  // kFailed.
  return is_any ? kExtracted : is_done ? kNothingSelected : kFailed;
}

// Takes x and y in turn, so six numbers make a triangle. There is one part, which begins at point
// 0.
ComPtr<IGeometry> Polygon(std::vector<double> xy) {
  const auto polygon = CreateObject<IPointCollection>(kPolygonClass);
  const uint32_t first = 0;
  EXPECT_EQ(polygon->SetPoints(1, &first, static_cast<uint32_t>(xy.size() / 2), xy.data(), nullptr,
                               nullptr),
            S_OK);
  return polygon;
}

ComPtr<IGeometry> Box(double x_min, double y_min, double x_max, double y_max) {
  return MakeEnvelope(x_min, y_min, x_max, y_max);
}

// The values and shape of each record, and that its shape leads back to it.
void ExpectEqualRecords(CGGDataManager& index, CGGDataManager& expected) {
  struct Part {
    // An ASSERT returns from its function with a value and so cannot stand in a constructor;
    // EXPECT can.
    explicit Part(CGGDataManager& index) {
      EXPECT_TRUE(index.GetReverseRelationship(0, &values) && index.GetShapeStorage(0, &shapes));
    }
    // Column 0 of the stored values holds the id of the record's shape, which leads to the shape
    // itself. Both lookups are needed, since shape ids are not record numbers.
    SShapeData GetShape(uint32_t record) const {
      uint32_t id = kNoId;
      SShapeData shape;
      EXPECT_TRUE(values->GetUInt32(record, 0, &id) && shapes->GetShapeData(id, &shape));
      return shape;
    }
    CHndl<CGGReverseRelationship> values;
    CHndl<CGGShapeStorage> shapes;
  };
  const Part found(index), wanted(expected);
  // The counts come first and end the comparison if they differ, so the loops below do not ask one
  // index for records or columns that only the other has.
  ASSERT_EQ(found.values->GetRecordCount(), wanted.values->GetRecordCount());
  ASSERT_EQ(found.values->GetFieldCount(), wanted.values->GetFieldCount());
  for (uint32_t record = 0; record < wanted.values->GetRecordCount(); ++record) {
    // Starts at 1 because column 0 is a shape id, which may differ between equal indexes. The
    // shapes behind the ids are compared further down.
    for (uint32_t column = 1; column < wanted.values->GetFieldCount(); ++column) {
      String text, expected_text;
      ASSERT_TRUE(found.values->GetValueText(record, column, &text));
      ASSERT_TRUE(wanted.values->GetValueText(record, column, &expected_text));
      ASSERT_EQ(text, expected_text);
    }
    const SShapeData shape = found.GetShape(record), expected_shape = wanted.GetShape(record);
    ASSERT_EQ(shape.parts, expected_shape.parts);
    for (size_t i = 0; i < shape.points.size(); ++i) {
      ASSERT_EQ(shape.points[i].x, expected_shape.points[i].x);
      ASSERT_EQ(shape.points[i].y, expected_shape.points[i].y);
    }
  }

  CHndl<CGGRelationshipI> records_of_shapes;
  // The way back, from the shape field to the records. It must have one key for each stored shape.
  ASSERT_TRUE(index.GetRelationshipByFields({0}, &records_of_shapes));
  ASSERT_EQ(records_of_shapes->GetKeyCount(), found.shapes->GetShapeCount());
  uint32_t count = 0;
  for (uint32_t shape = 0; shape < found.shapes->GetShapeCount(); ++shape) {
    const CHndl<CGGSearchResultI> records = records_of_shapes->GetIds(shape);
    // Counts each record it reaches and checks that the record names the same shape.
    for (uint32_t record, id; records->Next(&record); ++count) {
      ASSERT_TRUE(found.values->GetUInt32(record, 0, &id));
      ASSERT_EQ(id, shape);
    }
  }
  // The loop sees only records that some shape leads to; the total reveals those that none leads
  // to.
  EXPECT_EQ(count, found.values->GetRecordCount());
}

// The same comes out as of a build with the records that a plain loop selects. Shapes alone may be
// stored in another order.
TEST(IndexExtraction, GivesTheIndexOfTheRecordsInTheArea) {
  constexpr uint32_t kCount = 2500;
  Index all, half, part;
  std::vector<MadeRecord> records, in_half, in_part;
  for (uint32_t i = 0; i < kCount; ++i) {
    records.push_back(MakeAddress(i));
    // The expected selection. Kind 0 has no shape to meet the area, and the triangle holds what
    // has x + y up to 100. A line starts at its corner nearest the origin, so its start decides.
    // The sum ends in .5, so no start lies on the slanted edge.
    const auto [kind, x, y] = Place(i);
    if (kind == 0 || x + y > 100) continue;
    in_half.push_back(records.back());
    // The lower edge of the box needs the upper end of a line: one that starts at y = 20.25 ends
    // at 21.25 and crosses 20.5, while a point at 20.25 stays outside. The largest x below 60 is
    // 59.25, so such a line enters the box at x = 59.5 at the latest.
    if (x < 60 && y + (kind == 1) > 20.5) in_part.push_back(records.back());
  }
  all.Build(records);
  ASSERT_EQ(Extract(all.Open(), Polygon({0, 0, 0, 100, 100, 0}).Get(), half), kExtracted);
  // Extracts from the first extract and not from the full index, so a result must be usable as a
  // source again.
  ASSERT_EQ(Extract(half.Open(), Box(0, 20.5, 60, 100).Get(), part), kExtracted);

  for (const auto& [extract, selected] : {std::pair{&half, in_half}, {&part, in_part}}) {
    Index built;
    built.Build(selected);
    for (const auto& [name, bytes] : built.storage->files) {
      // These files hold shape ids or are arranged by them, so their bytes depend on the order of
      // the shapes. ExpectEqualRecords compares their content.
      const bool depends_on_order = name == "0.shs" || name == "0.rel" || name.ends_with(".rev");
      EXPECT_TRUE(depends_on_order || extract->storage->files[name] == bytes) << name;
    }
    // Finds files that the extract has in excess, and missing ones among those skipped above.
    EXPECT_EQ(extract->storage->files.size(), built.storage->files.size());
    ExpectEqualRecords(*extract->Open(), *built.Open());
  }
}

// Its components have other names and layouts, and may hold doubles.
TEST(IndexExtraction, TakesAMappedContainer) {
  ShapeFixture shapes;  // of field 7
  // Points at (50, 50), (1, 1) and (2, 2). The box below takes the last two, so the first shape
  // drops out and the ids of the others have to move.
  for (double x : {50, 1, 2}) shapes.Add({{{x, x}}});
  const std::vector<uint32_t> tree = TreeArray({u"Ash", u"Elm", u"Oak"});
  // The length in units of 16 bits, then the units without a terminator.
  const auto text = [](std::u16string_view units) {
    return NumberBytes(static_cast<uint32_t>(units.size())) +
           std::string(reinterpret_cast<const char*>(units.data()), units.size() * 2);
  };
  // Three keys with one record each. The header is 12 bytes of numbers and 32 bytes of offsets, so
  // the records start at 44; each takes 4 bytes, and 56 is the end.
  const auto relationship = [](uint32_t field, uint32_t first, uint32_t second, uint32_t third) {
    return NumberBytes(1, field, 3, uint64_t{44}, uint64_t{48}, uint64_t{52}, uint64_t{56}, first,
                       second, third);
  };
  TempFolder folder;
  // A row of the reverse relationship has a 4-byte key, an 8-byte double and a 4-byte shape id, so
  // the rows lie 16 bytes apart at 108, 124 and 140. They read Elm with 0.25 and shape 0, Ash with
  // 0.5 and shape 1, and Oak with 0.75 and shape 2. The two other relationships must agree with
  // this: key 0, Ash, leads to record 1.
  WriteBytes(
      folder / u"town.dat",
      MakeContainer({{u"datafieldsinfo.fld", NumberBytes(0x00010000, 1) + text(u"a") + text(u"b")},
                     {u"7.ushs", shapes.MappedBytes()},
                     {u"7.urel", relationship(7, 0, 1, 2)},
                     {u"3.uggd", NumberBytes(0x00010000, 3) +
                                     std::string(reinterpret_cast<const char*>(tree.data()),
                                                 tree.size() * sizeof(uint32_t))},
                     {u"3.urel", relationship(3, 1, 0, 2)},
                     {u"3_4_7.urev",  // a key, a double and a shape
                      NumberBytes(1, 3, 3, 0, 0, 32, 0, 3, 0, 3, 32, 64, 1, 4, 1, 0, 96, 32, 2, 7,
                                  2, uint64_t{108}, uint64_t{124}, uint64_t{140}, 1, 0.25, 0, 0,
                                  0.5, 1, 2, 0.75, 2)}}));
  const auto files = MakeEngineObject<CUncompressedFileFactory>();
  const auto container = MakeEngineObject<CGGDataManager>();
  ASSERT_TRUE(files->Init(folder / u"town.dat"));
  container->LoadIndexDirectory(files);
  Index extract;
  ASSERT_EQ(Extract(container, Box(0, 0, 9, 9).Get(), extract), kExtracted);

  const auto index = extract.Open();
  CHndl<CGGDictionaryI> trees;
  CHndl<CGGReverseRelationship> values;
  ASSERT_TRUE(index->GetDictionaryByField(3, &trees) && index->GetReverseRelationship(0, &values));
  // Elm was used only by the record that dropped out, so the word goes too and Oak moves from key
  // 2 to key 1.
  EXPECT_EQ(trees->GetWordCount(), 2);
  // The doubles come back as text, and the records keep their order.
  const std::pair<String, String> expected[] = {{u"Ash", u"0.50000000000000000"},
                                                {u"Oak", u"0.75000000000000000"}};
  for (uint32_t record = 0; record < 2; ++record) {
    uint32_t key;
    const char16_t* tree_name;
    String number;
    ASSERT_TRUE(values->GetUInt32(record, 0, &key) && trees->GetWord(key, &tree_name) &&
                values->GetValueText(record, 1, &number));
    EXPECT_EQ(std::pair(String(tree_name), number), expected[record]);
  }
}

// Lets something happen to an extraction while it runs.
class Mishap final : public Tracker {
 public:
  // Questions count from 1, so at is the number of the first question at which happen is called.
  Mishap(int at, std::function<bool()> happen) : at_(at), happen_(std::move(happen)) {}
  // While the count is below at_, the answer is yes and happen_ is not called. From then on it is
  // called at every question and decides the answer.
  HRESULT Continue(VARIANT_BOOL* out) override {
    *out = ToVariantBool(++questions < at_ || happen_());
    return S_OK;
  }

 private:
  const int at_;
  // May be empty only if at_ is never reached, as calling an empty std::function throws.
  const std::function<bool()> happen_;  // may the extraction go on?
};

TEST(IndexExtraction, LeavesNoHalfIndexThatOpens) {
  std::vector<MadeRecord> records;
  for (uint32_t i = 0; i < 50; ++i) records.push_back(MakeAddress(i));
  Index all;
  all.Build(records);
  const auto index = all.Open();
  const ComPtr<IGeometry> everywhere = Box(0, 0, 200, 200);
  // Uses a new target each time, so nothing from an earlier extraction can make it open.
  const auto expect_none = [&](IGeometry* selection, Answer answer) {
    Index extract;
    EXPECT_EQ(Extract(index, selection, extract), answer);
    EXPECT_FALSE(extract.Open());
  };
  // Beyond all shapes, as no line reaches further than x = 101.25.
  expect_none(Box(150, 0, 200, 200).Get(), kNothingSelected);
  expect_none(Box(3, 3, 3.1, 3.1).Get(), kNothingSelected);  // between shapes
  // An envelope without coordinates is a failure and not an empty selection.
  expect_none(CreateObject<IEnvelope>(kEnvelopeClass).Get(), kFailed);

  Index whole;
  // Counts the questions of a complete run. The limit is far too high to be reached, so the
  // missing function is not called.
  const auto undisturbed = MakeObject<Mishap>(1 << 30, nullptr);
  ASSERT_EQ(Extract(index, everywhere.Get(), whole, undisturbed.Get()), kExtracted);
  ASSERT_GT(undisturbed->questions, 20);
  // Takes every fifth question, as each one costs two extractions. With at least 21 questions that
  // makes five places or more.
  for (int at = 1; at <= undisturbed->questions; at += 5) {
    for (const bool is_disk_full : {false, true}) {
      Index extract;
      const auto mishap = MakeObject<Mishap>(at, [&] {
        // A full disk answers yes, so the extraction goes on and must fail by itself when it
        // writes. In the other pass the answer is no, which is a cancellation.
        if (is_disk_full) extract.storage->failure = HResultFromSystemError(kErrorDiskFull);
        return is_disk_full;
      });
      EXPECT_EQ(Extract(index, everywhere.Get(), extract, mishap.Get()), kFailed) << at;
      // Storage works again before the check, so only the state of the files can keep the index
      // from opening.
      extract.storage->failure = S_OK;
      EXPECT_FALSE(extract.Open()) << at;
    }
  }

  // A copy of the five-column file under a name with one field. Open still has to succeed, since
  // Extract uses its result at once; it is the extraction that must fail.
  all.storage->files["1.rev"] = all.storage->files["0_1_2_3_4.rev"];
  Index extract;
  EXPECT_EQ(Extract(all.Open(), everywhere.Get(), extract), kFailed);
  EXPECT_FALSE(extract.Open());
}

}  // namespace

}  // namespace Vrel
