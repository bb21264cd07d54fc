// Columns that are known by what they hold, whatever they are called and in whichever language: with them, an
// address is found where they say.
#ifndef HOST_ANSWER_COLUMNS_H_
#define HOST_ANSWER_COLUMNS_H_

#include <map>

#include "address_fields.h"
#include "table_sample.h"

namespace Host {

// Whether no service on the web is asked, which may count requests.
bool IsLocal(const ComPtr<ILocator>& locator);

// For each of these fields of the answers the column that says the same, if there is one. `requests` has the columns
// in question, and what to ask with each of them.
std::map<String, String> ColumnsByAnswers(ILocator* locator, const TableSample& table,
                                          const std::map<String, AddressFields>& requests,
                                          const StringArray& fields);

}  // namespace Host

#endif  // HOST_ANSWER_COLUMNS_H_
