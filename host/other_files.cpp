#include "other_files.h"

#include <filesystem>
#include <fstream>

#include "csv_file.h"
#include "platform/system/privacy.h"

namespace Host {

namespace {

// The bytes with which a file begins; none of one that cannot be read.
std::string StartOf(const std::string& file) {
  std::error_code error;
  // To open a device or a pipe may take for ever, and its rows come only once.
  if (std::filesystem::exists(file, error) && !std::filesystem::is_regular_file(file, error)) {
    throw Trouble(file + " is no file");
  }
  Must(MayRead(file) ? S_OK : E_ACCESSDENIED, "The file " + file + " cannot be used");
  std::string start(1024, '\0');
  std::ifstream stream(file, std::ios::binary);
  stream.read(start.data(), start.size());
  start.resize(stream.gcount());
  return start;
}

}  // namespace

void RefuseOtherFile(const std::string& file) {
  const std::string bytes = StartOf(file);
  std::filesystem::path shapes(file);
  std::string ending = shapes.extension();
  for (char& letter : ending) letter |= 0x20;
  const auto refuse = [&](const std::string& what, const Command& command = {}) {
    throw Trouble("The file " + file + " is " + what, command);
  };
  if (bytes.starts_with("SQLite format 3")) {
    refuse("a database: if it is a GeoPackage, its tables need no loading, as in " +
           ForShell(file + "/TABLE").Text());
  }
  if (ending == ".zip")
    refuse("packed: unpack it into a new folder, and load the file that it holds from here");
  if (bytes.starts_with("PK\3\4") || bytes.starts_with("\xD0\xCF\x11\xE0")) {
    refuse("a workbook: save its sheet as \"CSV UTF-8\", and load that file");
  }
  const bool is_part = ending == ".shx" || ending == ".dbf";
  if (is_part) {
    shapes.replace_extension(".SHP");  // as old programs write all three names
    if (!std::filesystem::exists(shapes)) shapes.replace_extension(".shp");
  }
  const size_t first = bytes.find_first_not_of("\xEF\xBB\xBF \t\r\n");
  const char letter = first == bytes.npos ? ' ' : bytes[first];
  const std::string sentence =
      "no CSV file, but GDAL makes one, to load then (on Debian: apt install gdal-bin)";
  const std::string name = shapes.stem();
  if (letter == '{') {
    // All features stand in one list, or each in a line of its own.
    const std::string line = bytes.substr(0, bytes.find('\n'));
    const bool has_list = line.find("\"features\"") <= line.find("\"Feature\"");
    refuse(sentence, CommandForCsv(name, ForGdal(file, has_list ? "GeoJSON:" : "GeoJSONSeq:")));
  }
  constexpr char kShapes[24] = {0, 0, 0x27, 0x0A};
  // By another ending or other first bytes, GDAL takes it for another format, which may lead to other files.
  if ((is_part || ending == ".shp") && StartOf(shapes).starts_with({kShapes, sizeof(kShapes)})) {
    const Command source = ForGdal(shapes, "");
    for (const char* part : {".shp", ".SHP", ".dbf", ".DBF"}) {
      AsPrivateAs::Add(shapes.replace_extension(part));
      if (shapes != file) TellFollowed(shapes);
    }
    refuse(sentence, CommandForCsv(name, source));
  }
  if (letter == '<') {
    refuse(
        "XML, perhaps a web page. GDAL's ogr2ogr makes tables of KML, GML and GPX, but let it "
        "read only what you trust: some files lead it to your others, and to servers");
  }
  if (is_part) {
    refuse("part of a Shapefile that has no " + shapes.filename().string());
  }
}

}  // namespace Host
