/*
 * Writes small compressed index files into a memory storage, loads them through a data manager and
 * checks what the record assembler reads back. The fixture supplies default files, and Open builds
 * a fresh manager and assembler over them, so a test that changes the stored files has to do it
 * before Open. SetResult then hands over a list of record ids, which Next or NextIds walk through.
 * Texts, numbers, keys and shapes are asked for by record id and do not depend on how far the walk
 * has come.
 */
#include "index/search/gg_result_record_assembler.h"

#include <gmock/gmock.h>

#include <thread>

#include "index/search/component_files.h"
#include "index/search/gg_data_manager.h"
#include "index/structures/dictionary/dictionary_fixture.h"
#include "index/structures/shape/shape_fixture.h"
#include "interfaces/engine/plugins/primitive_shape.h"
#include "interfaces/index/search/database_record.h"
#include "interfaces/index/search/record_batch.h"
#include "memory_storage.h"
#include "storage/index-files/compound_file_factory.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using Ids = std::vector<uint32_t>;

// A key is the position of its word in the list: with Aarau, Bern and Chur, key 0 reads back as
// Aarau and key 1 as Bern.
std::string Dictionary(uint32_t field, const std::vector<String>& words) {
  return ComponentBytes(CompressedComponent([&](CCompFileStream& out) {
    out.WriteUInt32(kComponentVersion);
    out.WriteUInt32(field);
    StoreValues<uint32_t>(TreeArray(words), out, 512);
  }));
}

// Texts win if there are any. A column with neither is written as a column of keys without values.
struct Column {
  uint32_t field;
  Ids numbers;  // else texts
  StringArray texts = {};
};

// Writes the header, the fields, the kinds and a table of starts, then the columns. Where a column
// starts is known only once those before it are written, so the table is filled with zeros first
// and corrected column by column.
std::string Values(uint32_t record_count, const std::vector<Column>& columns) {
  return ComponentBytes(CompressedComponent([&](CCompFileStream& out) {
    const auto count = static_cast<uint32_t>(columns.size());
    out.WriteUInt32(kComponentVersion);
    out.WriteUInt32(count);
    for (const Column& column : columns) out.WriteUInt32(column.field);
    out.WriteUInt32(record_count);
    out.WriteUInt32(count);
    for (const Column& column : columns) {
      out.WriteUInt32(column.texts.empty() ? CGGReverseRelationship::kKeyId
                                           : CGGReverseRelationship::kText);
    }
    const uint64_t starts = out.AlignToWord();
    for (uint32_t i = 0; i < count; ++i) out.WriteUInt32(0);
    for (uint32_t i = 0; i < count; ++i) {
      const uint64_t start = out.AlignToWord();
      out.Seek(starts + 4 * i);
      out.WriteUInt32(static_cast<uint32_t>(start));
      // Back from the table to the column. Without this the values would overwrite the starts that
      // follow.
      out.Seek(start);
      if (columns[i].texts.empty()) {
        StoreValues<uint32_t>(columns[i].numbers, out, 100);
      } else {
        StoreValues<String>(columns[i].texts, out, 100);
      }
    }
  }));
}

// Gives fixed ids in the order they were passed and never filters them, so a record that is
// missing from a walk was left out by the assembler. It does no locking and relies on its caller
// to let in one thread at a time.
class FoundIds final : public EngineObject<CGGSearchResultI> {
 public:
  explicit FoundIds(Ids ids, bool is_spatial = false)
      : ids_(std::move(ids)), is_spatial_(is_spatial) {}
  void Reset(const XYExtent* extent) override {
    next_ = 0;
    has_extent = extent != nullptr;
  }
  bool Next(uint32_t* id) override {
    if (next_ == ids_.size()) return false;
    *id = ids_[next_++];
    return true;
  }
  uint32_t GetCount() override { return static_cast<uint32_t>(ids_.size()); }
  bool IsSpatial() override { return is_spatial_; }

  bool has_extent = false;

 private:
  const Ids ids_;
  const bool is_spatial_;
  size_t next_ = 0;
};

// Towns (field 2, a dictionary), notes (4) and the ids of their shapes (7).
class ResultRecords : public testing::Test {
 protected:
  ResultRecords() {
    files_->Init(storage_.Get());
    ShapeFixture shapes{.block_size = 1};
    // One point each, at x = 10, 20 and 30 with y = 50, so shape 1 lies at x = 20.
    for (double x : {10, 20, 30}) shapes.Add({{{x, 50}}});
    // Four records. Number 0 has key 2, Chur, and shape 0; number 2 has no town; number 3 has key
    // 1, Bern, but no shape.
    storage_->files = {{"2.ggd", Dictionary(2, {u"Aarau", u"Bern", u"Chur"})},
                       {"2_4_7.rev", Values(4, {{4, {9, 9, 9, 9}},
                                                {2, {2, 0, kNoId, 1}},
                                                {4, {}, {u"a", u"b", u"c", u"d"}},
                                                {7, {0, 1, 2, kNoId}}})},
                       {"7.shs", shapes.CompressedBytes()}};
  }
  bool Open() {
    rows_ = MakeEngineObject<CGGResultRecordAssembler>();
    index_ = MakeEngineObject<CGGDataManager>();
    index_->LoadIndexDirectory(files_);
    return rows_->Init(*index_);
  }
  Ids Rest() {
    Ids ids;
    for (uint32_t record; rows_->Next(&record);) ids.push_back(record);
    return ids;
  }
  // The text starts as "old", so a call that succeeds without writing shows up. A refused call
  // gives "?", which differs from an empty value.
  String Field(uint32_t record, uint32_t field) {
    String text = u"old";
    return rows_->GetFieldValue(record, field, &text) ? text : u"?";
  }

  ComPtr<MemoryStorageOpener> storage_ = MakeObject<MemoryStorageOpener>();
  CHndl<CCompoundFileFactory> files_ = MakeEngineObject<CCompoundFileFactory>();
  CHndl<CGGDataManager> index_ = MakeEngineObject<CGGDataManager>();
  CHndl<CGGResultRecordAssembler> rows_;
};

TEST_F(ResultRecords, GiveTheNumbersOfManyAtOnce) {
  constexpr int32_t kOther = IRecordBatch::kNoNumber, kEmpty = IRecordBatch::kEmpty;
  // Only plain decimal digits without a leading zero, up to 999999999, count as a number: "07",
  // "-1" and "1000000000" do not. An empty text is told apart from both.
  StringArray texts{u"", u"1A", u"0", u"07", u"999999999", u"1000000000", u"12", u"-1"};
  const std::vector<int32_t> numbers{kEmpty, kOther, 0, kOther, 999'999'999, kOther, 12, kOther};
  for (uint32_t i = 8; i < 250; ++i) texts.push_back(u"5");
  Ids values{0, 999'999'999, 1'000'000'000, 7, kNoId, 3, 4, 5};
  values.resize(texts.size(), 6);
  storage_->files["2_4_7.rev"] =
      Values(static_cast<uint32_t>(texts.size()),
             {{4, {}, texts}, {5, values}, {2, Ids(texts.size())}, {7, Ids(texts.size())}});
  ASSERT_TRUE(Open());
  Ids ids;
  // Ten ids, taken in batches of at most eight, leave two for the second batch.
  rows_->SetResult(MakeEngineObject<FoundIds>(Ids{0, 1, 2, 3, 4, 5, 6, 7, 249, 100}), nullptr);
  ASSERT_TRUE(rows_->NextIds(8, &ids));
  EXPECT_EQ(ids.size(), 8);
  std::vector<int32_t> read(ids.size());
  ASSERT_TRUE(rows_->GetNumbers(ids, 4, read.data()));
  EXPECT_EQ(read, numbers);
  ASSERT_TRUE(rows_->GetNumbers(ids, 5, read.data()));
  EXPECT_THAT(read, ElementsAre(0, 999'999'999, kOther, 7, kOther, 3, 4, 5));
  EXPECT_FALSE(rows_->GetNumbers(ids, 2, read.data()));  // keys of a dictionary
  EXPECT_FALSE(rows_->GetNumbers(ids, 9, read.data()));

  // Numbers are keys themselves, and an empty text has one that is none of them.
  constexpr uint32_t kNone = IDatabaseRecord::kNotNumbered;
  Ids keys(ids.size());
  rows_->GetKeys(ids, 4, keys.data());
  // The key of an empty text lies above the greatest number, so it cannot be mistaken for the key
  // of one.
  EXPECT_GT(keys[0], 999'999'999);
  EXPECT_THAT(keys,
              ElementsAre(testing::Ne(kNone), kNone, 0, kNone, 999'999'999, kNone, 12, kNone));
  rows_->GetKeys(ids, 2, keys.data());
  EXPECT_THAT(keys, testing::Each(0));
  rows_->GetKeys(ids, 9, keys.data());
  EXPECT_THAT(keys, testing::Each(kNone));

  // The list shrinks to what is left. Only the first two places of read are filled after this,
  // although it still has eight.
  ASSERT_TRUE(rows_->NextIds(8, &ids));
  EXPECT_THAT(ids, ElementsAre(249, 100));
  ASSERT_TRUE(rows_->GetNumbers(ids, 4, read.data()));
  EXPECT_EQ(read[0], 5);
  EXPECT_FALSE(rows_->NextIds(8, &ids));
  EXPECT_TRUE(ids.empty());
  // The walk is over, yet a record can still be read by its id.
  EXPECT_EQ(Field(6, 4), u"12");
}

TEST_F(ResultRecords, HaveTheTextsOfTheirFieldsAndAShape) {
  ASSERT_TRUE(Open());
  uint32_t row = 0;
  EXPECT_FALSE(rows_->Next(&row));  // no result yet
  rows_->SetResult(MakeEngineObject<FoundIds>(Ids{1, 2, 3}), nullptr);
  ASSERT_TRUE(rows_->Next(&row));
  index_.Reset();  // rows outlive the index

  EXPECT_EQ(row, 1);
  EXPECT_EQ(Field(row, 2), u"Aarau");
  EXPECT_EQ(Field(row, 4), u"b");  // stored twice: the later column
  EXPECT_EQ(Field(row, 3), u"");   // not stored
  EXPECT_EQ(Field(row, 8), u"?");
  // Takes row by reference, so it follows the walk and asks for the key of the current record.
  const auto key = [&](uint32_t field) {
    uint32_t key = 0;
    rows_->GetKeys({&row, 1}, field, &key);
    return key;
  };
  EXPECT_EQ(key(2), 0);
  EXPECT_EQ(key(4), IDatabaseRecord::kNotNumbered);
  EXPECT_EQ(key(8), IDatabaseRecord::kNotNumbered);
  ComPtr<IPrimitiveShape> shape;
  // Record 1 has shape 1, the point at x = 20.
  ASSERT_TRUE(rows_->GetShape(row, shape.Out()));
  ShapeExtent extent;
  EXPECT_EQ(shape->GetExtent(0, &extent), S_OK);
  EXPECT_NEAR(extent.x_min, 20, 1e-6);

  ASSERT_TRUE(rows_->Next(&row));
  EXPECT_EQ(Field(row, 2), u"");  // a record without a key
  EXPECT_EQ(key(2), kNoId);
  ASSERT_TRUE(rows_->Next(&row));
  // Record 3 has kNoId in the column of shape ids.
  EXPECT_FALSE(rows_->GetShape(row, shape.Out()));
  EXPECT_FALSE(rows_->Next(&row));
}

TEST_F(ResultRecords, LieInTheArea) {
  ASSERT_TRUE(Open());
  const XYExtent area{15, 0, 40, 60};
  auto found = MakeEngineObject<FoundIds>(Ids{3, 2, 0, 1});
  rows_->SetResult(found, &area);
  EXPECT_TRUE(found->has_extent);
  // Record 0 lies at x = 10, left of the area, and record 3 has no shape to compare. The other two
  // keep the order of the result.
  EXPECT_THAT(Rest(), ElementsAre(2, 1));
  rows_->Reset();
  EXPECT_THAT(Rest(), ElementsAre(2, 1));
  // One that knows the area leaves records out itself.
  rows_->SetResult(MakeEngineObject<FoundIds>(Ids{0, 1}, true), &area);
  // Record 0 comes through although it lies outside, because the assembler does not check a
  // spatial result again.
  EXPECT_THAT(Rest(), ElementsAre(0, 1));
  // The same result was read to its end before, so SetResult has to rewind it as well as take the
  // area away.
  rows_->SetResult(found, nullptr);
  EXPECT_FALSE(found->has_extent);
  EXPECT_THAT(Rest(), ElementsAre(3, 2, 0, 1));
}

TEST_F(ResultRecords, NeedStoredValuesButNoShapes) {
  storage_->files.erase("7.shs");
  ASSERT_TRUE(Open());
  const XYExtent area{15, 0, 40, 60};
  // Without shapes the area cannot be applied, and record 0 is given. Id 4 is one past the last of
  // the four records: the walk passes it on, and reading its value throws.
  rows_->SetResult(MakeEngineObject<FoundIds>(Ids{0, 4}), &area);
  uint32_t row = 0;
  ASSERT_TRUE(rows_->Next(&row));
  ComPtr<IPrimitiveShape> shape;
  EXPECT_FALSE(rows_->GetShape(row, shape.Out()));
  ASSERT_TRUE(rows_->Next(&row));
  EXPECT_THROW(Field(row, 2), CException);  // no such record
  storage_->files.erase("2_4_7.rev");
  EXPECT_FALSE(Open());
}

TEST_F(ResultRecords, AreReadBySeveralThreads) {
  ASSERT_TRUE(Open());
  // The same record 4000 times, so the sum is right only if no entry is lost or given out twice
  // and each read succeeds.
  rows_->SetResult(MakeEngineObject<FoundIds>(Ids(4000, 3)), nullptr);
  std::atomic<int> good{0};
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (uint32_t row; rows_->Next(&row);) {
        good += Field(row, 2) == u"Bern" && Field(row, 4) == u"d";
      }
    });
  }
  // Destroying the threads joins them, which must happen before the sum is read.
  threads.clear();
  EXPECT_EQ(good, 4000);
}

}  // namespace

}  // namespace Vrel
