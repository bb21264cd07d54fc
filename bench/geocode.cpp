// Asks a locator all queries of a file, as a program does that has loaded the library, and writes
// the answers for score.py: one client for each process, each with a locator of its own.
//
//   bench_geocode LOCATOR QUERIES.csv RESULTS.csv [--clients N] [--extent METERS] [--near] [--places]
//                 [--once]
//
// What is asked depends on the columns: a text, an address in fields (Street, City, State, Zip), a
// place, or the parts of a text. Every query is asked once for its answer, and then ten times while the
// clock runs: it prints the requests of a second. Answers that are no house and no street count with --places
// only. With --once one client asks every query a single time, and for the second half of them it
// prints the median and the 99th of a hundred times, in milliseconds of the processor.
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <fstream>
#include <map>

#include "csv_file.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/reverse_geocoding.h"
#include "interfaces/locators/reverse_geocoding_properties.h"
#include "interfaces/locators/simple_standardization.h"
#include "library.h"
#include "platform/geometry/geometry.h"

namespace Host {

namespace {

using Clock = std::chrono::steady_clock;
using Query = std::map<std::string, std::string>;

std::vector<Query> ReadQueries(const std::string& path) {
  std::vector<Query> queries;
  for (CsvFile file(path); file.NextRow();) {
    Query& query = queries.emplace_back();
    for (size_t i = 0; i < file.row().size(); ++i) query[file.columns()[i]] = file.row()[i];
  }
  return queries;
}

std::string Quoted(std::string text) {
  for (size_t at = 0; (at = text.find('"', at)) != std::string::npos; at += 2)
    text.insert(at, "\"");
  return '"' + text + '"';
}

struct Options {
  double extent = 0;  // addresses are looked for so many meters around the true place; 0: anywhere
  bool near = false;  // requests name a location, 1 km north of the true place
  bool places = false;  // towns and postal codes are answers, too
};

class Client {
 public:
  Client(const std::string& locator, const Options& options)
      : locator_(OpenLocator(locator)), options_(options) {
    MakeSpatialReference(kWgs84Text, wgs84_.Out());
  }

  // Null for no answer.
  ComPtr<IPropertySet> Ask(const Query& query) { return (this->*KindOf(query).ask)(query); }
  // The rest of a line of results, empty for no answer.
  std::string Tell(const Query& query, IPropertySet* answer) const {
    return answer ? (this->*KindOf(query).tell)(answer) : "";
  }
  static const char* Header(const Query& query) { return KindOf(query).header; }

 private:
  static constexpr std::pair<const char*, const char16_t*> kFields[] = {{"query", u"Address"},
                                                                        {"Street", u"Street"},
                                                                        {"City", u"City"},
                                                                        {"State", u"State"},
                                                                        {"Zip", u"Zip"}};

  struct Kind {
    ComPtr<IPropertySet> (Client::*ask)(const Query&);
    std::string (Client::*tell)(IPropertySet*) const;
    const char* header;
  };
  static Kind KindOf(const Query& query) {
    if (query.contains("query") && query.contains("city")) {
      return {&Client::Parse, &Client::TellParts, "id,number,street,city,zip"};
    }
    if (query.contains("street") && query.contains("lon") && query.contains("lat")) {
      return {&Client::Reverse, &Client::TellStreet, "id,street"};
    }
    const auto is_there = [&](const auto& field) { return query.contains(field.first); };
    if (std::ranges::any_of(kFields, is_there)) {
      return {&Client::Geocode, &Client::TellMatch, "id,lon,lat,score,match,type,status"};
    }
    throw Trouble("The queries need a column query, or Street, City, State and Zip");
  }

  ComPtr<IPropertySet> Geocode(const Query& query) {
    const ComPtr<IPropertySet> request = NewPropertySet();
    ComPtr<IPropertySet> match;
    for (const auto& [column, field] : kFields) {
      const auto value = query.find(column);
      if (value != query.end()) request->SetProperty(field, Variant(ToWide(value->second)));
    }
    if (options_.extent > 0) request->SetProperty(u"searchExtent", Variant(Around(query)));
    if (options_.near && !query.at("lon").empty()) {
      const ComPtr<IPoint> location =
          MakePoint(std::atof(query.at("lon").c_str()),
                    std::atof(query.at("lat").c_str()) + 1 / 111.195, wgs84_.Get());
      request->SetProperty(u"location", Variant(location));
    }
    const HRESULT hr = locator_.As<IAddressGeocoding>()->GeocodeAddress(request.Get(), match.Out());
    if (Failed(hr)) Must(hr, "Query " + query.at("id") + " cannot be asked");
    return match;
  }

  std::string TellMatch(IPropertySet* match) const {
    const std::string status = TextOf(match, u"Status");
    const std::string type = TextOf(match, u"Addr_type");
    if (status != "M" && status != "T") return "";
    if (!options_.places && (type == "Postal" || type == "Locality")) return "";
    Variant shape;
    double x = 0, y = 0;
    match->GetProperty(u"Shape", shape.Out());
    Must(QueryFor<IPoint>(shape.Get().punkVal)->GetXY(&x, &y), "A match has no place");
    char numbers[80];
    std::snprintf(numbers, sizeof(numbers), "%.6f,%.6f,%s,", x, y, TextOf(match, u"Score").c_str());
    return numbers + Quoted(TextOf(match, u"Match_addr")) + "," + type + "," + status;
  }

  ComPtr<IEnvelope> Around(const Query& query) const {
    const double lon = std::atof(query.at("lon").c_str()), lat = std::atof(query.at("lat").c_str());
    const double dy = options_.extent / 111195, dx = dy / std::cos(lat * M_PI / 180);
    return MakeEnvelope(lon - dx, lat - dy, lon + dx, lat + dy, wgs84_.Get());
  }

  // Farther and farther away until a street is named.
  ComPtr<IPropertySet> Reverse(const Query& query) {
    const ComPtr<IPoint> point = MakePoint(std::atof(query.at("lon").c_str()),
                                           std::atof(query.at("lat").c_str()), wgs84_.Get());
    const auto reverse = locator_.As<IReverseGeocoding>();
    for (const double distance : {100.0, 400.0, 1600.0}) {
      ComPtr<IPropertySet> address;
      locator_.As<IReverseGeocodingProperties>()->SetReverseDistance(distance);
      if (reverse->ReverseGeocode(point.Get(), VARIANT_FALSE, address.Out()) != S_OK) continue;
      if (!TellStreet(address.Get()).empty()) return address;
    }
    return nullptr;
  }

  std::string TellStreet(IPropertySet* address) const {
    const std::string street = TextOf(address, u"Street");  // with the number
    size_t blank = street.find(' ');
    if (street.find('/', blank) == blank + 2) blank += 4;  // "8 1/2 Appian Way"
    return blank == std::string::npos ? "" : Quoted(street.substr(blank + 1));
  }

  ComPtr<IPropertySet> Parse(const Query& query) {
    const auto standardization = locator_.As<ISimpleStandardization>();
    if (!standardization) throw Trouble("This locator does not tell the parts of a text");
    ComPtr<IPropertySet> parts;
    const HRESULT hr =
        standardization->StandardizeAddress(ToWide(query.at("query")).c_str(), parts.Out());
    return hr == S_OK ? parts : nullptr;
  }

  std::string TellParts(IPropertySet* parts) const {
    std::string line;
    for (const char16_t* name : {u"House", u"Street", u"City", u"Zip"}) {
      line += (line.empty() ? "" : ",") + Quoted(TextOf(parts, name));
    }
    return line;
  }

  const ComPtr<ILocator> locator_;
  const Options options_;
  ComPtr<ISpatialReference> wgs84_;
};

// How often each query is asked while the clock runs. Eight clients finish a single round in 10 ms,
// and one that begins a millisecond late, or waits for its processor, would decide the figure. Ten
// rounds take about as long as one of the other geocoder.
constexpr int kRounds = 10;

// What the processes tell each other.
struct Shared {
  std::atomic<int> ready, failed;
  std::atomic<int64_t> first, last;  // nanoseconds
};

void Run(const std::string& locator, const std::string& results, const Options& options,
         const std::vector<Query>& queries, int client, int clients, Shared* shared) {
  LoadLibrary();
  Client own(locator, options);
  std::vector<std::string> lines;
  for (size_t i = client; i < queries.size(); i += clients) {
    const std::string answer = own.Tell(queries[i], own.Ask(queries[i]).Get());
    if (!answer.empty()) lines.push_back(queries[i].at("id") + "," + answer);
  }
  ++shared->ready;
  while (shared->ready < clients && !shared->failed) usleep(1000);
  const auto now = [] { return Clock::now().time_since_epoch().count(); };
  const int64_t begin = now();
  for (int round = 0; round < kRounds; ++round) {
    for (size_t i = client; i < queries.size(); i += clients) own.Ask(queries[i]);
  }
  const int64_t end = now();
  for (int64_t old = shared->first;
       begin < old && !shared->first.compare_exchange_weak(old, begin);) {
  }
  for (int64_t old = shared->last; end > old && !shared->last.compare_exchange_weak(old, end);) {
  }
  std::ofstream file(results + "." + std::to_string(client));
  for (const std::string& line : lines) file << line << '\n';
  if (!file.flush()) throw Trouble("The results cannot be written");
}

void RunOnce(const std::string& locator, const std::string& results, const Options& options,
             const std::vector<Query>& queries) {
  LoadLibrary();
  Client own(locator, options);
  std::ofstream file(results);
  file << Client::Header(queries.at(0)) << '\n';
  std::vector<double> times;  // of the processor, in milliseconds
  for (size_t i = 0; i < queries.size(); ++i) {
    const std::clock_t begin = std::clock();
    const ComPtr<IPropertySet> found = own.Ask(queries[i]);
    if (i >= queries.size() / 2) times.push_back(1e3 * (std::clock() - begin) / CLOCKS_PER_SEC);
    const std::string answer = own.Tell(queries[i], found.Get());
    if (!answer.empty()) file << queries[i].at("id") << ',' << answer << '\n';
  }
  if (!file.flush()) throw Trouble("The results cannot be written");
  std::sort(times.begin(), times.end());
  std::printf("%.3f %.3f\n", times[times.size() / 2], times[times.size() * 99 / 100]);
}

int Main(int count, char** arguments) {
  if (count < 4) throw Trouble("LOCATOR QUERIES.csv RESULTS.csv are needed");
  int clients = 1;
  bool once = false;
  Options options;
  for (int i = 4; i < count; ++i) {
    const std::string option = arguments[i];
    if (option == "--places") options.places = true;
    if (option == "--near") options.near = true;
    if (option == "--once") once = true;
    if (i + 1 == count) break;
    if (option == "--clients") clients = std::atoi(arguments[i + 1]);
    if (option == "--extent") options.extent = std::atof(arguments[i + 1]);
  }
  const std::vector<Query> queries = ReadQueries(arguments[2]);
  if (queries.empty()) throw Trouble(std::string(arguments[2]) + " has no queries");
  Client::Header(queries[0]);  // before anything is opened
  if (once) {
    RunOnce(arguments[1], arguments[3], options, queries);
    return 0;
  }
  void* memory =
      mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  auto* shared = new (memory) Shared{{0}, {0}, {INT64_MAX}, {0}};
  for (int client = 0; client < clients; ++client) {
    if (fork() != 0) continue;
    int status = 0;
    try {
      Run(arguments[1], arguments[3], options, queries, client, clients, shared);
    } catch (const std::exception& error) {
      std::fprintf(stderr, "%s.\n", error.what());
      ++shared->failed;
      status = 2;
    }
    std::fflush(nullptr);
    _exit(status);
  }
  int result = 0;
  for (int status = 0; wait(&status) > 0;) {
    if (status == 0) continue;
    result = 2;
    ++shared->failed;  // nobody waits for a client that has crashed
  }
  if (result != 0) return result;
  std::ofstream file(arguments[3]);
  file << Client::Header(queries.at(0)) << '\n';
  for (int client = 0; client < clients; ++client) {
    const std::string part = std::string(arguments[3]) + "." + std::to_string(client);
    if (std::ifstream in(part); in.peek() != EOF) file << in.rdbuf();
    std::remove(part.c_str());
  }
  std::printf("%.0f\n", 1e9 * kRounds * static_cast<double>(queries.size()) /
                            static_cast<double>(shared->last - shared->first));
  return 0;
}

}  // namespace

}  // namespace Host

int main(int count, char** arguments) { return Host::RunProgram(Host::Main, count, arguments); }
