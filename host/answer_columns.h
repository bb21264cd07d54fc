// Columns that are known by what they hold, whatever they are called and in whichever language: the first
// answers to a table's addresses repeat it.
#ifndef HOST_ANSWER_COLUMNS_H_
#define HOST_ANSWER_COLUMNS_H_

#include <map>

#include "address_fields.h"

namespace Host {

// For each field of the answers the column, if any, that has what they say and the requests did not.
std::map<String, String> ColumnsInAnswers(ILocator* locator, ITable* table,
                                          const AddressFields& requests, const StringArray& answers,
                                          const StringArray& columns);

}  // namespace Host

#endif  // HOST_ANSWER_COLUMNS_H_
