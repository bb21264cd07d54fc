#include "platform/system/registry.h"

#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <memory>
#include <mutex>
#include <utility>

#include "platform/com/class_table.h"
#include "platform/core/installation.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/data/sqlite.h"
#include "platform/system/errors.h"
#include "platform/system/files.h"
#include "platform/system/owners.h"
#include "platform/system/waits.h"

namespace Vrel {

// A key is a row, an HKEY its number; numbers are never given again, so a key that somebody deletes
// while another holds it is simply missing. The roots have no rows. Names are found and sorted by
// their upper-case form.

namespace {

struct Failure {
  uint32_t error;
};

uint32_t ErrorOf(int sqlite_result) {
  switch (sqlite_result & 0xFF) {
    case SQLITE_BUSY:
    case SQLITE_LOCKED:
      return kErrorSharing;
    case SQLITE_FULL:
      return kErrorDiskFull;
    case SQLITE_CANTOPEN:
    case SQLITE_PERM:
    case SQLITE_READONLY:
      return kErrorAccessDenied;
    default:
      return kErrorOther + EIO;
  }
}

void Execute(sqlite3* database, const char* sql) {
  const int result = sqlite3_exec(database, sql, nullptr, nullptr, nullptr);
  if (result != SQLITE_OK) ThrowSqlite(database, result);
}

// Other processes write before or after, never between. Undone unless committed.
class Transaction {
 public:
  explicit Transaction(sqlite3* database) : database_(database) {
    Execute(database_, "BEGIN IMMEDIATE");
  }
  ~Transaction() {
    if (database_) sqlite3_exec(database_, "ROLLBACK", nullptr, nullptr, nullptr);
  }
  Transaction(const Transaction&) = delete;
  Transaction& operator=(const Transaction&) = delete;
  void Commit() {
    Execute(database_, "COMMIT");
    database_ = nullptr;
  }

 private:
  sqlite3* database_;
};

// ---- Keys and values ---------------------------------------------------------------------------

constexpr int64_t kNone = -1;

bool IsRoot(int64_t key) {
  return key >= int64_t{HKEY_CLASSES_ROOT} && key <= int64_t{HKEY_LOCAL_MACHINE};
}

String Upper(String name) {
  MakeUpper(&name);
  return name;
}

int64_t FindChild(sqlite3* database, int64_t parent, const String& name) {
  Statement find(database, "SELECT id FROM keys WHERE parent = ? AND upper = ?", parent,
                 Upper(name));
  return find.Step() ? find.Integer(0) : kNone;
}

bool KeyExists(sqlite3* database, int64_t key) {
  return IsRoot(key) || Statement(database, "SELECT 1 FROM keys WHERE id = ?", key).Step();
}

int64_t FindKey(sqlite3* database, int64_t parent, const StringArray& path) {
  if (path.empty() && !KeyExists(database, parent)) return kNone;
  for (size_t i = 0; i < path.size() && parent != kNone; ++i) {
    parent = FindChild(database, parent, path[i]);
  }
  return parent;
}

// Inside a transaction.
int64_t MakeKey(sqlite3* database, int64_t parent, const StringArray& path) {
  if (!KeyExists(database, parent)) throw Failure{kErrorNotFound};
  for (const String& name : path) {
    int64_t child = FindChild(database, parent, name);
    if (child == kNone) {
      Statement(database, "INSERT INTO keys (parent, upper, name) VALUES (?, ?, ?)", parent,
                Upper(name), name)
          .Run();
      child = sqlite3_last_insert_rowid(database);
    }
    parent = child;
  }
  return parent;
}

void SetValue(sqlite3* database, int64_t key, const String& name, const String& text) {
  if (!KeyExists(database, key)) throw Failure{kErrorNotFound};
  Statement set(database,
                "REPLACE INTO entries (key, upper, name, type, bytes) VALUES (?, ?, ?, 1, ?)", key,
                Upper(name), name);
  // With its terminating zero, as others may read it.
  set.BindBlob(4, {reinterpret_cast<const char*>(text.c_str()), 2 * (text.size() + 1)});
  set.Run();
}

// ---- The file ----------------------------------------------------------------------------------

constexpr int kPatience = 30'000;  // milliseconds, with other processes

constexpr char kTables[] = R"(
  CREATE TABLE IF NOT EXISTS keys (
    id INTEGER PRIMARY KEY AUTOINCREMENT, parent INTEGER NOT NULL,
    upper TEXT NOT NULL, name TEXT NOT NULL, UNIQUE (parent, upper));
  CREATE TABLE IF NOT EXISTS entries (
    key INTEGER NOT NULL, upper TEXT NOT NULL, name TEXT NOT NULL,
    type INTEGER NOT NULL, bytes BLOB, PRIMARY KEY (key, upper)) WITHOUT ROWID;
)";

void SetDefaultText(sqlite3* database, const StringArray& path, const String& text) {
  SetValue(database, MakeKey(database, HKEY_CLASSES_ROOT, path), {}, text);
}

// The names of the layer's own classes, which are found here as those of registered ones are.
void AddPlatformClasses(sqlite3* database) {
  for (const PlatformClass& entry : PlatformClasses()) {
    if (!entry.prog_id) continue;
    const String name = entry.prog_id;
    const String id = GuidToText(entry.clsid);
    if (FindKey(database, HKEY_CLASSES_ROOT, {u"CLSID", id, u"ProgID"}) != kNone) continue;
    Transaction transaction(database);
    SetDefaultText(database, {name, u"CLSID"}, id);
    if (name.ends_with(u".1")) {  // found without its version too
      SetDefaultText(database, {name.substr(0, name.size() - 2), u"CLSID"}, id);
    }
    SetDefaultText(database, {u"CLSID", id, u"ProgID"}, name);
    transaction.Commit();
  }
}

std::string RegistryPath() {
  // The folder may lie behind a link, the file may not be one.
  std::error_code error;
  const std::string path =
      std::filesystem::canonical(NativePath(VrelOSDir::GetSettingsDir()), error) /
      "registry.sqlite";
  if (error) throw Failure{SystemErrorFromErrno(error.value(), SystemCall::kOpen)};
  // SQLite would make it readable for others. Only a new file is opened here: closing one that
  // SQLite has open in this process would free its locks.
  OwnedFile(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  if (!HasFolderOwner(path)) throw Failure{kErrorAccessDenied};  // it names libraries to load
  return path;
}

struct CloseDatabase {
  void operator()(sqlite3* database) const { sqlite3_close(database); }
};
using Database = std::unique_ptr<sqlite3, CloseDatabase>;

Database OpenDatabase() {
  // One process at a time: while a file changes to its log form, others fail instead of waiting.
  HmMutex opening(u"VrelRegistry");
  HmKernel::Wait(opening, kPatience);
  sqlite3* opened = nullptr;
  const int result =
      OpenSqlite(RegistryPath().c_str(),
                 SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_NOFOLLOW, &opened);
  Database database(opened);
  if (result != SQLITE_OK) throw Failure{ErrorOf(result)};
  sqlite3_busy_timeout(opened, kPatience);
  // With a log, a change costs no wait for the disk and the file is whole even after a power cut.
  Execute(opened, "PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL");
  Execute(opened, kTables);
  AddPlatformClasses(opened);
  return database;
}

// The process's connection, for static objects that come later too.
constinit std::mutex connection_lock;
constinit sqlite3* connection = nullptr;

// Neither SQLite's locks nor its shared memory live through a fork, so the connection is closed
// before one: parent and child open their own.
[[maybe_unused]] const int closed_before_forks = pthread_atfork(
    [] {
      connection_lock.lock();
      sqlite3_close(std::exchange(connection, nullptr));
    },
    [] { connection_lock.unlock(); }, [] { connection_lock.unlock(); });

// Runs the body on the connection, one thread at a time, and gives its result or the error that it
// throws.
template <class Body>
uint32_t WithRegistry(Body&& body) {
  // Most callers go on without it: what is said of a damaged file would be told with another failure.
  const ComPtr<IErrorInfo> reason(ErrorOfThread::Own());
  std::lock_guard guard(connection_lock);
  try {
    if (!connection) connection = OpenDatabase().release();
    return body(connection);
  } catch (const Failure& failure) {
    return failure.error;
  } catch (const SqliteError& error) {
    SetErrorInfo(reason.Get());
    return ErrorOf(error.result);
  } catch (const std::bad_alloc&) {
    return kErrorOther + ENOMEM;
  }
}

StringArray PathItems(const char16_t* path) {
  return DelimitedList(ViewOf(path), u"\\", /*trim=*/false, /*drop_empty=*/true);
}

}  // namespace

uint32_t RegCreateKeyEx(HKEY parent, const char16_t* path, HKEY* out) {
  *out = 0;
  return WithRegistry([&](sqlite3* database) -> uint32_t {
    const StringArray items = PathItems(path);
    int64_t key = FindKey(database, parent, items);
    if (key == kNone) {
      Transaction transaction(database);
      key = MakeKey(database, parent, items);
      transaction.Commit();
    }
    *out = key;
    return 0;
  });
}

uint32_t RegOpenKeyEx(HKEY parent, const char16_t* path, HKEY* out) {
  *out = 0;
  return WithRegistry([&](sqlite3* database) -> uint32_t {
    const int64_t key = FindKey(database, parent, PathItems(path));
    if (key == kNone) return kErrorNotFound;
    *out = key;
    return 0;
  });
}

uint32_t RegEnumKeyEx(HKEY key, uint32_t index, String* name) {
  return WithRegistry([&](sqlite3* database) -> uint32_t {
    Statement list(database,
                   "SELECT name FROM keys WHERE parent = ? ORDER BY upper LIMIT 1 OFFSET ?", key,
                   index);
    if (!list.Step()) return kErrorNoMoreFiles;
    *name = BString::Attach(TextFromStored(list.Text(0))).View();
    return 0;
  });
}

uint32_t RegDeleteKey(HKEY parent, const char16_t* path) {
  return WithRegistry([&](sqlite3* database) -> uint32_t {
    Transaction transaction(database);
    const int64_t key = FindKey(database, parent, PathItems(path));
    if (key == kNone) return kErrorNotFound;
    if (IsRoot(key) || Statement(database, "SELECT 1 FROM keys WHERE parent = ?", key).Step()) {
      return kErrorAccessDenied;
    }
    Statement(database, "DELETE FROM entries WHERE key = ?", key).Step();
    Statement(database, "DELETE FROM keys WHERE id = ?", key).Step();
    transaction.Commit();
    return 0;
  });
}

bool RegReadText(HKEY parent, const char16_t* path, const char16_t* name, String* out) {
  return WithRegistry([&](sqlite3* database) -> uint32_t {
           // Earlier versions could also store other kinds.
           Statement find(
               database, "SELECT bytes FROM entries WHERE key = ? AND upper = ? AND type IN (1, 2)",
               FindKey(database, parent, PathItems(path)), Upper(String(ViewOf(name))));
           if (!find.Step()) return kErrorNotFound;
           const std::string_view bytes = find.Text(0);
           String text(bytes.size() / sizeof(char16_t), u'\0');
           std::memcpy(text.data(), bytes.data(), text.size() * sizeof(char16_t));
           *out = text.substr(0, text.find(u'\0'));
           return 0;
         }) == 0;
}

uint32_t RegWriteText(HKEY key, const char16_t* name, std::u16string_view text) {
  return WithRegistry([&](sqlite3* database) -> uint32_t {
    Transaction transaction(database);
    SetValue(database, key, String(ViewOf(name)), String(text));
    transaction.Commit();
    return 0;
  });
}

}  // namespace Vrel
