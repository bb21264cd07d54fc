/*
 * Keeps the bounds of one box and tests points and other boxes against them. SetGeometry copies
 * the numbers and notes whether they are degrees, Intersects reduces a geometry to a point or its
 * box, and Meets compares for both.
 */
#include "module/shapes/search_extent.h"

namespace Vrel {

void CSearchExtent::SetGeometry(IEnvelope* box) {
  valid_ = box && Succeeded(box->GetBounds(&x_min_, &y_min_, &x_max_, &y_max_));
  ComPtr<ISpatialReference> reference;
  int32_t kind = ISpatialReference::kUnknown;
  if (box && Succeeded(box->GetSpatialReference(reference.Out())) && reference) {
    reference->GetKind(&kind, nullptr);
  }
  geographic_ = kind == ISpatialReference::kGeographic;
}

bool CSearchExtent::Intersects(IGeometry* geometry) const {
  if (!valid_) return true;
  if (ComPtr<IPoint> point = QueryFor<IPoint>(geometry)) {
    double x = 0, y = 0;
    return Succeeded(point->GetXY(&x, &y)) && ContainsPoint(x, y);
  }
  ComPtr<IEnvelope> box;
  double x_min = 0, y_min = 0, x_max = 0, y_max = 0;
  if (Failed(geometry->GetEnvelope(box.Out())) || !box ||
      Failed(box->GetBounds(&x_min, &y_min, &x_max, &y_max))) {
    return true;
  }
  return Meets(x_min, y_min, x_max, y_max);
}

bool CSearchExtent::Meets(double x_min, double y_min, double x_max, double y_max) const {
  // Put as a negation so that a NaN bound counts as not meeting.
  if (!(y_max_ >= y_min && y_max >= y_min_)) return false;
  auto meets = [&](double turn) { return x_max_ >= x_min + turn && x_max + turn >= x_min_; };
  // For a box from 170 to 190, longitude -175 fits after a turn of 360, as 185.
  return meets(0) || (geographic_ && (meets(-360) || meets(360)));
}

}  // namespace Vrel
