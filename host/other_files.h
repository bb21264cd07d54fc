// What makes tables of files that "load" cannot read.
#ifndef HOST_OTHER_FILES_H_
#define HOST_OTHER_FILES_H_

#include "library.h"

namespace Host {

// Throws a Trouble for a file that is no text with columns: what it is, and what to do with it.
void RefuseOtherFile(const std::string& file, const TablePath& to);

// The command that makes the table of a file. GDAL must not guess its kind, such as "CSV:": a text in a cell
// is enough to make it read others, and send them to a server. The command adds the table to those that the
// GeoPackage may have by then, and replaces only one of the same name. `options` are more of ogr2ogr's.
std::string GdalCommand(const std::string& kind, const std::string& file, const TablePath& to,
                        const std::string& options = "");

}  // namespace Host

#endif  // HOST_OTHER_FILES_H_
