// The whole build of an index of addresses, beside SQLite with the same records in a table, indexes
// on the same columns, a full-text table of the names and an R*Tree of the points. Then an extract
// of half of it, beside a second database with the rows that the R*Tree finds there.
//
//   bench_index_build [records]        1000000 unless given: the reference addresses, repeated with
//                                      other names and numbers as often as it takes
#include <sqlite3.h>
#include <sys/resource.h>

#include <array>
#include <cstdlib>
#include <filesystem>

#include "../tests/index/made_records.h"
#include "data.h"
#include "index/search/gg_data_manager.h"
#include "index/writers/gg_idx_builder.h"
#include "platform/core/create.h"
#include "storage/index-files/compound_file_factory.h"
#include "storage/locator/folder_storage.h"

namespace {

namespace fs = std::filesystem;

constexpr uint64_t kMostMemory = 1024;  // MiB, of the whole process

// ---- The records -------------------------------------------------------------------------------

class Addresses {
 public:
  struct Address {
    std::array<std::string, 5> texts;  // number, street, city, state, zip
    double lon, lat;
  };

  Addresses() {
    constexpr const char* kFile = "address_points.csv.xz";
    const char* const kColumns[] = {"number", "full_street", "city", "state", "zip"};
    for (size_t i = 0; i < texts_.size(); ++i) texts_[i] = ReadColumn(kFile, kColumns[i]);
    for (const std::string& value : ReadColumn(kFile, "lon")) lon_.push_back(std::stod(value));
    for (const std::string& value : ReadColumn(kFile, "lat")) lat_.push_back(std::stod(value));
  }
  bool IsEmpty() const { return lon_.empty(); }

  Address Get(uint32_t record) const {
    const size_t row = record % lon_.size(), round = record / lon_.size();
    Address address = {{}, lon_[row] + 2 * static_cast<double>(round), lat_[row]};
    for (size_t i = 0; i < texts_.size(); ++i) address.texts[i] = texts_[i][row];
    if (round > 0) {
      for (size_t i : {1, 2, 4}) address.texts[i] += ' ' + std::to_string(round);
    }
    return address;
  }

 private:
  std::array<std::vector<std::string>, 5> texts_;
  std::vector<double> lon_, lat_;
};

// ---- Both builds -------------------------------------------------------------------------------

bool BuildIndex(const Addresses& addresses, uint32_t count, const String& folder) {
  const auto source = MakeEngineObject<MadeRecords>(
      folder, StringArray{u"Number", u"Street", u"City", u"State", u"Zip", u"Shape"}, count,
      [&](uint32_t record) {
        const Addresses::Address address = addresses.Get(record);
        MadeRecord made;
        for (const std::string& text : address.texts) made.values.push_back(ToWide(text));
        made.shape = PointShape(address.lon, address.lat);
        return made;
      });
  const auto files = MakeEngineObject<CCompoundFileFactory>();
  const auto storage = MakeObject<LE::FolderStorageOpener>(JoinPath(folder, u"index"), "wb");
  const auto builder = MakeEngineObject<CGGIdxBuilder>();
  auto start = Clock::now();
  const auto report = [&](const char* step, bool done) {
    std::printf("  %-22s %5.1f s\n", step, Seconds(start));
    start = Clock::now();
    return done;
  };
  if (!files->Init(storage.Get(), false) ||
      !report("records", builder->Init(source, files, JoinPath(folder, u"scratch"))) ||
      !builder->StoreDataFieldsInfo() || !report("shapes", builder->StoreShapes())) {
    return false;
  }
  const StringArray key_fields = {u"Number", u"Street", u"City", u"State", u"Zip"};
  for (const String& field : key_fields) {
    const bool is_name = field == u"Street" || field == u"City";
    if (!builder->BuildL1Dictionaries(field, {}, is_name ? u" " : u"")) return false;
  }
  report("keys and their words", true);
  for (const char16_t* field : {u"Street", u"City", u"Zip"}) {
    if (!builder->BuildL1Relationship(field)) return false;
  }
  report("records of keys", true);
  for (const StringArray& fields : {StringArray{u"Street", u"City"}, {u"Street", u"Zip"}}) {
    if (!builder->BuildL2Dictionary(fields) || !builder->BuildL2Relationship(fields)) return false;
  }
  report("compound keys", true);
  StringArray all = key_fields;
  all.push_back(u"Shape");
  return report("stored values", builder->BuildReverseRelationship(all)) &&
         builder->BuildSpatialIndex({});
}

constexpr char kTables[] =
    "PRAGMA journal_mode = OFF; PRAGMA synchronous = OFF; PRAGMA cache_size = -262144;"
    "CREATE TABLE addresses (id INTEGER PRIMARY KEY, number TEXT, street TEXT, city TEXT,"
    "                        state TEXT, zip TEXT);"
    "CREATE VIRTUAL TABLE points USING rtree(id, x_min, x_max, y_min, y_max);"
    "CREATE VIRTUAL TABLE names USING fts5(street, city, content='addresses',"
    "                                      content_rowid='id');";
constexpr char kIndexes[] =
    "INSERT INTO names(names) VALUES ('rebuild');"
    "CREATE INDEX by_street_city ON addresses (street, city);"
    "CREATE INDEX by_street_zip ON addresses (street, zip);"
    "CREATE INDEX by_city ON addresses (city);"
    "CREATE INDEX by_zip ON addresses (zip);"
    "COMMIT";

bool BuildDatabase(const Addresses& addresses, uint32_t count, const std::string& path) {
  sqlite3* db = nullptr;
  if (sqlite3_open(path.c_str(), &db) != SQLITE_OK) return false;
  const auto run = [&](const char* sql) {
    return sqlite3_exec(db, sql, nullptr, nullptr, nullptr) == SQLITE_OK;
  };
  bool done = run(kTables) && run("BEGIN");
  sqlite3_stmt *row = nullptr, *point = nullptr;
  sqlite3_prepare_v2(db, "INSERT INTO addresses VALUES (?, ?, ?, ?, ?, ?)", -1, &row, nullptr);
  sqlite3_prepare_v2(db, "INSERT INTO points VALUES (?1, ?2, ?2, ?3, ?3)", -1, &point, nullptr);
  for (uint32_t record = 0; done && record < count; ++record) {
    const Addresses::Address address = addresses.Get(record);
    sqlite3_bind_int64(row, 1, record);
    for (int i = 0; i < 5; ++i) {
      const std::string& text = address.texts[i];
      sqlite3_bind_text(row, i + 2, text.data(), static_cast<int>(text.size()), SQLITE_STATIC);
    }
    sqlite3_bind_int64(point, 1, record);
    sqlite3_bind_double(point, 2, address.lon);
    sqlite3_bind_double(point, 3, address.lat);
    done = sqlite3_step(row) == SQLITE_DONE && sqlite3_step(point) == SQLITE_DONE;
    sqlite3_reset(row);
    sqlite3_reset(point);
  }
  sqlite3_finalize(row);
  sqlite3_finalize(point);
  done = done && run(kIndexes);
  sqlite3_close(db);
  return done;
}

// ---- Both extracts: what lies west of a meridian -----------------------------------------------

bool ExtractIndex(double lon, const String& folder) {
  const auto from = MakeEngineObject<CCompoundFileFactory>();
  const auto to = MakeEngineObject<CCompoundFileFactory>();
  const auto from_storage = MakeObject<LE::FolderStorageOpener>(JoinPath(folder, u"index"), "rb");
  const auto to_storage = MakeObject<LE::FolderStorageOpener>(JoinPath(folder, u"extract"), "wb");
  const auto index = MakeEngineObject<CGGDataManager>();
  const auto builder = MakeEngineObject<CGGIdxBuilder>();
  const auto west = CreateObject<IPointCollection>(kPolygonClass);
  const uint32_t first = 0;
  const double xy[] = {-180, -90, -180, 90, lon, 90, lon, -90};
  bool nothing_selected;
  return Succeeded(west->SetPoints(1, &first, 4, xy, nullptr, nullptr)) &&
         from->Init(from_storage.Get(), false) && index->LoadIndexDirectory(from) &&
         to->Init(to_storage.Get(), false) &&
         builder->InitForDataManager(to, JoinPath(folder, u"extraction")) &&
         builder->ExtractIndex(*index, west.Get(), &nothing_selected);
}

bool ExtractDatabase(double lon, const std::string& path) {
  sqlite3* db = nullptr;
  if (sqlite3_open((path + ".extract").c_str(), &db) != SQLITE_OK) return false;
  const auto run = [&](const std::string& sql) {
    return sqlite3_exec(db, sql.c_str(), nullptr, nullptr, nullptr) == SQLITE_OK;
  };
  const bool done = run(std::string(kTables) + "ATTACH '" + path +
                        "' AS source; BEGIN;"
                        "INSERT INTO points SELECT * FROM source.points WHERE x_max <= " +
                        std::to_string(lon) +
                        ";INSERT INTO addresses SELECT * FROM source.addresses"
                        "                       WHERE id IN (SELECT id FROM points);") &&
                    run(kIndexes);
  sqlite3_close(db);
  return done;
}

int Fail(const char* reason) {
  std::fprintf(stderr, "%s\n", reason);
  return 1;
}

int Run(const fs::path& folder, uint32_t count) {
  const Addresses addresses;
  if (addresses.IsEmpty()) return Fail("no reference data");
  const auto peak = [] {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return static_cast<uint64_t>(usage.ru_maxrss) / 1024;
  };
  std::vector<double> lons;
  for (uint32_t i = 0; i < count; i += 100) lons.push_back(addresses.Get(i).lon);
  const auto middle = lons.begin() + static_cast<ptrdiff_t>(lons.size() / 2);
  std::nth_element(lons.begin(), middle, lons.end());
  const String wide_folder = ToWide(folder.native());
  const std::string database = folder / "addresses.db";

  const uint64_t before = peak();
  auto start = Clock::now();
  const auto stop = [&] { return Seconds(std::exchange(start, Clock::now())); };
  if (!BuildIndex(addresses, count, wide_folder)) return Fail("the build failed");
  const double build = stop();
  if (!ExtractIndex(*middle, wide_folder)) return Fail("the extraction failed");
  const double extract = stop();
  const uint64_t memory = peak();
  if (!BuildDatabase(addresses, count, database)) return Fail("SQLite failed");
  const double other_build = stop();
  if (!ExtractDatabase(*middle, database)) return Fail("SQLite failed to extract");
  const double other_extract = stop();
  std::printf("at most %llu MiB, %llu of them the addresses\n",
              static_cast<unsigned long long>(memory), static_cast<unsigned long long>(before));
  std::printf("build:   %6.1f s, SQLite %6.1f s, ratio %.2f (at most 1)\n", build, other_build,
              build / other_build);
  std::printf("extract: %6.1f s, SQLite %6.1f s, ratio %.2f (at most 1)\n", extract, other_extract,
              extract / other_extract);
  const bool is_fast = build <= other_build && extract <= other_extract;
  return is_fast && memory <= kMostMemory ? 0 : Fail("goal missed");
}

}  // namespace

int main(int argc, char** argv) {
  const uint32_t count =
      argc > 1 ? static_cast<uint32_t>(std::strtoul(argv[1], nullptr, 10)) : 1'000'000;
  std::string folder = fs::temp_directory_path() / "vrel_buildXXXXXX";
  if (!mkdtemp(folder.data())) return Fail("no folder for temporary files");
  const int result = Run(folder, count);
  fs::remove_all(folder);
  return result;
}
