// Houses placed on real streets beside GEOS, in one run:
//
//   cmake -S . -B out/release -G Ninja -DCMAKE_BUILD_TYPE=Release
//   cmake --build out/release --target bench_engine_interpolate
//   out/release/bench_engine_interpolate
//
// "times" is how often GEOSInterpolateNormalized places a point in the time in which we place one.
// Both have the line in memory in their own form; ours comes as a record of an index gives it, and
// the percentage and the side of the street as values of any kind. The run fails when a place
// differs by a millimeter.
#include <benchmark/benchmark.h>
#include <geos_c.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "data.h"
#include "engine/plugins/create_plugin_method.h"
#include "index/structures/shape/primitive_shape_wrp.h"
#include "interfaces/engine/definition/value_buffer.h"
#include "module/values/variants.h"
#include "platform/data/property_set.h"
#include "platform/geometry/geometry.h"

using namespace Vrel;

namespace {

class Arguments final : public ComObject<IValueBuffer> {
 public:
  HRESULT GetCount(int32_t* out) override {
    *out = 3;
    return S_OK;
  }
  HRESULT GetValue(int32_t index, VARIANT* out) override { return values[index].CopyTo(out); }
  HRESULT GetName(int32_t, BSTR*) override { return E_NOTIMPL; }
  HRESULT GetOriginalValue(int32_t, VARIANT*) override { return E_NOTIMPL; }

  Variant values[3] = {{}, 0.0, u"L"};
};

void InterpolateOnStreets(benchmark::State& state) {
  GEOSContextHandle_t geos = GEOS_init_r();
  std::vector<ComPtr<IPrimitiveShape>> shapes;
  std::vector<GEOSGeometry*> lines;
  for (const std::string& wkt : ReadColumn("streets.csv.xz", "wkt")) {
    SShapeData shape;
    shape.is_null = false;
    for (const char* next = wkt.c_str() + wkt.find('('); *next == '(' || *next == ',';) {
      char* end;
      SShapePoint point;
      point.x = std::strtod(next + 1, &end) * 80000;  // about meters
      point.y = std::strtod(end, &end) * 111195;
      shape.points.push_back(point);
      next = end;
    }
    const auto count = static_cast<uint32_t>(shape.points.size());
    GEOSCoordSequence* points = GEOSCoordSeq_create_r(geos, count, 2);
    for (uint32_t i = 0; i < count; ++i) {
      GEOSCoordSeq_setXY_r(geos, points, i, shape.points[i].x, shape.points[i].y);
    }
    lines.push_back(GEOSGeom_createLineString_r(geos, points));
    shape.parts = {count};
    shapes.push_back(MakeObject<PrimitiveShapeWrp>(std::move(shape), nullptr));
  }
  if (lines.empty()) return state.SkipWithError("no reference data");

  ComPtr<IPluginMethod> method;
  ComPtr<ISpatialReference> meters;
  ComPtr<IPropertySet> parameters = NewPropertySet();
  if (Failed(CreatePluginMethod(u"Interpolate", method.Out())) ||
      Failed(MakeSpatialReference(u"EPSG:32619", meters.Out())) ||
      Failed(parameters->SetProperty(u"Locator.SpatialReference", Variant(meters))) ||
      Failed(method->Configure(parameters.Get()))) {
    return state.SkipWithError("not configured");
  }
  const auto arguments = MakeObject<Arguments>();
  Variant place;
  const auto place_ours = [&](size_t i) {
    arguments->values[0] = shapes[i];
    arguments->values[1] = static_cast<double>(i % 101);
    return method->Execute(arguments.Get(), nullptr, place.Out());
  };
  const auto place_theirs = [&](size_t i) {
    return GEOSInterpolateNormalized_r(geos, lines[i], static_cast<double>(i % 101) / 100);
  };
  double farthest = 0;
  for (size_t i = 0; i < lines.size(); ++i) {
    double ours[2] = {}, x = 0, y = 0;
    GEOSGeometry* point = place_theirs(i);
    GEOSGeomGetX_r(geos, point, &x);
    GEOSGeomGetY_r(geos, point, &y);
    GEOSGeom_destroy_r(geos, point);
    if (Failed(place_ours(i))) return state.SkipWithError("not placed");
    ObjectOf<IPrimitiveShape>(place)->GetPoints(nullptr, ours, nullptr, nullptr);
    farthest = std::max(farthest, std::hypot(ours[0] - x, ours[1] - y));
  }
  if (!(farthest < 0.001)) return state.SkipWithError("placed elsewhere");

  double ours = 1, theirs = 1;
  for (auto _ : state) {
    auto start = Clock::now();
    for (size_t i = 0; i < lines.size(); ++i) place_ours(i);
    ours = std::min(ours, Seconds(start) / static_cast<double>(lines.size()));
    start = Clock::now();
    for (size_t i = 0; i < lines.size(); ++i) GEOSGeom_destroy_r(geos, place_theirs(i));
    theirs = std::min(theirs, Seconds(start) / static_cast<double>(lines.size()));
  }
  state.counters["ns"] = ours * 1e9;
  state.counters["times"] = ours / theirs;
  for (GEOSGeometry* line : lines) GEOSGeom_destroy_r(geos, line);
  GEOS_finish_r(geos);
}
BENCHMARK(InterpolateOnStreets)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
