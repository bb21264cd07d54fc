// Summarises an opened index for the broker, which sends a request to the locators that know its
// words. The summary is an index of its own, in a folder.
//
//   if (!StoreBrokerIndex(*index, {3, 5}, u" -", folder)) …
//
//   0.ggd       the words of all chosen fields in capitals (dictionary_file.h)
//   0.frqb      uint32 version, uint32 0; how many records each word stands for: a value storage
//   0.lfrq      the same for each of the 65536 units in the words
//   _.cntrs     uint32 version, 1, 0xFFFFFFFF, number of records
//   2.bounds    uint32 version, field of the shapes; double x, y, z, m of all shapes, each from and to;
//               missing when there are no shapes
//
// In memory are the distinct words.
#ifndef INDEX_WRITERS_BROKER_INDEX_H_
#define INDEX_WRITERS_BROKER_INDEX_H_

#include <vector>

#include "interfaces/index/search/gg_data_manager.h"

namespace Vrel {

// Each unit of `separators` parts words. A missing folder is made, one level. False: it failed, as it
// does for a field without a dictionary, and what was written stays. Nobody may reload the index
// meanwhile.
bool StoreBrokerIndex(CGGDataManagerI& index, const std::vector<uint32_t>& fields,
                      std::u16string_view separators, const String& folder);

}  // namespace Vrel

#endif  // INDEX_WRITERS_BROKER_INDEX_H_
