// The columns of a table for the fields of a locator.
//
//   RequestColumns columns(locator.Get(), input, "in.gpkg/customers", names, {"Street=Address"}, command);
//   geocoding->MatchTable(columns.Table(), columns.List().c_str(), …);
#ifndef HOST_REQUEST_COLUMNS_H_
#define HOST_REQUEST_COLUMNS_H_

#include <vector>

#include "address_columns.h"

namespace Host {

class RequestColumns {
 public:
  // `chosen` has "field=column" for what a field gets in place of the column that is found, or several for one
  // field, which are joined. A column alone says which address is meant: it is the street, or the whole address
  // where no other one tells the town, unless its name says that it is something else. When there is no address, or
  // more than one, a Trouble shows the user's command with what to add.
  RequestColumns(ILocator* locator, const ComPtr<ITable>& table, const std::string& path,
                 const std::vector<InputColumn>& columns, const std::vector<std::string>& chosen,
                 const std::string& command);

  ITable* Table();      // with a further column for joined ones
  String List() const;  // as MatchTable takes it
  // For the user: "Street from Address, City from Town", which fields have no column, and what keeps addresses from
  // being found.
  std::vector<Remark> Tell() const;
  // The same of house numbers such as "12-Jan", once the rows are matched; empty without any.
  std::string TellSpoiltNumbers() const { return spoilt_.rows == 0 ? "" : TellOddNumbers(spoilt_); }
  // All that belong to the address: those that tell the town or its code, or the others.
  StringArray Columns(bool of_places) const;
  String OtherTown() const { return address_.OtherTown(); }

 private:
  struct Piece {
    String column, kind;
    const char16_t* before = u", ";  // stands between it and the last one
    bool is_spare = false;           // only for rows without a house and a street before
    bool is_number = false;  // of a house: left out where a spreadsheet has made a date of it
  };
  struct Field {
    String name;              // of requests
    StringArray kinds = {};   // of columns that go there
    bool is_line = false;     // takes whole addresses, and what there is no other field for
    StringArray chosen = {};  // by the user
    std::vector<Piece> pieces = {};
    String column = {};  // of Table()
  };

  KnownNames ReadFields(ILocator* locator);
  void Choose(const std::vector<InputColumn>& columns, const std::vector<std::string>& chosen);
  void FillFields();
  void CheckCounter(ILocator* locator);
  static bool Add(const Piece& piece, std::vector<Piece>* pieces);
  std::vector<Piece> PiecesFor(const Field& field) const;
  static StringArray NamesOf(const std::vector<Piece>& pieces);
  bool HasNumbers(const String& column) const;
  const Field* FieldFor(const String& kind) const;  // null without one
  std::string ListFields() const;

  const std::string path_;
  const ComPtr<ITable> table_;
  const bool knows_streets_;  // and not only towns or codes
  std::vector<Field> fields_;
  const TableSample sample_;
  AddressColumns address_;
  bool is_line_ = false;  // asked in one line
  ComPtr<ITable> joined_;
  CellsAlike spoilt_;  // house numbers
};

}  // namespace Host

#endif  // HOST_REQUEST_COLUMNS_H_
