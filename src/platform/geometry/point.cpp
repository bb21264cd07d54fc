// Points as objects.
#include "platform/com/class_table.h"
#include "platform/geometry/shape.h"

namespace Vrel {

namespace {

// A point is empty when x_ is missing, so the methods test x_ alone for it; z_ and m_ may each be
// missing on their own. Missing numbers are NaN.
class Point final : public GeometryObject<Point, IPoint> {
 public:
  static constexpr GUID kClass = kPointClass;

  IGeometry::Type type() const override { return kPoint; }
  Box GetBox() const override { return {x_, y_, x_, y_}; }

  HRESULT SetEmpty() override {
    x_ = y_ = z_ = m_ = kMissing;
    return S_OK;
  }
  // An empty point counts as complete, since it has no vertex that could lack a z.
  HRESULT IsZComplete(VARIANT_BOOL* out) override {
    return HandOut(std::isnan(x_) || !std::isnan(z_), out);
  }
  HRESULT FillZ(double z) override { return SetZ(z); }

  HRESULT GetXY(double* x, double* y) override {
    if (!x || !y) return E_POINTER;
    // An empty point fails here, and the caller's numbers stay as they were.
    if (std::isnan(x_)) return E_FAIL;
    *x = x_;
    *y = y_;
    return S_OK;
  }
  HRESULT SetXY(double x, double y) override {
    // One missing coordinate drops both: SetXY(5, NaN) leaves an empty point. z_ and m_ are not
    // touched.
    bool is_empty = std::isnan(x) || std::isnan(y);
    x_ = is_empty ? kMissing : x;
    y_ = is_empty ? kMissing : y;
    return S_OK;
  }
  HRESULT GetZ(double* out) override { return HandOut(z_, out); }
  HRESULT SetZ(double z) override { return TakeIn(z, &z_); }
  HRESULT GetM(double* out) override { return HandOut(m_, out); }
  HRESULT SetM(double m) override { return TakeIn(m, &m_); }

  void CopyNumbers(const Point& other) {
    x_ = other.x_;
    y_ = other.y_;
    z_ = other.z_;
    m_ = other.m_;
  }
  bool EqualNumbers(const Point& other) const {
    // With == two empty points would differ, because NaN is unequal even to itself.
    return IsSame(x_, other.x_) && IsSame(y_, other.y_) && IsSame(z_, other.z_) &&
           IsSame(m_, other.m_);
  }
  void SaveNumbers(IStream* stream) const {
    for (double number : {x_, y_, z_, m_}) SaveNumber(stream, number);
  }
  void LoadNumbers(IStream* stream) {
    // Read in the order of SaveNumbers: x, y, z, m. Two declarators run from left to right, which
    // two arguments of one call need not do.
    auto x = LoadNumber<double>(stream), y = LoadNumber<double>(stream);
    // Through SetXY, so that a stream with only one coordinate gives an empty point, not half a
    // position.
    SetXY(x, y);
    z_ = LoadNumber<double>(stream);
    m_ = LoadNumber<double>(stream);
  }

 private:
  bool Convert(const Conversion& conversion) override {
    // An empty point has nothing to convert and counts as success.
    return std::isnan(x_) || conversion.Convert(&x_, &y_);
  }
  Position GetNearest(Position) const override { return {x_, y_}; }

  double x_ = kMissing;  // both or none
  double y_ = kMissing;
  double z_ = kMissing;
  double m_ = kMissing;
};

}  // namespace

ComPtr<IPoint> MakePoint(Position position, const HeldReference& reference) {
  ComPtr<Point> point = MakeObject<Point>();
  point->SetXY(position.x, position.y);
  point->SetReference(reference);
  return point;
}

ComPtr<IPoint> MakePoint(double x, double y, ISpatialReference* reference) {
  ComPtr<Point> point = MakeObject<Point>();
  Check(point->SetSpatialReference(reference));
  Check(point->SetXY(x, y));
  return point;
}

static const ClassRows class_rows = {{kPointClass, CreateComponent<Point>}};

}  // namespace Vrel
