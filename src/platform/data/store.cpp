#include "platform/data/store.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "platform/com/failure.h"
#include "platform/data/geopackage.h"
#include "platform/data/reading_limit.h"
#include "platform/data/stored_shape.h"
#include "platform/progress/cancel_scope.h"
#include "platform/system/files.h"
#include "platform/system/owners.h"
#include "platform/system/privacy.h"

namespace Vrel {

namespace {

// How long a write waits for another process that has locked the file.
constexpr int kBusyMilliseconds = 5000;
// Asked while a commit waits for all who are reading: giving up loses what was written.
int GoesOnWaiting(void*, int tries) {
  constexpr int kMilliseconds = 10, kMostTries = 6000;
  usleep(1000 * kMilliseconds);
  return CancelScope::EndsCommits() ? !CancelScope::IsCancelled() : tries < kMostTries;
}

struct OpenStores {
  std::mutex lock;
  std::map<std::string, std::weak_ptr<Store>> by_file;
};
OpenStores& Stores() {
  static auto* stores = new OpenStores;  // outlives every static object that holds a table
  return *stores;
}

std::string FileNumber(const struct stat& status) {
  return std::to_string(status.st_dev) + ":" + std::to_string(status.st_ino) + ":";
}

}  // namespace

// ---- Opening -----------------------------------------------------------------------------------

std::string Store::FileKey(const std::string& path) {
  std::error_code error;
  const std::string resolved = std::filesystem::canonical(path, error);
  struct stat status;
  if (error || stat(resolved.c_str(), &status) != 0) throw StatusError{E_FAIL};
  // With the file's number: a path whose file was replaced names another one.
  return FileNumber(status) + resolved;
}

Store::Store(sqlite3* db) : db_(db) {
  sqlite3_busy_timeout(db, kBusyMilliseconds);
  // Their readings have a limit (CancellableReading).
  sqlite3_db_config(db, SQLITE_DBCONFIG_ENABLE_VIEW, 1, nullptr);
  sqlite3_set_authorizer(db, Authorize, this);
}

Store::~Store() { sqlite3_close_v2(db_); }

std::shared_ptr<Store> Store::Connect(const std::string& path, int flags) {
  const auto locks = KeepLocksOf(path);
  sqlite3* db = nullptr;
  int result = OpenSqlite(path.c_str(), flags | SQLITE_OPEN_FULLMUTEX, &db);
  if (!db) throw std::bad_alloc();
  auto store = std::make_shared<Store>(db);  // closes it from now on
  store->locks_ = locks;
  if (result != SQLITE_OK) ThrowSqlite(db, result);
  if (!path.empty()) store->opened_ = std::make_unique<FileRights>(path);
  return store;
}

std::shared_ptr<Store> Store::Open(const std::string& named) {
  std::string path;
  NamedBy by;
  if (!MayRead(named, &path, &by)) throw StatusError{E_ACCESSDENIED};
  std::string key = FileKey(path);
  // No lock is held yet, so only callers that open this file wait.
  Check(HResultFromSqlite(WaitForOwnJournal(key.substr(key.find('/')) + "-journal")));
  const bool is_only_read = !MayWrite(by, path);
  if (is_only_read) key += '\0';
  std::shared_ptr<Store> store;
  {
    std::lock_guard guard(Stores().lock);
    auto& stores = Stores().by_file;
    std::erase_if(stores, [](auto& entry) { return entry.second.expired(); });
    std::weak_ptr<Store>& known = stores[key];
    store = known.lock();
    if (!store) {
      store = Connect(path, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOFOLLOW);
      AddShapeFunctions(store->db());
      store->is_only_read_ = is_only_read;
      known = store;
    }
  }
  if (!store->is_checked_) {
    // The first reading may wait for another process, so the lock of all stores is released by now.
    StoreLock lock(*store);
    CheckGeoPackage(*store);
    store->is_checked_ = true;
  }
  return store;
}

void Store::Make(const std::string& path) {
  const std::filesystem::path file(path), folder = std::filesystem::canonical(file.parent_path());
  auto store = Connect(folder / file.filename(), SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOFOLLOW);
  store->Run("PRAGMA journal_mode = MEMORY");  // nobody has the file yet
  // Pages of deleted rows leave the file. A journal does not restore them: of a change that is undone after them, rows
  // would stay there.
  store->Run("PRAGMA auto_vacuum = FULL");
  WriteScope write(*store, WriteScope::kSteps);
  MakeGeoPackage(*store);
  write.Commit();
}

NamedBy Store::GetNamer() const {
  NamedBy by = OnBehalfOf::Current();
  if (opened_) AddAuthor(sqlite3_db_filename(db_, "main"), *opened_, &by);
  return by;
}

std::shared_ptr<Store> Store::OpenTemporary() {
  auto store = Connect("", SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE);
  AddShapeFunctions(store->db());
  return store;
}

void Store::Attach(const Store& other, const std::string& name) {
  const std::string file = sqlite3_db_filename(other.db_, "main");
  Run("ATTACH ?1 AS " + QuoteName(name), file);
  AsPrivateAs::Add(file);
}

// Whether the function's work grows with its texts alone. Others look for one text in another, and
// SQLite ends no call: with a megabyte each, one may take minutes.
static bool IsQuick(std::string_view function) {
  constexpr std::string_view kQuick[] = {
      "abs",    "avg",    "coalesce", "count", "date",   "datetime", "hex",     "ifnull",
      "iif",    "length", "lower",    "max",   "min",    "nullif",   "round",   "row_number",
      "substr", "sum",    "time",     "total", "typeof", "upper",    "zeroblob"};
  return std::ranges::find(kQuick, function) != std::end(kQuick);
}

int Store::Authorize(void* self, int action, const char* first, const char* name,
                     const char* database, const char* view) {
  const Store& store = *static_cast<Store*>(self);
  // Some tables of SQLite tell where the files lie, and what the host asks. A stored one may be called so, too.
  if (action == SQLITE_READ && (view || store.reading_only_) &&
      (!sqlite3_strlike("pragma\\_%", first, '\\') || !sqlite3_stricmp("sqlite_stmt", first)) &&
      sqlite3_table_column_metadata(store.db_, database, first, {}, {}, {}, {}, {}, {}) !=
          SQLITE_OK) {
    return SQLITE_DENY;
  }
  if (action == SQLITE_FUNCTION && !IsQuick(name)) {
    ReadingLimit::Shorten();
    const int longest = ReadingLimit::Longest();
    if (store.is_being_read_) sqlite3_limit(store.db_, SQLITE_LIMIT_LENGTH, longest);
  }
  if (!store.reading_only_) return SQLITE_OK;
  bool reads = action == SQLITE_SELECT || action == SQLITE_READ || action == SQLITE_FUNCTION ||
               action == SQLITE_RECURSIVE;
  return reads ? SQLITE_OK : SQLITE_DENY;
}

Statement Store::PrepareReading(std::string_view sql) {
  reading_only_ = true;
  struct Reset {
    bool* flag;
    ~Reset() { *flag = false; }
  } reset{&reading_only_};
  return Prepare(sql);
}

ReadingLimit::Bounds BoundsOfFiles(sqlite3* db, bool joins) {
  uint64_t size = 0;
  for (int i = 0; const char* const name = sqlite3_db_name(db, i); ++i) {
    const char* const file = sqlite3_db_filename(db, name);
    for (const char* const end : {"", "-wal"}) {  // where new rows may still stand
      struct stat status;
      if (!file || !*file || stat((file + std::string(end)).c_str(), &status) != 0) continue;
      // Without holes, by which a small file may call itself large. Some file systems tell no blocks.
      const uint64_t blocks = status.st_blocks > 0 ? 512 * uint64_t(status.st_blocks) : UINT64_MAX;
      size += std::min<uint64_t>(status.st_size, blocks);
    }
  }
  return {.steps = 1'000'000'000 + 1000 * size,
          .sorted_bytes = (64 << 20) + (joins ? 1000 : 10) * size,
          .longest = -1};
}

CancellableReading::CancellableReading(Store& store, bool joins)
    : store_(store),
      longest_(sqlite3_limit(store.db(), SQLITE_LIMIT_LENGTH, ReadingLimit::Longest())),
      steps_(ReadingLimit::Longest() < 0 ? 100'000 : 100) {
  const auto must_end = [](void* steps) {
    const bool goes_on =
        ReadingLimit::TakeSteps(*static_cast<const int*>(steps)) && !CancelScope::IsCancelled();
    return goes_on ? 0 : 1;
  };
  if (store.opened_) AsPrivateAs::Add(sqlite3_db_filename(store.db(), "main"));
  if (ReadingLimit::Longest() < 0) limit_.emplace(BoundsOfFiles(store.db(), joins));
  sqlite3_progress_handler(store.db(), steps_, must_end, const_cast<int*>(&steps_));
  store.is_being_read_ = true;
}

CancellableReading::~CancellableReading() {
  store_.is_being_read_ = false;
  sqlite3_progress_handler(store_.db(), 0, nullptr, nullptr);
  sqlite3_limit(store_.db(), SQLITE_LIMIT_LENGTH, longest_);
}

// ---- Transactions ------------------------------------------------------------------------------

void Transaction::Lose() {
  if (std::exchange(is_lost, true)) return;
  reason = ComPtr<IErrorInfo>(ErrorOfThread::Own());
}

void Transaction::CheckKept() const {
  if (!is_lost) return;
  SetErrorInfo(reason.Get());
  throw StatusError{E_FAIL};
}

void Transaction::Change::Add(const Bounds& more) {
  if (!has_bounds) bounds = more;
  has_bounds = true;
  bounds.x_min = std::min(bounds.x_min, more.x_min);
  bounds.y_min = std::min(bounds.y_min, more.y_min);
  bounds.x_max = std::max(bounds.x_max, more.x_max);
  bounds.y_max = std::max(bounds.y_max, more.y_max);
}

bool Store::IsReadOnly() const {
  const char* const file = sqlite3_db_filename(db_, "main");
  return is_only_read_ || sqlite3_db_readonly(db_, "main") == 1 || (file && !MayBeWritten(file));
}

void Store::Begin() {
  if (is_only_read_) {
    throw StatusError{
        FailWith(E_ACCESSDENIED,
                 u"%s is only read here: who has made a link or file that leads there is not known "
                 u"to be able to write that. Open it by its own path.",
                 Sentence(ToWide(sqlite3_db_filename(db_, "main"))))};
  }
  if (IsReadOnly()) ThrowSqlite(db_, SQLITE_READONLY);  // SQLite would begin one all the same
  Run("BEGIN IMMEDIATE");
  const HRESULT hr = Guard([&] {
    transaction_ = std::make_shared<Transaction>();
    if (!opened_) return S_OK;
    // Since it was opened its name may have gone to another file, or to a link.
    const std::string file = sqlite3_db_filename(db_, "main");
    const FileRights now(file);
    if (FileNumber(now.status) != FileNumber(opened_->status)) {
      return FailWith(E_FAIL, u"%s was replaced by another file. Open it anew.", file);
    }
    return AsPrivateAs::MayReplace(file, now) ? S_OK : E_ACCESSDENIED;
  });
  if (hr == S_OK) return;
  Rollback();
  throw StatusError{hr};
}

void Store::Rollback() {
  transaction_.reset();
  if (!sqlite3_get_autocommit(db_)) sqlite3_exec(db_, "ROLLBACK", nullptr, nullptr, nullptr);
  // After a failed write SQLite leaves the rest to whoever reads next. Until then a full disk would stay
  // full, and hold a journal that its user must not delete.
  sqlite3_exec(db_, "SELECT 1 FROM sqlite_schema LIMIT 1", nullptr, nullptr, nullptr);
}

void Store::Commit() {
  auto ending = transaction_;
  try {
    WriteChanges();
    sqlite3_busy_handler(db_, GoesOnWaiting, nullptr);
    Run("COMMIT");
    sqlite3_busy_timeout(db_, kBusyMilliseconds);
    transaction_.reset();
  } catch (...) {
    sqlite3_busy_timeout(db_, kBusyMilliseconds);
    if (ending) ending->Lose();
    Rollback();
    throw;
  }
}

// What follows a lost session must not be committed row by row, as if nothing had happened.
void Store::NoticeLoss() {
  if (!transaction_) return;
  if (sqlite3_get_autocommit(db_)) transaction_->Lose();
  if (transaction_->is_lost && !transaction_->is_session) Rollback();
}

std::shared_ptr<Transaction> Store::Join() {
  NoticeLoss();
  if (!transaction_) Begin();
  transaction_->CheckKept();
  return transaction_;
}

void Store::EndBatch(const std::shared_ptr<Transaction>& transaction) {
  NoticeLoss();
  if (transaction && transaction == transaction_ && !transaction->is_session) Commit();
}

// ---- The contents list -------------------------------------------------------------------------

Transaction::Change* Store::NoteChange(const TableInfo& table) {
  if (!table.is_listed) return nullptr;
  if (!transaction_->changes.contains(table.stored_name)) KeepHelpers(*this, table);
  auto [entry, is_new] = transaction_->changes.try_emplace(table.stored_name);
  if (is_new && table.shape >= 0) {
    entry->second.covers_all = !Prepare("SELECT 1 FROM " + table.quoted + " LIMIT 1").Step();
  }
  return &entry->second;
}

void Store::WriteChanges() {
  NoticeLoss();
  if (!transaction_ || transaction_->is_lost) return;
  for (auto& [name, change] : transaction_->changes) {
    // Bounds grow. They are taken as they are when nothing was there before, and stay unknown when
    // the file does not say what was.
    Statement enter = Prepare(
        "UPDATE gpkg_contents SET last_change = strftime('%Y-%m-%dT%H:%M:%fZ','now'),"
        " min_x = CASE WHEN ?6 THEN ?2 ELSE ifnull(min(min_x, ?2), min_x) END,"
        " min_y = CASE WHEN ?6 THEN ?3 ELSE ifnull(min(min_y, ?3), min_y) END,"
        " max_x = CASE WHEN ?6 THEN ?4 ELSE ifnull(max(max_x, ?4), max_x) END,"
        " max_y = CASE WHEN ?6 THEN ?5 ELSE ifnull(max(max_y, ?5), max_y) END"
        " WHERE table_name = ?1 COLLATE NOCASE");
    enter.Bind(1, name);
    if (change.has_bounds) {
      enter.Bind(2, change.bounds.x_min);
      enter.Bind(3, change.bounds.y_min);
      enter.Bind(4, change.bounds.x_max);
      enter.Bind(5, change.bounds.y_max);
    }
    enter.Bind(6, int64_t{change.covers_all});
    enter.Run();
  }
  transaction_->changes.clear();
}

// ---- Edit sessions -----------------------------------------------------------------------------

void Store::StartSession() {
  NoticeLoss();
  if (HasSession()) throw StatusError{E_FAIL};
  if (transaction_) Commit();
  Begin();
  transaction_->is_session = true;
}

void Store::StopSession(bool save) {
  if (!HasSession()) throw StatusError{E_FAIL};
  NoticeLoss();
  const auto ending = transaction_;
  if (save && !ending->is_lost) return Commit();
  Rollback();
  if (save) ending->CheckKept();
}

void Store::StartOperation() {
  NoticeLoss();
  if (!HasSession() || transaction_->has_operation) throw StatusError{E_FAIL};
  transaction_->CheckKept();
  WriteChanges();
  Run("SAVEPOINT operation");
  transaction_->has_operation = true;
}

void Store::StopOperation(bool keep) {
  NoticeLoss();
  if (!HasSession() || !transaction_->has_operation) throw StatusError{E_FAIL};
  transaction_->has_operation = false;
  if (keep) transaction_->CheckKept();
  if (transaction_->is_lost) return;  // it is undone already
  if (!keep) {
    transaction_->changes.clear();
    Run("ROLLBACK TO operation");
  }
  Run("RELEASE operation");
}

// ---- WriteScope --------------------------------------------------------------------------------

WriteScope::WriteScope(Store& store, Kind kind) : store_(store), state_(kWithinTransaction) {
  store.NoticeLoss();
  if (store.transaction_) store.transaction_->CheckKept();
  if (!store.transaction_) {
    store.Begin();
    state_ = kOwnTransaction;
  } else if (kind == kSteps) {
    store.WriteChanges();  // they are none of the steps, which may rename or empty a table
    store.Run("SAVEPOINT steps");
    state_ = kSavepoint;
  }
}

WriteScope::~WriteScope() {
  if (state_ == kOwnTransaction) {
    store_.Rollback();
  } else if (state_ == kSavepoint) {
    if (store_.transaction_) store_.transaction_->changes.clear();
    sqlite3_exec(store_.db_, "ROLLBACK TO steps; RELEASE steps", nullptr, nullptr, nullptr);
  }
}

void WriteScope::Commit() {
  State state = std::exchange(state_, kDone);
  if (state == kOwnTransaction) {
    store_.Commit();
  } else if (state == kSavepoint) {
    store_.Run("RELEASE steps");
  }
}

}  // namespace Vrel
