/*
 * Reads the keys of records from one helping cache per field and hands them out as rows. ReadMore
 * fetches a block of each column and interleaves the columns, so that Next only has to move on by
 * one row.
 */
#include "index/writers/record_keys.h"

#include <algorithm>

#include "index/search/gg_data_manager.h"
#include "interfaces/index/structures/dictionary/gg_dictionary.h"

namespace Vrel {

uint32_t GetKeyCount(const BuildContext& build, uint32_t field) {
  CHndl<CGGDictionaryI> keys;
  if (!build.index->GetDictionaryByField(field, &keys)) throw CNotSupportedException();
  return keys->GetWordCount();
}

RecordKeys::RecordKeys(const BuildContext& build, const std::vector<uint32_t>& fields)
    : caches_(fields.size()), record_count_(build.source->count) {
  for (size_t i = 0; i < fields.size(); ++i) {
    if (!build.index->GetHelpingCache(fields[i], &caches_[i]) ||
        caches_[i]->GetCount() != record_count_) {
      throw CNotSupportedException();
    }
  }
}

bool RecordKeys::ReadMore() {
  constexpr uint32_t kAtOnce = 8192;  // records, as many as a block of a cache has
  // Behind the last record this is 0: keys_ becomes empty and next_ 0, so further calls of Next
  // return null again.
  const uint32_t count = std::min(kAtOnce, record_count_ - read_);
  const size_t width = caches_.size();
  column_.resize(count);
  keys_.resize(count * width);
  for (size_t field = 0; field < width; ++field) {
    caches_[field]->GetRange(read_, count, column_.data());
    // With two fields, record 3 of the block has its keys at 6 and 7.
    for (size_t i = 0; i < count; ++i) keys_[i * width + field] = column_[i];
  }
  read_ += count;
  next_ = 0;
  return count > 0;
}

}  // namespace Vrel
