// Compressed value storages beside a plain std::vector and beside zstd, in one run:
//
//   cmake -S . -B out/release -G Ninja -DCMAKE_BUILD_TYPE=Release
//   cmake --build out/release --target bench_value_storage && out/release/bench_value_storage
//
// GetAtRandom  look-ups of values whose blocks are cached, by how many there are. "speed" is how
//              many we do in the time in which the vector does one; asked for is 0.08. "lock" is
//              the same for the vector behind a free lock, which is the most that we can reach.
// ReadAll      everything in its order, by lists of 20 and by a call for all. "speed" is how many
//              values we read in the time in which zstd (level 3) unpacks one, "size" is our size
//              by its. Asked for are, on the relationships of an index, at least 0.5 and at most 1.
// Budget       ten million values read at random under a limit of 1 MiB: by how much the process
//              grows, in MiB.
#include <benchmark/benchmark.h>
#include <malloc.h>
#include <zstd.h>

#include <algorithm>
#include <mutex>
#include <random>

#include "data.h"
#include "storage/index-files/comp_storage_writer.h"
#include "storage/index-files/fc_comp_storage.h"

using namespace Vrel;

namespace {

using Storage = CHndl<CFCCompStorage<uint32_t>>;

CHndl<CCompFileStream> Store(const Numbers& numbers, uint32_t block) {
  auto stream = MakeEngineObject<CCompFileStream>(CZStream::kWriting);
  stream->OpenMemory(1 << 20, CCompFileStream::kComponentWords);
  StoreValues<uint32_t>(numbers, *stream, block);
  stream->SwitchToRead();
  return stream;
}

Numbers AtRandom(uint32_t count, uint32_t below) {
  std::mt19937 random(4);
  Numbers numbers(count);
  for (uint32_t& number : numbers) number = random() % below;
  return numbers;
}

// The quickest round counts, so that other work on the machine shows least.
template <class Body>
void Time(double& quickest, Body&& body) {
  const auto start = Clock::now();
  body();
  quickest = std::min(quickest, Seconds(start));
}

// ---- Look-ups ----------------------------------------------------------------------------------

void GetAtRandom(benchmark::State& state) {
  const uint32_t count = static_cast<uint32_t>(state.range(0));
  const Numbers numbers = AtRandom(count, 1000), places = AtRandom(1000000, count);
  const auto storage = MakeEngineObject<CFCCompStorage<uint32_t>>(Store(numbers, 8192), 0, 1000);
  for (uint32_t place : places) {
    if (storage->GetAt(place) != numbers[place]) return state.SkipWithError("read wrongly");
  }

  ShortLock lock;
  double ours = 1, vector = 1, locked = 1;
  for (auto _ : state) {
    uint32_t sum = 0;
    Time(ours, [&] {
      for (uint32_t place : places) sum += storage->GetAt(place);
    });
    Time(vector, [&] {
      for (uint32_t place : places) sum += numbers[place];
    });
    Time(locked, [&] {
      for (uint32_t place : places) {
        std::lock_guard guard(lock);
        sum += numbers[place];
      }
    });
    benchmark::DoNotOptimize(sum);
  }
  state.counters["ns"] = ours * 1e9 / places.size();
  state.counters["vector ns"] = vector * 1e9 / places.size();
  state.counters["speed"] = vector / ours;
  state.counters["lock"] = vector / locked;
}
BENCHMARK(GetAtRandom)
    ->Arg(100000)
    ->Arg(1000000)
    ->Arg(8000000)  // what the cache of a word tree begins with
    ->MinTime(1)
    ->Unit(benchmark::kMillisecond);

// ---- All in a row ------------------------------------------------------------------------------

void ReadAll(benchmark::State& state, const std::vector<Numbers>& arrays, uint32_t block) {
  struct Array {
    Storage storage;
    std::vector<char> packed;
  };
  std::vector<Array> stored;
  double count = 0, size = 0, their_size = 0;
  for (const Numbers& numbers : arrays) {
    const auto stream = Store(numbers, block);
    std::vector<char> packed(ZSTD_compressBound(numbers.size() * 4));
    packed.resize(
        ZSTD_compress(packed.data(), packed.size(), numbers.data(), numbers.size() * 4, 3));
    count += static_cast<double>(numbers.size());
    size += static_cast<double>(stream->GetSize());
    their_size += static_cast<double>(packed.size());
    // The cache is small: every block is decoded again.
    stored.push_back({MakeEngineObject<CFCCompStorage<uint32_t>>(stream, 0, 2), packed});
  }
  if (stored.empty()) return state.SkipWithError("no reference data");

  Numbers out;
  double ours = 1, in_lists = 1, theirs = 1;
  const auto read = [&](double& time, auto body) {
    double sum = 0;
    for (size_t i = 0; i < stored.size(); ++i) {
      out.assign(arrays[i].size(), 0);
      double seconds = 1;
      Time(seconds, [&] { body(stored[i]); });
      sum += seconds;
      if (out != arrays[i]) state.SkipWithError("read wrongly");
    }
    time = std::min(time, sum);
  };
  for (auto _ : state) {
    read(ours, [&](Array& array) { array.storage->GetRange(0, out.size(), out.data()); });
    read(in_lists, [&](Array& array) {
      for (size_t i = 0; i < out.size(); i += 20) {
        array.storage->GetRange(i, std::min<size_t>(20, out.size() - i), &out[i]);
      }
    });
    read(theirs, [&](Array& array) {
      ZSTD_decompress(out.data(), out.size() * 4, array.packed.data(), array.packed.size());
    });
  }
  state.counters["M/s"] = count / 1e6 / ours;
  state.counters["zstd M/s"] = count / 1e6 / theirs;
  state.counters["speed"] = theirs / ours;
  state.counters["in lists"] = theirs / in_lists;
  state.counters["size"] = size / their_size;
}
#define READ_ALL(name, arrays, block) \
  BENCHMARK_CAPTURE(ReadAll, name, arrays, block)->Unit(benchmark::kMillisecond)
READ_ALL(Addresses, IndexOfAddresses(), 512);
READ_ALL(Streets, IndexOfStreets(), 512);  // so small that the head of each block weighs: 1.05
READ_ALL(Places, IndexOfPlaces(), 512);
READ_ALL(KeysAtRandom, {KeysAtRandom()}, 512);
READ_ALL(LongRuns, {LongRuns()}, 1024);            // no goal: a bit a value is the least
READ_ALL(RandomNumbers, {RandomNumbers()}, 1024);  // no goal: numbers cannot be stored plainly

// ---- Memory ------------------------------------------------------------------------------------

void Budget(benchmark::State& state) {
  const auto stream = Store(AtRandom(10000000, 1000), 512);
  const auto places = AtRandom(200000, 10000000);
  const auto used = [] { return static_cast<double>(mallinfo2().uordblks + mallinfo2().hblkhd); };
  const double before = used();
  const auto storage = MakeEngineObject<CFCCompStorage<uint32_t>>(stream, 0, 1000);
  storage->SetMemoryLimit(1 << 20);
  for (auto _ : state) {
    for (uint32_t place : places) benchmark::DoNotOptimize(storage->GetAt(place));
  }
  state.counters["grown"] = (used() - before) / (1 << 20);
  state.counters["told"] = static_cast<double>(storage->GetMemoryUsed()) / (1 << 20);
}
BENCHMARK(Budget)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
