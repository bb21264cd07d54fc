#include "csv_file.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>

#include "library.h"

namespace Host {

namespace {

// What stands between the columns of the first line, outside quotes: the most frequent one.
char SeparatorOf(const std::string& line) {
  char best = ',';
  ptrdiff_t most = 0;
  for (const char separator : {',', ';', '\t', '|'}) {
    ptrdiff_t count = 0;
    bool is_quoted = false;
    for (const char each : line) {
      if (each == '"') is_quoted = !is_quoted;
      if (each == separator && !is_quoted) ++count;
    }
    if (count > most) best = separator;
    most = std::max(most, count);
  }
  return best;
}

// What makes a file readable that is no text in UTF-8.
std::string Remedy(const std::string& path, const std::string& first_line) {
  const auto begins = [&](std::string_view bytes) { return first_line.starts_with(bytes); };
  if (begins("PK\3\4") || begins("\xD0\xCF\x11\xE0")) {
    return "it is a workbook: save its sheet as \"CSV UTF-8\", and load that file";
  }
  std::string ending = std::filesystem::path(path).extension();
  for (char& letter : ending) letter |= 0x20;
  if (ending == ".shp" || ending == ".shx" || ending == ".dbf") {
    return "it belongs to a Shapefile, and this makes a table of it: ogr2ogr -f GPKG town.gpkg \"" +
           path + "\" -nln streets";
  }
  const char* encoding = begins("\xFF\xFE") || begins("\xFE\xFF") ? "UTF-16" : "WINDOWS-1252";
  return std::string("this mostly helps: iconv -f ") + encoding + " -t UTF-8 \"" + path +
         "\" >utf8.csv";
}

}  // namespace

CsvFile::CsvFile(const std::string& path) : path_(path), file_(path, std::ios::binary) {
  std::error_code error;
  if (std::filesystem::exists(path, error) && !std::filesystem::is_regular_file(path, error)) {
    throw Trouble(path + " is no file");  // it is read twice, and a pipe has its rows only once
  }
  if (!file_ || file_.peek() == std::ifstream::traits_type::eof()) {
    throw Trouble("The file " + path +
                  " cannot be read: " + (errno ? std::strerror(errno) : "it is empty"));
  }
  csv_init(&parser_, CSV_STRICT | CSV_STRICT_FINI | CSV_APPEND_NULL);
  try {
    if (!Read()) Fail("there are no column names");
  } catch (...) {
    csv_free(&parser_);
    throw;
  }
  columns_ = row_;
}

bool CsvFile::NextRow() {
  if (!Read()) return false;
  if (row_.size() != columns_.size()) {
    Fail("there are " + std::to_string(row_.size()) + " values for " +
         std::to_string(columns_.size()) + " columns");
  }
  return true;
}

bool CsvFile::Read() {
  const auto add_value = [](void* text, size_t size, void* self) {
    auto* file = static_cast<CsvFile*>(self);
    file->row_.emplace_back(static_cast<const char*>(text), size);
  };
  const auto end_row = [](int, void* self) { ++static_cast<CsvFile*>(self)->row_count_; };

  row_.clear();
  row_count_ = 0;
  first_line_ = line_ + 1;
  std::string line;
  while (row_count_ == 0 && !is_done_) {
    if (std::getline(file_, line)) {
      if (++line_ == 1 && line.starts_with("\xEF\xBB\xBF")) line.erase(0, 3);
      if (ToUtf8(ToWide(line)) != line || line.find('\0') != line.npos) {
        first_line_ = line_;
        Fail("the text is not UTF-8; " + Remedy(path_, line_ == 1 ? line : std::string()));
      }
      if (row_.empty() && line.empty()) first_line_ = line_ + 1;
      if (columns_.empty() && first_line_ == line_) csv_set_delim(&parser_, SeparatorOf(line));
      line += '\n';
      if (csv_parse(&parser_, line.data(), line.size(), add_value, end_row, this) != line.size()) {
        const int error = csv_error(&parser_);
        Fail(error != CSV_EPARSE ? csv_strerror(error)
                                 : "a quotation mark stands within a value: such a value is put in "
                                   "quotes, and the mark is doubled");
      }
      if (row_count_ > 1) Fail("the lines end with carriage returns alone");
    } else {
      is_done_ = true;
      if (file_.bad()) Fail("the file cannot be read any further");
      if (csv_fini(&parser_, add_value, end_row, this) != 0) {
        Fail("a quoted value has no end");
      }
    }
  }
  return row_count_ > 0;
}

void CsvFile::Fail(const std::string& what) const {
  throw Trouble(path_ + ", line " + std::to_string(std::max(first_line_, 1)) + ": " + what);
}

}  // namespace Host
