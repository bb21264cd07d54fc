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

using LE::ISequentialFile;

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
    int32_t count = -1;
    EXPECT_EQ(S_OK, OpenTable()->CountRows(Where(condition).Get(), &count));
    return count;
  }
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
  auto storage = store_.Open("wb", 262144);
  EXPECT_EQ(S_OK, storage->Commit());
  EXPECT_EQ(1, Count(u""));
  EXPECT_EQ(NumberBytes(-1, 262144, 0), Data(u"FILEID = -1 and SEGID = 0"));

  storage = store_.Open("wb", 100);
  const std::string bytes = SomeBytes(250);
  for (const char* name : {"first", "second", "the third, last"}) {
    EXPECT_EQ(S_OK, WriteItem(storage.Get(), name, bytes));
  }
  EXPECT_EQ(S_OK, storage->Commit());  // and it stays open
  EXPECT_EQ(bytes.substr(200) + std::string(50, '\0'), Data(u"FILEID = 1 and SEGID = 200"));
  const std::string directory = Data(u"FILEID = -1 and SEGID = 0");
  EXPECT_EQ(NumberBytes(-1, 100, 3, int64_t{250}, -1, -1) + "first", directory.substr(0, 33));
  EXPECT_EQ(100u, directory.size());
  EXPECT_EQ(2, Count(u"FILEID = -1"));

  // The rows of an item that is written anew go at once.
  EXPECT_EQ(S_OK, WriteItem(storage.Get(), "first", "short"));
  EXPECT_EQ(1, Count(u"FILEID = 0"));
  ComPtr<ISequentialFile> file;
  EXPECT_EQ(S_OK, storage->OpenFile("second", "wb", file.Out()));
  EXPECT_EQ(0, Count(u"FILEID = 1"));
  file.Reset();
  storage.Reset();

  storage = store_.Open("rb");
  EXPECT_EQ("short", ReadItem(storage.Get(), "first"));
  EXPECT_EQ("", ReadItem(storage.Get(), "second"));
  EXPECT_EQ(bytes, ReadItem(storage.Get(), "the third, last"));
}

// A writer that is killed leaves the old directory.
TEST_F(TableStorageTest, NeverMixesOldBytesWithNewOnes) {
  ASSERT_EQ(S_OK, WriteItem(store_.Open("wb", 100).Get(), "a", SomeBytes(350)));
  auto storage = store_.Open("r+b");
  ComPtr<ISequentialFile> file;
  ASSERT_EQ(S_OK, storage->OpenFile("a", "wb", file.Out()));
  ASSERT_EQ(S_OK, file->Write(SomeBytes(200, 2).data(), 200));
  std::string read;
  EXPECT_EQ(E_FAIL, ReadItem(store_.Open("rb").Get(), "a", &read));
}

// The old bytes of "a" are gone; what was written of the new ones is no item.
TEST_F(TableStorageTest, CommitsNothingThatAnExceptionEnded) {
  auto storage = store_.Open("wb", 100);
  ASSERT_EQ(S_OK, WriteItem(storage.Get(), "a", SomeBytes(50)));
  ASSERT_EQ(S_OK, WriteItem(storage.Get(), "b", "kept"));
  ASSERT_EQ(S_OK, storage->Commit());
  storage.Reset();
  const auto update = [&] {
    auto opened = store_.Open("r+b");
    ASSERT_EQ(S_OK, WriteItem(opened.Get(), "a", "new"));
    ASSERT_EQ(S_OK, WriteItem(opened.Get(), "c", "more"));
    throw StatusError{E_FAIL};
  };
  EXPECT_THROW(update(), StatusError);
  storage = store_.Open("rb");
  std::string read;
  EXPECT_EQ(E_FAIL, ReadItem(storage.Get(), "a", &read));
  EXPECT_EQ("kept", ReadItem(storage.Get(), "b"));
  EXPECT_EQ(2u, List(storage.Get()).size());
}

// The rows of "a" were in the batch that the disk had no room for, though its file was closed well.
TEST_F(TableStorageTest, NeverCommitsWhatAFullDiskHasLost) {
  ASSERT_EQ(S_OK, WriteItem(store_.Open("wb", 10'000).Get(), "old", "kept"));
  auto storage = store_.Open("r+b");
  {
    const FullDisk full(FileBytes(store_.folder / u"town.gpkg").size());
    EXPECT_EQ(S_OK, WriteItem(storage.Get(), "a", SomeBytes(100'000)));
    EXPECT_TRUE(Failed(storage->Commit()));
  }
  EXPECT_TRUE(Failed(storage->Commit()));
  EXPECT_TRUE(Failed(WriteItem(storage.Get(), "b", "more")));
  storage.Reset();
  storage = store_.Open("rb");
  EXPECT_EQ("kept", ReadItem(storage.Get(), "old"));
  EXPECT_EQ(1u, List(storage.Get()).size());
}

TEST_F(TableStorageTest, FailsForLostRowsAndOtherTables) {
  auto storage = store_.Open("wb", 100);
  EXPECT_EQ(S_OK, WriteItem(storage.Get(), "a", SomeBytes(250)));
  EXPECT_EQ(S_OK, storage->Commit());
  EXPECT_EQ(S_OK, OpenTable()->DeleteRows(Where(u"FILEID = 0 and SEGID = 100").Get()));
  std::string read;
  EXPECT_EQ(E_FAIL, ReadItem(storage.Get(), "a", &read));
  storage.Reset();
  EXPECT_EQ(S_OK, OpenTable()->DeleteRows(Where(u"FILEID = -1").Get()));
  EXPECT_EQ(E_FAIL, store_.TryOpen("r+b", 100, &storage));
  storage.Reset();
  EXPECT_EQ(0, Count(u"FILEID = -1"));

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
  EXPECT_TRUE(Failed(store_.TryOpen("wb", 100, &storage)));
  EXPECT_EQ(1, Count(u""));
}

// SEGID is a 32-bit number.
TEST_F(TableStorageTest, EndsAnItemAtTwoGigabytes) {
  auto storage = store_.Open("wb", 1 << 20);
  ComPtr<ISequentialFile> file;
  ASSERT_EQ(S_OK, storage->OpenFile("a", "wb", file.Out()));
  const std::string segment(1 << 20, 'x');
  EXPECT_EQ(S_OK, storage->WriteSegment(0, 2047, segment.data(), 1));
  EXPECT_EQ(E_FAIL, storage->WriteSegment(0, 2048, segment.data(), 1));
  EXPECT_EQ(1, Count(u"FILEID = 0"));
}

TEST_F(TableStorageTest, ShortensTheNameOfItsIndex) {
  const auto storage = MakeObject<LE::TableStorage>();
  EXPECT_EQ(S_OK, storage->Open(store_.workspace, u"LongLocatorName_lox", "wb", 100));
  // The units of "torName_lox_IDX", each shifted by its place.
  uint32_t hash = 0;
  int place = 0;
  for (const char unit : std::string("torName_lox_IDX")) hash += uint32_t(unit) << place++;
  const auto index = CreateObject<IIndexEdit>(kIndexClass);
  ComPtr<IFieldsEdit> fields = NewFields();
  fields->AddField(NewField(u"FILEID", kFieldInt32).Get());
  EXPECT_EQ(S_OK, index->PutFields(fields.Get()));
  const ComPtr<ITable> table = OpenTable(u"LongLocatorName_lox");
  EXPECT_EQ(S_OK, index->PutName(u"LongLoca"));
  EXPECT_EQ(S_OK, table->AddIndex(index.Get()));
  EXPECT_EQ(S_OK, index->PutName((u"LongLoca" + Format("%08x", hash)).c_str()));
  EXPECT_TRUE(Failed(table->AddIndex(index.Get()))) << "the name is taken";
}

}  // namespace

}  // namespace Vrel
