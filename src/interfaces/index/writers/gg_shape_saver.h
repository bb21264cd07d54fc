// Takes the shapes of an index build while the data source reads its records.
//
// One call for each record, in record order: the n-th shape is that of record n. A record without a
// shape, or with one that is no point, line or polygon, hands in a null shape; left out, every
// later record would get its neighbour's.
#ifndef INTERFACES_INDEX_WRITERS_GG_SHAPE_SAVER_H_
#define INTERFACES_INDEX_WRITERS_GG_SHAPE_SAVER_H_

#include "interfaces/index/structures/shape/gg_shape_storage.h"
#include "interfaces/module/core/counting.h"

namespace Vrel {

struct CGGShapeSaverI {
  virtual bool AddShape(const SShpSourceShape& shape) = 0;
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CGGShapeSaverI() = default;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_WRITERS_GG_SHAPE_SAVER_H_
