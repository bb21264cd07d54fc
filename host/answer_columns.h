// Columns that are known by what they hold, whatever they are called and in whichever language: with them, an
// address is found where they say.
#ifndef HOST_ANSWER_COLUMNS_H_
#define HOST_ANSWER_COLUMNS_H_

#include <map>

#include "address_fields.h"

namespace Host {

struct AnswerColumns {
  std::map<String, String> found;  // for each field of the answers the column that says the same
  // Whether most addresses name their town themselves; and whether nothing does, where there are several.
  bool has_town = false, is_in_any_town = false;
};

// Asks for some addresses of a table, without and with each of the columns in question. `kinds` are the fields of
// the answers of which no column is known.
AnswerColumns AskForColumns(ILocator* locator, ITable* table, const AddressFields& without,
                            const std::map<String, AddressFields>& with, const StringArray& kinds);

}  // namespace Host

#endif  // HOST_ANSWER_COLUMNS_H_
