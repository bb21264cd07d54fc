// The external sort beside "sort -n" of the GNU tools, on the same random numbers and with the same
// memory: numbers of 8 bytes in a scratch array, and lines of text.
//
//   bench_external_sort [numbers]        100000000 unless given: takes minutes and 6 GB of the
//                                        folder for temporary files, all removed at the end
#include "storage/sort/external_sort.h"

#include <sys/resource.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "platform/core/path.h"

using namespace Vrel;

namespace {

namespace fs = std::filesystem;

constexpr uint32_t kShift = 20, kCachedBlocks = 7;  // 8 blocks of 8 MiB
constexpr uint64_t kMostMemory = 200;               // MiB, of the whole process
constexpr double kLeastRatio = 5;

uint64_t RandomNumber(uint64_t i) {
  uint64_t x = (i + 1) * 0x9E3779B97F4A7C15;
  x = (x ^ (x >> 30)) * 0xBF58476D1CE4E5B9;
  x = (x ^ (x >> 27)) * 0x94D049BB133111EB;
  return x ^ (x >> 31);
}

template <class Body>
double Seconds(Body&& body) {
  const auto start = std::chrono::steady_clock::now();
  body();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

int Fail(const char* reason) {
  std::fprintf(stderr, "%s\n", reason);
  return 1;
}

int Run(const fs::path& folder, uint64_t count) {
  // Lines of up to 21 bytes three times: the file, the other program's runs and its result.
  if (fs::space(folder).available < count * 21 * 3 + (1 << 30)) return Fail("too little room");

  CTmpFileArray<uint64_t> numbers;
  numbers.Create(JoinPath(ToWide(folder.native()), u"numbers"), kShift, kCachedBlocks);
  const double append = Seconds([&] {
    for (uint64_t i = 0; i < count; ++i) numbers.Append(RandomNumber(i));
  });
  const double sort = Seconds([&] { ExternalSort(numbers, std::less<uint64_t>()); });
  bool is_sorted = numbers.GetCount() == count;
  uint64_t sum = 0;
  const double read = Seconds([&] {
    for (uint64_t i = 0, last = 0; i < count; ++i) {
      const uint64_t number = numbers.At(i);
      is_sorted &= last <= number;
      last = number;
      sum += number;
    }
  });
  for (uint64_t i = 0; i < count; ++i) sum -= RandomNumber(i);
  if (!is_sorted || sum != 0) return Fail("not sorted");
  numbers.Close();
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  const double ours = append + sort + read;
  const uint64_t memory = static_cast<uint64_t>(usage.ru_maxrss) / 1024;
  std::printf("ours:  %.1f s (writing %.1f, sorting %.1f, reading %.1f), at most %llu MiB\n", ours,
              append, sort, read, static_cast<unsigned long long>(memory));

  const std::string text = folder / "numbers.txt";
  FILE* file = std::fopen(text.c_str(), "w");
  if (!file) return Fail("cannot write the text");
  for (uint64_t i = 0; i < count; ++i) {
    std::fprintf(file, "%llu\n", static_cast<unsigned long long>(RandomNumber(i)));
  }
  if (std::fclose(file) != 0) return Fail("cannot write the text");
  const std::string command = "LC_ALL=C sort -n --parallel=1 -S 64M -T '" + folder.native() +
                              "' -o '" + text + ".sorted' '" + text + "'";
  int result = 0;
  const double other = Seconds([&] { result = std::system(command.c_str()); });
  if (result != 0) return Fail("sort failed");
  std::printf("sort:  %.1f s\nratio: %.1f (at least %.0f)\n", other, other / ours, kLeastRatio);
  return memory <= kMostMemory && other >= kLeastRatio * ours ? 0 : Fail("goal missed");
}

}  // namespace

int main(int argc, char** argv) {
  const uint64_t count = argc > 1 ? std::strtoull(argv[1], nullptr, 10) : 100'000'000;
  std::string folder = fs::temp_directory_path() / "vrel_sortXXXXXX";
  if (!mkdtemp(folder.data())) return Fail("no folder for temporary files");
  int result;
  try {
    result = Run(folder, count);
  } catch (const CException& failure) {
    result = Fail(ToUtf8(failure.Message()).c_str());
  }
  fs::remove_all(folder);
  return result;
}
