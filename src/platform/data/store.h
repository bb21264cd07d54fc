// One GeoPackage file: its connection, lock and transactions, and the upkeep of its contents list.
//
//   std::shared_ptr<Store> store = Store::Open("/data/town.gpkg");
//   StoreLock lock(*store);
//   WriteScope write(*store, WriteScope::kSteps);
//   store->Run("CREATE TABLE …");
//   store->Run("INSERT INTO …");
//   write.Commit();                            // without it everything is undone
//
// Everything here needs the store's lock, which a thread may take again, and throws StatusError.
// The lock is SQLite's own of the connection, so that others who hold the handle use the same one.
//
// Transactions: inserting cursors share one, which the first insertion begins and a flush commits.
// An edit session is one too; it commits what the cursors have written before. Any other write is
// committed at once, or becomes part of the open transaction.
#ifndef PLATFORM_DATA_STORE_H_
#define PLATFORM_DATA_STORE_H_

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "platform/data/reading_limit.h"
#include "platform/data/sqlite.h"
#include "platform/system/files.h"

namespace Vrel {

struct FileRights;
struct IDataset;  // workspace.h
struct TableInfo;

struct Bounds {
  double x_min, y_min, x_max, y_max;
};

struct Transaction {
  bool is_session = false;
  bool has_operation = false;
  // Set when SQLite had to undo the transaction, because the disk is full or the file cannot be
  // written. The flush of each cursor that wrote in it, or the end of the session, then fails.
  bool is_lost = false;
  ComPtr<IErrorInfo> reason;  // of the loss; all who fail by it say so

  void Lose();  // for the reason that the running call has left
  void CheckKept() const;

  // What is due in the contents list at the commit, by table.
  struct Change {
    bool has_bounds = false;
    bool covers_all = false;  // the table was empty before
    Bounds bounds;
    void Add(const Bounds& more);
  };
  std::map<std::string, Change> changes;
};

class Store {
 public:
  // All callers of one file get one store, but for those whom somebody has led there who may not write it, by a link or
  // a file that names it: theirs is only read. An absent file and one that is no GeoPackage fail.
  static std::shared_ptr<Store> Open(const std::string& path);
  // Makes a GeoPackage of an empty file.
  static void Make(const std::string& path);
  // An empty temporary file that is deleted with the store.
  static std::shared_ptr<Store> OpenTemporary();
  // Names a file by its number and its path without links. Throws for a missing file.
  static std::string FileKey(const std::string& path);

  explicit Store(sqlite3* db);  // takes the connection over
  ~Store();
  Store(const Store&) = delete;
  Store& operator=(const Store&) = delete;

  sqlite3* db() const { return db_; }
  NamedBy GetNamer() const;  // who answers for what stands in the file, which may be shared
  bool IsReadOnly() const;
  template <class... Values>
  Statement Prepare(std::string_view sql, const Values&... values) {
    return Statement(db_, sql, values...);
  }
  template <class... Values>
  void Run(std::string_view sql, const Values&... values) {
    Prepare(sql, values...).Run();
  }
  // Reads another one's file, too, under that name.
  void Attach(const Store& other, const std::string& name);
  // For SQL that holds text from outside (condition.h): it can read, and nothing else.
  Statement PrepareReading(std::string_view sql);

  // ---- Writing
  // SQLite itself undoes a transaction after some failures. Marks it as lost then.
  void NoticeLoss();
  // For inserting cursors: the open transaction, or a new one that stays open.
  std::shared_ptr<Transaction> Join();
  // Commits the transaction if it is still open and no session.
  void EndBatch(const std::shared_ptr<Transaction>& transaction);
  // Call it before writing rows into a table. Null for one that is not listed.
  Transaction::Change* NoteChange(const TableInfo& table);
  // Brings the contents list up to date within the open transaction.
  void WriteChanges();

  // ---- Edit sessions
  void StartSession();
  void StopSession(bool save);
  bool HasSession() const { return transaction_ && transaction_->is_session; }
  void StartOperation();
  void StopOperation(bool keep);

 private:
  friend class WriteScope;
  friend class CancellableReading;
  static std::shared_ptr<Store> Connect(const std::string& path, int flags);
  void Begin();
  void Commit();
  void Rollback();
  static int Authorize(void* store, int action, const char*, const char*, const char*, const char*);

  sqlite3* db_;
  std::shared_ptr<void> locks_;               // KeepLocksOf
  std::unique_ptr<const FileRights> opened_;  // none for a temporary file
  bool is_only_read_ = false;                 // for those who have led there may do no more
  std::shared_ptr<Transaction> transaction_;  // the open one
  bool reading_only_ = false;
  bool is_being_read_ = false;            // by a CancellableReading
  std::atomic<bool> is_checked_ = false;  // it is a GeoPackage
};

// Who answers for what stands in an opened table or database, whatever has the name of its file by now.
NamedBy NamerOf(IDataset* dataset);

class [[nodiscard]] StoreLock {
 public:
  explicit StoreLock(Store& store) : lock_(store.db()), store_(store) {}
  ~StoreLock() { store_.NoticeLoss(); }  // before another thread meets it, which does not know why

 private:
  const ConnectionLock lock_;
  Store& store_;
};

// Many times what tables and usual views of its files take. A join reads the border of a country with
// each of its names.
ReadingLimit::Bounds BoundsOfFiles(sqlite3* db, bool joins = false);

// While it lives, the host can end what the store reads (progress/cancel_scope.h), and so can a
// limit (reading_limit.h): E_ABORT. For queries of any length. Needs the store's lock. Outside all limits the size of the
// file tells how much one reading may take, for a view may have no end, whoever has named it.
class [[nodiscard]] CancellableReading {
 public:
  explicit CancellableReading(Store& store, bool joins = false);
  ~CancellableReading();
  CancellableReading(const CancellableReading&) = delete;
  CancellableReading& operator=(const CancellableReading&) = delete;

 private:
  Store& store_;
  const int longest_;  // that a value may be otherwise
  const int steps_;    // between two questions: a millisecond, or few calls of slow functions
  std::optional<ReadingLimit> limit_;
};

// One write that is no insertion of a cursor: all or nothing.
class [[nodiscard]] WriteScope {
 public:
  enum Kind { kOneStatement, kSteps };  // the first for rows and indexes alone
  WriteScope(Store& store, Kind kind);
  ~WriteScope();  // undoes what was not committed
  WriteScope(const WriteScope&) = delete;
  WriteScope& operator=(const WriteScope&) = delete;
  void Commit();

 private:
  enum State { kDone, kWithinTransaction, kSavepoint, kOwnTransaction };
  Store& store_;
  State state_;
};

}  // namespace Vrel

#endif  // PLATFORM_DATA_STORE_H_
