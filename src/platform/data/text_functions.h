// SQLite's trim, ltrim, rtrim, instr and replace, whose work grows with the square of their texts, in steps that neither a
// limit nor a tracker ends. With these it grows with the texts alone. A view, a rule or a computed column from others may
// call them with a megabyte each.
#ifndef PLATFORM_DATA_TEXT_FUNCTIONS_H_
#define PLATFORM_DATA_TEXT_FUNCTIONS_H_

struct sqlite3;

namespace Vrel {

int AddTextFunctions(
    sqlite3* db);  // SQLite's code. No pattern of LIKE is longer than 1000 bytes then.

}  // namespace Vrel

#endif  // PLATFORM_DATA_TEXT_FUNCTIONS_H_
