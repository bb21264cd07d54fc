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

// The journal of a change of several files at once names one more file, which SQLite deletes when it
// takes the change back. Whoever hands on a file with a journal could name any file of the user, and
// this library never writes such a journal: it is refused, with a sentence. Another program has one
// for a moment, while it commits, so this waits a while for its end.
//
// OpenSqlite does this for every file. Call it before when others must not wait, too.
int WaitForOwnJournal(const std::string& journal);

}  // namespace Vrel

#endif  // PLATFORM_DATA_OPEN_SQLITE_H_
