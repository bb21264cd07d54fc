// The addresses in SQLite, as one would store them there to search them: a table, indexes on its
// columns, a full-text table of the names, one for misspelt streets and an R*Tree of the points.
//
//   if (!BuildDatabase(addresses, count, path)) …
//   AddressDatabase database(path);                     // one for each thread
//   Address found;
//   if (database.FindExactly(street, city, zip, &found)) …
#ifndef BENCH_ADDRESS_DATABASE_H_
#define BENCH_ADDRESS_DATABASE_H_

#include <sqlite3.h>

#include <cmath>

#include "reference_index.h"

namespace Vrel {

// Builds a SQLite file of addresses and then answers exact, misspelt and nearest searches from it.
// BuildDatabase hands MakeDatabase a function that inserts the rows between kTables and kIndexes.
// That function begins the transaction which the last line of kIndexes commits, so the filling and
// the two texts belong together. AddressDatabase opens the finished file read-only and prepares
// its statements once. A search binds values to them, steps and resets, so two searches must not
// run at once on one object.
inline constexpr char kTables[] =
    "PRAGMA journal_mode = OFF; PRAGMA synchronous = OFF; PRAGMA cache_size = -262144;"
    "CREATE TABLE addresses (id INTEGER PRIMARY KEY, number TEXT, street TEXT, city TEXT,"
    "                        state TEXT, zip TEXT, lon REAL, lat REAL);"
    "CREATE VIRTUAL TABLE points USING rtree(id, x_min, x_max, y_min, y_max);"
    "CREATE VIRTUAL TABLE names USING fts5(street, city, content='addresses',"
    "                                      content_rowid='id');"
    "CREATE TABLE streets (id INTEGER PRIMARY KEY, name TEXT);"
    "CREATE VIRTUAL TABLE misspelt USING fts5(name, content='streets', content_rowid='id',"
    "                                         tokenize='trigram');";
// The full-text tables keep no text of their own, so they are filled by a rebuild that reads the
// table they name as content. Hence the streets go in before misspelt is rebuilt. COMMIT fails
// unless the filling has left a transaction open.
inline constexpr char kIndexes[] =
    "INSERT INTO names(names) VALUES ('rebuild');"
    "CREATE INDEX by_street ON addresses (street, city, zip);"
    "CREATE INDEX by_street_zip ON addresses (street, zip);"
    "CREATE INDEX by_city ON addresses (city);"
    "CREATE INDEX by_zip ON addresses (zip);"
    "INSERT INTO streets(name) SELECT DISTINCT street FROM addresses;"
    "INSERT INTO misspelt(misspelt) VALUES ('rebuild');"
    "COMMIT; ANALYZE";

// A new database, filled by fill(db, run) between its tables and its indexes; run(sql) answers
// whether that went well, as fill does.
template <class Fill>
bool MakeDatabase(const std::filesystem::path& path, Fill&& fill) {
  // An existing file would be opened as it is, and CREATE TABLE would then fail on its tables.
  std::filesystem::remove(path);
  sqlite3* db = nullptr;
  if (sqlite3_open(path.c_str(), &db) != SQLITE_OK) return false;
  const auto run = [&](const std::string& sql) {
    return sqlite3_exec(db, sql.c_str(), nullptr, nullptr, nullptr) == SQLITE_OK;
  };
  const bool done = run(kTables) && fill(db, run) && run(kIndexes);
  // The close comes first, so it happens after a failed step too. SQLite refuses it while
  // statements are unfinalized, so a fill must finalize its own before it returns.
  return sqlite3_close(db) == SQLITE_OK && done;
}

inline bool BuildDatabase(const Addresses& addresses, uint32_t count,
                          const std::filesystem::path& path) {
  return MakeDatabase(path, [&](sqlite3* db, auto& run) {
    sqlite3_stmt *row = nullptr, *point = nullptr;
    sqlite3_prepare_v2(db, "INSERT INTO addresses VALUES (?, ?, ?, ?, ?, ?, ?, ?)", -1, &row,
                       nullptr);
    // A point is a box without extent: its longitude is both x_min and x_max, its latitude both
    // y_min and y_max. The id is the record's number, as in addresses, which lets FindNearest go
    // from one table to the other.
    sqlite3_prepare_v2(db, "INSERT INTO points VALUES (?1, ?2, ?2, ?3, ?3)", -1, &point, nullptr);
    bool done = run("BEGIN");
    for (uint32_t record = 0; done && record < count; ++record) {
      const Address address = addresses.Get(record);
      sqlite3_bind_int64(row, 1, record);
      for (int i = 0; i < 5; ++i) {
        const std::string& text = address.texts[i];
        // Parameter 1 is the id, the texts take 2 to 6 and the coordinates 7 and 8. SQLite gets
        // only a pointer here, so address has to live until the row is stepped.
        sqlite3_bind_text(row, i + 2, text.data(), static_cast<int>(text.size()), SQLITE_STATIC);
      }
      sqlite3_bind_int64(point, 1, record);
      for (int i = 0; i < 2; ++i) {
        sqlite3_bind_double(row, i + 7, i ? address.lat : address.lon);
        sqlite3_bind_double(point, i + 2, i ? address.lat : address.lon);
      }
      done = sqlite3_step(row) == SQLITE_DONE && sqlite3_step(point) == SQLITE_DONE;
      sqlite3_reset(row);
      sqlite3_reset(point);
    }
    sqlite3_finalize(row);
    sqlite3_finalize(point);
    return done;
  });
}

// Answers with the first address that it finds.
class AddressDatabase {
 public:
  explicit AddressDatabase(const std::filesystem::path& path) {
    sqlite3_open_v2(path.c_str(), &db_, SQLITE_OPEN_READONLY | SQLITE_OPEN_NOMUTEX, nullptr);
    sqlite3_exec(db_, "PRAGMA cache_size = -1048576; PRAGMA mmap_size = 4294967296", nullptr,
                 nullptr, nullptr);
    // Read takes the columns by their place: five texts, then longitude and latitude.
    const std::string columns = "SELECT a.number, a.street, a.city, a.state, a.zip, a.lon, a.lat ";
    by_texts_ = Prepare(columns + "FROM addresses a WHERE street = ? AND city = ? AND zip = ?");
    // Without a match the inner query gives NULL, which equals no street, so nothing is found.
    by_misspelt_ = Prepare(columns +
                           "FROM addresses a WHERE street = (SELECT name FROM misspelt WHERE name "
                           "MATCH ? ORDER BY rank LIMIT 1)");
    by_place_ = Prepare(
        "SELECT id, x_min, y_min FROM points WHERE x_max >= ?1 AND x_min <= ?2 AND "
        "y_max >= ?3 AND y_min <= ?4");
    by_id_ = Prepare(columns + "FROM addresses a WHERE id = ?");
  }
  ~AddressDatabase() {
    for (sqlite3_stmt* query : {by_texts_, by_misspelt_, by_place_, by_id_}) {
      sqlite3_finalize(query);
    }
    sqlite3_close(db_);
  }
  AddressDatabase(const AddressDatabase&) = delete;
  AddressDatabase& operator=(const AddressDatabase&) = delete;

  bool FindExactly(const std::string& street, const std::string& city, const std::string& zip,
                   Address* out) {
    Bind(by_texts_, 1, street);
    Bind(by_texts_, 2, city);
    Bind(by_texts_, 3, zip);
    return Read(by_texts_, out);
  }

  // All three letters that follow each other, the best match first.
  bool FindMisspelt(const std::string& street, Address* out) {
    std::string query;
    // "Mian" becomes "Mia" OR "ian", each quoted so that a space inside is part of the text. The
    // sum on the left keeps the length of a shorter street from wrapping below zero.
    for (size_t i = 0; i + 3 <= street.size(); ++i) {
      if (i > 0) query += " OR ";
      query += '"' + street.substr(i, 3) + '"';
    }
    Bind(by_misspelt_, 1, query);
    return Read(by_misspelt_, out);
  }

  // In boxes that grow until one holds the whole circle to the nearest found.
  bool FindNearest(double lon, double lat, Address* out) {
    // Half the width of the box goes 0.001, 0.004, 0.016 and so on to 262.144; the next would
    // exceed the limit.
    for (double radius = 0.001; radius < 1000; radius *= 4) {
      double nearest = INFINITY;
      int64_t id = -1;
      for (int i = 0; i < 2; ++i) {
        sqlite3_bind_double(by_place_, 1 + i, i ? lon + radius : lon - radius);
        sqlite3_bind_double(by_place_, 3 + i, i ? lat + radius : lat - radius);
      }
      while (sqlite3_step(by_place_) == SQLITE_ROW) {
        const double distance = std::hypot(sqlite3_column_double(by_place_, 1) - lon,
                                           sqlite3_column_double(by_place_, 2) - lat);
        if (distance >= nearest) continue;
        nearest = distance;
        id = sqlite3_column_int64(by_place_, 0);
      }
      sqlite3_reset(by_place_);
      // A corner of the box lies farther away than its sides. With a radius of 0.004 a point found
      // at 0.005 may be beaten by one at 0.0045 just outside a side, so a larger box is searched.
      // An empty box leaves infinity and goes on too.
      if (nearest > radius) continue;
      sqlite3_bind_int64(by_id_, 1, id);
      return Read(by_id_, out);
    }
    return false;
  }

 private:
  sqlite3_stmt* Prepare(const std::string& sql) {
    sqlite3_stmt* statement = nullptr;
    if (sqlite3_prepare_v3(db_, sql.c_str(), -1, SQLITE_PREPARE_PERSISTENT, &statement, nullptr) !=
        SQLITE_OK) {
      std::fprintf(stderr, "%s\n", sqlite3_errmsg(db_));
      std::abort();
    }
    return statement;
  }
  static void Bind(sqlite3_stmt* query, int place, const std::string& text) {
    sqlite3_bind_text(query, place, text.data(), static_cast<int>(text.size()), SQLITE_STATIC);
  }
  static bool Read(sqlite3_stmt* query, Address* out) {
    const bool found = sqlite3_step(query) == SQLITE_ROW;
    if (found) {
      for (int i = 0; i < 5; ++i) {
        const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(query, i));
        // The texts are copied before the reset, which ends the life of SQLite's pointers.
        out->texts[i].assign(text, sqlite3_column_bytes(query, i));
      }
      out->lon = sqlite3_column_double(query, 5);
      out->lat = sqlite3_column_double(query, 6);
    }
    sqlite3_reset(query);
    return found;
  }

  sqlite3* db_ = nullptr;
  sqlite3_stmt *by_texts_, *by_misspelt_, *by_place_, *by_id_;
};

}  // namespace Vrel

#endif  // BENCH_ADDRESS_DATABASE_H_
