// The columns of a table that hold addresses, for the fields of a locator.
//
//   AddressColumns columns(locator.Get(), input, "in.gpkg/customers", {"Street=Address", "City=Town"});
//   geocoding->MatchTable(columns.Table(), columns.List().c_str(), …);
#ifndef HOST_ADDRESS_COLUMNS_H_
#define HOST_ADDRESS_COLUMNS_H_

#include <vector>

#include "library.h"

namespace Host {

struct JoinedColumns {
  String name;  // of the column to make of them
  StringArray columns;
};

class AddressColumns {
 public:
  // `chosen` has columns with whole addresses, or "field=column". A field of several columns gets
  // their texts with blanks between them. Without any, the usual names are looked for, and a
  // Trouble says what to do when there are none.
  AddressColumns(ILocator* locator, const ComPtr<ITable>& table, const std::string& path,
                 const std::vector<std::string>& chosen);

  // The given table, or a copy of it in which joined columns are one. The first call makes the copy.
  ITable* Table();
  const String& List() const { return list_; }  // as MatchTable takes it
  // For the user: "Street from Address, City from Town".
  std::string Sentence() const;
  // What to do where the streets seem to have no house numbers, else empty.
  std::string Advice();

 private:
  struct Part {
    String field;
    StringArray names, columns;  // that tables usually have; that this one has
  };

  void ReadFields(ILocator* locator);
  void Choose(const std::vector<std::string>& chosen);
  void Find();
  bool TakeWhole();
  bool TakeParts();
  bool HasTown();                        // or a postal code
  std::vector<Part>::iterator Street();  // the end without such a field
  std::vector<Part>::iterator PartsEnd() { return parts_.end() - (has_whole_ ? 1 : 0); }
  Part* PartOf(const std::string& field);  // a Trouble without one
  std::string FieldNames() const;

  const std::string path_;
  ComPtr<ITable> table_;
  std::vector<Part> parts_;           // one for each field, then one for a whole address
  std::vector<JoinedColumns> joins_;  // yet to be made
  bool has_whole_ = false;            // else the first field takes whole addresses
  String list_;
};

}  // namespace Host

#endif  // HOST_ADDRESS_COLUMNS_H_
