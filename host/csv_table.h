// The rows of a CSV file without what databases and spreadsheets write where there is nothing:
//
//   - Words for "empty", such as NULL, become empty cells. So do "NA" and "None" in columns where
//     they are no names.
//   - Columns without a name and without any content are left out. Others get one, such as column_3, and
//     so does what stands behind the last column. A second column "City" becomes "City_2".
//   - Where a column holds nothing but whole numbers, "12.0" becomes "12": so are house numbers and postal
//     codes written when some rows have none.
//   - "1,234" becomes "1234" in columns that also have numbers such as "567", unless a comma begins
//     a fraction anywhere in the file.
//
//   CsvTable table("houses.csv");
//   while (table.NextRow()) … table.row()[2] …
//   for (const Remark& remark : table.Remarks()) …
//
// Opening reads the whole file, to learn which of this it needs.
#ifndef HOST_CSV_TABLE_H_
#define HOST_CSV_TABLE_H_

#include <cstdint>
#include <map>
#include <optional>
#include <string_view>
#include <utility>

#include "csv_file.h"
#include "library.h"

namespace Host {

// Latitude and longitude of a text such as "43.2, -69.2", also in brackets; two empty texts for all others.
std::pair<std::string, std::string> SplitPlace(const std::string& text);

// A shape as PostGIS writes it may have the number of its system in front, as in "SRID=4326;POINT (1 2)", or be
// the digits of its well-known binary.
std::string_view WithoutSystem(std::string_view shape);
bool IsBinaryShape(std::string_view text);

class CsvTable {
 public:
  using Row = CsvFile::Row;

  // Throws a Trouble for a file that is no table.
  explicit CsvTable(const std::string& path);

  const Row& columns() const { return columns_; }
  bool NextRow();  // false at the end
  const Row& row() const { return row_; }
  int Line() const { return file_->Line(); }
  // Whether the row has more values than there are names: they may stand in the wrong columns.
  bool IsShifted() const { return !file_->Rest().empty(); }
  // Whether most texts of a column are shapes, such as "POINT (-69.2 43.2)".
  bool HoldsShapes(size_t column) const { return all_[column].shapes > 0; }
  bool HoldsPlaces(size_t column) const { return all_[column].places > 0; }  // for SplitPlace
  void Rewind() { file_.emplace(path_); }  // the next row is the first one

  // What was changed or may have to be.
  std::vector<Remark> Remarks() const;

 private:
  struct Column {
    size_t place = 0;  // in the file; behind its last column stands the rest of a row
    std::string name;
    std::map<std::string, int64_t> words = {};  // that are empty cells, with their number
    std::vector<std::string> names = {};        // "NA" and "None" where they stay
    CsvFile::Rows missing = {};                 // that end before it
    // The kinds of its other cells: 12 is plain, 12.0 whole.
    bool has_empty = false, has_plain = false, has_whole = false, has_number = false,
         has_text = false;
    bool has_thousands = false, has_small = false;  // numbers such as 1,234 and 567
    int64_t shapes = 0, places = 0, houses = 0;     // less the other texts

    bool HasContent() const {
      return !words.empty() || has_plain || has_whole || has_number || has_text;
    }
    bool IsWhole() const { return has_whole && !has_number && !has_text && names.empty(); }
  };

  void Survey();
  void NameColumns();
  const std::string& Cell(const Column& column) const {
    return column.place < file_->row().size() ? file_->row()[column.place] : file_->Rest();
  }
  void ChooseNames();

  const std::string path_;
  std::string twisted_;  // the first text that was made UTF-8 twice
  std::optional<CsvFile> file_;
  std::vector<Column> all_;
  CsvFile::Rows shifted_, with_odd_marks_, with_rows_inside_;
  std::vector<Remark> renamed_;
  Row columns_, row_;
  int64_t row_count_ = 0;
};

}  // namespace Host

#endif  // HOST_CSV_TABLE_H_
