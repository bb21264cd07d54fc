// What the console host can do, one function for each command. They print to the terminal and throw
// a Trouble when something is wrong.
#ifndef HOST_COMMANDS_H_
#define HOST_COMMANDS_H_

#include <string>
#include <vector>

namespace Host {

enum Status : int { kFound = 0, kNothingFound = 1, kTrouble = 2 };

// A CSV file becomes a table. Every column stays a text, so that 02458 keeps its zero; where one holds
// nothing but numbers such as 12.0, they become 12. Columns such as "lon" and "lat" in degrees, or one with
// well-known text, also make the shapes, in WGS 1984. What cannot be used costs a row its place.
void Load(const std::string& csv, const std::string& table);

void ListStyles();

// Makes a locator from a table, or from several that are given as "role=table". Columns are given as
// "role=column"; the other roles take the columns that usually have them.
void Create(const std::string& locator, const std::string& style,
            const std::vector<std::string>& data, bool with_suggestions);
// Makes a locator that asks others in turn, the first answer counts; as a broker, one that asks only
// those that know the words of a request. Behind a participant may stand what all its addresses have in
// common, as "City=Salem".
void Combine(const std::string& locator, const std::vector<std::string>& participants,
             bool as_broker);
// Writes down for brokers which words a locator knows, under the name that it has for them: without one, that which the
// broker beside the folder gives it. `fields` adds fields of its index to those that the shipped styles have.
void StoreWords(const std::string& folder, const std::string& locator,
                const std::vector<std::string>& fields, std::string name = {});

Status Find(const std::string& locator, const std::string& text, bool all);
Status Reverse(const std::string& locator, double lon, double lat);
Status Suggest(const std::string& locator, const std::string& text);

// Finds the address of each row, and writes a new table with the answers and the row's columns.
// `columns` take the place of those that are found, see address_columns.h.
Status MatchTable(const std::string& locator, const std::string& input, const std::string& output,
                  const std::vector<std::string>& columns);

// ---- The classes of the library ----------------------------------------------------------------

Status ShowClasses(const std::vector<std::string>& names);
// Enters the library's classes into the registry, or takes them out.
Status RegisterClasses(void* library, bool enter);

}  // namespace Host

// What is printed may come from files of others: Print and Warn (library.h) mind it.
#pragma GCC poison printf fprintf puts fputs

#endif  // HOST_COMMANDS_H_
