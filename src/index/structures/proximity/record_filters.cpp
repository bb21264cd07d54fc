/*
 * Tests a word's category codes or ids against accepted values kept in ascending order; callers
 * ask IsActive first, since an inactive RecordIdFilter refuses every word.
 */
#include "index/structures/proximity/record_filters.h"

#include <algorithm>

namespace Vrel {

CategoryFilter::CategoryFilter(const StreamCellArray* lists, const std::set<uint16_t>* accepted)
    : lists_(lists) {
  if (lists && accepted && lists->GetCount() > 0) {
    accepted_.assign(accepted->begin(), accepted->end());
  }
}

// Needs an active filter: only then is lists_ known to be there.
bool CategoryFilter::Accepts(uint32_t word) const {
  const PackedValues<uint16_t> codes = (*lists_)[word];
  for (uint64_t i = 0; i < codes.GetCount(); ++i) {
    if (std::binary_search(accepted_.begin(), accepted_.end(), codes[i])) return true;
  }
  return false;
}

bool RecordIdFilter::Accepts(uint32_t word) {
  if (!IsActive() || !ids_of_words) return false;
  ids_of_words->GetIds(word, &ids_);
  // Both ascend.
  auto wanted = accepted.begin();
  for (uint32_t id : ids_) {
    // With 3 and 8 accepted and ids 5 and 8, 3 is passed over and 8 matches.
    while (*wanted < id) {
      if (++wanted == accepted.end()) return false;
    }
    if (*wanted == id) return true;
  }
  return false;
}

}  // namespace Vrel
