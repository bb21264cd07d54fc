// Saving the shapes of a build beside SQLite, which puts them into a table and a spatial index, as
// a geopackage has it.
//
//   cmake -S . -B out/release -G Ninja -DCMAKE_BUILD_TYPE=Release
//   cmake --build out/release --target bench_shape_saver && out/release/bench_shape_saver
//
// "speed" is how many we save in the time in which SQLite saves one, "size" our storage by its
// file, and "MiB" how much more memory we need at the most than before: up to 90 for any number of
// them. Streets are made up, as many as the name says, lines of six points: town after town, or in
// no order at all.
#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "data.h"
#include "index/writers/shape/gg_shape_saver.h"
#include "platform/core/path.h"
#include "storage/index-files/track_cancel_stub.h"

using namespace Vrel;

namespace {

// ---- Shapes ------------------------------------------------------------------------------------

class Shapes {
 public:
  virtual ~Shapes() = default;
  // Fills `shape` with shape number i. Callers pass the same object again and again, so an
  // implementation has to set both parts and points anew. They ask for the numbers from 0 upwards,
  // which Streets needs.
  virtual void Make(uint32_t i, SShpSourceShape& shape) = 0;
};

class Addresses final : public Shapes {
 public:
  // Turns the texts into numbers on each call, which costs both ways of saving the same.
  void Make(uint32_t i, SShpSourceShape& shape) override {
    shape.parts = {1};
    shape.points = {{std::atof(lon_[i].c_str()), std::atof(lat_[i].c_str())}};
  }
  uint32_t GetCount() const { return static_cast<uint32_t>(lon_.size()); }

 private:
  std::vector<std::string> lon_ = ReadColumn("address_points.csv.xz", "lon");
  std::vector<std::string> lat_ = ReadColumn("address_points.csv.xz", "lat");
};

// Keeps the present town and the state of the generator between calls, so a street depends on all
// that were made before it and cannot be asked for by its number alone.
class Streets final : public Shapes {
 public:
  explicit Streets(uint32_t in_town) : in_town_(in_town) {}
  void Make(uint32_t i, SShpSourceShape& shape) override {
    // With 500 in a town, streets 0 to 499 share one and street 500 draws the next; with 1 each
    // street has its own. Centres lie from -125 to -65 and from 30 to 50 degrees.
    if (i % in_town_ == 0) town_ = {-95 + 30 * place_(random_), 40 + 10 * place_(random_)};
    // A street begins at most 0.02 degrees from the centre of its town in each direction, and each
    // further point is at most 0.001 degrees from the one before.
    SShapePoint point{town_.x + place_(random_) / 50, town_.y + place_(random_) / 50};
    shape.parts = {6};
    shape.points.resize(6);
    for (SShapePoint& next : shape.points) {
      next = point;
      point.x += place_(random_) / 1000;
      point.y += place_(random_) / 1000;
    }
  }

 private:
  uint32_t in_town_;
  SShapePoint town_;
  // Has the default seed, so that each run of the program makes the same sequence.
  std::mt19937 random_;
  std::uniform_real_distribution<double> place_{-1, 1};
};

// ---- Both ways to save them --------------------------------------------------------------------

void Save(Shapes& shapes, uint32_t count, const std::string& folder) {
  const auto open = [&](const char* name) {
    auto stream = MakeEngineObject<CCompFileStream>(CZStream::kWriting);
    stream->Open(ToWide(folder + "/" + name), CCompFileStream::kComponentWords);
    return stream;
  };
  ShapeSaverFiles files;
  files.storage = open("7.shs");
  files.helping_cache = open("7.ggh");
  files.relationship = open("7.rel");
  files.folder = ToWide(folder);
  const auto saver = MakeEngineObject<CGGShapeSaver>();
  SShpSourceShape shape;
  bool is_saved = saver->Init(ShapeExtent{{-180, -90, 180, 90}}, SCoordref(), files);
  for (uint32_t i = 0; i < count; ++i) {
    shapes.Make(i, shape);
    // After the first failure nothing more is added, and `is_saved` stays false until the end.
    is_saved = is_saved && saver->AddShape(shape);
  }
  is_saved = is_saved && saver->Store(MakeEngineObject<CTrackCancelStub>(), 1000);
  // Close stands first in the condition so that it is called also when something failed before.
  if (!saver->Close() || !is_saved) std::abort();
}

// Puts each shape into a table as a blob and its bounding box into an R-tree under the same id,
// all in one transaction.
void SaveInTable(Shapes& shapes, uint32_t count, const std::string& path) {
  sqlite3* database;
  sqlite3_open(path.c_str(), &database);
  // No journal and no waiting for the disk, so that SQLite is measured at its quickest. The BEGIN
  // at the end keeps each insert from being a transaction of its own.
  sqlite3_exec(database,
               "PRAGMA journal_mode = OFF; PRAGMA synchronous = OFF;"
               "CREATE TABLE shapes(id INTEGER PRIMARY KEY, shape BLOB);"
               "CREATE VIRTUAL TABLE places USING rtree(id, x_min, x_max, y_min, y_max); BEGIN",
               nullptr, nullptr, nullptr);
  sqlite3_stmt *insert, *insert_place;
  sqlite3_prepare_v2(database, "INSERT INTO shapes VALUES(?, ?)", -1, &insert, nullptr);
  sqlite3_prepare_v2(database, "INSERT INTO places VALUES(?, ?, ?, ?, ?)", -1, &insert_place,
                     nullptr);
  SShpSourceShape shape;
  for (uint32_t i = 0; i < count; ++i) {
    shapes.Make(i, shape);
    // Nothing reads these blobs again, so only the length of the head matters. A street of six
    // points takes 9 + 6 * 16 = 105 bytes.
    std::string bytes(9, '\1');  // the head of a line in well-known binary
    // Least and greatest x, then y, in the order of the columns of `places`. It starts inside out,
    // so that the first point sets all four.
    double box[] = {180, -180, 90, -90};
    for (const SShapePoint& point : shape.points) {
      // Takes x and y in one piece, which needs them to be two doubles side by side at the start
      // of SShapePoint.
      bytes.append(reinterpret_cast<const char*>(&point), 2 * sizeof(double));
      box[0] = std::min(box[0], point.x);
      box[1] = std::max(box[1], point.x);
      box[2] = std::min(box[2], point.y);
      box[3] = std::max(box[3], point.y);
    }
    sqlite3_bind_int64(insert, 1, i);
    // SQLite makes no copy with SQLITE_STATIC, so `bytes` has to stay unchanged until the step
    // below is done.
    sqlite3_bind_blob(insert, 2, bytes.data(), static_cast<int>(bytes.size()), SQLITE_STATIC);
    sqlite3_bind_int64(insert_place, 1, i);
    // Parameters count from 1: the id is 1 and the sides are 2 to 5.
    for (int side = 0; side < 4; ++side) sqlite3_bind_double(insert_place, 2 + side, box[side]);
    if (sqlite3_step(insert) != SQLITE_DONE || sqlite3_step(insert_place) != SQLITE_DONE) {
      std::abort();
    }
    // A statement that has been stepped takes new values only after a reset.
    sqlite3_reset(insert);
    sqlite3_reset(insert_place);
  }
  // sqlite3_close refuses while a statement is still open, so both go first.
  sqlite3_finalize(insert);
  sqlite3_finalize(insert_place);
  sqlite3_exec(database, "COMMIT", nullptr, nullptr, nullptr);
  sqlite3_close(database);
}

// ---- Measuring ---------------------------------------------------------------------------------

double ReadMemory(const std::string& figure) {  // in MiB
  std::ifstream status("/proc/self/status");
  for (std::string word; status >> word;) {
    double kib;
    // The colon is added so that only the full label matches, not a longer one that begins alike.
    if (word == figure + ":" && status >> kib) return kib / 1024;
  }
  return 0;
}

// Saves the same number of shapes in both ways per repeat and keeps the shortest time of each, so
// that a disturbed repeat does not count.
void SaveShapes(benchmark::State& state, Shapes& shapes, uint32_t count) {
  if (count == 0) return state.SkipWithError("no reference data");
  std::string folder = std::filesystem::temp_directory_path() / "shapesXXXXXX";
  // mkdtemp writes the name it has chosen over the six X in `folder` itself.
  if (!mkdtemp(folder.data())) return state.SkipWithError("no folder");
  double ours = 1e9, theirs = 1e9;
  for (auto _ : state) {
    // The order matters: reset the peak, read the present use, save, and read the peak before
    // SQLite runs, whose memory would count otherwise. With 100 MiB before and a peak of 160,
    // "MiB" is 60.
    std::ofstream("/proc/self/clear_refs") << 5;  // the peak starts anew
    const double before = ReadMemory("VmRSS");
    auto start = Clock::now();
    Save(shapes, count, folder);
    ours = std::min(ours, Seconds(start));
    state.counters["MiB"] = ReadMemory("VmHWM") - before;
    start = Clock::now();
    SaveInTable(shapes, count, folder + "/shapes.db");
    theirs = std::min(theirs, Seconds(start));
    state.counters["size"] = static_cast<double>(std::filesystem::file_size(folder + "/7.shs")) /
                             std::filesystem::file_size(folder + "/shapes.db");
    // The next repeat creates the same tables again, which would fail in a file that has them.
    std::filesystem::remove(folder + "/shapes.db");
  }
  std::filesystem::remove_all(folder);
  // 500,000 shapes in 2 seconds are 4 microseconds each; if SQLite needs 6 seconds, "speed" is 3.
  state.counters["us"] = ours / count * 1e6;
  state.counters["speed"] = theirs / ours;
}

void SaveAddresses(benchmark::State& state) {
  Addresses addresses;
  SaveShapes(state, addresses, addresses.GetCount());
}
BENCHMARK(SaveAddresses)->Iterations(3)->Unit(benchmark::kMillisecond);

void SaveStreets(benchmark::State& state, uint32_t in_town) {
  Streets streets(in_town);
  SaveShapes(state, streets, static_cast<uint32_t>(state.range(0)));
}
BENCHMARK_CAPTURE(SaveStreets, ByTown, 500)
    ->Arg(500000)
    ->Arg(2000000)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(SaveStreets, InNoOrder, 1)
    ->Arg(500000)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
