// Every connection to SQLite begins here.
#ifndef PLATFORM_DATA_OPEN_SQLITE_H_
#define PLATFORM_DATA_OPEN_SQLITE_H_

struct sqlite3;

namespace Vrel {

// Opens a connection that can read the files of strangers: none of them can make SQLite run code of
// its own choice or write into its inner tables. Gives SQLite's result; there is a connection to be
// closed unless memory ran out.
int OpenSqlite(const char* path, int flags, sqlite3** db);

}  // namespace Vrel

#endif  // PLATFORM_DATA_OPEN_SQLITE_H_
