// The streets of the reference data for locators, and addresses on them to ask for.
#ifndef BENCH_REFERENCE_STREETS_H_
#define BENCH_REFERENCE_STREETS_H_

#include <cstdio>
#include <vector>

#include "file_locators.h"
#include "reference_data.h"

namespace Vrel {

// The columns of a table that CreateStreetTable has made, by their roles for a classic locator.
inline constexpr std::pair<const char16_t*, const char16_t*> kStreetColumns[] = {
    {u".ID", u"id"},
    {u".Shape", u"wkt"},
    {u".LeftFrom", u"left_from"},
    {u".LeftTo", u"left_to"},
    {u".RightFrom", u"right_from"},
    {u".RightTo", u"right_to"},
    {u".PreDir", u"prefix_dir"},
    {u".StreetName", u"name"},
    {u".StreetType", u"suffix_type"},
    {u".SufDir", u""},
    {u".LeftZone", u"left_zip"},
    {u".RightZone", u"right_zip"},
};

// The streets of the reference data as straight lines, and an address on each that has numbers.
class Streets {
 public:
  explicit Streets(const char* file = "streets.csv.xz")
      : columns_(ReadColumns(file, {"full_name", "prefix_dir", "name", "suffix_type", "left_city",
                                    "left_zip", "left_from", "left_to", "right_from", "right_to",
                                    "wkt", "right_city", "right_zip"})) {
    const uint32_t count = columns_[0].GetCount();
    texts_.reserve(size_t{6} * count);  // the streets point into it
    for (uint32_t row = 0; row < count; ++row) Add(row);
  }
  const std::vector<Street>& all() const { return streets_; }
  const StringArray& requests() const { return requests_; }

 private:
  // `other` is the column of the other side: this one may have no houses.
  const char16_t* Text(uint32_t row, size_t column, size_t other = 0) {
    if (other > 0 && columns_[column][row].empty()) column = other;
    texts_.push_back(ToWide(columns_[column][row]));
    return texts_.back().c_str();
  }
  int32_t Number(uint32_t row, size_t column) const {
    return std::atoi(std::string(columns_[column][row]).c_str());
  }
  void Add(uint32_t row) {
    Street street{Text(row, 0),    Text(row, 1),   Text(row, 2),   Text(row, 3), Number(row, 6),
                  Number(row, 7),  Number(row, 8), Number(row, 9), {},           Text(row, 4, 11),
                  Text(row, 5, 12)};
    const std::string line(columns_[10][row]);
    const size_t last = line.rfind(',');
    if (std::sscanf(line.c_str(), "LINESTRING (%lf %lf", &street.line[0], &street.line[1]) != 2 ||
        last == std::string::npos ||
        std::sscanf(line.c_str() + last + 1, "%lf %lf", &street.line[2], &street.line[3]) != 2) {
      return;
    }
    streets_.push_back(street);
    if (street.left_from > 0) {
      requests_.push_back(
          Format(u"%d %s, %s %s", street.left_from, street.full_name, street.city, street.zip));
    }
  }

  const std::vector<ReferenceColumn> columns_;
  StringArray texts_, requests_;
  std::vector<Street> streets_;
};

}  // namespace Vrel

#endif  // BENCH_REFERENCE_STREETS_H_
