// What a locator adds to the web service that it asks, which here answers at once:
//
//   cmake -S . -B out/release -G Ninja -DCMAKE_BUILD_TYPE=Release
//   cmake --build out/release --target bench_remote_requests && out/release/bench_remote_requests
//
// FindTenCandidates: beside fetching the same address on a kept connection and parsing the answer.
// "ratio" is to be at most 5.
// MatchTenThousandRows: beside the same requests one by one and copying as many rows. "ratio" is to
// be at most 1.5.
// MemoryOfRows: "more_MiB" of 100,000 rows, above 20,000, is to be at most 32.
#include <curl/curl.h>
#include <libxml/parser.h>
#include <sys/prctl.h>
#include <sys/wait.h>

#include <csignal>
#include <fstream>

#include "compare.h"
#include "file_locators.h"
#include "http_server.h"
#include "platform/data/arrays.h"
#include "remote/navteq_address_locator.h"

using namespace Vrel;

namespace {

// Zero until main has read the service's port from the pipe. Locators and FindTenCandidates build
// their addresses from it, so they may run only after that.
int port = 0;

// Builds the whole reply with `results` equal results in it. The service calls it twice at its
// start, for ten and for one, and then sends these texts again and again, so that making them is
// not part of what is measured.
std::string Answer(int results) {
  std::string xml =
      "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
      "<ns2:Search xmlns:ns2=\"http://service.test/search\"><Response><View>\n";
  for (int i = 0; i < results; ++i) {
    xml +=
        "<Result><Relevance>0.9</Relevance><MatchLevel>houseNumber</MatchLevel><Location>"
        "<DisplayPosition><Latitude>48.40123</Latitude><Longitude>9.98765</Longitude>"
        "</DisplayPosition><NavigationPosition><Latitude>48.40124</Latitude>"
        "<Longitude>9.98766</Longitude></NavigationPosition><MapView><TopLeft>"
        "<Latitude>48.41</Latitude><Longitude>9.97</Longitude></TopLeft><BottomRight>"
        "<Latitude>48.39</Latitude><Longitude>9.99</Longitude></BottomRight></MapView><Address>"
        "<Label>12 M\xC3\xBCnsterplatz, 89073 Ulm</Label><Country>DEU</Country><State>BW</State>"
        "<County>Ulm</County><City>Ulm</City><District>Mitte</District>"
        "<Street>M\xC3\xBCnsterplatz</Street><HouseNumber>12</HouseNumber>"
        "<PostalCode>89073</PostalCode></Address></Location></Result>\n";
  }
  return HttpServer::Answer(200, xml + "</View></Response></ns2:Search>\n");
}

// One locator that asks the local service, and a workspace beside it in the same folder, where the
// tables to match and their outputs are made.
class Locators : public FileLocators {
 public:
  Locators() {
    // The address of the service is in this text, so it has to be written before Open reads it by
    // the name "Web".
    WriteWholeFile(folder / u"Web.loc",
                   "Category = Address\nUICLSID = \nCLSID = " +
                       ToUtf8(GuidToText(kNAVTEQAddressLocatorClass)) +
                       "\nServerConnectionURL = http://127.0.0.1:" + std::to_string(port) +
                       "/\nServerCredential = \nFindServiceName = find\nRequestTimeout = 20\n");
    locator = Open(u"Web");
    Check(CreateWorkspaceFile((folder / u"work.gpkg").c_str()));
    store_ = OpenStreetFile(folder / u"work.gpkg");
  }

  // Numbers the tables T1, T2 and so on, since one workspace takes the outputs of all repeats and
  // a name may not come twice.
  ComPtr<ITable> Create(std::initializer_list<std::pair<const char16_t*, int32_t>> fields) {
    const ComPtr<IFieldsEdit> all = NewFields();
    for (const auto& [name, type] : fields) all->AddField(NewField(name, type, 80).Get());
    ComPtr<ITable> table;
    Check(store_->CreateTable(Format(u"T%d", ++tables_).c_str(), all.Get(), nullptr, nullptr,
                              nullptr, table.Out()));
    return table;
  }
  // Row i has the text "i Elm St". One row buffer serves for all rows: only field 1 is set, as
  // field 0 is the identifier.
  ComPtr<ITable> CreateRoads(int32_t rows) {
    const ComPtr<ITable> table = Create({{u"Id", kFieldIdentifier}, {u"Road", kFieldText}});
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> row;
    Check(table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
    Check(table->NewRowBuffer(row.Out()));
    for (int32_t i = 0; i < rows; ++i) {
      Check(row->SetValue(1, Variant(Format(u"%d Elm St", i))));
      Check(cursor->InsertRow(row.Get(), nullptr));
    }
    Check(cursor->Flush());
    return table;
  }
  // Road is field 1 here as in CreateRoads, and the loop in MatchTenThousandRows that copies rows
  // by this index relies on it.
  ComPtr<ITable> CreateAnswers() {
    return Create({{u"Id", kFieldIdentifier},
                   {u"Road", kFieldText},
                   {u"Status", kFieldText},
                   {u"Match_addr", kFieldText}});
  }
  // Makes a new output on each call, so the time of a match includes creating its table. The other
  // side of the comparison creates one as well.
  void Match(ITable* input) {
    Check(locator.As<IAddressGeocoding>()->MatchTable(
        input, u"Road", nullptr, CreateAnswers().Get(), u"Status,Match_addr",
        NewRequest({{u"Road", u"Road"}}).Get(), nullptr));
  }

  ComPtr<ILocator> locator;

 private:
  ClassForTest<NAVTEQAddressLocator, kNAVTEQAddressLocatorClass> classes_;
  ComPtr<ITableStore> store_;
  int tables_ = 0;
};

// The service gives ten results only for a path with "City" in it. So both the request to the
// locator and the address for curl name a city; without it there would be one result.
void FindTenCandidates(benchmark::State& state) {
  Locators locators;
  const auto candidates = locators.locator.As<IAddressCandidates>();
  const auto address = NewRequest({{u"Address", u"M\u00FCnsterplatz 12"}, {u"City", u"Ulm"}});
  // One handle serves for all repeats, because curl keeps the connection with it. A new one each
  // time would add connecting to the plain fetch.
  CURL* handle = curl_easy_init();
  std::string body;
  const std::string url =
      "http://127.0.0.1:" + std::to_string(port) + "/find?searchText=M%C3%BCnsterplatz+12&City=Ulm";
  curl_easy_setopt(handle, CURLOPT_URL, url.c_str());
  curl_easy_setopt(handle, CURLOPT_WRITEDATA, &body);
  // The plus turns the lambda into a plain function pointer. curl_easy_setopt takes variable
  // arguments and would otherwise be given the lambda object itself. Returning another count than
  // was handed over makes curl end the transfer with an error.
  curl_easy_setopt(
      handle, CURLOPT_WRITEFUNCTION, +[](char* bytes, size_t size, size_t count, void* to) {
        static_cast<std::string*>(to)->append(bytes, size * count);
        return size * count;
      });
  Compare(
      state,
      [&] {
        ComPtr<IArray> found;
        candidates->FindCandidates(address.Get(), found.Out());
        if (CountOf(found.Get()) != 10) state.SkipWithError("not ten candidates");
      },
      [&] {
        // The callback only appends, so without this the parser would get the answers of all
        // earlier repeats too.
        body.clear();
        if (curl_easy_perform(handle) != CURLE_OK) state.SkipWithError("no answer");
        xmlFreeDoc(xmlReadMemory(body.data(), static_cast<int>(body.size()), "", nullptr, 0));
      },
      200);
  curl_easy_cleanup(handle);
}
BENCHMARK(FindTenCandidates)->Unit(benchmark::kMillisecond);

void MatchTenThousandRows(benchmark::State& state) {
  constexpr int32_t kRows = 10000;
  Locators locators;
  const auto geocoding = locators.locator.As<IAddressGeocoding>();
  const auto roads = locators.CreateRoads(kRows);
  // The locator matches the whole table on one side. The other side sends the same 10,000
  // addresses one after the other and then copies the rows.
  CompareParts(
      state, 1, [&](size_t) { locators.Match(roads.Get()); },
      [&](size_t) {
        // The answers are dropped, for only the time of the requests counts here. No city is
        // given, so each has one result.
        for (int32_t i = 0; i < kRows; ++i) {
          const String road = Format(u"%d Elm St", i);
          Geocode(geocoding.Get(), NewRequest({{u"Address", road.c_str()}}).Get());
        }
        const auto output = locators.CreateAnswers();
        ComPtr<ICursor> from, to;
        ComPtr<IRow> row;
        ComPtr<IRowBuffer> copy;
        Check(roads->OpenCursor(nullptr, VARIANT_TRUE, from.Out()));
        Check(output->OpenInsertCursor(VARIANT_TRUE, to.Out()));
        Check(output->NewRowBuffer(copy.Out()));
        while (from->NextRow(row.Out()) == S_OK) {
          Variant value;
          Check(row->GetValue(1, value.Out()));
          Check(copy->SetValue(1, value));
          Check(to->InsertRow(copy.Get(), nullptr));
        }
        Check(to->Flush());
      });
}
BENCHMARK(MatchTenThousandRows)->Iterations(3)->Unit(benchmark::kSecond);

// The most memory that the process has while it runs `body`.
template <class Body>
double PeakMiB(Body body) {
  // The temporary stream is closed at the end of this statement, so the figure is reset before
  // `body` begins.
  std::ofstream("/proc/self/clear_refs") << 5;  // forgets the peak so far
  body();
  std::ifstream in("/proc/self/status");
  for (std::string word; in >> word;) {
    double kilobytes;
    // The number follows its label as the next word, in kB: "VmHWM: 2048 kB" gives 2.
    if (word == "VmHWM:" && in >> kilobytes) return kilobytes / 1024;
  }
  return 0;
}

// Both tables are made before the first measurement, so filling them is in neither peak. A peak is
// that of the whole process; the difference leaves what 80,000 more rows take. With peaks of 150
// and 170, "more_MiB" is 20.
void MemoryOfRows(benchmark::State& state) {
  Locators locators;
  const auto few = locators.CreateRoads(20000), many = locators.CreateRoads(100000);
  for (auto _ : state) {
    const double peak = PeakMiB([&] { locators.Match(few.Get()); });
    state.counters["peak_MiB"] = peak;
    state.counters["more_MiB"] = PeakMiB([&] { locators.Match(many.Get()); }) - peak;
  }
}
BENCHMARK(MemoryOfRows)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace

// The service has a process of its own.
int main(int count, char** arguments) {
  int told[2];
  if (pipe(told) != 0) return 1;
  // After the fork each process has its own `port`, and what the service sets is not seen here.
  // That is why the number goes through the pipe.
  const pid_t service = fork();
  if (service == 0) {
    // Ends the service also when the benchmark dies before it comes to its own kill.
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    const std::string ten = Answer(10), one = Answer(1);
    const HttpServer server(
        [&](const std::string& path) { return path.find("City") != path.npos ? ten : one; });
    port = server.Port();
    // The server lives on this stack, so the process has to stay in this block; pause holds it
    // there until a signal comes.
    if (write(told[1], &port, sizeof(port)) == sizeof(port)) pause();
    // Leaves without the exit handlers and the buffered output that were inherited from the
    // parent.
    _exit(0);
  }
  // Waits until the service has its port, so no benchmark can ask too early.
  if (read(told[0], &port, sizeof(port)) != sizeof(port)) return 1;
  setenv("no_proxy", "*", 1);
  benchmark::Initialize(&count, arguments);
  benchmark::RunSpecifiedBenchmarks();
  // The service does not end by itself, so it is killed first; waitpid would otherwise wait
  // forever.
  kill(service, SIGKILL);
  waitpid(service, nullptr, 0);
  return 0;
}
