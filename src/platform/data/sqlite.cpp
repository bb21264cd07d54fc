#include "platform/data/sqlite.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <chrono>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <memory>
#include <new>
#include <thread>

#include "platform/com/failure.h"
#include "platform/data/reading_limit.h"
#include "platform/system/errors.h"
#include "platform/system/files.h"
#include "platform/system/owners.h"

namespace Vrel {

HRESULT HResultFromSqlite(int result) {
  switch (result & 0xFF) {
    case SQLITE_OK:
    case SQLITE_ROW:
    case SQLITE_DONE:
      return S_OK;
    case SQLITE_BUSY:
    case SQLITE_LOCKED:
    case SQLITE_READONLY:
    case SQLITE_PERM:
      return E_ACCESSDENIED;
    case SQLITE_NOMEM:
      return E_OUTOFMEMORY;
    case SQLITE_INTERRUPT:
      return E_ABORT;
    default:
      return E_FAIL;
  }
}

namespace {
std::string Quote(std::string_view name, char quote) {
  std::string quoted(1, quote);
  for (char c : name) quoted.append(c == quote ? 2 : 1, c);
  return quoted += quote;
}
}  // namespace

std::string QuoteName(std::string_view name) { return Quote(name, '"'); }
std::string QuoteColumn(std::string_view name) { return Quote(name, '`'); }

// ---- Texts -------------------------------------------------------------------------------------

namespace {

bool IsHigh(char16_t unit) { return (unit & 0xFC00) == 0xD800; }
bool IsLow(char16_t unit) { return (unit & 0xFC00) == 0xDC00; }

size_t AsciiLength(std::string_view bytes) {
  size_t i = 0;
  while (i < bytes.size() && static_cast<signed char>(bytes[i]) >= 0) ++i;
  return i;
}

// The units of UTF-8 that may hold surrogates, from `from` on. False when it is anything else.
bool DecodeStored(std::string_view bytes, String* out) {
  auto follows = [&](size_t i) {
    return i < bytes.size() && (bytes[i] & 0xC0) == 0x80 ? bytes[i] & 0x3F : -1;
  };
  for (size_t i = 0; i < bytes.size();) {
    auto lead = static_cast<uint8_t>(bytes[i]);
    if (lead < 0x80) {
      out->push_back(lead);
      ++i;
      continue;
    }
    int length = lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : 2;
    if (lead < 0xC2 || lead > 0xF4) return false;
    uint32_t code = lead & (0x7F >> length);
    for (int k = 1; k < length; ++k) {
      int next = follows(i + k);
      if (next < 0) return false;
      code = code << 6 | next;
    }
    if (length == 3 && code < 0x800) return false;
    if (length == 4 && (code < 0x10000 || code > 0x10FFFF)) return false;
    if (length == 4) {
      out->push_back(static_cast<char16_t>(0xD7C0 + (code >> 10)));
      code = 0xDC00 | (code & 0x3FF);
    }
    out->push_back(static_cast<char16_t>(code));
    i += length;
  }
  return true;
}

}  // namespace

void AppendStoredText(std::u16string_view text, std::string* out) {
  size_t start = out->size();
  out->resize(start + text.size() * 3);  // a pair takes 4 bytes, less than twice 3
  char* to = out->data() + start;
  for (size_t i = 0; i < text.size(); ++i) {
    uint32_t code = text[i];
    if (code < 0x80) {
      *to++ = static_cast<char>(code);
      continue;
    }
    if (code < 0x800) {
      *to++ = static_cast<char>(0xC0 | code >> 6);
    } else {
      if (IsHigh(text[i]) && i + 1 < text.size() && IsLow(text[i + 1])) {
        code = 0x10000 + ((code & 0x3FF) << 10) + (text[++i] & 0x3FF);
        *to++ = static_cast<char>(0xF0 | code >> 18);
        *to++ = static_cast<char>(0x80 | (code >> 12 & 0x3F));
      } else {
        *to++ = static_cast<char>(0xE0 | code >> 12);
      }
      *to++ = static_cast<char>(0x80 | (code >> 6 & 0x3F));
    }
    *to++ = static_cast<char>(0x80 | (code & 0x3F));
  }
  out->resize(to - out->data());
}

BSTR TextFromStored(std::string_view bytes) {
  BSTR text;
  if (AsciiLength(bytes) == bytes.size()) {
    text = SysAllocStringLen(nullptr, static_cast<uint32_t>(bytes.size()));
    for (size_t i = 0; text && i < bytes.size(); ++i) text[i] = bytes[i];
  } else {
    String units;
    units.reserve(bytes.size());
    if (!DecodeStored(bytes, &units)) units = ToWide(bytes);
    text = SysAllocStringLen(units.data(), static_cast<uint32_t>(units.size()));
  }
  if (!text) throw std::bad_alloc();
  return text;
}

// ---- Connections -------------------------------------------------------------------------------

namespace {

// Something else than a file. To open a pipe may take for ever.
bool IsNoFile(const char* path) {
  std::error_code error;
  const std::filesystem::file_status status = std::filesystem::status(path, error);
  return std::filesystem::exists(status) && !std::filesystem::is_regular_file(status);
}

// Such a journal ends with the bytes with which journals begin.
bool NamesAnotherFile(const std::string& journal) {
  constexpr std::string_view kMagic = "\xD9\xD5\x05\xF9\x20\xA1\x63\xD7";
  std::ifstream file(journal, std::ios::binary);
  char end[kMagic.size()];
  file.seekg(-static_cast<std::streamoff>(sizeof(end)), std::ios::end);
  return file.read(end, sizeof(end)) && std::string_view(end, sizeof(end)) == kMagic;
}

}  // namespace

int WaitForOwnJournal(const std::string& journal) {
  std::error_code error;
  if (IsNoFile(journal.c_str()) || std::filesystem::is_symlink(journal, error)) {
    FailWith(E_FAIL, u"%s stands where the file has its journal. Delete it.", journal);
    return SQLITE_CANTOPEN;
  }
  constexpr std::chrono::milliseconds kPatience(5000), kPause(20);
  const auto end = std::chrono::steady_clock::now() + kPatience;
  while (NamesAnotherFile(journal)) {
    if (std::chrono::steady_clock::now() > end) {
      FailWith(
          E_FAIL,
          u"%s belongs to a change of several files at once that was not finished. Let the program "
          u"that made it open the file, or delete the journal when it came from somebody else.",
          journal);
      return SQLITE_CANTOPEN;
    }
    std::this_thread::sleep_for(kPause);
  }
  return SQLITE_OK;
}

namespace {

// Added to what SQLite tells of a failure, where it has codes of its own.
constexpr int kOfTemporaryData = 0x7F << 8;

// Where SQLite puts what outgrows memory; `control` asks one of its files.
template <class Control>
std::filesystem::path FolderOfTemporaryData(const Control& control) {
  char* name = nullptr;  // of a new file
  control(SQLITE_FCNTL_TEMPFILENAME, &name);
  const std::unique_ptr<char, decltype(&sqlite3_free)> owner(name, sqlite3_free);
  return std::filesystem::path(name ? name : "").parent_path();
}

// Whether an open file is written with a log beside it, as its header says.
bool HasLog(sqlite3_file* file) {
  char versions[2] = {};  // for writers and for readers
  return file->pMethods->xRead(file, versions, sizeof(versions), 18) == SQLITE_OK &&
         versions[0] == 2 && versions[1] == 2;
}

// Whether an open file is a database, or may become one: SQLite would write a journal into any other, too.
bool MayBeDatabase(sqlite3_file* file) {
  constexpr std::string_view kStart("SQLite format 3", 16);  // with its zero
  char start[kStart.size()];
  sqlite3_int64 size = 0;
  return file->pMethods->xFileSize(file, &size) == SQLITE_OK &&
         (size == 0 || (file->pMethods->xRead(file, start, sizeof(start), 0) == SQLITE_OK &&
                        std::string_view(start, sizeof(start)) == kStart));
}

// Refuses a log or journal from which SQLite would write into its file what does not belong there: a log of
// another file, or what a user has made who may not write the file, as everybody can in a folder such as
// /tmp. SQLite gives them the rights of their file, so what is closed to some of its readers belongs to another one.
// What a killed program has left counts wherever it was brought. Nor does SQLite write into what has
// another name, too, as an archive can give it to any file. The memory that a log shares is asked about with
// it, for SQLite opens that by itself. What SQLite begins is as private as its file, whoever has put something there.
HRESULT RefuseOfAnother(const char* name, int flags) {
  return Guard([&] {
    const std::string database = sqlite3_filename_database(name);
    sqlite3_file* const opened = sqlite3_database_file_object(name);
    const struct stat file = FileRights(database).status;
    struct stat left;
    const bool begins = flags & SQLITE_OPEN_CREATE;
    // A journal that is there by now counts no more, and SQLite would delete it behind the change. The program that it is
    // from may have been killed before it had the rights of the file.
    if (begins && flags & SQLITE_OPEN_MAIN_JOURNAL && lstat(name, &left) == 0 &&
        IsReliable(left.st_uid, name)) {
      FilePlace(name).Do(unlinkat, 0);
    }
    for (const std::string& each : {std::string(name), database + "-shm"}) {
      if (lstat(each.c_str(), &left) != 0) continue;
      if (left.st_nlink > 1) {  // a copy in its place would be another one for who writes it now
        return FailWith(E_FAIL,
                        u"%s has another name, too. If that is in a backup, delete it there, else "
                        u"move this one elsewhere.",
                        each);
      }
      if (flags & SQLITE_OPEN_MAIN_JOURNAL && left.st_size > 0 && file.st_nlink > 1) {
        return FailWith(E_FAIL, u"%s has another name, too. Put a copy in its place.", database);
      }
      if (file.st_mode & ~left.st_mode & (S_IRGRP | S_IROTH)) {
        return FailWith(E_FAIL,
                        u"%s is closed to users who may read the file that it belongs to. If it is "
                        u"from another one, move it elsewhere, else give it the same rights.",
                        each);
      }
      const bool may_write = left.st_uid == file.st_uid || file.st_mode & S_IWOTH;
      // Its group says nothing where everybody can make files: the folder may have given it.
      const bool is_shared = file.st_mode & S_IWGRP && left.st_gid == file.st_gid;
      if (may_write || IsReliable(left.st_uid, each) ||
          (is_shared && MayBeWritten(left.st_uid, each))) {
        continue;
      }
      return FailWith(E_FAIL,
                      u"%s is from a user who may not write the file that it belongs to. Move one "
                      u"of them elsewhere.",
                      each);
    }
    if (flags & SQLITE_OPEN_WAL && !HasLog(opened)) {
      return FailWith(E_FAIL, u"%s is the log of another file. Move it elsewhere.", name);
    }
    return begins && !CreateWithRightsOf(database, name) ? E_ACCESSDENIED : S_OK;
  });
}

// The usual file system without pipes and the files that journals name: SQLite opens such a file
// before it deletes it. Somebody may put a journal there long after the connection was opened.
// Files for what outgrows memory while SQLite sorts grow no larger than a ReadingLimit says, and
// fill no disk.
class GuardedFiles {
 public:
  GuardedFiles() : files_(*Usual()) {
    files_.pNext = nullptr;
    files_.zName = "vrel";
    files_.szOsFile += sizeof(char*);  // NameOf
    files_.xOpen = [](sqlite3_vfs*, const char* name, sqlite3_file* file, int flags, int* got) {
      file->pMethods = nullptr;
      constexpr int kLeft = SQLITE_OPEN_WAL | SQLITE_OPEN_MAIN_JOURNAL;
      if (flags & SQLITE_OPEN_SUPER_JOURNAL || (name && IsNoFile(name)) ||
          (flags & SQLITE_OPEN_WAL && !MayHaveLog(sqlite3_filename_database(name)) &&
           !HasSharedMemory(name)) ||
          (flags & kLeft && Failed(RefuseOfAnother(name, flags)))) {
        return SQLITE_CANTOPEN;
      }
      const int result = Usual()->xOpen(Usual(), name, file, flags, got);
      if (result == SQLITE_OK && flags & SQLITE_OPEN_MAIN_DB && !MayBeDatabase(file)) {
        file->pMethods->xClose(file);
        file->pMethods = nullptr;
        return SQLITE_NOTADB;
      }
      if (result == SQLITE_OK && !name) CountWrites(file);  // one for temporary data
      // Indexes are opened for reading alone. They never have a log, but check sums of all bytes.
      constexpr int kTables = SQLITE_OPEN_MAIN_DB | SQLITE_OPEN_READWRITE;
      if (result == SQLITE_OK && (flags & kTables) == kTables && !MayHaveLog(name)) {
        ReadWithoutLog(name, file);
      }
      return result;
    };
    files_.xDelete = [](sqlite3_vfs*, const char* name, int flush) {
      const int result = Usual()->xDelete(Usual(), name, flush);
      return result == SQLITE_IOERR_DELETE && IsEmptied(name) ? SQLITE_OK : result;
    };
    sqlite3_vfs_register(&files_, /*makeDflt=*/0);
  }
  // SQLite may stay when this library is unloaded.
  ~GuardedFiles() { sqlite3_vfs_unregister(&files_); }
  const char* Name() const { return files_.zName; }

 private:
  static sqlite3_vfs* Usual() {
    static sqlite3_vfs* const usual = [] {
      sqlite3_vfs* const found = sqlite3_vfs_find(nullptr);
      if (!found) throw std::bad_alloc();  // SQLite could not begin
      return found;
    }();
    return usual;
  }

  // Where each may delete only his own files, the journal of somebody else ends without bytes.
  static bool IsEmptied(const char* journal) {
    return Succeeded(Guard([&] {
      CFile file;
      if (!file.Open(ToWide(journal), FileMode::kUpdate)) return E_FAIL;
      file.SetEndOfFile();
      return S_OK;
    }));
  }

  // Whether others can still write, too: a query from a stranger's file may sort without an end. A
  // file leaves a quarter as much as it takes, and never needs to leave more than 1 GB.
  static bool LeavesRoom(sqlite3_file* file, int64_t begin, int64_t end) {
    constexpr int64_t kBetweenQuestions = 16 << 20, kMostRoom = 1 << 30;
    if (begin / kBetweenQuestions == end / kBetweenQuestions) return true;
    std::error_code error;
    const auto disk = std::filesystem::space(
        FolderOfTemporaryData([&](auto... by) { file->pMethods->xFileControl(file, by...); }),
        error);
    return error || disk.available >= static_cast<uint64_t>(std::min(end / 4, kMostRoom));
  }

  static void CountWrites(sqlite3_file* file) {
    static const sqlite3_io_methods* const usual = file->pMethods;  // of all temporary files
    static const sqlite3_io_methods counting = [] {
      sqlite3_io_methods methods = *usual;
      methods.xWrite = [](sqlite3_file* file, const void* bytes, int count, sqlite3_int64 place) {
        if (!ReadingLimit::TakeSortedBytes(count)) return SQLITE_INTERRUPT;
        const int result = LeavesRoom(file, place, place + count)
                               ? usual->xWrite(file, bytes, count, place)
                               : SQLITE_FULL;
        return result == SQLITE_OK ? result : (result & 0xFF) | kOfTemporaryData;
      };
      return methods;
    }();
    if (file->pMethods == usual) file->pMethods = &counting;
  }

  // Who may not write a file leaves no log beside it, for its owner could then not write it either.
  static bool MayHaveLog(const char* name) {
    const auto may_write = [](const std::string& path) {
      return faccessat(AT_FDCWD, path.c_str(), W_OK, AT_EACCESS) == 0;
    };
    return may_write(name) && may_write(FolderOf(name));
  }

  // SQLite would make the memory that a log shares, where it was copied without.
  static bool HasSharedMemory(const char* log) {
    const std::string memory = std::string(sqlite3_filename_database(log)) + "-shm";
    if (access(memory.c_str(), F_OK) == 0) return true;
    FailWith(E_FAIL, u"%s holds changes that are not in the file yet. Let its owner open it once.",
             log);
    return false;
  }

  // The name of a file that is read without a log stands behind SQLite's own data of it.
  static const char*& NameOf(sqlite3_file* file) {
    return *reinterpret_cast<const char**>(reinterpret_cast<char*>(file) + Usual()->szOsFile);
  }

  // SQLite takes such a file for one that never has a log. It looks whether the owner has one whenever it begins to
  // read, and shares that. One that appears later stays until SQLite has read to the end. The counter of changes in
  // the header, by which SQLite knows whether its pages still hold, does not count those that went through a log.
  static void ReadWithoutLog(const char* name, sqlite3_file* file) {
    static const sqlite3_io_methods* const usual = file->pMethods;
    static const sqlite3_io_methods unlogged = [] {
      sqlite3_io_methods methods = *usual;
      methods.iVersion = 2;  // no pages are mapped into memory: nobody would check them
      methods.xRead = [](sqlite3_file* file, void* to, int count, sqlite3_int64 place) {
        const int result = usual->xRead(file, to, count, place);
        constexpr int kVersions = 18, kChanges = 24, kLeastPage = 512;
        char* const header = static_cast<char*>(to) - place;
        if (place <= kChanges && place + count >= kChanges + 4) {
          struct stat status = {};
          stat(NameOf(file), &status);
          const auto changed =
              static_cast<uint32_t>(status.st_mtim.tv_sec ^ status.st_mtim.tv_nsec);
          memcpy(header + kChanges, &changed, sizeof(changed));
        }
        if (count < kLeastPage) return result;
        const bool has_log = access(sqlite3_filename_wal(NameOf(file)), F_OK) == 0;
        // The owner may have written pages from his log that do not fit those before.
        if (place != 0) return has_log ? SQLITE_BUSY : result;
        // By these numbers SQLite opens a log that is still empty, too.
        if (!has_log) header[kVersions] = header[kVersions + 1] = 1;
        return result;
      };
      methods.xShmMap = [](sqlite3_file* file, auto... where) {  // for the owner's log
        file->pMethods = usual;
        return usual->xShmMap(file, where...);
      };
      return methods;
    }();
    if (file->pMethods != usual) return;
    NameOf(file) = name;
    file->pMethods = &unlogged;
  }

  sqlite3_vfs files_;
};

}  // namespace

int OpenSqlite(const char* path, int flags, sqlite3** db) {
  static const GuardedFiles files;
  int result = sqlite3_open_v2(path, db, flags, files.Name());
  // SQLite looks for a journal when it first reads.
  const char* file = result == SQLITE_OK ? sqlite3_db_filename(*db, "main") : nullptr;
  if (file && *file) result = WaitForOwnJournal(sqlite3_filename_journal(file));
  constexpr struct {
    int option;
    int is_on;
  } kSettings[] = {
      {SQLITE_DBCONFIG_ENABLE_FTS3_TOKENIZER, 0},  // takes the address of a function from SQL
      {SQLITE_DBCONFIG_ENABLE_LOAD_EXTENSION, 0}, {SQLITE_DBCONFIG_DEFENSIVE, 1},
      {SQLITE_DBCONFIG_ENABLE_TRIGGER, 0},  // but for those of the connection (KeepHelpers)
      {SQLITE_DBCONFIG_ENABLE_VIEW, 0},     // one may have no end
  };
  for (const auto& setting : kSettings) {
    if (result != SQLITE_OK) break;
    result = sqlite3_db_config(*db, setting.option, setting.is_on, nullptr);
  }
  if (result == SQLITE_OK) {  // a damaged page is noticed before it is used
    result = sqlite3_exec(*db, "PRAGMA cell_size_check = ON", nullptr, nullptr, nullptr);
  }
  return result;
}

// ---- Statement ---------------------------------------------------------------------------------

namespace {

// Why a file cannot be used is told with its name, as CFile does. For most others SQLite has words:
// which rule refuses a row, or which column of a host's condition is not there.
String ReasonOf(sqlite3* db, int result) {
  const auto with_name = [&](uint32_t error) {
    const char* file = sqlite3_db_filename(db, "main");
    std::string name = file ? file : "";
    if ((sqlite3_extended_errcode(db) & ~0xFF) == kOfTemporaryData) {
      name = FolderOfTemporaryData([&](auto... by) { sqlite3_file_control(db, "main", by...); });
    }
    return CFileException(error, ToWide(name)).Message();
  };
  switch (result & 0xFF) {
    case SQLITE_FULL:
      return with_name(kErrorDiskFull);
    case SQLITE_IOERR:
      return with_name(kErrorOther + sqlite3_system_errno(db));
    case SQLITE_BUSY:
    case SQLITE_LOCKED:
      return with_name(kErrorSharing);
    case SQLITE_READONLY:
    case SQLITE_PERM:
      if (sqlite3_extended_errcode(db) == SQLITE_READONLY_ROLLBACK) {
        return Sentence(u"%s holds a change that was not finished. Let its owner open it once.",
                        sqlite3_db_filename(db, "main"));
      }
      if (const char* file = sqlite3_db_filename(db, "main"); file && !MayBeWritten(file)) {
        return Sentence(u"%s is another user's file in a folder of everybody.", file);
      }
      return with_name(kErrorAccessDenied);
    case SQLITE_CANTOPEN:
      if (const int error = sqlite3_system_errno(db); error == EMFILE || error == ENFILE) {
        return with_name(kErrorOther + error);
      }
      return {};
    case SQLITE_INTERRUPT:
    case SQLITE_NOTADB:  // whoever opens it says what it should be
      return {};
    default:
      // A trigger of a file says what its maker likes.
      return Sentence(u"SQLite says %s.", ToWide(sqlite3_errmsg(db)));
  }
}

}  // namespace

void ThrowSqlite(sqlite3* db, int result) {
  if ((result & 0xFF) == SQLITE_NOMEM) throw std::bad_alloc();
  const String reason = ReasonOf(db, result);
  if (!reason.empty()) FailWith(E_FAIL, Sentence(reason));
  throw SqliteError{{HResultFromSqlite(result)}, result};
}

Statement::Statement(sqlite3* db, std::string_view sql) {
  int result = sqlite3_prepare_v3(db, sql.data(), static_cast<int>(sql.size()),
                                  SQLITE_PREPARE_PERSISTENT, &handle_, nullptr);
  if (result != SQLITE_OK) ThrowSqlite(db, result);  // there is no handle that knows it
}

void Statement::Bind(int at, std::u16string_view text) {
  std::string bytes;
  AppendStoredText(text, &bytes);
  CheckSqlite(
      sqlite3_bind_text64(handle_, at, bytes.data(), bytes.size(), SQLITE_TRANSIENT, SQLITE_UTF8));
}

bool Statement::Step() {
  int result = sqlite3_step(handle_);
  if (result == SQLITE_ROW) return true;
  if (result == SQLITE_DONE) return false;
  sqlite3_reset(handle_);
  ThrowSqlite(sqlite3_db_handle(handle_), result);
}

void Statement::CheckSqlite(int result) {
  if (result != SQLITE_OK) ThrowSqlite(sqlite3_db_handle(handle_), result);
}

}  // namespace Vrel
