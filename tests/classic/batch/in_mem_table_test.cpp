/*
 * Feeds a table from a queue and reads it through a cursor, step by step in one thread. The code
 * of each read tells the reader whether to wait, to go on or to stop.
 */
#include "classic/batch/in_mem_table.h"

#include <gtest/gtest.h>

#include "module/values/variants.h"
#include "platform/data/store_fixture.h"

namespace Vrel {

namespace {

TEST(InMemTable, GivesWhatIsQueuedUntilItsEnd) {
  const ComPtr<IFields> fields = MakeFields({{u"Road", kFieldText, 40}});
  // Two things end the rows: a null row in the queue, or the stop flag, which wins over a row that
  // is still queued.
  for (const bool is_cancelled : {false, true}) {
    const auto queue = Geocoding::MakeCounted<RowQueue>();
    const auto input = queue->CreateOutputEndpoint();
    const auto stop = std::make_shared<std::atomic<bool>>(false);
    const auto table = MakeObject<InMemTable>(fields.Get(), u"Key", InMemTable::Input{queue, stop});
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> row;
    ComPtr<IRow> got;
    ASSERT_EQ(S_OK, table->OpenCursor(nullptr, VARIANT_FALSE, cursor.Out()));
    // The key column follows the given fields: Road is 0, Key is 1, and 2 is out of range.
    EXPECT_EQ(1, FindField(cursor.Get(), u"KEY"));
    EXPECT_EQ(E_PENDING, cursor->NextRow(got.Out()));
    ASSERT_EQ(S_OK, table->NewRowBuffer(row.Out()));
    EXPECT_EQ(E_INVALIDARG, row->SetValue(2, Variant(u"x")));
    EXPECT_EQ(S_OK, row->SetValue(1, Variant(u"7")));
    input->Push(row.As<IRow>());
    if (is_cancelled) {
      *stop = true;
    } else {
      EXPECT_EQ(S_OK, cursor->NextRow(got.Out()));
      Variant key;
      EXPECT_EQ(S_OK, got->GetValue(1, key.Out()));
      EXPECT_EQ(ToText(key), u"7");
      input->Push(nullptr);
    }
    EXPECT_EQ(S_FALSE, cursor->NextRow(got.Out()));
    EXPECT_EQ(E_FAIL, cursor->NextRow(got.Out()));
  }
}

}  // namespace

}  // namespace Vrel
