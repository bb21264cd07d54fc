// Reads a CSV file row by row. The line with the column names shows by which of comma, semicolon,
// tab and bar they are separated, unless a line such as "sep=;" stands in front of it.
//
//   CsvFile file("streets.csv");
//   while (file.NextRow()) … file.row()[2] …
#ifndef HOST_CSV_FILE_H_
#define HOST_CSV_FILE_H_

#include <csv.h>

#include <algorithm>
#include <fstream>
#include <string>
#include <vector>

namespace Host {

// Throws a Trouble for a folder, a device or a pipe: to open that may already take for ever, and its
// rows come only once.
void CheckIsFile(const std::string& path);

// The line with the command that writes a file anew, beside it, in another encoding.
std::string CommandToRecode(const std::string& path, const std::string& from,
                            const std::string& to);

class CsvFile {
 public:
  using Row = std::vector<std::string>;

  explicit CsvFile(const std::string& path);
  ~CsvFile() { csv_free(&parser_); }
  CsvFile(const CsvFile&) = delete;
  CsvFile& operator=(const CsvFile&) = delete;

  const Row& columns() const { return columns_; }
  // False at the end. Throws a Trouble for a line that is no row of the table.
  bool NextRow();
  const Row& row() const { return row_; }
  // How many values the row has in the file. Those that are missing at its end are empty.
  size_t ValueCount() const { return value_count_; }
  int Line() const { return std::max(first_line_, 1); }  // of the row, counted from 1
  // Throws a Trouble that names the file and the line of the last row.
  [[noreturn]] void Fail(const std::string& what) const;

 private:
  bool Read();  // the next row, as it stands
  bool ReadLine(std::string* line);

  const std::string path_;
  std::ifstream file_;
  csv_parser parser_;
  Row columns_, row_;
  char separator_ = 0;  // as the line "sep=;" names it, else 0
  int row_count_ = 0;   // of the rows that ended in the last line
  bool is_done_ = false;
  size_t value_count_ = 0;
  int line_ = 0, first_line_ = 0;  // the last one read, and the row's first
  size_t row_size_ = 0;            // bytes of the row's lines so far
};

}  // namespace Host

#endif  // HOST_CSV_FILE_H_
