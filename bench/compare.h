// Our code beside the plain alternative, in one run: both take turns, block by block, and the
// quickest block of each counts, so other work on the machine touches both alike.
//
//   void CopyText(benchmark::State& state) {
//     Compare(state, [&] { … ours … }, [&] { … the other … });
//   }
//   BENCHMARK(CopyText);             // prints ours_ns, other_ns and ratio = ours_ns / other_ns
#ifndef BENCH_COMPARE_H_
#define BENCH_COMPARE_H_

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <limits>
#include <numeric>
#include <vector>

namespace Vrel {

// Long work in `parts`, of which the quickest time of each counts: on a busy machine few runs of
// the whole are left alone. Both take the number of the part.
template <class Ours, class Other>
void CompareParts(benchmark::State& state, size_t parts, Ours&& ours, Other&& other) {
  constexpr double kMost = std::numeric_limits<double>::max();
  std::vector<double> ours_ns(parts, kMost), other_ns(parts, kMost);
  const auto time = [](auto& body, size_t part, double* best) {
    const auto start = std::chrono::steady_clock::now();
    body(part);
    const std::chrono::duration<double, std::nano> spent = std::chrono::steady_clock::now() - start;
    *best = std::min(*best, spent.count());
  };
  for (auto _ : state) {
    for (size_t i = 0; i < parts; ++i) {
      time(ours, i, &ours_ns[i]);
      time(other, i, &other_ns[i]);
    }
  }
  const double ours_sum = std::accumulate(ours_ns.begin(), ours_ns.end(), 0.0);
  const double other_sum = std::accumulate(other_ns.begin(), other_ns.end(), 0.0);
  state.counters["ours_ns"] = ours_sum;
  state.counters["other_ns"] = other_sum;
  state.counters["ratio"] = ours_sum / other_sum;
}

template <class Ours, class Other>
void Compare(benchmark::State& state, Ours&& ours, Other&& other, int block = 1000) {
  auto time = [block](auto& body) {
    auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < block; ++i) body();
    std::chrono::duration<double, std::nano> spent = std::chrono::steady_clock::now() - start;
    return spent.count() / block;
  };
  double ours_ns = std::numeric_limits<double>::max(), other_ns = ours_ns;
  for (auto _ : state) {
    ours_ns = std::min(ours_ns, time(ours));
    other_ns = std::min(other_ns, time(other));
  }
  state.counters["ours_ns"] = ours_ns;
  state.counters["other_ns"] = other_ns;
  state.counters["ratio"] = ours_ns / other_ns;
}

}  // namespace Vrel

#endif  // BENCH_COMPARE_H_
