// How fast a classic locator matches real addresses, one by one and as a table:
//
//   cmake -S . -B out/release -G Ninja -DCMAKE_BUILD_TYPE=Release
//   cmake --build out/release --target bench_classic_tables
//   out/release/bench_classic_tables out [rows]
//
// The goals: its index spares nine tenths of a walk through the street table; a table is matched
// hardly slower than by a host's own loop; ten times the rows need no more memory.
#include <algorithm>
#include <cstdio>
#include <random>

#include "classic/engine/address_locator.h"
#include "classic/engine/local_locator_lib.h"
#include "classic_streets.h"
#include "goals.h"
#include "matched_tables.h"

using namespace Vrel;

namespace {

// Names the address input in two places, the single requests built below and the host-style loop,
// so both ask the locator under the same key. The addresses in the input table stand in another
// column, "Line".
constexpr char16_t kAddressField[] = u"Street";

// All values of all rows.
double WalkThrough(ITable* table) {
  const Clock::time_point start = Clock::now();
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ComPtr<IFields> fields;
  int32_t count = 0;
  Check(table->get_Fields(fields.Out()));
  Check(fields->GetCount(&count));
  Check(table->OpenCursor(nullptr, VARIANT_TRUE, cursor.Out()));
  while (cursor->NextRow(row.Out()) == S_OK) {
    for (int32_t i = 0; i < count; ++i) {
      Variant value;
      Check(row->GetValue(i, value.Out()));
    }
  }
  return Seconds(start);
}

// The clock starts inside the body, after the arguments have been evaluated. An output table made
// in the call itself, as main does with CreateAnswers, is therefore not part of the time.
double Match(IAddressGeocoding* locator, ITable* input, ITable* output) {
  const Clock::time_point start = Clock::now();
  Check(locator->MatchTable(input, u"Line", nullptr, output, u"Status,Score,Match_addr,Shape",
                            NewRequest({{u"Number", u"Number"}}).Get(), nullptr));
  return Seconds(start);
}

}  // namespace

int main(int argc, char** argv) {
  const char* const folder = argc > 1 ? argv[1] : "out";
  const size_t rows = argc > 2 ? std::strtoul(argv[2], nullptr, 10) : 20000;
  const Streets streets;
  // The comma expression prints first and then yields 0, so a run without data counts as a success
  // and not as a missed goal.
  if (streets.all().empty()) return std::puts("There is no reference data."), 0;

  FileLocators town;
  ClassForTest<AddressLocator, kLocalAddressLocatorClass> locators;
  ClassForTest<LocalLocatorLib, kLocalLocatorLibClass> libraries;
  const String file = town.folder / u"town.gpkg";
  CreateStreetTable(file, u"Streets", streets.all());
  Check(WriteLocatorFile(town.folder / u"Streets.loc", u"Address", u"",
                         ClassicProperties(file, kStreetColumns).Get()));
  // Comes after the street table and the locator file have been written, because the file's
  // properties refer to that table, and before the locator is opened for matching.
  Check(town.workspace->RebuildLocator(u"Streets", nullptr));
  const auto locator = town.OpenAs<IAddressGeocoding>();

  // Each street by the address where it begins.
  StringArray lines;
  std::vector<ComPtr<IPropertySet>> requests;
  for (const Street& street : streets.all()) {
    // Streets without a positive first number on the left side cannot form an address. They stay
    // in the walk but drop out of the requests, so the shares below are of requests.size().
    if (street.left_from <= 0) continue;
    lines.push_back(Format(u"%d %s", street.left_from, street.full_name));
    requests.push_back(NewRequest({{kAddressField, lines.back().c_str()}, {u"Zone", street.zip}}));
  }
  // One request outside the clock, so that work done only on first use is not spread over the
  // average. It needs at least one street with a number.
  Geocode(locator.Get(), requests[0].Get());
  size_t matched = 0, tied = 0;
  const Clock::time_point start = Clock::now();
  for (const auto& request : requests) {
    const String status = TextOf(Geocode(locator.Get(), request.Get()).Get(), u"Status");
    // The comparison adds 0 or 1. A status other than M or T goes into neither count, so the two
    // shares need not add up to 100 %.
    matched += status == u"M";
    tied += status == u"T";
  }
  const double one = Seconds(start) / static_cast<double>(requests.size());
  ComPtr<ITable> table;
  Check(OpenStreetFile(file)->OpenTable(u"Streets", table.Out()));
  // This first walk is thrown away; only the second one, which finds the data already read once,
  // is compared.
  WalkThrough(table.Get());
  const double walk = WalkThrough(table.Get());
  std::printf("%zu streets, one address %.3f ms, one walk %.1f ms\n", streets.all().size(),
              one * 1000, walk * 1000);
  std::printf("of %zu streets with numbers %.1f %% are found again, %.1f %% as one of several\n",
              requests.size(), 100.0 * static_cast<double>(matched) / requests.size(),
              100.0 * static_cast<double>(tied) / requests.size());

  // The fixed seed makes runs with the same library repeatable, while the shuffle takes the
  // addresses out of street order.
  std::shuffle(lines.begin(), lines.end(), std::mt19937(1));
  MatchedTables tables(town.folder / u"work.gpkg");
  const ComPtr<ITable> input = tables.CreateAddresses(lines, rows);
  const auto stored = locator.As<ILocator>();
  Match(locator.Get(), input.Get(), tables.CreateAnswers().Get());
  double loop = 0, batch = 0;
  // Loop and table take turns and their times are summed, so a slow spell of the machine is
  // likelier to touch both. The three rounds explain the factor 3 below: 20000 rows in 2 s of
  // summed time print as 30000 a second.
  for (int round = 0; round < 3; ++round) {
    loop += MatchInALoop(stored.Get(), kAddressField, input.Get(), tables.CreateAnswers().Get());
    batch += Match(locator.Get(), input.Get(), tables.CreateAnswers().Get());
  }
  std::printf("rows a second: loop %.0f, table %.0f\n", 3 * static_cast<double>(rows) / loop,
              3 * static_cast<double>(rows) / batch);

  PeakMemory::Reset();
  Match(locator.Get(), input.Get(), tables.CreateAnswers().Get());
  const double few = PeakMemory::Get();
  // Made before the second reset, so the peak reached while writing the large table is not charged
  // to matching it.
  const ComPtr<ITable> tenfold = tables.CreateAddresses(lines, 10 * rows);
  PeakMemory::Reset();
  Match(locator.Get(), tenfold.Get(), tables.CreateAnswers().Get());
  const double more = PeakMemory::Get() - few;

  Goals goals(folder);
  // With 0.5 ms for an address and 20 ms for a walk the ratio is 0.025, which reaches the goal.
  goals.Add("a classic address", "at most 0.1 of a walk", one / walk, "", one / walk <= 0.1);
  goals.Add("a table of classic addresses", "at most 1.5 of a loop", batch / loop, "",
            batch / loop <= 1.5);
  goals.Add("memory for ten times the rows", "at most 32 MB more", more, "MB", more <= 32);
  return goals.AreReached() ? 0 : 1;
}
