// GeoPackages that other programs made, with good will or without.

#include <fcntl.h>
#include <gmock/gmock.h>
#include <grp.h>
#include <sys/stat.h>

#include <bit>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <limits>
#include <thread>

#include "full_disk.h"
#include "in_child.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "platform/data/metadata.h"
#include "platform/data/names.h"
#include "platform/data/reading_limit.h"
#include "platform/data/sqlite.h"
#include "platform/data/store.h"
#include "platform/system/files.h"
#include "platform/system/privacy.h"
#include "store_fixture.h"

namespace Vrel {

namespace {

using ForeignFilesTest = StoreTest;
using testing::AllOf;
using testing::HasSubstr;

// A shape as SQL writes it: the header of the format, then well-known binary.
std::string Stored(const std::string& wkb) { return "X'4750000100000000" + wkb + "'"; }
std::string Hex(std::initializer_list<double> numbers) {
  std::string hex;
  for (double number : numbers) {
    for (int i = 0; i < 8; ++i) {
      char digits[3];
      // The multiplication binds first, then the shift, then the mask: for i = 7 the highest byte
      // is moved down by 56 bits and printed with two digits.
      std::snprintf(digits, sizeof(digits), "%02X",
                    static_cast<unsigned>(std::bit_cast<uint64_t>(number) >> 8 * i & 255));
      hex += digits;
    }
  }
  return hex;
}

// Asks one field after the other for a geometry definition and stops at the first that has one.
// The result is null for a table without shapes, which CodeOf turns into -1.
ComPtr<ISpatialReference> ReferenceOf(ITable* table) {
  ComPtr<IFields> fields;
  ComPtr<IGeometryDefinition> definition;
  ComPtr<ISpatialReference> reference;
  int32_t count = 0;
  table->get_Fields(fields.Out());
  fields->GetCount(&count);
  for (int32_t i = 0; i < count && !definition; ++i) {
    ComPtr<IField> field;
    fields->GetField(i, field.Out());
    field->GetGeometryDefinition(definition.Out());
  }
  if (definition) definition->GetSpatialReference(reference.Out());
  return reference;
}
int32_t CodeOf(ITable* table) {
  // -1 stays when the table has no reference. It differs from 0, which the tests below expect for
  // a system that is known by its text but has no code.
  int32_t code = -1;
  if (auto reference = ReferenceOf(table)) reference->GetFactoryCode(&code);
  return code;
}

// SQLite can be told by SQL at which address it finds the code that splits texts into words. A file
// that says so itself would choose what the process runs.
TEST_F(ForeignFilesTest, ChooseNoCodeToRun) {
  // The file calls for the tokenizer in two places: in a check that runs for each row that comes
  // into T, and, by way of the words table, in a trigger on gpkg_contents. The first must make
  // inserting fail, and the second must not disturb writing to another table.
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
  // The check of T cannot be evaluated without the function, so the row is refused instead of
  // being stored unchecked.
  EXPECT_TRUE(Failed(InsertNames(table.Get(), {u"Elm"})));
  ComPtr<ITable> other = Create(workspace.Get(), u"Other");
  EXPECT_EQ(S_OK, InsertNames(other.Get(), {u"Oak"}));
  // A condition that comes from the caller gets no further than one in the file: the table opens,
  // and reading its rows fails.
  EXPECT_EQ(StringArray{u"failed to read a row"},
            ReadColumn(other.Get(), 1, u"fts3_tokenizer('simple', 'AAAAAAAA') IS NULL"));
}

// Nor do they change what others load into them: triggers run for the rows of their tables alone.
TEST_F(ForeignFilesTest, HaveNoTriggersOnOtherTables) {
  // Each trigger hangs on a table of the format that is written along with T: when metadata is
  // stored, when the entry of T is updated, and when it is made. If one of them ran, either a name
  // in T or the identifier of T would change.
  ASSERT_EQ("", Sql("CREATE TABLE vrel_metadata (dataset_type INTEGER, name TEXT, document TEXT);"
                    "CREATE TRIGGER more AFTER INSERT ON vrel_metadata BEGIN"
                    " UPDATE T SET Name = 'Ash'; END;"
                    "CREATE TRIGGER theirs AFTER UPDATE ON gpkg_contents BEGIN"
                    " UPDATE T SET Name = 'Oak'; END;"
                    "CREATE TRIGGER also AFTER INSERT ON gpkg_contents BEGIN"
                    " UPDATE gpkg_contents SET identifier = 'Oak'; END"));
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = Create(workspace.Get(), u"T");
  // The row and the metadata are written in one edit session, so what the triggers might have done
  // would be saved together with them by StopEditing(VARIANT_TRUE).
  const auto session = workspace.As<IEditSession>();
  EXPECT_EQ(S_OK, session->StartEditing(VARIANT_FALSE));
  EXPECT_EQ(S_OK, InsertNames(table.Get(), {u"Elm"}));
  EXPECT_EQ(S_OK, table.As<IMetadata>()->PutMetadata(
                      CreateObject<IPropertySet>(kXmlPropertySetClass).Get()));
  EXPECT_EQ(S_OK, session->StopEditing(VARIANT_TRUE));
  // The row of metadata has arrived, so the trigger on that table had its occasion. That "Elm" and
  // the identifier "T" are still there shows that none of the three ran.
  EXPECT_EQ("1", Sql("SELECT count(*) FROM vrel_metadata"));
  EXPECT_EQ(StringArray{u"Elm"}, ReadColumn(table.Get(), 1));
  EXPECT_EQ("T", Sql("SELECT identifier FROM gpkg_contents"));
}

// Their owner answers for what stands in an open table, whatever has the name of its file by now.
TEST_F(ForeignFilesTest, KeepTheirOwnerWhileTheyAreOpen) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  const std::string path = NativePath(folder_ / kFile);
  const String name = FileSystemPath(folder_ / kFile).GetBaseName();
  Create(Open().Get(), name.c_str());
  // The file gets its other owner before it is opened below, so both workspaces begin with a file
  // of user 65534.
  ASSERT_EQ(0, chown(path.c_str(), 65534, 65534));
  // The same file is opened as a database and as a table of its folder, because the two ways must
  // both remember the owner.
  const ComPtr<IWorkspace> database = Open(),
                           around = Open(folder_ / u"", kFolderWorkspaceFactoryClass);
  const ComPtr<ITable> tables[] = {OpenTable(database.Get(), name.c_str()),
                                   OpenTable(around.Get(), name.c_str())};
  // The copy belongs to root, who runs the test, and the rename puts it under the old name. The
  // open connections still hold the former file, so asking for the owner by path would now give
  // the wrong user.
  std::filesystem::copy_file(path, path + ".mine");
  std::filesystem::rename(path + ".mine", path);
  EXPECT_FALSE(NamerOf(database.As<IDataset>().Get()).empty());
  for (const auto& table : tables) EXPECT_FALSE(NamerOf(table.As<IDataset>().Get()).empty());
}

TEST_F(ForeignFilesTest, TellNobodyWhereTheyLieAndWhatIsAsked) {
  // The names stand for tables that SQLite itself provides: where the open files lie, which tables
  // there are, and which statements are running. One is written with capitals, since SQLite does
  // not tell names apart by case.
  for (const std::string from :
       {"file FROM pragma_database_list", "name FROM Pragma_Table_List", "sql FROM sqlite_stmt"}) {
    ASSERT_EQ("", Sql("DROP VIEW IF EXISTS V; CREATE VIEW V AS SELECT " + from));
    const ComPtr<IWorkspace> workspace = Open();
    const ComPtr<ITable> view = OpenTable(workspace.Get(), u"V");
    // The view itself can be opened, and the refusal comes when its rows are read.
    ASSERT_TRUE(view);
    EXPECT_EQ(StringArray{u"refused"}, ReadColumn(view.Get(), 0)) << from;
  }
  const ComPtr<IWorkspace> workspace = Open();
  const ComPtr<ITable> own = Create(workspace.Get(), u"pragma_notes");
  EXPECT_EQ(S_OK, InsertNames(own.Get(), {u"Elm"}));
  EXPECT_EQ(StringArray{u"Elm"}, ReadColumn(own.Get(), 1));
}

// A number as SQLite's journals hold it.
std::string BigEndian(uint32_t number) {
  std::string bytes;
  // The cast keeps the lowest eight bits of what the shift leaves. 4096 is 0x00001000 and gives
  // the bytes 00 00 10 00.
  for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(number >> shift);
  return bytes;
}

// Begins a header, and in the next test also ends the record that names another file.
constexpr std::string_view kMagic = "\xD9\xD5\x05\xF9\x20\xA1\x63\xD7";
// The beginning of a journal, for a file that had so many pages before its change.
std::string JournalHeader(uint32_t pages) {
  std::string header(kMagic);
  // In order: the number of records, the start value for checksums, the size of the file in pages
  // before the change, the sector size and the page size. SQLite cuts or extends the file to that
  // number of pages when it undoes the change.
  for (const uint32_t field : {0u, 0u, pages, 512u, 4096u}) header += BigEndian(field);
  // The header fills one sector, the 512 that it states itself. The resize adds zero bytes, and
  // whatever follows in the journal begins at 512.
  header.resize(512);
  return header;
}

// SQLite deletes the file that such a journal names, whatever it is.
TEST_F(ForeignFilesTest, DeleteNoOtherFileByTheirJournal) {
  const std::string file = ToUtf8(folder_ / kFile), letters = ToUtf8(folder_ / u"letters.txt");
  std::ofstream(letters) << "Dear Anna,\n";
  Create(Open().Get(), u"Other");
  // The journal states the size that the file has now, so undoing it would change nothing in the
  // database. What is left to see is what happens to the named file.
  const uint32_t pages = static_cast<uint32_t>(std::filesystem::file_size(file) / 4096);
  std::string journal = JournalHeader(pages);
  uint32_t sum = 0;
  // The checksum of the name is the plain sum of its bytes. With a wrong sum SQLite would take the
  // record for damaged and ignore the name, and the test would prove nothing.
  for (const char byte : letters) sum += static_cast<unsigned char>(byte);
  // The record closes the journal and is read from its end: the magic bytes, before them the sum,
  // the length and then the name, which is the path of the letter.
  journal += BigEndian(0) + letters + BigEndian(static_cast<uint32_t>(letters.size())) +
             BigEndian(sum) + std::string(kMagic);
  std::ofstream(file + "-journal", std::ios::binary) << journal;

  // Open must refuse before SQLite looks at the journal. The reason names the journal, so that the
  // user knows which file is in the way.
  EXPECT_FALSE(Open());
  EXPECT_THAT(ReasonOfFailure(), HasSubstr("town.gpkg-journal"));
  EXPECT_TRUE(std::filesystem::exists(letters));

  // Another program that is about to finish its change.
  std::jthread other([&] {
    // The journal goes away after a tenth of a second, while the main thread is already in Open. A
    // journal that is there at first is therefore waited for, and does not lead to a refusal at
    // once.
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    std::filesystem::remove(file + "-journal");
  });
  const ComPtr<IWorkspace> workspace = Open();
  ASSERT_TRUE(workspace);
  other.join();

  // SQLite looks for a journal again whenever it reads.
  const ComPtr<ITable> table = OpenTable(workspace.Get(), u"Other");
  ASSERT_TRUE(table);
  // The same journal now comes when the workspace is open already, so the check made by Open
  // cannot have seen it. The insert has to notice it.
  std::ofstream(file + "-journal", std::ios::binary) << journal;
  EXPECT_TRUE(Failed(InsertNames(table.Get(), {u"Elm"})));
  EXPECT_TRUE(std::filesystem::exists(letters));
  // The test has not removed the journal itself. The failed insert may not leave the table
  // unusable, so the next one succeeds.
  EXPECT_EQ(S_OK, InsertNames(table.Get(), {u"Oak"})) << "the journal is gone";
}

// SQLite writes a journal into its file before it looks what that is. Archives bring journals, and other names of files.
TEST_F(ForeignFilesTest, TakeNothingBackInAnotherFile) {
  // Two files that SQLite must leave alone: one that is no database at all, and one that is the
  // town file under a second name.
  const String letter = folder_ / u"letter", linked = folder_ / u"linked.gpkg";
  std::ofstream(NativePath(letter)) << "Dear Anna,\n";
  InsertNames(Create(Open().Get(), u"T").Get(), {u"Elm"});
  std::filesystem::create_hard_link(ToUtf8(folder_ / kFile), NativePath(linked));
  for (const String& file : {letter, linked}) {
    const auto size = std::filesystem::file_size(NativePath(file));
    // A journal that states 0 pages would cut the file to nothing when it is undone. Comparing the
    // sizes before and after shows whether that happened, and the journal must still be there,
    // too.
    std::ofstream(NativePath(file) + "-journal", std::ios::binary) << JournalHeader(0);
    EXPECT_FALSE(Open(file));
    EXPECT_EQ(size, std::filesystem::file_size(NativePath(file)));
    EXPECT_TRUE(FileExists(file + u"-journal"));
  }
  // This is the reason of the last round, for the linked file. Nothing is wrong with a second name
  // as long as no journal stands beside it, as the last two lines show.
  EXPECT_THAT(ReasonOfFailure(), HasSubstr("linked.gpkg has another name"));
  DeleteFile(linked + u"-journal");
  EXPECT_TRUE(Open(linked));
}

// Nobody may ever write into it.
TEST_F(ForeignFilesTest, WaitForNoPipe) {
  Create(Open().Get(), u"T");
  const std::string pipe = ToUtf8(folder_ / kFile) + "-journal";
  // Opening a pipe to read waits until somebody opens it to write. If the journal were simply
  // opened, the test would hang here instead of failing.
  ASSERT_EQ(0, mkfifo(pipe.c_str(), 0644));
  EXPECT_FALSE(Open());
  EXPECT_THAT(ReasonOfFailure(), HasSubstr("town.gpkg-journal"));
  std::filesystem::remove(pipe);
  // The link leads to nothing, so a check that follows links would report that there is no
  // journal. It has to look at the link itself.
  std::filesystem::create_symlink("nowhere", pipe);  // nor does SQLite write through a link
  EXPECT_FALSE(Open());
  EXPECT_THAT(ReasonOfFailure(), HasSubstr("town.gpkg-journal"));
  std::filesystem::remove(pipe);
  const ComPtr<IWorkspace> workspace = Open();
  const ComPtr<ITable> table = OpenTable(workspace.Get(), u"T");
  ASSERT_TRUE(table);
  // As with the journal above, the pipe appears after the workspace was opened, and writing must
  // fail without waiting.
  ASSERT_EQ(0, mkfifo(pipe.c_str(), 0644));
  EXPECT_TRUE(Failed(InsertNames(table.Get(), {u"Elm"})));
}

// 30 rows of 250 KB, which SQLite sorts in a file.
TEST_F(ForeignFilesTest, TakeNoMoreThanALimitAllows) {
  // The view counts 1 to 30 but gives the ids 30 down to 1, so reading by id needs a sort. Each
  // name is 125000 zero bytes in hex, 250000 characters, which makes about 7.5 MB to sort.
  ASSERT_EQ("",
            Sql("CREATE VIEW V AS"
                " WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n LIMIT 30)"
                " SELECT 31 - i Id, hex(zeroblob(125000)) Name FROM n;"
                "INSERT INTO gpkg_contents (table_name, data_type) VALUES ('V', 'attributes')"));
  constexpr uint64_t kMuch = 1 << 30;
  // The first case leaves room for all. The second allows 1 MiB for sorting, less than the 7.5 MB.
  // The third allows texts of 131072 characters, less than the 250000 of a name.
  constexpr struct {
    ReadingLimit::Bounds bounds;
    const char* reason;  // to refuse it
  } kCases[] = {
      {{.steps = kMuch, .sorted_bytes = kMuch, .longest = 1 << 20}, ""},
      {{.steps = kMuch, .sorted_bytes = 1 << 20, .longest = 1 << 20}, "than may be read"},
      {{.steps = kMuch, .sorted_bytes = kMuch, .longest = 1 << 17}, "too big"},
  };
  const ComPtr<IWorkspace> workspace = Open();
  for (const auto& each : kCases) {
    const ComPtr<ITable> table = OpenTable(workspace.Get(), u"V");
    ASSERT_TRUE(table);
    {
      // The limit holds as long as this object lives, hence the inner block. The same table is
      // read again behind it, to see that a refusal leaves nothing behind.
      const ReadingLimit limit(each.bounds);
      // An empty reason stands for success: then all 30 rows must come, and otherwise fewer or
      // more than 30. The next line holds for an empty reason in any case, since every text
      // contains the empty one.
      EXPECT_EQ(*each.reason == 0, ReadColumn(table.Get(), 1).size() == 30);
      EXPECT_THAT(ReasonOfFailure(), HasSubstr(each.reason));
    }
    EXPECT_EQ(30u, ReadColumn(table.Get(), 1).size()) << "without a limit";
  }
  // With long texts, one call of such a function may take minutes.
  ASSERT_EQ("", Sql("CREATE VIEW Slow AS SELECT Id, trim(Name, Id) Name FROM V;"
                    "CREATE VIEW Short AS SELECT Id, trim(' Elm ') Name"
                    " FROM (SELECT 1 Id UNION SELECT 2);"
                    "INSERT INTO gpkg_contents (table_name, data_type)"
                    " VALUES ('Slow', 'attributes'), ('Short', 'attributes')"));
  const ComPtr<ITable> slow = OpenTable(Open().Get(), u"Slow");
  {
    // These are the bounds under which V itself could be read. Short calls the same function on a
    // short text and passes, while Slow hands it 250000 characters and is refused, so the length
    // of the argument decides and not the function.
    const ReadingLimit limit(kCases[0].bounds);
    EXPECT_EQ((StringArray{u"Elm", u"Elm"}),
              ReadColumn(OpenTable(Open().Get(), u"Short").Get(), 1));
    EXPECT_NE(30u, ReadColumn(slow.Get(), 1).size());
    EXPECT_THAT(ReasonOfFailure(), HasSubstr("too big"));
  }
  // Without a limit the slow view is read to its end, so the refusal above came from the limit and
  // not from the view.
  EXPECT_EQ(30u, ReadColumn(slow.Get(), 1).size());
  const ComPtr<ITable> table = OpenTable(workspace.Get(), u"V");
  // There is no reading limit here, but room for 1 MiB on the disk, so the sort of 7.5 MB fails
  // where it writes its file. The reason has to give the cause behind the colon.
  const FullDisk disk(1 << 20);
  EXPECT_NE(30u, ReadColumn(table.Get(), 1).size());
  EXPECT_THAT(ReasonOfFailure(), testing::ContainsRegex("is allowed: .*[^k]$"))
      << "the folder for sorting is full";
}

// The first look into the file takes the change of a killed process back, and fails there.
TEST_F(ForeignFilesTest, SayThatAChangeCannotBeTakenBack) {
  const std::string file = ToUtf8(folder_ / kFile);
  // Undoing this journal would make the file 100000 pages of 4096 bytes long, about 410 MB.
  std::ofstream(file + "-journal", std::ios::binary) << JournalHeader(100'000);
  {
    // The disk has room for the file as it is and no more, so extending it fails at once. The
    // sentence about the full disk must reach the user, although all he did was open the file.
    const FullDisk disk(std::filesystem::file_size(file));
    EXPECT_FALSE(Open());
    EXPECT_THAT(ReasonOfFailure(), testing::ContainsRegex(FullDisk::kSentence));
  }
  // The journal is still there after the failure, and with room on the disk the change can be
  // taken back now.
  EXPECT_TRUE(Open());
}

// Archives can hold a log that has the name of the user's file with it.
TEST_F(ForeignFilesTest, WriteNothingIntoAnotherFile) {
  const std::string file = ToUtf8(folder_ / kFile), sent = folder_.Native() + "/sent.gpkg";
  InsertNames(Create(Open().Get(), u"T").Get(), {u"Elm"});
  // The copy has the same pages as the file, so a log written for the copy would fit the original
  // as well, and SQLite alone would not see that it belongs elsewhere.
  std::filesystem::copy_file(file, sent);
  sqlite3* db = nullptr;
  ASSERT_EQ(SQLITE_OK, sqlite3_open(sent.c_str(), &db));
  ASSERT_EQ(SQLITE_OK, sqlite3_exec(db, "PRAGMA journal_mode = WAL; UPDATE T SET Name = 'Oak'",
                                    nullptr, nullptr, nullptr));
  // The log has to be copied while the connection is open: closing the last connection moves the
  // log into its database and deletes it.
  std::filesystem::copy_file(sent + "-wal", file + "-wal");
  sqlite3_close(db);

  EXPECT_FALSE(Open());
  EXPECT_THAT(ReasonOfFailure(), HasSubstr("town.gpkg-wal"));
  // Without the log the file opens and still has "Elm". Nothing of "Oak" from the foreign log was
  // written into it by the refused attempt.
  std::filesystem::remove(file + "-wal");
  EXPECT_EQ(StringArray{u"Elm"}, ReadColumn(OpenTable(Open().Get(), u"T").Get(), 1));
}

// Archives can give one more name to any file of the user, and SQLite would write into it.
TEST_F(ForeignFilesTest, WriteIntoNothingThatHasAnotherName) {
  const std::string file = ToUtf8(folder_ / kFile), shapes = folder_.Native() + "/streets.shp";
  // The length is given because the bytes begin with zeros: without it the string would end at the
  // first one and be empty.
  const std::string bytes("\0\0\x27\x0A", 4);
  InsertNames(Create(Open().Get(), u"T").Get(), {u"Elm"});
  std::ofstream(shapes, std::ios::binary) << bytes;
  for (const char* kind : {"-journal", "-wal", "-shm"}) {
    const bool has_log = kind != std::string_view("-journal");
    // SQLite opens a log and its shared memory in WAL mode, and a journal otherwise. The mode is
    // set to match, because in the other one the linked file might not be touched at all.
    Sql(has_log ? "PRAGMA journal_mode = WAL" : "PRAGMA journal_mode = DELETE");
    std::filesystem::create_hard_link(shapes, file + kind);
    const ComPtr<IWorkspace> workspace = Open();
    const ComPtr<ITable> table = workspace ? OpenTable(workspace.Get(), u"T") : nullptr;
    // It does not matter whether Open or the insert refuses, as long as the row is not written.
    EXPECT_FALSE(table && Succeeded(InsertNames(table.Get(), {u"Oak"})));
    EXPECT_THAT(ReasonOfFailure(), HasSubstr("town.gpkg"));
    std::string after;
    // Whatever refused, the linked file must have the same four bytes as before.
    EXPECT_TRUE(ReadWholeFile(ToWide(shapes), &after));
    EXPECT_EQ(bytes, after) << kind;
    std::filesystem::remove(file + kind);
  }
}

// In a folder such as /tmp anybody can put a log or journal beside a file that he may not write. What a killed
// program has left is taken all the same, wherever both were brought.
TEST_F(ForeignFilesTest, TakeChangesOnlyFromThoseWhoMayWriteThem) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  const std::string folder = folder_.Native(), file = ToUtf8(folder_ / kFile);
  // Each kind has a change that leaves something beside the file. The journal belongs to an
  // unfinished change, which is undone, so "Elm" comes back. The log holds a finished change,
  // which is taken over, so "Ash" is read.
  constexpr struct {
    const char* kind;
    const char* change;
    const char16_t* name;  // once the change is undone or taken
  } kKinds[] = {{"-journal",
                 "PRAGMA cache_size = 1; BEGIN; UPDATE T SET Name = 'Ash'; CREATE TABLE Big (a);"
                 "INSERT INTO Big VALUES (zeroblob(100000))",
                 u"Elm"},
                {"-wal", "PRAGMA journal_mode = WAL; UPDATE T SET Name = 'Ash'", u"Ash"}};
  // The commands run in the folder when the file and its journal or log are ready. They decide who
  // owns what and who may write there, including what remains of that after tar, cp and mv have
  // made new files.
  constexpr struct {
    const char* command;
    bool is_taken;
    // Applies where a case names no reason of its own. For a case that is taken it is not looked
    // at.
    const char* reason = "is from a user who may not write the file";
  } kCases[] = {
      {"true", true},
      {"chown 1234 town.gpkg*", true},
      {"chmod 600 town.gpkg-*", false, "is closed to users who may read the file"},
      {"chown 1234 town.gpkg* && tar -cf a.tar town.gpkg* && rm town.gpkg* && tar -xf a.tar", true},
      {"chown 1234 town.gpkg* && cp town.gpkg* copy && rm town.gpkg* && mv copy/* .", true},
      {"chown 1234 town.gpkg && chown 4321 town.gpkg-*", false},
      // The folder may have given it the group.
      {"chown 1234 town.gpkg && chown 4321 town.gpkg-* && chmod 664 town.gpkg", false},
      {"chown 1234 town.gpkg && chown 4321 town.gpkg-* && chmod 664 town.gpkg && chmod 1775 .",
       true},
      {"chown 1234 town.gpkg && chown 4321:4321 town.gpkg-* && chmod 664 town.gpkg && "
       "chmod 1775 .",
       false},
      {"chown 1234 town.gpkg* && touch town.gpkg-shm && chown 4321 town.gpkg-shm", false},
      {"chown 1234 town.gpkg && chown 4321 town.gpkg-* && chmod 755 .", true},
      {"chown 1234 town.gpkg && chown 4321 town.gpkg-* && chmod 1775 .", false},
      {"chown 1234 town.gpkg && chown 4321 town.gpkg-* && chmod 777 .", true},
  };
  InsertNames(Create(Open().Get(), u"T").Get(), {u"Elm"});
  // Every round starts from this copy, because opening the file below undoes or takes over the
  // change in it.
  std::filesystem::copy_file(file, folder + "/whole");
  for (const auto& kind : kKinds) {
    for (const auto& each : kCases) {
      SCOPED_TRACE(kind.kind + (": " + std::string(each.command)));
      const std::string changed = folder + "/changed", left = file + kind.kind;
      constexpr auto kReplace = std::filesystem::copy_options::overwrite_existing;
      // Overwriting gives the connection a fresh table with "Elm" each time, so one round does not
      // depend on what the last one wrote.
      std::filesystem::copy_file(folder + "/whole", changed, kReplace);
      sqlite3* db = nullptr;
      ASSERT_EQ(SQLITE_OK, sqlite3_open(changed.c_str(), &db));
      // For the journal the tiny cache makes SQLite write changed pages into the file before the
      // change is finished. Only then must the journal be undone, and the copies below are what a
      // killed program would leave.
      ASSERT_EQ(SQLITE_OK, sqlite3_exec(db, kind.change, nullptr, nullptr, nullptr));
      // Removed first, since copying over the file would keep the owner and rights that the
      // command of the last round gave it.
      std::filesystem::remove(file);
      std::filesystem::copy_file(changed, file);
      // Taken while the connection is still open. Closing it would undo the unfinished change and
      // delete the journal, or empty the log into the database.
      std::filesystem::copy_file(changed + kind.kind, left);
      sqlite3_close(db);
      std::filesystem::create_directory(folder + "/copy");
      // Sets the folder to the same start for each round, as commands may have changed its mode:
      // everybody may write there, but delete or rename no files of others, and it belongs to a
      // user who is none of those in the cases.
      ASSERT_EQ(0, chmod(folder.c_str(), 01777));
      ASSERT_EQ(0, chown(folder.c_str(), 65534, 65534));
      ASSERT_EQ(0, std::system(("cd " + folder + " && " + each.command).c_str()));

      EXPECT_EQ(each.is_taken, Open() != nullptr);
      if (each.is_taken) {
        EXPECT_EQ(StringArray{kind.name}, ReadColumn(OpenTable(Open().Get(), u"T").Get(), 1));
      } else {
        EXPECT_THAT(ReasonOfFailure(), HasSubstr(each.reason));
        // A refusal leaves the journal or log where it is, as it may hold the only way back to a
        // whole file.
        EXPECT_TRUE(std::filesystem::exists(left));
      }
      // The remains go before the next round, where copying to a name that exists already would
      // throw.
      for (const std::string& beside : {left, file + "-shm"}) std::filesystem::remove(beside);
    }
  }
}

// A journal is as private as its file, and in a folder where each may delete only his own, others go on without him.
TEST_F(ForeignFilesTest, AreSharedAfterAKill) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  constexpr uid_t kOwner = 1234, kOther = 4321;
  constexpr gid_t kGroup = 5678;
  const std::string folder = folder_.Native(), file = ToUtf8(folder_ / kFile);
  InsertNames(Create(Open().Get(), u"T").Get(), {u"Elm"});
  // Runs the body in a child process as another user. The groups have to go first and the user
  // last, because after setuid the process has no right to change its groups any more. 99 tells
  // that this failed and is no result of the bodies below.
  const auto as = [&](uid_t user, gid_t group, const std::function<int()>& body) {
    return InChild(false, [&] {
      return setgroups(0, nullptr) == 0 && setgid(group) == 0 && setuid(user) == 0 ? body() : 99;
    });
  };
  // Sets who may use the file and the folder for the next scene. The folder stays with root and
  // kGroup, so in these scenes neither of the two users owns it.
  const auto give = [&](mode_t rights, gid_t group, mode_t shared) {
    EXPECT_EQ(0, chown(file.c_str(), kOwner, group));
    EXPECT_EQ(0, chmod(file.c_str(), rights));
    EXPECT_EQ(0, chown(folder.c_str(), 0, kGroup));
    EXPECT_EQ(0, chmod(folder.c_str(), shared));
  };
  // Leaves an unfinished change behind: the small cache drives changed pages into the file, and
  // _exit ends the child without closing the connection. The exit code is the result of SQLite, 0
  // when the change had really begun.
  const auto kill = [&](gid_t group) {
    return as(kOwner, group, [&] {
      sqlite3* db = nullptr;
      OpenSqlite(file.c_str(), SQLITE_OPEN_READWRITE, &db);
      _exit(sqlite3_exec(db,
                         "PRAGMA cache_size = 1; BEGIN; UPDATE T SET Name = 'Ash';"
                         "CREATE TABLE Big (a); INSERT INTO Big VALUES (zeroblob(100000))",
                         nullptr, nullptr, nullptr));
      return 0;
    });
  };
  // The result travels as an exit code: 0 for the undone change, 1 for other contents, 2 for a
  // refusal with the given reason and 3 for any other refusal.
  const auto read = [&](const char* reason) {
    const ComPtr<IWorkspace> workspace = Open();
    if (!workspace) return ReasonOfFailure().find(reason) != std::string::npos ? 2 : 3;
    return ReadColumn(OpenTable(workspace.Get(), u"T").Get(), 1) == StringArray{u"Elm"} ? 0 : 1;
  };
  // 03775 makes new files take the group of the folder and lets users delete none but their own
  // files there. The second user may write the database but not remove the journal, and still has
  // to read "Elm".
  give(0664, kGroup, 03775);
  EXPECT_EQ(0, kill(kGroup));
  EXPECT_TRUE(std::filesystem::exists(file + "-journal"));
  EXPECT_EQ(0, as(kOther, kGroup, [&] { return read(""); }));

  // Now the file is closed to writing for all but its owner, so the other user cannot undo the
  // change. He is told whom to ask, and once the owner has opened the file the change is undone.
  give(0644, kGroup, 02775);
  EXPECT_EQ(0, kill(kGroup));
  EXPECT_EQ(2, as(kOther, kOther, [&] { return read("Let its owner open it once"); }));
  EXPECT_EQ(0, as(kOwner, kGroup, [&] { return read(""); }));

  give(0664, kGroup, 02775);
  // An empty journal with the rights 0600 is what a process leaves that dies between making the
  // journal and sharing it. The other user of the group cannot even read it, and yet must be able
  // to insert.
  EXPECT_EQ(0, as(kOwner, kGroup, [&] {  // killed before it had given the journal its rights
              return close(open((file + "-journal").c_str(), O_CREAT | O_WRONLY, 0600));
            }));
  EXPECT_EQ(0, as(kOther, kGroup, [&] {
              return Succeeded(InsertNames(OpenTable(Open().Get(), u"T").Get(), {u"Oak"})) ? 0 : 1;
            }));

  // The file is readable for the group kOwner, while the folder hands its own group kGroup to new
  // files. A journal that took over both the rights 0640 and that group would show the contents to
  // users who may not read the file.
  give(0640, kOwner, 02777);  // the folder would give it to its group
  EXPECT_EQ(0, kill(kOwner));
  struct stat journal = {};
  EXPECT_EQ(0, stat((file + "-journal").c_str(), &journal));
  // Either another group or no right to read for the group is enough. Only the two together would
  // open the journal to kGroup.
  EXPECT_FALSE(journal.st_gid == kGroup && journal.st_mode & S_IRGRP);
}

// Who may write the folder can take the name of his file away while the user's program asks who may read it.
TEST_F(ForeignFilesTest, GetNothingPrivateBehindAnotherName) {
  const std::string file = ToUtf8(folder_ / kFile);
  const ComPtr<ITable> table = Create(Open().Get(), u"T");
  const String letter = folder_ / u"letter";
  ASSERT_TRUE(WriteWholeFile(letter, "private"));
  // The letter is for its owner alone and the database is open to everybody, so nothing that comes
  // from the letter may be written into the database.
  ASSERT_EQ(0, chmod(NativePath(letter).c_str(), 0600));
  ASSERT_EQ(0, chmod(file.c_str(), 0666));
  ASSERT_EQ(0, chmod(folder_.Native().c_str(), 0755));
  sqlite3* db = nullptr;
  ASSERT_EQ(SQLITE_OK, sqlite3_open(file.c_str(), &db));
  // Holds the lock for writing, so the insert below has to wait. Within that time the file has no
  // name under which its rights could be looked up.
  ASSERT_EQ(SQLITE_OK, sqlite3_exec(db, "BEGIN IMMEDIATE", nullptr, nullptr, nullptr));
  std::filesystem::rename(file, file + ".away");
  // Gives the name back first and then frees the lock by closing. If the insert took a missing
  // name for a file without readers, it would go on and write as soon as the lock is free.
  std::jthread other([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    std::filesystem::rename(file + ".away", file);
    sqlite3_close(db);
  });
  // While this object lives, what is written counts as private as the letter. The insert must
  // therefore fail, with the rights of the file as the reason.
  const AsPrivateAs original({letter});
  EXPECT_TRUE(Failed(InsertNames(table.Get(), {u"Elm"})));
  EXPECT_THAT(ReasonOfFailure(), HasSubstr("is open to users who may not read"));
}

// Who may write the folder can put a journal or log there, and hold it open while the user writes.
TEST_F(ForeignFilesTest, WriteNothingPrivateWhereOthersReadIt) {
  const std::string file = ToUtf8(folder_ / kFile);
  Create(Open().Get(), u"T");
  // A failing chmod returns -1, and a bitwise "or" of the results is 0 just when all have
  // succeeded.
  ASSERT_EQ(0, chmod(file.c_str(), 0600) | chmod(folder_.Native().c_str(), 0755));
  // Opens the file anew for each call, as a journal or log is judged both when a file is opened
  // and when it is written. A refusal to open counts as a failed insert.
  const auto insert = [&] {
    const ComPtr<IWorkspace> workspace = Open();
    const ComPtr<ITable> table = workspace ? OpenTable(workspace.Get(), u"T") : nullptr;
    return table ? InsertNames(table.Get(), {u"Elm"}) : E_FAIL;
  };
  const std::string journal = file + "-journal", log = file + "-wal";
  // Nor does a journal with other rights that a killed program has left keep the user from his file.
  for (const mode_t rights : {0600, 0644}) {
    std::ofstream(journal).close();
    // This reader has the journal open before the insert and keeps it. It could read whatever is
    // written into that same file later, whatever rights the file gets by then.
    std::ifstream other(journal);
    // The journal and the database always get different rights: 0600 ^ 0044 is 0644, and 0644 ^
    // 0044 is 0600. So the journal is once closer and once more open than its database.
    ASSERT_EQ(0, chmod(journal.c_str(), rights) | chmod(file.c_str(), rights ^ 0044));
    EXPECT_EQ(S_OK, insert());
    // The reader sees an empty file although the insert succeeded, so the old journal was not used
    // for the new change.
    EXPECT_EQ(EOF, other.get());
    EXPECT_FALSE(std::filesystem::exists(journal));
  }
  Sql("PRAGMA journal_mode = WAL");
  std::ofstream(log).close();
  // The database has the rights 0600 from the last round, while the log is open to everybody.
  // Unlike the journal, it is refused, and its size shows that nothing was written before that.
  ASSERT_EQ(0, chmod(log.c_str(), 0644));
  EXPECT_TRUE(Failed(insert()));
  EXPECT_THAT(ReasonOfFailure(), HasSubstr("-wal is open to users who"));
  EXPECT_EQ(0u, std::filesystem::file_size(log));
  // The log of another program that has the file open has its own group. Whoever can read the file may do so.
  if (chown(file.c_str(), -1, 1234) == 0) {
    ASSERT_EQ(0, chmod(file.c_str(), 0640) | chmod(log.c_str(), 0640));
    EXPECT_EQ(S_OK, insert());
  }
  // Without the log that was put there SQLite makes its own, and the insert succeeds.
  std::filesystem::remove(log);
  EXPECT_EQ(S_OK, insert());
}

// In such a folder anybody can make a link to what only the user may write.
TEST_F(ForeignFilesTest, AreNotReachedByLinksOfOthersInAFolderOfEverybody) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give links away";
  const String link = folder_ / u"link.gpkg";
  // The link belongs to the user himself, and he may follow it. What changes the answer below is
  // its owner, which lchown sets for the link and not for the file it leads to.
  std::filesystem::create_symlink(kFile, NativePath(link));
  ASSERT_EQ(0, chmod(folder_.Native().c_str(), 01777));
  EXPECT_TRUE(Open(link));
  ASSERT_EQ(0, lchown(NativePath(link).c_str(), 65534, 65534));
  EXPECT_FALSE(Open(link));
  EXPECT_THAT(ReasonOfFailure(), HasSubstr("link.gpkg is another user's link"));

  // Folders are shared there, and a link such as "latest" leads to the one that holds.
  const String latest = folder_ / u"latest";
  ASSERT_EQ(0, chmod(folder_.Native().c_str(), 0777));
  // This link leads to a folder, and its owner is another user, too. It is followed here, in a
  // folder without the sticky bit.
  std::filesystem::create_directory_symlink(".", NativePath(latest));
  ASSERT_EQ(0, lchown(NativePath(latest).c_str(), 65534, 65534));
  EXPECT_TRUE(Open(JoinPath(latest, kFile)));
}

// Who may write the folder can put a link in the place of a new file before it is filled.
TEST_F(ForeignFilesTest, GetNoTablesThroughALink) {
  const std::string file = ToUtf8(folder_ / kFile), link = folder_.Native() + "/made.gpkg";
  // The file is emptied so that its size tells whether tables were made in it through the link.
  std::ofstream(file, std::ios::trunc);
  std::filesystem::create_symlink(file, link);
  EXPECT_THROW(Store::Make(link), StatusError);
  EXPECT_EQ(0u, std::filesystem::file_size(file));
}

// A connection file leads on to another one.
TEST_F(ForeignFilesTest, DoNotLeadToPrivateOnes) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  const std::string home = folder_.Native() + "/home", by = folder_.Native() + "/by.rul";
  std::filesystem::create_directory(home);
  std::filesystem::rename(ToUtf8(folder_ / kFile), home + "/own.gpkg");
  // The path in the connection file is relative and is taken from the folder where that file lies.
  std::ofstream(by) << "DATABASE=home/own.gpkg\n";
  ASSERT_EQ(0, chmod(folder_.Native().c_str(), 0755));
  // Opening is refused just when both come together: the folder "home" is closed to others, and
  // the connection file belongs to another user. He would lead the user to something that he
  // cannot reach himself.
  for (const auto& [closed, owner] : {std::pair(0700, 0), {0755, 65534}, {0700, 65534}}) {
    ASSERT_EQ(0, chmod(home.c_str(), closed));
    ASSERT_EQ(0, chown(by.c_str(), owner, 0));
    ComPtr<IWorkspace> workspace;
    EXPECT_EQ(closed == 0700 && owner != 0 ? E_ACCESSDENIED : S_OK,
              CreateObject<IWorkspaceFactory>(kEnterpriseWorkspaceFactoryClass)
                  ->OpenFromPath(ToWide(by).c_str(), 0, workspace.Out()));
  }
}

// What the user's program writes there would be his own.
TEST_F(ForeignFilesTest, AreOnlyReadWhereSomebodyLeadsWhoMayDoNoMore) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  // This workspace is opened by the path of the file itself. It has to remain writable in both
  // rounds, whatever is refused to those that were led there.
  const ComPtr<IWorkspace> own = Open();
  Create(own.Get(), u"T");
  const std::string file = ToUtf8(folder_ / kFile), by = folder_.Native() + "/office.rul";
  const String link = folder_ / u"office.gpkg";
  std::filesystem::create_symlink(file, NativePath(link));
  std::ofstream(by) << "DATABASE=" << file << '\n';
  // The database stays with root, while the connection file and the link, which both lead to it,
  // go to user 65534.
  ASSERT_EQ(0, chmod(folder_.Native().c_str(), 0755) | chown(by.c_str(), 65534, 65534) |
                   lchown(NativePath(link).c_str(), 65534, 65534));
  for (const mode_t mode : {0644, 0666}) {
    ASSERT_EQ(0, chmod(file.c_str(), mode));
    {
      // The first opening goes through the link of one user and the second acts for another. Both
      // must get the same store, so the right to write cannot be a property of the connection and
      // has to be kept by each workspace.
      const auto first = Store::Open(NativePath(link));
      const OnBehalfOf other({{by, 65533, 65533}});
      EXPECT_EQ(first, Store::Open(file)) << "one connection for all who have led there";
    }
    for (const auto& [path, kind] : {std::pair(link, kFileWorkspaceFactoryClass),
                                     {ToWide(by), kEnterpriseWorkspaceFactoryClass}}) {
      const ComPtr<IWorkspace> led = Open(path, kind);
      ComPtr<IName> name;
      ComPtr<IUnknown> again;
      // The name of a workspace can open it again later. It has to carry along who led there, or a
      // refused write would succeed by this detour.
      ASSERT_EQ(S_OK, led.As<IDataset>()->GetFullName(name.Out()));
      ASSERT_EQ(S_OK, name->Open(again.Out()));
      for (const auto& workspace : {led, again.As<IWorkspace>()}) {
        const ComPtr<ITable> table = OpenTable(workspace.Get(), u"T");
        // With 0666 the user who led there could write the file himself, so the program may do it,
        // too. With 0644 he can read it and no more.
        EXPECT_EQ(mode == 0666 ? S_OK : E_ACCESSDENIED, InsertNames(table.Get(), {u"Oak"}));
        if (mode == 0644) EXPECT_THAT(ReasonOfFailure(), HasSubstr(file + " is only read here"));
      }
      EXPECT_EQ(S_OK, InsertNames(OpenTable(own.Get(), u"T").Get(), {u"Elm"}));
    }
  }
}

// Tables of a folder are opened later than the folder, and its name may lead there once more.
TEST_F(ForeignFilesTest, DoNotLeadToPrivateOnesOfAFolder) {
  const String home = folder_ / u"home";
  std::filesystem::create_directory(NativePath(home));
  std::filesystem::rename(ToUtf8(folder_ / kFile), NativePath(home + u"/own.gpkg"));
  Create(Open(home + u"/own.gpkg").Get(), u"own");
  // Others may look into the outer folder but not into "home", so user 65534 cannot reach the
  // table.
  ASSERT_EQ(0, chmod(folder_.Native().c_str(), 0755) | chmod(NativePath(home).c_str(), 0700));
  const ComPtr<IWorkspace> own = Open(home, kFolderWorkspaceFactoryClass);
  ComPtr<IWorkspace> named;
  {
    // Stands for a file of user 65534 that leads to the folder. It ends with the block, before a
    // table is opened, so the workspace itself has to remember on whose behalf it was made.
    const OnBehalfOf colleague({{folder_.Native() + "/his.loc", 65534, 65534}});
    named = Open(home, kFolderWorkspaceFactoryClass);
  }
  ComPtr<ITable> table;
  // Both workspaces lead to the same folder and the same table, and differ only in who led there.
  EXPECT_EQ(S_OK, own.As<ITableStore>()->OpenTable(u"own", table.Out()));
  EXPECT_EQ(E_ACCESSDENIED, named.As<ITableStore>()->OpenTable(u"own", table.Out()));
  ComPtr<IWorkspaceName> folder;
  ComPtr<IUnknown> opened;
  ASSERT_EQ(S_OK, named->GetWorkspaceName(folder.Out()));
  const auto name = CreateObject<IFeatureClassName>(kFeatureClassNameClass);
  const auto container = CreateObject<IDatasetName>(kContainerNameClass);
  for (const auto& each : {name.As<IDatasetName>(), container}) {
    each->PutName(u"own");
    each->PutWorkspaceName(folder.Get());
  }
  // The name of a table finds its workspace directly or by way of a container. Both ways end at
  // the folder that user 65534 led to, and both have to be refused.
  for (IDatasetName* const inside : {static_cast<IDatasetName*>(nullptr), container.Get()}) {
    name->PutContainer(inside);
    EXPECT_EQ(E_ACCESSDENIED, name.As<IName>()->Open(opened.Out()));
  }
}

// What the user takes for a new file of his own may be one that somebody else has put there, to read it.
TEST_F(ForeignFilesTest, AreOnlyReadInAFolderLikeTmp) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  InsertNames(Create(Open().Get(), u"T").Get(), {u"Elm"});
  const std::string file = ToUtf8(folder_ / kFile);
  ASSERT_EQ(0, chown(file.c_str(), 65534, 65534));
  // With the sticky bit the file of another user can be read, but no table is made in it. Without
  // that bit writing is allowed as well.
  for (const mode_t mode : {01777, 0777}) {  // where nobody's files are safe, people share them
    ASSERT_EQ(0, chmod(folder_.Native().c_str(), mode));
    const ComPtr<IWorkspace> workspace = Open();
    EXPECT_EQ(StringArray{u"Elm"}, ReadColumn(OpenTable(workspace.Get(), u"T").Get(), 1));
    ComPtr<ITable> table;
    EXPECT_EQ(mode == 0777 ? S_OK : E_ACCESSDENIED,
              QueryFor<ITableStore>(workspace.Get())
                  ->CreateTable(u"Mine", MakeFields({{u"Id", kFieldIdentifier}}).Get(), nullptr,
                                nullptr, nullptr, table.Out()));
    if (!table) EXPECT_THAT(ReasonOfFailure(), HasSubstr("is another user's file"));
  }
}

// ---- Spatial references ------------------------------------------------------------------------

class ForeignReferencesTest : public StoreTest {
 protected:
  // Makes a table with an identifier and a shape in the given system. It opens the file anew, so
  // the tests can change the reference rows by SQL in between.
  ComPtr<ITable> CreateIn(const char16_t* system, const String& name) {
    const ComPtr<ISpatialReference> reference = MakeSpatialReference(system);
    ComPtr<IFields> fields = MakeFields({{u"Id", kFieldIdentifier}, {u"Shape", kFieldGeometry}});
    ComPtr<IField> shape;
    ComPtr<IGeometryDefinition> definition;
    fields->GetField(1, shape.Out());
    shape->GetGeometryDefinition(definition.Out());
    // The definition is the one in the field and no copy, so the reference set here is in the list
    // of fields that CreateTable gets.
    definition->SetSpatialReference(reference.Get());
    ComPtr<ITable> table;
    EXPECT_EQ(S_OK, Open().As<ITableStore>()->CreateTable(name.c_str(), fields.Get(), nullptr,
                                                          nullptr, nullptr, table.Out()))
        << ToUtf8(system);
    return table;
  }
  // As after a new start.
  ComPtr<ITable> Reopen(const String& name) { return OpenTable(Open().Get(), name.c_str()); }
  // At 10° E, 50° N, whatever the system of the table.
  void InsertPlace(ITable* table) {
    // The point carries its own system, and so has to be converted to that of the table on its way
    // in. Tests can tell from the stored numbers which system the table was taken to have.
    ComPtr<IPoint> point = MakePoint(10, 50);
    const ComPtr<ISpatialReference> wgs84 = MakeSpatialReference(kWgs84Text);
    point->SetSpatialReference(wgs84.Get());
    ComPtr<ICursor> cursor;
    ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
    ASSERT_EQ(S_OK, Insert(cursor.Get(), table, {Variant(point.Get())}, 1));
    ASSERT_EQ(S_OK, cursor->Flush());
  }
};

// Text of version 2 stands in a column of its own, and some systems have no other.
TEST_F(ForeignReferencesTest, MayHaveTheirTextInVersion2Only) {
  // The system is the projection Equal Earth with 0 as its central meridian, written in version 2
  // of the text.
  const std::string text =
      "PROJCRS[\"World\",BASEGEOGCRS[\"WGS 84\",DATUM[\"World Geodetic System 1984\","
      "ELLIPSOID[\"WGS 84\",6378137,298.257223563]]],CONVERSION[\"c\",METHOD[\"Equal Earth\"],"
      "PARAMETER[\"Longitude of natural origin\",0,ANGLEUNIT[\"degree\",0.0174532925199433]]],"
      "CS[Cartesian,2],AXIS[\"easting\",east],AXIS[\"northing\",north],LENGTHUNIT[\"metre\",1]]";
  // The table of systems is made anew with a seventh column, which may not be null, and the old
  // rows are taken over with "undefined" in it. The row 100007 has its text there, and "undefined"
  // in the column for version 1.
  ASSERT_EQ("",
            Sql("ALTER TABLE gpkg_spatial_ref_sys RENAME TO old;"
                "CREATE TABLE gpkg_spatial_ref_sys (srs_name TEXT NOT NULL, srs_id INTEGER"
                " PRIMARY KEY, organization TEXT NOT NULL, organization_coordsys_id INTEGER NOT"
                " NULL, definition TEXT NOT NULL, description TEXT, definition_12_063 TEXT NOT"
                " NULL); INSERT INTO gpkg_spatial_ref_sys SELECT *, 'undefined' FROM old;"
                "DROP TABLE old;"
                "INSERT INTO gpkg_spatial_ref_sys VALUES ('World', 100007, 'NONE', 100007,"
                " 'undefined', NULL, '" +
                text +
                "');"
                "CREATE TABLE T (Id INTEGER PRIMARY KEY, Shape POINT);"
                "INSERT INTO gpkg_contents (table_name, data_type, srs_id)"
                " VALUES ('T', 'features', 100007);"
                "INSERT INTO gpkg_geometry_columns VALUES ('T', 'Shape', 'POINT', 100007, 0, 0)"));
  ComPtr<ITable> table = Reopen(u"T");
  InsertPlace(table.Get());
  ComPtr<IEnvelope> extent;
  // The table holds one point, so the lower corner of its extent is that point in metres. If the
  // text had not been read, the values would not be near 791039 and 5985838.
  double x = 0, y = 0, x_max, y_max;
  ASSERT_EQ(S_OK, table.As<ITableExtent>()->GetExtent(extent.Out()));
  ASSERT_EQ(S_OK, extent->GetBounds(&x, &y, &x_max, &y_max));
  EXPECT_NEAR(791039.373, x, 0.01);
  EXPECT_NEAR(5985837.899, y, 0.01);

  // Making a table in a new system adds a row to the table of systems. It has to fill the seventh
  // column, too, and with a text of version 2, as the query behind it shows.
  EXPECT_EQ(3857, CodeOf(CreateIn(u"EPSG:3857", u"Mercator").Get())) << "a row of seven columns";
  EXPECT_EQ("PROJCRS", Sql("SELECT substr(definition_12_063, 1, 7) FROM gpkg_spatial_ref_sys"
                           " WHERE srs_id = 3857"));
}

TEST_F(ForeignReferencesTest, AreWrittenAsOthersReadThem) {
  // Without a text of version 1; with axes to the south and west; with feet.
  for (const char16_t* code : {u"8857", u"2065", u"5513", u"8044", u"8045", u"8352", u"2249"}) {
    SCOPED_TRACE(ToUtf8(code));
    const String name = String(u"T") + code;
    const int32_t number = ToNumber<int32_t>(std::u16string_view(code));
    CreateIn((String(u"EPSG:") + code).c_str(), name);
    EXPECT_EQ(number, CodeOf(Reopen(name).Get()));
    // The text alone says the same.
    const std::string row = " WHERE srs_id = " + ToUtf8(code);
    // With the organization gone, the number in the row no longer names a known system. The code
    // has to be found from the written text alone.
    ASSERT_EQ("", Sql("UPDATE gpkg_spatial_ref_sys SET organization = 'NONE'" + row));
    EXPECT_EQ(number, CodeOf(Reopen(name).Get()));
  }
  EXPECT_EQ("undefined", Sql("SELECT definition FROM gpkg_spatial_ref_sys WHERE srs_id = 8857"));
  // Seven systems were written, but the extension is entered once: a second row would appear in
  // this result.
  EXPECT_EQ("gpkg_crs_wkt", Sql("SELECT extension_name FROM gpkg_extensions"));
}

// Where it is the system's number, too, other programs go by the code: what is written into a file from others has to lie
// there where they show it.
TEST_F(ForeignReferencesTest, MayHaveACodeBesideTheirText) {
  const std::string massachusetts =
      "PROJCS[\"NAD83 / Massachusetts Mainland (ftUS)\",GEOGCS[\"NAD83\",DATUM["
      "\"North_American_Datum_1983\",SPHEROID[\"GRS 1980\",6378137,298.257222101],"
      "TOWGS84[0,0,0,0,0,0,0]],PRIMEM[\"Greenwich\",0],UNIT[\"degree\",0.0174532925199433]],"
      "PROJECTION[\"Lambert_Conformal_Conic_2SP\"],PARAMETER[\"latitude_of_origin\",41],"
      "PARAMETER[\"central_meridian\",-71.5],PARAMETER[\"standard_parallel_1\",42.6833333333333],"
      "PARAMETER[\"standard_parallel_2\",41.7166666666667],PARAMETER[\"false_easting\","
      "656166.667],PARAMETER[\"false_northing\",2460625],UNIT[\"US survey foot\","
      "0.304800609601219]]";
  CreateIn(u"EPSG:3857", u"T");
  // Replaces the text, the code and the number of the system that the table T uses, and returns
  // the code that the table then has. Without a third argument the number is the same as the code.
  const auto read = [&](const std::string& text, int code, int number = 0) {
    const std::string srs = std::to_string(number ? number : code);
    // The geometry column is changed second, because the first statement finds its row by the
    // number that still stands there. Both tables must agree afterwards, as the next call starts
    // from them.
    EXPECT_EQ("", Sql("UPDATE gpkg_spatial_ref_sys SET srs_id = " + srs + ", definition = '" +
                      text + "', organization_coordsys_id = " + std::to_string(code) +
                      " WHERE srs_id = (SELECT srs_id FROM gpkg_geometry_columns);"
                      "UPDATE gpkg_geometry_columns SET srs_id = " +
                      srs));
    return CodeOf(Reopen(u"T").Get());
  };
  // Four rules in a row: text and code agree; the code wins over another text when it is the
  // number as well; the text wins when the number is 100000, and no code is reported; an
  // unreadable text leaves the code.
  EXPECT_EQ(2249, read(massachusetts, 2249));
  EXPECT_EQ(32632, read(massachusetts, 32632));
  EXPECT_EQ(0, read(massachusetts, 32632, 100000));
  EXPECT_EQ(2249, read("unreadable", 2249));
  // Files of earlier versions and of other programs leave out the axes, here to the south and west.
  const std::string krovak =
      "PROJCS[\"S-JTSK (Ferro) / Krovak\",GEOGCS[\"S-JTSK (Ferro)\",DATUM["
      "\"System_of_the_Unified_Trigonometrical_Cadastral_Network_Ferro\",SPHEROID[\"Bessel 1841\","
      "6377397.155,299.1528128]],PRIMEM[\"Ferro\",-17.6666666666667],UNIT[\"degree\","
      "0.0174532925199433]],PROJECTION[\"Krovak\"],PARAMETER[\"latitude_of_center\",49.5],"
      "PARAMETER[\"longitude_of_center\",42.5],PARAMETER[\"azimuth\",30.2881397527778],"
      "PARAMETER[\"pseudo_standard_parallel_1\",78.5],PARAMETER[\"scale_factor\",0.9999],"
      "PARAMETER[\"false_easting\",0],PARAMETER[\"false_northing\",0],UNIT[\"metre\",1]]";
  EXPECT_EQ(2065, read(krovak, 2065));
}

TEST_F(ForeignReferencesTest, LeaveNewPlacesWhereTheyAre) {
  // The stored text measures in grads, where 10 degrees would be written as 11.11. The code 4326
  // measures in degrees, and stands once outside the text alone and once also inside it.
  for (const std::string code : {"", ",AUTHORITY[\"EPSG\",\"4326\"]"}) {
    const String name = code.empty() ? u"A" : u"B";
    ASSERT_EQ("", Sql("UPDATE gpkg_spatial_ref_sys SET definition = 'GEOGCS[\"WGS 84\",DATUM["
                      "\"WGS_1984\",SPHEROID[\"WGS 84\",6378137,298.257223563]],PRIMEM["
                      "\"Greenwich\",0],UNIT[\"grad\",0.015707963267949]" +
                      code + "]' WHERE srs_id = 4326"));
    ComPtr<ITable> table = CreateIn(u"EPSG:4326", name);
    InsertPlace(table.Get());
    // A stored 10 means that the point was written in degrees, as 4326 has it. The row must also
    // keep the number 4326 instead of getting a new one.
    EXPECT_EQ("1",
              Sql("SELECT min_x = 10 AND srs_id = 4326 FROM gpkg_contents WHERE table_name = '" +
                  ToUtf8(name) + "'"));
  }
}

// ---- Shapes ------------------------------------------------------------------------------------

// Streets are often declared as curves though every line is straight.
TEST_F(ForeignFilesTest, MayDeclareCurves) {
  // 01 is the byte order, 02000000 the type of a line and the next 02000000 the number of its
  // points. The line goes from (0, 0) to (3, 0), and the next one from there to (3, 4).
  const std::string line = "010200000002000000" + Hex({0, 0, 3, 0});
  const std::string next = "010200000002000000" + Hex({3, 0, 3, 4});
  ASSERT_EQ("", Sql("CREATE TABLE T (Id INTEGER PRIMARY KEY, Shape COMPOUNDCURVE);"
                    "INSERT INTO gpkg_contents (table_name, data_type, srs_id)"
                    " VALUES ('T', 'features', 4326);"
                    "INSERT INTO gpkg_geometry_columns"
                    " VALUES ('T', 'Shape', 'COMPOUNDCURVE', 4326, 0, 0);"
                    "INSERT INTO T VALUES (1, " +
                    Stored("010900000002000000" + line + next) + ")"));
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = OpenTable(workspace.Get(), u"T");
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ASSERT_EQ(S_OK, table->OpenUpdateCursor(nullptr, VARIANT_FALSE, cursor.Out()));
  ASSERT_EQ(S_OK, cursor->NextRow(row.Out()));
  ComPtr<IGeometry> shape;
  ASSERT_EQ(S_OK, row.As<IFeatureBuffer>()->GetShape(shape.Out()));
  int32_t type = 0;
  uint32_t parts = 0, vertices = 0;
  ASSERT_EQ(S_OK, shape->GetGeometryType(&type));
  EXPECT_EQ(IGeometry::kLine, type);
  ASSERT_EQ(S_OK, shape.As<IPointCollection>()->GetCounts(&parts, &vertices));
  EXPECT_EQ(1u, parts);
  EXPECT_EQ(3u, vertices) << "where the pieces meet stands one vertex";
  // What is written is a curve again.
  ASSERT_EQ(S_OK, row->SetValue(1, Variant(shape.Get())));
  ASSERT_EQ(S_OK, cursor->UpdateRow(row.Get()));
  // The header has 8 bytes and the bounds 32, which makes 80 hex digits, so the shape begins at
  // digit 81. It is a compound curve of one piece, and that piece is a line of 3 points.
  EXPECT_EQ("010900000001000000010200000003000000",
            Sql("SELECT substr(hex(Shape), 81, 36) FROM T"));
}

TEST_F(ForeignFilesTest, GetWhatTheirColumnsDeclare) {
  // Makes a table whose column declares the given type, stores one shape and returns its bytes in
  // hex, or "refused". The byte of flags at digits 7 and 8 tells whether bounds follow: with 03
  // the shape begins at digit 81, and otherwise right behind the header at digit 17. The number z
  // serves for heights and measures alike: 0 forbids them, 1 demands them and 2 allows them.
  const auto insert = [&](const char* type, int z, IGeometry* shape) {
    Sql("DROP TABLE IF EXISTS T; DELETE FROM gpkg_geometry_columns; DELETE FROM gpkg_contents");
    EXPECT_EQ("", Sql("CREATE TABLE T (Id INTEGER PRIMARY KEY, Shape BLOB);"
                      "INSERT INTO gpkg_contents (table_name, data_type, srs_id)"
                      " VALUES ('T', 'features', 4326);"
                      "INSERT INTO gpkg_geometry_columns VALUES ('T', 'Shape', '" +
                      std::string(type) + "', 4326, " + std::to_string(z) + ", " +
                      std::to_string(z) + ")"));
    ComPtr<IWorkspace> workspace = Open();
    ComPtr<ITable> table = OpenTable(workspace.Get(), u"T");
    ComPtr<ICursor> cursor;
    table->OpenInsertCursor(VARIANT_TRUE, cursor.Out());
    HRESULT hr = Insert(cursor.Get(), table.Get(), {Variant(shape)}, 1);
    if (Succeeded(hr)) hr = cursor->Flush();
    if (Failed(hr)) return std::string("refused");
    // Without the header and its bounds.
    return Sql(
        "SELECT substr(hex(Shape), CASE substr(hex(Shape), 7, 2) WHEN '03' THEN 81"
        " ELSE 17 END) FROM T");
  };
  const auto make_line = [](std::vector<uint32_t> first, std::vector<double> xy) {
    // The first list has the index at which each part begins, and the second has x and y in turn,
    // so its length is halved. {0, 2} with eight numbers makes two parts of two points.
    auto line = CreateObject<IPointCollection>(kLineClass);
    line->SetPoints(static_cast<uint32_t>(first.size()), first.data(),
                    static_cast<uint32_t>(xy.size() / 2), xy.data(), nullptr, nullptr);
    return line.As<IGeometry>();
  };
  const std::string nan = Hex({std::numeric_limits<double>::quiet_NaN()});
  // Heights that nobody knows are 0, as other tools have it, and measures are none.
  EXPECT_EQ("01B90B0000" + Hex({7, 8, 0}) + nan, insert("POINT", 1, MakePoint(7, 8).Get()));
  // Where heights and measures are merely allowed, a point without them is stored with two
  // numbers, and nothing is made up.
  EXPECT_EQ("0101000000" + Hex({7, 8}), insert("POINT", 2, MakePoint(7, 8).Get()));
  EXPECT_EQ("010200000000000000", insert("LINESTRING", 0, make_line({}, {}).Get()));
  EXPECT_EQ("010200000002000000" + Hex({0, 0, 1, 1}),
            insert("LINESTRING", 0, make_line({0}, {0, 0, 1, 1}).Get()));
  const auto two_parts = make_line({0, 2}, {0, 0, 1, 1, 2, 2, 3, 3});
  // A single line cannot hold two parts, and storing the first alone would lose the other. The
  // error names the column, and the same shape is accepted where several lines are declared.
  EXPECT_EQ("refused", insert("LINESTRING", 0, two_parts.Get()));
  EXPECT_THAT(ReasonOfFailure(), HasSubstr("Shape"));
  EXPECT_EQ("010500000002000000", insert("MULTILINESTRING", 0, two_parts.Get()).substr(0, 18));
  // The points of a straight line would be read as those of an arc, so it is refused instead of
  // being relabelled.
  EXPECT_EQ("refused", insert("CIRCULARSTRING", 0, make_line({0}, {0, 0, 1, 1}).Get()));
}

// A column of collections holds nothing else, and is read where all in a collection is alike.
TEST_F(ForeignFilesTest, MayHoldCollections) {
  // The line ends with its number of points, and the two points are added where it is used.
  const std::string point = "0101000000" + Hex({3, 4}), line = "010200000002000000";
  ASSERT_EQ("", Sql("CREATE TABLE T (Id INTEGER PRIMARY KEY, Shape GEOMETRYCOLLECTION);"
                    "INSERT INTO gpkg_contents (table_name, data_type, srs_id)"
                    " VALUES ('T', 'features', 4326);"
                    "INSERT INTO gpkg_geometry_columns"
                    " VALUES ('T', 'Shape', 'GEOMETRYCOLLECTION', 4326, 0, 0);"
                    "INSERT INTO T VALUES (1, " +
                    Stored("010700000002000000" + point + point) + "), (2, " +
                    Stored("010700000000000000") + "), (3, " +
                    Stored("010700000002000000" + point + line + Hex({0, 0, 1, 1})) + ")"));
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = OpenTable(workspace.Get(), u"T");
  // Reads the shape of the first row that meets the condition. -1 stays when the shape cannot be
  // read, as in row 3, where a point and a line stand together.
  const auto type_of = [&](const char16_t* condition) {
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    ComPtr<IGeometry> shape;
    int32_t type = -1;
    EXPECT_EQ(S_OK, table->OpenCursor(Where(condition).Get(), VARIANT_TRUE, cursor.Out()));
    EXPECT_EQ(S_OK, cursor->NextRow(row.Out()));
    if (Succeeded(row.As<IFeatureBuffer>()->GetShape(shape.Out()))) shape->GetGeometryType(&type);
    return type;
  };
  EXPECT_EQ(IGeometry::kMultipoint, type_of(u"Id = 1"));
  // An empty collection has no members that could tell its type, and comes as a point.
  EXPECT_EQ(IGeometry::kPoint, type_of(u"Id = 2"));
  EXPECT_EQ(-1, type_of(u"Id = 3"));

  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  // The second point has no coordinates. It is stored as a collection of no members, while the
  // first becomes a collection of one.
  for (const ComPtr<IPoint>& shape : {MakePoint(7, 8), CreateObject<IPoint>(kPointClass)}) {
    ASSERT_EQ(S_OK, Insert(cursor.Get(), table.Get(), {Variant(shape.Get())}, 1));
  }
  ASSERT_EQ(S_OK, cursor->Flush());
  EXPECT_EQ("0107000000010000000101000000" + Hex({7, 8}) + "\n010700000000000000",
            Sql("SELECT substr(hex(Shape), 17) FROM T WHERE Id > 3"));
  EXPECT_EQ(IGeometry::kPoint, type_of(u"Id = 4"));
}

// ---- Numbers, times and names ------------------------------------------------------------------

TEST_F(ForeignFilesTest, MayNumberRowsBelowZero) {
  // The two rows are written back in different ways, the first by its own Store and the second by
  // the cursor. Both have to find the row by its negative number.
  ASSERT_EQ("", Sql("CREATE TABLE T (Id INTEGER PRIMARY KEY, Name TEXT);"
                    "INSERT INTO T VALUES (-3, 'Elm'), (-1, 'Oak')"));
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = OpenTable(workspace.Get(), u"T");
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ASSERT_EQ(S_OK, table->OpenUpdateCursor(nullptr, VARIANT_FALSE, cursor.Out()));
  ASSERT_EQ(S_OK, cursor->NextRow(row.Out()));
  ASSERT_EQ(S_OK, row->SetValue(1, Variant(u"Ash")));
  EXPECT_EQ(S_OK, row.As<IStoredObject>()->Store());
  ASSERT_EQ(S_OK, cursor->NextRow(row.Out()));
  ASSERT_EQ(S_OK, row->SetValue(1, Variant(u"Yew")));
  EXPECT_EQ(S_OK, cursor->UpdateRow(row.Get()));
  EXPECT_EQ("-3 Ash\n-1 Yew", Sql("SELECT Id || ' ' || Name FROM T"));
}

TEST_F(ForeignFilesTest, MayCallColumnsAsRowNumbers) {
  // All three names by which SQLite offers the number of a row are taken by columns of text here.
  // Statements that use one of them for the row would get the text instead.
  ASSERT_EQ("", Sql("CREATE TABLE T (Id INTEGER PRIMARY KEY, rowid TEXT, oid TEXT, _rowid_ TEXT)"));
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = OpenTable(workspace.Get(), u"T");
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  for (const char16_t* name : {u"Elm", u"Oak"}) {
    EXPECT_EQ(S_OK, Insert(cursor.Get(), table.Get(), {Variant(name), Variant(u"7")}, 1));
  }
  ASSERT_EQ(S_OK, cursor->Flush());
  EXPECT_EQ("1 Elm 7\n2 Oak 7", Sql("SELECT Id || ' ' || rowid || ' ' || oid FROM T"));
  // The condition means the column, as the user sees it: the row with "Oak" in it is found, and
  // its id is 2.
  EXPECT_EQ((StringArray{u"2"}), ReadColumn(table.Get(), 0, u"rowid = 'Oak'"));
}

TEST_F(ForeignFilesTest, MayHoldLargeNumbers) {
  // 9007199254740993 is 2^53 + 1, the first whole number that a double cannot hold. As doubles,
  // the first two keys would be equal. The last row has an id beyond 2147483647, the highest of 32
  // bits.
  ASSERT_EQ("", Sql("CREATE TABLE T (Id INTEGER PRIMARY KEY, Key INTEGER, Small INTEGER);"
                    "INSERT INTO T VALUES (1, 9007199254740993, 5), (2, 9007199254740992, 6),"
                    " (3000000000, 1, 7)"));
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = OpenTable(workspace.Get(), u"T");
  EXPECT_EQ((StringArray{u"9007199254740993", u"9007199254740992"}),
            ReadColumn(table.Get(), 1, u"Id < 10"));
  ComPtr<IFields> fields;
  ASSERT_EQ(S_OK, table->get_Fields(fields.Out()));
  // The column with the large keys is offered as text to keep their digits, while the one with
  // small numbers is a double.
  for (const auto& [index, expected] : {std::pair(1, kFieldText), std::pair(2, kFieldDouble)}) {
    ComPtr<IField> field;
    int32_t type = -1;
    ASSERT_EQ(S_OK, fields->GetField(index, field.Out()));
    ASSERT_EQ(S_OK, field->GetType(&type));
    EXPECT_EQ(expected, type);
  }
  // Clears the last error, so that the reason checked below comes from this reading.
  SetErrorInfo(nullptr);
  EXPECT_EQ(StringArray{u"failed to read a row"}, ReadColumn(table.Get(), 1));
  EXPECT_THAT(ReasonOfFailure(), AllOf(HasSubstr("3000000000"), HasSubstr("table T ")));

  // They are written with all digits, too, and nothing else comes into such a column.
  ASSERT_EQ("", Sql("DELETE FROM T"));
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  const int64_t large = 9007199254740995;
  // Numbers arrive as text, as 64-bit integers and as doubles, in both columns. A blank before the
  // number is accepted, 7.0 is stored as 7, and the empty text becomes null, which the query shows
  // as "-".
  for (const auto& [key, small] : {std::pair{Variant(u"9007199254740997"), Variant(large)},
                                   {Variant(large), Variant(u" -9007199254740997")},
                                   {Variant(7.0), Variant(7.5)},
                                   {Variant(u""), Variant(7.0)}}) {
    EXPECT_EQ(S_OK, Insert(cursor.Get(), table.Get(), {key, small}, 1));
  }
  // The column looks like text to its users but takes numbers only, so a word is refused although
  // it has the offered type.
  EXPECT_EQ(DISP_E_TYPEMISMATCH, Insert(cursor.Get(), table.Get(), {Variant(u"Elm")}, 1));
  ASSERT_EQ(S_OK, cursor->Flush());
  EXPECT_EQ("9007199254740997 9007199254740995\n9007199254740995 -9007199254740997\n7 7.5\n- 7",
            Sql("SELECT ifnull(Key, '-') || ' ' || Small FROM T"));
}

TEST_F(ForeignFilesTest, MayStoreTextsAsBytes) {
  // Both values are stored as bytes. 31 and 32 are the characters "1" and "2", so the second is
  // read as 12 and not as the number of the bytes.
  ASSERT_EQ("", Sql("CREATE TABLE T (Id INTEGER PRIMARY KEY, Name TEXT, Number INTEGER);"
                    "INSERT INTO T (Name, Number) VALUES (CAST('Elm' AS BLOB), x'3132')"));
  const ComPtr<ITable> table = OpenTable(Open().Get(), u"T");
  EXPECT_EQ(StringArray{u"Elm"}, ReadColumn(table.Get(), 1));
  EXPECT_EQ(StringArray{u"12"}, ReadColumn(table.Get(), 2));
}

TEST_F(ForeignFilesTest, MayTellTimesOfOtherZones) {
  // The first four mean the same moment. 20:30 at -05:00 is 01:30 of the next day, which is March
  // 1 because 2024 has a February 29, and 03:00 at +01:30 is 01:30, too.
  ASSERT_EQ("", Sql("CREATE TABLE T (Id INTEGER PRIMARY KEY, Time DATETIME);"
                    "INSERT INTO T (Time) VALUES ('2024-02-29T20:30:00-05:00'),"
                    " ('2024-03-01T03:00:00.500+01:30'), ('2024-03-01 01:30:00+0000'),"
                    " ('2024-03-01T01:30:00Z'), ('2024-03-01T01:30:00 noon')"));
  ComPtr<IWorkspace> workspace = Open();
  const StringArray times = ReadColumn(OpenTable(workspace.Get(), u"T").Get(), 1);
  ASSERT_EQ(5u, times.size());
  for (size_t i = 0; i < 4; ++i) EXPECT_EQ(u"2024-03-01T01:30:00", times[i]) << i;
  // What follows the time is no zone, so the value comes as it is written instead of being cut to
  // a time.
  EXPECT_EQ(u"2024-03-01T01:30:00 noon", times[4]);
}

TEST_F(ForeignFilesTest, AreNamedWhenTheirTableIsNotFound) {
  ASSERT_EQ("", Sql("CREATE TABLE Streets (Id INTEGER PRIMARY KEY)"));
  const struct {
    const char16_t* table;
    // The name of the file where the table was expected: ".gpkg" is added to the whole name, even
    // when it has an ending already.
    const char* looked_for;
  } kCases[] = {{u"places.csv", "places.csv.gpkg"}, {u"town", "town.gpkg"}};
  ComPtr<IWorkspace> folder = Open(folder_ / u"", kFolderWorkspaceFactoryClass);
  for (const auto& one : kCases) {
    SetErrorInfo(nullptr);
    EXPECT_FALSE(OpenTable(folder.Get(), one.table));
    EXPECT_THAT(ReasonOfFailure(), AllOf(HasSubstr("table " + Excerpt(ToUtf8(one.table)) + " in"),
                                         HasSubstr(one.looked_for)));
  }
}

// A file that is written with a log can be read where no log can be made. A reader leaves none, which would keep its owner
// from writing, and sees what the owner writes meanwhile.
TEST_F(ForeignFilesTest, MayBeReadByThoseWhoCannotWriteThem) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can be two users";
  EXPECT_EQ("wal", Sql("PRAGMA journal_mode = WAL"));
  ASSERT_EQ("", Sql("CREATE TABLE T (Id INTEGER PRIMARY KEY, Name TEXT);"
                    "INSERT INTO T VALUES (1, 'Elm')"));
  const std::string file = ToUtf8(folder_ / kFile);
  // The reader is user 65534, who can make no files in the folder in the first round, but can in
  // the second. The rules are the same for both.
  for (const mode_t mode : {0555, 0777}) {
    ASSERT_EQ(0, chmod(folder_.Native().c_str(), mode));
    // Each number names the step that failed. The child reads as the other user, becomes root for
    // a moment so that a further process can change the row, and then reads the new value through
    // the table that was open all the time.
    EXPECT_EQ(0, InChild(false, [&] {
                if (seteuid(65534) != 0) return 1;
                const ComPtr<IWorkspace> workspace = Open();
                const ComPtr<ITable> table = workspace ? OpenTable(workspace.Get(), u"T") : nullptr;
                if (!table || ReadColumn(table.Get(), 1) != StringArray{u"Elm"}) return 2;
                if (InsertNames(table.Get(), {u"Oak"}) != E_ACCESSDENIED) return 3;
                if (seteuid(0) != 0) return 4;
                const auto rename = [&] { return Sql("UPDATE T SET Name = 'Ash'") != ""; };
                if (InChild(false, rename) != 0 || seteuid(65534) != 0) return 5;
                return ReadColumn(table.Get(), 1) == StringArray{u"Ash"} ? 0 : 6;
              }));
    // A log made by the reader would belong to him, and the owner might be unable to write it.
    for (const char* left : {"-wal", "-shm"}) EXPECT_FALSE(std::filesystem::exists(file + left));
    EXPECT_EQ("", Sql("UPDATE T SET Name = 'Elm'"));
  }

  // The owner has it open, and his log is still empty.
  sqlite3* db = nullptr;
  ASSERT_EQ(SQLITE_OK, sqlite3_open(file.c_str(), &db));
  // Reading a file in WAL mode creates the log, but puts nothing into it. The reader must take
  // this empty log for what it is, and not for a missing part.
  ASSERT_EQ(SQLITE_OK, sqlite3_exec(db, "SELECT * FROM T", nullptr, nullptr, nullptr));
  EXPECT_EQ(0u, std::filesystem::file_size(file + "-wal"));
  EXPECT_EQ(0, InChild(true, [&] {
              const ComPtr<IWorkspace> workspace = Open();
              const ComPtr<ITable> table = workspace ? OpenTable(workspace.Get(), u"T") : nullptr;
              return table && ReadColumn(table.Get(), 1) == StringArray{u"Elm"} ? 0 : 1;
            }));

  // Part of what the owner has written is in a log that was copied alone.
  ASSERT_EQ(SQLITE_OK, sqlite3_exec(db, "UPDATE T SET Name = 'Ash'", nullptr, nullptr, nullptr));
  const std::string copy = folder_.Native() + "/copy.gpkg";
  // Copied while the owner has the file open, so the change to "Ash" is in the log and not yet in
  // the file. The shared memory is left out, and this reader cannot make it, so he is refused
  // instead of getting the old "Elm".
  for (const char* each : {"", "-wal"}) std::filesystem::copy_file(file + each, copy + each);
  sqlite3_close(db);
  EXPECT_EQ(0, InChild(true, [&] {
              return !Open(ToWide(copy)) &&
                             ReasonOfFailure().find("copy.gpkg-wal") != std::string::npos
                         ? 0
                         : 1;
            }));
  EXPECT_FALSE(std::filesystem::exists(copy + "-shm"));

  // Now the rights of the file itself are in the way, and the reason must say so.
  ASSERT_EQ(0, chmod(file.c_str(), 0600));
  EXPECT_EQ(
      0, InChild(true, [&] {
        const ComPtr<IWorkspace> workspace = Open();
        return !workspace && ReasonOfFailure().find("may not be read") != std::string::npos ? 0 : 1;
      }));
}

// Also where a host has SQLite map files into memory.
TEST_F(ForeignFilesTest, AreNotReadWhileTheirOwnerChangesThem) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can be two users";
  EXPECT_EQ("wal", Sql("PRAGMA journal_mode = WAL"));
  // 6000 rows take many pages, so after the first row most of the table has still to be read from
  // the file.
  ASSERT_EQ("",
            Sql("CREATE TABLE T (Id INTEGER PRIMARY KEY, Name TEXT);"
                "WITH RECURSIVE n (i) AS (VALUES (1) UNION ALL SELECT i + 1 FROM n WHERE i < 6000) "
                "INSERT INTO T SELECT i, 'Elm' FROM n"));
  ASSERT_EQ(0, chmod(folder_.Native().c_str(), 0555));
  // Once with ordinary reads and once with up to 256 MiB mapped into memory, where changed pages
  // could show up without a further read.
  for (const sqlite3_int64 mapped : {0, 1 << 28}) {
    EXPECT_EQ(SQLITE_BUSY, InChild(false, [&] {
                // SQLite takes such a setting only while it is not initialized, so it is shut down
                // first. As this happens in a child process, the other tests keep their settings.
                sqlite3_shutdown();
                sqlite3_config(SQLITE_CONFIG_MMAP_SIZE, mapped, mapped);
                sqlite3* db = nullptr;
                sqlite3_stmt* rows = nullptr;
                if (seteuid(65534) != 0) return 201;
                OpenSqlite(ToUtf8(folder_ / kFile).c_str(), SQLITE_OPEN_READWRITE, &db);
                sqlite3_prepare_v2(db, "SELECT Name FROM T", -1, &rows, nullptr);
                if (sqlite3_step(rows) != SQLITE_ROW || seteuid(0) != 0) return 202;
                // The update goes into the log, and the checkpoint moves it into the file, below
                // the statement that is being read. "0" is the answer of a checkpoint that nobody
                // blocked.
                const auto change = [&] {
                  return Sql("UPDATE T SET Name = 'Ash'") + Sql("PRAGMA wal_checkpoint") != "0";
                };
                if (InChild(false, change) != 0) return 203;
                int result;
                while ((result = sqlite3_step(rows)) == SQLITE_ROW) continue;
                return result;
              }));
    EXPECT_EQ("", Sql("UPDATE T SET Name = 'Elm'"));
  }
}

// Any other file may be half written, and tells so only by a journal that has to be undone first.
TEST_F(ForeignFilesTest, AreNotReadHalfWritten) {
  ASSERT_EQ("", Sql("CREATE TABLE T (Id INTEGER PRIMARY KEY, Name TEXT);"
                    "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n LIMIT 2000)"
                    " INSERT INTO T SELECT i, 'Elm' || hex(zeroblob(100)) FROM n"));
  const std::string file = ToUtf8(folder_ / kFile), journal = file + "-journal";
  sqlite3* db = nullptr;
  ASSERT_EQ(SQLITE_OK, sqlite3_open(file.c_str(), &db));
  // The small cache makes SQLite write "Oak" into the file while the change is still open, so the
  // file is half changed and its journal holds the old pages.
  ASSERT_EQ(SQLITE_OK, sqlite3_exec(db, "PRAGMA cache_size = 1; BEGIN; UPDATE T SET Name = 'Oak'",
                                    nullptr, nullptr, nullptr));
  for (const std::string& each : {file, journal}) {
    // Copied before the connection is closed, since closing undoes the change and deletes the
    // journal. The copies are then moved over the names, and stand as after a crash.
    std::filesystem::copy_file(each, each + ".left");
  }
  sqlite3_close(db);
  for (const std::string& each : {file, journal}) {
    std::filesystem::rename(each + ".left", each);
  }
  // In a folder without the right to write, the reader can neither undo the change nor delete the
  // journal.
  ASSERT_EQ(0, chmod(folder_.Native().c_str(), 0555));
  EXPECT_EQ(0, InChild(true, [&] {
              const ComPtr<IWorkspace> workspace = Open();
              const ComPtr<ITable> table = workspace ? OpenTable(workspace.Get(), u"T") : nullptr;
              // Refusing the file is right, and so is any reading that does not give "Oak", a name
              // that was never committed.
              if (!table) return 0;
              return ReadColumn(table.Get(), 1, u"Id = 1") == StringArray{u"Oak"} ? 1 : 0;
            }));
  // The owner gets back the right to write in the folder, so that it can be cleared away.
  ASSERT_EQ(0, chmod(folder_.Native().c_str(), 0755));
}

// Rows that come in another order than their numbers: reading began anew at each such place.
TEST_F(ForeignFilesTest, AreReadOnceWhenTheyAreDamaged) {
  ASSERT_EQ("", Sql("CREATE TABLE T (Id INTEGER PRIMARY KEY, Name TEXT);"
                    "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n LIMIT 3000)"
                    " INSERT INTO T SELECT i, 'Elm' || hex(zeroblob(20)) FROM n"));
  constexpr size_t kPage = 4096;
  const std::string file = ToUtf8(folder_ / kFile);
  std::string bytes(std::filesystem::file_size(file), '\0');
  std::fstream stream(file, std::ios::in | std::ios::out | std::ios::binary);
  stream.read(bytes.data(), static_cast<std::streamsize>(bytes.size()));
  std::vector<char*> leaves;
  // Starts at the second page, because the first begins with the header of the file and not with
  // the type of the page.
  for (size_t at = kPage; at < bytes.size(); at += kPage) {
    const std::string_view page = std::string_view(bytes).substr(at, kPage);
    // 13 marks a leaf of a table, where the rows themselves stand. The text picks out the leaves
    // of T, as other tables have such pages as well.
    if (page[0] == 13 && page.find("Elm000") != page.npos) leaves.push_back(&bytes[at]);
  }
  ASSERT_GT(leaves.size(), 20u);
  // Both pages stay well formed by themselves, but the rows of the one now come where those of the
  // other belong, so the ids jump ahead and later back.
  std::swap_ranges(leaves[3], leaves[3] + kPage, leaves[15]);
  stream.seekp(0).write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
  stream.close();

  const ComPtr<ITable> table = OpenTable(Open().Get(), u"T");
  ASSERT_TRUE(table);
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ASSERT_EQ(S_OK, table->OpenCursor(nullptr, VARIANT_TRUE, cursor.Out()));
  HRESULT hr = S_OK;
  // One call more than there are rows, so the loop ends even if reading should start over again
  // and again. It has to stop with E_FAIL before that, at the place where the ids are out of
  // order.
  for (int left = 3001; left > 0 && hr == S_OK; --left) hr = cursor->NextRow(row.Out());
  EXPECT_EQ(E_FAIL, hr);
  EXPECT_EQ("The table T is damaged.", ReasonOfFailure());
}

}  // namespace

}  // namespace Vrel
