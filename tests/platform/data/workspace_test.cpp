/*
 * Tests how workspaces over GeoPackage files are made, opened, shared, locked and edited, with
 * each test working on files in its fixture's folder. Changes go in through the workspace, its
 * tables, cursors and edit sessions, and are then compared with what `Sql` finds in the file, so a
 * row that is written but not yet committed shows as absent. Several tests fork, stop or kill a
 * process to see what it leaves behind. For one of them the replaced `fdatasync` at the end counts
 * `flushes_left` down and kills the process at a chosen flush.
 */
#include "platform/data/workspace.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <thread>

#include "full_disk.h"
#include "in_child.h"
#include "killed_process.h"
#include "platform/data/client_connection.h"
#include "platform/data/names.h"
#include "platform/data/property_set.h"
#include "platform/data/server_connection.h"
#include "platform/data/store.h"
#include "platform/progress/cancel_scope.h"
#include "platform/system/files.h"
#include "stop_at.h"
#include "store_fixture.h"

namespace Vrel {

namespace {

using WorkspaceTest = StoreTest;

// With 2, two calls of `fdatasync` pass and the third kills the process. It is set in a forked
// child, so the copy of the parent stays at -1.
int flushes_left = -1;  // until this process is killed; -1 for never

TEST_F(WorkspaceTest, TwoNamesOfOneFileOpenOneObject) {
  ComPtr<IWorkspace> workspace = Open();
  ASSERT_TRUE(workspace);
  // The added "/./" makes the two paths differ as text, so comparing strings would not find the
  // open workspace.
  ComPtr<IWorkspace> again = Open(ToWide(folder_.Native()) + u"/./town.gpkg");
  EXPECT_TRUE(IsSameObject(workspace.Get(), again.Get()));
  // A file that took the old one's place is another workspace.
  std::filesystem::remove(folder_.Native() + "/town.gpkg");
  // `workspace` still holds the removed file at this moment. A lookup by path alone would hand out
  // that old object for the new file.
  ASSERT_EQ(S_OK, CreateWorkspaceFile((folder_ / kFile).c_str()));
  EXPECT_FALSE(IsSameObject(workspace.Get(), Open().Get()));
}

TEST_F(WorkspaceTest, OpensOnlyWhatIsThere) {
  EXPECT_FALSE(Open(folder_ / u"none.gpkg"));
  // SQLite creates a missing file by default when it opens one, so a failed open must also leave
  // nothing behind.
  EXPECT_FALSE(std::filesystem::exists(folder_.Native() + "/none.gpkg"));
  EXPECT_FALSE(Open(u""));
  EXPECT_FALSE(Open(ToWide(folder_.Native())));                       // a folder
  EXPECT_FALSE(Open(folder_ / kFile, kFolderWorkspaceFactoryClass));  // a file
  Sql("CREATE TABLE t (a)", u"plain.db");
  EXPECT_FALSE(Open(folder_ / u"plain.db"));  // no GeoPackage
  // Creating never replaces: the file of the fixture is there already, so the call fails and gives
  // the reason.
  EXPECT_TRUE(Failed(CreateWorkspaceFile((folder_ / kFile).c_str())));
  EXPECT_THAT(ReasonOfFailure(), testing::EndsWith("/town.gpkg exists already."));
}

TEST_F(WorkspaceTest, ANewFileIsMadeThroughNoLink) {
  const std::filesystem::path folder = folder_.Native();
  // The first link points to a name that does not exist, the second to itself. A check that
  // follows links finds no file in either case, and creating through the first would make
  // elsewhere.gpkg.
  for (const char* place : {"elsewhere.gpkg", "new.gpkg"}) {
    std::filesystem::create_symlink(place, folder / "new.gpkg");
    EXPECT_TRUE(Failed(CreateWorkspaceFile((folder_ / u"new.gpkg").c_str())));
    EXPECT_THAT(ReasonOfFailure(),
                testing::EndsWith("/new.gpkg is a link that leads nowhere. Delete it."));
    EXPECT_FALSE(std::filesystem::exists(folder / "elsewhere.gpkg"));
    std::filesystem::remove(folder / "new.gpkg");
  }
}

// Others may look for it at any time.
TEST_F(WorkspaceTest, ANewFileIsWholeWhenItAppears) {
  // One round may miss the moment between the appearance of the file and its completion, so the
  // race is run 20 times.
  for (int i = 0; i < 20; ++i) {
    const String path = folder_ / Format(u"new%d.gpkg", i);
    std::thread maker([&] { CreateWorkspaceFile(path.c_str()); });
    while (!FileExists(path)) std::this_thread::yield();
    // This opens the file as soon as its name is visible, while the maker may still be running. A
    // file filled in under its final name could be met half made.
    EXPECT_TRUE(Open(path)) << i;
    maker.join();
  }
}

TEST_F(WorkspaceTest, ANewFileTakesAwayWhatAKilledProcessHasLeft) {
  if (!ScratchHold::IsPossible(folder_ / u"")) GTEST_SKIP() << "on this file system it stays";
  const String file = folder_ / u"new.gpkg", next = folder_ / u"next.gpkg";
  int calls = 0;
  // Each round lets the creation get one step further before it is killed, with `calls` at 0, 1, 2
  // and so on. The loop ends with the first run that gets through.
  while (IsKilledAfter(calls, folder_.Native(), [&] { CreateWorkspaceFile(file.c_str()); })) {
    // A kill may come before or after the file gets its name. If the name is there, the file must
    // be complete.
    if (FileExists(file)) EXPECT_TRUE(Open(file)) << calls;
    DeleteFile(file);
    // Making another file is what clears away the remains of the killed one. Once that file is
    // deleted too, the folder must hold just the one from the fixture.
    ASSERT_EQ(S_OK, CreateWorkspaceFile(next.c_str())) << calls;
    ASSERT_TRUE(DeleteFile(next));
    const std::filesystem::directory_iterator entries(folder_.Native());
    EXPECT_EQ(1, std::distance(entries, {})) << calls << ": more than " << ToUtf8(kFile);
    ++calls;
  }
  EXPECT_GE(calls, 2);  // into its place, and its folder away
}

// Two make the same file at once: one of them does, and the journal of its first changes stays.
TEST_F(WorkspaceTest, ANewFileKeepsItsOwnJournal) {
  const String file = folder_ / u"new.gpkg";
  const std::string native = NativePath(file), journal = native + "-journal";
  for (const char* left : {"-journal", "-wal"}) {  // by a killed process
    // The other process is stopped one step later in each round, while this one makes the same
    // file in the meantime. The loop ends when the other runs to its end without a stop.
    for (int calls = 0;; ++calls) {
      std::ofstream(native + left) << "old";
      StoppedProcess other(calls, folder_.Native(),
                           [&] { return Succeeded(CreateWorkspaceFile(file.c_str())) ? 0 : 1; });
      if (!other.IsStopped()) break;
      // This succeeds as long as the other process has not yet put its file in place. The other
      // must then fail with 1 when it goes on; otherwise it has won and returns 0.
      const bool is_ours = Succeeded(CreateWorkspaceFile(file.c_str()));
      // Stands for the journal of a first change to our file. If the other process removed old
      // journals without owning the file, it would take this one away and the change could no
      // longer be undone.
      if (is_ours) std::ofstream(journal) << "new";
      EXPECT_EQ(is_ours ? 1 : 0, other.Continue()) << left << calls;
      // When the other process has won, no journal was written here, so one that exists now is the
      // "old" one and should have been removed.
      EXPECT_EQ(is_ours, std::filesystem::exists(journal)) << left << calls;
      DeleteFile(file);
      std::filesystem::remove(journal);
    }
    // The last run was not stopped and has made the file, which would make the next kind of
    // leftover start with a file in place.
    DeleteFile(file);
  }
}

// Also in a restored backup, whose journal is made long after the last change of its file.
TEST_F(WorkspaceTest, AKilledChangeIsUndone) {
  const auto long_ago = std::filesystem::file_time_type::clock::now() - std::chrono::hours(1);
  Create(Open().Get(), u"T");
  StringArray names;
  int flushes = 0;
  // The child is killed at its first flush, then at its second, and so on, until a run has fewer
  // flushes than allowed and exits by itself.
  for (bool is_killed = true; is_killed; ++flushes) {
    const pid_t child = fork();
    if (child == 0) {
      flushes_left = flushes;
      // `_exit` leaves out the exit handlers and stream buffers that the child has inherited from
      // the parent.
      _exit(Failed(InsertNames(OpenTable(Open().Get(), u"T").Get(), {u"Elm"})));
    }
    int status = 0;
    waitpid(child, &status, 0);
    is_killed = WIFSIGNALED(status);
    // Sets the file's time an hour back, so that the journal looks much younger than its file. It
    // must be applied all the same.
    std::filesystem::last_write_time(NativePath(folder_ / kFile), long_ago);
    const StringArray now = ReadColumn(OpenTable(Open().Get(), u"T").Get(), 1);
    // The insert is there in full or not at all. A kill after the commit took effect leaves one
    // more row, which is why `names` is carried on from round to round.
    EXPECT_TRUE(now.size() == names.size() || now.size() == names.size() + 1) << flushes;
    names = now;
  }
  // `flushes` counts the completed round too, so a value above 2 means that at least two rounds
  // were killed.
  EXPECT_GT(flushes, 2);
}

TEST_F(WorkspaceTest, ANewFileHasNothingOfAnEarlierOne) {
  const std::string file = folder_.Native() + "/town.gpkg";
  const pid_t killed = fork();
  if (killed == 0) {
    sqlite3* database = nullptr;
    sqlite3_open(file.c_str(), &database);
    // The cache of one page forces SQLite to write changed pages to the file before the commit,
    // and their old contents to the journal first. 300 rows of 3000 bytes are far more than such a
    // cache holds.
    sqlite3_exec(database,
                 "PRAGMA cache_size = 1; CREATE TABLE old (a);"
                 "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 300)"
                 "INSERT INTO old SELECT zeroblob(3000) FROM n;"
                 "BEGIN; CREATE TABLE more (a); UPDATE old SET a = zeroblob(2999)",
                 nullptr, nullptr, nullptr);
    // Leaves without closing the database, so the open transaction is not rolled back and its
    // journal stays on the disk.
    _exit(0);
  }
  waitpid(killed, nullptr, 0);
  ASSERT_TRUE(std::filesystem::exists(file + "-journal"));
  // Only the database goes, its journal stays under the same name. SQLite would roll that journal
  // back into whatever file takes the name next, and the table `old` would return.
  std::filesystem::remove(file);
  ASSERT_EQ(S_OK, CreateWorkspaceFile((folder_ / kFile).c_str()));
  EXPECT_EQ("0", Sql("SELECT count(*) FROM sqlite_schema WHERE name = 'old'"));
}

TEST_F(WorkspaceTest, FileWithoutShapesTakesThemLater) {
  Sql("DROP TABLE gpkg_geometry_columns");
  ComPtr<IWorkspace> workspace = Open();
  ASSERT_TRUE(workspace);
  // Opening alone must not add the missing list. It comes with the first table that has shapes,
  // not with `Names`, which has none.
  EXPECT_EQ("0", Sql("SELECT count(*) FROM sqlite_schema WHERE name = 'gpkg_geometry_columns'"));
  Create(workspace.Get(), u"Names");
  EXPECT_TRUE(Create(workspace.Get(), u"Places", true).As<IFeatureClass>());
  EXPECT_EQ("Places", Sql("SELECT table_name FROM gpkg_geometry_columns"));
}

// The list of shape columns and the first shapes come while the file is open here.
TEST_F(WorkspaceTest, SeesTheFirstShapesOfAnotherProcess) {
  // Keeps the statement that made the list, so that the other connection can later create the same
  // table again.
  const std::string make_list =
      Sql("SELECT sql FROM sqlite_schema WHERE name = 'gpkg_geometry_columns'");
  Sql("DROP TABLE gpkg_geometry_columns");
  ComPtr<IWorkspace> workspace = Open();
  Create(workspace.Get(), u"Names");
  ASSERT_EQ(
      "", Sql(make_list +
              "; CREATE TABLE places (fid INTEGER PRIMARY KEY, geom POINT);"
              "INSERT INTO gpkg_contents (table_name, data_type) VALUES ('places', 'features');"
              "INSERT INTO gpkg_geometry_columns VALUES ('places', 'geom', 'POINT', 4326, 0, 0)"));
  // The workspace was opened when there was no list of shape columns, so it has to notice the new
  // one instead of relying on what it found at first.
  EXPECT_TRUE(OpenTable(workspace.Get(), u"places").As<IFeatureClass>());
  // A second shape table must join the existing list. With `places` from outside and `Spots` from
  // here it has 2 rows.
  EXPECT_TRUE(Create(workspace.Get(), u"Spots", true).As<IFeatureClass>());
  EXPECT_EQ("2", Sql("SELECT count(*) FROM gpkg_geometry_columns"));
}

// As a user without the right to write; the tests may run as one who may do everything.
TEST_F(WorkspaceTest, ReadOnlyFileIsReadAndRefusesWrites) {
  ASSERT_EQ(S_OK, InsertNames(Create(Open().Get(), u"T").Get(), {u"Elm"}));
  // The folder is closed as well because SQLite creates its journal beside the database.
  std::filesystem::permissions(folder_.Native(), std::filesystem::perms(0555));
  std::filesystem::permissions(folder_.Native() + "/town.gpkg", std::filesystem::perms(0444));
  // The block runs in a child process, so giving up root there does not affect the other tests.
  // Root ignores permission bits, hence the change of user. Each check exits with its own code,
  // which tells which one failed.
  EXPECT_EXIT(
      {
        if (geteuid() == 0 && seteuid(65534) != 0) std::_Exit(9);
        ComPtr<IWorkspace> workspace = Open();
        ComPtr<ITable> table = OpenTable(workspace.Get(), u"T");
        int32_t rights = 0;
        if (ReadColumn(table.Get(), 1) != StringArray{u"Elm"}) std::_Exit(1);
        if (table.As<ISQLPrivilege>()->GetPrivileges(&rights) != S_OK || rights != 1) std::_Exit(2);
        if (InsertNames(table.Get(), {u"Oak"}) != E_ACCESSDENIED) std::_Exit(3);
        if (workspace.As<IEditSession>()->StartEditing(0) != E_ACCESSDENIED) std::_Exit(4);
        std::_Exit(0);
      },
      testing::ExitedWithCode(0), "");
  // Without the right to write in the folder, its files could not be deleted afterwards.
  std::filesystem::permissions(folder_.Native(), std::filesystem::perms(0755));
}

TEST_F(WorkspaceTest, LockedFileIsReadAndRefusesWrites) {
  ComPtr<IWorkspace> workspace = Open(folder_ / kFile, kEnterpriseWorkspaceFactoryClass);
  ComPtr<ITable> table = Create(workspace.Get(), u"T");
  ASSERT_EQ(S_OK, InsertNames(table.Get(), {u"Elm"}));
  QO_Connection* client = nullptr;
  ASSERT_EQ(S_OK, workspace.As<IClientConnection>()->GetClientHandle(&client));
  // A wait of one millisecond makes the refused insert below return at once.
  sqlite3_busy_timeout(client->store->db(), 1);
  sqlite3* other = nullptr;
  ASSERT_EQ(SQLITE_OK, sqlite3_open(ToUtf8(folder_ / kFile).c_str(), &other));
  // An immediate transaction reserves the right to write and still lets others read, which is just
  // what the next two checks expect.
  ASSERT_EQ(SQLITE_OK, sqlite3_exec(other, "BEGIN IMMEDIATE", nullptr, nullptr, nullptr));
  EXPECT_EQ(E_ACCESSDENIED, InsertNames(table.Get(), {u"Oak"}));
  EXPECT_EQ((StringArray{u"Elm"}), ReadColumn(table.Get(), 1));
  // Closing rolls back the open transaction and gives up its lock, so the same table object can
  // write again without being reopened.
  sqlite3_close(other);
  EXPECT_EQ(S_OK, InsertNames(table.Get(), {u"Ash"}));
  EXPECT_EQ("Elm\nAsh", Sql("SELECT Name FROM T"));
}

// Rows are not given up because somebody takes his time to read.
TEST_F(WorkspaceTest, ThreadsCommitAfterSlowReaders) {
  ComPtr<IWorkspace> workspace = Open(folder_ / kFile, kEnterpriseWorkspaceFactoryClass);
  ComPtr<ITable> table = Create(workspace.Get(), u"T");
  QO_Connection* client = nullptr;
  ASSERT_EQ(S_OK, workspace.As<IClientConnection>()->GetClientHandle(&client));
  sqlite3_busy_timeout(client->store->db(), 1);  // any reader is slow then
  sqlite3* other = nullptr;
  ASSERT_EQ(SQLITE_OK, sqlite3_open(ToUtf8(folder_ / kFile).c_str(), &other));
  // The SELECT inside a transaction keeps its shared lock after it has finished. A writer can
  // prepare its changes meanwhile but cannot commit them.
  ASSERT_EQ(SQLITE_OK,
            sqlite3_exec(other, "BEGIN; SELECT count(*) FROM T", nullptr, nullptr, nullptr));
  std::thread reader([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    sqlite3_close(other);
  });
  const auto cancelled = MakeObject<StopAt>(1);
  // The scope is opened without `kEndsCommits`, so its tracker must not break off the wait for the
  // reader. The insert succeeds once the reader closes after 100 milliseconds.
  const CancelScope scope(cancelled.Get());  // what a cancelled call takes back is written, too
  EXPECT_EQ(S_OK, InsertNames(table.Get(), {u"Elm"}));
  reader.join();
  EXPECT_EQ("Elm", Sql("SELECT Name FROM T"));
}

// Who can end the wait is asked, and nobody else decides for him.
TEST_F(WorkspaceTest, ACommitWaitsUntilItsHostCancels) {
  ComPtr<IWorkspace> workspace = Open(folder_ / kFile, kEnterpriseWorkspaceFactoryClass);
  ComPtr<ITable> table = Create(workspace.Get(), u"T");
  sqlite3* other = nullptr;
  ASSERT_EQ(SQLITE_OK, sqlite3_open(ToUtf8(folder_ / kFile).c_str(), &other));
  ASSERT_EQ(SQLITE_OK,
            sqlite3_exec(other, "BEGIN; SELECT count(*) FROM T", nullptr, nullptr, nullptr));
  const auto begin = std::chrono::steady_clock::now();
  {
    const auto tracker = MakeObject<StopAt>(3);
    // Nobody closes the reader during this block, so only the tracker can end the wait.
    // `kEndsCommits` gives it that right, and the insert then reports that it was refused.
    const CancelScope scope(tracker.Get(), CancelScope::kEndsCommits);
    EXPECT_EQ(E_ACCESSDENIED, InsertNames(table.Get(), {u"Elm"}));
  }
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(30));
  // Closed only after the time was taken. An earlier close would let the commit succeed and prove
  // nothing about cancelling.
  sqlite3_close(other);
}

// A path may name a database or a connection file, and is read as one to find out. The system frees
// a process's locks on a file with the first descriptor that it closes.
TEST_F(WorkspaceTest, StaysLockedWhenItsFileIsTakenForAnother) {
  const auto is_locked = [&] {  // as another process sees it
    // `F_GETLK` reports only locks of other processes, so the question has to be asked from a
    // child. The result is 1 for locked, 0 for free and 2 for a failed call.
    return InChild(false, [&] {
      struct flock lock = {};
      lock.l_type = F_WRLCK;
      // SQLite places its lock bytes at 1 GiB, 1073741824, which lies within the 2147483647 bytes
      // asked about.
      lock.l_len = INT32_MAX;  // where SQLite locks
      const int file = open((folder_.Native() + "/town.gpkg").c_str(), O_RDWR);
      return fcntl(file, F_GETLK, &lock) != 0 ? 2 : lock.l_type != F_UNLCK;
    });
  };
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = Create(workspace.Get(), u"T");
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  // The row is not flushed yet, so the transaction of the cursor stays open and keeps its lock on
  // the file.
  ASSERT_EQ(S_OK, Insert(cursor.Get(), table.Get(), {Variant(u"Elm")}, 1));
  ASSERT_EQ(1, is_locked());
  // A second name for the same file, which comparing paths would not reveal. Reading and closing
  // it would drop the locks just the same.
  std::filesystem::create_hard_link(folder_.Native() + "/town.gpkg", folder_.Native() + "/other");
  const auto files = CreateObject<IConnectionFiles>(kConnectionFilesClass);
  ComPtr<IPropertySet> connection;
  for (const char16_t* name : {kFile, u"other"}) {
    EXPECT_TRUE(Failed(files->ReadFile((folder_ / name).c_str(), connection.Out())));
    EXPECT_EQ(1, is_locked()) << ToUtf8(name);
  }
  // The flush commits and ends the transaction. That the lock goes now shows that the checks above
  // saw the lock of this cursor.
  ASSERT_EQ(S_OK, cursor->Flush());
  EXPECT_EQ(0, is_locked());
}

TEST_F(WorkspaceTest, FolderShowsTheGeoPackagesInIt) {
  ComPtr<IWorkspace> folder = Open(ToWide(folder_.Native()) + u"/", kFolderWorkspaceFactoryClass);
  ASSERT_TRUE(folder);
  // Callers compare the paths of folders unit by unit, whoever opened them first.
  BString path;
  EXPECT_EQ(S_OK, folder->GetPathName(path.Out()));
  EXPECT_FALSE(path.Str().ends_with(u"/"));
  int32_t type = -1;
  EXPECT_EQ(S_OK, folder->GetType(&type));
  EXPECT_EQ(kFolderWorkspace, type);
  // In a folder a new table gets a file of its own, here Streets.gpkg, as the query below
  // confirms.
  ComPtr<ITable> made = Create(folder.Get(), u"Streets");
  ASSERT_EQ(S_OK, InsertNames(made.Get(), {u"Elm"}));
  EXPECT_EQ("Elm", Sql("SELECT Name FROM Streets", u"Streets.gpkg"));

  // Names are found whatever their case, but a name may not lead out of the folder, even where the
  // path would end at nothing new.
  EXPECT_TRUE(OpenTable(folder.Get(), u"streets"));
  EXPECT_FALSE(OpenTable(folder.Get(), u"Q"));
  EXPECT_FALSE(OpenTable(folder.Get(), u"../Streets"));
  // A folder has no edit session, and so its tables must not claim to need one.
  EXPECT_FALSE(folder.As<IEditSession>());
  EXPECT_FALSE(made.As<INeedsEditSession>());

  // Tables of two files in one query.
  ASSERT_EQ(S_OK, InsertNames(Create(folder.Get(), u"Roads").Get(), {u"Elm", u"Oak"}));
  ComPtr<IQueryDefinition> query;
  ASSERT_EQ(S_OK, folder.As<ITableStore>()->CreateQuery(query.Out()));
  query->PutTables(u"Streets, Roads");
  query->PutFields(u"Roads.Id");
  query->PutWhere(u"Streets.Name = Roads.Name");
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, query->Evaluate(cursor.Out()));
  // Only Elm is in both tables. It was the first row put into `Roads`, so its Id is 1.
  EXPECT_EQ((StringArray{u"1"}), ReadColumn(cursor.Get(), 0));
}

TEST_F(WorkspaceTest, SplitsAndJoinsNamesByItsRules) {
  struct Case {
    const GUID& factory;
    const char16_t* name;
    const char16_t* parts;
  };
  // The parts are written as database|owner|table. A file workspace takes dots as part of the
  // name, while an enterprise one splits at them, except inside quotes.
  const Case kCases[] = {
      {kFileWorkspaceFactoryClass, u"ann.My.Roads", u"||ann.My.Roads"},
      {kEnterpriseWorkspaceFactoryClass, u"Roads", u"||Roads"},
      {kEnterpriseWorkspaceFactoryClass, u"ann.Roads", u"|ann|Roads"},
      {kEnterpriseWorkspaceFactoryClass, u"db.ann.Roads", u"db|ann|Roads"},
      {kEnterpriseWorkspaceFactoryClass, u"ann.\"My.Roads\"", u"|ann|\"My.Roads\""},
  };
  for (const Case& row : kCases) {
    ComPtr<ISqlSyntax> syntax = Open(folder_ / kFile, row.factory).As<ISqlSyntax>();
    BString database, owner, table, column, joined;
    ASSERT_EQ(S_OK, syntax->SplitTableName(row.name, database.Out(), owner.Out(), table.Out()));
    EXPECT_EQ(row.parts, database.Str() + u"|" + owner.Str() + u"|" + table.Str());
    // Joining the parts must give back the very name they came from, quotes included and without
    // dots for empty parts.
    syntax->QualifyTableName(database.c_str(), owner.c_str(), table.c_str(), joined.Out());
    EXPECT_EQ(row.name, joined.Str());
    // With a column added, "db.ann.Roads.Name" must yield the column `Name` and the same three
    // parts as before.
    String qualified = joined.Str() + u".Name";
    syntax->SplitColumnName(qualified.c_str(), database.Out(), owner.Out(), table.Out(),
                            column.Out());
    EXPECT_EQ(u"Name", column.Str());
    EXPECT_EQ(row.parts, database.Str() + u"|" + owner.Str() + u"|" + table.Str());
  }
}

TEST_F(WorkspaceTest, EnterpriseTablesBelongToTheirUser) {
  ComPtr<IPropertySet> properties = NewPropertySet();
  properties->SetProperty(u"DATABASE", Variant(folder_ / kFile));
  properties->SetProperty(u"USER", Variant(u"ann"));
  auto factory = CreateObject<IWorkspaceFactory>(kEnterpriseWorkspaceFactoryClass);
  ComPtr<IWorkspace> workspace;
  // The same property set is used for each attempt, with just its DATABASE replaced: first a
  // missing file, then one that is no database, then the real one.
  properties->SetProperty(u"DATABASE", Variant(folder_ / u"missing.gpkg"));
  EXPECT_EQ(E_FAIL, factory->OpenFromProperties(properties.Get(), 0, workspace.Out()));
  EXPECT_EQ(ToUtf8(u"There is no file " + (folder_ / u"missing.gpkg") + u"."), ReasonOfFailure());
  const String letter = folder_ / u"letter.gpkg";
  ASSERT_TRUE(WriteWholeFile(letter, "Dear Ann"));
  properties->SetProperty(u"DATABASE", Variant(letter));
  EXPECT_EQ(E_FAIL, factory->OpenFromProperties(properties.Get(), 0, workspace.Out()));
  EXPECT_EQ(ToUtf8(letter + u" cannot be read as a GeoPackage."), ReasonOfFailure());
  properties->SetProperty(u"DATABASE", Variant(folder_ / kFile));
  ASSERT_EQ(S_OK, factory->OpenFromProperties(properties.Get(), 0, workspace.Out()));
  ComPtr<IOwnerNames> owners = workspace.As<IOwnerNames>();
  BString name;
  ASSERT_EQ(S_OK, owners->QualifyTable(u"Roads", name.Out()));
  EXPECT_EQ(u"ann.Roads", name.Str());
  VARIANT_BOOL is_user = VARIANT_FALSE;
  EXPECT_EQ(S_OK, owners->IsConnectedUser(u"ANN", &is_user));
  EXPECT_TRUE(is_user);

  ComPtr<ITable> table = Create(workspace.Get(), name.c_str());
  // The owner belongs to the name by which a table is asked for, not to the table itself: made as
  // ann.Roads, it reports Roads.
  ASSERT_EQ(S_OK, table.As<IDataset>()->GetName(name.Out()));
  EXPECT_EQ(u"Roads", name.Str());
  ASSERT_EQ(S_OK, InsertNames(table.Get(), {u"Elm", u"Oak"}));
  // Quotes and another case still mean the same owner and table, whereas another owner's name
  // finds nothing.
  EXPECT_TRUE(OpenTable(workspace.Get(), u"\"ANN\".\"roads\""));
  EXPECT_FALSE(OpenTable(workspace.Get(), u"bob.Roads"));
  // The whole path of the column stands in one pair of quotes here and must still be understood as
  // the column `Name`.
  EXPECT_EQ((StringArray{u"Oak"}), ReadColumn(table.Get(), 1, u"\"ann.Roads.Name\" = 'Oak'"));

  // The same place from a file of lines, and through its own name.
  std::ofstream(folder_.Native() + "/town.rul") << "DATABASE=town.gpkg\nUSER=ann\n";
  // The file gives its DATABASE as a bare name, which has to lead to the town.gpkg beside it. As
  // the user is the same too, the open workspace is returned.
  ComPtr<IWorkspace> other = Open(folder_ / u"town.rul", kEnterpriseWorkspaceFactoryClass);
  EXPECT_TRUE(IsSameObject(workspace.Get(), other.Get()));
  ComPtr<IName> full_name;
  ComPtr<IUnknown> opened;
  ASSERT_EQ(S_OK, table.As<IDataset>()->GetFullName(full_name.Out()));
  ASSERT_EQ(S_OK, full_name->Open(opened.Out()));
  EXPECT_TRUE(IsSameObject(table.Get(), opened.Get()));
}

// ---- Edit sessions -----------------------------------------------------------------------------

TEST_F(WorkspaceTest, SessionIsAllOrNothing) {
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = Create(workspace.Get(), u"T");
  ComPtr<IEditSession> session = workspace.As<IEditSession>();
  VARIANT_BOOL editing = VARIANT_FALSE;
  // The first round discards and leaves the table empty, so the second can expect exactly "d".
  for (bool save : {false, true}) {
    ASSERT_EQ(S_OK, session->StartEditing(VARIANT_TRUE));
    EXPECT_TRUE(Failed(session->StartEditing(VARIANT_TRUE)));
    ASSERT_EQ(S_OK, session->StartOperation());
    ASSERT_EQ(S_OK, InsertNames(table.Get(), {u"a", u"b", u"c"}));
    // Takes back a, b and c but leaves the session running, so d still belongs to it.
    ASSERT_EQ(S_OK, session->AbortOperation());
    ASSERT_EQ(S_OK, InsertNames(table.Get(), {u"d"}));
    EXPECT_EQ(S_OK, session->IsEditing(&editing));
    EXPECT_TRUE(editing);
    // `Sql` looks from outside the session and must see none of its rows before it is saved.
    EXPECT_EQ("0", Sql("SELECT count(*) FROM T"));
    ASSERT_EQ(S_OK, session->StopEditing(save ? VARIANT_TRUE : VARIANT_FALSE));
    EXPECT_EQ(save ? "d" : "", Sql("SELECT Name FROM T"));
  }
  EXPECT_TRUE(Failed(session->StopEditing(VARIANT_TRUE)));
}

// Whoever gets the file could find them there.
TEST_F(WorkspaceTest, NoRowOfAnUndoneSessionStaysInTheFile) {
  const ComPtr<IWorkspace> workspace = Open();
  const ComPtr<ITable> table = Create(workspace.Get(), u"T");
  const auto session = workspace.As<IEditSession>();
  const String text(1 << 20, u'a');  // some of them outgrow the memory of a session
  const char16_t* const row = text.c_str();
  ASSERT_EQ(S_OK, InsertNames(table.Get(), {row, row, row, row, row, row}));
  // Writing and deleting six rows first leaves free pages in the file that the session can use
  // again. The search at the end covers these deleted rows as well as the undone ones.
  ASSERT_EQ(S_OK, table->DeleteRows(nullptr));
  ASSERT_EQ(S_OK, session->StartEditing(VARIANT_FALSE));
  ASSERT_EQ(S_OK, InsertNames(table.Get(), {row, row, row, row, row, row}));
  ASSERT_EQ(S_OK, session->StopEditing(VARIANT_FALSE));
  std::string bytes;
  ASSERT_TRUE(ReadWholeFile(folder_ / kFile, &bytes, 1 << 24));
  // A page filled with the text has a run of 100 letters in it, while a stray short run elsewhere
  // does not count.
  EXPECT_EQ(bytes.npos, bytes.find(std::string(100, 'a')));
}

TEST_F(WorkspaceTest, SessionCommitsWhatCursorsWroteBefore) {
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = Create(workspace.Get(), u"T");
  ComPtr<IEditSession> session = workspace.As<IEditSession>();
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  ASSERT_EQ(S_OK, Insert(cursor.Get(), table.Get(), {Variant(u"before")}, 1));
  EXPECT_EQ("0", Sql("SELECT count(*) FROM T"));  // until its flush
  // The session first commits the pending row of the cursor. If it took that row into its own
  // transaction, discarding the session would lose "before" as well.
  ASSERT_EQ(S_OK, session->StartEditing(VARIANT_FALSE));
  ASSERT_EQ(S_OK, Insert(cursor.Get(), table.Get(), {Variant(u"within")}, 1));
  ASSERT_EQ(S_OK, session->StopEditing(VARIANT_FALSE));
  EXPECT_EQ("before", Sql("SELECT Name FROM T"));
}

// A full disk makes SQLite undo the whole transaction. Nobody may hear of success after that.
TEST_F(WorkspaceTest, LostTransactionIsReported) {
  ComPtr<IWorkspace> workspace = Open();
  ComPtr<ITable> table = Create(workspace.Get(), u"T");
  ComPtr<IEditSession> session = workspace.As<IEditSession>();
  const String big(20'000, u'x');
  // Writes one small row and then large ones until one fails, and returns that failure. The limit
  // of 1000 only keeps the loop finite, as the disk is full for every Id above 20.
  auto fill = [&](ICursor* cursor) {
    HRESULT hr = Insert(cursor, table.Get(), {Variant(u"first")}, 1);
    for (int i = 0; i < 1000 && Succeeded(hr); ++i) {
      hr = Insert(cursor, table.Get(), {Variant(big)}, 1);
    }
    return hr;
  };
  FillDisk("T", "Id > 20");
  ComPtr<ICursor> cursor;
  ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  EXPECT_TRUE(Failed(fill(cursor.Get())));
  // This small row must fail too. Accepted, it would begin a new transaction, and the flush would
  // report success though the earlier rows are gone.
  EXPECT_TRUE(Failed(Insert(cursor.Get(), table.Get(), {Variant(u"next")}, 1)));
  EXPECT_TRUE(Failed(cursor->Flush()));
  // The failed flush has delivered the bad news, so the same cursor can be used afresh.
  EXPECT_EQ(S_OK, Insert(cursor.Get(), table.Get(), {Variant(u"new start")}, 1));
  EXPECT_EQ(S_OK, cursor->Flush());
  EXPECT_EQ("new start", Sql("SELECT Name FROM T"));

  ASSERT_EQ(S_OK, session->StartEditing(VARIANT_FALSE));
  EXPECT_TRUE(Failed(fill(cursor.Get())));
  EXPECT_TRUE(Failed(Insert(cursor.Get(), table.Get(), {Variant(u"next")}, 1)));
  // Saving has to fail because the rows of the session are already undone. The table keeps what
  // was committed before it.
  EXPECT_TRUE(Failed(session->StopEditing(VARIANT_TRUE)));
  EXPECT_EQ("new start", Sql("SELECT Name FROM T"));
}

// Who opens a file that another process has locked waits for it alone.
TEST_F(WorkspaceTest, NothingOfAFailedChangeStaysOnAFullDisk) {
  const ComPtr<IWorkspace> workspace = Open();
  const ComPtr<ITable> table = Create(workspace.Get(), u"T");
  const auto session = workspace.As<IEditSession>();
  const std::string file = folder_.Native() + "/town.gpkg";
  const auto size = std::filesystem::file_size(file);
  const String text(1 << 20, u'a');
  const char16_t* const name = text.c_str();
  for (bool has_session : {false, true}) {
    // There is room for 5 MiB, but seven names of 1 MiB each need 7. The limit ends with each
    // round, as the object is local to the loop.
    const FullDisk disk(5 << 20);
    if (has_session) ASSERT_EQ(S_OK, session->StartEditing(VARIANT_FALSE));
    EXPECT_TRUE(Failed(InsertNames(table.Get(), {name, name, name, name, name, name, name})));
    // Within a session the undoing is complete when it stops; without one the failed insert has to
    // clean up by itself.
    if (has_session) EXPECT_EQ(S_OK, session->StopEditing(VARIANT_FALSE));
    EXPECT_FALSE(std::filesystem::exists(file + "-journal")) << has_session;
    EXPECT_EQ(size, std::filesystem::file_size(file)) << has_session;
  }
}

TEST_F(WorkspaceTest, ThreadsOpenOtherFilesBesideALockedOne) {
  ASSERT_EQ(S_OK, CreateWorkspaceFile((folder_ / u"other.gpkg").c_str()));
  sqlite3* other = nullptr;
  ASSERT_EQ(SQLITE_OK, sqlite3_open(ToUtf8(folder_ / kFile).c_str(), &other));
  // An exclusive lock keeps out readers as well, so opening this file has to wait.
  ASSERT_EQ(SQLITE_OK, sqlite3_exec(other, "BEGIN EXCLUSIVE", nullptr, nullptr, nullptr));
  ComPtr<IWorkspace> locked;
  std::thread waiting([&] { locked = Open(); });
  // Gives the thread time to reach its wait. If opening held a lock shared by all files meanwhile,
  // the next line would be stuck behind it.
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  EXPECT_TRUE(Open(folder_ / u"other.gpkg"));
  sqlite3_close(other);  // too late when the other file had to wait too
  waiting.join();
  EXPECT_TRUE(locked);
}

TEST_F(WorkspaceTest, ThreadsOpenOneObjectAndWriteThroughIt) {
  constexpr int kThreads = 8, kRows = 50;
  Create(Open().Get(), u"T");
  std::vector<std::thread> threads;
  // Sized in advance, so each thread writes an element of its own and nothing is moved. It also
  // keeps the workspaces alive until all threads are done.
  std::vector<ComPtr<IWorkspace>> opened(kThreads);
  for (int i = 0; i < kThreads; ++i) {
    threads.emplace_back([&, i] {
      // Dropping the last reference in one thread while another looks up the same file is the
      // dangerous moment, and this repeats it.
      for (int k = 0; k < 20; ++k) Open();  // made and gone again
      opened[i] = Open();
      ComPtr<ITable> table = OpenTable(opened[i].Get(), u"T");
      ComPtr<ICursor> cursor;
      table->OpenInsertCursor(VARIANT_TRUE, cursor.Out());
      for (int k = 0; k < kRows; ++k) {
        EXPECT_EQ(S_OK, Insert(cursor.Get(), table.Get(), {Variant(u"x")}, 1));
        if (k % 10 == 0) {
          // The thread has inserted at least one row itself by now and must see it, flushed or
          // not.
          EXPECT_LE(1u, ReadColumn(table.Get(), 1).size());
        }
      }
      EXPECT_EQ(S_OK, cursor->Flush());
    });
  }
  for (std::thread& thread : threads) thread.join();
  // 8 threads with 50 rows each make 400, so no row of one thread was lost to another.
  EXPECT_EQ(std::to_string(kThreads * kRows), Sql("SELECT count(*) FROM T"));
}

}  // namespace

}  // namespace Vrel

// SQLite flushes a journal before it changes the file.
extern "C" int fdatasync(int file) {
  // The kill comes before the flush, so this one does not happen. Testing for a negative value
  // first keeps the counter at -1 where nothing is to be killed.
  if (Vrel::flushes_left >= 0 && Vrel::flushes_left-- == 0) kill(getpid(), SIGKILL);
  // Goes straight to the system, since a call of `fdatasync` would end up here again.
  return static_cast<int>(syscall(SYS_fdatasync, file));
}
