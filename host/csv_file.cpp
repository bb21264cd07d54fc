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

// Some spreadsheets write the separator in front of the column names, as in "sep=;".
bool NamesSeparator(const std::string& line) {
  const size_t size = line.size() - (line.ends_with('\r') ? 1 : 0);
  return size == 5 && CompareNoCase(ToWide(line.substr(0, 4)), u"sep=") == 0;
}

// The encoding of a file that is not UTF-8, as its first line shows it. Without a mark, UTF-16 has
// zeros between the letters of the first name.
std::string EncodingOf(std::string_view first_line) {
  if (first_line.starts_with("\xFF\xFE") || first_line.starts_with("\xFE\xFF")) return "UTF-16";
  if (first_line.size() < 2 || (first_line[0] && first_line[1])) return "WINDOWS-1252";
  return first_line[0] ? "UTF-16LE" : "UTF-16BE";
}

}  // namespace

std::string CommandToRecode(const std::string& path, const std::string& from,
                            const std::string& to) {
  const std::filesystem::path file(path);
  const std::string stem = file.parent_path() / file.stem();
  std::string made = stem + "-utf8.csv";
  for (int i = 2; std::filesystem::exists(made); ++i) {
    made = stem + "-utf8-" + std::to_string(i) + ".csv";
  }
  return "\n  iconv -f " + from + " -t " + to + " " + ForShell(path) + " >" + ForShell(made);
}

void CheckIsFile(const std::string& path) {
  std::error_code error;
  if (std::filesystem::exists(path, error) && !std::filesystem::is_regular_file(path, error)) {
    throw Trouble(path + " is no file");
  }
}

CsvFile::CsvFile(const std::string& path) : path_(path) {
  CheckIsFile(path);
  file_.open(path, std::ios::binary);
  if (!file_ || file_.peek() == std::ifstream::traits_type::eof()) {
    throw Trouble("The file " + path +
                  " cannot be read: " + (file_.is_open() ? "it is empty" : std::strerror(errno)));
  }
  csv_init(&parser_, CSV_STRICT | CSV_STRICT_FINI | CSV_APPEND_NULL);
  csv_set_blk_size(&parser_,
                   8 << 20);  // by which it gets room for longer values; each time is slow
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
  if (row_.size() > columns_.size()) {
    Fail("there are " + std::to_string(row_.size()) + " values for " +
         std::to_string(columns_.size()) +
         " columns; one that holds a separator itself is put in quotes");
  }
  value_count_ = row_.size();
  row_.resize(columns_.size());
  return true;
}

// Memory must not run out for a file of zeros, or one in which a quoted value has no end. The shape
// of a country takes some 100 MB.
bool CsvFile::ReadLine(std::string* line) {
  constexpr size_t kLongestRow = 256 << 20;
  line->clear();
  char piece[1 << 16];
  for (bool is_whole = false; !is_whole && file_;) {
    file_.getline(piece, sizeof(piece));
    const auto got = static_cast<size_t>(file_.gcount());
    is_whole = file_.good();  // the count has the end of the line, too
    line->append(piece, is_whole ? got - 1 : got);
    row_size_ += got;
    if (row_size_ > kLongestRow) {
      Fail("the row has more than 256 MB: a quotation mark may be missing");
    }
    if (file_.rdstate() == std::ios::failbit && got > 0) file_.clear();  // the line goes on
    if (line->find('\0', line->size() - std::min(line->size(), got)) != line->npos) break;
  }
  return !line->empty() || file_;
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
  row_size_ = 0;
  std::string line;
  while (row_count_ == 0 && !is_done_) {
    if (ReadLine(&line)) {
      if (++line_ == 1 && line.starts_with("\xEF\xBB\xBF")) line.erase(0, 3);
      if (ToUtf8(ToWide(line)) != line || line.find('\0') != line.npos) {
        first_line_ = line_;
        const std::string encoding = EncodingOf(line_ == 1 ? line : "");
        Fail(
            "the text is not UTF-8; this mostly helps" +
            std::string(encoding == "WINDOWS-1252"
                            ? ", with MACINTOSH or CP850 in place of WINDOWS-1252 for a file of an "
                              "old Macintosh or DOS program:"
                            : ":") +
            CommandToRecode(path_, encoding, "UTF-8"));
      }
      if (line_ == 1 && NamesSeparator(line)) {
        separator_ = line[4];
        line.clear();
      }
      if (row_.empty() && line.empty()) first_line_ = line_ + 1;
      if (columns_.empty() && first_line_ == line_) {
        csv_set_delim(&parser_, separator_ ? separator_ : SeparatorOf(line));
      }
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
  throw Trouble(path_ + ", line " + std::to_string(Line()) + ": " + what);
}

}  // namespace Host
