#include "classic/batch/in_mem_table.h"

#include <gtest/gtest.h>

#include "module/values/variants.h"
#include "platform/data/store_fixture.h"

namespace Vrel {

namespace {

TEST(InMemTable, GivesWhatIsQueuedUntilItsEnd) {
  const ComPtr<IFields> fields = MakeFields({{u"Road", kFieldText, 40}});
  for (const bool is_cancelled : {false, true}) {
    const auto queue = Geocoding::MakeCounted<RowQueue>();
    const auto input = queue->CreateOutputEndpoint();
    const auto stop = std::make_shared<std::atomic<bool>>(false);
    const auto table = MakeObject<InMemTable>(fields.Get(), u"Key", InMemTable::Input{queue, stop});
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> row;
    ComPtr<IRow> got;
    ASSERT_EQ(S_OK, table->OpenCursor(nullptr, VARIANT_FALSE, cursor.Out()));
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

TEST(InMemTable, PutsItsNameBeforeThatOfAMatchedRow) {
  CAllowedAddressTypesCollection allowed;
  allowed.Parse(u"Postal");
  std::string names;
  const auto table = MakeObject<InMemTable>(MakeFields({{u"Loc_name", kFieldText, 40},
                                                        {u"Status", kFieldText, 1},
                                                        {u"Addr_type", kFieldText, 20}})
                                                .Get(),
                                            u"Key",
                                            InMemTable::Output{[&](IRowBuffer* row) {
                                                                 Variant name;
                                                                 row->GetValue(0, name.Out());
                                                                 names +=
                                                                     ToUtf8(ToText(name)) + ";";
                                                                 return S_OK;
                                                               },
                                                               u"US", &allowed});
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_FALSE, cursor.Out()));
  for (const auto& values : {std::initializer_list<Variant>{u"Streets", u"M", u"postal"},
                             {u"", u"T", u"Postal"},
                             {u"Streets", u"U", u"Postal"},
                             {u"Streets", u"M", u"Country"}}) {
    EXPECT_EQ(S_OK, Insert(cursor.Get(), table.Get(), values));
  }
  EXPECT_EQ(names, "US.Streets;US;Streets;Streets;");

  names.clear();
  ComPtr<IRowBuffer> again;
  ASSERT_EQ(S_OK, table->NewRowBuffer(again.Out()));
  again->SetValue(0, Variant(u"Streets"));
  again->SetValue(1, Variant(u"M"));
  again->SetValue(2, Variant(u"Postal"));
  for (int i = 0; i < 2; ++i) EXPECT_EQ(S_OK, cursor->InsertRow(again.Get(), nullptr));
  EXPECT_EQ(names, "US.Streets;US.Streets;");
}

}  // namespace

}  // namespace Vrel
