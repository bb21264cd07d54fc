#include "index/search/gg_search.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "module/diag/search_clock.h"
#include "platform/com/com_object.h"

namespace Vrel {

namespace {

// The candidates that are among `others`, best first.
std::vector<KeyCandidate> Intersect(std::vector<KeyCandidate> candidates,
                                    std::vector<KeyCandidate> others) {
  std::ranges::sort(others, {}, &KeyCandidate::id);
  std::erase_if(candidates, [&](const KeyCandidate& candidate) {
    return !std::ranges::binary_search(others, candidate.id, {}, &KeyCandidate::id);
  });
  std::ranges::stable_sort(candidates, std::greater(), &KeyCandidate::score);
  return candidates;
}

}  // namespace

// ---- Results -----------------------------------------------------------------------------------

void CGGSearchResult::Clear() {
  ids_.clear();
  set_.Reset();
  next_ = 0;
}

void CGGSearchResult::Reset(const XYExtent* extent) {
  next_ = 0;
  if (set_) set_->Reset(extent);
}

bool CGGSearchResult::Next(uint32_t* id) {
  if (set_) return set_->Next(id);
  if (next_ == ids_.size()) return false;
  *id = ids_[next_++];
  return true;
}

// ---- The object --------------------------------------------------------------------------------

CGGSearch::CGGSearch(CGGDataManager& index) : rows_(MakeEngineObject<CGGResultRecordAssembler>()) {
  if (!rows_->Init(index)) throw StatusError{E_FAIL};  // it has no stored values
  for (uint32_t i = 0; i < index.GetRelationshipCount(); ++i) {
    Path path;
    if (!index.GetRelationship(i, &path.records)) throw CNotSupportedException();
    for (uint32_t j = 0; j < path.records->GetFieldCount(); ++j) {
      path.fields.push_back(path.records->GetField(j));
    }
    if (path.fields.size() > 1) index.GetL2DictionaryByFields(path.fields, &path.keys);
    paths_.push_back(std::move(path));
  }
}

CHndl<CGGSearch> CGGSearch::HandOut(const CHndl<CGGDataManager>& index, SearchClock* clock) {
  index_ = index;
  clock_ = clock;
  return CHndl<CGGSearch>(this);
}

void CGGSearch::Release() {
  if (reference_count_.fetch_sub(1, std::memory_order_acq_rel) != 1) return;
  conditions_.clear();
  result_.Reset();
  rows_->SetResult({}, nullptr);
  // The index may go with this reference, and the search with it.
  const CHndl<CGGDataManager> index = std::exchange(index_, {});
  index->ReturnSearch(this);
}

// ---- The request -------------------------------------------------------------------------------

void CGGSearch::Reset() {
  conditions_.clear();
  has_location_ = false;
  threshold_ = -1;
  is_prepared_ = false;
  result_ = MakeEngineObject<CGGSearchResult>();  // someone may still read the one before
}

void CGGSearch::SetLocation(double x, double y) {
  threshold_ = -1;
  has_location_ = true;
  x_ = x;
  y_ = y;
}

bool CGGSearch::AddCondition(std::span<const CGGSDHit> keys, uint32_t field) {
  std::vector<KeyCandidate> candidates;
  for (const CGGSDHit& key : keys) candidates.push_back({key.id, key.score});
  const auto condition = std::ranges::find(conditions_, field, &SearchCondition::field);
  if (condition == conditions_.end()) {
    conditions_.push_back({field, std::move(candidates)});
  } else {
    candidates = Intersect(condition->candidates, std::move(candidates));
    if (candidates.empty()) return false;
    condition->candidates = std::move(candidates);
  }
  is_prepared_ = false;
  return true;
}

void CGGSearch::SetWeights(const double* weights, uint32_t count) {
  for (uint32_t i = 0; i < std::min<size_t>(count, conditions_.size()); ++i) {
    conditions_[i].weight = weights[i];
  }
  if (is_prepared_) combinations_.Weigh();
}

// ---- Choosing an index -------------------------------------------------------------------------

bool CGGSearch::Prepare() {
  pending_keys_.clear();
  next_key_ = 0;
  is_prepared_ = true;
  path_ = ChoosePath();
  only_ = kNoId;
  if (path_ && path_->fields.size() == 1) {
    const auto condition =
        std::ranges::find(conditions_, path_->fields[0], &SearchCondition::field);
    only_ = static_cast<uint32_t>(condition - conditions_.begin());
  } else if (path_ && !FindComponents()) {
    path_ = nullptr;
  }
  combinations_.Start(&conditions_, only_);
  return path_ != nullptr;
}

const CGGSearch::Path* CGGSearch::ChoosePath() const {
  const Path* best = nullptr;
  size_t most = 0;
  for (const Path& path : paths_) {
    const size_t covered =
        std::ranges::count_if(conditions_, [&](const SearchCondition& condition) {
          return std::ranges::find(path.fields, condition.field) != path.fields.end();
        });
    if (covered > most || (best && covered == most && path.fields.size() < best->fields.size())) {
      best = &path;
      most = covered;
    }
  }
  return best;
}

bool CGGSearch::FindComponents() {
  if (!path_->keys) return false;
  compound_key_.assign(path_->fields.size(), kNoId);
  components_.clear();
  for (const SearchCondition& condition : conditions_) {
    const auto field = std::ranges::find(path_->fields, condition.field);
    if (field == path_->fields.end()) return false;
    components_.push_back(static_cast<uint32_t>(field - path_->fields.begin()));
  }
  return true;
}

// ---- Finding records ---------------------------------------------------------------------------

bool CGGSearch::FindNext() {
  result_->Clear();
  if (!is_prepared_) Prepare();
  if (has_location_ && std::ranges::all_of(conditions_, [&](const SearchCondition& condition) {
        return index_->HasProximityIndex(condition.field);
      })) {
    return FindAroundLocation();
  }
  if (!path_) return false;
  for (;;) {
    while (next_key_ < pending_keys_.size()) {
      CHndl<CGGSearchResultI> records = path_->records->GetIds(pending_keys_[next_key_++]);
      const uint32_t count = records->GetCount();
      if (count > 0) {
        records->Reset(nullptr);
        result_->Take(std::move(records), count);
      }
      if (IsStopped() || count > 0) return count > 0;
    }
    if (!FindKeys()) return false;
  }
}

bool CGGSearch::FindKeys() {
  pending_keys_.clear();
  next_key_ = 0;
  // The first compound key is always tried: the best that there is may be below the threshold.
  const bool is_first = path_->keys && !combinations_.HasStarted();
  const double threshold = is_first ? -std::numeric_limits<double>::infinity() : threshold_;
  if (!combinations_.Next(threshold, [&] { return IsStopped(); })) return false;
  if (!path_->keys) {
    pending_keys_.push_back(conditions_[only_].candidates[combinations_[only_]].id);
    return true;
  }
  for (size_t i = 0; i < conditions_.size(); ++i) {
    compound_key_[components_[i]] = conditions_[i].candidates[combinations_[i]].id;
  }
  path_->keys->Find(compound_key_.data(), &pending_keys_);
  return !IsStopped();
}

// How many records there are shows only when they are read, and that may take long.
bool CGGSearch::FindAroundLocation() {
  if (conditions_.empty() || combinations_.HasEnded()) return false;
  combinations_.End();
  CHndl<CGGSearchResultI> records = index_->ProximitySearch(conditions_, x_, y_);
  if (!records) return false;
  records->Reset(nullptr);
  uint32_t count = 0;
  for (uint32_t id; records->Next(&id);) {
    result_->Add(id);
    if (++count == CGGSearchResult::kMostCounted) {
      records->Reset(nullptr);
      result_->Take(std::move(records), count);
      break;
    }
    if (IsStopped()) break;
  }
  return count > 0;
}

bool CGGSearch::IsStopped() { return clock_ && clock_->IsExpiredAfter(1); }

CHndl<CGGSearchResultI> CGGSearch::FindNear(const double* point, double radius) {
  const CHndl<CGGShapeStorage>& shapes = rows_->GetShapeStorage();
  if (!shapes) throw StatusError{E_FAIL};
  const std::vector<uint32_t> keys = shapes->FindShapesNear(point[0], point[1], radius);
  const std::vector<uint32_t> fields{shapes->GetShapeFieldNumber()};
  const auto path = std::ranges::find(paths_, fields, &Path::fields);
  if (path == paths_.end()) throw StatusError{E_FAIL};
  // Each record has one shape. A damaged run could claim billions of them; an index that stores no
  // values does not tell how many there are.
  const uint32_t known = index_->GetRecordCount();
  uint32_t left = known > 0 ? known : kNoId;
  auto result = MakeEngineObject<CGGSearchResult>();
  for (uint32_t key : keys) {
    const CHndl<CGGSearchResultI> records = path->records->GetIds(key);
    records->Reset(nullptr);
    for (uint32_t id; records->Next(&id);) {
      if (left-- == 0) throw CArchiveException();
      rows_->Prefetch(id);
      result->Add(id);
    }
  }
  return result;
}

}  // namespace Vrel
