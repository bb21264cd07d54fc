// Formats and numbers against the standard library's own.
#include "platform/core/text.h"

#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstdlib>

using namespace Vrel;

namespace {

// The name is made before the loop, so only the formatting is timed. The number grows with each
// round, so no two lines are alike.
void FormatLine(benchmark::State& state) {
  const String name = u"Main Street";
  int rows = 0;
  for (auto _ : state) benchmark::DoNotOptimize(Format("%s: %d rows", name, rows++));
}
void SnprintfLine(benchmark::State& state) {
  int rows = 0;
  for (auto _ : state) {
    // At most 28 characters are written: 11 of the name, 2, up to 10 digits and 5. So the length
    // returned stays within the buffer.
    char line[64];
    int length = std::snprintf(line, sizeof(line), "%s: %d rows", "Main Street", rows++);
    // Building a String belongs to the measured work.
    benchmark::DoNotOptimize(String(line, line + length));
  }
}
BENCHMARK(FormatLine);
BENCHMARK(SnprintfLine);

void ToNumberCoordinate(benchmark::State& state) {
  const String text = u"-117.19512345";
  for (auto _ : state) benchmark::DoNotOptimize(ToNumber<double>(text));
}
void StrtodCoordinate(benchmark::State& state) {
  const char* text = "-117.19512345";
  for (auto _ : state) benchmark::DoNotOptimize(std::strtod(text, nullptr));
}
BENCHMARK(ToNumberCoordinate);
BENCHMARK(StrtodCoordinate);

}  // namespace

BENCHMARK_MAIN();
