// The class behind ISpatialReference.
#ifndef PLATFORM_GEOMETRY_SPATIAL_REFERENCE_H_
#define PLATFORM_GEOMETRY_SPATIAL_REFERENCE_H_

#include <typeinfo>

#include "platform/com/value_object.h"
#include "platform/core/thread_variable.h"
#include "platform/geometry/coordinate_system.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

// For texts that stand in files: null when one is unreadable. All other failures are thrown, or data
// in meters would pass for degrees because PROJ is missing.
ComPtr<ISpatialReference> FindSpatialReference(const char16_t* text);

class SpatialReference final : public ValueObject<SpatialReference, ISpatialReference> {
 public:
  static constexpr GUID kClass = kSpatialReferenceClass;

  SpatialReference() = default;  // the unknown reference
  explicit SpatialReference(SystemPtr system);

  // The object behind the interface, for hot paths; null for null and for other classes.
  static SpatialReference* Behind(ISpatialReference* reference) {
    return reference && typeid(*reference) == typeid(SpatialReference)
               ? static_cast<SpatialReference*>(reference)
               : nullptr;
  }
  const SystemPtr& system() const { return system_; }  // null: unknown

  using ComObject::AddReferences;
  using ComObject::DropReferences;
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

// How a geometry holds its spatial reference. If each point changed the reference's count, projecting
// would take a sixth longer, and threads that share references would wait for each other: a million
// points took 8 threads as long as one, now a quarter of that. So each thread adds many counts at once
// for the references that it used last, keeps them in a purse and hands them to its geometries. A reference may therefore outlive its last geometry until the thread ends
// or uses other references.
class HeldReference {
 public:
  HeldReference() = default;
  explicit HeldReference(SpatialReference* reference) : reference_(reference) {
    if (reference_) Take(reference_);
  }
  HeldReference(const HeldReference& other) : HeldReference(other.reference_) {}
  HeldReference(HeldReference&& other) noexcept
      : reference_(std::exchange(other.reference_, nullptr)) {}
  ~HeldReference() {
    if (reference_) Give(reference_);
  }
  HeldReference& operator=(HeldReference other) noexcept {
    std::swap(reference_, other.reference_);
    return *this;
  }

  SpatialReference* Get() const { return reference_; }
  SpatialReference* operator->() const { return reference_; }
  SpatialReference& operator*() const { return *reference_; }
  explicit operator bool() const { return reference_ != nullptr; }

 private:
  struct Purse {
    SpatialReference* reference;
    uint32_t count;  // at least 1, which keeps the reference alive
  };
  struct PurseReturn;
  static constexpr uint32_t kFetched = 1024;  // counts at a time

  static Purse* FindPurse(const SpatialReference* reference) {
    if (purses_[0].reference == reference) return &purses_[0];
    return purses_[1].reference == reference ? &purses_[1] : nullptr;
  }
  static void Take(SpatialReference* reference) {
    Purse* purse = FindPurse(reference);
    if (purse && purse->count > 1) {
      --purse->count;
    } else {
      Fetch(purse, reference);
    }
  }
  static void Give(SpatialReference* reference) {
    Purse* purse = FindPurse(reference);
    if (!purse) {
      reference->Release();
    } else if (++purse->count > 2 * kFetched) {
      // This thread destroys geometries that other threads made.
      purse->count -= kFetched;
      reference->DropReferences(kFetched);
    }
  }
  // Takes one count of the reference and fills a purse for the next ones.
  static void Fetch(Purse* purse, SpatialReference* reference);

  static THREAD_VARIABLE Purse purses_[2];  // for the source and the target of a projection

  SpatialReference* reference_ = nullptr;
};

}  // namespace Vrel

#endif  // PLATFORM_GEOMETRY_SPATIAL_REFERENCE_H_
