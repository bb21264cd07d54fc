// Searches of addresses in an index, from the texts to the finished record, beside SQLite with the
// same records.
//
//   bench_index_search folder                                where bench_index_build made both
//   bench_index_search folder exactly|misspelt|nearest       one search over and over, for a
//                                                            profile
#include <atomic>
#include <thread>

#include "address_database.h"
#include "clock.h"
#include "goals.h"
#include "index_session.h"
#include "interfaces/engine/plugins/primitive_shape.h"

using namespace Vrel;

namespace {

// The values serve both as positions in an address's texts and as field numbers of the index, so
// the order must fit both.
enum Field : uint32_t { kNumber, kStreet, kCity, kState, kZip };

// Holds each text in UTF-8 for SQLite and in UTF-16 for the index, converted beforehand so that
// the conversion is not measured in either search.
struct Question {
  Question(const Address& address, std::mt19937& random);

  std::string street, city, zip;
  // Members are initialised in the order of declaration: wide_misspelt is made from wide_street,
  // and misspelt from wide_misspelt, so they must stay in this order.
  String wide_street, wide_city, wide_zip, wide_misspelt;
  std::string misspelt;
  double lon, lat;  // some houses away
};

Question::Question(const Address& address, std::mt19937& random)
    : street(address.texts[kStreet]),
      city(address.texts[kCity]),
      zip(address.texts[kZip]),
      wide_street(ToWide(street)),
      wide_city(ToWide(city)),
      wide_zip(ToWide(zip)),
      wide_misspelt(Misspell(wide_street, random)),
      misspelt(ToUtf8(wide_misspelt)) {
  // Up to 0.001 degrees either way, about 111 m in latitude, so the nearest search seldom starts
  // right on a record.
  std::uniform_real_distribution<double> aside(-0.001, 0.001);
  lon = address.lon + aside(random);
  lat = address.lat + aside(random);
}

// ---- Our side: the same members as AddressDatabase ---------------------------------------------

class AddressIndex {
 public:
  // One Found is reused for many questions; after a failed search it may hold old or partly new
  // values.
  struct Found {
    String texts[5];
    double lon, lat;
  };

  explicit AddressIndex(IDataManager* index) : session_(index) {}

  bool FindExactly(const Question& question, Found* out) {
    // The views point into the question, which must outlive the call. The three conditions must
    // hold together, and each text is matched whole, not parted into words.
    const IndexSession::Condition conditions[] = {
        {kStreet, question.wide_street}, {kCity, question.wide_city}, {kZip, question.wide_zip}};
    return ReadFirst(conditions, exact_.Get(), false, out);
  }
  bool FindMisspelt(const Question& question, Found* out) {
    // Only the street is asked, so the one wrong letter is not made up for by city or zip. The
    // text may be parted into its words here.
    const IndexSession::Condition conditions[] = {{kStreet, question.wide_misspelt}};
    return ReadFirst(conditions, misspelling_.Get(), true, out);
  }
  // In squares that grow until one holds the whole circle to the nearest found.
  bool FindNearest(const Question& question, Found* out) {
    // The half-side grows from 0.001 over 0.004 and 0.016 to 262.144, ten squares at most; beyond
    // that the search gives up.
    for (double distance = 0.001; distance < 1000; distance *= 4) {
      double nearest = INFINITY;
      ComPtr<IDatabaseRecord> record;
      session_.FindNear(question.lon, question.lat, distance, [&](IDatabaseRecord& row) {
        double place[2];
        // A row without a readable place is passed over and does not end the search.
        if (!ReadPlace(row, place)) return;
        const double here = std::hypot(place[0] - question.lon, place[1] - question.lat);
        if (here >= nearest) return;
        nearest = here;
        // Keeps the record beyond the callback, whose row changes with the next step. The texts
        // are read only for the winner, not for each candidate.
        record = ComPtr<IDatabaseRecord>(&row);
      });
      // A hit in a corner may be farther than a record just outside the square: with 0.001, one at
      // (0.0009, 0.0009) is 0.00127 away, while another 0.0011 due east is not in the square yet.
      // So it counts only within the half-side. An empty square leaves nearest infinite and goes
      // on.
      if (nearest <= distance) return Read(*record, out);
    }
    return false;
  }

 private:
  bool ReadFirst(std::span<const IndexSession::Condition> conditions, ISearchStrategy* strategy,
                 bool words, Found* out) {
    bool found = false;
    // Answering false stops Find after the first row. Its own result is not used, because it is
    // true even when no row came; found then stays false.
    session_.Find(conditions, strategy, words, [&](IDatabaseRecord& row) {
      found = Read(row, out);
      return false;
    });
    return found;
  }
  static bool Read(IDatabaseRecord& row, Found* out) {
    for (uint32_t field = 0; field < 5; ++field) {
      const char16_t* text = nullptr;
      // Anything but S_OK fails, other success codes included.
      if (row.GetFieldValue(field, &text) != S_OK) return false;
      out->texts[field] = text;
    }
    double place[2];
    if (!ReadPlace(row, place)) return false;
    out->lon = place[0];
    out->lat = place[1];
    return true;
  }
  static bool ReadPlace(IDatabaseRecord& row, double* xy) {
    ComPtr<IPrimitiveShape> shape;
    // GetPoints needs a place to write this; the value is not used. The shape must be a single
    // point, as xy has room for two numbers.
    uint32_t first;
    return row.GetShape(0, shape.Out()) == S_OK &&
           shape->GetPoints(&first, xy, nullptr, nullptr) == S_OK;
  }

  IndexSession session_;
  // Made once for each AddressIndex, so that making them is not part of a search's time.
  const ComPtr<ISearchStrategy> exact_ = MakeExactStrategy();
  const ComPtr<ISearchStrategy> misspelling_ = MakeMisspellingStrategy();
};

// ---- Measuring ---------------------------------------------------------------------------------

using Questions = std::vector<Question>;

// Requests a second over the first `count` questions. Nearly all must find something.
template <class Ask>
double Measure(const Questions& questions, size_t count, Ask&& ask) {
  size_t found = 0;
  const auto start = Clock::now();
  for (size_t i = 0; i < count; ++i) found += ask(questions[i]);
  const double seconds = Seconds(start);
  // A search that fails early would look fast, so too many misses end the program: of 20000
  // questions at least 19800 must be answered, of 200 at least 198.
  if (found < count * 0.99) {
    std::fprintf(stderr, "found only %zu of %zu\n", found, count);
    std::exit(1);
  }
  return count / seconds;
}

// Both take turns, and the best turn of each counts: other work on the machine touches both alike.
template <class Ours, class Other>
double Compare(const char* what, const Questions& questions, size_t count, Ours&& ours,
               Other&& other) {
  double best_ours = 0, best_other = 0;
  for (int turn = 0; turn < 9; ++turn) {
    // Ours goes over all the questions, SQLite over the first count. Measure answers requests a
    // second, so the rates compare although the numbers of requests differ: 500,000 against 20,000
    // a second is 2 us against 50 us, a ratio of 25.
    best_ours = std::max(best_ours, Measure(questions, questions.size(), ours));
    best_other = std::max(best_other, Measure(questions, count, other));
  }
  std::printf("  %-10s ours %8.2f us, SQLite %8.2f us\n", what, 1e6 / best_ours, 1e6 / best_other);
  return best_ours / best_other;
}

double MeasureThreads(IDataManager* index, const Questions& questions, size_t thread_count) {
  constexpr int kTurns = 20;
  std::vector<std::thread> threads;
  std::atomic<size_t> ready{0};
  Clock::time_point start;
  for (size_t i = 0; i < thread_count; ++i) {
    threads.emplace_back([&] {
      // The index is shared, but each thread has a search and strategies of its own.
      AddressIndex own(index);
      AddressIndex::Found found;
      const auto ask = [&](const Question& question) { return own.FindExactly(question, &found); };
      // An untimed round first, so that setting up and first accesses stay out of the measurement.
      Measure(questions, questions.size(), ask);
      // The increment is atomic, so just one thread, the last to arrive, sets the clock while the
      // others wait for the count. The main thread reads start only after the joins, which makes
      // the write visible to it.
      if (++ready == thread_count) start = Clock::now();
      while (ready < thread_count) std::this_thread::yield();
      for (int turn = 0; turn < kTurns; ++turn) Measure(questions, questions.size(), ask);
    });
  }
  for (std::thread& thread : threads) thread.join();
  // Searches of all threads together until the slowest ends: 8 threads make 8 * 20 * 20000 =
  // 3,200,000.
  return static_cast<double>(thread_count * kTurns * questions.size()) / Seconds(start);
}

int Run(const std::filesystem::path& folder, std::string_view only) {
  const Addresses addresses;
  if (addresses.GetRowCount() == 0) return std::fprintf(stderr, "no reference data\n"), 1;
  const ComPtr<IDataManager> index = OpenIndex(IndexPath(folder));
  uint64_t count = 0;
  if (!index || Failed(index->GetStoredRecordCount(&count)) || count == 0) {
    return std::fprintf(stderr, "the index does not open\n"), 1;
  }
  // A fixed seed, so that repeated runs over the same index ask the same questions.
  std::mt19937 random(7);
  Questions questions;
  while (questions.size() < 20000) {
    // Takes the index to hold the first count addresses of the reference data; one from beyond
    // them would count as not found.
    questions.emplace_back(addresses.Get(static_cast<uint32_t>(random() % count)), random);
  }

  AddressIndex own(index.Get());
  AddressIndex::Found found;
  const auto exactly = [&](const Question& q) { return own.FindExactly(q, &found); };
  const auto misspelt = [&](const Question& q) { return own.FindMisspelt(q, &found); };
  const auto nearest = [&](const Question& q) { return own.FindNearest(q, &found); };
  // Returns before the database is opened, so a profile shows our side alone. Any word but the
  // first two means nearest.
  if (!only.empty()) {
    double best = 0;
    for (int turn = 0; turn < 20; ++turn) {
      best = std::max(best, only == "exactly"    ? Measure(questions, questions.size(), exactly)
                            : only == "misspelt" ? Measure(questions, questions.size(), misspelt)
                                                 : Measure(questions, questions.size(), nearest));
    }
    std::printf("%.2f us\n", 1e6 / best);
    return 0;
  }

  AddressDatabase database(folder / "addresses.db");
  Address other;
  Goals goals(folder);
  const double exact = Compare("exactly", questions, 20000, exactly, [&](const Question& q) {
    return database.FindExactly(q.street, q.city, q.zip, &other);
  });
  goals.Add("exact search by street, city and zip", "at least 10 times SQLite", exact, "",
            exact >= 10);
  // SQLite gets only 200 of the questions here, ours all 20000.
  const double fuzzy = Compare("misspelt", questions, 200, misspelt, [&](const Question& q) {
    return database.FindMisspelt(q.misspelt, &other);
  });
  goals.Add("street word with one error", "at least 20 times SQLite", fuzzy, "", fuzzy >= 20);
  const double near = Compare("nearest", questions, 20000, nearest, [&](const Question& q) {
    return database.FindNearest(q.lon, q.lat, &other);
  });
  goals.Add("nearest record", "at least 5 times SQLite", near, "", near >= 5);

  double one = 0, eight = 0;
  for (int turn = 0; turn < 5; ++turn) {
    // One and eight threads alternate, so that a slow spell of the machine does not fall on one
    // side only, and the best of five counts. At 400,000 searches a second with one thread, eight
    // must reach 2,400,000.
    one = std::max(one, MeasureThreads(index.Get(), questions, 1));
    eight = std::max(eight, MeasureThreads(index.Get(), questions, 8));
  }
  goals.Add("8 threads on one opened index", "at least 6 times one", eight / one, "",
            eight >= 6 * one);
  return goals.AreReached() ? 0 : 1;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2) return std::fprintf(stderr, "bench_index_search folder\n"), 2;
  return Run(argv[1], argc > 2 ? argv[2] : "");
}
