// A shape of the engine with given parts.
//
//   auto line = TestShape::Make({{{0, 0}, {10, 0}}});
#ifndef TESTS_MODULE_SHAPES_TEST_SHAPE_H_
#define TESTS_MODULE_SHAPES_TEST_SHAPE_H_

#include <algorithm>
#include <vector>

#include "interfaces/engine/plugins/primitive_shape.h"
#include "platform/com/com_object.h"

namespace Vrel {

// Keeps the points of all parts in one list and answers from its public fields, so a test can
// change z, m, the starts or the status after Make. Nothing keeps these in step: z and m need one
// value for each point if they are set at all.
class TestShape final : public ComObject<IPrimitiveShape> {
 public:
  using Parts = std::vector<std::vector<std::pair<double, double>>>;
  static ComPtr<TestShape> Make(const Parts& parts) { return MakeObject<TestShape>(parts); }

  explicit TestShape(const Parts& parts) {
    for (const auto& part : parts) {
      // Half the numbers so far is the index of the part's first point: parts of 4 and 3 points
      // start at 0 and 4.
      starts.push_back(static_cast<uint32_t>(xy.size() / 2));
      for (auto [x, y] : part) xy.insert(xy.end(), {x, y});
    }
  }

  HRESULT HasZ(bool* out) override { return Set(!z.empty(), out); }
  HRESULT HasM(bool* out) override { return Set(!m.empty(), out); }
  HRESULT IsEmpty(bool* out) override { return Set(xy.empty(), out); }
  HRESULT GetExtent(int32_t, ShapeExtent* out) override { return Set(extent, out); }
  HRESULT GetPartCount(uint32_t* out) override {
    return Set(static_cast<uint32_t>(starts.size()), out);
  }
  HRESULT GetPointCount(int32_t part, uint32_t* out) override {
    // Part 0 stands for the whole shape here; counts of single parts aren't given.
    return part == 0 ? Set(static_cast<uint32_t>(xy.size() / 2), out) : E_NOTIMPL;
  }
  // Null means not wanted, except for xy_out, which must have room for two numbers per point.
  HRESULT GetPoints(uint32_t* first_points, double* xy_out, double* z_out, double* m_out) override {
    if ((z_out && z.empty()) || (m_out && m.empty())) return E_UNEXPECTED;
    if (first_points) std::copy(starts.begin(), starts.end(), first_points);
    std::copy(xy.begin(), xy.end(), xy_out);
    if (z_out) std::copy(z.begin(), z.end(), z_out);
    if (m_out) std::copy(m.begin(), m.end(), m_out);
    // The arrays are filled even when the status is a failure.
    return result;
  }
  // Succeeds with null: the shape has no reference of its own.
  HRESULT GetCoordref(ICoordref** out) override { return Set<ICoordref*>(nullptr, out); }
  HRESULT SetEmpty() override { return E_NOTIMPL; }
  HRESULT IsPolygon(bool* out) override { return Set(polygon, out); }

  std::vector<uint32_t> starts;
  std::vector<double> xy, z, m;
  ShapeExtent extent = kEmptyExtent;  // as given, whatever the points are
  bool polygon = false;
  HRESULT result = S_OK;

 private:
  template <class T>
  static HRESULT Set(T value, T* out) {
    *out = value;
    return S_OK;
  }
};

}  // namespace Vrel

#endif  // TESTS_MODULE_SHAPES_TEST_SHAPE_H_
