#include "index/structures/relationship/gg_l2_dictionary.h"

#include <algorithm>
#include <iterator>
#include <mutex>
#include <numeric>

#include "platform/system/process.h"

namespace Vrel {

// ---- MissingKeys -------------------------------------------------------------------------------

MissingKeys::MissingKeys(const CGGMDArray& array) : dimension_count_(array.GetDimensionCount()) {
  constexpr uint32_t kPrimes[] = {12503,   25013,   48017,   96001,   325001,  625007,
                                  1000003, 1200007, 1500007, 1700021, 2500009, 3000017};
  place_count_ = *std::lower_bound(kPrimes, std::end(kPrimes) - 1, array.GetFirstCount());
  keys_.resize(size_t{place_count_} * dimension_count_, array.GetFirstCount());
}

bool MissingKeys::Contains(const uint32_t* key) {
  const size_t place = FindPlace(key);
  std::lock_guard guard(lock_);
  return std::equal(key, key + dimension_count_, &keys_[place]);
}

void MissingKeys::Add(const uint32_t* key) {
  const size_t place = FindPlace(key);
  std::lock_guard guard(lock_);
  std::copy_n(key, dimension_count_, &keys_[place]);
}

size_t MissingKeys::FindPlace(const uint32_t* key) const {
  uint64_t hash = 1;
  for (uint32_t i = 0; i < dimension_count_; ++i) {
    hash = std::max(key[i], 1u) * hash % place_count_;
  }
  return hash * dimension_count_;
}

// ---- CGGL2Dictionary ---------------------------------------------------------------------------

void CGGL2Dictionary::Load(const CHndl<IStreamAdapter>& stream, bool use_cache, uint32_t threads) {
  ComponentReader in(stream);
  in.Read<uint32_t>();
  header_word_ = in.Read<uint32_t>();
  fields_ = in.ReadList<uint32_t>(in.Read<uint32_t>());
  array_.emplace(OpenValues<uint32_t>(stream, in.Tell()));
  // Callers give keys of as many components as there are fields.
  if (array_->GetDimensionCount() != fields_.size()) throw CArchiveException();
  if (use_cache) {
    missing_ = std::make_unique<MissingKeys>(*array_);
    fixed_memory_ = missing_->GetMemory();
  }
  threads = std::min({threads, ProcessorCount(), kMostThreads});
  if (stream->IsMapped() && threads > 1) pool_ = std::make_unique<CGGMDArraySearchPool>(threads);
}

bool CGGL2Dictionary::Find(const uint32_t* key, std::vector<uint32_t>* ids) {
  const size_t before = ids->size();
  Search(key, ids);
  return ids->size() > before;
}

void CGGL2Dictionary::Search(const uint32_t* key, std::vector<uint32_t>* ids) {
  const uint32_t dimension_count = array_->GetDimensionCount();
  const uint32_t first_count = array_->GetFirstCount();
  const bool any_first = key[0] == kNoId;
  if (!any_first && key[0] >= first_count) return;
  if (missing_ && missing_->Contains(key)) return;

  const size_t before = ids->size();
  if (std::find(key, key + dimension_count, kNoId) == key + dimension_count) {
    if (uint32_t id; array_->Lookup(key, &id)) ids->push_back(id);
  } else if (!any_first) {
    SearchPart(key, key[0], key[0] + 1, ids);
  } else if (!SearchShared(key, ids)) {
    SearchPart(key, 0, first_count, ids);
  }
  if (missing_ && ids->size() == before) missing_->Add(key);
}

void CGGL2Dictionary::SearchPart(const uint32_t* key, uint32_t begin, uint32_t end,
                                 std::vector<uint32_t>* ids) {
  for (KeyWalk walk(*array_, key, begin, end); walk.Next();) {
    const size_t size = ids->size();
    ids->resize(size + walk.GetCount());
    std::iota(ids->begin() + size, ids->end(), walk.GetFirstId());
  }
}

bool CGGL2Dictionary::SearchShared(const uint32_t* key, std::vector<uint32_t>* ids) {
  const uint32_t dimension_count = array_->GetDimensionCount();
  const auto is_given = [](uint32_t component) { return component != kNoId; };
  if (!pool_ || std::any_of(key, key + dimension_count / 2, is_given)) return false;
  const uint64_t first_count = array_->GetFirstCount();
  const bool any_second = dimension_count > 2 && key[1] == kNoId;
  if ((any_second ? array_->GetSize() / 8 : first_count) < kFewestShared) return false;

  // Some parts have more keys than others, so there are many more parts than threads.
  std::vector<std::vector<uint32_t>> parts(std::min<uint64_t>(first_count, 2 * kMostThreads));
  const auto begin = [&](uint64_t part) {
    return static_cast<uint32_t>(first_count * part / parts.size());
  };
  const auto search = [&](uint32_t i) { SearchPart(key, begin(i), begin(i + 1), &parts[i]); };
  if (!pool_->Run(static_cast<uint32_t>(parts.size()), search)) return false;
  for (const auto& part : parts) ids->insert(ids->end(), part.begin(), part.end());
  return true;
}

// ---- Enumeration -------------------------------------------------------------------------------

uint32_t CGGL2Dictionary::ResetEnumeration() {
  walk_.reset();
  return array_->GetFirstCount();
}

bool CGGL2Dictionary::NextKey(uint32_t* id, const uint32_t** key) {
  if (!walk_) {
    any_.assign(fields_.size(), kNoId);
    key_ = any_;
    next_ = 0;
    walk_.emplace(*array_, any_.data(), 0, array_->GetFirstCount());
  }
  if (next_ == walk_->GetCount()) {
    next_ = 0;
    if (!walk_->Next()) return false;
  }
  walk_->GetKey(next_, key_.data());
  *id = walk_->GetFirstId() + next_++;
  *key = key_.data();
  return true;
}

}  // namespace Vrel
