// Boxes as objects.
#include "platform/com/class_table.h"
#include "platform/geometry/shape.h"

namespace Vrel {

namespace {

class Envelope final : public GeometryObject<Envelope, IEnvelope, IArea> {
 public:
  static constexpr GUID kClass = kEnvelopeClass;

  IGeometry::Type type() const override { return kEnvelope; }
  Box GetBox() const override {
    if (bounds_.IsEmpty()) return {};
    return {std::min(bounds_.x_min, bounds_.x_max), std::min(bounds_.y_min, bounds_.y_max),
            std::max(bounds_.x_min, bounds_.x_max), std::max(bounds_.y_min, bounds_.y_max)};
  }

  HRESULT SetEmpty() override {
    bounds_ = {};
    return S_OK;
  }
  HRESULT GetEnvelope(IEnvelope** out) override {
    return GuardOut(out, [&] { *out = MakeEnvelope(bounds_, reference_).Detach(); });
  }
  // It has no z of its own.
  HRESULT IsZComplete(VARIANT_BOOL* out) override { return HandOut(true, out); }
  HRESULT FillZ(double) override { return S_OK; }

  HRESULT SetBounds(double x_min, double y_min, double x_max, double y_max) override {
    bool is_empty =
        std::isnan(x_min) || std::isnan(y_min) || std::isnan(x_max) || std::isnan(y_max);
    bounds_ = is_empty ? Box() : Box{x_min, y_min, x_max, y_max};
    return S_OK;
  }
  HRESULT GetBounds(double* x_min, double* y_min, double* x_max, double* y_max) override {
    if (!x_min || !y_min || !x_max || !y_max) return E_POINTER;
    if (bounds_.IsEmpty()) return E_FAIL;
    *x_min = bounds_.x_min;
    *y_min = bounds_.y_min;
    *x_max = bounds_.x_max;
    *y_max = bounds_.y_max;
    return S_OK;
  }
  HRESULT Expand(double dx, double dy) override {
    return SetBounds(bounds_.x_min - dx, bounds_.y_min - dy, bounds_.x_max + dx,
                     bounds_.y_max + dy);
  }
  HRESULT Intersect(IGeometry* other) override {
    if (!other) return E_INVALIDARG;
    return Guard([&] {
      // Project leaves a box alone when one of the references is missing or unknown.
      ComPtr<IEnvelope> box = MakeEnvelope(Behind(other)->GetBox(), Behind(other)->reference());
      if (HRESULT hr = box->Project(reference_.Get()); Failed(hr)) return hr;
      bounds_ = GetBox().CommonPart(Behind(box.Get())->GetBox());
      return S_OK;
    });
  }

  HRESULT GetLabelPoint(IPoint** out) override {
    return GuardOut(out, [&] {
      return bounds_.IsEmpty() ? E_FAIL : MakePoint(Centre(), reference_).CopyTo(out);
    });
  }

  void CopyNumbers(const Envelope& other) { bounds_ = other.bounds_; }
  bool EqualNumbers(const Envelope& other) const {
    const Box &a = bounds_, &b = other.bounds_;
    return (a.IsEmpty() && b.IsEmpty()) ||
           (a.x_min == b.x_min && a.y_min == b.y_min && a.x_max == b.x_max && a.y_max == b.y_max);
  }
  void SaveNumbers(IStream* stream) const {
    for (double number : {bounds_.x_min, bounds_.y_min, bounds_.x_max, bounds_.y_max}) {
      SaveNumber(stream, number);
    }
  }
  void LoadNumbers(IStream* stream) {
    double n[4];
    for (double& number : n) number = LoadNumber<double>(stream);
    SetBounds(n[0], n[1], n[2], n[3]);
  }

 private:
  Position Centre() const {
    return {bounds_.x_min + (bounds_.x_max - bounds_.x_min) / 2,
            bounds_.y_min + (bounds_.y_max - bounds_.y_min) / 2};
  }

  // The smallest box round a grid of converted positions: the border of a large box may bulge
  // between its corners, and the extreme may lie inside (a pole, say). Positions that the target
  // system cannot hold are left out.
  bool Convert(const Conversion& conversion) override {
    if (bounds_.IsEmpty()) return true;
    // For a geographic target the box stays in one piece across the 180th meridian: every x is
    // moved to within 180 degrees of the centre's.
    Position centre = Centre();
    bool has_centre = conversion.Convert(&centre.x, &centre.y);
    const double half_turn = conversion.half_turn();
    Box box;
    auto add = [&](double across, double up) {  // from 0 to 1
      double x = std::lerp(bounds_.x_min, bounds_.x_max, across);
      double y = std::lerp(bounds_.y_min, bounds_.y_max, up);
      if (!conversion.Convert(&x, &y)) return;
      if (!has_centre) {
        centre.x = x;
        has_centre = true;
      }
      if (half_turn > 0) {
        // A change of datum may carry the ends of a box round the whole earth across the limit and
        // exchange them, so the limits are shifted a little towards the end that is nearer.
        const double lean = (2 * across - 1) * half_turn / 1000;
        if (x > centre.x + half_turn + lean) x -= 2 * half_turn;
        if (x < centre.x - half_turn + lean) x += 2 * half_turn;
      }
      box.Add(x, y);
    };
    constexpr double kSteps = 20;
    constexpr double kBesideEnd = 1e-4;  // projected targets may exchange the ends themselves
    for (double row = 0; row <= kSteps; ++row) {
      for (double column = 0; column <= kSteps; ++column) add(column / kSteps, row / kSteps);
      add(kBesideEnd, row / kSteps);
      add(1 - kBesideEnd, row / kSteps);
    }
    if (box.IsEmpty()) return false;
    bounds_ = box;
    return true;
  }
  Position GetNearest(Position query) const override {
    Box box = GetBox();
    return {std::clamp(query.x, box.x_min, box.x_max), std::clamp(query.y, box.y_min, box.y_max)};
  }

  Box bounds_;  // as they were given, a minimum above its maximum included
};

}  // namespace

ComPtr<IEnvelope> MakeEnvelope(const Box& box, const HeldReference& reference) {
  ComPtr<Envelope> envelope = MakeObject<Envelope>();
  envelope->SetBounds(box.x_min, box.y_min, box.x_max, box.y_max);
  envelope->SetReference(reference);
  return envelope;
}

ComPtr<IEnvelope> MakeEnvelope(double x_min, double y_min, double x_max, double y_max,
                               ISpatialReference* reference) {
  const ComPtr<Envelope> box = MakeObject<Envelope>();
  Check(box->SetSpatialReference(reference));
  Check(box->SetBounds(x_min, y_min, x_max, y_max));
  return box;
}

static const ClassRows class_rows = {{kEnvelopeClass, CreateComponent<Envelope>}};

}  // namespace Vrel
