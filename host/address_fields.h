// What a table has for the fields of a locator's requests, where one field may take several columns.
//
//   AddressFields fields(table, {u"Street", u"City"});
//   fields.Add(u"Street", {.column = u"House No", .is_number = true});
//   fields.Add(u"Street", {.column = u"Street"});
//   geocoding->MatchTable(fields.Table(), fields.List().c_str(), …);
#ifndef HOST_ADDRESS_FIELDS_H_
#define HOST_ADDRESS_FIELDS_H_

#include <memory>
#include <vector>

#include "columns.h"
#include "library.h"

namespace Host {

class AddressFields {
 public:
  struct Piece {
    String column;
    const char16_t* before = u" ";  // stands between it and the last one
    bool is_spare = false;          // only for rows without a house and a street before
    bool is_number = false;  // of a house: left out where a spreadsheet has made a date of it
  };

  AddressFields() = default;
  AddressFields(const ComPtr<ITable>& table, const StringArray& names);
  void Add(const String& field, const Piece& piece);  // once for each column

  // The given table, with a further column for joined ones.
  ITable* Table();
  String List() const;  // as MatchTable takes it
  // About rows of that table whose house number a spreadsheet has changed, once they are read; empty without any.
  std::string TellSpoiltNumbers() const;

  StringArray Columns(const String& field) const;

 private:
  struct Field {
    String name, column = {};
    std::vector<Piece> pieces = {};

    bool IsJoined() const { return pieces.size() > 1; }
    String TextOf(const StringArray& texts) const;  // of the pieces
  };

  ComPtr<ITable> table_;
  std::vector<Field> fields_;
  std::shared_ptr<CellsAlike> spoilt_ = std::make_shared<CellsAlike>();  // house numbers
};

}  // namespace Host

#endif  // HOST_ADDRESS_FIELDS_H_
