// A grid over the records of one field: which of them have the key K, nearest to a point first?
//
// Points come in the coordinate system of the index's shapes, but for GetCell. Queries of several
// threads may run at once; each gets a cursor of its own.
#ifndef INTERFACES_INDEX_STRUCTURES_SPATIAL_SPAT_INDEX_H_
#define INTERFACES_INDEX_STRUCTURES_SPATIAL_SPAT_INDEX_H_

#include <cstdint>
#include <vector>

#include "interfaces/index/structures/gg_search_result.h"
#include "interfaces/index/structures/shape/gg_shape_storage.h"
#include "interfaces/module/core/counting.h"
#include "interfaces/storage/index-files/simple_file_factory.h"
#include "platform/com/com.h"

namespace Vrel {

class CCompFileStream;

struct KeyCandidate {
  uint32_t id = 0;  // of the key in the field's dictionary
  double score = 0.0;
};

// The keys that one field of a request may have.
struct SearchCondition {
  uint32_t field = 0;
  std::vector<KeyCandidate> candidates;
  double weight = 0.0;  // factor of the candidates' scores
};

class SpatIndexI : public Geocoding::CReferenceCountedBase {
 public:
  // x and y in degrees of WGS 1984. False outside the grid.
  virtual bool GetCell(double x, double y, uint32_t* cell) = 0;
  virtual HRESULT Open(const CHndl<CSimpleFileFactoryI>& files, uint32_t field,
                       const SCoordref& coordref) = 0;
  virtual uint32_t GetValueCount(uint32_t cell) = 0;
  // The records that meet every condition. `indexes` are those of the conditions' fields; `order`
  // lists positions in both, and the call goes to the index that stands first in it. Queries throw
  // what they cannot read; they give nothing for a point that lies nowhere on the globe.
  virtual CHndl<CGGSearchResultI> QueryMulti(const std::vector<SearchCondition>& conditions,
                                             const std::vector<SpatIndexI*>& indexes,
                                             const std::vector<uint32_t>& order, double x,
                                             double y) = 0;
  virtual CHndl<CGGSearchResultI> Query(uint32_t key, double x, double y) = 0;
  virtual uint64_t GetColumnCount() = 0;
  virtual uint64_t GetRowCount() = 0;
  // The three files of the mapped form.
  virtual void WriteCells(CCompFileStream* stream) = 0;
  virtual void WriteValues(CCompFileStream* stream) = 0;
  virtual void WriteRecords(CCompFileStream* stream) = 0;
  // In degrees. Columns and rows do not tell the size, since the grid need not span the globe.
  virtual void GetCellSize(double* width, double* height) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_STRUCTURES_SPATIAL_SPAT_INDEX_H_
