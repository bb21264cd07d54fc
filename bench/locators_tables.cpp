// How fast a file-based locator matches a table of real addresses:
//
//   cmake -S . -B out/release -G Ninja -DCMAKE_BUILD_TYPE=Release
//   cmake --build out/release --target bench_locators_tables
//   out/release/bench_locators_tables out [rows]
//
// The goals: on one thread hardly slower than a host's own loop; on eight threads near the lower of
// two ceilings, which are eight locators without any table and one thread that only stores rows; no
// more memory for ten times the rows.
#include <algorithm>
#include <cstdio>
#include <random>
#include <thread>
#include <vector>

#include "goals.h"
#include "matched_tables.h"
#include "reference_streets.h"

using namespace Vrel;

namespace {

// Matches one table of addresses in several ways and judges the ratios of their times: a host's
// loop, the batch on one and on eight threads, eight locators without tables, and a mere copy of
// rows. After a warm-up, main adds up three rounds of each. Two more batches then compare the peak
// memory for the table and for one ten times as long. Each measured run that stores rows gets a
// new answer table.
constexpr int32_t kThreads = 8;
// The thread count is set on the locator and not passed with the table, so each call sets it anew,
// before the clock starts.
double Match(ILocator* locator, int32_t threads, ITable* input, ITable* output) {
  Check(QueryFor<ILocatorPerformancePropertiesImpl>(locator)->SetNumThreads(threads));
  const Clock::time_point start = Clock::now();
  Check(QueryFor<IBatchGeocoding2>(locator)->MatchTable2(
      input, u"Line", nullptr, nullptr, output, u"Status,Score,Match_addr,Shape",
      NewRequest({{u"Number", u"Number"}}).Get(), nullptr));
  return Seconds(start);
}

// Every thread has a locator of its own.
double MatchWithoutTables(const std::vector<ComPtr<IAddressGeocoding>>& locators,
                          const StringArray& lines, size_t rows) {
  std::vector<std::thread> threads;
  const Clock::time_point start = Clock::now();
  for (size_t first = 0; first < locators.size(); ++first) {
    threads.emplace_back([&, first] {
      // The rows are dealt out in turn: of eight threads, thread 2 takes rows 2, 10, 18 and so on,
      // which makes 2500 of 20000. No row is taken twice, and the threads share only data that
      // they read.
      for (size_t i = first; i < rows; i += locators.size()) {
        Geocode(locators[first].Get(), lines[i % lines.size()].c_str());
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  return Seconds(start);
}

double CopyRows(ITable* input, ITable* output) {
  const Clock::time_point start = Clock::now();
  ComPtr<ICursor> from, to;
  ComPtr<IRow> row;
  Check(input->OpenCursor(nullptr, VARIANT_TRUE, from.Out()));
  Check(output->OpenInsertCursor(VARIANT_TRUE, to.Out()));
  while (from->NextRow(row.Out()) == S_OK) {
    ComPtr<IRowBuffer> copy;
    Check(output->NewRowBuffer(copy.Out()));
    // Field 0 is the identifier and is left out. Fields 1 to 5 are the others that CreateAnswers
    // lays out, so a field added there needs a higher limit here.
    for (int32_t i = 1; i < 6; ++i) {
      Variant value;
      Check(row->GetValue(i, value.Out()));
      Check(copy->SetValue(i, value));
    }
    Check(to->InsertRow(copy.Get(), nullptr));
  }
  Check(to->Flush());
  return Seconds(start);
}

}  // namespace

int main(int argc, char** argv) {
  const char* const folder = argc > 1 ? argv[1] : "out";
  const size_t rows = argc > 2 ? std::strtoul(argv[2], nullptr, 10) : 20000;
  Streets streets;
  if (streets.all().empty()) return std::puts("There is no reference data."), 0;
  StringArray lines = streets.requests();
  std::shuffle(lines.begin(), lines.end(), std::mt19937(1));
  // May leave fewer lines than rows. The table and the threads without tables both start over with
  // i % lines.size(), so they still ask the same addresses.
  lines.resize(std::min(lines.size(), rows));

  FileLocators town;
  CreateStreetTable(town.folder / u"town.gpkg", u"Streets", streets.all());
  town.AddStreets(u"Streets", [](String* definition) {
    // Put in front of the closing tag, so the new entries stay inside the element. Without that
    // tag, find would return npos and insert would throw.
    definition->insert(definition->find(u"</properties>"),
                       u"<prop name=\"BatchPresortInputs\">Street</prop>"
                       u"<prop name=\"BatchPresortCacheSize\">5000</prop>");
  });
  MatchedTables tables(town.folder / u"work.gpkg");
  const ComPtr<ITable> input = tables.CreateAddresses(lines, rows);
  const ComPtr<ILocator> locator = town.Open();
  std::vector<ComPtr<IAddressGeocoding>> locators;
  for (int32_t i = 0; i < kThreads; ++i) locators.push_back(town.OpenAs<IAddressGeocoding>());
  // These only warm up.
  Match(locator.Get(), kThreads, input.Get(), tables.CreateAnswers().Get());
  MatchWithoutTables(locators, lines, rows);

  double loop = 0, one = 0, many = 0, bare = 0, copy = 0;
  for (int round = 0; round < 3; ++round) {
    // Kept by name because CopyRows reads it below, after the eight threads have filled it.
    const ComPtr<ITable> answers = tables.CreateAnswers();
    loop += MatchInALoop(locator.Get(), u"Line", input.Get(), tables.CreateAnswers().Get());
    one += Match(locator.Get(), 1, input.Get(), tables.CreateAnswers().Get());
    many += Match(locator.Get(), kThreads, input.Get(), answers.Get());
    bare += MatchWithoutTables(locators, lines, rows);
    copy += CopyRows(answers.Get(), tables.CreateAnswers().Get());
  }
  // The sums hold three rounds: 3 * 20000 rows in 30 s are 2000 rows a second.
  const auto speed = [&](double seconds) { return 3 * static_cast<double>(rows) / seconds; };
  std::printf(
      "rows a second: loop %.0f, one thread %.0f, %d threads %.0f, without tables %.0f, "
      "copied %.0f\n",
      speed(loop), speed(one), kThreads, speed(many), speed(bare), speed(copy));

  PeakMemory::Reset();
  Match(locator.Get(), kThreads, input.Get(), tables.CreateAnswers().Get());
  const double few = PeakMemory::Get();
  const ComPtr<ITable> tenfold = tables.CreateAddresses(lines, 10 * rows);
  // Reset again only after the long table is built, so the memory for building it does not raise
  // the peak of the batch.
  PeakMemory::Reset();
  Match(locator.Get(), kThreads, tenfold.Get(), tables.CreateAnswers().Get());
  const double memory = PeakMemory::Get() / few;

  Goals goals(folder);
  goals.Add("a table on one thread", "at most 1.15 of a loop", one / loop, "", one / loop <= 1.15);
  // The lower ceiling is the one that takes longer, hence the maximum of the times. With 6 s bare,
  // 4 s for copying and 8 s for the batch, it is 6 / 8 = 0.75, which passes.
  const double ceiling = std::max(bare, copy) / many;
  goals.Add("a table on 8 threads", "at least 0.7 of its ceiling", ceiling, "", ceiling >= 0.7);
  goals.Add("memory for ten times the rows", "at most 1.1 times", memory, "", memory <= 1.1);
  return goals.AreReached() ? 0 : 1;
}
