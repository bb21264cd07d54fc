// Property sets against a plain hash map: one answer of ten values, made, filled, read by name and
// released. Prints the median time of each and their ratio.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <unordered_map>
#include <variant>
#include <vector>

#include "platform/core/values.h"
#include "platform/data/property_set.h"

using namespace Vrel;

namespace {

struct Sample {
  const char16_t* name;
  std::variant<int32_t, double, const char16_t*> value;
};

// What one geocoded address carries.
constexpr Sample kAnswer[] = {
    {u"Status", u"M"},
    {u"Score", 98.25},
    {u"Match_addr", u"12 Larkspur Lane, Fernhollow"},
    {u"Addr_type", u"PointAddress"},
    {u"AddNum", 12},
    {u"StName", u"Larkspur"},
    {u"City", u"Fernhollow"},
    {u"Postal", u"00042"},
    {u"X", -89.65},
    {u"Y", 39.78},
};

void UsePropertySet() {
  ComPtr<IPropertySet> set = NewPropertySet();
  for (const Sample& sample : kAnswer) {
    std::visit([&](auto value) { set->SetProperty(sample.name, Variant(value)); }, sample.value);
  }
  for (const Sample& sample : kAnswer) {
    Variant value;
    set->GetProperty(sample.name, value.Out());
    benchmark::DoNotOptimize(value);
  }
}

void UseHashMap() {
  using Value = std::variant<int32_t, double, std::u16string>;
  std::unordered_map<std::u16string, Value> map;
  for (const Sample& sample : kAnswer) {
    std::visit([&](auto value) { map[sample.name] = value; }, sample.value);
  }
  for (const Sample& sample : kAnswer) {
    Value value = map.find(sample.name)->second;
    benchmark::DoNotOptimize(value);
  }
}

template <class Use>
double Nanoseconds(Use use) {
  auto begin = std::chrono::steady_clock::now();
  for (int i = 0; i < 100; ++i) use();
  return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - begin)
             .count() /
         100;
}

// Both in turn, so that what else runs on the machine meets both alike.
void AnswerOfTenValues(benchmark::State& state) {
  std::vector<double> set, map;
  for (auto _ : state) {
    set.push_back(Nanoseconds(UsePropertySet));
    map.push_back(Nanoseconds(UseHashMap));
  }
  auto median = [](std::vector<double>& times) {
    std::nth_element(times.begin(), times.begin() + times.size() / 2, times.end());
    return times[times.size() / 2];
  };
  state.counters["set_ns"] = median(set);
  state.counters["map_ns"] = median(map);
  state.counters["ratio"] = median(set) / median(map);
}
BENCHMARK(AnswerOfTenValues);

}  // namespace

BENCHMARK_MAIN();
