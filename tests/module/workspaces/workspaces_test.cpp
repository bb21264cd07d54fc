/*
 * Checks the helpers that compare locator workspaces, find where a table's locators lie, hold edit
 * sessions and ask a host for the state of a workspace. The tests mix real GeoPackage files in a
 * temporary folder with small COM objects that stand in for the host. Where the code under test
 * creates an object by class id, ClassForTest puts a fake behind that id, so a test can compare
 * the answers before and after it exists. Such a fake is out of the test's reach and is steered
 * through static members, while the others are held and read directly.
 */
#include "module/workspaces/workspaces.h"

#include <gmock/gmock.h>

#include "interfaces/locators/rul_locator.h"
#include "interfaces/workspaces/folder/local_locator_workspace.h"
#include "interfaces/workspaces/manager/locator_manager.h"
#include "platform/data/class_extensions.h"
#include "platform/data/fields.h"
#include "platform/data/rows.h"
#include "platform/data/tables.h"
#include "platform/system/files.h"
#include "temp_folder.h"
#include "test_locators.h"

namespace Vrel {

namespace {

// The factory decides what kind of workspace the same path becomes. A failed open is recorded but
// does not stop the test, so the caller goes on with whatever the pointer holds.
ComPtr<IWorkspace> OpenFile(const GUID& factory, const String& path) {
  ComPtr<IWorkspace> workspace;
  EXPECT_EQ(
      CreateObject<IWorkspaceFactory>(factory)->OpenFromPath(path.c_str(), 0, workspace.Out()),
      S_OK);
  return workspace;
}

// Makes a table "T" with a single text field. Callers may pass a temporary workspace, so the table
// has to stay usable after their own pointer to it is gone.
ComPtr<ITable> MakeTable(const ComPtr<IWorkspace>& workspace) {
  ComPtr<IFieldsEdit> fields = NewFields();
  ComPtr<ITable> table;
  fields->AddField(NewField(u"Name", kFieldText).Get());
  EXPECT_EQ(workspace.As<ITableStore>()->CreateTable(u"T", fields.Get(), nullptr, nullptr, nullptr,
                                                     table.Out()),
            S_OK);
  return table;
}

// ---- The same locator workspace? ---------------------------------------------------------------

class Folder final : public ComObject<ILocalLocatorWorkspace> {
 public:
  // Keeps the pointer and copies nothing, so the text has to outlive the object. Null is allowed.
  explicit Folder(const char16_t* path) : path_(path) {}
  HRESULT GetFolderPath(BSTR* out) override {
    *out = BString(path_).Detach();
    return S_OK;
  }

 private:
  const char16_t* path_;
};
class Database final : public ComObject<IDatabaseLocatorWorkspace> {
 public:
  // Takes a reference of its own. Null stands for a locator workspace that has no database to
  // give.
  explicit Database(IWorkspace* workspace) : workspace_(workspace) {}
  HRESULT GetDatabaseWorkspace(IWorkspace** out) override { return workspace_.CopyTo(out); }

 private:
  ComPtr<IWorkspace> workspace_;
};

TEST(Workspaces, AreTheSame) {
  TempFolder folder;
  const String file = folder / u"a.gpkg";
  ASSERT_EQ(CreateWorkspaceFile(file.c_str()), S_OK);
  ComPtr<IWorkspace> a = OpenFile(kEnterpriseWorkspaceFactoryClass, file);
  ComPtr<IWorkspace> b = OpenFile(kFileWorkspaceFactoryClass, file);
  // The order matters, for the checks after the loops use elements 0 and 3. Elements 3 and 4 wrap
  // the same file, opened through two different factories.
  const ComPtr<IUnknown> objects[] = {
      MakeObject<Folder>(u"/a"),
      MakeObject<Folder>(u"/A"),
      MakeObject<Folder>(nullptr),
      MakeObject<Database>(a.Get()),
      MakeObject<Database>(b.Get()),
      MakeObject<Database>(nullptr),
      nullptr,
  };
  // All 49 ordered pairs are tried, so the answer must not depend on which side an object is on.
  // Paths that differ in case and the two openings of one file count as different. An object
  // without path or database equals itself, but null does not equal null.
  for (const auto& first : objects) {
    for (const auto& second : objects) {
      EXPECT_EQ(IsSameLocatorWorkspace(first.Get(), second.Get()), first && first == second);
    }
  }
  // New objects around equal contents: the path or the database workspace has to decide here, as
  // the pointers differ.
  EXPECT_TRUE(IsSameLocatorWorkspace(MakeObject<Folder>(u"/a").Get(), objects[0].Get()));
  EXPECT_TRUE(IsSameLocatorWorkspace(MakeObject<Database>(a.Get()).Get(), objects[3].Get()));
  // Two different texts for one directory, so comparing the paths as text would not be enough.
  const String here = folder / u"", link = folder / u"link";
  std::filesystem::create_directory_symlink(folder.Native(), NativePath(link));
  EXPECT_TRUE(IsSameLocatorWorkspace(MakeObject<Folder>(here.c_str()).Get(),
                                     MakeObject<Folder>(link.c_str()).Get()));

  EXPECT_EQ(GetFactoryClass(b.Get()), kFileWorkspaceFactoryClass);
  EXPECT_EQ(GetFactoryClass(static_cast<IWorkspace*>(nullptr)), GUID{});
}

// ---- Where the locators of a table's workspace are ---------------------------------------------

class Manager final : public ComObject<ILocatorManager> {
 public:
  // Puts the path of the given workspace into the name of the result. The test can thus see that
  // the table's own workspace was handed over. Detach passes the reference on to the caller.
  HRESULT GetLocatorWorkspace(IWorkspace* workspace, ILocatorWorkspace** out) override {
    BString path;
    workspace->GetPathName(path.Out());
    auto name = MakeObject<TestWorkspaceName>();
    name->SetPath(path.c_str());
    *out = MakeObject<TestWorkspace<>>(name.Get()).Detach();
    return S_OK;
  }
  HRESULT GetLocatorWorkspaceFromPath(const char16_t*, ILocatorWorkspace**) override {
    return E_NOTIMPL;
  }
  HRESULT HasLocatorAttached(IUnknown*, VARIANT_BOOL*) override { return E_NOTIMPL; }
  HRESULT GetAttachedLocator(IUnknown*, IAttachedLocator**) override { return E_NOTIMPL; }
};

TEST(Workspaces, FolderOfATablesLocators) {
  TempFolder folder;
  const String file = folder / u"a.gpkg";
  ASSERT_EQ(CreateWorkspaceFile(file.c_str()), S_OK);
  ComPtr<ITable> table = MakeTable(OpenFile(kFileWorkspaceFactoryClass, file));
  // Starts with a text, to show that a failing call empties the path too.
  String path = u"old";
  EXPECT_EQ(CreateNameObject(table.Get(), &path), E_NOINTERFACE);  // no manager yet
  EXPECT_EQ(path, u"");
  ClassForTest<Manager, kLocatorManagerClass> manager;
  EXPECT_EQ(CreateNameObject(table.Get(), &path), S_OK);
  EXPECT_EQ(path, file);
  EXPECT_EQ(CreateNameObject(nullptr, &path), E_NOINTERFACE);

  // The same file through the other factory holds the locators itself. Success with an empty path
  // is therefore a valid answer, and callers have to tell it from a failure by the result code.
  ComPtr<IWorkspace> shared = OpenFile(kEnterpriseWorkspaceFactoryClass, file);
  EXPECT_TRUE(HoldsLocatorRecords(shared.Get()));
  EXPECT_EQ(CreateNameObject(shared.Get(), &path), S_OK);
  EXPECT_EQ(path, u"");
}

// ---- Edit sessions -----------------------------------------------------------------------------

TEST(EditSession, StartsOnlyWhereOneIsNeeded) {
  TempFolder folder;
  const String file = folder / u"a.gpkg";
  ASSERT_EQ(CreateWorkspaceFile(file.c_str()), S_OK);
  ComPtr<IWorkspace> workspace = OpenFile(kFileWorkspaceFactoryClass, file);
  ComPtr<ITable> table = MakeTable(workspace);
  ComPtr<IEditSession> session, second;
  ASSERT_EQ(StartEditSession(table.Get(), session.Out()), S_OK);
  ASSERT_TRUE(session);
  // Success does not promise a session. The pointer stays null when somebody else has to end the
  // editing, so callers must test the pointer and not only the result.
  EXPECT_EQ(StartEditSession(table.Get(), second.Out()), S_OK);  // it is open already
  EXPECT_FALSE(second);
  // StartEditSession has begun an operation as well, so the operation is closed first and then the
  // session, here with saving.
  EXPECT_EQ(session->StopOperation(), S_OK);
  EXPECT_EQ(session->StopEditing(VARIANT_TRUE), S_OK);

  // A table in a folder workspace needs no session. The pointer still held the ended one, so this
  // also shows that it is reset.
  ComPtr<ITable> in_folder = MakeTable(OpenFile(kFolderWorkspaceFactoryClass, folder / u""));
  EXPECT_EQ(StartEditSession(in_folder.Get(), session.Out()), S_OK);
  EXPECT_FALSE(session);
  EXPECT_EQ(StartEditSession(nullptr, session.Out()), S_OK);
}

// A host's table, its own workspace, where no operation can be started.
TEST(EditSession, UndoesWhatAFailedBatchHasWritten) {
  TempFolder folder;
  const String file = folder / u"a.gpkg";
  ASSERT_EQ(CreateWorkspaceFile(file.c_str()), S_OK);
  ComPtr<ITable> table = MakeTable(OpenFile(kFileWorkspaceFactoryClass, file));
  // Writes one row inside EditTable and then ends with the given answer. E_OUTOFMEMORY is thrown
  // instead of returned, so that both ways out of the body are covered.
  const auto add_row = [&](HRESULT answer) {
    return EditTable(table.Get(), [&] {
      ComPtr<IRowBuffer> row;
      ComPtr<ICursor> cursor;
      EXPECT_EQ(table->NewRowBuffer(row.Out()), S_OK);
      EXPECT_EQ(table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()), S_OK);
      EXPECT_EQ(cursor->InsertRow(row.Get(), nullptr), S_OK);
      // The row has to be written before the body fails, or there would be nothing to undo.
      EXPECT_EQ(cursor->Flush(), S_OK);
      if (answer == E_OUTOFMEMORY) throw std::bad_alloc();
      return answer;
    });
  };
  const auto count = [&] {
    // Starts at -1, so that a count that failed is not taken for an empty table.
    int32_t rows = -1;
    EXPECT_EQ(table->CountRows(nullptr, &rows), S_OK);
    return rows;
  };
  // S_FALSE is a success code, so the row stays. The count goes from 1 through two undone
  // failures, still 1, to 2 after S_OK.
  EXPECT_EQ(add_row(S_FALSE), S_FALSE);
  EXPECT_EQ(count(), 1);
  for (HRESULT failure : {E_ABORT, E_OUTOFMEMORY}) {
    EXPECT_EQ(add_row(failure), failure);
    EXPECT_EQ(count(), 1);
  }
  EXPECT_EQ(add_row(S_OK), S_OK);
  EXPECT_EQ(count(), 2);
}

// Table, workspace and edit session in one object: GetWorkspace answers with the object itself.
// Editing can be started, but an operation never can, which leads to the path where a session just
// begun has to be ended again.
class Stubborn final : public ComObject<IDataset, IWorkspace, IEditSession, IDirectEditing> {
 public:
  HRESULT GetName(BSTR*) override { return E_NOTIMPL; }
  HRESULT GetFullName(IName**) override { return E_NOTIMPL; }
  HRESULT GetWorkspace(IWorkspace** out) override { return ComPtr<IWorkspace>(this).CopyTo(out); }
  HRESULT Delete() override { return E_NOTIMPL; }
  HRESULT Rename(const char16_t*) override { return E_NOTIMPL; }
  HRESULT GetWorkspaceName(IWorkspaceName**) override { return E_NOTIMPL; }
  HRESULT GetPathName(BSTR*) override { return E_NOTIMPL; }
  HRESULT GetType(int32_t*) override { return E_NOTIMPL; }
  HRESULT CanEditDirectly(VARIANT_BOOL* out) override {
    *out = direct;
    return S_OK;
  }
  HRESULT StartEditing(VARIANT_BOOL) override { return ++starts, S_OK; }
  // Adds 100 for an end with saving and 1 for one without, so a total of 1 proves a single end
  // that discarded the changes.
  HRESULT StopEditing(VARIANT_BOOL save) override { return stops += save ? 100 : 1, S_OK; }
  HRESULT IsEditing(VARIANT_BOOL* out) override {
    *out = VARIANT_FALSE;
    return S_OK;
  }
  HRESULT StartOperation() override { return E_ACCESSDENIED; }
  HRESULT StopOperation() override { return E_NOTIMPL; }
  HRESULT AbortOperation() override { return E_NOTIMPL; }

  // Decides whether a session is needed at all; the test switches it between its two calls.
  VARIANT_BOOL direct = VARIANT_TRUE;
  int starts = 0, stops = 0;
};

// With direct editing allowed, nothing is started. Without it, StartEditing succeeds and
// StartOperation refuses, so the session must be stopped unsaved, the refusal returned and the
// pointer left null.
TEST(EditSession, EndsWithoutAnOperation) {
  auto table = MakeObject<Stubborn>();
  ComPtr<IEditSession> session;
  IDataset* const dataset = table.Get();
  EXPECT_EQ(StartEditSession(dataset, session.Out()), S_OK);
  EXPECT_EQ(table->starts, 0);
  table->direct = VARIANT_FALSE;
  EXPECT_EQ(StartEditSession(dataset, session.Out()), E_ACCESSDENIED);
  EXPECT_FALSE(session);
  EXPECT_EQ(table->starts, 1);
  EXPECT_EQ(table->stops, 1);
}

// ---- States of a host's workspaces -------------------------------------------------------------

class DatabaseLocator final : public ComObject<IRulLocatorImpl> {
 public:
  HRESULT SetName(const char16_t*) override { return E_NOTIMPL; }
  HRESULT SetCategory(const char16_t*) override { return E_NOTIMPL; }
  HRESULT GetProperties(IPropertySet**) override { return E_NOTIMPL; }
  HRESULT SetProperties(IPropertySet*) override { return E_NOTIMPL; }
  HRESULT GetDatabaseWorkspace(IWorkspace** out) override { return workspace.CopyTo(out); }
  // Stores null as well, which is how the test sees that the locator has lost its workspace.
  HRESULT SetDatabaseWorkspace(IWorkspace* given) override {
    workspace = ComPtr<IWorkspace>(given);
    return S_OK;
  }
  HRESULT SetOwnerName(const char16_t*) override { return E_NOTIMPL; }
  ComPtr<IWorkspace> workspace;
};

// The host knows one workspace, in a state that the test sets.
class HostStates final : public ComObject<IWorkspaceStates, IEnumWorkspaceState, IWorkspaceState> {
 public:
  HostStates() { left_ = 1; }
  // Hands out the object itself without setting the counter back, so one object can be walked
  // through once.
  HRESULT Enumerate(IEnumWorkspaceState** out) override {
    return ComPtr<IEnumWorkspaceState>(this).CopyTo(out);
  }
  HRESULT FindEntry(IWorkspace*, IWorkspaceState** out) override {
    return ComPtr<IWorkspaceState>(this).CopyTo(out);
  }
  HRESULT Act(IWorkspaceState*) override { return ++acts, S_OK; }
  HRESULT Next(IWorkspaceState** out) override {
    *out = nullptr;
    // The counter starts at 1: the first call finds 1 > 0 and gives the entry, the second finds 0
    // and ends with S_FALSE.
    return left_-- > 0 ? FindEntry(nullptr, out) : S_FALSE;
  }
  HRESULT GetWorkspace(IWorkspace** out) override { return known.CopyTo(out); }
  HRESULT GetState(int32_t* out) override {
    *out = state;
    return S_OK;
  }
  // Static, because the code under test creates the object by its class id and the test never
  // holds a pointer to it.
  static inline ComPtr<IWorkspace> known;
  static inline int32_t state = 0, acts = 0;

 private:
  int left_;
};

TEST(Workspaces, StateThatTheHostKeeps) {
  auto locator = MakeObject<DatabaseLocator>();
  IDataset* const other = nullptr;
  EXPECT_EQ(CheckWorkspaceEditState(other), E_NOINTERFACE);
  EXPECT_EQ(CheckWorkspaceEditState(locator.Get()), E_INVALIDARG);
  // The new pointer takes its reference before the temporary one is released at the end of the
  // statement.
  const ComPtr<IWorkspace> workspace(MakeObject<Stubborn>().Get());
  locator->workspace = workspace;
  EXPECT_EQ(CheckWorkspaceEditState(locator.Get()), E_NOINTERFACE);  // this host keeps none

  ClassForTest<HostStates, kEnterpriseWorkspaceFactoryClass> host;
  HostStates::known = workspace;
  EXPECT_EQ(CheckWorkspaceEditState(locator.Get()), S_OK);
  EXPECT_EQ(locator->workspace, workspace);
  // State 0 passed above. State 1 is reported as closed, and the locator keeps its workspace.
  HostStates::state = 1;
  EXPECT_EQ(CheckWorkspaceEditState(locator.Get()), kWorkspaceIsClosed);
  EXPECT_EQ(locator->workspace, workspace);
  // In state 2 the host is asked to act once, and the locator's workspace is cleared although the
  // call succeeds.
  HostStates::state = 2;
  EXPECT_EQ(CheckWorkspaceEditState(locator.Get()), S_OK);
  EXPECT_EQ(HostStates::acts, 1);
  EXPECT_FALSE(locator->workspace);
  // A static pointer would keep the workspace alive beyond the test.
  HostStates::known.Reset();
}

}  // namespace

}  // namespace Vrel
