#include "csv_file.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>

#include "platform/system/files.h"
#include "platform/system/owners.h"

namespace Host {

namespace {

constexpr size_t kMostColumns = 2000;  // of a table in a GeoPackage

// What stands between the columns of the first line, outside quotes: the most frequent one.
char SeparatorOf(const std::string& line) {
  char best = ',';
  ptrdiff_t most = 0;
  for (const char separator : {',', ';', '\t', '|', '^', '~'}) {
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
  return line.find_last_not_of('\r') == 4 && CompareNoCase(ToWide(line.substr(0, 4)), u"sep=") == 0;
}

// What ends the lines. Old programs write carriage returns alone, and names in quotes may hold either.
char FindLineEnd(std::istream& file) {
  bool is_quoted = false;
  char end = '\r';
  for (int unit; (unit = file.get()) > 0;) {  // a zero is in no text
    if (unit == '"') is_quoted = !is_quoted;
    if (unit == '\n') end = '\n';
    const bool is_end = unit == '\n' || (unit == '\r' && file.peek() != '\r');
    if (is_end && !is_quoted) return unit == '\r' && file.peek() != '\n' ? '\r' : '\n';
  }
  return end;  // a mark in the names is a letter
}

// As in "'02139".
bool IsMarkedNumber(const std::string& text) {
  return text.size() > 1 && text[0] == '\'' &&
         text.find_first_not_of("0123456789-", 1) == text.npos;
}

// The encoding of a file that is not UTF-8, as its first line shows it. Without a mark, UTF-16 has
// zeros between the letters of the first name.
std::string EncodingOf(std::string_view first_line) {
  if (first_line.starts_with("\xFF\xFE") || first_line.starts_with("\xFE\xFF")) return "UTF-16";
  if (first_line.size() < 2 || (first_line[0] && first_line[1])) return "WINDOWS-1252";
  return first_line[0] ? "UTF-16LE" : "UTF-16BE";
}

}  // namespace

Command CommandToRewrite(const Command& command, const std::string& path) {
  const std::filesystem::path file(InCommand(path));
  return CommandToMake(file.filename(), command + " " + Quoted(file) + " >");
}

CsvFile::CsvFile(const std::string& path) : path_(path) {
  if (const OwnedFile file = OpenToRead(path); file >= 0) {
    file_.open("/proc/self/fd/" + std::to_string(file), std::ios::binary);
  }
  if (!file_ || file_.peek() == std::ifstream::traits_type::eof()) {
    throw Trouble("The file " + path +
                  " cannot be read: " + (file_.is_open() ? "it is empty" : std::strerror(errno)));
  }
  line_end_ = FindLineEnd(file_);
  GoTo(0);
  do {  // spreadsheets may write empty lines above, as in ",,,"
    if (!Read()) Fail("there are no column names");
  } while (std::ranges::count(row_, "") == std::ssize(row_));
  columns_ = row_;
}

bool CsvFile::NextRow() {
  rest_.clear();
  if (!Read()) return false;
  value_count_ = row_.size();
  row_.resize(columns_.size());
  return true;
}

bool CsvFile::Read() {
  row_.clear();
  do {
    text_.clear();
    if (!AddLine()) return false;
    first_line_ = line_;
    if (line_ == 1 && NamesSeparator(text_)) {
      separator_ = text_[4];
      text_.clear();
    }
  } while (SkipBlanks(0) == text_.size());
  if (!separator_) FindSeparator();
  for (size_t at = 0; at <= text_.size(); ++at) {
    std::string value = ReadValue(&at);
    if (IsMarkedNumber(value)) value.erase(0, 1);
    if (row_.size() == kMostColumns) Fail("there are more than 2000 columns");
    if (columns_.empty() || row_.size() < columns_.size()) {
      row_.push_back(std::move(value));
    } else if (!value.empty()) {
      rest_ += (rest_.empty() ? "" : std::string(1, separator_)) + value;
    }
  }
  return true;
}

// The first name may go on in further lines, as in "Full\nAddress".
void CsvFile::FindSeparator() {
  constexpr int kMostLines = 10;
  const size_t size = text_.size();
  const int64_t read = read_;
  const int line = line_;
  while (std::ranges::count(text_, '"') % 2 == 1 && line_ - line < kMostLines && AddLine()) {
  }
  separator_ = SeparatorOf(text_);
  text_.resize(size);
  GoTo(read);
  line_ = line;
}

std::string CsvFile::ReadValue(size_t* at) {
  const size_t begin = SkipBlanks(*at);
  if (text_[begin] == '"') {
    const size_t size = text_.size();
    const int64_t read = read_;
    const int line = line_;
    if (std::optional<std::string> value = ReadQuoted(begin + 1, at)) return *std::move(value);
    with_odd_marks_.Add(first_line_);
    if (line_ != line) {  // the further lines are rows
      text_.resize(size);
      GoTo(read);
      line_ = line;
    }
  }
  *at = std::min(text_.find(separator_, begin), text_.size());
  size_t end = *at;
  while (end > begin && IsBlank(text_[end - 1])) --end;
  return text_.substr(begin, end - begin);
}

std::optional<std::string> CsvFile::ReadQuoted(size_t begin, size_t* end) {
  const int line = line_;
  std::string value;
  for (size_t from = begin;;) {
    size_t mark = text_.find('"', from);
    while (mark == text_.npos) {
      const size_t size = text_.size();
      if (!AddLine()) return std::nullopt;
      mark = text_.find('"', size);
    }
    value.append(text_, from, mark - from);
    from = mark + 2;
    if (text_[mark + 1] == '"') {
      value += '"';
      continue;
    }
    *end = SkipBlanks(mark + 1);
    if (*end < text_.size() && text_[*end] != separator_) return std::nullopt;
    if (line_ != line && HoldsRows(value, line_ - line)) with_rows_inside_.Add(first_line_);
    return value;
  }
}

// An address of several lines has commas, too, but blanks behind them.
bool CsvFile::HoldsRows(const std::string& value, int line_ends) const {
  ptrdiff_t count = 0;
  for (size_t i = 0; i < value.size(); ++i) count += value[i] == separator_ && value[i + 1] != ' ';
  return count > 0 && count == line_ends * (static_cast<ptrdiff_t>(columns_.size()) - 1);
}

// Memory must not run out for a file of zeros, or one in which a quoted value has no end. The shape
// of a country takes some 100 MB.
bool CsvFile::AddLine() {
  constexpr size_t kLongest = 256 << 20;
  if (text_.size() > kLongest) return false;
  const size_t end = text_.size(), begin = end + (end > 0);
  if (end > 0) text_ += '\n';
  char piece[1 << 16];
  for (bool is_whole = false; !is_whole && file_;) {
    file_.getline(piece, sizeof(piece), line_end_);
    const auto got = static_cast<size_t>(file_.gcount());
    is_whole = file_.good();  // the count has the end of the line, too
    text_.append(piece, is_whole ? got - 1 : got);
    read_ += got;
    if (text_.size() - begin > kLongest) Fail("the line has more than 256 MB");
    if (file_.rdstate() == std::ios::failbit && got > 0) file_.clear();  // the line goes on
    if (std::memchr(piece, 0, got - is_whole)) break;
  }
  if (file_.bad()) Fail("the file cannot be read any further");
  if (text_.size() == begin && !file_) {
    text_.resize(end);
    return false;
  }
  if (++line_ == 1 && text_.starts_with("\xEF\xBB\xBF")) text_.erase(0, 3);
  const std::string_view line = std::string_view(text_).substr(begin);
  const auto is_plain = [](char unit) { return static_cast<signed char>(unit) > 0; };
  if (!std::ranges::all_of(line, is_plain)) CheckIsText(std::string(line));
  return true;
}

void CsvFile::GoTo(int64_t place) {
  file_.clear();
  file_.seekg(read_ = place);
}

void CsvFile::CheckIsText(const std::string& line) {
  const bool is_utf8 = ToUtf8(ToWide(line)) == line;
  if (is_utf8 && line.find('\0') == line.npos) return;
  first_line_ = line_;
  const std::string encoding = EncodingOf(line_ == 1 ? line : "");
  if (is_utf8 && encoding == "WINDOWS-1252") {
    Fail("there is a zero byte, which no text has; this takes all out",
         CommandToRewrite("tr -d '\\000' <", path_));
  }
  Fail("the text is not UTF-8; this mostly helps" +
           std::string(
               encoding == "WINDOWS-1252"
                   ? ", with MACINTOSH or CP850 in place of WINDOWS-1252 for a file of an old "
                     "Macintosh or DOS program"
                   : ""),
       CommandToRewrite("iconv -f " + Quoted(encoding) + " -t UTF-8", path_));
}

size_t CsvFile::SkipBlanks(size_t at) const {
  while (at < text_.size() && IsBlank(text_[at])) ++at;
  return at;
}

void CsvFile::Fail(const std::string& what, const Command& command) const {
  throw Trouble(path_ + ", line " + std::to_string(Line()) + ": " + what, command);
}

}  // namespace Host
