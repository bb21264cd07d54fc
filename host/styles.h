// Gives a style the tables and columns of the user.
//
//   AssignTables(style, {"houses=town.gpkg/houses", "streets=town.gpkg/streets", "number=HNR"});
#ifndef HOST_STYLES_H_
#define HOST_STYLES_H_

#include <string>
#include <vector>

#include "library.h"

namespace Host {

// "role=table" for each table, or one table without a role, and "role=column" where the columns' names do
// not tell. Prints what it took, and returns how many rows the tables have. A Trouble shows the user's `command` with
// what to add.
int64_t AssignTables(ILocator* style, const std::vector<std::string>& arguments,
                     const Command& command);

// The ways out for a table that does not tell its towns: a column that may have them, or one town for all.
std::string IfItHasTowns(const String& column);
Remark WayToTown(const std::string& path);

}  // namespace Host

#endif  // HOST_STYLES_H_
