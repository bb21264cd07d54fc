// What makes tables of files that "load" cannot read: advice that ends with a command to copy.
#ifndef HOST_OTHER_FILES_H_
#define HOST_OTHER_FILES_H_

#include "library.h"

namespace Host {

// What the file is, and what to do with it. Empty for what may be text with columns.
std::string WayForOtherFile(const std::string& file, const TablePath& to);

// The advice for coordinates that are not degrees. `columns` are options of ogr2ogr that name the
// columns with the coordinates; `mode` is "-overwrite " for a table that has just been made.
std::string WayForMetres(const std::string& csv, const TablePath& to, const std::string& mode,
                         const std::string& columns);

}  // namespace Host

#endif  // HOST_OTHER_FILES_H_
