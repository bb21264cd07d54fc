// The shipped broker over the reference data: how many addresses it finds, how few participants it
// asks for them, and what its choice costs beside a composite that asks them all in turn.
//
//   cmake -S . -B out/release -G Ninja -DCMAKE_BUILD_TYPE=Release
//   cmake --build out/release --target bench_broker_requests
//   out/release/bench_broker_requests [ROWS]             of the smaller table, 200,000 by default
//
// Prints each goal with what was measured; without the reference data nothing is measured. All but
// the first lines are measured with the words of single locators alone (version 202).
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>

#include "broker_answers.h"
#include "matched_tables.h"
#include "module/values/field_names.h"
#include "module/values/texts.h"

namespace Vrel {

namespace {

// Measures the shipped broker against a composite that has the same settings but another class,
// and prints each figure beside its goal. Measure sets up both, lists known addresses and passes
// them to the measurements of memory, answers, single requests and tables, in that order. Show
// records a missed goal in are_reached, from which main makes the exit code together with failed
// expectations. Global and address data are added to the broker after the timings, and only the
// answers are counted again with them.
constexpr const char16_t* kKeys[] = {u"CAStreets", u"USPoints", u"USStreets", u"Places"};

bool are_reached = true;

void Show(const std::string& what, double measured, const char* kind, double goal) {
  const bool is_reached = std::string_view(kind) == "least" ? measured >= goal : measured <= goal;
  are_reached &= is_reached;
  std::printf("%-66s %9.2f   goal: at %s %g%s\n", what.c_str(), measured, kind, goal,
              is_reached ? "" : ", missed");
  std::fflush(stdout);
}

// The quickest of several runs, in seconds.
template <class Body>
double Quickest(int runs, Body&& body) {
  double best = 1e30;
  for (; runs > 0; --runs) {
    const Clock::time_point start = Clock::now();
    body();
    best = std::min(best, Seconds(start));
  }
  return best;
}

// The version only labels the lines; what differs between the calls is the data that Measure has
// added to the broker before.
void ShowAnswers(const ShippedBroker& broker, const std::vector<KnownAddress>& known, int version) {
  ExpectShippedAnswers(broker.Open(), kReferenceExamples, /*on_threads=*/true);
  ExpectShippedAnswers(broker.Open(), kReferenceExamples, /*on_threads=*/false);
  const ComPtr<ILocator> locator = broker.Open();
  const auto found = static_cast<double>(
      std::ranges::count_if(known, [&](const auto& each) { return IsFound(each, locator); }));
  const auto of_table = static_cast<double>(CountFoundInTable(broker, "Broker", known));
  const std::string of = "version " + std::to_string(version) + ": addresses found, %, ";
  Show(of + "one by one", 100 * found / known.size(), "least", 95);
  Show(of + "as a table", 100 * of_table / known.size(), "least", 95);
}

// ---- Single requests ---------------------------------------------------------------------------

ComPtr<ILocator> OpenInTurn(const ShippedBroker& broker, const char16_t* name) {
  ComPtr<ILocator> locator = broker.Open(name);
  // On one thread the time of a request can be set against the sum of its parts; with several,
  // parts that overlap would make it look cheaper.
  locator.As<ILocatorPerformancePropertiesImpl>()->SetUseMultithreading(VARIANT_FALSE);
  return locator;
}

// For each address, times the broker's request, the work it can't avoid and the composite's
// request, each as the quickest of 15 runs. The unavoidable work is both ratings plus a direct
// request to every participant that the broker chose. Sums over all addresses are compared, so
// slow addresses weigh more than quick ones.
void MeasureRequests(const ShippedBroker& files, const std::vector<KnownAddress>& known) {
  const auto broker = OpenInTurn(files, u"Broker"), composite = OpenInTurn(files, u"Together");
  std::vector<ComPtr<IAddressGeocoding>> participants;
  for (const char16_t* key : kKeys) {
    participants.push_back(OpenInTurn(files, key).As<IAddressGeocoding>());
  }
  const auto geocoding = broker.As<IAddressGeocoding>();
  const auto in_turn = composite.As<IAddressGeocoding>();
  const auto rating = broker.As<ILocatorMatcher>();
  const auto usage = broker.As<ILocatorDiagnosticProperties>();

  double ours = 0, parts = 0, together = 0;
  size_t asked = 0, asked_in_turn = 0;
  for (const KnownAddress& address : known) {
    const auto request = NewRequest({{u"SingleLine", address.text.c_str()}});
    const auto direct = NewRequest({{u"Address", address.text.c_str()}});
    // One untimed request reports which participants were used. The report is off again before the
    // timing, so that its cost isn't counted as the broker's.
    usage->SetOutputUsageInfo(VARIANT_TRUE);
    const ComPtr<IPropertySet> answer = Geocode(geocoding.Get(), request.Get());
    usage->SetOutputUsageInfo(VARIANT_FALSE);
    std::vector<IAddressGeocoding*> chosen;
    for (int i = 0; i < 4; ++i) {
      // The first participant is read from _L0_CAStreets, so the order of kKeys has to be that of
      // the broker's own numbering.
      if (TextOf(answer.Get(), Format(u"_L%d_%s", i, String(kKeys[i])).c_str()) == u"1") {
        chosen.push_back(participants[i].Get());
      }
    }
    asked += chosen.size();
    const String first = TextOf(Geocode(in_turn.Get(), request.Get()).Get(), u"Loc_name");
    const auto place = std::ranges::find(kKeys, first, [](auto key) { return String(key); });
    // An answer from USPoints, at index 1, means that two were asked. If no key matches, the place
    // is 4 and the sum 5, which is cut to the four there are.
    asked_in_turn += std::min<size_t>(place - std::begin(kKeys) + 1, 4);

    constexpr int kRuns = 15;
    ours += Quickest(kRuns, [&] { Geocode(geocoding.Get(), request.Get()); });
    parts += Quickest(kRuns, [&] {
      ComPtr<IMatchesCollection> phrases, words;
      rating->RateLocators(request.Get(), phrases.Out());
      rating->RateLocatorsByWords(request.Get(), words.Out());
      for (IAddressGeocoding* participant : chosen) Geocode(participant, direct.Get());
    });
    together += Quickest(kRuns, [&] { Geocode(in_turn.Get(), request.Get()); });
  }
  const auto count = static_cast<double>(known.size());
  Show("a request, time by that of its ratings and participants", ours / parts, "most", 1.5);
  Show("participants asked for an address", asked / count, "most", 1.5);
  std::printf("  a composite asks %.2f; a request takes %.0f us, the composite's %.0f us\n",
              asked_in_turn / count, ours / count * 1e6, together / count * 1e6);
}

// ---- Tables ------------------------------------------------------------------------------------

// Matches a table whose output has just what the locator answers.
class Tables {
 public:
  Tables(const std::vector<KnownAddress>& known, int32_t rows)
      : rows_(rows), file_(folder_ / u"work.gpkg"), tables_(file_) {
    StringArray lines;
    for (const KnownAddress& each : known) lines.push_back(each.text);
    input_ = tables_.CreateAddresses(lines, rows);
  }
  void Match(const ComPtr<ILocator>& locator) {
    const auto geocoding = locator.As<IAddressGeocoding>();
    ComPtr<IFields> fields;
    ComPtr<ITable> output;
    Check(geocoding->GetMatchFields(fields.Out()));
    Check(OpenStreetFile(file_)->CreateTable(Format(u"Out%d", ++count_).c_str(), fields.Get(),
                                             nullptr, nullptr, nullptr, output.Out()));
    const StringArray names = ListFieldNames(fields.Get());
    Check(geocoding->MatchTable(input_.Get(), u",,,,,Line", nullptr, output.Get(),
                                Join(names, u",").c_str(), NewPropertySet().Get(), nullptr));
    int32_t rows = 0;
    Check(output->CountRows(nullptr, &rows));
    // A row lost or added fails the run, however quick it was. The output is deleted afterwards,
    // so that outputs don't pile up over the rounds.
    EXPECT_EQ(rows, rows_);
    output.As<IDataset>()->Delete();
  }

 private:
  const int32_t rows_;
  int count_ = 0;
  // The folder stands before the file and the tables because members are made in this order and
  // destroyed in reverse: the tables go before the folder that holds their file.
  TempFolder folder_;
  const String file_;
  MatchedTables tables_;
  ComPtr<ITable> input_;
};

void MeasureTable(const ShippedBroker& files, const std::vector<KnownAddress>& known,
                  int32_t rows) {
  Tables tables(known, rows);
  const ComPtr<ILocator> broker = files.Open(), composite = files.Open(u"Together");
  const auto rating = broker.As<ILocatorMatcher>();
  double ours = 1e30, other = 1e30, ranking = 1e30;
  // The three take turns, and the best time of each is kept, so a slow spell of the machine
  // doesn't fall on one alone.
  for (int i = 0; i < 3; ++i) {
    ours = std::min(ours, Quickest(1, [&] { tables.Match(broker); }));
    other = std::min(other, Quickest(1, [&] { tables.Match(composite); }));
    ranking = std::min(ranking, Quickest(1, [&] {
                         for (const KnownAddress& each : known) {
                           const auto request = NewRequest({{u"SingleLine", each.text.c_str()}});
                           ComPtr<IMatchesCollection> phrases, words;
                           rating->RateLocators(request.Get(), phrases.Out());
                           rating->RateLocatorsByWords(request.Get(), words.Out());
                         }
                       }));
  }
  // The ranking was timed for the known addresses alone and is scaled to the table: with 250 of
  // them and 200,000 rows, by 800.
  ranking *= static_cast<double>(rows) / known.size();
  Show("a table, time by a composite's and the ranking on one thread", ours / (other + ranking),
       "most", 1.5);
  std::printf("  %.1f s; the composite takes %.1f s, the ranking %.1f s\n", ours, other, ranking);
}

// Of a process of its own, in MB.
double MeasureMemory(const ShippedBroker& files, const std::vector<KnownAddress>& known,
                     int32_t rows) {
  int ends[2];
  if (pipe(ends) != 0) return 0;
  const pid_t child = fork();
  // The table is made before the peak is reset, so that its making is kept apart from the
  // matching. The parent can't see failed expectations of the child, which come back through the
  // exit code.
  if (child == 0) {
    Tables tables(known, rows);
    const ComPtr<ILocator> broker = files.Open();
    PeakMemory::Reset();
    tables.Match(broker);
    const double peak = PeakMemory::Get();
    const bool failed = testing::UnitTest::GetInstance()->ad_hoc_test_result().Failed();
    _exit(write(ends[1], &peak, sizeof(peak)) == sizeof(peak) && !failed ? 0 : 1);
  }
  // With its own copy of the writing end open, the parent would wait forever in read if the child
  // died without writing.
  close(ends[1]);
  double peak = 0;
  EXPECT_EQ(read(ends[0], &peak, sizeof(peak)), sizeof(peak));
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  close(ends[0]);
  return peak;
}

void Measure(int32_t rows) {
  ShippedBroker broker(kReferenceParts);
  broker.AddVariant("Together", [](std::string* settings) {
    // Replaces the class in the broker's settings and leaves the rest, so both work on the same
    // participants. The class must occur in the text, as replace throws when the position is that
    // of nothing found.
    const std::string own = ToUtf8(GuidToText(kBrokerCompositeLocatorClass));
    settings->replace(settings->find(own), own.size(), ToUtf8(GuidToText(kCompositeLocatorClass)));
  });
  const std::vector<KnownAddress> known = ListPlacedAddresses(broker, 250);
  // First, while the process is small and has no threads.
  const double few = MeasureMemory(broker, known, rows);
  // If matching kept all it needs for every row, this would come near three times the first; the
  // goal of 1.2 allows a fifth more.
  const double many = MeasureMemory(broker, known, 3 * rows);
  ShowAnswers(broker, known, 202);
  MeasureRequests(broker, known);
  MeasureTable(broker, known, rows);
  Show("peak memory of three times the rows by that of one time", many / few, "most", 1.2);
  std::printf("  %.0f MB and %.0f MB\n", many, few);
  // The known addresses stay the same, so the percentages of the three versions can be compared.
  broker.AddGlobal();
  ShowAnswers(broker, known, 210);
  broker.AddAddress();
  ShowAnswers(broker, known, 260);
}

}  // namespace

}  // namespace Vrel

int main(int count, char** arguments) {
  if (!Vrel::ShippedBroker::HasReferenceData()) {
    std::printf("The reference data is not here: nothing is measured.\n");
    return 0;
  }
  Vrel::Measure(count > 1 ? std::atoi(arguments[1]) : 200000);
  // Expectations are used here outside of a test, and GoogleTest keeps their failures in the ad
  // hoc result.
  const bool has_failed = testing::UnitTest::GetInstance()->ad_hoc_test_result().Failed();
  return Vrel::are_reached && !has_failed ? 0 : 1;
}
