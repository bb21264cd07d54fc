// The whole build of an index of addresses, and the extraction of half of it, beside SQLite with
// the same records; and how the build grows.
//
//   bench_index_build folder                     1, 5 and 10 million records
//   bench_index_build folder [records …]         or so many; the first ones also in SQLite
//
// Leaves the first index and the database in the folder, for bench_index_search.
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>

#include "address_database.h"
#include "clock.h"
#include "goals.h"
#include "index/search/gg_data_manager.h"
#include "index/writers/extract/index_extraction.h"
#include "index_session.h"
#include "platform/core/create.h"

using namespace Vrel;

namespace {

namespace fs = std::filesystem;

// ---- In a process of its own -------------------------------------------------------------------

struct Outcome {
  // RunApart leaves it at -1 when there is no pipe and when the child ends without delivering a
  // whole double.
  double seconds = -1;  // negative: it failed
  double memory = 0;    // MiB, at most
};

// The body answers how long it took.
Outcome RunApart(const std::function<double()>& body) {
  // Runs the body in a forked child and gets its time back through a pipe. The peak the kernel
  // keeps belongs to a process and does not sink again, so a build measured in this process would
  // also show the memory of whatever ran before it. What the body changes in memory is lost with
  // the child.
  int ends[2];
  if (pipe(ends) != 0) return {};
  // Text still in the buffer would be copied by the fork and could be printed by both processes.
  std::fflush(stdout);
  const pid_t child = fork();
  if (child == 0) {
    const double seconds = body();
    std::fflush(stdout);
    // _exit does not flush stdio, hence the flush before it. The parent goes by the bytes in the
    // pipe, not by the exit status.
    _exit(write(ends[1], &seconds, sizeof(seconds)) == sizeof(seconds) ? 0 : 1);
  }
  // Must come before the read: while a writing end is open here, a child that dies without an
  // answer would leave read waiting instead of returning 0.
  close(ends[1]);
  Outcome outcome;
  if (read(ends[0], &outcome.seconds, sizeof(double)) != sizeof(double)) outcome.seconds = -1;
  close(ends[0]);
  rusage usage{};
  // Reaps the child and gets the usage of this one alone; getrusage with RUSAGE_CHILDREN would
  // give the largest peak among the children so far.
  wait4(child, nullptr, 0, &usage);
  // Linux counts ru_maxrss in KiB: 524288 becomes 512 MiB.
  outcome.memory = static_cast<double>(usage.ru_maxrss) / 1024;
  return outcome;
}

// The quickest of several.
double Quickest(const std::function<double()>& body) {
  double best = 1e9;
  // A failed run answers -1, which is less than any time, so one failure in five makes the result
  // negative and Run gives up.
  for (int i = 0; i < 5; ++i) best = std::min(best, RunApart(body).seconds);
  return best;
}

// ---- What is measured --------------------------------------------------------------------------

double Build(uint32_t count, const fs::path& folder) {
  // Read before the clock starts, so the reading is not in the time; but the records lie in this
  // process and count in its peak memory.
  const ReferenceRecords records = ReadAddresses(count);
  if (records.count == 0) return -1;
  const auto start = Clock::now();
  auto step_start = start;
  BuildIndex(records, folder, [&](const char* step) {
    // Takes the call as the end of the named step and restarts the step's clock for the next.
    std::printf("  %-22s %5.1f s\n", step, Seconds(step_start));
    step_start = Clock::now();
  });
  return Seconds(start);
}

double Open(const fs::path& folder) {
  const auto start = Clock::now();
  // The temporary index lives until the end of the full expression, after the clock was read, so
  // releasing it is not counted.
  return OpenIndex(IndexPath(folder)) ? Seconds(start) : -1;
}

double Scan(const fs::path& folder) {
  const auto start = Clock::now();
  CFile file;
  if (!file.Open(IndexPath(folder), FileMode::kRead)) return -1;
  // Reads blocks of 1 MiB and drops them; the time is only the yardstick for Open.
  std::vector<char> buffer(1 << 20);
  while (file.Read(buffer.data(), 1 << 20) > 0) {
  }
  return Seconds(start);
}

// ---- What lies west of a meridian, as an index or a database of its own ------------------------

double ExtractIndex(double lon, const fs::path& folder) {
  // Needs folder/extract to exist, which Run sees to. The clock covers opening both files, the
  // extraction and the commit.
  const auto start = Clock::now();
  const CHndl<CCompoundFileFactory> from = OpenFiles(IndexPath(folder), "rb");
  const CHndl<CCompoundFileFactory> to = OpenFiles(IndexPath(folder / "extract"), "wb");
  const auto index = MakeEngineObject<CGGDataManager>();
  const auto builder = MakeEngineObject<CGGIdxBuilder>();
  const auto west = CreateObject<IPointCollection>(kPolygonClass);
  const uint32_t first = 0;
  // Four corners, clockwise from the south-west, the first not repeated. With lon = -95 it is the
  // box from -180 to -95 over all latitudes.
  const double xy[] = {-180, -90, -180, 90, lon, 90, lon, -90};
  Check(west->SetPoints(1, &first, 4, xy, nullptr, nullptr));
  index->LoadIndexDirectory(from);
  builder->InitForDataManager(to, ToWide((folder / "extract/scratch").native()));
  // Qualified, because the function here has the same name and hides the engine's.
  CheckDone(Vrel::ExtractIndex(*builder, *index, west.Get()));
  to->Commit();
  return Seconds(start);
}

double ExtractDatabase(double lon, const fs::path& folder) {
  const auto start = Clock::now();
  const bool done = MakeDatabase(folder / "extract/addresses.db", [&](sqlite3*, auto& run) {
    // The order matters: the second INSERT picks its ids from the new database's own points, which
    // the first one has just filled.
    return run("ATTACH '" + (folder / "addresses.db").native() +
               "' AS source; BEGIN;"
               "INSERT INTO points SELECT * FROM source.points WHERE x_max <= " +
               std::to_string(lon) +
               ";INSERT INTO addresses SELECT * FROM source.addresses"
               "                       WHERE id IN (SELECT id FROM points);");
  });
  return done ? Seconds(start) : -1;
}

double FindMiddle(uint32_t count) {
  const Addresses addresses;
  std::vector<double> lons;
  // Every hundredth longitude is enough for a median: 1,000,000 records give 10,000 values, and
  // the one at position 5,000 is taken. Needs a count above zero, or there is no middle to read.
  for (uint32_t i = 0; i < count; i += 100) lons.push_back(addresses.Get(i).lon);
  const auto middle = lons.begin() + static_cast<ptrdiff_t>(lons.size() / 2);
  std::ranges::nth_element(lons, middle);
  return *middle;
}

double Megabytes(const fs::path& file) { return static_cast<double>(fs::file_size(file)) / 1e6; }

int Run(const fs::path& folder, const std::vector<uint32_t>& counts) {
  Goals goals(folder);
  std::string table;
  double memory_before = 0;
  for (const uint32_t count : counts) {
    // The first size stays in the folder and is compared with SQLite; the others go to a
    // subfolder. Compared by value, so a repeat of the first count is handled like the first.
    const bool is_first = count == counts.front();
    const fs::path place = is_first ? folder : folder / "more";
    fs::create_directories(place);
    std::printf("%u records\n", count);
    const Outcome ours = RunApart([&] { return Build(count, place); });
    if (ours.seconds < 0) return std::fprintf(stderr, "the build failed\n"), 1;
    const double size = Megabytes(place / "index.lox");
    const double open = Quickest([&] { return Open(place); });
    const double scan = Quickest([&] { return Scan(place); });
    if (open < 0 || scan < 0) return std::fprintf(stderr, "the index does not open\n"), 1;
    char row[200];
    std::snprintf(row, sizeof(row), "%10u %8.1f s %8.0f MiB %8.1f MB %8.1f ms %8.1f ms\n", count,
                  ours.seconds, ours.memory, size, open * 1e3, scan * 1e3);
    // Gathered here and printed at the end, as the steps of the builds print in between.
    table += row;

    if (is_first) {
      const Outcome other = RunApart([&] {
        const Addresses addresses;
        // As in Build, the clock starts only when the source of the records is ready.
        const auto start = Clock::now();
        return BuildDatabase(addresses, count, place / "addresses.db") ? Seconds(start) : -1;
      });
      if (other.seconds < 0) return std::fprintf(stderr, "SQLite failed\n"), 1;
      const double other_size = Megabytes(place / "addresses.db");
      std::printf("SQLite: %.1f s, %.0f MB\n", other.seconds, other_size);
      goals.Add("size on disk", "at most 0.4 of SQLite's", size / other_size, "",
                size <= 0.4 * other_size);
      goals.Add("build time", "at most 1.0 of SQLite's", ours.seconds / other.seconds, "",
                ours.seconds <= other.seconds);

      const double lon = FindMiddle(count);
      fs::create_directories(place / "extract");
      const double extract = RunApart([&] { return ExtractIndex(lon, place); }).seconds;
      const double other_extract = RunApart([&] { return ExtractDatabase(lon, place); }).seconds;
      // Before the check, so that a failed extraction leaves no files behind either.
      fs::remove_all(place / "extract");
      if (extract < 0 || other_extract < 0) return std::fprintf(stderr, "no extract\n"), 1;
      std::printf("half of it: %.1f s, SQLite: %.1f s\n", extract, other_extract);
      goals.Add("extracting half of it", "at most 1.0 of SQLite's", extract / other_extract, "",
                extract <= other_extract);
    }
    if (count == counts.back()) {
      const std::string records = std::to_string(count) + " records";
      goals.Add("peak memory of the build, " + records, "below 1024 MiB", ours.memory, "MiB",
                ours.memory < 1024);
      if (!is_first) {
        // From 600 to 630 MiB the growth is 1.05, shown as 5.00 % and reached. The absolute value
        // makes a fall of more than 10 % a miss too. A single size has nothing to be compared with
        // and skips this goal.
        const double growth = ours.memory / memory_before;
        goals.Add("the same beside the size before", "within 10 %", (growth - 1) * 100, "%",
                  std::abs(growth - 1) <= 0.1);
      }
      goals.Add("opening it", "below 0.2 of a scan", open / scan, "", open < 0.2 * scan);
    }
    // Only after the goals, which still need the value of the previous size.
    memory_before = ours.memory;
    if (!is_first) fs::remove_all(place);
  }
  std::printf("\n   records      build   peak memory        size      opening  a scan\n%s\n",
              table.c_str());
  return goals.AreReached() ? 0 : 1;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2) return std::fprintf(stderr, "bench_index_build folder [records …]\n"), 2;
  std::vector<uint32_t> counts;
  for (int i = 2; i < argc; ++i) {
    counts.push_back(static_cast<uint32_t>(std::strtoul(argv[i], nullptr, 10)));
  }
  if (counts.empty()) counts = {1'000'000, 5'000'000, 10'000'000};
  return Run(argv[1], counts);
}
