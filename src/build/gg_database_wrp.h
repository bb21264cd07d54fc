// The reference data of a locator, as the index writers read it.
//
//   auto source = MakeEngineObject<CGGDatabaseWrp>();
//   source->Init(query, folder, tracker);
//   writer->Init(source, …);                                        // calls Read
//
// Read goes through the query once, so only one record is in memory at a time.
//
// One thread at a time.
#ifndef BUILD_GG_DATABASE_WRP_H_
#define BUILD_GG_DATABASE_WRP_H_

#include <vector>

#include "index/writers/index_records.h"
#include "interfaces/engine/definition/query.h"
#include "storage/streams/progress_stepper.h"

namespace Vrel {

class CGGDatabaseWrp final : public IndexRecords {
 public:
  // Throws when the fields, the extent or the coordinate reference cannot be read, and without a
  // field "Shape". The folder is there and empty, or holds what may be overwritten.
  void Init(const ComPtr<IQuery>& query, const String& folder, const BuildTracker& tracker);

  void Read(CGGShapeSaver& shapes) override;

 private:
  void ReadFields();
  void ReadCoordref();
  void FindWorld(ICoordref* reference);
  bool LiesInWorld(const SShpSourceShape& shape) const;
  void ReadRecord(CGGShapeSaver& shapes);

  ComPtr<IQuery> query_;
  BuildTracker tracker_;
  String folder_;
  // The largest x and y of a real place, whatever the sign. One place farther out would widen the
  // extent so much that all others lose digits.
  double farthest_x_ = 0, farthest_y_ = 0;
  uint32_t outside_count_ = 0;  // records without a shape for that reason
  // Of the record that is read. They keep their room for the next one.
  String text_;
  SShpSourceShape shape_;
  std::vector<double> numbers_;
};

}  // namespace Vrel

#endif  // BUILD_GG_DATABASE_WRP_H_
