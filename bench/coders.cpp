// The coders of index components beside zstd and zlib on the same data, in one run:
//
//   cmake -S . -B out/release -G Ninja -DCMAKE_BUILD_TYPE=Release
//   cmake --build out/release --target bench_coders && out/release/bench_coders
//
// Each line is one kind of data. "speed" is how many values (or bytes of text) we decode in the
// time in which the other decodes one; "size" is our size by the other's. Asked for are, on lists
// of relationships, a speed of at least 0.5 and a size of at most 1, and for texts a size of at
// most 1.1.
#include <benchmark/benchmark.h>
#include <zlib.h>
#include <zstd.h>

#include <algorithm>
#include <string>
#include <vector>

#include "data.h"
#include "storage/coders/block_coders.h"
#include "storage/coders/group_code.h"
#include "storage/coders/num_len.h"
#include "storage/streams/word_mem_stream.h"

using namespace Vrel;

namespace {

// ---- Numbers -----------------------------------------------------------------------------------

void DecodeNumbers(benchmark::State& state, Numbers (*make)(), uint32_t block) {
  const Numbers numbers = make();
  if (numbers.empty()) return state.SkipWithError("no reference data");

  CZWordMemStream written;
  CCompStream out(CZStream::kWriting, &written);
  QBIndex::CUINT32Compressor compressor;
  std::vector<uint64_t> directory;
  for (size_t i = 0; i < numbers.size(); i += block) {
    directory.push_back(written.GetWords().size() * 4);
    compressor.Compress({&numbers[i], std::min<size_t>(block, numbers.size() - i)}, out);
    if (out.GetBitCount() > 0) out.FlushWord();
  }
  QBIndex::CUINT64Compressor().Compress(directory, out);
  out.Close();
  const size_t bytes = numbers.size() * 4;
  std::vector<char> packed(ZSTD_compressBound(bytes));
  packed.resize(ZSTD_compress(packed.data(), packed.size(), numbers.data(), bytes, 3));

  Numbers values(block), unpacked(numbers.size());
  double ours = 0, theirs = 0;
  for (auto _ : state) {
    CZWordMemStream words(written.GetWords());
    auto start = Clock::now();
    CCompStream in(CZStream::kReading, &words);
    for (size_t i = 0; i < directory.size(); ++i) {
      QBIndex::CUINT32Decompressor().Decompress(values, in, block);
      benchmark::DoNotOptimize(values.data());
      in.SkipBits(32 - in.GetBitCount());
    }
    double seconds = Seconds(start);
    ours += seconds;
    state.SetIterationTime(seconds);
    if (values.back() != numbers.back()) state.SkipWithError("decoded wrongly");

    start = Clock::now();
    ZSTD_decompress(unpacked.data(), bytes, packed.data(), packed.size());
    benchmark::DoNotOptimize(unpacked.data());
    theirs += Seconds(start);
  }
  // What the heads of the blocks take: rule, tree and symbols.
  uint64_t head_bits = 0;
  CZWordMemStream words(written.GetWords());
  CCompStream in(CZStream::kReading, &words);
  auto place = [&] { return words.BufferByteOffset() * 8 + in.GetBitCount() - 32; };
  for (size_t i = 0; i < directory.size(); ++i) {
    const uint64_t start = place();
    const uint32_t count = ReadGroupCode(7, in);
    CNumLenDecompDispatcher sequence(in);
    sequence.BeginDecode();
    head_bits += place() - start;
    sequence.DecodeBlock(values.data(), count);
    in.SkipBits(32 - in.GetBitCount());
  }
  const double decoded = static_cast<double>(numbers.size() * state.iterations()) / 1e6;
  state.counters["heads"] = static_cast<double>(head_bits) / numbers.size();
  state.counters["M/s"] = decoded / ours;
  state.counters["zstd M/s"] = decoded / theirs;
  state.counters["speed"] = theirs / ours;
  state.counters["bits each"] =
      static_cast<double>(written.GetWords().size()) * 32 / numbers.size();
  state.counters["size"] = static_cast<double>(written.GetWords().size()) * 4 / packed.size();
}

#define NUMBERS(make, block)                          \
  BENCHMARK_CAPTURE(DecodeNumbers, make, make, block) \
      ->UseManualTime()                               \
      ->Unit(benchmark::kMillisecond)
NUMBERS(StreetsOfAddresses, 512);
NUMBERS(CitiesOfAddresses, 512);
NUMBERS(NamesOfPlaces, 512);
NUMBERS(KeysAtRandom, 512);
NUMBERS(LongRuns, 1024);       // no goal: a bit a value is the least once a block holds two
NUMBERS(RandomNumbers, 1024);  // no goal: numbers cannot be stored plainly

// ---- Texts -------------------------------------------------------------------------------------

// Sorted street names in blocks of `count`, each as the same UTF-16 buffer for both.
void DecodeStreetNames(benchmark::State& state) {
  std::vector<std::string> names = ReadColumn("streets.csv.xz", "full_name");
  if (names.empty()) return state.SkipWithError("no reference data");
  std::sort(names.begin(), names.end());
  if (state.range(1)) names.erase(std::unique(names.begin(), names.end()), names.end());
  const size_t count = static_cast<size_t>(state.range(0));
  CZWordMemStream written;
  CCompStream out(CZStream::kWriting, &written);
  QBIndex::CStringCompressor compressor;
  std::vector<std::vector<Bytef>> packed;
  size_t packed_size = 0, bytes = 0;
  double ours = 0, theirs = 0, writing = 0, packing = 0;
  for (size_t i = 0; i < names.size(); i += count) {
    std::vector<String> block;
    String buffer;
    for (size_t j = i; j < std::min(names.size(), i + count); ++j) {
      block.emplace_back(names[j].begin(), names[j].end());
      buffer += block.back() + u'\n';
    }
    buffer += u'\0';
    bytes += buffer.size() * 2;
    auto start = Clock::now();
    compressor.Compress(block, out);
    writing += Seconds(start);
    if (out.GetBitCount() > 0) out.FlushWord();
    start = Clock::now();
    uLongf size = compressBound(buffer.size() * 2);
    packed.emplace_back(size);
    compress2(packed.back().data(), &size, reinterpret_cast<const Bytef*>(buffer.data()),
              buffer.size() * 2, 6);
    packing += Seconds(start);
    packed.back().resize(size);
    packed_size += size;
  }
  out.Close();

  String buffer;
  std::vector<Bytef> unpacked(bytes);
  for (auto _ : state) {
    CZWordMemStream words(written.GetWords());
    auto start = Clock::now();
    CCompStream in(CZStream::kReading, &words);
    for (size_t i = 0; i < packed.size(); ++i) {
      QBIndex::CStringDecompressor::ReadCount(in, static_cast<uint32_t>(count));
      QBIndex::CStringDecompressor::DecodeString(buffer, in);
      benchmark::DoNotOptimize(buffer.data());
      in.SkipBits(32 - in.GetBitCount());
    }
    double seconds = Seconds(start);
    ours += seconds;
    state.SetIterationTime(seconds);
    start = Clock::now();
    for (const auto& block : packed) {
      uLongf size = unpacked.size();
      uncompress(unpacked.data(), &size, block.data(), block.size());
      benchmark::DoNotOptimize(unpacked.data());
    }
    theirs += Seconds(start);
  }
  const double decoded = static_cast<double>(bytes * state.iterations()) / 1e6;
  state.counters["MB/s"] = decoded / ours;
  state.counters["zlib MB/s"] = decoded / theirs;
  state.counters["speed"] = theirs / ours;
  state.counters["writing speed"] = packing / writing;
  state.counters["size"] = static_cast<double>(written.GetWords().size()) * 4 / packed_size;
}
BENCHMARK(DecodeStreetNames)
    ->ArgsProduct({{256, 512, 1024, 4096}, {0, 1}})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
