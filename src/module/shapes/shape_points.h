// The parts and points of an engine shape, read in one call.
//
//   ShapePoints points;
//   if (HRESULT hr = points.Read(shape, false); Failed(hr)) return hr;
//   for (uint32_t part = 0; part < points.part_count(); ++part) {
//     for (uint32_t i = points.Start(part); i < points.Start(part + 1); ++i) … points.xy()[2 * i] …
//   }
//
// Nearly all streets have fewer than 32 parts and 256 points: those take no memory.
#ifndef MODULE_SHAPES_SHAPE_POINTS_H_
#define MODULE_SHAPES_SHAPE_POINTS_H_

#include <memory>

#include "interfaces/engine/plugins/primitive_shape.h"

namespace Vrel {

class ShapePoints {
 public:
  ShapePoints() {}  // leaves the room as it is
  ShapePoints(const ShapePoints&) = delete;
  ShapePoints& operator=(const ShapePoints&) = delete;

  // Throws std::bad_alloc.
  HRESULT Read(IPrimitiveShape* shape, bool with_m) {
    if (!shape) return E_INVALIDARG;
    bool has_z = false, has_m = false;
    HRESULT hr = shape->GetPartCount(&part_count_);
    if (Succeeded(hr)) hr = shape->GetPointCount(0, &point_count_);
    if (Succeeded(hr)) hr = shape->HasZ(&has_z);
    if (Succeeded(hr) && with_m) hr = shape->HasM(&has_m);
    if (Failed(hr) || point_count_ == 0) return hr;
    starts_ = starts_buffer_;
    if (part_count_ > kParts) {
      more_starts_.reset(new uint32_t[part_count_]);
      starts_ = more_starts_.get();
    }
    xy_ = numbers_buffer_;
    if (point_count_ > kPoints) {
      more_numbers_.reset(new double[size_t{4} * point_count_]);
      xy_ = more_numbers_.get();
    }
    double* z = xy_ + size_t{2} * point_count_;
    if (has_z) z_ = z;
    if (has_m) m_ = z + point_count_;
    hr = shape->GetPoints(starts_, xy_, z_, m_);
    if (Failed(hr)) return hr;
    for (uint32_t part = 0; part < part_count_; ++part) {
      if (Start(part) > Start(part + 1)) return E_FAIL;
    }
    return hr;
  }

  uint32_t part_count() const { return part_count_; }
  uint32_t point_count() const { return point_count_; }
  // The first point of a part, the number of points behind the last one.
  uint32_t Start(uint32_t part) const { return part < part_count_ ? starts_[part] : point_count_; }
  const uint32_t* starts() const { return starts_; }
  const double* xy() const { return xy_; }
  const double* z() const { return z_; }  // null when the shape has none
  const double* m() const { return m_; }  // the same, and when it was not asked for

 private:
  static constexpr uint32_t kParts = 32, kPoints = 256;
  uint32_t part_count_ = 0, point_count_ = 0;
  uint32_t* starts_ = nullptr;
  double *xy_ = nullptr, *z_ = nullptr, *m_ = nullptr;
  std::unique_ptr<uint32_t[]> more_starts_;
  std::unique_ptr<double[]> more_numbers_;
  uint32_t starts_buffer_[kParts];
  double numbers_buffer_[4 * kPoints];
};

}  // namespace Vrel

#endif  // MODULE_SHAPES_SHAPE_POINTS_H_
