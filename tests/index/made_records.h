// A data source of an index build whose records are made when they are asked for, so that tests and
// benchmarks need no reference data.
//
//   auto source = MakeEngineObject<MadeRecords>(folder, StringArray{u"Street", u"City", u"Shape"},
//       200'000, [](uint32_t record) {
//         return MadeRecord{{MakeStreet(record), u"Sunny Town"}, PointShape(10.5, 47.25)};
//       });
//
// The same number must make the same record each time: whoever checks an index calls Make again.
#ifndef TESTS_INDEX_MADE_RECORDS_H_
#define TESTS_INDEX_MADE_RECORDS_H_

#include <functional>
#include <limits>
#include <utility>
#include <vector>

#include "index/structures/buildcache/rle_string_storage.h"
#include "interfaces/build/gg_database.h"
#include "platform/core/path.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

struct MadeRecord {
  StringArray values;  // by field number; that of the field "Shape" is not read and may be missing
  SShpSourceShape shape = {true, {}, {}, {}};  // null
};

inline SShpSourceShape PartsShape(const std::vector<std::vector<SShapePoint>>& parts) {
  constexpr double kFar = std::numeric_limits<double>::max();
  SShpSourceShape shape;
  shape.extent = {{kFar, kFar, -kFar, -kFar}, kFar, -kFar, kFar, -kFar};
  for (const std::vector<SShapePoint>& part : parts) {
    shape.parts.push_back(static_cast<uint32_t>(part.size()));
    for (const SShapePoint& point : part) {
      ShapeExtent& box = shape.extent;
      box = {{std::min(box.x_min, point.x), std::min(box.y_min, point.y),
              std::max(box.x_max, point.x), std::max(box.y_max, point.y)},
             std::min(box.z_min, point.z),
             std::max(box.z_max, point.z),
             std::min(box.m_min, point.m),
             std::max(box.m_max, point.m)};
      shape.points.push_back(point);
    }
  }
  return shape;
}
inline SShpSourceShape PointShape(double x, double y) { return PartsShape({{{x, y}}}); }

class MadeRecords : public EngineObject<CGGDatabaseI> {
 public:
  using Maker = std::function<MadeRecord(uint32_t record)>;

  // The values are kept in files in the folder while the index is built.
  MadeRecords(String folder, StringArray fields, uint32_t count, Maker make)
      : make_(std::move(make)),
        folder_(std::move(folder)),
        fields_(std::move(fields)),
        count_(count) {
    coordref.text = kWgs84Text;
    coordref.x_origin = coordref.y_origin = -400;
    coordref.xy_units = 1e9;
  }
  MadeRecords(String folder, StringArray fields, std::vector<MadeRecord> records)
      : MadeRecords(std::move(folder), std::move(fields), static_cast<uint32_t>(records.size()),
                    [records](uint32_t record) { return records[record]; }) {}

  MadeRecord Make(uint32_t record) const { return make_(record); }

  // What the source says of its shapes. To be changed before the build.
  ShapeExtent extent = {{-180, -90, 180, 90}, 0, 0, 0, 0};
  SCoordref coordref;
  StringArray types;  // by field number; "string" where it ends

  bool CacheData(const CHndl<CGGShapeSaverI>& shapes) override {
    stores_.clear();
    for (uint32_t field = 0; field < fields_.size(); ++field) {
      stores_.push_back(MakeEngineObject<CRLEStringStorage>());
      if (!stores_[field]->Open(JoinPath(folder_, Format(u"%u.rle", field)), false)) return false;
    }
    for (uint32_t record = 0; record < count_; ++record) {
      const MadeRecord made = make_(record);
      for (uint32_t field = 0; field < fields_.size(); ++field) {
        if (!IsShape(field)) stores_[field]->Add(made.values.at(field).c_str());
      }
      if (shapes && !shapes->AddShape(made.shape)) return false;
    }
    return Rewind();
  }
  uint32_t FindField(const char16_t* name) override {
    for (uint32_t field = 0; field < fields_.size(); ++field) {
      if (CompareNoCase(fields_[field], ViewOf(name)) == 0) return field;
    }
    return 0xFFFFFFFF;
  }
  uint32_t GetFieldCount() override { return static_cast<uint32_t>(fields_.size()); }
  bool GetFieldName(uint32_t field, const char16_t** out) override {
    return field < fields_.size() && (*out = fields_[field].c_str());
  }
  bool GetFieldType(uint32_t field, const char16_t** out) override {
    return field < fields_.size() &&
           (*out = field < types.size() ? types[field].c_str() : u"string");
  }
  bool Rewind() override {
    for (const CHndl<CRLEStringStorage>& store : stores_) store->BeginRead();
    next_ = 0;
    return true;
  }
  bool NextRecord(CHndl<CGGDatabaseRecordI>* out) override {
    if (next_ >= count_) return false;
    *out = MakeEngineObject<Record>(next_, make_(next_));
    ++next_;
    return true;
  }
  uint32_t GetRecordCount() override { return count_; }
  bool GetExtent(ShapeExtent* out) override { return *out = extent, true; }
  bool GetSpatialReferenceDescription(const SCoordref** out) override {
    return *out = &coordref, true;
  }
  bool GetFieldStore(uint32_t field, CHndl<CRLEStringStorageI>* out) override {
    if (field >= stores_.size() || IsShape(field)) return false;
    return *out = stores_[field], true;
  }

 private:
  class Record final : public EngineObject<CGGDatabaseRecordI> {
   public:
    Record(uint32_t number, MadeRecord made) : number_(number), made_(std::move(made)) {}
    uint32_t GetRecordId() override { return number_; }
    bool GetFieldValue(uint32_t field, const char16_t** out) override {
      return *out = field < made_.values.size() ? made_.values[field].c_str() : u"", true;
    }
    bool GetShape(IPrimitiveShape**) override { return false; }

   private:
    uint32_t number_;
    MadeRecord made_;
  };

  bool IsShape(uint32_t field) const { return CompareNoCase(fields_[field], u"Shape") == 0; }

  Maker make_;
  String folder_;
  StringArray fields_;
  uint32_t count_;
  uint32_t next_ = 0;
  std::vector<CHndl<CRLEStringStorage>> stores_;
};

}  // namespace Vrel

#endif  // TESTS_INDEX_MADE_RECORDS_H_
