// Conditions on the words of a suggestions index, asked for one word after the other.
//
//   CategoryFilter categories(lists, accepted);                 // either may be null
//   …
//   if (categories.IsActive() && !categories.Accepts(word)) continue;
#ifndef INDEX_STRUCTURES_PROXIMITY_RECORD_FILTERS_H_
#define INDEX_STRUCTURES_PROXIMITY_RECORD_FILTERS_H_

#include <cstdint>
#include <set>
#include <vector>

#include "index/structures/relationship/flat_relationship.h"
#include "interfaces/index/search/search_strategy.h"
#include "interfaces/index/structures/dictionary/gg_dictionary.h"
#include "storage/streams/stream_array.h"

namespace Vrel {

// Words of which one category code is accepted.
class CategoryFilter {
 public:
  // `lists` has the codes of each word and must outlive the filter.
  CategoryFilter(const StreamCellArray* lists, const std::set<uint16_t>* accepted);

  bool IsActive() const { return !accepted_.empty(); }
  bool Accepts(uint32_t word) const;  // throws for a word beyond the lists

 private:
  const StreamCellArray* lists_;
  std::vector<uint16_t> accepted_;  // ascending; empty without lists
};

// Words that belong to one of the accepted ids: those of the countries that a request wants. For
// one thread at a time.
struct RecordIdFilter {
  bool enabled = false;              // the index has what follows
  CHndl<CGGDictionaryI> dictionary;  // from a text to its id, for whoever fills `accepted`
  CHndl<CGGSearchStrategyI> strategy;
  CHndl<CFlatRelationship> ids_of_words;
  std::vector<uint32_t> accepted;  // ascending; set for each request

  bool IsActive() const { return enabled && !accepted.empty(); }
  bool Accepts(uint32_t word);

 private:
  std::vector<uint32_t> ids_;  // of the last word: keeps its memory
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_PROXIMITY_RECORD_FILTERS_H_
