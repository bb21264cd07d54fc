// GeoPackages that other programs made, with good will or without.

#include <gmock/gmock.h>

#include "platform/com/com_object.h"
#include "store_fixture.h"

namespace Vrel {

namespace {

using ForeignFilesTest = StoreTest;

// SQLite can be told by SQL at which address it finds the code that splits texts into words. A file
// that says so itself would choose what the process runs.
TEST_F(ForeignFilesTest, ChooseNoCodeToRun) {
  ASSERT_EQ("", Sql("CREATE VIRTUAL TABLE words USING fts3(word);"
                    "INSERT INTO words VALUES ('elm');"
                    "CREATE TABLE T (Id INTEGER PRIMARY KEY, Name TEXT,"
                    " CHECK (fts3_tokenizer('simple', 'AAAAAAAA') IS NOT 1));"
                    "INSERT INTO gpkg_contents (table_name, data_type) VALUES ('T', 'attributes');"
                    "CREATE TRIGGER look AFTER UPDATE ON gpkg_contents BEGIN"
                    " SELECT count(*) FROM words WHERE word MATCH 'elm'; END"));
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = OpenTable(workspace.Get(), u"T");
  ASSERT_TRUE(table);
  EXPECT_TRUE(Failed(InsertNames(table.Get(), {u"Elm"})));
  ComPtr<ITable> other = Create(workspace.Get(), u"Other");
  EXPECT_EQ(S_OK, InsertNames(other.Get(), {u"Oak"})) << "the trigger finds its words";
  EXPECT_EQ(StringArray{u"failed to read a row"},
            ReadColumn(other.Get(), 1, u"fts3_tokenizer('simple', 'AAAAAAAA') IS NULL"));
}

}  // namespace

}  // namespace Vrel
