// Which words of a label are searched together: any two, or one alone.
#ifndef BUILD_ENTRY_LISTS_H_
#define BUILD_ENTRY_LISTS_H_

#include <array>
#include <cstdint>
#include <vector>

namespace Vrel {

// List n has one mask for each choice among n words, bit i for word i: the pairs {0,1}, {0,2} …
// {1,2} …, then the single words. Of three words: 3, 5, 6, 1, 2, 4.
using EntryLists = std::array<std::vector<uint64_t>, 32>;

void SortEntryLists(EntryLists* lists);

}  // namespace Vrel

#endif  // BUILD_ENTRY_LISTS_H_
