// Finds the records that carry matching keys in several fields.
//
//   const CHndl<CGGSearch> search = index->CreateSearch(nullptr);
//   search->AddCondition(streets, 3);              // keys of the dictionary of field 3
//   search->AddCondition(cities, 5);
//   search->SetWeights(weights, 2);
//   if (!search->Prepare()) return false;          // no index over these fields
//   while (search->FindNext()) {                   // the records of one combination of keys
//     const CHndl<CGGSearchResultI> records = search->GetResult();
//     …
//   }
//
// Combinations are tried in the order of KeyCombinations, and their records looked up in a
// relationship: of one field by the key itself, of several fields by the number that the dictionary
// of compound keys has for the combination. With a location, and spatial indexes for all fields,
// one batch has all records that meet the conditions, nearest first.
//
// A search serves one request at a time. The last release gives it back to its index, for the next
// one.
#ifndef INDEX_SEARCH_GG_SEARCH_H_
#define INDEX_SEARCH_GG_SEARCH_H_

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <vector>

#include "index/search/gg_data_manager.h"
#include "index/search/gg_result_record_assembler.h"
#include "index/search/key_combinations.h"

namespace Vrel {

// A set of record ids: a list, or another set that is read on demand.
class CGGSearchResult final : public EngineObject<CGGSearchResultI> {
 public:
  static constexpr uint32_t kMostCounted = 10001;  // stands for any larger number

  void Add(uint32_t id) { ids_.push_back(id); }
  // Replaces the list by another set.
  void Take(CHndl<CGGSearchResultI> set, uint32_t count) {
    ids_.clear();
    set_ = std::move(set);
    set_count_ = std::min(count, kMostCounted);
  }
  void Clear();

  void Reset(const XYExtent* extent) override;
  bool Next(uint32_t* id) override;
  bool Take(size_t most, std::vector<uint32_t>* out) override {
    return set_ ? set_->Take(most, out) : CGGSearchResultI::Take(most, out);
  }
  uint32_t GetCount() override { return set_ ? set_count_ : static_cast<uint32_t>(ids_.size()); }
  bool IsSpatial() override { return set_ && set_->IsSpatial(); }

 private:
  std::vector<uint32_t> ids_;
  size_t next_ = 0;
  CHndl<CGGSearchResultI> set_;
  uint32_t set_count_ = 0;
};

// Members throw what they cannot read: false never stands for a failure. After one, Reset or
// Prepare begins anew.
class CGGSearch final : private CMyUnknownI {
 public:
  // Throws CException when a component cannot be read.
  explicit CGGSearch(CGGDataManager& index);
  // The first reference is the caller's; the last one returns the search to the index.
  CHndl<CGGSearch> HandOut(const CHndl<CGGDataManager>& index, SearchClock* clock);
  CMyUnknownI* GetUnknown() { return this; }

  void Reset();
  void SetLocation(double x, double y);  // resets the threshold, too
  // Keys for a field that has a condition narrow it; false when none would be left.
  bool AddCondition(std::span<const CGGSDHit> keys, uint32_t field);
  void SetWeights(const double* weights, uint32_t count);
  void SetThreshold(double score) { threshold_ = score; }
  // Starts with the first combination. True also when only one of the fields has an index: the
  // records then meet that condition alone.
  bool Prepare();
  // The next batch of records; false when there are no more.
  bool FindNext();
  // The current batch: the same object until Reset.
  CHndl<CGGSearchResultI> GetResult() { return result_; }
  void ClearResult() { result_->Clear(); }
  // All records near a point, whatever the conditions are. Throws StatusError when the index
  // has no shapes, or the point no place.
  CHndl<CGGSearchResultI> FindNear(const double* point, double radius);
  // Of this search only: it turns one result at a time into rows.
  const CHndl<CGGResultRecordAssembler>& GetRecordAssembler() { return rows_; }

 private:
  // How the index leads from the keys of some fields to their records.
  struct Path {
    std::vector<uint32_t> fields;
    CHndl<CGGRelationshipI> records;
    CHndl<CGGL2Dictionary> keys;  // for several fields: a compound key's number in `records`
  };

  void AddRef() override { reference_count_.fetch_add(1, std::memory_order_relaxed); }
  void Release() override;
  uint32_t GetRefCount() const override { return reference_count_.load(std::memory_order_relaxed); }

  // ---- The steps of a search ----

  // The path that covers the most conditions, and of those the one with the fewest other fields.
  const Path* ChoosePath() const;
  // Finds each condition's component of the compound key; false when the path lacks one.
  bool FindComponents();
  // Fills pending_keys_ for the next combination.
  bool FindKeys();
  bool FindAroundLocation();
  bool IsStopped();  // the time is up

  std::vector<Path> paths_;
  const CHndl<CGGResultRecordAssembler> rows_;
  std::atomic<uint32_t> reference_count_{0};
  CHndl<CGGDataManager> index_;  // empty while no one has the search
  SearchClock* clock_ = nullptr;

  // ---- The request ----

  std::vector<SearchCondition> conditions_;
  bool has_location_ = false;
  double x_ = 0;
  double y_ = 0;
  double threshold_ = -1;

  // ---- Where the search is ----

  bool is_prepared_ = false;    // since the conditions changed
  const Path* path_ = nullptr;  // null: there is none
  uint32_t only_ = kNoId;       // the condition that the path covers, when it is for one field
  KeyCombinations combinations_;
  std::vector<uint32_t> compound_key_;  // kNoId for fields without a condition
  std::vector<uint32_t> components_;    // of each condition, its index in compound_key_
  std::vector<uint32_t> pending_keys_;
  size_t next_key_ = 0;
  CHndl<CGGSearchResult> result_;
};

}  // namespace Vrel

#endif  // INDEX_SEARCH_GG_SEARCH_H_
