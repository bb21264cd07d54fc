#include "csv_file.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "library.h"

namespace Host {

CsvFile::CsvFile(const std::string& path) : path_(path), file_(path, std::ios::binary) {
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
  const auto end_row = [](int, void* self) { static_cast<CsvFile*>(self)->has_row_ = true; };

  row_.clear();
  has_row_ = false;
  first_line_ = line_ + 1;
  std::string line;
  while (!has_row_ && !is_done_) {
    if (std::getline(file_, line)) {
      if (++line_ == 1 && line.starts_with("\xEF\xBB\xBF")) line.erase(0, 3);
      if (ToUtf8(ToWide(line)) != line) {
        first_line_ = line_;
        Fail("the text is not UTF-8");
      }
      if (row_.empty() && line.empty()) first_line_ = line_ + 1;
      line += '\n';
      if (csv_parse(&parser_, line.data(), line.size(), add_value, end_row, this) != line.size()) {
        Fail(csv_strerror(csv_error(&parser_)));
      }
    } else {
      is_done_ = true;
      if (file_.bad()) Fail("the file cannot be read any further");
      if (csv_fini(&parser_, add_value, end_row, this) != 0) {
        Fail("a quoted value has no end");
      }
    }
  }
  return has_row_;
}

void CsvFile::Fail(const std::string& what) const {
  throw Trouble(path_ + ", line " + std::to_string(std::max(first_line_, 1)) + ": " + what);
}

}  // namespace Host
