// Projecting points through the layer beside PROJ's own C interface.
//
// Every row measures both, block by block in turns, and takes the quickest block of each, so that
// other work on the machine touches both alike. `ratio` is the layer's time over PROJ's: at
// most 1.3 is wanted where one point is filled, projected and read again.
#include <benchmark/benchmark.h>
#include <proj.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <limits>
#include <thread>
#include <vector>

#include "platform/core/create.h"
#include "platform/core/text.h"
#include "platform/geometry/geometry.h"

using namespace Vrel;

namespace {

constexpr int kBlock = 1000;

struct Case {
  const char* name;
  const char16_t* from;
  const char16_t* to;
  double x, y;
};
const Case kCases[] = {
    {"degrees to mercator", kWgs84Text, u"EPSG:3857", 10, 50},
    {"mercator to degrees", u"EPSG:3857", kWgs84Text, 1113194.9, 6446275.8},
    {"degrees to feet", kWgs84Text, u"EPSG:2227", -122, 37.5},
    {"degrees to UTM", kWgs84Text, u"EPSG:32632", 10, 50},
};

// Along a row of positions, some meters from one to the next.
double Step(const Case& c, int i) { return c.x + i * (std::abs(c.x) > 180 ? 10.0 : 1e-4); }

class Bare {
 public:
  explicit Bare(const Case& c) : context_(proj_context_create()) {
    proj_context_set_enable_network(context_, 0);
    PJ* raw =
        proj_create_crs_to_crs(context_, ToUtf8(c.from).c_str(), ToUtf8(c.to).c_str(), nullptr);
    operation_ = proj_normalize_for_visualization(context_, raw);
    proj_destroy(raw);
  }
  ~Bare() {
    proj_destroy(operation_);
    proj_context_destroy(context_);
  }
  void Run(const Case& c) {
    for (int i = 0; i < kBlock; ++i) {
      PJ_COORD at = proj_trans(operation_, PJ_FWD, proj_coord(Step(c, i), c.y, 0, HUGE_VAL));
      benchmark::DoNotOptimize(at);
    }
  }

 private:
  PJ_CONTEXT* context_;
  PJ* operation_;
};

class Layer {
 public:
  explicit Layer(const Case& c) : point_(CreateObject<IPoint>(kPointClass)) {
    MakeSpatialReference(c.from, from_.Out());
    MakeSpatialReference(c.to, to_.Out());
    CoGetClassObject(kPointClass, IClassFactory::kIid, reinterpret_cast<void**>(factory_.Out()));
  }
  void Run(const Case& c) {
    for (int i = 0; i < kBlock; ++i) Project(point_.Get(), c, i);
  }
  void RunWithNewPoints(const Case& c) {
    for (int i = 0; i < kBlock; ++i) {
      ComPtr<IPoint> point;
      factory_->CreateInstance(nullptr, IPoint::kIid, reinterpret_cast<void**>(point.Out()));
      Project(point.Get(), c, i);
    }
  }

 private:
  void Project(IPoint* point, const Case& c, int i) {
    double x, y;
    point->SetSpatialReference(from_.Get());
    point->SetXY(Step(c, i), c.y);
    point->Project(to_.Get());
    point->GetXY(&x, &y);
    benchmark::DoNotOptimize(x);
    benchmark::DoNotOptimize(y);
  }

  ComPtr<ISpatialReference> from_, to_;
  ComPtr<IPoint> point_;
  ComPtr<IClassFactory> factory_;
};

template <class Body>
void KeepLeast(double* least, Body body) {
  auto start = std::chrono::steady_clock::now();
  body();
  std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
  *least = std::min(*least, time.count() / kBlock);
}

void ProjectPoints(benchmark::State& state, const Case& c) {
  Bare bare(c);
  Layer layer(c);
  double bare_ns = std::numeric_limits<double>::infinity(), layer_ns = bare_ns, new_ns = bare_ns;
  for (auto _ : state) {
    KeepLeast(&bare_ns, [&] { bare.Run(c); });
    KeepLeast(&layer_ns, [&] { layer.Run(c); });
    KeepLeast(&new_ns, [&] { layer.RunWithNewPoints(c); });
  }
  state.counters["proj_ns"] = bare_ns;
  state.counters["layer_ns"] = layer_ns;
  state.counters["ratio"] = layer_ns / bare_ns;
  state.counters["ratio_new_point"] = new_ns / bare_ns;
}

// A million points to a system in feet, all threads with the same two references.
void ProjectMillion(benchmark::State& state) {
  const Case& c = kCases[2];
  Layer layer(c);
  for (auto _ : state) {
    std::vector<std::thread> threads;
    for (int t = 0; t < state.range(0); ++t) {
      threads.emplace_back([&] {
        Layer own(layer);
        for (int64_t block = 0; block < 1000000 / kBlock / state.range(0); ++block) {
          own.RunWithNewPoints(c);
        }
      });
    }
    for (std::thread& thread : threads) thread.join();
  }
}

}  // namespace

int main(int argc, char** argv) {
  for (const Case& c : kCases) {
    benchmark::RegisterBenchmark(c.name, ProjectPoints, c)->MinTime(0.5);
  }
  benchmark::RegisterBenchmark("a million on threads", ProjectMillion)
      ->Arg(1)
      ->Arg(8)
      ->UseRealTime()
      ->Unit(benchmark::kMillisecond);
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
