// The columns of a table that hold addresses, for the fields of a locator.
//
//   AddressColumns columns(locator.Get(), input, "in.gpkg/customers", names, {"Street=Address"});
//   geocoding->MatchTable(columns.Table(), columns.List().c_str(), …);
//
// The name of a column ends with what locators and styles know as the name of a part. What stands in front
// of that, as in "BillingCity", has to begin the name of the street's column, too.
#ifndef HOST_ADDRESS_COLUMNS_H_
#define HOST_ADDRESS_COLUMNS_H_

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "library.h"

namespace Host {

struct InputColumn {
  String column;  // of the table
  String name;    // as its owner called it
};

class AddressColumns {
 public:
  // `chosen` has "field=column" for what a field gets in place of the column that is found, or several for
  // one field, which are joined. A column alone is the street, or the whole address where no other one tells
  // the town. A Trouble says what to do when there is no address, or more than one.
  AddressColumns(ILocator* locator, const ComPtr<ITable>& table, const std::string& path,
                 const std::vector<InputColumn>& columns, const std::vector<std::string>& chosen);

  // The given table, or a copy of it in which joined columns are one. The first call makes the copy.
  ITable* Table();
  const String& List() const { return list_; }  // as MatchTable takes it
  // For the user: "Street from Address, City from Town", and which fields have no column.
  std::string Sentence() const;
  // What keeps addresses from being found, such as house numbers like "12-Jan"; else empty. After Table.
  std::string Advice() const;
  StringArray Columns() const;  // all that belong to the address
  String TownColumn() const;    // empty without one

 private:
  struct Part {
    String field, kind;
    StringArray columns = {};  // words of one line
    StringArray lines = {};    // further ones, such as "Address 2"
    bool is_chosen = false;
  };
  struct Reading {      // of a column's name
    StringArray kinds;  // mostly one; "City State Zip" has three
    String front;       // "BILLING"
    size_t rank = 0;    // less for a more usual name
    String column = {}, name = {};
  };
  struct Piece {  // of a joined text
    String column;
    const char16_t* before;  // stands between it and the last one
    bool is_spare = false;   // only for rows without a house and a street before
  };

  void ReadFields(ILocator* locator);
  void AddNames(const String& kind, const StringArray& names);
  void AddNamesOfStyles();
  Reading Read(const String& name) const;

  void Choose(const std::vector<std::string>& chosen);
  void FindFront();
  void FindStreet(Part* street);
  String FindNumbers(const String& street) const;
  void FindPlaces();
  void MakeList();
  bool Belongs(const Reading& reading) const { return front_.starts_with(reading.front); }
  // Those of one kind that belong to the address, the most usual names first.
  std::vector<Reading> Of(const String& kind) const;
  String ColumnOf(const String& kind) const;
  [[noreturn]] void RefuseBoth(const std::vector<Reading>& readings) const;  // of one kind

  Part* PartOf(const String& kind);  // null without one
  bool IsAsked(const Part& part) const { return std::ranges::count(inputs_, part.field) > 0; }
  ComPtr<ITable> WithJoined();

  const std::string path_;
  ComPtr<ITable> table_;
  StringArray inputs_;       // the fields of the locator
  String whole_;             // the last one, when it is for an address in one line, else empty
  std::vector<Part> parts_;  // in the order of an address
  std::map<String, std::pair<String, size_t>> names_;  // folded, with their kinds and ranks
  std::vector<Reading> readings_;
  String front_;                // the name of the street's column, or of a chosen one
  bool is_whole_ = false;       // the column of the street has all
  bool needs_lines_ = false;    // all that the user has named
  bool is_line_ = false;        // asked in one line
  bool knows_no_town_ = false;  // while the table has them
  std::vector<std::pair<String, std::vector<Piece>>> joins_;  // new columns, yet to be made
  String number_;  // the column with house numbers, when the street comes from several
  int64_t odd_numbers_ = 0;
  String odd_number_;  // the first one
  String list_;
};

}  // namespace Host

#endif  // HOST_ADDRESS_COLUMNS_H_
