// A locator's storage file beside the other way to keep many components in one file: blobs of an
// SQLite database, read in place. Sixteen components of 4 MiB, in steps of 16 KiB as the components
// of an index are read and written.
#include <sqlite3.h>

#include <random>
#include <string>
#include <thread>
#include <vector>

#include "compare.h"
#include "platform/core/installation.h"
#include "platform/core/path.h"
#include "storage/locator/file_storage.h"

using namespace Vrel;

namespace {

// Times the same traffic of items against LE::FileStorage and against SQLite blobs. Storage and
// Database both open single items and write all of them, so each benchmark hands Compare two
// bodies that do equal work. The reading benchmarks call Fill first, which creates the items they
// open, and each benchmark ends with Remove. All share two fixed paths in the temporary folder, so
// two runs at once would disturb each other.
constexpr int kItems = 16;
constexpr int kSize = 4 << 20;
// Has to divide kSize. Here an item has 4 MiB / 16 KiB = 256 steps; with a remainder, the last
// step of a write would read past the end of the bytes.
constexpr int kStep = 16384;

String PathOf(std::u16string_view name) { return JoinPath(VrelOSDir::GetTempPathW(), name); }

class Storage {
 public:
  explicit Storage(const char* mode) : storage_(MakeObject<LE::FileStorage>()) {
    Check(storage_->Open(PathOf(u"vrel_bench.lox").c_str(), mode, 262144));
  }
  ComPtr<LE::ISequentialFile> OpenItem(int item, const char* mode) {
    ComPtr<LE::ISequentialFile> file;
    Check(storage_->OpenFile(std::to_string(item).c_str(), mode, file.Out()));
    return file;
  }
  void Write(const std::string& bytes) {
    for (int item = 0; item < kItems; ++item) {
      const auto file = OpenItem(item, "wb");
      for (int at = 0; at < kSize; at += kStep) Check(file->Write(bytes.data() + at, kStep));
      Check(file->Close());
    }
    Check(storage_->Commit());
  }

 private:
  ComPtr<LE::FileStorage> storage_;
};

class Database {
 public:
  Database() {
    sqlite3_open(NativePath(PathOf(u"vrel_bench.db")).c_str(), &db_);
    // Existing items stay: ReadAnywhere opens a Database in each thread and needs the rows that
    // Fill has stored.
    Run("CREATE TABLE IF NOT EXISTS items (id INTEGER PRIMARY KEY, data BLOB)");
  }
  ~Database() { sqlite3_close(db_); }
  // The item's number is its rowid, as the id is an INTEGER PRIMARY KEY. The caller closes the
  // blob, and does so before the Database goes.
  sqlite3_blob* OpenItem(int item, bool write) {
    sqlite3_blob* blob = nullptr;
    sqlite3_blob_open(db_, "main", "items", "data", item, write, &blob);
    return blob;
  }
  void Write(const std::string& bytes) {
    Run("BEGIN");
    // Rows of an earlier pass have the same ids, so without this the inserts would break the
    // primary key. The transaction around it all makes one commit of the sixteen items.
    Run("DELETE FROM items");
    for (int item = 0; item < kItems; ++item) {
      // Writing through a blob handle cannot change the blob's size. So the row gets its full
      // length in zeros first, and the steps below overwrite them in place.
      Run("INSERT INTO items VALUES (" + std::to_string(item) + ", zeroblob(" +
          std::to_string(kSize) + "))");
      sqlite3_blob* blob = OpenItem(item, true);
      for (int at = 0; at < kSize; at += kStep) {
        sqlite3_blob_write(blob, bytes.data() + at, kStep, at);
      }
      sqlite3_blob_close(blob);
    }
    Run("COMMIT");
  }

 private:
  void Run(const std::string& sql) { sqlite3_exec(db_, sql.c_str(), nullptr, nullptr, nullptr); }
  sqlite3* db_ = nullptr;
};

void Fill() {
  const std::string bytes(kSize, 'x');
  // Both temporaries end with their statements, so the files are closed before a benchmark opens
  // them for reading.
  Storage("wb").Write(bytes);
  Database().Write(bytes);
}

void Remove() {
  DeleteFile(PathOf(u"vrel_bench.lox"));
  DeleteFile(PathOf(u"vrel_bench.db"));
}

// Both end with the bytes on the disk.
void Write(benchmark::State& state) {
  const std::string bytes(kSize, 'x');
  Compare(
      state, [&] { Storage("wb").Write(bytes); }, [&] { Database().Write(bytes); }, 1);
  Remove();
}
BENCHMARK(Write)->Iterations(5);

void ReadInOrder(benchmark::State& state) {
  Fill();
  Storage storage("rb");
  Database database;
  std::string buffer(kStep, '\0');
  // Both bodies advance this one counter, and the remainder leads from item 15 back to item 0.
  int item = 0;
  Compare(
      state,
      [&] {
        const auto file = storage.OpenItem(item++ % kItems, "rb");
        for (int at = 0; at < kSize; at += kStep) Check(file->Read(buffer.data(), kStep));
      },
      [&] {
        sqlite3_blob* blob = database.OpenItem(item++ % kItems, false);
        for (int at = 0; at < kSize; at += kStep) {
          sqlite3_blob_read(blob, buffer.data(), kStep, at);
        }
        sqlite3_blob_close(blob);
      },
      16);
  Remove();
}
BENCHMARK(ReadInOrder);

// A step at random places, by as many threads as the argument says, each with streams of its own.
// One body is 1000 steps of every thread.
void ReadAnywhere(benchmark::State& state) {
  Fill();
  const int threads = static_cast<int>(state.range(0));
  Storage storage("rb");
  const auto run = [&](auto body) {
    std::vector<std::thread> running;
    for (int t = 0; t < threads; ++t) running.emplace_back(body, t);
    // Joined before returning, so a body's time covers starting the threads and waiting for the
    // slowest.
    for (std::thread& thread : running) thread.join();
  };
  Compare(
      state,
      [&] {
        run([&](int t) {
          std::mt19937 random(t);
          std::string buffer(kStep, '\0');
          const auto file = storage.OpenItem(t % kItems, "rb");
          for (int i = 0; i < 1000; ++i) {
            // The largest offset is 4194304 - 16384 - 1 = 4177919, so a whole step still fits into
            // the item. Offsets need not be multiples of a step. Both bodies seed with the
            // thread's number and thus read at the same places.
            Check(file->Seek(random() % (kSize - kStep)));
            Check(file->Read(buffer.data(), kStep));
          }
        });
      },
      [&] {
        run([&](int t) {
          std::mt19937 random(t);
          std::string buffer(kStep, '\0');
          Database database;  // a connection serves one thread at a time
          sqlite3_blob* blob = database.OpenItem(t % kItems, false);
          for (int i = 0; i < 1000; ++i) {
            sqlite3_blob_read(blob, buffer.data(), kStep, random() % (kSize - kStep));
          }
          sqlite3_blob_close(blob);
        });
      },
      5);
  Remove();
}
// The main thread mostly waits in join, so its processor time, which the library goes by
// otherwise, would say little.
BENCHMARK(ReadAnywhere)->Arg(1)->Arg(8)->UseRealTime();

}  // namespace

BENCHMARK_MAIN();
