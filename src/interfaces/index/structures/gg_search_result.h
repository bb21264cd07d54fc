// A set of record or word ids, as every search of the index hands it out, and a list of such sets
// by matched length.
//
//   ids->Reset(nullptr);
//   for (uint32_t id = 0; ids->Next(&id);) …
//
// A result belongs to one caller.
#ifndef INTERFACES_INDEX_STRUCTURES_GG_SEARCH_RESULT_H_
#define INTERFACES_INDEX_STRUCTURES_GG_SEARCH_RESULT_H_

#include <cstddef>
#include <cstdint>
#include <vector>

#include "interfaces/index/structures/extent.h"
#include "interfaces/module/core/counting.h"

namespace Vrel {

inline constexpr uint32_t kNoId = 0xFFFFFFFF;  // no id, no rank; "any" in compound keys
inline constexpr double kNoDistance = 1e307;

struct CGGSDHit {
  uint32_t id = 0;
  bool exact = false;  // found without an error; ranks before others of equal score
  double score = 0.0;
  uint32_t rank = kNoId;
  double distance = kNoDistance;  // metres from the search location
  bool operator==(const CGGSDHit&) const = default;
};

struct CGGSearchResultI {
  // Back to the first id. Only spatial sets use the extent; null: everywhere.
  virtual void Reset(const XYExtent* extent) = 0;
  // Sets without scores keep this body: it leaves rank and distance as the caller set them.
  virtual bool NextItem(CGGSDHit* hit) {
    hit->exact = false;
    hit->score = 0.0;
    return Next(&hit->id);
  }
  virtual bool Next(uint32_t* id) = 0;  // at the end false, and the id stays untouched
  // Adds the next ids until there are so many. False when there are none.
  virtual bool Take(size_t most, std::vector<uint32_t>* out) {
    for (uint32_t id; out->size() < most && Next(&id);) out->push_back(id);
    return !out->empty();
  }
  // May be an estimate: 10001 for a composed set, 1 for a spatial one, 0 for a wrapped match.
  virtual uint32_t GetCount() = 0;
  virtual bool IsSpatial() = 0;  // the set, or one that it is made of, applies the extent itself
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CGGSearchResultI() = default;
};

struct CGGMatchResultI {
  virtual void Reset() = 0;  // call it first: a new result gives nothing before
  // Longest match first; `length` in units of the searched text.
  virtual bool Next(uint32_t* length, CHndl<CGGSearchResultI>* ids) = 0;
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CGGMatchResultI() = default;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_STRUCTURES_GG_SEARCH_RESULT_H_
