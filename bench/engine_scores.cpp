// What the engine does for each candidate of a request, in one run:
//
//   cmake -S . -B out/release -G Ninja -DCMAKE_BUILD_TYPE=Release
//   cmake --build out/release --target bench_engine_scores
//   out/release/bench_engine_scores
//
// ScoreStreetNames   "ratio": the time of CalculateScore by that of a plain edit distance of two
//                    rows, on pairs of real street names. Goal: at most 5
// CrossStreets       "times": how much longer 20,000 streets in each array take than 2,000, with
//                    crossings in proportion. Goal: at most 25
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <algorithm>

#include "compare.h"
#include "data.h"
#include "engine/definition/character_equivalency_table.h"
#include "engine/plugins/candidate.h"
#include "engine/plugins/create_plugin_method.h"
#include "engine/plugins/shapes.h"
#include "interfaces/engine/definition/value_buffer.h"

using namespace Vrel;

namespace {

// The argument list of both benchmarks: they write the two values straight into the public array
// before Execute. GetValue does not check its index, which must be 0 or 1.
class Arguments final : public ComObject<IValueBuffer> {
 public:
  HRESULT GetCount(int32_t* out) override { return HandOut(2, out); }
  HRESULT GetValue(int32_t index, VARIANT* out) override { return values[index].CopyTo(out); }
  HRESULT GetName(int32_t, BSTR*) override { return E_NOTIMPL; }
  HRESULT GetOriginalValue(int32_t, VARIANT*) override { return S_FALSE; }

  Variant values[2];
};

// Keeps two rows of the usual table: while row i is filled, last[j] is the distance from the first
// i - 1 characters of a to the first j of b. For "ab" and "b", last starts as {0, 1}, the first
// row becomes {1, 1} and the second {2, 1}, so the result is 1.
int32_t EditDistance(const String& a, const String& b) {
  std::vector<int32_t> last(b.size() + 1), row(b.size() + 1);
  for (size_t j = 0; j <= b.size(); ++j) last[j] = static_cast<int32_t>(j);
  for (size_t i = 1; i <= a.size(); ++i) {
    row[0] = static_cast<int32_t>(i);
    for (size_t j = 1; j <= b.size(); ++j) {
      row[j] = std::min({last[j - 1] + (a[i - 1] != b[j - 1]), last[j] + 1, row[j - 1] + 1});
    }
    std::swap(last, row);
  }
  // The swap has moved the finished row into last. With an empty a the loop never ran, and the
  // starting row gives the length of b.
  return last[b.size()];
}

void ScoreStreetNames(benchmark::State& state) {
  std::vector<std::string> names = ReadColumn("streets.csv.xz", "full_name");
  std::sort(names.begin(), names.end());
  // unique removes only neighbours that are equal, hence the sort before it.
  names.erase(std::unique(names.begin(), names.end()), names.end());
  if (names.size() < 2) return state.SkipWithError("no reference data");
  std::vector<String> texts;
  for (const std::string& name : names) texts.push_back(ToWide(name));
  const std::vector<Variant> values(texts.begin(), texts.end());

  ComPtr<ICharacterEquivalencyTable> table;
  ComPtr<IPluginMethod> method;
  ComPtr<IPropertySet> parameters = NewPropertySet();
  Check(LE::CharacterEquivalencyTable::BuildDefault(table.Out()));
  Check(parameters->SetProperty(u"SpellingSensitivity", Variant(80)));
  Check(parameters->SetProperty(u"CharacterTable", Variant(u"default")));
  // The end of this property's name repeats the value given for CharacterTable.
  Check(parameters->SetProperty(u"TransitionList::default", Variant(table)));
  Check(CreatePluginMethod(u"CalculateScore", method.Out()));
  Check(method->Configure(parameters.Get()));
  const auto arguments = MakeObject<Arguments>();
  Variant score;
  size_t ours = 0, other = 0;
  // The step leads far away in the sorted list, so that a name mostly meets one unlike itself.
  // With 10,000 names, 0 is paired with 1, 1 with 7920 and 2 with 5839.
  const auto partner = [&](size_t i) { return (i * 7919 + 1) % texts.size(); };
  Compare(
      state,
      [&] {
        // Each side has its own counter, so both go through the same pairs in the same order,
        // however their calls are interleaved.
        const size_t i = ours++ % texts.size();
        arguments->values[0] = values[i];
        arguments->values[1] = values[partner(i)];
        Check(method->Execute(arguments.Get(), nullptr, score.Out()));
      },
      [&] {
        const size_t i = other++ % texts.size();
        // Without this the unused result would let the compiler drop the whole calculation.
        benchmark::DoNotOptimize(EditDistance(texts[i], texts[partner(i)]));
      },
      static_cast<int>(texts.size()));
}
BENCHMARK(ScoreStreetNames)->Unit(benchmark::kMillisecond);

// A street of two points.
class Street final : public ComObject<IDatabaseRecord, IPrimitiveShape> {
 public:
  Street(double x1, double y1, double x2, double y2) : xy_{x1, y1, x2, y2} {}
  HRESULT GetRecordId(uint32_t*) override { return E_NOTIMPL; }
  HRESULT GetFieldValue(uint32_t, const char16_t**) override { return E_NOTIMPL; }
  // The record is its own shape, whichever field is asked for.
  HRESULT GetShape(int32_t, IPrimitiveShape** out) override {
    return ComPtr<IPrimitiveShape>(this).CopyTo(out);
  }
  HRESULT HasZ(bool* out) override { return HandOut(false, out); }
  HRESULT HasM(bool* out) override { return HandOut(false, out); }
  HRESULT IsEmpty(bool* out) override { return HandOut(false, out); }
  HRESULT GetExtent(int32_t, ShapeExtent*) override { return E_NOTIMPL; }
  HRESULT GetPartCount(uint32_t* out) override { return HandOut(1u, out); }
  HRESULT GetPointCount(int32_t, uint32_t* out) override { return HandOut(2u, out); }
  // One part that starts at point 0. The caller's array needs room for four doubles, x and y of
  // each point in turn; the last two arrays stay untouched, in line with HasZ and HasM.
  HRESULT GetPoints(uint32_t* first_points, double* xy, double*, double*) override {
    *first_points = 0;
    std::copy(xy_, xy_ + 4, xy);
    return S_OK;
  }
  HRESULT GetCoordref(ICoordref** out) override { return ComPtr<ICoordref>().CopyTo(out); }
  HRESULT SetEmpty() override { return E_NOTIMPL; }
  HRESULT IsPolygon(bool* out) override { return HandOut(false, out); }

 private:
  const double xy_[4];
};

// Each street of the first array begins where one of the second does.
Variant MakeStreets(int count, bool east) {
  ComPtr<IArray> streets = NewArray();
  for (int i = 0; i < count; ++i) {
    // 7919 is a prime that does not divide either count, so each place comes up exactly once. With
    // 2,000 streets, i = 1 gives place 1919.
    const int place = i * 7919 % count;  // not sorted
    // The division is one of integers: 100 places to a column, 300 apart. Place 1919 lies at x =
    // 5700, y = 5700. Streets are only 100 long, so one meets just the street of the other array
    // at its own place, and crossings grow with the count.
    const double x = place / 100 * 300.0, y = place % 100 * 300.0;
    auto candidate = MakeObject<Candidate>();
    candidate->computed_row = MakeObject<Street>(x, y, east ? x + 100 : x, east ? y : y + 100);
    candidate->values_bound = true;
    candidate->match_address = u"A STREET";
    Check(streets->Add(candidate.As<ICandidate>().Get()));
  }
  return streets;
}

void CrossStreets(benchmark::State& state) {
  // Freed memory stays here: getting it back from the kernel would take most of the time.
  mallopt(M_TRIM_THRESHOLD, INT32_MAX);
  mallopt(M_MMAP_THRESHOLD, INT32_MAX);
  ComPtr<IPluginMethod> method;
  Check(CreatePluginMethod(u"Intersection", method.Out()));
  Check(method->Configure(NewPropertySet().Get()));
  const ComPtr<Arguments> few = MakeObject<Arguments>(), many = MakeObject<Arguments>();
  // The flag is also the index: value 0 holds the streets that run along y, value 1 those along x.
  for (bool east : {false, true}) {
    few->values[east] = MakeStreets(2000, east);
    many->values[east] = MakeStreets(20000, east);
  }
  // The time is taken before crossings is destroyed, so releasing the result does not count.
  const auto run = [&](const ComPtr<Arguments>& arguments) {
    Variant crossings;
    const auto start = Clock::now();
    Check(method->Execute(arguments.Get(), nullptr, crossings.Out()));
    return Seconds(start);
  };
  // The shortest run is kept over all iterations, as other work on the machine can only lengthen
  // one. The start values lie above any real time.
  double few_seconds = 1e9, many_seconds = 1e9;
  for (auto _ : state) {
    for (int i = 0; i < 20; ++i) few_seconds = std::min(few_seconds, run(few));
    for (int i = 0; i < 5; ++i) many_seconds = std::min(many_seconds, run(many));
  }
  state.counters["few_ms"] = few_seconds * 1000;
  // Ten times the streets would give 10 if time grew linearly, and 100 if each street were
  // compared with each other one.
  state.counters["times"] = many_seconds / few_seconds;
}
BENCHMARK(CrossStreets)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
