// The reference addresses that have a given value, beside SQLite's R*Tree in memory with the same
// points and the value as a third dimension, which is the quickest it can do.
//
//   Nearest   the one nearest to a point within some km of an address with the value
//   All       all of them, roughly by distance: what a search reads of up to 10000 records
//   Build     of the index from stored shapes and values
#include <sqlite3.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <numeric>
#include <string>
#include <vector>

#include "compare.h"
#include "data.h"
#include "index/structures/relationship/gg_reverse_relationship.h"
#include "index/structures/shape/shape_storage.h"
#include "index/structures/spatial/spat_index_builder.h"
#include "index/structures/spatial/spat_index_cursor.h"
#include "memory_storage.h"
#include "storage/index-files/comp_storage_writer.h"
#include "storage/index-files/compound_file_factory.h"

using namespace Vrel;

namespace {

// Times lookups by value and place in the engine's spatial indexes against SQLite R*Trees that
// hold the same points. Addresses reads the columns once, stores shapes and values in memory,
// builds and opens an index for each of three columns, and fills a tree for each. Ask makes up
// questions from existing addresses, checks that both sides agree on some of them, and only then
// has them timed. Without data the constructor stops early, so xs must be checked before indexes
// or trees are used.
constexpr const char* kFile = "address_points.csv.xz";
// The position is the field number throughout: keys[1], indexes[1], tree t1 and the benchmark
// argument 1 all mean city.
constexpr const char* kColumns[] = {"full_street", "city", "state"};
constexpr uint64_t kCells = 14400;  // round the globe: 2.8 km at the equator

CHndl<CCompFileStream> NewStream() {
  auto stream = MakeEngineObject<CCompFileStream>(CZStream::kWriting);
  stream->OpenMemory(1 << 20, CCompFileStream::kComponentWords);
  return stream;
}

template <class T>
CHndl<T> Load(const CHndl<CCompFileStream>& stream) {
  stream->SwitchToRead();
  auto component = MakeEngineObject<T>();
  component->Load(MakeEngineObject<CCompressedStream>(stream));
  return component;
}

struct Addresses {
  std::vector<float> xs, ys;  // as the R*Tree keeps them
  Numbers keys[3];
  CHndl<CGGShapeStorage> shapes;
  CHndl<CGGReverseRelationship> values;
  ComPtr<MemoryStorageOpener> storage = MakeObject<MemoryStorageOpener>();
  CHndl<CCompoundFileFactory> files = MakeEngineObject<CCompoundFileFactory>();
  Geocoding::CRefHandle<SpatIndex> indexes[3];
  sqlite3* db = nullptr;
  // The const query methods bind and step these shared statements, so only one query of a kind can
  // run per field at a time.
  sqlite3_stmt* select[3] = {};
  sqlite3_stmt* select_all[3] = {};

  // The order matters: the builder reads shapes and values, so MakeStorages comes before Build,
  // and the indexes are opened only once Build has written them.
  Addresses() {
    for (const std::string& x : ReadColumn(kFile, "lon")) xs.push_back(std::stof(x));
    for (const std::string& y : ReadColumn(kFile, "lat")) ys.push_back(std::stof(y));
    for (int i = 0; i < 3; ++i) keys[i] = KeysOf(ReadColumn(kFile, kColumns[i]));
    if (xs.empty()) return;
    MakeStorages();
    files->Init(storage.Get());
    Build();
    for (uint32_t i = 0; i < 3; ++i) {
      indexes[i] = Geocoding::MakeCounted<SpatIndex>();
      if (Failed(indexes[i]->Open(files, i, shapes->GetCoordref()))) std::abort();
    }
    MakeTrees();
  }

  // Shapes by neighbourhood, as a build stores them.
  void MakeStorages() {
    // order leads from shape number to address, shape_of back from address to shape number. If
    // address 7 is sorted to the front, order[0] is 7 and shape_of[7] is 0.
    Numbers order(xs.size()), shape_of(xs.size());
    std::iota(order.begin(), order.end(), 0);
    std::sort(order.begin(), order.end(), [&](uint32_t a, uint32_t b) {
      // Rows of 0.05 degrees of latitude, each sorted by longitude: 40.73 * 20 is 814.6, so that
      // address is in row 814.
      const float row_a = std::floor(ys[a] * 20), row_b = std::floor(ys[b] * 20);
      return row_a != row_b ? row_a < row_b : xs[a] < xs[b];
    });
    const auto [west, east] = std::minmax_element(xs.begin(), xs.end());
    const auto [south, north] = std::minmax_element(ys.begin(), ys.end());
    SShapeHeader header{.field_number = 3, .block_capacity = 1000};
    header.coordref.text = kWgs84Text;
    header.axes = MakeShapeAxes({{*west, *south, *east, *north}, 0, 0, 0, 0});
    const auto out = NewStream();
    out->WriteUInt32(0);
    std::vector<SShapeBlock> blocks;
    std::vector<SPolyShape> block;
    for (uint32_t id = 0; id < order.size(); ++id) {
      shape_of[order[id]] = id;
      block.push_back({.is_null = false,
                       .parts = {1},
                       .points = {{header.axes.x.ToSteps(xs[order[id]]),
                                   header.axes.y.ToSteps(ys[order[id]])}}});
      // A block is written once it has the 1000 shapes that block_capacity declares, and the last
      // one with what is left: 2500 addresses give 1000, 1000 and 500.
      if (block.size() == 1000 || id + 1 == order.size()) {
        blocks.push_back(WriteShapeBlock(block, {}, *out));
        block.clear();
      }
    }
    WriteShapeTables(header, blocks, 2 * static_cast<uint32_t>(blocks.size()), true, *out);
    shapes = Load<CGGShapeStorage>(out);

    const auto rows = NewStream();
    const uint32_t count = static_cast<uint32_t>(xs.size());
    for (uint32_t word : {0x00010000u, 4u, 0u, 1u, 2u, 3u, count, 4u, 0u, 0u, 0u, 0u}) {
      rows->WriteUInt32(word);
    }
    // Room for where the four columns start, which is known only after they are written. The
    // twelve words before take 48 bytes, and SeekByte goes back there to fill these in.
    for (int i = 0; i < 4; ++i) rows->WriteUInt32(0);
    uint32_t starts[4];
    for (int i = 0; i < 4; ++i) {
      starts[i] = static_cast<uint32_t>(rows->AlignToWord());
      StoreValues<uint32_t>(i < 3 ? keys[i] : shape_of, *rows, 1024);
    }
    rows->SeekByte(12 * 4);
    for (uint32_t start : starts) rows->WriteUInt32(start);
    values = Load<CGGReverseRelationship>(rows);
  }

  // Writes all three indexes from the stored shapes and values. With half as many cells from pole
  // to pole as round the globe, cells are square in degrees: 360 / 14400 and 180 / 7200 are both
  // 0.025.
  void Build() {
    SpatIndexBuilder builder(files, shapes, values,
                             ToWide(std::filesystem::temp_directory_path().string()));
    if (Failed(builder.ReadShapeInfo())) std::abort();
    for (uint32_t i = 0; i < 3; ++i) {
      if (Failed(builder.BuildFieldIndex(i, u"", kCells, kCells / 2))) std::abort();
    }
  }

  void MakeTrees() {
    sqlite3_open(":memory:", &db);
    for (int i = 0; i < 3; ++i) {
      const std::string table = "t" + std::to_string(i);
      sqlite3_exec(
          db,
          ("CREATE VIRTUAL TABLE " + table + " USING rtree(id, x0, x1, y0, y1, k0, k1)").c_str(),
          nullptr, nullptr, nullptr);
      // A point is a box without extent, so each value is bound once and used for both bounds. The
      // tree keeps 32-bit floats, which hold whole keys exactly up to 16777216.
      sqlite3_stmt* insert =
          Prepare("INSERT INTO " + table + " VALUES (?1, ?2, ?2, ?3, ?3, ?4, ?4)");
      sqlite3_exec(db, "BEGIN", nullptr, nullptr, nullptr);
      for (size_t id = 0; id < xs.size(); ++id) {
        sqlite3_bind_int64(insert, 1, static_cast<int64_t>(id));
        sqlite3_bind_double(insert, 2, xs[id]);
        sqlite3_bind_double(insert, 3, ys[id]);
        sqlite3_bind_double(insert, 4, keys[i][id]);
        sqlite3_step(insert);
        sqlite3_reset(insert);
      }
      sqlite3_exec(db, "COMMIT", nullptr, nullptr, nullptr);
      sqlite3_finalize(insert);
      select[i] = Prepare("SELECT x0, y0 FROM " + table +
                          " WHERE x1 >= ?1 AND x0 <= ?2 AND y1 >= ?3 AND y0 <= ?4 AND k1 >= ?5 AND "
                          "k0 <= ?5");
      select_all[i] = Prepare("SELECT id FROM " + table +
                              " WHERE k1 >= ?1 AND k0 <= ?1 ORDER BY (x0 - ?2) * (x0 - ?2) + "
                              "(y0 - ?3) * (y0 - ?3)");
    }
  }
  sqlite3_stmt* Prepare(const std::string& sql) {
    sqlite3_stmt* statement = nullptr;
    if (sqlite3_prepare_v2(db, sql.c_str(), -1, &statement, nullptr) != SQLITE_OK) std::abort();
    return statement;
  }

  // ---- Answers of both: the distance of the nearest one in degrees, and how many there are ----

  double Nearest(int field, uint32_t key, double x, double y) const {
    const CHndl<CGGSearchResultI> ids = SearchNear({{indexes[field], {key}}}, x, y);
    uint32_t id;
    if (!ids->Next(&id)) std::abort();
    // The first one found need not be the nearest, but nothing nearer can be outside the box of
    // this distance around the point. With 0.02 found first, an address at 0.015 must lie within
    // 0.02 on both axes, so reading that box settles it.
    double nearest = std::hypot(xs[id] - x, ys[id] - y);
    const XYExtent near = {x - nearest, y - nearest, x + nearest, y + nearest};
    ids->Reset(&near);
    while (ids->Next(&id)) nearest = std::min(nearest, std::hypot(xs[id] - x, ys[id] - y));
    return nearest;
  }
  // In boxes that grow until one holds the whole circle to the nearest found.
  double NearestInTree(int field, uint32_t key, double x, double y) const {
    sqlite3_stmt* query = select[field];
    // In a box of 0.01 an address near a corner can be 0.013 away while one at 0.011 lies just
    // outside, so a result counts only within the radius. Otherwise 0.03 is tried, then 0.09. An
    // empty box leaves INFINITY and so grows as well.
    for (double radius = 0.01;; radius *= 3) {
      double nearest = INFINITY;
      for (int i = 0; i < 2; ++i) {
        sqlite3_bind_double(query, 1 + i, i ? x + radius : x - radius);
        sqlite3_bind_double(query, 3 + i, i ? y + radius : y - radius);
      }
      sqlite3_bind_double(query, 5, key);
      while (sqlite3_step(query) == SQLITE_ROW) {
        nearest = std::min(nearest, std::hypot(sqlite3_column_double(query, 0) - x,
                                               sqlite3_column_double(query, 1) - y));
      }
      // SQLite refuses new bindings for a statement that has been stepped and not reset.
      sqlite3_reset(query);
      if (nearest <= radius) return nearest;
    }
  }
  double All(int field, uint32_t key, double x, double y) const {
    const CHndl<CGGSearchResultI> ids = SearchNear({{indexes[field], {key}}}, x, y);
    double count = 0;
    for (uint32_t id; ids->Next(&id);) ++count;
    return count;
  }
  double AllInTree(int field, uint32_t key, double x, double y) const {
    sqlite3_stmt* query = select_all[field];
    sqlite3_bind_double(query, 1, key);
    sqlite3_bind_double(query, 2, x);
    sqlite3_bind_double(query, 3, y);
    double count = 0;
    while (sqlite3_step(query) == SQLITE_ROW) ++count;
    sqlite3_reset(query);
    return count;
  }
};

Addresses& GetAddresses() {
  static Addresses addresses;
  return addresses;
}

using Answer = double (Addresses::*)(int field, uint32_t key, double x, double y) const;

void Ask(benchmark::State& state, int field, Answer ours, Answer other, int block) {
  Addresses& addresses = GetAddresses();
  if (addresses.xs.empty()) return state.SkipWithError("no reference data");
  std::mt19937 random(1);
  std::uniform_real_distribution<double> aside(-0.03, 0.03);
  std::vector<std::function<double(Answer)>> questions;
  for (int i = 0; i < 1000; ++i) {
    // The key is that of the address itself and the point is moved by at most 0.03 degrees on each
    // axis, so both searches have an answer, and the nearest is no farther than about 0.042.
    const size_t id = random() % addresses.xs.size();
    const double x = addresses.xs[id] + aside(random), y = addresses.ys[id] + aside(random);
    questions.push_back([=, &addresses, key = addresses.keys[field][id]](Answer answer) {
      return (addresses.*answer)(field, key, x, y);
    });
  }
  for (int i = 0; i < 100; ++i) {
    // For All the answers are counts, so a difference of a single address fails here too.
    if (std::abs(questions[i](ours) - questions[i](other)) > 1e-6) {
      return state.SkipWithError("found wrongly");
    }
  }
  // A counter for each side, so that both go through the same questions in the same order,
  // starting over after 1000.
  size_t i = 0, j = 0;
  double sum = 0;
  Compare(
      state, [&] { sum += questions[i++ % questions.size()](ours); },
      [&] { sum += questions[j++ % questions.size()](other); }, block);
  benchmark::DoNotOptimize(sum);
}

void Nearest(benchmark::State& state, int field) {
  Ask(state, field, &Addresses::Nearest, &Addresses::NearestInTree, 1000);
}
BENCHMARK_CAPTURE(Nearest, Street, 0);
BENCHMARK_CAPTURE(Nearest, City, 1);
BENCHMARK_CAPTURE(Nearest, State, 2);

void All(benchmark::State& state, int field) {
  Ask(state, field, &Addresses::All, &Addresses::AllInTree, 100);
}
BENCHMARK_CAPTURE(All, Street, 0);
BENCHMARK_CAPTURE(All, City, 1);

void Build(benchmark::State& state) {
  Addresses& addresses = GetAddresses();
  if (addresses.xs.empty()) return state.SkipWithError("no reference data");
  // GetAddresses has already built the indexes once, untimed; each round writes all three again
  // from the same storages.
  for (auto _ : state) addresses.Build();
}
BENCHMARK(Build)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
