// The rows of a place-name alias table in memory: which address a popular name stands for.
//
//   LE::PlaceNameAliasIndex aliases;
//   HRESULT hr = aliases.Load(table_name, u"ALIAS", {u"ADDRESS", u"CITY"});
//   std::vector<std::u16string_view> address;
//   if (aliases.Find({u"city hall", u"Ulm"}, &address)) …          // "1 Market Sq", "Ulm"
//
// The rows are sorted by alias, so a look-up is a binary search and a walk through the rows of one
// alias. Letter case never counts. A loaded list may be searched by many threads.
#ifndef STYLES_PLACE_NAME_ALIAS_INDEX_H_
#define STYLES_PLACE_NAME_ALIAS_INDEX_H_

#include <span>
#include <vector>

#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

namespace LE {

class PlaceNameAliasIndex {
 public:
  // Reads the alias and address fields of a table, given by its name object. A field that the table
  // lacks counts as empty, but the alias field is needed as soon as there is a row. A null alias
  // gives E_UNEXPECTED.
  HRESULT Load(IUnknown* table_name, const String& alias_field, const StringArray& address_fields);

  // The address texts, one for each address field, of the one row that has keys[0] as its alias and
  // agrees with the further keys: keys[i] is compared with address field i + 1, numbers without
  // their leading zeros. An empty key agrees with everything, and so does a field that the table
  // lacks. False when no row or more than one agrees, and with more keys than address fields. The
  // texts live as long as the list.
  bool Find(std::span<const String> keys, std::vector<std::u16string_view>* address) const;

 private:
  // The alias of a row for column 0, else an address field.
  std::u16string_view Text(size_t row, size_t column) const;
  void AddText(std::u16string_view text);

  // All texts row by row, one behind the other, and where each begins, with the end of the last.
  String texts_;
  std::vector<size_t> starts_;
  std::vector<bool> has_column_;
  std::vector<size_t> sorted_;  // rows by alias, then in the order of the table
};

}  // namespace LE

}  // namespace Vrel

#endif  // STYLES_PLACE_NAME_ALIAS_INDEX_H_
