// Which columns of a table hold the parts of an address: for requests and for styles.
//
//   const auto read = [&](const String& name) { return known.Read(name); };
//   AddressColumns columns(sample, "town.gpkg/houses", command, names, read, {kStreet});
//   columns.FindAddress();
//   columns.ColumnOf(kCity)    // "Town"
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

#include <functional>
#include <map>
#include <vector>

#include "column_names.h"
#include "columns.h"
#include "library.h"
#include "table_sample.h"

namespace Host {

struct InputColumn {
  String column;  // of the table
  String name;    // as its owner called it
};

// Throws a Trouble with a command that the user ends with one of these columns.
[[noreturn]] void AskWhich(const std::string& path, const String& kind, const StringArray& columns,
                           const std::string& command);

class AddressColumns {
 public:
  using Reader = std::function<NameReading(const String& name)>;
  // The user ends `command` with the name of a column where nobody else can choose it. Each address has one of the
  // `heads`: the first of these kinds that the table has. Where house numbers are wanted `apart`, a column with both them
  // and the streets is none.
  AddressColumns(const TableSample& sample, const std::string& path, const std::string& command,
                 const std::vector<InputColumn>& columns, const Reader& read,
                 const StringArray& heads, bool apart = false);

  // As the user says: a column is of this kind, or of none.
  void Take(const String& column, const String& kind);
  // A column of the address that is meant. False where an earlier one was of another address.
  bool TakeAddressOf(const String& column);
  // The only one, where the user has named none. Throws a Trouble where there may be several.
  void FindAddress();

  const String& Head() const { return head_; }
  bool HasStreet() const { return address_.Is(kStreet); }
  // Of the address; empty without one.
  String ColumnOf(const String& kind) const;
  String Counter() const;    // its number, where that may count anything by its name
  String OtherTown() const;  // the first one by its name, of any address

 private:
  struct Column : NameReading {
    String column, name;  // of the table, and folded as its owner called it
    bool IsPlain() const { return owner.empty() && rank != String::npos; }  // as "City"
  };

  void FindStreets();
  void TakeForStreet(Column* column);
  Column* Find(const String& column);
  bool Holds(const Column& column, const TableSample::Condition& condition,
             double share = 0.5) const;
  bool IsMisnamed(const Column& column) const;
  bool LooksLikeStreet(const Column& column) const;
  bool IsTogether(const Column& street) const {  // with its numbers, where they are wanted apart
    return apart_ && sample_.HoldsNumbersAndStreets(street.column);
  }
  bool HasHouses(const Column& street) const;  // by itself or with a column of numbers
  // By the part that each holds; those that have none are empty.
  std::map<String, String> WordsOf(const Column& street) const;
  static bool AreAlike(const Column& one, const Column& other);
  bool HasOwn(const Column& head, const String& kind) const;  // by its name
  bool IsHead(const Column& column) const { return IsIn(column.kinds, head_); }
  const Column* HeadOf(const Column& column) const;
  // The one of a kind that belongs to an address, by the most usual name; empty without any.
  String ColumnOf(const String& kind, const Column& head) const;
  [[noreturn]] void AskForStreetOf(const Column& column) const;

  const std::string path_, command_;
  const TableSample& sample_;
  const bool apart_;
  std::vector<Column> columns_;
  String head_ = kStreet;
  Column address_;  // its head
};

}  // namespace Host

#endif  // HOST_ADDRESS_COLUMNS_H_
