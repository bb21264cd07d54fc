/*
 * Registers text functions on an SQLite connection under the names of built-in ones, which they
 * replace there for the same argument counts. SQLite enters through Call, which deals with NULL
 * arguments and exceptions before and after the body runs. The bodies look at the arguments as
 * UTF-8 bytes without copying them, and Answer copies the outcome into SQLite.
 */
#include "platform/data/text_functions.h"

#include <sqlite3.h>

#include <algorithm>
#include <cstring>
#include <set>
#include <string>
#include <string_view>

#include "platform/com/com_object.h"
#include "platform/data/sqlite.h"

namespace Vrel {

namespace {

bool HasNull(int count, sqlite3_value** values) {
  return std::any_of(values, values + count,
                     [](auto* value) { return sqlite3_value_type(value) == SQLITE_NULL; });
}

// The text is fetched before its size because that call may convert the value, and the size is
// that of the converted form. The view lasts no longer than the SQL call. Call has turned NULL
// away, so a null pointer is taken as a failed allocation.
std::string_view TextOf(sqlite3_value* value) {
  const auto* text = reinterpret_cast<const char*>(sqlite3_value_text(value));
  if (!text) throw std::bad_alloc();
  return {text, static_cast<size_t>(sqlite3_value_bytes(value))};
}

// SQLITE_TRANSIENT makes SQLite copy at once; the text may lie in an argument or a local string.
void Answer(sqlite3_context* context, std::string_view text) {
  sqlite3_result_text64(context, text.data(), text.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
}

bool GoesOn(char byte) { return (byte & 0xC0) == 0x80; }  // a character of UTF-8

// `from` must not exceed the text's size, or the subtraction wraps round.
size_t Find(std::string_view text, std::string_view part, size_t from) {
  const void* const at = memmem(text.data() + from, text.size() - from, part.data(), part.size());
  return at ? static_cast<size_t>(static_cast<const char*>(at) - text.data()) : text.npos;
}

template <bool kLeft, bool kRight>
void Trim(sqlite3_context* context, int count, sqlite3_value** values) {
  std::string_view text = TextOf(values[0]);
  std::set<std::string_view> taken;
  // Without a second argument only the blank is taken off, not tabs or line ends.
  const std::string_view letters = count > 1 ? TextOf(values[1]) : " ";
  for (size_t at = 0, end; at < letters.size(); at = end) {
    for (end = at + 1; end < letters.size() && GoesOn(letters[end]);) ++end;
    taken.insert(letters.substr(at, end - at));
  }
  while (kLeft && !text.empty()) {
    size_t size = 1;
    while (size < text.size() && GoesOn(text[size])) ++size;
    // Whole characters are compared, so none is cut in half. Trimming "xxayx" of "xy" on both
    // sides leaves "a".
    if (!taken.contains(text.substr(0, size))) break;
    text.remove_prefix(size);
  }
  while (kRight && !text.empty()) {
    size_t at = text.size() - 1;
    while (at > 0 && GoesOn(text[at])) --at;
    if (!taken.contains(text.substr(at))) break;
    text = text.substr(0, at);
  }
  Answer(context, text);
}

void Instr(sqlite3_context* context, int, sqlite3_value** values) {
  // Asked before TextOf, since a conversion may change the type that SQLite reports.
  const bool is_text =
      sqlite3_value_type(values[0]) != SQLITE_BLOB || sqlite3_value_type(values[1]) != SQLITE_BLOB;
  const std::string_view text = TextOf(values[0]), part = TextOf(values[1]);
  const size_t at = Find(text, part, 0);
  if (at == text.npos) return sqlite3_result_int64(context, 0);
  const auto before = text.substr(0, at);
  // Text counts in characters, two blobs in bytes: "t" in "été" is at byte 2 with one continuation
  // byte before it, giving 2; as blobs it gives 3.
  const int64_t inside = is_text ? std::ranges::count_if(before, GoesOn) : 0;
  sqlite3_result_int64(context, static_cast<int64_t>(at) - inside + 1);
}

void Replace(sqlite3_context* context, int, sqlite3_value** values) {
  const std::string_view text = TextOf(values[0]), part = TextOf(values[1]),
                         other = TextOf(values[2]);
  // An empty part would leave `from` where it is and the loop might never end.
  if (part.empty()) return sqlite3_result_value(context, values[0]);
  const auto longest = static_cast<size_t>(
      sqlite3_limit(sqlite3_context_db_handle(context), SQLITE_LIMIT_LENGTH, -1));
  std::string result;
  size_t from = 0;
  // Goes on behind the match, so inserted text is not searched again: "aaa" with "aa" replaced by
  // "b" gives "ba".
  for (size_t at; (at = Find(text, part, from)) != text.npos; from = at + part.size()) {
    result.append(text, from, at - from).append(other);
    if (result.size() > longest) return sqlite3_result_error_toobig(context);
  }
  Answer(context, result.append(text, from));
}

// SQLite knows no exceptions.
template <auto kBody>
void Call(sqlite3_context* context, int count, sqlite3_value** values) {
  // With no result set, SQLite answers NULL.
  if (HasNull(count, values)) return;
  if (Failed(StatusOf([&] { kBody(context, count, values); }))) {
    sqlite3_result_error_nomem(context);
  }
}

}  // namespace

int AddTextFunctions(sqlite3* db) {
  constexpr struct {
    const char* name;
    int count;
    void (*call)(sqlite3_context*, int, sqlite3_value**);
  } kFunctions[] = {{"trim", 1, Call<Trim<true, true>>},
                    {"trim", 2, Call<Trim<true, true>>},
                    {"ltrim", 1, Call<Trim<true, false>>},
                    {"ltrim", 2, Call<Trim<true, false>>},
                    {"rtrim", 1, Call<Trim<false, true>>},
                    {"rtrim", 2, Call<Trim<false, true>>},
                    {"instr", 2, Call<Instr>},
                    {"replace", 3, Call<Replace>}};
  // Holds for this whole connection: LIKE and GLOB fail with a pattern above 1000 bytes.
  sqlite3_limit(db, SQLITE_LIMIT_LIKE_PATTERN_LENGTH, 1000);
  int result = SQLITE_OK;
  for (const auto& [name, count, call] : kFunctions) {
    if (result != SQLITE_OK) break;
    // SQLite picks a function by name and argument count, hence two entries for each trim.
    result = sqlite3_create_function(db, name, count,
                                     SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS, nullptr,
                                     call, nullptr, nullptr);
  }
  return result;
}

}  // namespace Vrel
