// Finds columns by their names as a person would: "House No" and "HOUSE_NO" are the column
// "house_no", and so is the beginning of a longer name that a Shapefile has cut to ten letters.
//
//   for (const String& column : ColumnsLike(table.Get(), {u"house_no", u"house_number"})) …
#ifndef HOST_COLUMNS_H_
#define HOST_COLUMNS_H_

#include "library.h"

namespace Host {

// In the order of the table. Cut names count only when there is no whole one.
StringArray ColumnsLike(ITable* table, const StringArray& names);

// The names that locators give to the same part of an address, as Zip and Postal: this one among them.
StringArray NamesLike(const String& field);
bool MeanTheSame(const String& field, const String& other);

// The names of all columns but the shape and the identifier, for messages.
std::string ListColumns(ITable* table);

}  // namespace Host

#endif  // HOST_COLUMNS_H_
