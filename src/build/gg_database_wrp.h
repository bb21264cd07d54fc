// The reference data of a locator, as the index writers read it.
//
//   auto source = MakeEngineObject<CGGDatabaseWrp>();
//   if (!source->Init(query, folder, tracker)) return E_FAIL;
//   writer->Init(source, …);                                        // calls CacheData
//
// CacheData reads the query once. It hands each shape to the shape saver and writes the values of
// every other field into a file of its own in the folder, "3.rle" for field 3; the writers read
// those as often as they need, in the same order. So only one record is in memory at a time.
//
// One thread at a time.
#ifndef BUILD_GG_DATABASE_WRP_H_
#define BUILD_GG_DATABASE_WRP_H_

#include <vector>

#include "index/structures/buildcache/rle_string_storage.h"
#include "interfaces/build/gg_database.h"
#include "interfaces/engine/definition/query.h"
#include "interfaces/index/writers/track_cancel.h"

namespace Vrel {

// The records of the cache are handed out as one object, the source itself.
class CGGDatabaseWrp final : public EngineObject<CGGDatabaseI, CGGDatabaseRecordI> {
 public:
  // False when the fields, the extent or the coordinate reference cannot be read, and without a
  // field "Shape". The folder is there and empty, or holds what may be overwritten.
  bool Init(const ComPtr<IQuery>& query, const String& folder, const CHndl<CTrackCancelI>& tracker);

  // A cancel ends it as the last record does: only the tracker tells them apart.
  bool CacheData(const CHndl<CGGShapeSaverI>& shapes) override;
  uint32_t FindField(const char16_t* name) override;
  uint32_t GetFieldCount() override { return static_cast<uint32_t>(fields_.size()); }
  bool GetFieldName(uint32_t field, const char16_t** out) override;
  bool GetFieldType(uint32_t field, const char16_t** out) override;
  bool Rewind() override;  // also before the first record
  bool NextRecord(CHndl<CGGDatabaseRecordI>* out) override;
  uint32_t GetRecordCount() override { return record_count_; }
  bool GetExtent(ShapeExtent* out) override;
  bool GetSpatialReferenceDescription(const SCoordref** out) override;
  bool GetFieldStore(uint32_t field, CHndl<CRLEStringStorageI>* out) override;

  // The current record.
  uint32_t GetRecordId() override { return current_ - 1; }
  bool GetFieldValue(uint32_t field, const char16_t** out) override;  // "Shape" for the shape
  bool GetShape(IPrimitiveShape**) override { return false; }  // only the shape saver gets shapes

 private:
  struct Field {
    String name;
    String type;
    String value;                    // of the current record
    CHndl<CRLEStringStorage> store;  // null for the shape
  };
  void ReadFields();
  void ReadCoordref();
  void FindWorld(ICoordref* reference);
  bool LiesInWorld(const SShpSourceShape& shape) const;
  void CacheRecord(const CHndl<CGGShapeSaverI>& shapes);

  ComPtr<IQuery> query_;
  CHndl<CTrackCancelI> tracker_;
  String folder_;
  std::vector<Field> fields_;
  uint32_t shape_field_ = 0;
  ShapeExtent extent_;
  SCoordref coordref_;
  // The largest x and y of a real place, whatever the sign. One place farther out would widen the
  // extent so much that all others lose digits.
  double farthest_x_ = 0, farthest_y_ = 0;
  uint32_t outside_count_ = 0;  // records without a shape for that reason
  uint32_t record_count_ = 0;
  uint32_t current_ = 0;   // records read since the last Rewind
  SShpSourceShape shape_;  // of the record that is cached: keeps its room for the next one
  std::vector<double> numbers_;
};

}  // namespace Vrel

#endif  // BUILD_GG_DATABASE_WRP_H_
