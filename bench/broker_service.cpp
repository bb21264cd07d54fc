// Rating locators in another process beside the least that two processes need, in one run:
//
//   cmake -S . -B out/release -G Ninja -DCMAKE_BUILD_TYPE=Release
//   cmake --build out/release --target bench_broker_service && out/release/bench_broker_service
//
// AskAnotherProcess: one request beside the same work done here, a byte to a process and back over
// two pipes, and the opening and closing of two named events. "ratio" is to be at most 2.
// WearOfAServer: "cpu" of a core that an idle server uses is to stay below 0.01; after 100,000
// requests and 1,000 killed clients "more_files" is to be 0 and "more_MiB" at most 16.
#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>

#include "broker/service/ranking_client.h"
#include "broker/service/ranking_server.h"
#include "compare.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"

using namespace Vrel;

namespace {

// Measures how fast a ranking server in a forked process answers and how well it lasts. main forks
// an echo process and the server before the benchmarks start, and kills both at the end.
// AskAnotherProcess sends requests through RankingClient and compares them with the same rating
// done here plus a round trip to the echo process. WearOfAServer reads the server's files, memory
// and processor time from /proc, the first two before and after it has killed many clients.
pid_t server_process = 0, echo_process = 0;
int to_echo[2], from_echo[2];

// Another process, which ends with this one at the latest.
template <class Body>
pid_t Start(Body body) {
  const pid_t process = fork();
  if (process != 0) return process;
  // Without this a killed benchmark would leave its children running. The _exit after the body
  // keeps a child from going on in the code of its parent.
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  body();
  _exit(0);
}

ComPtr<IPropertySet> TableNames() {
  // Made once, on the first call. main calls this before it forks, so the children inherit the
  // parent's number and meet under the same names; a first call in a child would give it names of
  // its own.
  static const String own = Format(u" of bench %d", getpid());
  const ComPtr<IPropertySet> names = NewPropertySet();
  for (const char16_t* name :
       {u"InputTableName", u"InputTableAccessSeparatorName", u"InputTableContentIndicatorName",
        u"OutputTableName", u"OutputTableNameForTokens", u"OutputTablesAccessSeparatorName"}) {
    names->SetProperty(name, Variant(name + own));
  }
  return names;
}

// The server and the benchmark's own side both run this, so the two sides of the comparison rate
// alike. The text needs at least seven characters, as substr throws beyond the end.
HRESULT Rate(const SharedRequestRow& request, RankingServer::Answer* answer) {
  const String text = request.GetText();
  for (int32_t i = 0; i < 8; ++i) {
    answer->ratings.push_back({text.substr(i), static_cast<int32_t>(HashProc(text)) >> i});
  }
  return S_OK;
}

SharedRequestRow Request() {
  SharedRequestRow request{.kind = SharedRequestRow::kRank};
  request.SetText(u"12 Main Street, Guelph");
  return request;
}

void AskAnotherProcess(benchmark::State& state) {
  const SharedRequestRow request = Request();
  RankingClient client;
  if (Failed(client.Connect(TableNames().Get()))) return state.SkipWithError("no service");
  LocatorRatingList ratings;
  // Stays open for the whole run, so that the openings below meet an event that exists.
  const HmEvent held(false, false, u"bench event");
  Compare(
      state,
      [&] {
        if (client.Ask(request, &ratings) != RankingClient::kAnswered) {
          state.SkipWithError("no answer");
        }
      },
      [&] {
        RankingServer::Answer answer;
        Rate(request, &answer);
        char byte = 1;
        if (write(to_echo[1], &byte, 1) != 1 || read(from_echo[0], &byte, 1) != 1) {
          state.SkipWithError("no echo");
        }
        for (int i = 0; i < 2; ++i) HmEvent opened(u"bench event");
      });
}
BENCHMARK(AskAnotherProcess);

// ---- Wear --------------------------------------------------------------------------------------

std::string Process(const char* what) {
  return "/proc/" + std::to_string(server_process) + "/" + what;
}

double OpenFiles() {
  double count = 0;
  for (const auto& file : std::filesystem::directory_iterator(Process("fd"))) {
    benchmark::DoNotOptimize(&file);
    ++count;
  }
  return count;
}

double ResidentMiB() {
  std::ifstream in(Process("statm"));
  double size = 0, resident = 0;
  in >> size >> resident;
  return resident * static_cast<double>(sysconf(_SC_PAGESIZE)) / (1 << 20);
}

double CpuSeconds() {
  std::ifstream in(Process("stat"));
  std::string skipped;
  // The 14th and 15th fields are the user and system time in clock ticks. Counting by spaces holds
  // only while the process name, the second field, has none.
  for (int i = 0; i < 13; ++i) in >> skipped;
  double user = 0, system = 0;
  in >> user >> system;
  return (user + system) / static_cast<double>(sysconf(_SC_CLK_TCK));
}

void WearOfAServer(benchmark::State& state) {
  const SharedRequestRow request = Request();
  LocatorRatingList ratings;
  RankingClient client;
  if (Failed(client.Connect(TableNames().Get()))) return state.SkipWithError("no service");
  for (auto _ : state) {
    // What the server takes for its first requests isn't wear, so it is asked before the first
    // count.
    for (int i = 0; i < 1000; ++i) client.Ask(request, &ratings);
    const double files = OpenFiles(), memory = ResidentMiB();
    for (int i = 0; i < 1000; ++i) {
      const pid_t killed = Start([&] {
        RankingClient other;
        other.Connect(TableNames().Get());
        for (;;) other.Ask(request, &ratings);
      });
      for (int j = 0; j < 100; ++j) client.Ask(request, &ratings);
      // The client may be anywhere in a request when it dies. Waiting for it removes the process,
      // so a thousand dead ones don't pile up.
      kill(killed, SIGKILL);
      waitpid(killed, nullptr, 0);
    }
    if (client.Ask(request, &ratings) != RankingClient::kAnswered) {
      state.SkipWithError("it serves no longer");
    }
    state.counters["more_files"] = OpenFiles() - files;
    state.counters["more_MiB"] = ResidentMiB() - memory;
    const double used = CpuSeconds();
    std::this_thread::sleep_for(std::chrono::seconds(3));
    // At 100 ticks a second, one tick in these three seconds would be 0.0033 of a core.
    state.counters["cpu"] = (CpuSeconds() - used) / 3;
  }
}
BENCHMARK(WearOfAServer)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace

int main(int count, char** arguments) {
  const ComPtr<IPropertySet> properties = TableNames();
  if (pipe(to_echo) != 0 || pipe(from_echo) != 0) return 1;
  echo_process = Start([] {
    // This process also holds the writing end of the pipe it reads, so read reports no end when
    // the parent closes its own; the kill in main stops the loop.
    for (char byte; read(to_echo[0], &byte, 1) == 1;) {
      if (write(from_echo[1], &byte, 1) != 1) return;
    }
  });
  server_process = Start([&] {
    RankingTableNames names;
    RankingServer server;
    if (Failed(RankingTableNames::Read(properties.Get(), &names)) || Failed(server.Open(names))) {
      return;
    }
    server.Serve(Rate);
  });
  benchmark::Initialize(&count, arguments);
  benchmark::RunSpecifiedBenchmarks();
  for (const pid_t process : {echo_process, server_process}) {
    kill(process, SIGKILL);
    waitpid(process, nullptr, 0);
  }
  return 0;
}
