// Copying a locator's storage of 200 MB beside a plain loop that reads, writes and waits for the
// disk at the end, in one run:
//
//   cmake --build out/release --target bench_workspaces_copying
//   out/release/bench_workspaces_copying
//
// "ratio" is to stay below 3, and "memory_MiB", what the copying needs beyond the rest, below 64.
#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <random>

#include "compare.h"
#include "platform/system/files.h"
#include "storage/locator/locator_storage.h"
#include "workspaces/folder/locator_workspace.h"

using namespace Vrel;

namespace {

// Linux gives ru_maxrss in KiB, hence the division. It is a high-water mark that does not fall
// when memory is freed.
double PeakMemory() {  // MiB
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  return static_cast<double>(usage.ru_maxrss) / 1024;
}

void CopyPlainly(const std::string& from, const std::string& to) {
  std::vector<char> buffer(262144);
  const int source = open(from.c_str(), O_RDONLY);
  const int target = open(to.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
  // The last read may be shorter than the buffer, so just the bytes got are written. A short write
  // aborts, as a partial copy would make the time meaningless.
  for (ssize_t got; (got = read(source, buffer.data(), buffer.size())) > 0;) {
    if (write(target, buffer.data(), static_cast<size_t>(got)) != got) std::abort();
  }
  // Without this the time could end while the data is still in the page cache.
  fsync(target);
  close(source);
  close(target);
}

void CopyStorage(benchmark::State& state) {
  // mkdtemp replaces the six X in place, so from here on this string names the real folder.
  std::string native = "/tmp/vrelXXXXXX";
  const String folder = ToWide(mkdtemp(native.data()));
  const auto workspace = LocatorWorkspace::Open(folder);
  const auto open = [&](const char16_t* name, StorageMode mode) {
    ComPtr<LE::IFileStorage> storage;
    if (Failed(OpenLocatorStorageFromName(workspace.Get(), name, mode, 262144, storage.Out()))) {
      state.SkipWithError("not opened");
    }
    return storage;
  };
  {
    std::mt19937 random(1);
    // 5 << 18 is 1,310,720 values of four bytes; 40 such items make the 200 MiB.
    std::vector<uint32_t> data(5 << 18);  // 5 MiB
    // Held in this block alone, so our reference is gone before the copying opens the same storage
    // for reading.
    const auto storage = open(u"Town", kCreateStorage);
    for (int i = 0; i < 40; ++i) {
      for (uint32_t& each : data) each = random();
      ComPtr<LE::ISequentialFile> file;
      storage->OpenFile(("item" + std::to_string(i)).c_str(), "wb", file.Out());
      file->Write(data.data(), 4, static_cast<uint32_t>(data.size()));
      file->Close();
    }
    storage->Commit();
  }
  // Taken after the filling, whose peak is thus not charged to the copying. Copying that stays
  // below that peak shows as 0.
  const double before = PeakMemory();
  Compare(
      state,
      [&] {
        const auto source = open(u"Town", kReadStorage);
        const HRESULT hr =
            ReplaceLocatorStorage(workspace.Get(), u"Copy", 262144, [&](LE::IFileStorage* storage) {
              return CopyStorageWithProgress(source.Get(), storage, nullptr);
            });
        if (Failed(hr)) state.SkipWithError("not copied");
      },
      [&] { CopyPlainly(native + "/Town.lox", native + "/plain"); },
      /*block=*/1);
  state.counters["memory_MiB"] = PeakMemory() - before;
  // The files go first, as rmdir removes only an empty folder.
  for (const char* name : {"/Town.lox", "/Copy.lox", "/plain"}) unlink((native + name).c_str());
  rmdir(native.c_str());
}
// A fixed count, as each round copies the whole storage twice, once in each way.
BENCHMARK(CopyStorage)->Unit(benchmark::kMillisecond)->Iterations(5);

}  // namespace

BENCHMARK_MAIN();
