/*
 * Follows the index file of a locator through its life: built, searched, renamed, copied,
 * refreshed, damaged and deleted. The tests build it with BuildIndex, change the table or the file
 * behind the engine's back and then search through EngineClient, so the answer or its code shows
 * whether the index was used, refused or done without. Much of this rests on one rule: an index
 * speeds up the search but must not change the answer. Other tests make sure that files which are
 * not this locator's index are left as they were.
 */
#include <gmock/gmock.h>
#include <sqlite3.h>
#include <sys/stat.h>

#include <filesystem>

#include "classic/engine/engine_client.h"
#include "classic/engine/street_index.h"
#include "full_disk.h"
#include "in_child.h"
#include "killed_process.h"
#include "module/diag/cancel_trackers.h"
#include "platform/com/failure.h"
#include "platform/data/sqlite.h"
#include "stop_at.h"
#include "storage/locator/locator_storage.h"

namespace Vrel {
namespace {

// The first answer as address and point, or an empty text when nothing was found or the search
// failed. For 150 Main St the point is 51.0204 0: the left side runs from 100 to 198, and 50/98 of
// a line of length 100 is 51.0204.
std::string FirstOf(EngineClient* engine, const char* line) {
  std::vector<EngineAnswer> answers = engine->Find({line});
  return answers.empty() ? std::string() : answers[0]["Match_addr"] + ": " + answers[0]["Shape"];
}

// Works through a connection of its own, as another program would, while the engine may have the
// same file open. It is closed each time so that no lock stays behind.
void RunSql(const EngineClient& engine, const char* sql) {
  sqlite3* db = nullptr;
  EXPECT_EQ(SQLITE_OK, sqlite3_open(ToUtf8(engine.File()).c_str(), &db));
  EXPECT_EQ(SQLITE_OK, sqlite3_exec(db, sql, nullptr, nullptr, nullptr)) << sql;
  sqlite3_close(db);
}

TEST(IndexFileTest, EditsCountAtOnce) {
  EngineClient engine;
  // The row, its score and whether it is a tie.
  const auto find = [&](const char* line) {
    EngineAnswer answer = engine.Find({line})[0];
    return answer["Ref_ID"] + " " + answer["Score"] + " " + answer["Status"];
  };
  // Adds 300 copies of the first street. Together with the update below, row n has the numbers
  // from 100n to 100n + 99, so 750 fits row 7 alone.
  RunSql(engine,
         "WITH RECURSIVE n (i) AS (VALUES (1) UNION ALL SELECT i + 1 FROM n WHERE i < 300) "
         "INSERT INTO Streets (SHAPE, NAME, TYPE, ZIPL, ZIPR) "
         "SELECT SHAPE, NAME, TYPE, ZIPL, ZIPR FROM Streets, n WHERE OBJECTID = 1");
  RunSql(engine,
         "UPDATE Streets SET L_FROM = 100 * OBJECTID, L_TO = 100 * OBJECTID + 98, "
         "R_FROM = 100 * OBJECTID + 1, R_TO = 100 * OBJECTID + 99");
  // Built once, before the edits: the steps below have to be seen without a refresh.
  ASSERT_EQ(0, BuildIndex(engine.properties));
  // The steps build on each other. With its left side moved away, row 7 still has 701 to 799 on
  // the right, the wrong side for 750, hence 81. Once row 7 is deleted, no range holds 750 and the
  // copies tie at 71. In the end rows 250 and 251 both fit, which makes a tie at 100.
  const std::vector<std::pair<const char*, const char*>> steps = {
      {"SELECT 1", "7 100 M"},
      {"UPDATE Streets SET L_FROM = 90000, L_TO = 90098 WHERE OBJECTID = 7", "7 81 M"},
      {"UPDATE Streets SET L_FROM = 700, L_TO = 798 WHERE OBJECTID = 250", "250 100 M"},
      {"UPDATE Streets SET L_FROM = 5, L_TO = 7 WHERE OBJECTID = 250", "7 81 M"},
      {"DELETE FROM Streets WHERE OBJECTID = 7", "1 71 T"},
      {"UPDATE Streets SET L_FROM = 700, L_TO = 798 WHERE OBJECTID = 250", "250 100 M"},
      {"UPDATE Streets SET L_FROM = 700, L_TO = 798 WHERE OBJECTID = 251", "250 100 T"},
  };
  for (const auto& [edit, found] : steps) {
    RunSql(engine, edit);
    EXPECT_EQ(found, find("750 Main St")) << edit;
  }
}

TEST(IndexFileTest, LivesWithItsLocator) {
  EngineClient engine;
  const char* kFound = "150 MAIN ST: 51.0204 0";
  EXPECT_EQ(kFound, FirstOf(&engine, "150 Main St"));
  EXPECT_FALSE(FileExists(engine.IndexFile()));  // searching writes nothing
  // Without an index file there is nothing to rename or delete, and that counts as success: a
  // locator can be managed before its first build.
  EXPECT_EQ(0, CodeOf([&] { RenameIndexFile(engine.properties.Get(), u"Other"); }));
  EXPECT_EQ(0, CodeOf([&] { DeleteIndexFile(engine.properties.Get()); }));
  const ComPtr<IPropertySet> copy = engine.With(u"SafeLocatorName", u"Copy");
  // Copying does not build what is not there either: the call succeeds and no file appears.
  EXPECT_EQ(0, CodeOf([&] { CopyIndexFile(engine.properties.Get(), copy.Get()); }));
  EXPECT_FALSE(FileExists(engine.folder / u"Copy.lox"));  // the table may be private

  ASSERT_EQ(0, BuildIndex(engine.properties));
  EXPECT_TRUE(FileExists(engine.IndexFile()));
  EXPECT_EQ(kFound, FirstOf(&engine, "150 Main St"));
  EXPECT_GT(engine.Locator().GetIndexSizeKB(), 0);

  EXPECT_EQ(0, CodeOf([&] { CopyIndexFile(engine.properties.Get(), copy.Get()); }));
  EXPECT_TRUE(FileExists(engine.folder / u"Copy.lox"));

  // The index of another locator stays; one that was left behind is in nobody's way.
  ASSERT_TRUE(WriteWholeFile(engine.folder / u"Copy.loc", "Category = Address"));
  EXPECT_EQ(LE_INDEX_NOT_WRITTEN,
            CodeOf([&] { RenameIndexFile(engine.properties.Get(), u"Copy"); }));
  ASSERT_TRUE(MoveFile(engine.folder / u"Copy.lox", engine.folder / u"City.lox", false));
  EXPECT_EQ(0, CodeOf([&] { RenameIndexFile(engine.properties.Get(), u"City"); }));
  EXPECT_FALSE(FileExists(engine.IndexFile()));
  // The rename concerns the file alone. The properties have to get the new name before the engine
  // can find the index again.
  engine.Set("SafeLocatorName", "City");
  EXPECT_EQ(kFound, FirstOf(&engine, "150 Main St"));
  // A name must not lead out of the folder of the locator.
  EXPECT_EQ(LE_NOT_POSSIBLE, CodeOf([&] { RenameIndexFile(engine.properties.Get(), u"../City"); }));
  EXPECT_EQ(0, CodeOf([&] { DeleteIndexFile(engine.properties.Get()); }));
  EXPECT_FALSE(FileExists(engine.folder / u"City.lox"));
  // After the index is gone, the search goes through the table and gives the same answer.
  EXPECT_EQ(kFound, FirstOf(&engine, "150 Main St"));
}

// Meanwhile another locator may have got the name of the copied one.
TEST(IndexFileTest, IsCopiedAsItWasWhenTheCopyBegan) {
  EngineClient engine;
  ASSERT_EQ(0, BuildIndex(engine.properties));
  std::string index, copied;
  ASSERT_TRUE(ReadWholeFile(engine.IndexFile(), &index, 1 << 20));
  // From here on the hold stands for the index as it is now. It has to live until the copy is
  // made, since the file under that name is changed in the next step.
  const IndexHold hold(engine.IndexFile());
  ASSERT_TRUE(WriteWholeFile(engine.IndexFile(), index + "other"));
  const ComPtr<IPropertySet> copy = engine.With(u"SafeLocatorName", u"Copy");
  EXPECT_EQ(0, CodeOf([&] { CopyIndexFile(engine.properties.Get(), copy.Get()); }));
  ASSERT_TRUE(ReadWholeFile(engine.folder / u"Copy.lox", &copied, 1 << 20));
  // Compared as a condition, so that a failure does not print the whole binary content.
  EXPECT_TRUE(copied == index);
}

TEST(IndexFileTest, KnowsNewRowsAfterARefresh) {
  // Once with an index file and once with the property for it removed: both ways have to show new
  // rows at the same moment.
  for (const bool has_file : {true, false}) {
    EngineClient engine;
    if (!has_file) engine.properties->RemoveProperty(u"RD.LocatorIndex");
    ASSERT_EQ(0, BuildIndex(engine.properties));
    EXPECT_EQ("", FirstOf(&engine, "150 Müllerstraße"));
    // Edits of rows that are in the index count at once, but a new row is found only after the
    // next build. The line is 98 long, so 150 lies at exactly 50.
    AddClassicStreet(engine.table.Get(), {u"Müllerstraße", u"", {0, 90, 98, 90}});
    EXPECT_EQ("", FirstOf(&engine, "150 Müllerstraße"));
    ASSERT_EQ(0, BuildIndex(engine.properties));
    EXPECT_EQ("150 MÜLLERSTRAßE: 50 90", FirstOf(&engine, "150 Müllerstraße"));
  }
}

// As the data of a new year come: a file takes the place of the old one.
TEST(IndexFileTest, BelongsToTheDataThatItWasBuiltFrom) {
  for (const bool has_file : {true, false}) {
    EngineClient engine;
    if (!has_file) engine.properties->RemoveProperty(u"RD.LocatorIndex");
    ASSERT_EQ(0, BuildIndex(engine.properties));
    EXPECT_EQ("150 MAIN ST: 51.0204 0", FirstOf(&engine, "150 Main St"));
    const String next = engine.folder / u"next.gpkg";
    // Main now comes second and lies at a height of 9. Row numbers kept from the old file would
    // lead to Elm, so a stale index shows in the address or in the point.
    CreateClassicStreets(next,
                         {{{u"ELM", u"ST", {0, 70, 100, 70}}, {u"MAIN", u"ST", {0, 9, 100, 9}}}});
    ASSERT_TRUE(MoveFile(next, engine.File(), /*replace=*/true));
    ASSERT_EQ(0, BuildIndex(engine.properties));
    EXPECT_EQ("150 MAIN ST: 51.0204 9", FirstOf(&engine, "150 Main St"));
    EXPECT_EQ("150 ELM ST: 51.0204 70", FirstOf(&engine, "150 Elm St"));
  }
}

TEST(IndexFileTest, StaysAsItWasUnlessTheNewOneIsWhole) {
  EngineClient engine;
  ASSERT_EQ(0, BuildIndex(engine.properties));
  String before, after;
  // The identity tells whether it is still the very same file, which equal content would not
  // prove.
  ASSERT_TRUE(GetFileIdentity(engine.IndexFile(), &before));
  EXPECT_EQ(LE_CANCELLED, BuildIndex(engine.properties, MakeObject<StopAt>(1).Get()));
  {
    // The disk is short of space just within this block, since the builds below need it again.
    const FullDisk disk(5000);
    EXPECT_EQ(LE_INDEX_NOT_WRITTEN, BuildIndex(engine.properties));
  }
  EXPECT_THAT(ToUtf8(TakeErrorText()), testing::ContainsRegex(FullDisk::kSentence));
  ASSERT_TRUE(GetFileIdentity(engine.IndexFile(), &after));
  EXPECT_EQ(before, after);
  // What a killed process leaves goes with the next index.
  const auto refresh = [&] { return BuildIndex(engine.properties); };
  // Each round lets the process get a little further before it is killed, until one run comes
  // through. The count must be above 0, or no kill would have been tested.
  int killed = 0;
  while (IsKilledAfter(killed, engine.folder.Native(), refresh)) ++killed;
  EXPECT_GT(killed, 0);
  EXPECT_EQ(0, refresh());
  // All files but the data are counted. One has to be left, the index itself: what the killed runs
  // wrote must be gone.
  int files = 0;
  for (const auto& entry : std::filesystem::directory_iterator(engine.folder.Native())) {
    files += entry.path().extension() != ".gpkg";
  }
  EXPECT_EQ(1, files);
}

// Of a view, as one that joins streets with their other names.
TEST(IndexFileTest, SaysThatIdentifiersRepeat) {
  EngineClient engine;
  // The view joins each row with two others, so every OBJECTID comes twice. An index that finds
  // rows by this number could not tell them apart, and the build has to fail with a clear
  // sentence.
  RunSql(engine,
         "ALTER TABLE Streets RENAME TO once; CREATE VIEW Streets AS SELECT once.OBJECTID, once.* "
         "FROM once JOIN (SELECT 1 UNION ALL SELECT 2)");
  EXPECT_EQ(LE_INDEX_NOT_WRITTEN, BuildIndex(engine.properties));
  EXPECT_THAT(ToUtf8(TakeErrorText()),
              testing::HasSubstr("The table Streets has the same OBJECTID in several rows"));
}

// A street is never missing without a word, whichever byte has changed.
TEST(IndexFileTest, TellsThatItIsDamaged) {
  EngineClient engine;
  ASSERT_EQ(0, BuildIndex(engine.properties));
  std::string whole;
  ASSERT_TRUE(ReadWholeFile(engine.IndexFile(), &whole));
  // Closes the engine after the file is replaced, so that the search opens the new bytes and does
  // not go on with what it had read before.
  const auto locate = [&](const std::string& bytes) {
    EXPECT_TRUE(WriteWholeFile(engine.IndexFile(), bytes));
    engine.Close();
    return engine.Locate({"150 Main St"});
  };
  // Cut in the middle, cut by one page of 4096 bytes, and cut down to the first page.
  for (const size_t length : {whole.size() / 2, whole.size() - 4096, size_t{4096}}) {
    EXPECT_EQ(LE_INDEX_OF_OTHER_KIND, locate(whole.substr(0, length))) << length;
  }
  int refused = 0;
  // Starts behind the header of 100 bytes that every SQLite file has. As 397 does not divide the
  // page size, the changes fall on different places within the pages.
  for (size_t at = 100; at < whole.size(); at += 397) {
    std::string changed = whole;
    changed[at] = static_cast<char>(~changed[at]);
    const int32_t code = locate(changed);
    // A changed byte may go unnoticed by this search, so 0 is accepted, but no other failure is.
    // The count below makes sure that some changes were refused.
    EXPECT_TRUE(code == 0 || code == LE_INDEX_OF_OTHER_KIND) << code << " at " << at;
    refused += code != 0;
  }
  EXPECT_GT(refused, 0);
  EXPECT_EQ(0, BuildIndex(engine.properties));
  EXPECT_EQ(0, engine.Locate({"150 Main St"}));

  // Somebody has made one without check sums, whose views, columns or nodes lead nowhere to an end.
  const ReferenceTable table{EngineSettings(engine.properties.Get())};
  const std::string index = ToUtf8(engine.IndexFile()), made = index + ".made";
  // The empty change is the control: an index made by hand is accepted, so each refusal comes from
  // the change itself. In the last one, nine nodes with 51 ways each give 51 to the power of 8
  // paths, about 46 million million, which a search would never finish. The 51 entries come from
  // 51 pairs of zeros, each replaced by one entry.
  for (const std::string change :
       {"", "ALTER TABLE codes RENAME TO c; CREATE VIEW codes AS SELECT * FROM c",
        "ALTER TABLE zones ADD slow AS (trim(zone))",
        // All 51 ways of a node lead to the next one.
        "WITH RECURSIVE n (i) AS (VALUES (1) UNION ALL SELECT i + 1 FROM n WHERE i < 9) "
        "REPLACE INTO extents_node SELECT i, CAST(x'00080033' || replace(hex(zeroblob(51)), '00', "
        "x'00000000000000' || char(i + 1) || x'FF8000007F800000FF8000007F800000') AS BLOB) "
        "FROM n"}) {
    // The new file is made beside the index and copies its tables, then takes its place. The build
    // at the end of each round restores a sound index for the next one to copy from.
    const std::string sql =
        "ATTACH '" + index +
        "' AS old; PRAGMA application_id = 0x56524C58; PRAGMA user_version = 2;CREATE TABLE about "
        "AS SELECT * FROM old.about;"
        "CREATE TABLE codes AS SELECT * FROM old.codes;"
        "CREATE TABLE zones AS SELECT * FROM old.zones;"
        "CREATE VIRTUAL TABLE extents USING rtree(id, x_min, x_max, y_min, y_max);"
        "INSERT INTO extents SELECT * FROM old.extents;" +
        change;
    sqlite3* db = nullptr;
    ASSERT_EQ(SQLITE_OK, sqlite3_open(made.c_str(), &db));
    ASSERT_EQ(SQLITE_OK, sqlite3_exec(db, sql.c_str(), nullptr, nullptr, nullptr));
    sqlite3_close(db);
    ASSERT_EQ(0, std::rename(made.c_str(), index.c_str()));
    const int32_t code =
        CodeOf([&] { StreetIndex(engine.IndexFile(), table).FindInBox(0, 0, 1, 1); });
    EXPECT_EQ(change.empty() ? 0 : LE_INDEX_OF_OTHER_KIND, code) << change;
    EXPECT_EQ(0, BuildIndex(engine.properties));
  }

  // Made for another table.
  engine.Set("RD.Val.Table1.StreetName", "TYPE");
  EXPECT_EQ(LE_INDEX_OF_OTHER_KIND, engine.Locate({"150 Main St"}));
}

// By another user SQLite reads it in its own way, and the check sums hold all the same.
TEST(IndexFileTest, TellsThatMemoryRanOut) {
  EngineClient engine;
  ASSERT_EQ(0, BuildIndex(engine.properties));
  // Made before the limit is set, so that the lack of memory hits the opening of the index and not
  // the table.
  const ReferenceTable table{EngineSettings(engine.properties.Get())};
  // The limit holds for all of SQLite in this process. The call returns the old one, which is put
  // back before the check, so that later tests have their memory whatever the outcome.
  const int64_t limit = sqlite3_hard_heap_limit64(1);
  const int32_t code = CodeOf([&] { StreetIndex(engine.IndexFile(), table); });
  sqlite3_hard_heap_limit64(limit);
  // A lack of memory must not be reported as a damaged index, which would send people to rebuild a
  // sound file.
  EXPECT_EQ(LE_NO_MEMORY, code);
}

TEST(IndexFileTest, IsReadByThoseWhoCannotWriteIt) {
  EngineClient engine;
  ASSERT_EQ(0, InChild(false, [&] { return BuildIndex(engine.properties); }));
  // Others may enter the folder and read in it but not write, so the reader cannot put any file
  // beside the index.
  ASSERT_EQ(0, chmod(ToUtf8(engine.folder / u"").c_str(), 0755));
  // The code is compared in the child, which hands back just 0 or 1.
  const auto gives = [&](int32_t code) {
    return InChild(true, [&] { return engine.Locate({"150 Main St"}) == code ? 0 : 1; });
  };
  EXPECT_EQ(0, gives(0));
  std::string index;
  ASSERT_TRUE(ReadWholeFile(engine.IndexFile(), &index));
  constexpr size_t kPage = 4096;
  // Changes one bit in the last byte of each page. The refusal shows that pages are checked for
  // this reader too.
  for (size_t end = kPage; end <= index.size(); end += kPage) index[end - 1] ^= 1;
  ASSERT_TRUE(WriteWholeFile(engine.IndexFile(), index));
  EXPECT_EQ(0, gives(LE_INDEX_OF_OTHER_KIND));
}

TEST(IndexFileTest, LeavesFilesOfOthersAlone) {
  EngineClient engine;
  engine.Set("RD.IndexFile", "IdxFile1");
  engine.Set("RD.IndexFileName", "Streets.aig");
  const String file = engine.folder / u"Streets.aig";
  const std::string content = "an index of another program";
  ASSERT_TRUE(WriteWholeFile(file, content));
  // A file of another kind under the configured name does not stop the search, which does without
  // an index.
  EXPECT_EQ(0, engine.Locate({"150 Main St"}));
  EXPECT_EQ(LE_NOT_POSSIBLE, BuildIndex(engine.properties));
  // Asked twice, since the first refusal must not leave anything behind that lets the second one
  // through.
  EXPECT_EQ(LE_NOT_POSSIBLE, BuildIndex(engine.properties));
  // Deleting reports success but keeps the foreign file, as the comparison of the bytes shows.
  EXPECT_EQ(0, CodeOf([&] { DeleteIndexFile(engine.properties.Get()); }));
  std::string bytes;
  ASSERT_TRUE(ReadWholeFile(file, &bytes));
  EXPECT_EQ(content, bytes);

  // A new file, too, is only made where it is nothing else: shells run what they find here.
  engine.Set("RD.IndexFileName", ".profile");
  EXPECT_EQ(LE_NOT_POSSIBLE, BuildIndex(engine.properties));
  EXPECT_FALSE(FileExists(engine.folder / u".profile"));
  // Nor where others may read what is private. A locator in a database lies in no folder.
  const TempFolder shared;
  engine.Set("RD.IndexFileName", (shared.Native() + "/Streets.aig").c_str());
  // Refused with a folder for the locator and with none: an absolute path must not become
  // acceptable because there is nothing to compare it with.
  for (const String& place : {engine.folder / u"", String()}) {
    engine.Set("DefaultPath", ToUtf8(place));
    EXPECT_EQ(LE_NOT_POSSIBLE, BuildIndex(engine.properties));
    EXPECT_FALSE(FileExists(shared / u"Streets.aig"));
  }
  engine.Set("DefaultPath", ToUtf8(engine.folder / u""));
  // A folder below that of the locator is allowed, so the rule is about leaving the folder and not
  // about paths as such.
  ASSERT_TRUE(CreateFolder(engine.folder / u"x"));
  engine.Set("RD.IndexFileName", "x/Streets.aig");
  EXPECT_EQ(0, BuildIndex(engine.properties));
  // One that is there belongs to the data of somebody else.
  ASSERT_TRUE(CopyFile(engine.folder / u"x/Streets.aig", shared / u"Streets.aig"));
  engine.Set("RD.IndexFileName", (shared.Native() + "/Streets.aig").c_str());
  // An index outside the folder may be read, but it is not written, even though its kind and its
  // data fit.
  EXPECT_EQ(0, engine.Locate({"150 Main St"}));
  EXPECT_EQ(LE_NOT_POSSIBLE, BuildIndex(engine.properties));
  engine.Set("RD.IndexFileName", "Streets.aig");

  // A main index belongs to the data: it stays when the locator goes.
  ASSERT_TRUE(DeleteFile(file));
  EXPECT_EQ(0, BuildIndex(engine.properties));
  // Unlike the .lox file of a locator, which this call removes, the file named by the setting
  // stays.
  EXPECT_EQ(0, CodeOf([&] { DeleteIndexFile(engine.properties.Get()); }));
  EXPECT_TRUE(FileExists(file));

  // Nor does the setting lead to the index of another locator.
  const String other = engine.folder / u"Other.lox";
  ASSERT_TRUE(MoveFile(file, other, false) &&
              WriteWholeFile(engine.folder / u"Other.loc", "entry"));
  ASSERT_TRUE(ReadWholeFile(other, &bytes));
  engine.Set("RD.IndexFileName", "Other.lox");
  // With another column a rebuild would give other content, so equal bytes afterwards prove that
  // the file was not written.
  engine.Set("RD.Val.Table1.StreetName", "TYPE");
  std::string after;
  EXPECT_EQ(LE_NOT_POSSIBLE, BuildIndex(engine.properties));
  EXPECT_TRUE(ReadWholeFile(other, &after) && bytes == after);
}

}  // namespace
}  // namespace Vrel
