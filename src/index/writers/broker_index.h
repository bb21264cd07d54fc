// Writes down which words an opened index knows, and how many records have each. A broker sends a
// request to the locators that know its words.
//
//   StoreBrokerIndex(*index, {3, 5}, JoinPath(data, u"Freq/Town"));
//
// The folder gets an index of its own:
//
//   0.ggd                     the words of all chosen fields, in capitals (dictionary_file.h)
//   0.frqb, 0.lfrq            uint32 version, 0; how many records each word stands for, at least 1,
//                             and how often each of the 65536 units stands in them: value storages
//                             of uint32
//   _.cntrs                   uint32 version, 1, 0xFFFFFFFF, number of records
//   2.bounds                  uint32 version, field of the shapes; double x, y, z, m of all shapes,
//                             each from and to; missing when there are no shapes
//   *.txt                     the frequencies for people, in UTF-16
#ifndef INDEX_WRITERS_BROKER_INDEX_H_
#define INDEX_WRITERS_BROKER_INDEX_H_

#include <vector>

#include "index/search/gg_data_manager.h"

namespace Vrel {

// Makes the last folder of the path when it is missing. Throws for a field without a dictionary;
// what was written before a failure stays.
void StoreBrokerIndex(CGGDataManager& index, const std::vector<uint32_t>& fields,
                      const String& folder);

}  // namespace Vrel

#endif  // INDEX_WRITERS_BROKER_INDEX_H_
