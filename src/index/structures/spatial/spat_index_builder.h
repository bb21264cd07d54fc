// Writes the spatial indexes of an index (spat_index.h) from its shapes and stored values.
//
//   SpatIndexBuilder builder(files, shapes, records, folder, tracker);
//   builder.ReadShapeInfo();
//   for (…) builder.BuildFieldIndex(3, u"Street", 3600, 1800);
//
// A record lies where its shape begins. Each shape is decoded and projected once for all fields.
// What grows with the records lies in scratch files in the folder, which go with the builder. It throws
// what fails, and CException when the build is cancelled.
#ifndef INDEX_STRUCTURES_SPATIAL_SPAT_INDEX_BUILDER_H_
#define INDEX_STRUCTURES_SPATIAL_SPAT_INDEX_BUILDER_H_

#include <limits>

#include "index/structures/relationship/gg_reverse_relationship.h"
#include "index/structures/shape/shape_storage.h"
#include "index/structures/spatial/cell_iterator.h"
#include "index/structures/spatial/spatial_projection.h"
#include "interfaces/storage/index-files/simple_file_factory.h"
#include "platform/com/com.h"
#include "storage/sort/record_orders.h"
#include "storage/sort/tmp_file_array.h"
#include "storage/streams/progress_stepper.h"

namespace Vrel {

class SpatIndexBuilder {
 public:
  // The tracker is given as many steps as there are records by ReadShapeInfo, twice as many by each
  // BuildFieldIndex.
  SpatIndexBuilder(CHndl<CSimpleFileFactoryI> files, CHndl<CGGShapeStorage> shapes,
                   CHndl<CGGReverseRelationship> records, String folder, BuildTracker tracker = {});

  // Where the records lie. Once, before all fields.
  void ReadShapeInfo();
  // The three files of a data field whose stored values are keys; the name is for messages. The
  // divisions are columns in 360 degrees and rows in 180. Writes nothing when no record has a
  // place. Fails for divisions of 0 and for too many cells.
  void BuildFieldIndex(uint32_t field, const String& name, uint64_t column_divisions,
                       uint64_t row_divisions);

 private:
  // Of a record that has a place, in degrees of WGS 1984.
  struct Place {
    double x, y;
    uint64_t record;
  };
  // Of a record in the index of a field.
  struct CellEntry {
    uint32_t cell, key, record;
  };

  void FindPlaces(const SpatialProjection& projection, CTmpFileArray<UIntPair>& records_by_shape,
                  uint32_t units);
  SpatialGrid MakeGrid(uint64_t column_divisions, uint64_t row_divisions);
  void WriteIndex(uint32_t field, const SpatialGrid& grid, CTmpFileArray<CellEntry>& entries,
                  uint32_t units) const;

  const CHndl<CSimpleFileFactoryI> files_;
  const CHndl<CGGShapeStorage> shapes_;
  const CHndl<CGGReverseRelationship> records_;
  const String folder_;
  const BuildTracker tracker_;

  CTmpFileArray<Place> places_;  // in the order of the records
  // The bounds of all places, and of the fields' grids so far.
  double x_min_ = std::numeric_limits<double>::max();
  double y_min_ = std::numeric_limits<double>::max();
  double x_max_ = -std::numeric_limits<double>::max();
  double y_max_ = -std::numeric_limits<double>::max();
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_SPATIAL_SPAT_INDEX_BUILDER_H_
