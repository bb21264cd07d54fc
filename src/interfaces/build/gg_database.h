// The data source that the index writers read, and standardized forms of a text for them.
//
//   if (!source->CacheData(saver)) return false;       // first and once: reads every record
//   source->Rewind();
//   uint32_t records = 0;
//   for (CHndl<CGGDatabaseRecordI> record; source->NextRecord(&record); ++records) …
//   if (records != source->GetRecordCount()) return false;       // broken off
//
// Texts and the coordinate reference belong to the source.
#ifndef INTERFACES_BUILD_GG_DATABASE_H_
#define INTERFACES_BUILD_GG_DATABASE_H_

#include <cstdint>
#include <vector>

#include "interfaces/index/search/gg_database_record.h"
#include "interfaces/index/structures/buildcache/rle_string_storage.h"
#include "interfaces/index/structures/extent.h"
#include "interfaces/index/structures/shape/gg_shape_storage.h"
#include "interfaces/index/writers/gg_shape_saver.h"
#include "interfaces/module/core/counting.h"
#include "platform/core/text.h"

namespace Vrel {

struct CGGDatabaseI {
  // Hands each record's shape to the saver, in record order.
  virtual bool CacheData(const CHndl<CGGShapeSaverI>& shapes) = 0;
  // 0xFFFFFFFF when absent; letter case ignored.
  virtual uint32_t FindField(const char16_t* name) = 0;
  virtual uint32_t GetFieldCount() = 0;
  virtual bool GetFieldName(uint32_t field, const char16_t** out) = 0;
  virtual bool GetFieldType(uint32_t field, const char16_t** out) = 0;
  virtual bool Rewind() = 0;
  // False at the end AND on a failure: compare with the count.
  virtual bool NextRecord(CHndl<CGGDatabaseRecordI>* out) = 0;
  virtual uint32_t GetRecordCount() = 0;
  virtual bool GetExtent(ShapeExtent* out) = 0;
  virtual bool GetSpatialReferenceDescription(const SCoordref** out) = 0;
  virtual bool GetFieldStore(uint32_t field, CHndl<CRLEStringStorageI>* out) = 0;  // not of shapes
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CGGDatabaseI() = default;
};

struct CStandardizerI {
  // Appends the forms; true when there was at least one.
  virtual bool Standardize(const char16_t* text, std::vector<String>* forms) = 0;
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CStandardizerI() = default;
};

}  // namespace Vrel

#endif  // INTERFACES_BUILD_GG_DATABASE_H_
