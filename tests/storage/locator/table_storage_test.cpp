// The rows behind a storage in a database.
#include "storage/locator/table_storage.h"

#include <gtest/gtest.h>

#include "full_disk.h"
#include "platform/core/values.h"
#include "platform/data/arrays.h"
#include "platform/data/fields.h"
#include "storage/container_fixture.h"
#include "storage/locator/stores.h"

namespace Vrel {

namespace {

// Looks past the storage at its table, opened by name through the same workspace. Each look opens
// the table anew and picks rows by a condition on FILEID and SEGID.
class TableStorageTest : public testing::Test {
 protected:
  ComPtr<ITable> OpenTable(const char16_t* name = u"Town_lox") {
    ComPtr<ITable> table;
    EXPECT_EQ(S_OK, store_.workspace.As<ITableStore>()->OpenTable(name, table.Out()));
    return table;
  }
  static ComPtr<IQueryFilter> Where(const char16_t* condition) {
    auto filter = CreateObject<IQueryFilter>(kQueryFilterClass);
    filter->PutWhere(condition);
    return filter;
  }
  int32_t Count(const char16_t* condition) {
    // Starts at a number that no count can be, so a call that fails without setting it cannot pass
    // for an empty table.
    int32_t count = -1;
    EXPECT_EQ(S_OK, OpenTable()->CountRows(Where(condition).Get(), &count));
    return count;
  }
  // Returns the blob of the first row that fits, or "none" if there is no row or its value cannot
  // be read. The bytes are copied into the string, since the pointer from GetBytes belongs to the
  // blob.
  std::string Data(const char16_t* condition) {
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    Variant data;
    EXPECT_EQ(S_OK, OpenTable()->OpenCursor(Where(condition).Get(), VARIANT_FALSE, cursor.Out()));
    if (cursor->NextRow(row.Out()) != S_OK || row->GetValue(2, data.Out()) != S_OK) return "none";
    const uint8_t* bytes;
    uint32_t count;
    EXPECT_EQ(S_OK, QueryFor<IMemoryBlob>(data.Get().punkVal)->GetBytes(&bytes, &count));
    return {reinterpret_cast<const char*>(bytes), count};
  }
  TableStore store_;
};

TEST_F(TableStorageTest, KeepsSegmentsAndDirectoryInRows) {
  Fill(store_, 262144, {});
  EXPECT_EQ(1, Count(u""));
  // Even a storage without items has a directory row: -1, the segment size and a count of 0.
  EXPECT_EQ(NumberBytes(-1, 262144, 0), Data(u"FILEID = -1 and SEGID = 0"));

  const std::string bytes = SomeBytes(250);
  Fill(store_, 100, {{"first", bytes}, {"second", bytes}, {"the third, last", bytes}});
  // SEGID is the offset of a segment's first byte, and items count from 0, so this is the last
  // segment of "second". Its 50 remaining bytes are filled up with zeros.
  EXPECT_EQ(bytes.substr(200) + std::string(50, '\0'), Data(u"FILEID = 1 and SEGID = 200"));
  const std::string directory = Data(u"FILEID = -1 and SEGID = 0");
  // Three 32-bit numbers, one of 64 bits and two more of 32 make 28 bytes, and "first" brings them
  // to 33.
  EXPECT_EQ(NumberBytes(-1, 100, 3, int64_t{250}, -1, -1) + "first", directory.substr(0, 33));
  EXPECT_EQ(100u, directory.size());
  // The directory is cut into segments like an item. It does not fit into 100 bytes, so the first
  // row is full and a second one follows.
  EXPECT_EQ(2, Count(u"FILEID = -1"));
  EXPECT_EQ(bytes, ReadItem(store_.Open().Get(), "the third, last"));
}

// The rows of "a" were in the batch that the disk had no room for, though its file was closed well.
TEST_F(TableStorageTest, NeverCommitsWhatAFullDiskHasLost) {
  const auto storage = store_.Create(10'000);
  {
    const FullDisk full(FileBytes(store_.folder / u"town.gpkg").size());
    // Ten segments of 10000 bytes are accepted although the database has no room to grow, so only
    // the commit can tell of the loss.
    EXPECT_EQ(S_OK, WriteItem(storage.Get(), "a", SomeBytes(100'000)));
    EXPECT_TRUE(Failed(storage->Commit()));
  }
  EXPECT_TRUE(Failed(storage->Commit()));
  // After the failure the storage takes no further items, even with room on the disk again.
  EXPECT_TRUE(Failed(WriteItem(storage.Get(), "b", "more")));
  EXPECT_TRUE(Failed(store_.TryOpen()));
}

TEST_F(TableStorageTest, FailsForLostRowsAndOtherTables) {
  Fill(store_, 100, {{"a", SomeBytes(250)}});
  // The item has segments at 0, 100 and 200, and the middle one goes. The directory is whole, so
  // the storage still opens and only reading "a" fails.
  EXPECT_EQ(S_OK, OpenTable()->DeleteRows(Where(u"FILEID = 0 and SEGID = 100").Get()));
  std::string read;
  EXPECT_EQ(E_FAIL, ReadItem(store_.Open().Get(), "a", &read));
  // Without its directory the storage cannot be opened at all.
  EXPECT_EQ(S_OK, OpenTable()->DeleteRows(Where(u"FILEID = -1").Get()));
  EXPECT_EQ(E_FAIL, store_.TryOpen());

  // A table of the user's that happens to have the name is never emptied.
  EXPECT_EQ(S_OK, OpenTable().As<IDataset>()->Delete());
  ComPtr<IFieldsEdit> fields = NewFields();
  fields->AddField(NewField(u"NAME", kFieldText).Get());
  ComPtr<ITable> table;
  ASSERT_EQ(S_OK, store_.workspace.As<ITableStore>()->CreateTable(
                      u"Town_lox", fields.Get(), nullptr, nullptr, u"", table.Out()));
  ComPtr<IRow> row;
  ASSERT_EQ(S_OK, table->CreateRow(row.Out()));
  ASSERT_EQ(S_OK, QueryFor<IStoredObject>(row.Get())->Store());
  EXPECT_TRUE(Failed(MakeObject<LE::TableStorage>()->Create(store_.workspace, u"Town_lox", 100)));
  // The refused Create must have left the user's row where it was.
  EXPECT_EQ(1, Count(u""));
}

// SEGID is a 32-bit number.
TEST_F(TableStorageTest, EndsAnItemAtTwoGigabytes) {
  const auto storage = store_.Create(1 << 20);
  const std::string segment(1 << 20, 'x');
  // Segment 2047 begins at 2047 * 1048576 = 2146435072, which still fits into a signed 32-bit
  // number. Segment 2048 would begin at 2147483648, one more than the largest.
  storage->PutSegment(0, 2047, segment.data());
  EXPECT_THROW(storage->PutSegment(0, 2048, segment.data()), StatusError);
  // The refused segment must not leave a row behind, for instance under a wrapped offset.
  EXPECT_EQ(1, Count(u"FILEID = 0"));
}

TEST_F(TableStorageTest, ShortensTheNameOfItsIndex) {
  const auto storage = MakeObject<LE::TableStorage>();
  EXPECT_EQ(S_OK, storage->Create(store_.workspace, u"LongLocatorName_lox", 100));
  // The units of "torName_lox_IDX", each shifted by its place.
  uint32_t hash = 0;
  int place = 0;
  // The first eight characters of "LongLocatorName_lox_IDX" stay as they are, and the other 15 go
  // into the sum. It begins with 't' = 116 and 'o' = 111 shifted by one, 222, which makes 338.
  for (const char unit : std::string("torName_lox_IDX")) hash += uint32_t(unit) << place++;
  const auto index = CreateObject<IIndexEdit>(kIndexClass);
  ComPtr<IFieldsEdit> fields = NewFields();
  fields->AddField(NewField(u"FILEID", kFieldInt32).Get());
  EXPECT_EQ(S_OK, index->PutFields(fields.Get()));
  const ComPtr<ITable> table = OpenTable(u"LongLocatorName_lox");
  EXPECT_EQ(S_OK, index->PutName(u"LongLoca"));
  // Shows that an index on this field can be added under a free name. The failure below can then
  // be put down to the name alone.
  EXPECT_EQ(S_OK, table->AddIndex(index.Get()));
  EXPECT_EQ(S_OK, index->PutName((u"LongLoca" + Format("%08x", hash)).c_str()));
  EXPECT_TRUE(Failed(table->AddIndex(index.Get()))) << "the name is taken";
}

}  // namespace

}  // namespace Vrel
