#include "other_files.h"

#include <filesystem>
#include <fstream>

namespace Host {

std::string GdalCommand(const std::string& file, const TablePath& to, const std::string& options) {
  return "ogr2ogr -f GPKG -overwrite " + ForShell(to.file) + " " + ForShell(file) + " -nln " +
         ForShell(to.table) + (options.empty() ? "" : " " + options);
}

void RefuseOtherFile(const std::string& file, const TablePath& to) {
  std::ifstream stream(file, std::ios::binary);
  char start[16] = {};
  if (!stream.read(start, sizeof(start)) && stream.gcount() == 0) return;
  const std::string_view bytes(start, sizeof(start));
  std::filesystem::path source(file);
  std::string ending = source.extension();
  for (char& letter : ending) letter |= 0x20;
  const auto refuse = [&](const std::string& what, const std::string& command = "") {
    throw Trouble("The file " + file + " is " + what, command);
  };
  if (bytes.starts_with("SQLite format 3")) {
    refuse("a database: if it is a GeoPackage, its tables need no loading, as in " +
           ForShell(file + "/TABLE"));
  }
  if (ending == ".zip") refuse("packed: unpack it, and load the file that it holds");
  if (bytes.starts_with("PK\3\4") || bytes.starts_with("\xD0\xCF\x11\xE0")) {
    refuse("a workbook: save its sheet as \"CSV UTF-8\", and load that file");
  }
  const bool is_shapefile = ending == ".shp" || ending == ".shx" || ending == ".dbf";
  const size_t first = bytes.find_first_not_of("\xEF\xBB\xBF \t\r\n");
  if (!is_shapefile && (first == bytes.npos || (bytes[first] != '{' && bytes[first] != '<'))) {
    return;
  }
  if (ending == ".shx" || ending == ".dbf") source.replace_extension(".shp");
  refuse("no CSV file, but GDAL makes the table of it (on Debian: apt install gdal-bin)",
         GdalCommand(source, to));
}

}  // namespace Host
