#include "classic/engine/street_index.h"

#include <cstring>
#include <utility>

#include "classic/engine/soundex.h"
#include "platform/com/failure.h"
#include "platform/core/plain_text.h"
#include "platform/data/store.h"
#include "platform/progress/progress.h"
#include "platform/system/files.h"
#include "platform/system/privacy.h"
#include "storage/locator/check_sum.h"
#include "storage/locator/locator_storage.h"

namespace Vrel {

namespace {

constexpr uint32_t kMark = 0x56524C58;  // "VRLX"
constexpr int32_t kVersion = 2;         // the first knew rows by the column "ID"

// Runs a body that uses the database and turns its failures into the code. When an index cannot be
// written, the error has the reason of the database, such as a full disk.
template <class Body>
auto WithCode(int32_t code, const String& detail, Body&& body) {
  if (code == LE_INDEX_NOT_WRITTEN) SetErrorInfo(nullptr);
  try {
    return body();
  } catch (const StatusError&) {
    const String reason = TakeErrorText();
    const bool says_more = code == LE_INDEX_NOT_WRITTEN && !reason.empty();
    throw EngineError{code, says_more ? reason : detail};
  }
}

void Run(sqlite3* db, const std::string& sql) { Statement(db, sql).Run(); }

bool HasTable(sqlite3* db, const char* name) {
  return Statement(db, "SELECT 1 FROM sqlite_master WHERE name = ?1", name).Step();
}

std::string ReadAbout(sqlite3* db, const char* name) {
  Statement select(db, "SELECT value FROM about WHERE name = ?1", name);
  return select.Step() ? std::string(select.Text(0)) : std::string();
}

std::vector<int64_t> ReadIds(Statement* select) {
  std::vector<int64_t> ids;
  while (select->Step()) ids.push_back(select->Integer(0));
  select->Reset();
  return ids;
}

// ---- Check sums --------------------------------------------------------------------------------

// SQLite leaves so many bytes at the end of each page alone, the last of which hold its check sum. With 8
// of them a host's SQLite may look for sums of its own.
constexpr int kSumBytes = 16;

bool HasSums(sqlite3* db) {
  int spared = -1;
  sqlite3_file_control(db, "main", SQLITE_FCNTL_RESERVE_BYTES, &spared);
  return spared == kSumBytes;
}

// From here on pages get their sum when they are written, and are not read when they have another one.
void UseSums(sqlite3* db) {
  static constexpr int kSmallestPage = 512;  // less is read of the header
  sqlite3_file* file = nullptr;
  sqlite3_file_control(db, "main", SQLITE_FCNTL_FILE_POINTER, &file);
  static const sqlite3_io_methods* const usual = file->pMethods;  // of all files
  static const sqlite3_io_methods summing = [] {
    sqlite3_io_methods methods = *usual;
    methods.xRead = [](sqlite3_file* file, void* page, int size, sqlite3_int64 place) {
      const int result = usual->xRead(file, page, size, place);
      if (result != SQLITE_OK || size < kSmallestPage) return result;
      const uint64_t sum = LE::CheckSum(page, size - sizeof(sum));
      const void* const stored = static_cast<char*>(page) + size - sizeof(sum);
      return std::memcmp(stored, &sum, sizeof(sum)) == 0 ? SQLITE_OK : SQLITE_CORRUPT;
    };
    methods.xWrite = [](sqlite3_file* file, const void* page, int size, sqlite3_int64 place) {
      std::string summed(static_cast<const char*>(page), size);
      const uint64_t sum = LE::CheckSum(page, size - sizeof(sum));
      std::memcpy(summed.data() + size - sizeof(sum), &sum, sizeof(sum));
      return usual->xWrite(file, summed.data(), size, place);
    };
    return methods;
  }();
  if (file->pMethods == usual) file->pMethods = &summing;
}

}  // namespace

void CheckCancel(ITrackCancel* cancel) {
  VARIANT_BOOL goes_on = VARIANT_TRUE;
  if (cancel && Succeeded(cancel->Continue(&goes_on)) && !goes_on) {
    throw EngineError{LE_CANCELLED, {}};
  }
}

// ---- Searching ---------------------------------------------------------------------------------

StreetIndex::Database StreetIndex::Open(const std::string& path, int flags) {
  sqlite3* db = nullptr;
  const int result = OpenSqlite(path.c_str(), flags, &db);
  Database opened(db);
  Check(HResultFromSqlite(result));
  return opened;
}

StreetIndex::StreetIndex(const String& path, const ReferenceTable& table) : table_(table) {
  // Without a free file number, say, the index is not damaged.
  WithCode(LE_NO_REFERENCE_DATA, path, [&] {
    std::string file;
    if (!MayRead(NativePath(path), &file)) throw StatusError{E_ACCESSDENIED};
    db_ = Open(file, SQLITE_OPEN_READONLY | SQLITE_OPEN_NOFOLLOW);
  });
  WithCode(LE_INDEX_OF_OTHER_KIND, path, [&] {
    if (HasSums(db_.get())) UseSums(db_.get());
    // A search may take a million steps and one more for each byte of the file, a thousandth of what other readings may.
    // It needs some five for each row, which has more than fifty bytes. They are counted by the thousand.
    constexpr int kThousand = 1000;
    most_steps_ = steps_left_ = BoundsOfFiles(db_.get()).steps / kThousand / kThousand;
    const auto must_end = [](void* left) { return --*static_cast<int64_t*>(left) < 0 ? 1 : 0; };
    sqlite3_progress_handler(db_.get(), kThousand, must_end, &steps_left_);
    Statement version(db_.get(), "PRAGMA user_version");
    if (!version.Step() || version.Integer(0) != kVersion) throw StatusError{E_FAIL};
    // A column that is computed may take hours. Ours are stored.
    constexpr char kComputed[] =
        "SELECT 1 FROM sqlite_schema t, pragma_table_xinfo(t.name) WHERE hidden > 1";
    if (Statement(db_.get(), kComputed).Step()) throw StatusError{E_FAIL};
    if (ReadAbout(db_.get(), "Table") != ToUtf8(table.name()) ||
        ReadAbout(db_.get(), "Field") != ToUtf8(table.key_field())) {
      throw StatusError{E_FAIL};
    }
    PrepareSearches();
  });
}

StreetIndex::StreetIndex(const ReferenceTable& table, ITrackCancel* cancel) : table_(table) {
  WithCode(LE_INDEX_NOT_WRITTEN, {}, [&] {
    db_ = Open(":memory:", SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE);
    Fill(db_.get(), table, cancel);
    PrepareSearches();
  });
}

template <class Body>
auto StreetIndex::Search(Body&& body) {
  steps_left_ = most_steps_;
  return WithCode(LE_INDEX_OF_OTHER_KIND, {}, body);
}

void StreetIndex::PrepareSearches() {
  find_code_ = Statement(db_.get(), "SELECT id FROM codes WHERE code = ?1 ORDER BY id");
  find_in_box_ = Statement(db_.get(),
                           "SELECT id FROM extents WHERE x_max >= ?1 AND y_max >= ?2 AND "
                           "x_min <= ?3 AND y_min <= ?4");
  find_extent_ =
      Statement(db_.get(), "SELECT x_min, y_min, x_max, y_max FROM extents WHERE id = ?1");
}

std::vector<int64_t> StreetIndex::FindCode(std::u16string_view code) {
  return Search([&] {
    find_code_.Bind(1, code);
    return ReadIds(&find_code_);
  });
}

void StreetIndex::PrepareZones() {
  if (find_zone_) return;
  if (!HasTable(db_.get(), "zones")) {
    Zones zones;
    table_.ReadAll(ReferenceTable::kTexts, [&](const ReferenceRow& row) {
      AddZonesOf(row, &zones);
      return true;
    });
    Run(db_.get(), "PRAGMA temp_store = MEMORY");
    WriteZones(db_.get(), "TEMP TABLE", zones);
  }
  has_zones_ = Statement(db_.get(), "SELECT 1 FROM zones").Step();
  find_zone_ = Statement(db_.get(), "SELECT 1 FROM zones WHERE zone = ?1");
}

bool StreetIndex::HasZones() {
  return Search([&] {
    PrepareZones();
    return has_zones_;
  });
}

bool StreetIndex::HasZone(std::u16string_view zone) {
  return Search([&] {
    PrepareZones();
    find_zone_.Bind(1, zone);
    const bool has_zone = find_zone_.Step();
    find_zone_.Reset();
    return has_zone;
  });
}

bool StreetIndex::IsBesideZone(int64_t id, const String& zone) {
  // 108 of 4,776 addresses in Cambridge have another code than their street. 90 of them are found
  // with 50 m, 105 with 100 m; of streets asked with a code nearby that lacks them 0.9 and 1.4 %.
  constexpr double kSteps = 50;  // in meters
  std::array<double, 4> box = {};
  const bool has_extent = Search([&] {
    find_extent_.Bind(1, id);
    const bool found = find_extent_.Step();
    for (int i = 0; found && i < 4; ++i) box[i] = find_extent_.Real(i);
    find_extent_.Reset();
    return found;
  });
  if (!has_extent) return false;
  if (box == last_beside_.box && zone == last_beside_.zone) return last_beside_.is_beside;
  // Each row that has a zone is beside itself. For others the nearest that have one tell it, unless
  // the whole area has none.
  constexpr double kFarthest = 5000;  // in meters
  constexpr size_t kArea = 50;        // rows
  bool is_beside = false;
  for (double steps = kSteps; steps < kFarthest; steps *= 2) {
    const double reach = DistanceToMapUnits(steps, DistanceUnit::kMeters, table_.unit());
    const double width = reach / table_.XScale(box[1]);
    const std::vector<int64_t> ids =
        FindInBox(box[0] - width, box[1] - reach, box[2] + width, box[3] + reach);
    Zones zones;
    table_.Read(ids, ReferenceTable::kTexts, [&](const ReferenceRow& row) {
      AddZonesOf(row, &zones);
      return !zones.contains(zone);
    });
    is_beside = zones.contains(zone);
    if (!zones.empty() || ids.size() > kArea) break;
  }
  last_beside_ = {box, zone, is_beside};
  return is_beside;
}

std::vector<int64_t> StreetIndex::FindInBox(double x_min, double y_min, double x_max,
                                            double y_max) {
  return Search([&] {
    find_in_box_.BindAll(x_min, y_min, x_max, y_max);
    return ReadIds(&find_in_box_);
  });
}

void StreetIndex::SetCacheSize(int32_t kilobytes) {
  Search([&] { Run(db_.get(), "PRAGMA cache_size = " + std::to_string(-int64_t{kilobytes})); });
}

// ---- Building ----------------------------------------------------------------------------------

void StreetIndex::Fill(sqlite3* db, const ReferenceTable& table, ITrackCancel* cancel) {
  Run(db, "BEGIN");
  Run(db, "PRAGMA application_id = " + std::to_string(kMark));
  Run(db, "PRAGMA user_version = " + std::to_string(kVersion));
  Run(db, "CREATE TABLE about (name TEXT PRIMARY KEY, value TEXT)");
  Run(db, "CREATE TABLE codes (code TEXT, id INTEGER, PRIMARY KEY (code, id)) WITHOUT ROWID");
  Run(db, "CREATE VIRTUAL TABLE extents USING rtree (id, x_min, x_max, y_min, y_max)");
  Statement about(db, "INSERT INTO about VALUES (?1, ?2)");
  for (const auto& [name, value] :
       {std::pair{"Table", &table.name()}, std::pair{"Field", &table.key_field()}}) {
    about.Run(name, *value);
  }

  Statement add_code(db, "INSERT INTO codes VALUES (?1, ?2)");
  Statement add_extent(db, "INSERT INTO extents VALUES (?1, ?2, ?3, ?4, ?5)");
  // Rows are read by their identifiers. Those of a view may repeat.
  const auto add = [&](Statement& insert, const auto&... values) {
    try {
      insert.Run(values...);
    } catch (const SqliteError& error) {
      if ((error.result & 0xFF) != SQLITE_CONSTRAINT) throw;
      throw StatusError{FailWith(E_FAIL,
                                 u"The table %s has the same %s in several rows. Locators of "
                                 u"this style need one of its own for each row",
                                 table.name(), table.id_field())};
    }
  };
  Zones zones;
  table.ReadAll(ReferenceTable::kAll, [&](const ReferenceRow& row) {
    CheckCancel(cancel);
    AddZonesOf(row, &zones);
    add(add_code, SoundexCode(WithoutAccents(row.parts[table.key_part()])), row.id);
    ComPtr<IEnvelope> box;
    double x_min, y_min, x_max, y_max;
    const ComPtr<IGeometry> shape = table.GetShape(row);
    if (!shape || Failed(shape->GetEnvelope(box.Out())) ||
        Failed(box->GetBounds(&x_min, &y_min, &x_max, &y_max))) {
      return true;  // an empty shape is near nothing
    }
    add(add_extent, row.id, x_min, x_max, y_min, y_max);
    return true;
  });
  WriteZones(db, "TABLE", zones);
  Run(db, "COMMIT");
}

void StreetIndex::AddZonesOf(const ReferenceRow& row, Zones* zones) {
  for (const String* zone : {&row.parts[kZone], &row.sides[0].zone, &row.sides[1].zone}) {
    if (!zone->empty()) zones->insert(PlainZone(*zone));
  }
}

void StreetIndex::WriteZones(sqlite3* db, const char* kind_of_table, const Zones& zones) {
  Run(db, std::string("CREATE ") + kind_of_table + " zones (zone TEXT PRIMARY KEY) WITHOUT ROWID");
  Statement add(db, "INSERT OR IGNORE INTO zones VALUES (?1)");
  for (const String& zone : zones) add.Run(zone);
}

void StreetIndex::Write(const String& path, const ReferenceTable& table, ITrackCancel* cancel) {
  const HRESULT hr = IndexReplacement::Replace(path, [&](const String& scratch) {
    WithCode(LE_INDEX_NOT_WRITTEN, path, [&] {
      const Database db = Open(NativePath(scratch), SQLITE_OPEN_READWRITE);
      // After a failure the whole scratch file is deleted. A journal beside it would stay, and these
      // connections do not allow OFF.
      Run(db.get(), "PRAGMA journal_mode = MEMORY");
      int spared = kSumBytes;
      sqlite3_file_control(db.get(), "main", SQLITE_FCNTL_RESERVE_BYTES, &spared);
      UseSums(db.get());
      Fill(db.get(), table, cancel);
    });
    return S_OK;
  });
  if (Failed(hr)) throw EngineError{LE_INDEX_NOT_WRITTEN, path};
}

bool StreetIndex::IsIndexFile(const String& path) {
  CFile file;
  char start[100];
  return file.Open(path, FileMode::kRead) &&
         BeginsAsIndex({start, file.Read(start, sizeof(start))});
}

// The beginning of every SQLite file; the mark is big-endian.
bool StreetIndex::BeginsAsIndex(std::string_view start) {
  constexpr size_t kMarkAt = 68;
  constexpr std::string_view kSqlite("SQLite format 3", 16);  // with its zero
  if (start.size() < kMarkAt + 4 || !start.starts_with(kSqlite)) return false;
  uint32_t mark = 0;
  for (size_t i = 0; i < 4; ++i) mark = mark << 8 | static_cast<uint8_t>(start[kMarkAt + i]);
  return mark == kMark;
}

}  // namespace Vrel
