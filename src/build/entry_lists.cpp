#include "build/entry_lists.h"

#include <cstddef>

namespace Vrel {

void SortEntryLists(EntryLists* lists) {
  for (std::size_t words = 0; words < lists->size(); ++words) {
    std::vector<uint64_t>& list = (*lists)[words];
    list.clear();
    list.reserve(words * (words + 1) / 2);
    for (std::size_t i = 0; i < words; ++i) {
      for (std::size_t j = i + 1; j < words; ++j)
        list.push_back(uint64_t{1} << i | uint64_t{1} << j);
    }
    for (std::size_t i = 0; i < words; ++i) list.push_back(uint64_t{1} << i);
  }
}

}  // namespace Vrel
