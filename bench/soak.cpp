// A host under load: processes of several threads ask locators, match tables and type, while tables
// are cancelled, locators rebuilt, the disk is full at times, and one process is killed and started
// again. Each answer has to be that of a quiet run. All save, rename, delete, copy and rebuild the
// same two locators, whose answers and settings stay whole.
//
//   bench_soak FOLDER [--minutes N] [--processes N] [--threads N] [--seed N]
//
// bench/soak prepares the folder: a small disk of its own with "locators", the table
// "asked.gpkg/rows" with the columns "number" and "address", and the texts that are typed in
// "typed.txt". Prints what was done and each fault. Ends with 1 when there was any.
#include <fcntl.h>
#include <malloc.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <barrier>
#include <chrono>
#include <cmath>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <map>
#include <mutex>
#include <random>
#include <set>
#include <thread>

#include "interfaces/locators/address_candidates.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/completer.h"
#include "interfaces/locators/locator_performance_properties_impl.h"
#include "interfaces/locators/single_line_address_input.h"
#include "library.h"
#include "platform/com/failure.h"
#include "platform/data/arrays.h"
#include "platform/data/fields.h"
#include "platform/data/rows.h"
#include "platform/geometry/geometry.h"
#include "platform/progress/host_tracker.h"

namespace Host {

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::seconds;

int64_t Now() { return Clock::now().time_since_epoch().count(); }  // nanoseconds
constexpr int64_t kSecond = 1'000'000'000;

// Their allocators hold back what was freed.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool kMeasuresMemory = false;
#elif defined(__has_feature)
constexpr bool kMeasuresMemory = !__has_feature(address_sanitizer);
#else
constexpr bool kMeasuresMemory = true;
#endif

constexpr const char *kFileBased = "USStreets", *kComposite = "All";
constexpr const char* kLocators[] = {kFileBased, kComposite, "Broker"};  // one of each kind
constexpr const char* kRebuilt[] = {kFileBased, "USAddresses"};
constexpr int kMaxProcesses = 8, kMaxThreads = 16;

enum Kind { kMatch, kCandidates, kSuggest, kTable, kOpen, kRebuild, kChange, kKinds };
constexpr const char* kKindNames[] = {"matches",  "candidates", "suggestions", "tables",
                                      "openings", "rebuilds",   "changes"};

// What all processes tell each other.
struct Shared {
  std::atomic<int64_t> second_minute_end, end;
  // What the first process has at these two moments, when all its threads rest. What is open
  // otherwise depends on how many locators and rebuilds there are just then.
  struct Use {
    std::atomic<int64_t> with_composite;  // bytes while only the shared one is open
    std::atomic<int64_t> allocated;       // and when all are closed
    std::atomic<int64_t> held;            // the same with what the allocator cannot give back
    std::atomic<int> files;
  } use[2];
  // A failure is allowed while the disk is full or a locator is rebuilt. `troubles` counts those
  // that have begun, so that one within a request is noticed.
  std::atomic<int> full, troubles;
  std::atomic<int> rebuilding[kMaxProcesses];
  std::atomic<int> changes;  // that have begun; a change may find its locator changed
  std::atomic<int> faults;
  std::atomic<int64_t> done[kKinds], failed[kKinds], cancelled;
  struct Worker {
    std::atomic<int64_t> since;  // when its work began, 0 between two of them
    std::atomic<int> kind;
  } workers[kMaxProcesses][kMaxThreads];

  bool IsTroubled() const {
    return full || std::any_of(std::begin(rebuilding), std::end(rebuilding),
                               [](const auto& each) { return each != 0; });
  }
  int CountChanging() const;
};
Shared* shared;

int Shared::CountChanging() const {
  int count = 0;
  for (const auto& process : workers) {
    for (const Worker& worker : process) count += worker.since != 0 && worker.kind == kChange;
  }
  return count;
}

void ReportFault(const std::string& text) {
  constexpr int kShown = 40;
  const int number = ++shared->faults;
  if (number <= kShown) std::fprintf(stderr, "FAULT %d: %s\n", number, text.c_str());
}

std::string Hex(HRESULT hr) {
  char text[12];
  std::snprintf(text, sizeof(text), "0x%08X", static_cast<uint32_t>(hr));
  return text;
}

// ---- Questions and their answers ---------------------------------------------------------------

std::string Describe(IPropertySet* answer) {
  std::string text = TextOf(answer, u"Status");
  for (const char16_t* name : {u"Match_addr", u"Addr_type", u"Score", u"Loc_name"}) {
    text += '|' + TextOf(answer, name);
  }
  Variant shape;
  double x = 0, y = 0;
  answer->GetProperty(u"Shape", shape.Out());
  const ComPtr<IPoint> point =
      shape.Kind() == VT_UNKNOWN ? QueryFor<IPoint>(shape.Get().punkVal) : nullptr;
  if (point && point->GetXY(&x, &y) == S_OK) {
    char place[60];
    std::snprintf(place, sizeof(place), "|%.6f %.6f", x, y);
    text += place;
  }
  return text;
}

struct Question {
  Kind kind;
  std::string locator, text;
};

HRESULT Ask(const Question& question, ILocator* locator, std::string* answer) {
  answer->clear();
  const ComPtr<IPropertySet> request = NewPropertySet();
  ComPtr<IArray> rows;
  const ComPtr<ILocator> asked(locator);
  HRESULT hr;
  if (question.kind == kSuggest) {
    request->SetProperty(u"text", Variant(ToWide(question.text)));
    const auto completer = asked.As<ICompleter>();
    hr = completer ? completer->Suggest(request.Get(), rows.Out()) : E_NOINTERFACE;
  } else {
    ComPtr<IField> field;
    BString name;
    hr = asked.As<ISingleLineAddressInput>()->GetSingleLineAddressField(field.Out());
    if (Failed(hr)) return hr;
    field->GetName(name.Out());
    request->SetProperty(name.c_str(), Variant(ToWide(question.text)));
    if (question.kind == kMatch) {
      ComPtr<IPropertySet> match;
      hr = asked.As<IAddressGeocoding>()->GeocodeAddress(request.Get(), match.Out());
      if (hr == S_OK) *answer = Describe(match.Get());
      return hr;
    }
    hr = asked.As<IAddressCandidates>()->FindCandidates(request.Get(), rows.Out());
  }
  if (hr != S_OK) return hr;
  for (int32_t i = 0; i < CountOf(rows.Get()); ++i) {
    ComPtr<IUnknown> row;
    rows->Element(i, row.Out());
    const auto set = row.As<IPropertySet>();
    *answer += question.kind == kSuggest ? TextOf(set.Get(), u"Text") : Describe(set.Get());
    *answer += '\n';
  }
  return hr;
}

// Answers by the number of the row, of a table that was matched before.
using TableAnswers = std::multimap<int, std::string>;

TableAnswers ReadAnswers(ITable* table) {
  TableAnswers answers;
  ComPtr<ICursor> rows;
  Must(table->OpenCursor(nullptr, VARIANT_TRUE, rows.Out()), "An output cannot be read");
  for (ComPtr<IRow> row; rows->NextRow(row.Out()) == S_OK;) {
    const auto text = [&](const char16_t* name) {
      Variant value;
      const int32_t at = FindField(rows.Get(), name);
      if (at >= 0) row->GetValue(at, value.Out());
      return ToUtf8(ToText(value));
    };
    Variant shape;
    double x = 0, y = 0;
    row->GetValue(FindField(rows.Get(), u"Shape"), shape.Out());
    if (shape.Kind() == VT_UNKNOWN) {
      if (const auto point = QueryFor<IPoint>(shape.Get().punkVal)) point->GetXY(&x, &y);
    }
    char place[60];
    std::snprintf(place, sizeof(place), "%.6f %.6f", x, y);
    answers.emplace(
        std::atoi(text(u"number").c_str()),
        text(u"Status") + '|' + text(u"Match_addr") + '|' + text(u"Score") + '|' + place);
  }
  return answers;
}

// Matches the table of addresses into a new one.
HRESULT MatchTable(ILocator* locator, ITable* input, ITable* output, const String& match_fields,
                   ITrackCancel* tracker) {
  const ComPtr<ILocator> asked(locator);
  ComPtr<IFields> address;
  int32_t count = 0;
  if (HRESULT hr = asked.As<IAddressInputs>()->GetAddressFields(address.Out()); Failed(hr)) {
    return hr;
  }
  address->GetCount(&count);
  const ComPtr<IPropertySet> copies = NewPropertySet();
  copies->SetProperty(u"number", Variant(u"number"));
  return asked.As<IAddressGeocoding>()->MatchTable(
      input, (String(count, u',') + u"address").c_str(), nullptr, output, match_fields.c_str(),
      copies.Get(), tracker);
}

// The fields of a locator's answers and the number of the row. Their names go to `list`.
ComPtr<IFieldsEdit> MakeOutputFields(ILocator* locator, String* list) {
  const ComPtr<IFieldsEdit> fields = NewFields();
  ComPtr<IFields> match;
  int32_t count = 0;
  Must(ComPtr<ILocator>(locator).As<IAddressGeocoding>()->GetMatchFields(match.Out()),
       "A locator tells no fields");
  match->GetCount(&count);
  list->clear();
  for (int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString name;
    match->GetField(i, field.Out());
    field->GetName(name.Out());
    fields->AddField(field.Get());
    *list += (i ? u"," : u"") + name.Str();
  }
  fields->AddField(NewField(u"number", kFieldText).Get());
  return fields;
}

// ---- What is asked, and what a quiet run answers -----------------------------------------------

class Expected {
 public:
  // Reads the questions; their answers are missing until Learn or Load.
  explicit Expected(const std::string& folder) : folder_(folder) {
    std::ifstream typed(folder + "/typed.txt");
    for (std::string line; std::getline(typed, line);) {
      for (const char* locator : kLocators) {
        questions.push_back({kMatch, locator, line});
        if (questions.size() % 4 == 0) questions.push_back({kCandidates, locator, line});
        if (locator == std::string("Broker")) continue;
        const size_t length = line.size() * (4 + questions.size() % 5) / 9;
        questions.push_back({kSuggest, locator, line.substr(0, length)});
      }
    }
    if (questions.empty()) throw Trouble("The folder has no texts to ask");
  }

  void Learn() {
    std::ofstream file(Path());
    std::map<std::string, ComPtr<ILocator>> locators;
    for (const char* name : kLocators) locators[name] = OpenLocator(folder_ + "/locators/" + name);
    for (const Question& question : questions) {
      std::string answer;
      Must(Ask(question, locators[question.locator].Get(), &answer),
           question.locator + " does not answer \"" + question.text + "\"");
      file << answer << '\0';
    }
    for (const char* name : kLocators) {
      NewTable output(folder_ + "/quiet.gpkg/" + name);
      String fields;
      output.Create(MakeOutputFields(locators[name].Get(), &fields).Get());
      Must(MatchTable(locators[name].Get(), OpenTable(folder_ + "/asked.gpkg/rows").Get(),
                      output.Get(), fields, nullptr),
           std::string(name) + " cannot match a table");
      for (const auto& [number, answer] : ReadAnswers(output.Get())) {
        file << number << ' ' << answer << '\0';
      }
      file << '\0';
    }
  }
  void Load() {
    std::ifstream file(Path());
    std::string answer;
    for (size_t i = 0; i < questions.size(); ++i) {
      std::getline(file, answer, '\0');
      answers.push_back(answer);
    }
    for (const char* name : kLocators) {
      while (std::getline(file, answer, '\0') && !answer.empty()) {
        tables[name].emplace(std::atoi(answer.c_str()), answer.substr(answer.find(' ') + 1));
      }
    }
  }

  std::vector<Question> questions;
  std::vector<std::string> answers;
  std::map<std::string, TableAnswers> tables;  // by locator

 private:
  std::string Path() const { return folder_ + "/expected"; }
  const std::string folder_;
};

// The matched tables of a thread.
std::string OutputFile(const std::string& folder, int process, int thread) {
  return folder + "/found-" + std::to_string(process) + "-" + std::to_string(thread) + ".gpkg";
}

// ---- Locators that all change ------------------------------------------------------------------

constexpr char16_t kOrigin[] = u"Origin";  // never changed
constexpr const char16_t* kChanged[] = {u"One", u"Two"};
constexpr const char* kChangedQuestion = "Boston, Massachusetts";

std::string ChangedFolder(const std::string& folder) { return folder + "/changed"; }

void MakeChangedLocators(const std::string& folder) {
  std::filesystem::create_directory(ChangedFolder(folder));
  const ComPtr<ILocatorWorkspace> changed = OpenLocatorFolder(ChangedFolder(folder));
  const ComPtr<ILocator> places = OpenLocator(folder + "/locators/Places");
  for (const char16_t* name : {kOrigin, kChanged[0]}) {
    Must(changed->AddLocator(name, places.Get(), nullptr, nullptr, nullptr), "No copy can be made");
  }
}

// Two settings that are always saved together.
HRESULT SaveSettings(ILocatorWorkspace* changed, const char16_t* name, int number) {
  ComPtr<ILocator> locator;
  HRESULT hr = changed->GetLocator(name, locator.Out());
  if (Succeeded(hr)) hr = locator->SetDescription(ToWide(std::to_string(number)).c_str());
  if (Succeeded(hr)) hr = locator.As<IGeocodingProperties>()->SetSideOffset(number);
  return Failed(hr) ? hr : changed->SaveLocator(locator.Get());
}

// What is wrong with a locator; nothing for one that is not there.
std::string FindFault(ILocatorWorkspace* changed, const char16_t* name) {
  ComPtr<ILocator> locator, origin;
  const HRESULT opened = changed->GetLocator(name, locator.Out());
  if (opened == kLocatorNotFound) return {};
  if (Failed(opened)) return "cannot be opened: " + Hex(opened);
  std::string answer, expected;
  const Question question{kMatch, {}, kChangedQuestion};
  Must(changed->GetLocator(kOrigin, origin.Out()), "The origin is lost");
  Must(Ask(question, origin.Get(), &expected), "The origin does not answer");
  const HRESULT asked = Ask(question, locator.Get(), &answer);
  if (Failed(asked)) return "does not answer: " + Hex(asked);
  if (answer != expected) return "answers \"" + answer + "\" in place of \"" + expected + "\"";
  BString description;
  double offset = 0;
  locator->GetDescription(description.Out());
  locator.As<IGeocodingProperties>()->GetSideOffset(&offset);
  const std::string text = ToUtf8(description);
  const bool was_saved = !text.empty() && text.find_first_not_of("0123456789") == text.npos;
  if (was_saved && std::atoi(text.c_str()) != static_cast<int>(offset)) {
    return "has the settings " + text + " and " + std::to_string(offset);
  }
  return {};
}

// ---- One thread --------------------------------------------------------------------------------

int CountOpenFiles() {
  const std::filesystem::directory_iterator files("/proc/self/fd");
  return static_cast<int>(std::distance(begin(files), end(files)));
}

// Bytes that were taken from the allocator and not given back. What it holds is more, and grows for
// some minutes, since each thread's part of the heap stays as large as it ever was.
int64_t CountAllocated() {
  const struct mallinfo2 heap = mallinfo2();
  return static_cast<int64_t>(heap.uordblks + heap.hblkhd);
}

int64_t CountHeld() {
  malloc_trim(0);
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with("RssAnon:")) return std::atoll(line.c_str() + 8) * 1024;
  }
  return 0;
}

// Where the threads of a process wait for each other, and what it still has is counted: first with
// the shared composite, then without.
struct CountUse {
  const bool is_first_process;
  int times = 0;
  void operator()() noexcept {
    if (!is_first_process) return;
    Shared::Use& use = shared->use[times / 2];
    if (times++ % 2 == 0) {
      use.with_composite = CountAllocated();
      return;
    }
    use.files = CountOpenFiles();
    use.allocated = CountAllocated();
    use.held = CountHeld();
  }
};
using Rest = std::barrier<CountUse>;

// The composite that the threads of a process share, as those of a server do.
class SharedComposite {
 public:
  ComPtr<ILocator> Open(const std::string& path) {
    const std::lock_guard guard(lock_);
    if (!locator_) locator_ = OpenLocator(path);
    return locator_;
  }
  // The next one opens another: after a failure, and to rest.
  void Forget() {
    const std::lock_guard guard(lock_);
    locator_.Reset();
  }

 private:
  std::mutex lock_;
  ComPtr<ILocator> locator_;
};
SharedComposite shared_composite;

class Worker {
 public:
  Worker(const std::string& folder, const Expected& expected, int process, int thread, int seed)
      : folder_(folder),
        expected_(expected),
        process_(process),
        thread_(thread),
        state_(shared->workers[process][thread]),
        random_(seed) {}

  void Run(Rest* rest) {
    for (const int64_t end : {shared->second_minute_end.load(), shared->end.load()}) {
      while (Now() < end) DoSomething();
      if (thread_ == 0) FillComposite();
      locators_.clear();
      rest->arrive_and_wait();
      shared_composite.Forget();
      rest->arrive_and_wait();
    }
  }

 private:
  void DoSomething() {
    const int choice = Random(1000);
    if (choice < 12) {
      locators_.clear();  // others are opened
    } else if (choice < 24) {
      DoTable(kLocators[Random(std::size(kLocators))]);
    } else if (choice == 24 && thread_ == 0) {
      Rebuild(kRebuilt[Random(std::size(kRebuilt))]);
    } else if (choice < 40 && thread_ < 2) {
      Change();
    } else {
      DoQuestion(Random(static_cast<int>(expected_.questions.size())));
    }
  }

  // It may have been opened just now, and then it would have little to remember.
  void FillComposite() {
    for (size_t i = 0; i < expected_.questions.size(); ++i) {
      if (expected_.questions[i].locator == kComposite) DoQuestion(static_cast<int>(i));
    }
  }

  int Random(int below) { return std::uniform_int_distribution(0, below - 1)(random_); }

  // Runs one piece of work, which answers a status. False when it failed; that is a fault unless
  // there was trouble meanwhile, or `may_fail` says that it is none.
  template <class Body>
  bool Work(
      Kind kind, const std::string& what, Body body,
      const std::function<bool(HRESULT)>& may_fail = [](HRESULT) { return false; }) {
    const bool was_troubled = shared->IsTroubled();
    const int troubles = shared->troubles;
    state_.kind = kind;
    state_.since = Now();
    HRESULT hr = S_OK;
    std::string reason;
    SetErrorInfo(nullptr);
    try {
      hr = body();
      ComPtr<IErrorInfo> info;
      BString text;
      if (Failed(hr) && GetErrorInfo(info.Out()) == S_OK) info->GetDescription(text.Out());
      reason = Hex(hr) + " " + ToUtf8(text);
    } catch (const Trouble& trouble) {
      hr = E_FAIL;
      reason = trouble.what();
    }
    state_.since = 0;
    ++shared->done[kind];
    if (Succeeded(hr)) return true;
    ++shared->failed[kind];
    if (!was_troubled && !shared->IsTroubled() && troubles == shared->troubles && !may_fail(hr)) {
      ReportFault(what + " failed: " + reason);
    }
    return false;
  }

  ILocator* Open(const std::string& name) {
    ComPtr<ILocator>& locator = locators_[name];
    if (!locator) {
      Work(kOpen, "Opening " + name, [&] {
        const std::string path = folder_ + "/locators/" + name;
        if (name == kComposite) {
          locator = shared_composite.Open(path);
          return S_OK;
        }
        locator = OpenLocator(path);
        // Some share the opened index with other threads, as hosts are advised to.
        const auto settings = locator.As<ILocatorPerformancePropertiesImpl>();
        return settings && Random(2) ? settings->SetShareDataManagers(VARIANT_TRUE) : S_OK;
      });
    }
    return locator.Get();
  }

  void DoQuestion(int number) {
    const Question& question = expected_.questions[number];
    ILocator* const locator = Open(question.locator);
    std::string answer;
    const std::string what = question.locator + ", \"" + question.text + "\"";
    if (!locator || !Work(question.kind, what, [&] { return Ask(question, locator, &answer); })) {
      if (question.locator == kComposite) shared_composite.Forget();
      locators_.erase(question.locator);
      return;
    }
    if (answer != expected_.answers[number]) {
      ReportFault(what + ", " + kKindNames[question.kind] + ": \"" + answer + "\" in place of \"" +
                  expected_.answers[number] + "\"");
    }
  }

  void DoTable(const std::string& name) {
    ILocator* const locator = Open(name);
    if (!locator) return;
    const std::string file = OutputFile(folder_, process_, thread_);
    const auto progress = MakeObject<HostProgress>(HostProgress::Callback());
    const auto tracker = MakeObject<HostTracker>(progress->Identity());
    tracker->put_Progressor(static_cast<IStepProgressor*>(progress.Get()));
    bool is_cancelled = false, is_read = false;
    TableAnswers answers;
    const bool is_done = Work(kTable, "A table by " + name, [&]() -> HRESULT {
      NewTable output(file + "/found");  // goes with its file
      String fields;
      output.Create(MakeOutputFields(locator, &fields).Get());
      const ComPtr<ITable> input = OpenTable(folder_ + "/asked.gpkg/rows");
      std::jthread canceller;
      if (Random(3) == 0) {
        canceller = std::jthread([&, wait = Random(table_milliseconds_ + 1)] {
          std::this_thread::sleep_for(std::chrono::milliseconds(wait));
          tracker->Cancel();
        });
      }
      const int64_t start = Now();
      const HRESULT hr = MatchTable(locator, input.Get(), output.Get(), fields, tracker.Get());
      if (canceller.joinable()) {
        canceller.join();
        // It may have come when all was done.
        is_cancelled = true;
      } else {
        table_milliseconds_ = static_cast<int>((Now() - start) / 1'000'000);
      }
      answers = ReadAnswers(output.Get());
      is_read = true;
      return is_cancelled ? S_OK : hr;
    });
    std::error_code ignored;
    std::filesystem::remove(file, ignored);
    if (is_cancelled) ++shared->cancelled;
    if (!is_read) return;

    const TableAnswers& all = expected_.tables.at(name);
    size_t wrong = 0, doubled = 0;
    std::string example;
    for (const auto& [number, answer] : answers) {
      doubled += answers.count(number) > 1;
      const auto known = all.find(number);
      if (known != all.end() && known->second == answer) continue;
      if (++wrong == 1) {
        example = ": \"" + answer + "\" in place of \"" +
                  (known == all.end() ? "" : known->second) + "\"";
      }
    }
    if (wrong > 0) {
      ReportFault("A table by " + name + " has " + std::to_string(wrong) + " wrong rows" + example);
    }
    if (doubled > 0) {
      ReportFault("A table by " + name + " has " + std::to_string(doubled) + " doubled rows");
    }
    if (is_done && !is_cancelled && answers.size() != all.size()) {
      ReportFault("A table by " + name + " has " + std::to_string(answers.size()) + " of " +
                  std::to_string(all.size()) + " rows");
    }
  }

  void Change() {
    const int change = Random(7);
    const char16_t *const name = kChanged[Random(2)], *const other = kChanged[Random(2)];
    // Another change may be under way, or begin before this one ends.
    state_.kind = kChange;
    state_.since = Now();
    const int before = ++shared->changes;
    const bool was_alone = shared->CountChanging() == 1;
    const auto is_alone = [&] { return was_alone && shared->changes == before; };
    const std::string what = "Change " + std::to_string(change) + " of " + ToUtf8(name);
    std::string fault;
    const auto change_it = [&] {
      const ComPtr<ILocatorWorkspace> changed = OpenLocatorFolder(ChangedFolder(folder_));
      const HRESULT hr = change == 0   ? changed->DeleteLocator(name)
                         : change == 1 ? changed->CopyLocator(kOrigin, name)
                         : change == 2 ? changed->RenameLocator(name, other)
                         : change == 3 ? changed->RebuildLocator(name, nullptr)
                                       : SaveSettings(changed.Get(), name, Random(1000));
      const String reason = TakeErrorText();  // looking at the locator forgets it
      fault = FindFault(changed.Get(), name);
      return Failed(hr) ? FailWith(hr, Sentence(reason)) : hr;
    };
    Work(kChange, what, change_it,
         [&](HRESULT hr) { return hr == kLocatorNotFound || hr == kLocatorExists || !is_alone(); });
    if (!fault.empty() && is_alone() && !shared->IsTroubled()) {
      ReportFault(what + ": it " + fault);
    }
  }

  void Rebuild(const std::string& name) {
    ++shared->troubles;
    ++shared->rebuilding[process_];
    Work(kRebuild, "Rebuilding " + name, [&] {
      return OpenLocatorFolder(folder_ + "/locators")
          ->RebuildLocator(ToWide(name).c_str(), nullptr);
    });
    --shared->rebuilding[process_];
  }

  const std::string folder_;
  const Expected& expected_;
  const int process_, thread_;
  Shared::Worker& state_;
  std::mt19937 random_;
  std::map<std::string, ComPtr<ILocator>> locators_;
  int table_milliseconds_ = 1000;  // how long one took, for the moment of a cancel
};

// ---- Processes ---------------------------------------------------------------------------------

template <class Body>
pid_t StartProcess(Body body) {
  std::fflush(nullptr);
  const pid_t process = fork();
  if (process != 0) return process;
  try {
    LoadLibrary();
    body();
    std::exit(0);
  } catch (const std::exception& error) {
    ReportFault(error.what());
    std::exit(1);
  }
}

void WaitForProcess(pid_t process, const char* what) {
  int status = 0;
  waitpid(process, &status, 0);
  if (status == 0) return;
  ReportFault(std::string(what) + " ended with " +
              (WIFSIGNALED(status) ? "signal " + std::to_string(WTERMSIG(status))
                                   : "status " + std::to_string(WEXITSTATUS(status))));
}

pid_t StartHost(const std::string& folder, int process, int threads, int seed) {
  return StartProcess([=] {
    Expected expected(folder);
    expected.Load();
    for (int i = 0; i < threads; ++i) {  // of a killed one
      std::filesystem::remove(OutputFile(folder, process, i));
    }
    Rest rest(threads, CountUse{process == 0});
    std::vector<std::jthread> workers;
    for (int i = 0; i < threads; ++i) {
      workers.emplace_back(
          [&, i] { Worker(folder, expected, process, i, seed * kMaxThreads + i).Run(&rest); });
    }
  });
}

// Compares what is left after two minutes with what is left in the end. By then all caches that have
// a limit are full.
void CompareUse(bool checks_memory) {
  const auto compare = [](const char* what, double before, double after, double limit) {
    std::printf("%s %.1f, then %.1f\n", what, before, after);
    if (after > limit * before) ReportFault(std::string("There are more and more ") + what);
  };
  const Shared::Use &first = shared->use[0], &last = shared->use[1];
  compare("open files:", first.files, last.files, 1.1);
  if (!kMeasuresMemory) return;
  constexpr double kMegabyte = 1 << 20;
  const auto leeway = [&](double limit) { return checks_memory ? limit : HUGE_VAL; };
  compare("MB of an open composite:", (first.with_composite - first.allocated) / kMegabyte,
          (last.with_composite - last.allocated) / kMegabyte, leeway(1.25));
  compare("MB allocated:", first.allocated / kMegabyte, last.allocated / kMegabyte, leeway(1.1));
  // Pages of which a small part is used make it differ from run to run by a third.
  compare("MB held:", first.held / kMegabyte, last.held / kMegabyte, leeway(2));
}

// Takes all the room that is left for some seconds.
void FillDisk(const std::string& folder, int for_seconds) {
  ++shared->troubles;
  ++shared->full;
  const std::string path = folder + "/filler";
  const int file = open(path.c_str(), O_CREAT | O_WRONLY | O_TRUNC, 0600);
  const std::vector<char> block(1 << 16, 'x');
  for (const int64_t end = Now() + for_seconds * kSecond; Now() < end;) {
    if (write(file, block.data(), block.size()) < 0 && write(file, block.data(), 1) < 0) {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
  }
  close(file);
  unlink(path.c_str());
  --shared->full;
}

std::set<std::string> ListFiles(const std::string& folder) {
  std::set<std::string> names;
  for (const auto& file : std::filesystem::recursive_directory_iterator(folder)) {
    names.insert(file.path().lexically_relative(folder).string());
  }
  return names;
}

int Run(const std::string& folder, double minutes, int processes, int threads, int seed) {
  shared =
      new (mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0))
          Shared();
  const std::set<std::string> files = ListFiles(folder + "/locators");
  WaitForProcess(StartProcess([&] {
                   Expected(folder).Learn();
                   MakeChangedLocators(folder);
                 }),
                 "The quiet run");
  if (shared->faults) return 1;

  const int64_t start = Now();
  shared->end = start + static_cast<int64_t>(minutes * 60 * kSecond);
  // That of a short run comes earlier.
  shared->second_minute_end = start + std::min(120 * kSecond, (shared->end - start) * 2 / 3);
  std::mt19937 random(seed);
  std::vector<pid_t> hosts;
  for (int i = 0; i < processes; ++i) {
    hosts.push_back(StartHost(folder, i, threads, seed * kMaxProcesses + i));
  }
  int kills = 0, fills = 0;
  for (int second = 1; Now() < shared->end; ++second) {
    std::this_thread::sleep_for(seconds(1));
    if (second % 60 == 25) {
      FillDisk(folder, 3);
      ++fills;
    }
    if (processes > 1 && second % 60 == 45) {
      std::this_thread::sleep_for(std::chrono::milliseconds(random() % 3000));
      kill(hosts.back(), SIGKILL);
      waitpid(hosts.back(), nullptr, 0);
      for (int i = 0; i < threads; ++i) shared->workers[processes - 1][i].since = 0;
      shared->rebuilding[processes - 1] = 0;
      ++kills;
      hosts.back() = StartHost(folder, processes - 1, threads, seed + 1000 * kills);
    }
    for (int i = 0; i < processes; ++i) {
      for (int j = 0; j < threads; ++j) {
        Shared::Worker& worker = shared->workers[i][j];
        const int64_t since = worker.since;
        if (since == 0 || Now() - since < 60 * kSecond) continue;
        ReportFault("Process " + std::to_string(hosts[i]) + " has been at one of its " +
                    kKindNames[worker.kind] + " for a minute");
        worker.since = Now();
      }
    }
  }
  // Who hangs is ended after a while, and counts as a fault.
  {
    std::jthread patience([&](std::stop_token stop) {
      for (int i = 0; i < 1200 && !stop.stop_requested(); ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
      }
      if (!stop.stop_requested()) {
        for (const pid_t host : hosts) kill(host, SIGABRT);
      }
    });
    for (const pid_t host : hosts) WaitForProcess(host, "A host");
  }

  WaitForProcess(
      StartProcess([&] {
        Expected expected(folder);
        expected.Load();
        for (size_t i = 0; i < expected.questions.size(); i += 7) {
          const Question& question = expected.questions[i];
          std::string answer;
          Must(Ask(question, OpenLocator(folder + "/locators/" + question.locator).Get(), &answer),
               question.locator + " does not answer any more");
          if (answer != expected.answers[i]) {
            throw Trouble(question.locator + " answers otherwise after the run");
          }
        }
        const ComPtr<ILocatorWorkspace> changed = OpenLocatorFolder(ChangedFolder(folder));
        changed->DeleteLocator(u"None");  // any change takes away what killed ones have left
        for (const char16_t* name : kChanged) {
          const std::string fault = FindFault(changed.Get(), name);
          if (!fault.empty()) throw Trouble(ToUtf8(name) + " " + fault);
        }
        for (const std::string& name : ListFiles(ChangedFolder(folder))) {
          const std::string locator = name.substr(0, name.find('.'));
          if (!name.starts_with("vrel-") &&
              !std::filesystem::exists(ChangedFolder(folder) + '/' + locator + ".loc")) {
            throw Trouble("Of a locator that is gone there is still " + name);
          }
        }
      }),
      "The last look");
  for (const std::string& name : files) {
    if (!std::filesystem::exists(folder + "/locators/" + name)) ReportFault(name + " is lost");
  }
  // Whoever is killed while he writes a file leaves what he has of it, under a name of its own.
  int unfinished = 0;
  for (const std::string& name : ListFiles(folder + "/locators")) {
    if (files.contains(name)) continue;
    if (kills > 0 && name.starts_with("vrel-")) {
      ++unfinished;
    } else {
      ReportFault(name + " was left behind");
    }
  }

  for (int i = 0; i < kKinds; ++i) {
    std::printf("%-12s %9lld, %lld failed\n", kKindNames[i],
                static_cast<long long>(shared->done[i]), static_cast<long long>(shared->failed[i]));
  }
  std::printf("%lld tables cancelled, the disk full %d times, %d processes killed (%d files)\n",
              static_cast<long long>(shared->cancelled), fills, kills, unfinished);
  CompareUse(/*checks_memory=*/minutes >= 5);
  std::printf("%d faults\n", shared->faults.load());
  return shared->faults != 0;
}

int Main(int count, char** arguments) {
  std::map<std::string, double> options = {
      {"--minutes", 10}, {"--processes", 2}, {"--threads", 4}, {"--seed", 1}};
  for (int i = 2; i + 1 < count; i += 2) {
    const auto option = options.find(arguments[i]);
    if (option == options.end()) throw Trouble(std::string("Unknown: ") + arguments[i]);
    option->second = std::atof(arguments[i + 1]);
  }
  const auto number = [&](const char* name, int most) {
    return std::clamp(static_cast<int>(options[name]), 1, most);
  };
  if (count < 2 || count % 2) {
    throw Trouble("bench_soak FOLDER [--minutes N] [--processes N] [--threads N] [--seed N]");
  }
  return Run(std::filesystem::absolute(arguments[1]), options["--minutes"],
             number("--processes", kMaxProcesses), number("--threads", kMaxThreads),
             number("--seed", 1'000'000));
}

}  // namespace

}  // namespace Host

int main(int count, char** arguments) { return Host::RunProgram(Host::Main, count, arguments); }
