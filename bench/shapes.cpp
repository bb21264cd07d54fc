// Shapes by id beside SQLite, which keeps them as well-known binary, in one run:
//
//   cmake -S . -B out/release -G Ninja -DCMAKE_BUILD_TYPE=Release
//   cmake --build out/release --target bench_shapes && out/release/bench_shapes
//
// Each line is one kind of shapes, in blocks of 1000. "speed" is how many we read in the time in
// which SQLite reads one: at random with all blocks cached, "cold" at random with ten, "in a row"
// in the order of their ids. "size" is our file by its.
#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "data.h"
#include "index/structures/shape/shape_storage.h"

using namespace Vrel;

namespace {

using Line = std::vector<SShapePoint>;

// Each address becomes a line of a single point, so that the rest of the code treats both kinds
// alike.
std::vector<Line> Addresses() {
  std::vector<Line> points;
  const auto lon = ReadColumn("address_points.csv.xz", "lon");
  const auto lat = ReadColumn("address_points.csv.xz", "lat");
  for (size_t i = 0; i < lon.size(); ++i)
    points.push_back({{std::stod(lon[i]), std::stod(lat[i])}});
  return points;
}

std::vector<Line> Streets() {
  std::vector<Line> lines;
  for (const std::string& wkt : ReadColumn("streets.csv.xz", "wkt")) {
    lines.emplace_back();
    // `next` stands on the bracket or comma before a point. strtod skips the blanks, and after y
    // the text goes on with a comma or with the closing bracket, which ends the loop: "(1 2, 3 4)"
    // gives two points.
    for (const char* next = wkt.c_str() + wkt.find('('); *next == '(' || *next == ',';) {
      char* end;
      SShapePoint point;
      point.x = std::strtod(next + 1, &end);
      point.y = std::strtod(end, &end);
      lines.back().push_back(point);
      next = end;
    }
  }
  return lines;
}

// Writes the lines in memory, blocks first and then the tables that are made from what each block
// returned, and hands the stream over for reading. The id of a shape is its place in `lines`.
CHndl<IStreamAdapter> Store(const std::vector<Line>& lines) {
  // Starts inside out, so that the first point sets all four sides.
  ShapeExtent extent{{180, 90, -180, -90}};
  for (const Line& line : lines) {
    for (const SShapePoint& point : line) {
      extent.x_min = std::min(extent.x_min, point.x);
      extent.y_min = std::min(extent.y_min, point.y);
      extent.x_max = std::max(extent.x_max, point.x);
      extent.y_max = std::max(extent.y_max, point.y);
    }
  }
  SShapeHeader header;
  // The axes turn coordinates into steps and are made from the extent, so all points have to be
  // seen before the first block is written.
  header.axes = MakeShapeAxes(extent);
  auto stream = MakeEngineObject<CCompFileStream>(CZStream::kWriting);
  stream->OpenMemory(1 << 20, CCompFileStream::kComponentWords);
  stream->WriteUInt32(0);
  std::vector<SShapeBlock> blocks;
  // The last block takes what is left: 2500 lines make blocks of 1000, 1000 and 500.
  for (size_t begin = 0; begin < lines.size(); begin += 1000) {
    std::vector<SPolyShape> shapes;
    for (size_t i = begin; i < std::min(begin + 1000, lines.size()); ++i) {
      SPolyShape& shape = shapes.emplace_back();
      shape.parts = {static_cast<uint32_t>(lines[i].size())};
      for (const SShapePoint& point : lines[i]) {
        shape.points.push_back({header.axes.x.ToSteps(point.x), header.axes.y.ToSteps(point.y)});
      }
    }
    blocks.push_back(WriteShapeBlock(shapes, {}, *stream));
  }
  WriteShapeTables(header, blocks, static_cast<uint32_t>(lines.size() / 100), true, *stream);
  stream->SwitchToRead();
  return MakeEngineObject<CCompressedStream>(std::move(stream));
}

// Lines as little-endian well-known binary by row number.
class Table {
 public:
  // Inserts in one transaction, with the place in `lines` as the id, so that an id means the same
  // shape here and in Store.
  explicit Table(const std::vector<Line>& lines) {
    sqlite3_open(":memory:", &database_);
    sqlite3_exec(database_, "CREATE TABLE shapes(id INTEGER PRIMARY KEY, shape BLOB); BEGIN",
                 nullptr, nullptr, nullptr);
    sqlite3_stmt* insert;
    sqlite3_prepare_v2(database_, "INSERT INTO shapes VALUES(?, ?)", -1, &insert, nullptr);
    for (size_t i = 0; i < lines.size(); ++i) {
      std::string bytes(kHead, '\1');
      for (const SShapePoint& point : lines[i]) {
        bytes.append(reinterpret_cast<const char*>(&point), 2 * sizeof(double));
      }
      sqlite3_bind_int64(insert, 1, static_cast<int64_t>(i));
      // SQLITE_TRANSIENT has SQLite take its own copy, as `bytes` ends with each turn of the loop.
      sqlite3_bind_blob(insert, 2, bytes.data(), static_cast<int>(bytes.size()), SQLITE_TRANSIENT);
      sqlite3_step(insert);
      sqlite3_reset(insert);
    }
    sqlite3_finalize(insert);
    sqlite3_exec(database_, "COMMIT", nullptr, nullptr, nullptr);
    // Prepared once and kept, so that Read is not charged with parsing SQL.
    sqlite3_prepare_v2(database_, "SELECT shape FROM shapes WHERE id = ?", -1, &select_, nullptr);
  }
  ~Table() {
    sqlite3_finalize(select_);
    sqlite3_close(database_);
  }

  // The id has to be one that was inserted, for a missing row is not checked. Resizing keeps the
  // memory of `out`, so repeated reads into one line seldom allocate.
  void Read(uint32_t id, Line* out) {
    sqlite3_bind_int64(select_, 1, id);
    sqlite3_step(select_);
    // SQLite owns these bytes, and they are valid only until the statement is reset. So the points
    // are copied out before that.
    const char* bytes = static_cast<const char*>(sqlite3_column_blob(select_, 0)) + kHead;
    // Each point takes 16 bytes: a blob of 105 has (105 - 9) / 16 = 6 points.
    out->resize((sqlite3_column_bytes(select_, 0) - kHead) / (2 * sizeof(double)));
    for (SShapePoint& point : *out) {
      // After a head of 9 bytes the doubles are not aligned, so they are copied and not read
      // through a pointer.
      std::memcpy(&point.x, bytes, sizeof(double));
      std::memcpy(&point.y, bytes + sizeof(double), sizeof(double));
      bytes += 2 * sizeof(double);
    }
    sqlite3_reset(select_);
  }
  // Asks for pages times their size, because a database in memory has no file to measure.
  double GetSize() {
    sqlite3_stmt* pages;
    sqlite3_prepare_v2(database_,
                       "SELECT page_count * page_size FROM pragma_page_count, pragma_page_size", -1,
                       &pages, nullptr);
    sqlite3_step(pages);
    const double size = sqlite3_column_double(pages, 0);
    sqlite3_finalize(pages);
    return size;
  }

 private:
  static constexpr int kHead = 9;
  sqlite3* database_;
  sqlite3_stmt* select_;
};

// Sorts the lines, stores them in both ways, checks that both give the same shapes, and only then
// takes the times.
void ReadShapes(benchmark::State& state, std::vector<Line> (*make)()) {
  std::vector<Line> lines = make();
  if (lines.empty()) return state.SkipWithError("no reference data");
  // Neighbours together, about as an index build puts them.
  std::sort(lines.begin(), lines.end(), [](const Line& a, const Line& b) {
    // Cells are a twentieth of a degree wide: 9.98 and 48.41 fall into (199, 968). The order
    // within a cell does not matter, as the ids are given after sorting.
    const auto cell = [](const SShapePoint& p) {
      return std::pair(std::floor(p.x * 20), std::floor(p.y * 20));
    };
    return cell(a[0]) < cell(b[0]);
  });
  const auto stream = Store(lines);
  const auto shapes = MakeEngineObject<CGGShapeStorage>(),
             cold = MakeEngineObject<CGGShapeStorage>();
  shapes->Load(stream);
  cold->Load(stream);
  // Only `shapes` may keep up to 1 GiB; `cold` reads the same stream with the limit it has by
  // itself.
  shapes->SetMemoryLimit(1 << 30);
  Table table(lines);

  // A fixed seed asks for the same ids in each run.
  std::mt19937 random(1);
  std::vector<uint32_t> ids(20000), row(20000);
  for (uint32_t& id : ids) id = random() % lines.size();
  // Starts again from 0 when there are fewer lines than reads: 5000 lines are read four times
  // over.
  for (uint32_t i = 0; i < row.size(); ++i) row[i] = i % lines.size();
  const std::vector<uint32_t> few(ids.begin(), ids.begin() + 500);
  SShapeData shape;
  Line line;
  // Keeps the least mean time of one read over all repeats. As it divides by the number of ids,
  // the 500 cold reads can be set against 20,000 others.
  const auto time = [](double& quickest, const std::vector<uint32_t>& ids, auto&& read) {
    const auto start = Clock::now();
    for (uint32_t id : ids) read(id);
    quickest = std::min(quickest, Seconds(start) / ids.size());
  };
  const auto read_table = [&](uint32_t id) { table.Read(id, &line); };
  double ours = 1, ours_cold = 1, ours_row = 1, theirs = 1, theirs_row = 1;
  // Reads each id once before the clock runs. This compares the two stores and also brings the
  // blocks for these ids into the cache of `shapes`.
  for (uint32_t id : ids) {
    table.Read(id, &line);
    if (!shapes->GetShapeData(id, &shape) || shape.points.size() != line.size() ||
        std::abs(shape.points.back().x - line.back().x) > 1e-6) {
      return state.SkipWithError("read wrongly");
    }
  }
  for (auto _ : state) {
    time(ours, ids, [&](uint32_t id) { shapes->GetShapeData(id, &shape); });
    time(ours_cold, few, [&](uint32_t id) { cold->GetShapeData(id, &shape); });
    // Reads in order from the storage with the small cache: neighbours share a block, so 20,000
    // ids in a row need only 20 different ones.
    time(ours_row, row, [&](uint32_t id) { cold->GetShapeData(id, &shape); });
    time(theirs, ids, read_table);
    time(theirs_row, row, read_table);
  }
  state.counters["ns"] = ours * 1e9;
  state.counters["cold ns"] = ours_cold * 1e9;
  state.counters["speed"] = theirs / ours;
  // Sets our cold reads against the same random SQLite reads as "speed" does: 500 ns there and
  // 2000 here give 0.25.
  state.counters["cold"] = theirs / ours_cold;
  state.counters["in a row"] = theirs_row / ours_row;
  state.counters["size"] = static_cast<double>(stream->GetSize()) / table.GetSize();
  state.counters["cached MiB"] = static_cast<double>(shapes->GetMemoryUsed()) / (1 << 20);
}
// The first Addresses is the name of the case, the second the function that makes its lines.
BENCHMARK_CAPTURE(ReadShapes, Addresses, Addresses)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(ReadShapes, Streets, Streets)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
