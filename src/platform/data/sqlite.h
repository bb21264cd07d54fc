// SQLite with errors as exceptions, texts as ours and statements that free themselves.
//
//   Statement find(db, "SELECT name FROM t WHERE id = ?1 AND kind = ?2", id, kind);
//   while (find.Step()) names.push_back(find.Text(0));
//
// Failures throw a StatusError (com_object.h).
#ifndef PLATFORM_DATA_SQLITE_H_
#define PLATFORM_DATA_SQLITE_H_

#include <sqlite3.h>

#include <concepts>
#include <string>
#include <string_view>
#include <utility>

#include "platform/com/com_object.h"
#include "platform/core/text.h"
#include "platform/data/open_sqlite.h"

namespace Vrel {

// Read-only or locked: E_ACCESSDENIED; no memory: E_OUTOFMEMORY; cancelled: E_ABORT; all others:
// E_FAIL.
HRESULT HResultFromSqlite(int result);
struct SqliteError : StatusError {
  int result;
};
// Throws one with that code. The thread's error information says why, where the file or SQLite can
// tell.
[[noreturn]] void ThrowSqlite(sqlite3* db, int result);

// A name as SQL: "My ""Streets""".
std::string QuoteName(std::string_view name);
inline std::string QuoteName(std::u16string_view name) { return QuoteName(ToUtf8(name)); }
// A column's name in an expression: `My "Name"`. SQLite takes a name in double quotes for a text
// when there is no such column.
std::string QuoteColumn(std::string_view name);

// Values as texts of the file. Unlike ToUtf8 and ToWide every sequence of 16-bit units survives,
// lone surrogates and zeros too: some callers keep addresses in texts. Appends to `out`.
void AppendStoredText(std::u16string_view text, std::string* out);
BSTR TextFromStored(std::string_view bytes);  // throws std::bad_alloc

// SQLite's own lock of a connection, which a thread may take again.
class [[nodiscard]] ConnectionLock {
 public:
  explicit ConnectionLock(sqlite3* db) : mutex_(db ? sqlite3_db_mutex(db) : nullptr) {
    sqlite3_mutex_enter(mutex_);  // a null one is no lock
  }
  ~ConnectionLock() { sqlite3_mutex_leave(mutex_); }
  ConnectionLock(const ConnectionLock&) = delete;
  ConnectionLock& operator=(const ConnectionLock&) = delete;

 private:
  sqlite3_mutex* const mutex_;
};

class Statement {
 public:
  Statement() = default;
  Statement(sqlite3* db, std::string_view sql);
  template <class... Values>
  Statement(sqlite3* db, std::string_view sql, const Values&... values) : Statement(db, sql) {
    BindAll(values...);
  }
  Statement(Statement&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}
  Statement& operator=(Statement&& other) noexcept {
    std::swap(handle_, other.handle_);
    return *this;
  }
  ~Statement() { sqlite3_finalize(handle_); }

  explicit operator bool() const { return handle_; }
  sqlite3_stmt* handle() const { return handle_; }

  // Parameters count from 1, columns from 0. A text in UTF-8 must stay until the last step, others
  // are bound as AppendStoredText has them.
  template <class... Values>
  void BindAll(const Values&... values) {
    int at = 0;
    (Bind(++at, values), ...);
  }
  void Bind(int at, std::integral auto value) {
    CheckSqlite(sqlite3_bind_int64(handle_, at, value));
  }
  void Bind(int at, double value) { CheckSqlite(sqlite3_bind_double(handle_, at, value)); }
  void Bind(int at, std::string_view text) {
    CheckSqlite(sqlite3_bind_text64(handle_, at, text.data() ? text.data() : "", text.size(),
                                    SQLITE_STATIC, SQLITE_UTF8));
  }
  void Bind(int at, const char* text) { Bind(at, std::string_view(text)); }
  void Bind(int at, std::u16string_view text);
  void BindBlob(int at, std::string_view bytes) {
    CheckSqlite(sqlite3_bind_blob64(handle_, at, bytes.data() ? bytes.data() : "", bytes.size(),
                                    SQLITE_STATIC));
  }
  void BindNull(int at) { CheckSqlite(sqlite3_bind_null(handle_, at)); }

  bool Step();  // true: a row
  // Ends a run, so that nothing is open in the file. The parameters stay.
  void Reset() { sqlite3_reset(handle_); }
  template <class... Values>
  void Run(const Values&... values) {  // a statement without rows, ready to run again
    BindAll(values...);
    Step();
    Reset();
  }

  bool IsNull(int column) { return sqlite3_column_type(handle_, column) == SQLITE_NULL; }
  int64_t Integer(int column) { return sqlite3_column_int64(handle_, column); }
  double Real(int column) { return sqlite3_column_double(handle_, column); }
  std::string_view Text(int column) {  // until the next step
    auto* text = reinterpret_cast<const char*>(sqlite3_column_text(handle_, column));
    return {text ? text : "", static_cast<size_t>(sqlite3_column_bytes(handle_, column))};
  }

 private:
  void CheckSqlite(int result);
  sqlite3_stmt* handle_ = nullptr;
};

}  // namespace Vrel

#endif  // PLATFORM_DATA_SQLITE_H_
