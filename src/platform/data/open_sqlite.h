// Every connection to SQLite begins here.
#ifndef PLATFORM_DATA_OPEN_SQLITE_H_
#define PLATFORM_DATA_OPEN_SQLITE_H_

#include <string>

struct sqlite3;

namespace Vrel {

// Opens a connection that can read the files of strangers: none of them can make SQLite run code of
// its own choice, write into its inner tables or delete another file. Gives SQLite's result; there
// is a connection to be closed unless memory ran out.
int OpenSqlite(const char* path, int flags, sqlite3** db);

// Refuses a journal that names another file, and leaves a sentence as error information. SQLite
// writes such a journal when it changes several files at once, and deletes the named file when it
// rolls back: a file from a stranger could name any file of the user. This library never writes
// one; another program has one briefly while it commits, so this first waits a while.
//
// OpenSqlite does this for every file. Call it before taking a lock for which others would wait.
int WaitForOwnJournal(const std::string& journal);

}  // namespace Vrel

#endif  // PLATFORM_DATA_OPEN_SQLITE_H_
