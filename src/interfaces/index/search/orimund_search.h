// One search over an index: conditions in, rows out, best combinations of keys first.
//
//   Check(search->Reset());
//   Check(search->AddCondition(streets, 3));
//   Check(search->AddCondition(cities, 5));
//   double weights[] = {2.0, 1.0};
//   Check(search->SetWeights(weights, 2));
//   Check(search->Prepare());
//   while (IsThere(search->FindNext())) {
//     ComPtr<ISearchResult> rows;
//     Check(search->GetResult(nullptr, rows.Out()));
//   }
//
// E_FAIL from AddCondition means that nothing is left, from Prepare that no relationship leads from
// these fields to records. kIndexUnreadable (data_manager.h) is no such answer: the request fails.
#ifndef INTERFACES_INDEX_SEARCH_ORIMUND_SEARCH_H_
#define INTERFACES_INDEX_SEARCH_ORIMUND_SEARCH_H_

#include <cstdint>
#include <span>

#include "interfaces/index/structures/gg_search_result.h"
#include "platform/com/com.h"

namespace Vrel {

struct IEnvelope;
struct ISearchResult;

struct IOrimundSearch : IUnknown {
  static constexpr GUID kIid = Uuid("0D5D68B9-3B02-44D5-B5A1-29C759430C11");
  virtual HRESULT Reset() = 0;
  virtual HRESULT SetLocation(double x, double y) = 0;  // nearest records first
  // Keys of the field's dictionary. More for the same field narrow its condition; E_FAIL when nothing is left.
  virtual HRESULT AddCondition(std::span<const CGGSDHit> keys, uint32_t field) = 0;
  // Factors of the conditions' scores, in the order of their fields, for the first min(count, conditions).
  virtual HRESULT SetWeights(const double* weights, uint32_t count) = 0;
  virtual HRESULT SetThreshold(double score) = 0;  // lowest sum of scores; -1.0 after Reset
  virtual HRESULT Prepare() = 0;                   // after the last condition, before FindNext
  virtual HRESULT FindNext() = 0;  // S_OK: the next batch is there, S_FALSE: no more
  // The rows of the batch that lie in an area, and some near it; null: everywhere.
  virtual HRESULT GetResult(IEnvelope* area, ISearchResult** out) = 0;
  virtual HRESULT ClearResult() = 0;
  // Whatever lies near a point {x, y}, conditions or not.
  virtual HRESULT FindNear(const double* point, double radius, ISearchResult** out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_SEARCH_ORIMUND_SEARCH_H_
