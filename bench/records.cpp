// Compound keys and stored values of the reference addresses, beside SQLite with the same tables in
// memory and statements that are prepared once.
//
//   Keys       the number of a street and city that occur together
//   Records    street, city and postal code by their keys, and the house number as text
#include <sqlite3.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <string>
#include <vector>

#include "compare.h"
#include "data.h"
#include "index/structures/relationship/gg_l2_dictionary.h"
#include "index/structures/relationship/gg_reverse_relationship.h"
#include "storage/index-files/comp_storage_writer.h"

using namespace Vrel;

namespace {

constexpr const char* kFile = "address_points.csv.xz";
// Street, city and postal code are columns 0 to 2. The same number is therefore also the position
// of the house number, as field 3 of the stored values and as column 3 of the SELECT.
constexpr uint32_t kKeyFields = 3;

// Opens a stream in memory and writes the header words, so that what the caller stores next
// follows them.
CHndl<CCompFileStream> NewStream(std::initializer_list<uint32_t> words) {
  auto stream = MakeEngineObject<CCompFileStream>(CZStream::kWriting);
  stream->OpenMemory(1 << 20, CCompFileStream::kComponentWords);
  for (uint32_t word : words) stream->WriteUInt32(word);
  return stream;
}

// Turns the stream from writing to reading, so everything has to be written by then, words filled
// in later included.
template <class T, class... Options>
CHndl<T> Load(const CHndl<CCompFileStream>& stream, Options... options) {
  stream->SwitchToRead();
  auto component = MakeEngineObject<T>();
  component->Load(MakeEngineObject<CCompressedStream>(stream), options...);
  return component;
}

struct Addresses {
  Numbers columns[kKeyFields];
  std::vector<String> numbers;
  // The position of a pair is its id, in the dictionary as in the SQLite table, so the order must
  // stay as it is once they are built.
  std::vector<std::array<uint32_t, 2>> keys;  // street and city, ascending
  CHndl<CGGL2Dictionary> dictionary;
  CHndl<CGGReverseRelationship> values;
  sqlite3* db = nullptr;

  Addresses() {
    const char* names[kKeyFields] = {"full_street", "city", "zip"};
    for (uint32_t i = 0; i < kKeyFields; ++i) columns[i] = KeysOf(ReadColumn(kFile, names[i]));
    for (const std::string& number : ReadColumn(kFile, "number")) numbers.push_back(ToWide(number));
    // Without data the dictionary and the values stay null, which is how the benchmarks notice it.
    // MakeDictionary could not go on either, as it reads the last key.
    if (numbers.empty()) return;
    for (size_t i = 0; i < numbers.size(); ++i) keys.push_back({columns[0][i], columns[1][i]});
    // Sorting brings equal pairs together, which unique needs, and puts the highest street last,
    // which MakeDictionary needs.
    std::sort(keys.begin(), keys.end());
    keys.erase(std::unique(keys.begin(), keys.end()), keys.end());
    MakeDictionary();
    MakeValues();
    MakeTables();
  }
  // Closing a null handle does nothing, so this also holds when no data was read. Statements have
  // to be finalized before, or sqlite3_close refuses.
  ~Addresses() { sqlite3_close(db); }

  // After two leading words comes one slot per street with the offset of its block: the id of its
  // first pair, the number of cities, the cities. The pairs (0, 5), (0, 7) and (2, 3) give 2, 3,
  // 5, 0, 9, then 0, 2, 5, 7 for street 0 and 2, 1, 3 for street 2. The slot of street 1 stays 0.
  // The id of a pair is the first id plus the place of its city, so (0, 7) has id 1.
  void MakeDictionary() {
    Numbers array = {2, keys.back()[0] + 1};
    array.resize(2 + array[1]);
    for (size_t i = 0; i < keys.size();) {
      const uint32_t street = keys[i][0];
      array[2 + street] = static_cast<uint32_t>(array.size());
      array.push_back(static_cast<uint32_t>(i));
      // Kept as an index, since push_back may move the array and leave a reference or pointer
      // dangling.
      const size_t count = array.size();
      array.push_back(0);
      for (; i < keys.size() && keys[i][0] == street; ++i) {
        array.push_back(keys[i][1]);
        ++array[count];
      }
    }
    const auto stream = NewStream({0x00010000, static_cast<uint32_t>(keys.size()), 2, 0, 1});
    StoreValues<uint32_t>(array, *stream, 512);
    dictionary = Load<CGGL2Dictionary>(stream);
  }

  void MakeValues() {
    // The last four words of the header are places kept free for the starts of the four columns,
    // which are known only after storing.
    const auto stream = NewStream({0x00010000, 4, 0, 1, 2, 3, static_cast<uint32_t>(numbers.size()),
                                   4, 0, 0, 0, 2, 0, 0, 0, 0});
    uint32_t starts[4];
    for (uint32_t i = 0; i < 4; ++i) {
      // Each column begins on a word boundary, and the position after aligning is what the header
      // has to name.
      starts[i] = static_cast<uint32_t>(stream->AlignToWord());
      if (i < kKeyFields) {
        StoreValues<uint32_t>(columns[i], *stream, 1024);
      } else {
        StoreValues<String>(numbers, *stream, 1024);
      }
    }
    // Twelve words of four bytes precede the free places, so writing goes on at byte 48. This has
    // to happen before Load turns the stream to reading.
    stream->SeekByte(12 * 4);
    for (uint32_t start : starts) stream->WriteUInt32(start);
    values = Load<CGGReverseRelationship>(stream);
  }

  void MakeTables() {
    sqlite3_open(":memory:", &db);
    // WITHOUT ROWID keeps the rows in the tree of the primary key itself, so that finding an id
    // takes one search and not two.
    Run("CREATE TABLE keys (a INTEGER, b INTEGER, id INTEGER, PRIMARY KEY (a, b)) WITHOUT ROWID");
    Run("CREATE TABLE addresses (a INTEGER, b INTEGER, c INTEGER, number TEXT)");
    sqlite3_stmt* key = Prepare("INSERT INTO keys VALUES (?, ?, ?)");
    for (size_t i = 0; i < keys.size(); ++i) {
      sqlite3_bind_int64(key, 1, keys[i][0]);
      sqlite3_bind_int64(key, 2, keys[i][1]);
      sqlite3_bind_int64(key, 3, static_cast<int64_t>(i));
      sqlite3_step(key);
      // A statement that has been stepped takes new bindings only after a reset.
      sqlite3_reset(key);
    }
    sqlite3_finalize(key);
    sqlite3_stmt* row = Prepare("INSERT INTO addresses VALUES (?, ?, ?, ?)");
    // Rows put in order into an empty table get the rowids 1, 2, 3 and so on, so record i has
    // rowid i + 1. Records looks them up by that.
    for (size_t i = 0; i < numbers.size(); ++i) {
      for (uint32_t k = 0; k < kKeyFields; ++k) sqlite3_bind_int64(row, k + 1, columns[k][i]);
      // The length is in bytes, two for each UTF-16 unit: 6 for "12A". SQLITE_STATIC makes SQLite
      // use the text in place, which is allowed because numbers outlives the statement.
      sqlite3_bind_text16(row, 4, numbers[i].data(), static_cast<int>(numbers[i].size() * 2),
                          SQLITE_STATIC);
      sqlite3_step(row);
      sqlite3_reset(row);
    }
    sqlite3_finalize(row);
  }

  void Run(const char* sql) {
    if (sqlite3_exec(db, sql, nullptr, nullptr, nullptr) != SQLITE_OK) std::abort();
  }
  // The caller owns the statement and has to finalize it. SQL that does not compile ends the
  // program.
  sqlite3_stmt* Prepare(const char* sql) {
    sqlite3_stmt* statement = nullptr;
    if (sqlite3_prepare_v2(db, sql, -1, &statement, nullptr) != SQLITE_OK) std::abort();
    return statement;
  }
};

Addresses& GetAddresses() {
  // Built at the first call and shared by both benchmarks, so that neither counts the reading and
  // building.
  static Addresses addresses;
  return addresses;
}

void Keys(benchmark::State& state) {
  Addresses& addresses = GetAddresses();
  if (!addresses.dictionary) return state.SkipWithError("no reference data");
  sqlite3_stmt* select = addresses.Prepare("SELECT id FROM keys WHERE a = ? AND b = ?");
  // A fixed seed repeats the same sequence in every run. Both sides draw from this one generator,
  // so they look up different keys, spread in the same way.
  std::mt19937 random(1);
  const auto next = [&] { return random() % addresses.keys.size(); };
  Numbers ids;
  Compare(
      state,
      [&] {
        const size_t i = next();
        // Emptied first, so that the size checked below counts the ids of this lookup alone.
        ids.clear();
        addresses.dictionary->Find(addresses.keys[i].data(), &ids);
        // The pair at position i has to give exactly one id, i itself.
        if (ids.size() != 1 || ids[0] != i) state.SkipWithError("found wrongly");
      },
      [&] {
        const size_t i = next();
        sqlite3_bind_int64(select, 1, addresses.keys[i][0]);
        sqlite3_bind_int64(select, 2, addresses.keys[i][1]);
        if (sqlite3_step(select) != SQLITE_ROW ||
            sqlite3_column_int64(select, 0) != static_cast<int64_t>(i)) {
          state.SkipWithError("found wrongly");
        }
        sqlite3_reset(select);
      });
  sqlite3_finalize(select);
}
BENCHMARK(Keys);

void Records(benchmark::State& state) {
  Addresses& addresses = GetAddresses();
  if (!addresses.values) return state.SkipWithError("no reference data");
  sqlite3_stmt* select = addresses.Prepare("SELECT a, b, c, number FROM addresses WHERE rowid = ?");
  std::mt19937 random(1);
  const auto next = [&] { return static_cast<uint32_t>(random() % addresses.numbers.size()); };
  String text;
  Compare(
      state,
      [&] {
        const uint32_t i = next();
        // The three keys are read as numbers and compared with the columns they were stored from.
        // Field 3 follows as text.
        for (uint32_t k = 0; k < kKeyFields; ++k) {
          uint32_t key = 0;
          addresses.values->GetUInt32(i, k, &key);
          if (key != addresses.columns[k][i]) state.SkipWithError("read wrongly");
        }
        addresses.values->GetValueText(i, kKeyFields, &text);
        if (text != addresses.numbers[i]) state.SkipWithError("read wrongly");
      },
      [&] {
        const uint32_t i = next();
        // Rowids begin at 1 and records at 0.
        sqlite3_bind_int64(select, 1, int64_t{i} + 1);
        sqlite3_step(select);
        for (uint32_t k = 0; k < kKeyFields; ++k) {
          const auto key = static_cast<uint32_t>(sqlite3_column_int64(select, k));
          if (key != addresses.columns[k][i]) state.SkipWithError("read wrongly");
        }
        // The pointer is good only until the statement is reset, so the text is copied before
        // that.
        text = static_cast<const char16_t*>(sqlite3_column_text16(select, kKeyFields));
        if (text != addresses.numbers[i]) state.SkipWithError("read wrongly");
        sqlite3_reset(select);
      });
  sqlite3_finalize(select);
}
BENCHMARK(Records);

}  // namespace

BENCHMARK_MAIN();
