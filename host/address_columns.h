// The columns of a table that hold addresses, for the fields of a locator.
//
//   AddressColumns columns(locator.Get(), input, "in.gpkg/customers", names, {"Street=Address"});
//   geocoding->MatchTable(columns.Table(), columns.List().c_str(), …);
//
// They are known by their names (address_names.h). What stands in front of "City" in "BillingCity" has to
// begin the name of the street's column, too. Where a name says nothing, it is what the column holds. What
// neither tells is asked.
#ifndef HOST_ADDRESS_COLUMNS_H_
#define HOST_ADDRESS_COLUMNS_H_

#include <algorithm>
#include <vector>

#include "address_fields.h"
#include "address_names.h"
#include "library.h"
#include "table_sample.h"

namespace Host {

struct InputColumn {
  String column;  // of the table
  String name;    // as its owner called it
};

class AddressColumns {
 public:
  // `chosen` has "field=column" for what a field gets in place of the column that is found, or several for
  // one field, which are joined. A column alone is the street, or the whole address where no other one tells
  // the town. When there is no address, or more than one, a Trouble shows the user's command with what to add.
  AddressColumns(ILocator* locator, const ComPtr<ITable>& table, const std::string& path,
                 const std::vector<InputColumn>& columns, const std::vector<std::string>& chosen,
                 const std::string& command);

  ITable* Table() { return fields_.Table(); }     // with a further column for joined ones
  String List() const { return fields_.List(); }  // as MatchTable takes it
  // For the user: "Street from Address, City from Town", and which fields have no column.
  std::vector<std::string> Sentences() const;
  // What keeps addresses from being found; else empty.
  Remark Advice() const;
  // The same of house numbers such as "12-Jan", once the rows are matched.
  std::string TellSpoiltNumbers() const { return fields_.TellSpoiltNumbers(); }
  StringArray Columns() const;       // all that belong to the address
  String TownColumn() const;         // empty without one
  StringArray PlaceColumns() const;  // which tell the town or its code

 private:
  struct Part {
    String field, kind;
    std::vector<AddressFields::Piece> pieces = {};
    bool is_chosen = false;
  };
  struct Column : NameReading {
    String column, name;  // of the table, and folded as its owner called it
    bool IsUnnamed() const { return front == name; }  // an address by what it holds
  };

  void ReadFields(ILocator* locator, KnownNames* names);
  void FindAddresses();
  void Choose(const std::vector<InputColumn>& columns, const std::vector<std::string>& chosen);
  void FindNumbers();
  void FindFront();
  void FindNeighbours(const KnownNames& known);
  void FindStreet(Part* street);
  void FindPlaces();
  void FillFields();

  bool Belongs(const Column& column) const { return front_.starts_with(column.front); }
  // The one of a kind that belongs to the address, by the most usual name.
  String ColumnOf(const String& kind) const;
  String NumbersOf(const String& kind) const;  // the same if it has any
  [[noreturn]] void RefuseBoth(const std::vector<Column>& candidates) const;  // of one kind
  [[noreturn]] void RefuseAll() const;
  bool IsTold(const Column& column) const;      // whether another one has the same addresses
  bool HasHouses(const Column& street) const;   // by itself or with a column of numbers
  Column* NumbersBeside(const Column& street);  // null without any

  Part* PartOf(const String& kind);  // null without one
  bool IsAsked(const Part& part) const { return std::ranges::count(inputs_, part.field) > 0; }

  const std::string path_, command_;
  const ComPtr<ITable> table_;
  const TableSample sample_;
  StringArray inputs_;       // the fields of the locator
  String whole_;             // the last one, when it is for an address in one line, else empty
  std::vector<Part> parts_;  // in the order of an address
  std::vector<Column> columns_;
  StringArray numbers_beside_;  // columns that are house numbers by their place alone
  String front_;                // the name of the street's column, or of a chosen one
  bool is_line_ = false;        // asked in one line
  AddressFields fields_;
};

}  // namespace Host

#endif  // HOST_ADDRESS_COLUMNS_H_
