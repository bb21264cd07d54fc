/*
 * Goes through a CSV file twice, because what a cell means often depends on the rest of its
 * column. The constructor makes the first pass, counting for each column which kinds of values it
 * has, then settles the names and decides which words mean an empty cell. NextRow makes the second
 * pass and changes the values by these findings, so its rows are right only once the constructor
 * has finished. Remarks tells the user what was changed or looks odd, from the same counts. The
 * list of columns and the values of a row keep the same order throughout.
 */
#include "csv_table.h"

#include <set>

#include "columns.h"

namespace Host {

namespace {

// Nobody is called so, spelt just so.
constexpr std::string_view kNothing[] = {"NULL", "null", "\\N", "<Null>", "(null)", "nan", "NaN"};
// Namibia or the province of Naples, and a town in Italy.
constexpr std::string_view kNames[] = {"NA", "None"};

// Nothing may be left behind the number, so "12.5 km" is a text.
bool IsNumber(const std::string& text) {
  std::string_view rest;
  ToNumber<double>(std::string_view(text), &rest);
  return rest.empty();
}

// The point is required, since a number without one may as well be that of a house.
bool IsFraction(const std::string& text) { return text.find('.') != text.npos && IsNumber(text); }

// Where the fraction of "12.0" or "12,0" begins, 0 for all other texts.
size_t EmptyFraction(const std::string& text) {
  // For "12.0" this is 2, the length of what stays. "12.00" and "-12.0" give 0 and are left alone.
  const size_t end = text.find_first_not_of("0123456789");
  const bool is_empty = end != text.npos && end + 2 == text.size() && text[end + 1] == '0' &&
                        (text[end] == '.' || text[end] == ',');
  return is_empty ? end : 0;
}

// How many digits follow the only comma of a number, 0 for all other texts.
size_t DigitsBehindComma(const std::string& text) {
  // "43,2" gives 1 and "1,234" gives 3. A second comma, as in "1,234,567", is no digit and makes
  // the result 0.
  const size_t begin = text[0] == '-' ? 1 : 0, comma = text.find(',');
  const bool is_number = comma != text.npos && comma > begin &&
                         text.find_first_not_of("0123456789", begin) == comma &&
                         text.find_first_not_of("0123456789", comma + 1) == text.npos;
  return is_number ? text.size() - comma - 1 : 0;
}

// As in "1,234"; "101,103" are two houses.
bool MayHaveThousands(const std::string& text) {
  // Six characters are the limit, so "12,345" passes and "101,103" does not. A leading zero, as in
  // "0,125", shows a decimal comma.
  return DigitsBehindComma(text) == 3 && text.size() <= 6 && IsDigit(text[0]) && text[0] != '0';
}

// As in "HÃ©bert": each letter with an accent has become two, the first of them mostly this one.
bool WasMadeUtf8Twice(const std::string& text) { return text.find("\u00C3\xC2") != text.npos; }

// Whether a text begins as a shape does, such as "MULTIPOINT Z (1" or "LineString (1", or is an empty one.
// "Point (rear)" is a name.
bool IsShape(const std::string& whole) {
  if (IsBinaryShape(whole)) return true;
  const std::string text(WithoutSystem(whole));
  constexpr std::string_view kKinds[] = {"POINT", "LINESTRING", "POLYGON"};
  // Skips all opening brackets, so that "POLYGON ((1" is tested at its 1. Without a bracket both
  // places are npos, and only an empty shape can pass.
  const size_t open = text.find('('), inside = text.find_first_not_of("( ", open);
  const bool is_empty = text.ends_with(" EMPTY");
  if (inside == text.npos && !is_empty) return false;
  // "MultiPoint Z (1" becomes "MULTIPOINTZ", then "POINTZ" and at last "POINT", so three kinds are
  // enough for the comparison.
  std::string kind = text.substr(0, is_empty ? text.rfind(' ') : open);
  std::erase(kind, ' ');
  for (char& letter : kind) letter = static_cast<char>(ToUpper(letter));
  // Decided before the test for a digit, as a collection has the name of another shape behind its
  // bracket.
  if (kind == "GEOMETRYCOLLECTION") return true;
  if (kind.starts_with("MULTI")) kind.erase(0, 5);
  kind.erase(kind.find_last_not_of("ZM") + 1);
  return std::ranges::count(kKinds, kind) > 0 &&
         (is_empty || IsDigit(text[inside]) || text[inside] == '-');
}

// "a, b and c"
std::string Listed(const std::vector<std::string>& names) {
  std::string list;
  for (size_t i = 0; i < names.size(); ++i) {
    // The first place is tested before the last one, so a single name gets no "and".
    list += (i == 0 ? "" : i + 1 == names.size() ? " and " : ", ") + Excerpt(names[i]);
  }
  return list;
}

}  // namespace

std::string_view WithoutSystem(std::string_view shape) {
  // "SRID=4326;POINT (1 2)" becomes "POINT (1 2)". Without a semicolon, npos + 1 is 0 and the text
  // stays whole.
  return shape.starts_with("SRID=") ? shape.substr(shape.find(';') + 1) : shape;
}

bool IsBinaryShape(std::string_view text) {
  // Two digits make a byte: one byte for the order, four for the kind and sixteen for two
  // coordinates are 21 bytes. The length is tested first, so substr cannot throw.
  constexpr size_t kPoint = 42;  // digits
  return text.size() >= kPoint && text.size() % 2 == 0 && text.starts_with("010") &&
         text.substr(4, 4) == "0000" &&
         text.find_first_not_of("0123456789ABCDEFabcdef") == text.npos;
}

std::pair<std::string, std::string> SplitPlace(const std::string& text) {
  const size_t comma = text.find(','), begin = text.find_first_not_of("( "),
               end = text.find_last_not_of(") ");
  // Also covers a text with nothing before or behind the comma. "(43.07, -89.4)" gives "43.07" and
  // " -89.4", which keeps its blank.
  if (comma == text.npos || begin >= comma || end <= comma) return {};
  const std::string lat = text.substr(begin, comma - begin),
                    lon = text.substr(comma + 1, end - comma);
  if (!IsFraction(lat) || !IsFraction(lon)) return {};  // "101, 103" are two houses
  return {lat, lon};
}

CsvTable::CsvTable(const std::string& path) : path_(path), file_(path) {
  // The order matters: names and words are judged by what the survey counted, and the survey
  // leaves the file at its end, so the rows must start anew.
  Survey();
  NameColumns();
  ChooseNames();
  Rewind();
}

void CsvTable::NameColumns() {
  // Needs the survey. Afterwards the index in all_ may differ from the column's place in the file,
  // which is why each column carries its place.
  std::erase_if(all_,
                [](const Column& column) { return column.name.empty() && !column.HasContent(); });
  std::set<String> taken = {u"_ROWID_"};  // by which SQLite gives the number of a row
  for (Column& column : all_) {
    const std::string place = std::to_string(column.place + 1), own = column.name,
                      wanted = own.empty() ? "column_" + place : own;
    column.name = wanted;
    // The test also claims a free name at once. Capitals make no difference: behind "Name", a
    // column "NAME" becomes "NAME_2", or "NAME_3" if that is taken too.
    const auto is_taken = [&] {
      String name = ToWide(column.name);
      MakeUpper(&name);
      return !taken.insert(name).second;
    };
    for (int i = 2; is_taken(); ++i) column.name = wanted + "_" + std::to_string(i);
    columns_.push_back(column.name);
    // The column for surplus values has no place among the names of the file, so it is not
    // reported as renamed.
    if (column.name != own && column.place < file_->columns().size()) {
      renamed_.push_back(
          {"Column " + place + " is now " + Excerpt(column.name) + ": it has no name of its own"});
    }
  }
}

void CsvTable::Survey() {
  for (const std::string& name : file_->columns()) all_.push_back({all_.size(), name});
  // One more column, without a name, for what rows have behind the last one. NameColumns drops it
  // again if it stays empty.
  all_.push_back({all_.size(), ""});
  bool has_fractions = false;  // as in "43,2"
  // A title may stand alone where the names are expected.
  const Row& names = file_->columns();
  // With a title such as "Streets,,,", rows with three or more filled cells show that the real
  // names stand further down.
  const bool is_title =
      !names[0].empty() && std::count(names.begin() + 1, names.end(), "") + 1 == std::ssize(names);
  for (; file_->NextRow(); ++row_count_) {
    const Row& row = file_->row();
    const bool has_more = row.size() - std::ranges::count(row, "") > 2;
    if (IsShifted() || (is_title && has_more)) shifted_.Add(file_->Line());
    for (Column& column : all_) {
      // The row has been filled up to the number of names, so only ValueCount still tells a
      // missing value from an empty one.
      if (column.place >= file_->ValueCount() && column.place < file_->row().size()) {
        column.missing.Add(file_->Line());
      }
      const std::string& text = Cell(column);
      if (text.empty()) {
        column.has_empty = true;
      } else if (std::ranges::count(kNothing, text) > 0) {
        ++column.words[text];
        // Beside NaN in a column of numbers, some programs write NA for what is missing.
        column.has_empty |= CompareNoCase(ToWide(text), u"nan") != 0;
      } else if (std::ranges::count(kNames, text) > 0) {
        // Sets none of the has_ flags. A column of numbers with some NA thus still counts as one
        // without text, on which ChooseNames relies.
        ++column.words[text];
      } else {
        const size_t digits = DigitsBehindComma(text);
        // One decimal comma anywhere speaks for the whole file, not just for its column.
        has_fractions |= digits > 0 && (digits != 3 || text[0] == '0');
        column.has_thousands |= MayHaveThousands(text);
        const bool is_plain = text.find_first_not_of("0123456789") == text.npos;
        column.has_small |= is_plain && text.size() <= 3 && text != "0";
        (EmptyFraction(text) ? column.has_whole
         : is_plain          ? column.has_plain
         : IsNumber(text)    ? column.has_number
                             : column.has_text) = true;
        // Each value votes for or against, so the sum is above zero only if more than half of them
        // agree. Empty cells and the words above do not vote.
        column.shapes += IsShape(text) ? 1 : -1;
        column.places += SplitPlace(text).first.empty() ? -1 : 1;
        column.houses += HasNumberAndStreet(ToWide(text)) ? 1 : -1;
        if (twisted_.empty() && WasMadeUtf8Twice(text)) twisted_ = text;
      }
    }
  }
  // Possible only after the last row. A column with 950 and 1,234 has thousands; without a short
  // number beside it, or with 43,2 somewhere in the file, 1,234 stays as it is.
  for (Column& column : all_) column.has_thousands &= column.has_small && !has_fractions;
  with_odd_marks_ = file_->WithOddMarks();
  with_rows_inside_ = file_->WithRowsInside();
  // With ten rows, six shifted ones stop the load, while five lead only to a remark.
  if (shifted_.count * 2 > row_count_) {
    const std::string line = std::to_string(shifted_.first_line);
    throw Trouble(path_ + ", line " + line +
                      ": most rows have more values than there are names. A value that holds a "
                      "separator belongs in quotes. If the names stand in this line, this makes a "
                      "file that begins there",
                  CommandToRewrite("tail -n +" + Quoted(line), path_));
  }
}

// A name that stands for nothing does so in each row without a value, so there is no empty cell. It
// is the only text among numbers, or it is frequent, and in more than one column.
void CsvTable::ChooseNames() {
  const auto may_be_nothing = [](const Column& column) {
    return !column.has_empty && FindNoCase(ToWide(column.name), u"country") == String::npos;
  };
  for (const std::string_view word : kNames) {
    const std::string name(word);
    const auto has_it = [&](const Column& column) {
      return may_be_nothing(column) && column.words.contains(name);
    };
    // Counted before the loop below takes the word out of some columns, which would change the
    // answer for later ones.
    const bool is_in_several = std::ranges::count_if(all_, has_it) > 1;
    for (Column& column : all_) {
      const auto count = column.words.find(name);
      if (count == column.words.end()) continue;
      // At least one row in a hundred: 10 of 1000 are enough, 9 are not.
      const bool is_frequent = is_in_several && count->second * 100 >= row_count_;
      // The word stays in words, and NextRow will empty its cells. Otherwise it moves to names,
      // and the cells keep it.
      if (may_be_nothing(column) && (!column.has_text || is_frequent)) continue;
      column.names.push_back(name);
      column.words.erase(count);
    }
  }
}

bool CsvTable::NextRow() {
  if (!file_->NextRow()) return false;
  row_.clear();
  // Goes by all_, so each value lands at the index that its name has in columns_.
  for (const Column& column : all_) {
    std::string text = Cell(column);
    if (column.words.contains(text)) text.clear();
    // "12.0" is cut to its first two characters. A length of 0 means that there is no such
    // fraction, not that the text should vanish.
    if (const size_t whole = EmptyFraction(text); whole && column.IsWhole()) text.resize(whole);
    if (column.has_thousands && MayHaveThousands(text)) text.erase(text.find(','), 1);
    row_.push_back(std::move(text));
  }
  return true;
}

std::vector<Remark> CsvTable::Remarks() const {
  std::map<std::string, int64_t> counts;
  std::map<std::string, std::vector<std::string>> emptied, kept;
  std::vector<std::string> whole, thousands;
  for (const Column& column : all_) {
    for (const auto& [word, count] : column.words) {
      counts[word] += count;
      emptied[word].push_back(column.name);
    }
    for (const std::string& name : column.names) kept[name].push_back(column.name);
    if (column.IsWhole()) whole.push_back(column.name);
    if (column.has_thousands) thousands.push_back(column.name);
  }
  std::vector<Remark> remarks;
  for (const Column& column : all_) {
    // A name that looks like an address counts only if most values of its column do as well; a
    // fraction is proof enough alone.
    const bool is_house = column.houses > 0 && HasNumberAndStreet(ToWide(column.name));
    if (!is_house && !IsFraction(column.name)) continue;
    remarks.push_back({"The first line has " + Excerpt(column.name) +
                       " in place of a name: write a line with the names of the columns above it"});
    break;
  }
  const auto tell = [&](const CsvFile::Rows& rows, const char* one, const char* several,
                        const char* what, const std::string& then) {
    if (rows.count == 0) return;
    remarks.push_back({Counted(rows.count, one, several) + what + ", the first one in line " +
                       std::to_string(rows.first_line) + ": " + then});
  };
  // A short row lacks every column from its end on, so adding the columns up would count it
  // several times. The highest count is taken instead.
  CsvFile::Rows cut;
  for (const Column& column : all_) {
    if (column.missing.count > cut.count) cut = column.missing;
  }
  tell(cut, "row ends", "rows end", " before the last column",
       "the rest is empty. A line break within a value looks the same");
  tell(shifted_, "row has", "rows have", " more values than there are names",
       "the rest is in " + Excerpt(columns_.back()) +
           ". A value that holds a separator itself is put in quotes");
  tell(with_odd_marks_, "row has", "rows have",
       " a value that begins with a quotation mark and is not in quotes",
       "it is taken as it stands");
  tell(with_rows_inside_, "row has", "rows have",
       " a value in quotes that seems to hold the lines below",
       "a quotation mark may be missing or too many there");
  remarks.insert(remarks.end(), renamed_.begin(), renamed_.end());
  if (!whole.empty()) remarks.push_back({"Numbers such as 12.0 are now 12 in " + Listed(whole)});
  if (!thousands.empty()) {
    remarks.push_back({"Numbers such as 1,234 are now 1234 in " + Listed(thousands)});
  }
  for (const auto& [name, columns] : kept) {
    remarks.push_back({name + " is taken as a name in " + Listed(columns)});
  }
  for (const auto& [word, columns] : emptied) {
    remarks.push_back({word + " is taken as an empty cell, " +
                       Counted(counts[word], "time", "times") + " in " + Listed(columns)});
  }
  if (!twisted_.empty()) {
    // Going back by one encoding turns C3 83 C2 A9 into C3 A9, which is é in UTF-8 again.
    remarks.push_back({"Letters with accents are spoilt, as in " + Excerpt(twisted_) +
                           ", and will not be found. This mostly mends the file; load it then",
                       CommandToRewrite("iconv -f UTF-8 -t WINDOWS-1252", path_)});
  }
  return remarks;
}

}  // namespace Host
