// Which columns of a table hold the parts of an address: for the fields of a locator's requests, and for the roles of a
// style.
//
//   AddressColumns columns(locator.Get(), input, "in.gpkg/customers", {"Street=Address"}, command);
//   geocoding->MatchTable(columns.Table(), columns.List().c_str(), …);
//
// Three things tell them:
// - The words of their names (column_names.h).
// - What they hold: "12 Elm St" is an address whatever its column is called, and an e-mail address is none.
// - What belongs together. Each address has a head, mostly its street. The other columns of it have common words in their
//   names: what "BillingCity" has besides "City" begins or ends the name of the street's column. A plain "City" belongs
//   to the street that it stands behind.
// Where more than one head is left, or a town or house numbers that belong to none, the user is asked which address is
// meant.
#ifndef HOST_ADDRESS_COLUMNS_H_
#define HOST_ADDRESS_COLUMNS_H_

#include <map>
#include <vector>

#include "column_names.h"
#include "columns.h"
#include "library.h"

namespace Host {

class AddressColumns {
 public:
  // `chosen` has "field=column" for what a field gets in place of the column that is found, or several for one
  // field, which are joined. A column alone says which address is meant: it is the street, or the whole address
  // where no other one tells the town, unless its name says that it is something else. When there is no address, or
  // more than one, a Trouble shows the user's command with what to add.
  AddressColumns(ILocator* locator, const ComPtr<ITable>& table, const std::string& path,
                 const std::vector<std::string>& chosen, const Command& command);

  struct Role {
    String name, kind;  // such as "line_state" and kState
    StringArray usual;  // names of columns that play it
  };
  // Here each column plays one role, and house numbers have a column of their own. The head is the street, or the first role where none is one.
  AddressColumns(const std::vector<Role>& roles, const ComPtr<ITable>& table,
                 const std::string& path, const std::vector<std::string>& chosen,
                 const Command& command);

  ITable* Table();      // with a further column for joined ones
  String List() const;  // as MatchTable takes it
  // Prints "Street from Address, City from Town", which fields have no column, and what keeps addresses from being found.
  void Tell() const;
  // The last of these for house numbers such as "12-Jan", once the rows are matched; empty without any.
  std::string TellSpoiltNumbers() const { return spoilt_.rows == 0 ? "" : TellOddNumbers(spoilt_); }
  // All that belong to the address: those that tell the town or its code, or the others.
  StringArray Columns(bool of_places) const;
  String ColumnFor(const String& field) const;  // empty without one
  String OtherTown() const;                     // the first one by its name, of any address

 private:
  struct Piece {
    String column, kind;
    const char16_t* before = u", ";  // stands between it and the last one
    bool is_spare = false;           // only for rows without a house and a street before
    bool is_number = false;  // of a house: left out where a spreadsheet has made a date of it
  };
  struct Field {
    String name;              // of requests, or of a role
    StringArray kinds = {};   // of columns that go there
    bool is_line = false;     // takes whole addresses, and what there is no other field for
    KnownNames names = {};    // of columns that play a role
    StringArray chosen = {};  // by the user
    std::vector<Piece> pieces = {};
    String column = {};  // of Table()
  };
  struct Column : NameReading {
    String column, name;  // of the table, and folded
    bool IsPlain() const { return owner.empty() && rank != String::npos; }  // as "City"
  };

  void ReadFields(ILocator* locator);
  void ReadColumns(const StringArray& heads);
  NameReading Read(const String& name) const;
  bool Holds(const Column& column, const TableSample::Condition& condition,
             double share = 0.5) const;
  bool IsMisnamed(const Column& column) const;

  void FindStreets();
  bool LooksLikeStreet(const Column& column) const;
  bool HasHouses(const Column& street) const;    // by itself or with a column of numbers
  bool IsTogether(const Column& street) const {  // with its numbers, where they are wanted apart
    return for_roles_ && sample_.HoldsNumbersAndStreets(street.column);
  }
  // By the part that each holds; those that have none are empty.
  std::map<String, String> WordsOf(const Column& street) const;
  static bool AreAlike(const Column& one, const Column& other);
  bool HasOwn(const Column& head, const String& kind) const;  // by its name
  bool IsHead(const Column& column) const { return IsIn(column.kinds, head_); }
  const Column* HeadOf(const Column& column) const;
  // The one of a kind that belongs to an address, by the most usual name; empty without any.
  String ColumnOf(const String& kind, const Column& head) const;
  String ColumnOf(const String& kind) const;  // of the address that is meant

  void Choose(const std::vector<std::string>& chosen);
  void TakeFor(const String& field, Column* column);
  void TakeForStreet(Column* column);
  void FindAddress();
  Command CommandFor(const String& kind) const;
  [[noreturn]] void AskWhich(const String& kind, const StringArray& columns) const;
  [[noreturn]] void AskForStreetOf(const Column& column) const;

  void FillFields();
  void CheckCounters(ILocator* locator);
  bool FindsHouses(ILocator* locator);  // in some of the rows
  std::vector<Piece> PiecesFor(const Field& field) const;
  static bool Add(const Piece& piece, std::vector<Piece>* pieces);
  static StringArray NamesOf(const std::vector<Piece>& pieces);
  const Field* FieldFor(const String& kind) const;  // null without one
  std::string ListFields() const;

  const std::string path_;
  const Command command_;
  const ComPtr<ITable> table_;
  const TableSample sample_;
  const bool for_roles_;
  KnownNames known_;
  std::vector<Field> fields_;
  std::vector<Column> columns_;
  // Of which each address has one: the street, or the town or code where the locator or the table has no streets.
  String head_ = kStreet;
  Column address_;        // its head
  bool is_line_ = false;  // asked in one line
  ComPtr<ITable> joined_;
  CellsAlike spoilt_;  // house numbers
};

}  // namespace Host

#endif  // HOST_ADDRESS_COLUMNS_H_
