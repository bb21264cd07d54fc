// Reads a CSV file row by row. The line with the column names shows by which of comma, semicolon,
// tab, bar, ^ and ~ they are separated, unless a line such as "sep=;" stands in front of it.
//
//   CsvFile file("streets.csv");
//   while (file.NextRow()) … file.row()[2] …
//
// A value in quotation marks may hold separators, line breaks and, doubled, marks: its last mark stands
// before a separator or at the end of a line. Where that is not so, the marks are letters like others, as
// in 12" Pizza and "Bud" Smith. A first mark that has lost its last one thus costs no row, unless a value
// below ends with a mark. The apostrophe that spreadsheets set in front of numbers, as in '02139, is left out.
#ifndef HOST_CSV_FILE_H_
#define HOST_CSV_FILE_H_

#include <algorithm>
#include <fstream>
#include <optional>
#include <string>
#include <vector>

#include "library.h"

namespace Host {

// The command that makes a new file of a file, by another command.
Command CommandToRewrite(const Command& command, const std::string& path);

class CsvFile {
 public:
  using Row = std::vector<std::string>;
  // Some rows, and the line of the first one.
  struct Rows {
    int64_t count = 0;
    int first_line = 0;
    void Add(int line) {
      if (count++ == 0) first_line = line;
    }
  };

  explicit CsvFile(const std::string& path);  // of a file that RefuseOtherFile takes

  const Row& columns() const { return columns_; }
  // False at the end. Throws a Trouble for what is no text.
  bool NextRow();
  // One value for each column.
  const Row& row() const { return row_; }
  // How many values the row has in the file. Those that are missing at its end are empty.
  size_t ValueCount() const { return value_count_; }
  // What the row has behind its last column: mostly nothing.
  const std::string& Rest() const { return rest_; }
  int Line() const { return std::max(first_line_, 1); }  // of the row, counted from 1
  // Rows so far with a value that begins with a mark which is a letter.
  const Rows& WithOddMarks() const { return with_odd_marks_; }
  // Rows so far with a value in marks that seems to hold the rows below.
  const Rows& WithRowsInside() const { return with_rows_inside_; }
  // Throws a Trouble that names the file and the line of the last row.
  [[noreturn]] void Fail(const std::string& what, const Command& command = {}) const;

 private:
  bool Read();     // the next row, as it stands
  bool AddLine();  // to the text of the row; false at the end
  void FindSeparator();
  std::string ReadValue(size_t* at);  // which is behind the value then
  // From behind its first mark to behind its last one; nothing where that is a letter.
  std::optional<std::string> ReadQuoted(size_t begin, size_t* end);
  bool HoldsRows(const std::string& value, int line_ends) const;
  // A carriage return may stand before the end of each line.
  bool IsBlank(char unit) const {
    return (unit == ' ' || unit == '\t' || unit == '\r') && unit != separator_;
  }
  size_t SkipBlanks(size_t at) const;
  void GoTo(int64_t place);  // in the file
  void CheckIsText(const std::string& line);

  const std::string path_;
  std::ifstream file_;
  Row columns_, row_;
  std::string rest_;
  std::string text_;  // the lines of the row, without the end of the last one
  char separator_ = 0, line_end_ = '\n';
  size_t value_count_ = 0;
  int line_ = 0, first_line_ = 0;  // the last one read, and the row's first
  int64_t read_ = 0;               // bytes of the file
  Rows with_odd_marks_, with_rows_inside_;
};

}  // namespace Host

#endif  // HOST_CSV_FILE_H_
