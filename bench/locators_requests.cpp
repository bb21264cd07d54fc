// What a file-based locator adds to the parser that answers its requests, on real streets:
//
//   cmake -S . -B out/release -G Ninja -DCMAKE_BUILD_TYPE=Release
//   cmake --build out/release --target bench_locators_requests
//   out/release/bench_locators_requests out [requests]
//
// The goal: GeocodeAddress takes at most 1.3 times as long as the same parse with the same outputs.
#include <algorithm>
#include <cstdio>
#include <random>
#include <vector>

#include "engine/parser/parser.h"
#include "goals.h"
#include "reference_streets.h"
#include "storage/locator/locator_storage.h"

using namespace Vrel;

namespace {

// The same with a parser alone. False when nothing was found.
bool Parse(IParserQuery* parser, IQuery* answers, LE::OutputDefs* outputs, const String& line) {
  Variant value;
  const ComPtr<IPropertySet> answer = NewPropertySet();
  // The parser and the answers are two interfaces of one object, so NextRecord below fetches the
  // best answer to this very line. The order of the two calls matters.
  Check(parser->ParseText(line.c_str(), VARIANT_TRUE, VARIANT_FALSE));
  if (answers->NextRecord() != S_OK) return false;
  Check(answers->GetValue(IQuery::kCandidate, value.Out()));
  // The values go into a property set that is dropped on return. They are written only so that the
  // parser's time includes producing outputs, as the locator's does.
  Check(outputs->WriteCandidateValues(value.Get().punkVal, false, answer.Get()));
  return true;
}

}  // namespace

// Sets up a locator on the street table and a parser from the definition file of that locator,
// puts the same lines to both and compares the summed times. The exit code is 1 when the goal is
// missed, and 0 when it is reached or when there is no reference data.
int main(int argc, char** argv) {
  const char* const folder = argc > 1 ? argv[1] : "out";
  const size_t count = argc > 2 ? std::strtoul(argv[2], nullptr, 10) : 2000;
  Streets streets;
  if (streets.all().empty()) return std::puts("There is no reference data."), 0;

  FileLocators locators;
  CreateStreetTable(locators.folder / u"town.gpkg", u"Streets", streets.all());
  locators.AddStreets();
  const auto locator = locators.OpenAs<IAddressGeocoding>();

  const auto definition = MakeObject<LE::Configuration>();
  ComPtr<ILocatorWorkspaceName> workspace;
  ComPtr<LE::IFileStorageOpener> storage;
  ComPtr<IQuery> answers;
  ComPtr<IDataManager> index;
  LE::VirtualRecordBase* outputs = nullptr;
  const ComPtr<IPropertySet> properties = NewPropertySet();
  properties->SetProperty(u"SafeLocatorName", Variant(u"Streets"));
  Check(definition->LoadFromFile((locators.folder / u"Streets.loc.xml").c_str()));
  Check(locators.workspace->GetLocatorWorkspaceName(workspace.Out()));
  Check(LE::CFileStorageOpener::CreateForLocator(workspace.Get(), properties.Get(), kReadStorage,
                                                 storage.Out()));
  Check(OpenParserWithOwnDataManager(definition.Get(), storage.Get(), false, answers.Out(),
                                     index.Out()));
  const ComPtr<IParserQuery> parser = answers.As<IParserQuery>();
  Check(parser->GetVirtualRecord(&outputs));

  StringArray requests = streets.requests();
  // Shuffled before it is cut, so a small count is a sample of all streets and not just the first
  // ones. The fixed seed repeats the same choice in the next run.
  std::shuffle(requests.begin(), requests.end(), std::mt19937(1));
  requests.resize(std::min(requests.size(), count));
  double with_locator = 0, alone = 0;
  size_t matched = 0, parsed = 0;
  constexpr int kRounds = 5;  // after one that only warms up
  // Runs six times, from 0 to 5. Round 0 fills the caches, and its times and counts are set back
  // to zero at the end of the loop body.
  for (int round = 0; round <= kRounds; ++round) {
    const auto ask_parser = [&](const String& line) {
      const Clock::time_point start = Clock::now();
      // The cast is not checked at run time: it holds only while the parser's virtual record is an
      // LE::OutputDefs.
      parsed += Parse(parser.Get(), answers.Get(), static_cast<LE::OutputDefs*>(outputs), line);
      alone += Seconds(start);
    };
    const auto ask_locator = [&](const String& line) {
      // Made before the clock starts, so the caller's work on the request does not count against
      // the locator.
      const ComPtr<IPropertySet> request = NewRequest({{u"Line", line.c_str()}});
      ComPtr<IPropertySet> answer;
      const Clock::time_point start = Clock::now();
      Check(locator->GeocodeAddress(request.Get(), answer.Out()));
      with_locator += Seconds(start);
      matched += TextOf(answer.Get(), u"Status") != u"U";
    };
    // In turns, as the second one finds the streets in the processor's caches.
    for (size_t i = 0; i < requests.size(); ++i) {
      // The order changes with each request and each round. Request 0 goes to the locator first in
      // rounds 1, 3 and 5, request 1 in rounds 2 and 4.
      const bool locator_first = (i + static_cast<size_t>(round)) % 2;
      if (locator_first) ask_locator(requests[i]);
      ask_parser(requests[i]);
      if (!locator_first) ask_locator(requests[i]);
    }
    if (round == 0) with_locator = alone = 0, matched = parsed = 0;
  }
  // Counts the measured rounds only: 2000 requests make 10000 answers, the divisor for the mean
  // time and for both percentages.
  const double answered = static_cast<double>(requests.size()) * kRounds;
  std::printf("%zu streets, %zu requests: %.3f ms each, %.1f %% matched (parser alone %.1f %%)\n",
              streets.all().size(), requests.size(), with_locator * 1000 / answered,
              static_cast<double>(matched) * 100 / answered,
              static_cast<double>(parsed) * 100 / answered);
  Goals goals(folder);
  // Both sums cover the same requests, so they can be divided as they are: 1.2 s against 1.0 s
  // gives 1.2 and reaches the goal.
  const double ratio = with_locator / alone;
  goals.Add("a request through the locator", "at most 1.3 of its parse", ratio, "", ratio <= 1.3);
  return goals.AreReached() ? 0 : 1;
}
