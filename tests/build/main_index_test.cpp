/*
 * Builds whole indexes with IndexBuilder, opens them again with a data manager and compares the
 * records as text. The first test goes from a street table on disk to an index file. The others
 * use MadeIndex, whose rows, definition and storage live in memory: Build writes into the storage
 * and Open reads from it, so a test changes the rows first, then builds, then opens. Between them
 * the tests check the order of the progress messages, cancelling, failures and refused arguments.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <functional>

#include "build/index_builder.h"
#include "build/reference_data.h"
#include "engine/definition/configuration.h"
#include "index/access/data_manager.h"
#include "interfaces/engine/plugins/primitive_shape.h"
#include "interfaces/index/search/database_record.h"
#include "interfaces/index/search/find_result.h"
#include "memory_storage.h"
#include "recording_progress.h"
#include "storage_file.h"
#include "street_definition.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

// The builder hands on the result of the storage unchanged, so this one value serves both as the
// injected failure and as the expected answer.
constexpr HRESULT kDiskFull = HResultFromSystemError(kErrorDiskFull);

// The values of a stored record and the place of its first point, "Elm|Springfield|10.5,47.25".
String TextOf(IDatabaseRecord* record, uint32_t fields) {
  String text;
  for (uint32_t field = 0; field < fields; ++field) {
    // If the record sets no value, the question mark shows up in the compared text.
    const char16_t* value = u"?";
    record->GetFieldValue(field, &value);
    text += value + String(u"|");
  }
  ComPtr<IPrimitiveShape> shape;
  uint32_t count = 0;
  // A record without a shape ends after its last bar, as in "nowhere||".
  if (Failed(record->GetShape(0, shape.Out())) || !shape ||
      Failed(shape->GetPointCount(0, &count)) || count == 0) {
    return text;
  }
  std::vector<double> xy(2 * size_t{count});
  // Each part has at least one point, so the number of points is room enough for the starts of the
  // parts.
  std::vector<uint32_t> starts(count);
  shape->GetPoints(starts.data(), xy.data(), nullptr, nullptr);
  // Rounding to five decimals keeps tiny differences in stored coordinates out of the comparison:
  // 47.2500004 reads as 47.25.
  return text + ValueToUSString(std::round(xy[0] * 1e5) / 1e5) + u"," +
         ValueToUSString(std::round(xy[1] * 1e5) / 1e5);
}

std::vector<std::string> RecordsOf(IDataManager* index, uint32_t fields) {
  std::vector<std::string> texts;
  ComPtr<ISearchResult> rows;
  // ASSERT_EQ works only in functions that return void, so the null check below has to end this
  // one.
  EXPECT_EQ(index->GetAllRecords(rows.Out()), S_OK);
  if (!rows) return texts;
  // Any result but S_OK ends the loop, so a read that fails halfway shows as missing records.
  for (ComPtr<IDatabaseRecord> row; rows->Next(row.Out()) == S_OK;) {
    texts.push_back(ToUtf8(TextOf(row.Get(), fields)));
  }
  return texts;
}

HRESULT OpenIndex(IConfiguration* definition, LE::IFileStorageOpener* storage, IDataManager** out) {
  IndexSource source;
  source.definition = definition;
  source.storage = storage;
  return CreateDataManager(source, out);
}

TEST(MainIndex, HoldsTheReferenceDataOfADefinition) {
  TempFolder folder, scratch;
  const String tables = folder / u"town.gpkg", path = folder / u"town.lox";
  CreateStreetTable(tables);
  auto definition = MakeObject<LE::Configuration>();
  ASSERT_EQ(S_OK, definition->LoadFromString(StreetDefinition(tables).c_str()));
  const auto progress = MakeObject<RecordingProgress>();
  // The builder and the storage file are temporaries that are released at the end of this
  // statement, before the file is opened again for reading.
  ASSERT_EQ(S_OK, MakeObject<IndexBuilder>()->BuildIndex(
                      definition.Get(), MakeObject<StorageFile>(path, "wb").Get(),
                      ToWide(scratch.Native()).c_str(), progress.Get()));
  EXPECT_EQ(progress->messages.front(), u"Caching data...");
  EXPECT_EQ(progress->messages.back(), u"Done building indexes.");

  ComPtr<IDataManager> index;
  ASSERT_EQ(S_OK,
            OpenIndex(definition.Get(), MakeObject<StorageFile>(path, "rb").Get(), index.Out()));
  // One record for each side of a street, with the number of its shape. In a column of numbers a
  // missing one is 0.
  EXPECT_THAT(RecordsOf(index.Get(), 14),
              ElementsAre("0|N MAIN ST||N||MAIN|ST||MA|100|198|L|Springfield|01101|-72.59,42.1",
                          "0|N MAIN ST||N||MAIN|ST||MA|101|199|R|Springfield|01101|-72.59,42.1",
                          "1|N MAIN ST||N||MAIN|ST||MA|200|298|L|Springfield|01101|-72.588,42.1",
                          "1|N MAIN ST||N||MAIN|ST||MA|201|299|R|Springfield|01101|-72.588,42.1",
                          "2|ELM STREET||||ELM|STREET||MA|2|48|L|Springfield|01101|-72.588,42.1",
                          "2|ELM STREET||||ELM|STREET||MA|||R|Springfield|01101|-72.588,42.1"));
}

// ---- Rows of the test's own --------------------------------------------------------------------

Variant Point(double x, double y) {
  const ComPtr<IPoint> point = MakePoint(x, y);
  return Variant(point);
}

// xy holds x and y in turn, and starts the index of the first point of each part. Starts {0, 2}
// with eight numbers make two parts of two points each.
Variant Points(const GUID& clsid, std::vector<uint32_t> starts, std::vector<double> xy) {
  const auto points = CreateObject<IPointCollection>(clsid);
  points->SetPoints(static_cast<uint32_t>(starts.size()), starts.data(),
                    static_cast<uint32_t>(xy.size() / 2), xy.data(), nullptr, nullptr);
  return Variant(points);
}

class MadeIndex : public testing::Test {
 protected:
  MadeIndex() {
    // Each row is an edge case: a line break and repeated blanks, a shape of several parts, nulls,
    // a number in a text column, and an empty text.
    data->rows = {
        {u"a\nb   c", u"Oak", Point(10.5, 47.25)},
        {u"two places", u"Oak", Points(kMultipointClass, {0, 1}, {1, 1, 2, 2})},
        {u"nowhere", Variant::Null(), Variant::Null()},
        {7, u"Elm", Points(kLineClass, {0, 2}, {20, 30, 21, 31, 22, 32, 23, 33})},
        {u"", u"Elm", Point(-10, -20)},
    };
    data->dictionaries = {{0, u"word", u" "}, {1, u"", u""}, {2, u"ids", u""}};
    // The numbers are positions of columns, so the last relationship joins Name and Tree.
    data->relationships = {{0}, {1}, {0, 1}};
    data->stored = {0, 1};
  }
  HRESULT Build(RecordingProgress* progress = nullptr) {
    // Files of an earlier build must go first, or Open could succeed on an old index after a build
    // that failed.
    storage->files.clear();
    TempFolder scratch;
    return MakeObject<IndexBuilder>()->BuildIndex(definition.Get(), storage.Get(),
                                                  ToWide(scratch.Native()).c_str(), progress);
  }
  HRESULT Open() {
    // The manager opened before is released before the storage is opened again.
    index.Reset();
    return OpenIndex(definition.Get(), storage.Get(), index.Out());
  }

  // Members are made in the order they are declared, and the definition takes the data, so the
  // data has to come first.
  const ComPtr<MadeReferenceData> data =
      MakeObject<MadeReferenceData>(StringArray{u"Name", u"Tree", u"SHAPE"});
  const ComPtr<MadeDefinition> definition = MakeObject<MadeDefinition>(data);
  const ComPtr<MemoryStorageOpener> storage = MakeObject<MemoryStorageOpener>();
  ComPtr<IDataManager> index;
};

TEST_F(MadeIndex, KeepsRecordsAndShapesInStep) {
  const auto progress = MakeObject<RecordingProgress>();
  ASSERT_EQ(S_OK, Build(progress.Get()));
  std::vector<std::string> messages;
  for (const String& message : progress->messages) messages.push_back(ToUtf8(message));
  // A relationship of one column uses the dictionary already built for it, while the pair first
  // needs a dictionary of its own.
  EXPECT_THAT(
      messages,
      ElementsAre("Caching data...", "Storing fields info...", "Storing shapes...",
                  "Building dictionary for 'Name'...", "Building dictionary for 'Tree'...",
                  "Building dictionary for 'SHAPE'...", "Building relation for 'Name' ...",
                  "Building relation for 'Tree' ...", "Building dictionary for 'Name', 'Tree' ...",
                  "Building relation for 'Name', 'Tree' ...", "Building reverse relationships....",
                  "Done building indexes."));
  ASSERT_EQ(S_OK, Open());
  // The row without a shape must not shift the shapes of the rows after it. Of a shape with
  // several points only the first is shown.
  EXPECT_THAT(RecordsOf(index.Get(), 2), ElementsAre("a b c|Oak|10.5,47.25", "two places|Oak|1,1",
                                                     "nowhere||", "7|Elm|20,30", "|Elm|-10,-20"));
}

TEST_F(MadeIndex, CountsTheRecordsWhileItReadsThem) {
  data->rows.resize(2500, data->rows[0]);
  const auto progress = MakeObject<RecordingProgress>();
  ASSERT_EQ(S_OK, Build(progress.Get()));
  // A message comes at each full thousand, so the last 500 of the 2500 rows add none and the next
  // step follows directly.
  EXPECT_EQ(progress->messages[1], u"1000 records cached");
  EXPECT_EQ(progress->messages[2], u"2000 records cached");
  EXPECT_EQ(progress->messages[3], u"Storing fields info...");
}

TEST_F(MadeIndex, ACancelAtAnyQuestionLeavesNoHalfIndex) {
  data->rows.resize(3000, data->rows[0]);  // also one question while they are read
  // Each pass builds anew and cancels one question later, until a build asks fewer questions than
  // that and completes.
  int questions = 1;
  for (;; ++questions) {
    const auto progress = MakeObject<RecordingProgress>(questions);
    const HRESULT hr = Build(progress.Get());
    if (hr == S_OK) break;
    // Any failure other than the cancel ends the test here; otherwise the loop might never stop.
    ASSERT_EQ(hr, E_ABORT) << questions;
    // The last question comes when all is written.
    ASSERT_TRUE(storage->files.empty() || Failed(Open()) ||
                RecordsOf(index.Get(), 2).size() == data->rows.size())
        << questions;
  }
  // Shows that the loop did cancel at many different places and did not end at once.
  EXPECT_GT(questions, 20);
  EXPECT_EQ(S_OK, Open());
}

TEST_F(MadeIndex, AFailureIsTheResult) {
  // The cases depend on their order: each damage first undoes the one before. Without the
  // push_back of the second case, the pop_back of the third would remove a real relationship.
  const struct {
    const char* what;
    HRESULT expected;
    std::function<void()> damage;
  } cases[] = {
      {"a row that cannot be read", E_ACCESSDENIED, [&] { data->failing_row = 3; }},
      {"a relationship without fields", E_FAIL,
       [&] { data->failing_row = ~size_t{0}, data->relationships.push_back({}); }},
      {"a full disk at the end", kDiskFull,
       [&] { data->relationships.pop_back(), storage->commit_failure = kDiskFull; }},
      {"reference data that no index is described for", E_NOINTERFACE,
       [&] { storage->commit_failure = S_OK, data->describes_index = false; }},
  };
  for (const auto& test : cases) {
    test.damage();
    EXPECT_EQ(Build(), test.expected) << test.what;
  }
  // With the last damage undone too, the same data has to build again.
  data->describes_index = true;
  EXPECT_EQ(Build(), S_OK);

  const auto builder = MakeObject<IndexBuilder>();
  EXPECT_EQ(builder->BuildIndex(nullptr, storage.Get(), u"", nullptr), E_NOINTERFACE);
  EXPECT_EQ(builder->BuildIndex(definition.Get(), nullptr, u"", nullptr), E_POINTER);
  // Without a shape column there is nothing to locate, so the build fails.
  const auto shapeless = MakeObject<MadeReferenceData>(StringArray{u"Name"});
  EXPECT_EQ(
      builder->BuildIndex(MakeObject<MadeDefinition>(shapeless).Get(), storage.Get(), u"", nullptr),
      E_FAIL);
}

}  // namespace

}  // namespace Vrel
