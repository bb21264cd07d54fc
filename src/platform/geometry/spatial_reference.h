// The class behind ISpatialReference.
#ifndef PLATFORM_GEOMETRY_SPATIAL_REFERENCE_H_
#define PLATFORM_GEOMETRY_SPATIAL_REFERENCE_H_

#include <typeinfo>

#include "platform/com/value_object.h"
#include "platform/geometry/coordinate_system.h"
#include "platform/geometry/geometry.h"

class SpatialReference final : public ValueObject<SpatialReference, ISpatialReference> {
 public:
  static constexpr GUID kClass = kSpatialReferenceClass;

  SpatialReference() = default;  // the unknown reference
  explicit SpatialReference(SystemPtr system);

  // The object behind the interface, for hot paths; null for null and for another make.
  static SpatialReference* Behind(ISpatialReference* reference) {
    return reference && typeid(*reference) == typeid(SpatialReference)
               ? static_cast<SpatialReference*>(reference)
               : nullptr;
  }
  const SystemPtr& system() const { return system_; }  // null: unknown
  HRESULT GetText(BSTR* out) override;
  HRESULT GetFactoryCode(int32_t* out) override;
  HRESULT GetKind(int32_t* kind, double* unit_size) override;
  HRESULT SetXYDomain(double x_origin, double y_origin, double units) override;
  HRESULT GetXYDomain(double* x_origin, double* y_origin, double* units) override;
  HRESULT SetZDomain(double origin, double units) override { return z_.SetDomain(origin, units); }
  HRESULT GetZDomain(double* origin, double* units) override { return z_.GetDomain(origin, units); }
  HRESULT SetMDomain(double origin, double units) override { return m_.SetDomain(origin, units); }
  HRESULT GetMDomain(double* origin, double* units) override { return m_.GetDomain(origin, units); }
  HRESULT SetXYRange(double x_min, double x_max, double y_min, double y_max) override;
  HRESULT GetXYRange(double* x_min, double* x_max, double* y_min, double* y_max) override;
  HRESULT SetZRange(double min, double max) override { return z_.SetRange(min, max); }
  HRESULT GetZRange(double* min, double* max) override { return z_.GetRange(min, max); }
  HRESULT SetMRange(double min, double max) override { return m_.SetRange(min, max); }
  HRESULT GetMRange(double* min, double* max) override { return m_.GetRange(min, max); }

  void CopyFrom(const SpatialReference& other);
  bool Equals(const SpatialReference& other) const;
  void SaveContent(IStream* stream) const;
  void LoadContent(IStream* stream);

 private:
  // Numbers from min to max in steps of 1 / units. Both ends and the units are kept, so that
  // whichever view was set comes back exactly.
  struct Axis {
    double min;
    double max;
    double units;
    HRESULT SetDomain(double origin, double new_units);
    HRESULT GetDomain(double* origin, double* out_units) const;
    HRESULT SetRange(double new_min, double new_max);
    HRESULT GetRange(double* out_min, double* out_max) const;
    bool operator==(const Axis&) const = default;
  };
  static Axis MakeAxis(double min, double max);

  SystemPtr system_;
  Axis x_ = MakeAxis(-1e8, 1e8);  // x and y have the same units
  Axis y_ = x_;
  Axis z_ = MakeAxis(0, 1e6);
  Axis m_ = z_;
};

#endif  // PLATFORM_GEOMETRY_SPATIAL_REFERENCE_H_
