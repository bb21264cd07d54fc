// Types the texts of a file into a locator, character by character, until the text that is meant is
// among five rows, and does the same with a full-text index of the same labels.
//
//   bench_suggestions LOCATOR LABELS.csv TYPED.csv MISSES.txt [--near] [--peer FILE.db]
//   bench_suggestions --pick LOCATOR PICKER TYPED.txt ANSWERS.txt
//   bench_suggestions --list LOCATOR REQUESTS.csv ROWS.txt
//   bench_suggestions --join SETTING=VALUE…
//
// The second form only tells which rows are shown, and where PICKER leads who picks them. The third
// form writes each row with all its properties, so that the answers of two builds can be compared
// byte for byte. The fourth form builds an index for several locators.
//
// Letter case does not count: labels have the types of streets as indexes do, "GOOSE POND Rd". Signs
// do not count where a keyboard has only one for them: "Yong’an" is shown as "Yong'an".
//
// LABELS.csv has "label", "rank", "lon", "lat": each label once, without house numbers. TYPED.csv
// has "number", "typed", "label", "lon", "lat". Prints names and values, a line each.
#include <sqlite3.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <fstream>
#include <numeric>

#include "csv_file.h"
#include "interfaces/build/index_builder.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/completer.h"
#include "interfaces/locators/single_line_address_input.h"
#include "library.h"
#include "platform/com/com_object.h"
#include "platform/core/plain_text.h"
#include "platform/data/arrays.h"
#include "platform/data/fields.h"
#include "platform/geometry/geometry.h"

namespace Host {

namespace {

constexpr size_t kRows = 5;

struct Query {
  String number, typed, label;
  double lon, lat;
  String Wanted() const { return number.empty() ? label : number + u' ' + label; }
};

struct Row {
  String text, key;
};

class Locator {
 public:
  Locator(const std::string& path, bool near) : locator_(OpenLocator(path)), near_(near) {
    MakeSpatialReference(kWgs84Text, wgs84_.Out());
  }

  std::vector<Row> Suggest(const String& text, const Query& query) {
    const ComPtr<IPropertySet> request = NewPropertySet();
    request->SetProperty(u"text", Variant(text));
    if (near_) {  // 1 km north of what is meant
      const ComPtr<IPoint> point = MakePoint(query.lon, query.lat + 1 / 111.195, wgs84_.Get());
      request->SetProperty(u"location", Variant(point));
    }
    ComPtr<IArray> found;
    Must(locator_.As<ICompleter>()->Suggest(request.Get(), found.Out()),
         "\"" + ToUtf8(text) + "\" cannot be completed");
    std::vector<Row> rows;
    for (int32_t i = 0, count = CountOf(found.Get()); i < count; ++i) {
      ComPtr<IUnknown> item;
      found->Element(i, item.Out());
      const auto row = item.As<IPropertySet>();
      rows.push_back({ToWide(TextOf(row.Get(), u"Text")), ToWide(TextOf(row.Get(), u"magicKey"))});
    }
    return rows;
  }

  // The best candidate with its place; empty without a match.
  std::string Find(const Row& row, bool with_key) {
    const ComPtr<IPropertySet> request = NewPropertySet();
    ComPtr<IField> field;
    BString name;
    Must(locator_.As<ISingleLineAddressInput>()->GetSingleLineAddressField(field.Out()),
         "No field");
    Must(field->GetName(name.Out()), "No name");
    request->SetProperty(name.c_str(), Variant(row.text));
    if (with_key) request->SetProperty(u"magicKey", Variant(row.key));
    ComPtr<IPropertySet> match;
    Must(locator_.As<IAddressGeocoding>()->GeocodeAddress(request.Get(), match.Out()),
         "\"" + ToUtf8(row.text) + "\" cannot be asked");
    if (TextOf(match.Get(), u"Status") == "U") return "";
    Variant shape;
    double x = 0, y = 0;
    match->GetProperty(u"Shape", shape.Out());
    if (const auto point = QueryFor<IPoint>(shape.Get().punkVal)) point->GetXY(&x, &y);
    char place[60];
    std::snprintf(place, sizeof(place), " %.6f %.6f", x, y);
    return TextOf(match.Get(), u"Match_addr") + place;
  }

 private:
  const ComPtr<ILocator> locator_;
  const bool near_;
  ComPtr<ISpatialReference> wgs84_;
};

// What a program would do with SQLite alone.
class Peer {
 public:
  Peer(const std::string& path, const std::string& labels, bool near) {
    const bool is_new = !std::ifstream(path);
    if (sqlite3_open(path.c_str(), &database_) != SQLITE_OK) throw Trouble("No peer");
    if (is_new) Fill(labels);
    const char* order = near ? "(l.lon - ?2) * (l.lon - ?2) * ?4 + (l.lat - ?3) * (l.lat - ?3)"
                        : ranked() ? "l.rank"
                                   : "texts.rank";
    Check(sqlite3_prepare_v2(database_,
                             ("SELECT label FROM texts JOIN labels l ON l.id = texts.rowid WHERE "
                              "texts MATCH ?1 ORDER BY " +
                              std::string(order) + " LIMIT 5")
                                 .c_str(),
                             -1, &select_, nullptr));
  }
  ~Peer() {
    sqlite3_finalize(select_);
    sqlite3_close(database_);
  }

  size_t Suggest(const String& text, const Query& query) {
    std::string words;  // the last one is a beginning
    std::string word;
    const auto add = [&] {
      if (!word.empty()) words += (words.empty() ? "\"" : " \"") + word + '"';
      word.clear();
    };
    for (const char unit : ToUtf8(text)) {
      if (static_cast<unsigned char>(unit) >= 128 ||
          std::isalnum(static_cast<unsigned char>(unit))) {
        word += unit;
      } else {
        add();
      }
    }
    add();
    if (words.empty()) return 0;
    words += '*';
    sqlite3_reset(select_);
    sqlite3_bind_text(select_, 1, words.c_str(), -1, SQLITE_TRANSIENT);
    const double shrink = std::cos(query.lat * M_PI / 180);
    if (sqlite3_bind_parameter_count(select_) > 1) {
      sqlite3_bind_double(select_, 2, query.lon);
      sqlite3_bind_double(select_, 3, query.lat + 1 / 111.195);
      sqlite3_bind_double(select_, 4, shrink * shrink);
    }
    size_t count = 0;
    int result;
    for (; (result = sqlite3_step(select_)) == SQLITE_ROW; ++count) {
      sqlite3_column_text(select_, 0);
    }
    Check(result == SQLITE_DONE ? SQLITE_OK : result);
    return count;
  }

 private:
  void Check(int result) const {
    if (result != SQLITE_OK) throw Trouble(sqlite3_errmsg(database_));
  }
  void Run(const char* sql) const {
    Check(sqlite3_exec(database_, sql, nullptr, nullptr, nullptr));
  }
  bool ranked() const {
    sqlite3_stmt* any = nullptr;
    Check(sqlite3_prepare_v2(database_, "SELECT 1 FROM labels WHERE rank > 0 LIMIT 1", -1, &any,
                             nullptr));
    const bool found = sqlite3_step(any) == SQLITE_ROW;
    sqlite3_finalize(any);
    return found;
  }
  void Fill(const std::string& labels) {
    Run("BEGIN; CREATE TABLE labels (id INTEGER PRIMARY KEY, label, rank, lon REAL, lat REAL);"
        "CREATE VIRTUAL TABLE texts USING fts5(text, content='', prefix='1 2 3')");
    sqlite3_stmt *label = nullptr, *text = nullptr;
    Check(sqlite3_prepare_v2(database_, "INSERT INTO labels VALUES (?1, ?2, ?3 + 0, ?4, ?5)", -1,
                             &label, nullptr));
    Check(sqlite3_prepare_v2(database_, "INSERT INTO texts (rowid, text) VALUES (?1, ?2)", -1,
                             &text, nullptr));
    int64_t id = 0;
    for (CsvFile file(labels); file.NextRow();) {
      ++id;
      for (sqlite3_stmt* statement : {label, text}) {
        sqlite3_reset(statement);
        sqlite3_bind_int64(statement, 1, id);
        const int count = statement == label ? 4 : 1;
        for (int i = 0; i < count; ++i) {
          sqlite3_bind_text(statement, i + 2, file.row()[i].c_str(), -1, SQLITE_TRANSIENT);
        }
        if (sqlite3_step(statement) != SQLITE_DONE) throw Trouble(sqlite3_errmsg(database_));
      }
    }
    sqlite3_finalize(label);
    sqlite3_finalize(text);
    Run("INSERT INTO texts (texts) VALUES ('optimize'); COMMIT");
  }

  sqlite3* database_ = nullptr;
  sqlite3_stmt* select_ = nullptr;
};

std::vector<Query> ReadQueries(const std::string& path) {
  std::vector<Query> queries;
  for (CsvFile file(path); file.NextRow();) {
    const CsvFile::Row& row = file.row();
    queries.push_back({ToWide(row[0]), ToWide(row[1]), ToWide(row[2]), std::atof(row[3].c_str()),
                       std::atof(row[4].c_str())});
    FoldLetters(&queries.back().label);
  }
  return queries;
}

// That this thread has worked: both search on the caller's, and others keep the machine busy.
double Milliseconds() {
  timespec time;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return 1e3 * static_cast<double>(time.tv_sec) + 1e-6 * static_cast<double>(time.tv_nsec);
}

void PrintTimes(const char* name, std::vector<double> times) {
  std::sort(times.begin(), times.end());
  const double sum = std::accumulate(times.begin(), times.end(), 0.0);
  std::printf("%s_median %g\n%s_mean %g\n%s_p99 %g\n", name, times[times.size() / 2], name,
              sum / static_cast<double>(times.size()), name, times[times.size() * 99 / 100]);
}

// Long inputs that leave little to look up by. Returns the slowest.
double TimeHardInputs(Locator* locator, const std::vector<Query>& queries) {
  std::vector<String> inputs = {u"a b c d e f g h i j k l m n o p", u"1 2 3 4 5 6 7 8 9 10 11 12",
                                u"s s s s s s s s s s s s s s s s", String(128, u'a'),
                                String(128, u'1')};
  for (size_t i = 0; i < 40; ++i) {
    const String& label = queries[i * queries.size() / 40].label;
    const String word = label.substr(0, label.find_first_of(u" ,"));
    String text, begun;
    for (int k = 0; k < 16 && text.size() + word.size() < 128; ++k) text += word + u' ';
    for (int k = 0; k < 64; ++k) begun += label[k % label.size()] + String(u" ");
    inputs.push_back(std::move(text));
    inputs.push_back(std::move(begun));
    inputs.push_back((label + u", " + label + u", " + label).substr(0, 128));
  }
  double slowest = 0;
  for (const String& input : inputs) {
    for (const size_t length : {input.size(), input.size() - 1, input.size() / 2}) {
      const double begin = Milliseconds();
      locator->Suggest(input.substr(0, length), queries[0]);
      slowest = std::max(slowest, Milliseconds() - begin);
    }
  }
  return slowest;
}

// Picks each row of up to five for the texts of a file, one a line, and tells where it leads: the
// number of the line, the row, and the match with its place. A text without rows has a line, too.
int PickRows(const std::vector<std::string>& arguments) {
  if (arguments.size() != 4) throw Trouble("LOCATOR PICKER TYPED.txt ANSWERS.txt are needed");
  Locator locator(arguments[0], false);
  Locator picker(arguments[1], false);
  std::ifstream typed(arguments[2]);
  std::ofstream answers(arguments[3]);
  std::string text;
  for (size_t number = 0; std::getline(typed, text); ++number) {
    const std::vector<Row> rows = locator.Suggest(ToWide(text), {});
    if (rows.empty()) answers << number << "\t\t\n";
    for (const Row& row : rows) {
      answers << number << '\t' << ToUtf8(row.text) << '\t' << picker.Find(row, true) << '\n';
    }
  }
  return 0;
}

// The columns "lon" and "lat" give the location; every other column is a property of the request.
// An empty value leaves the property out.
int ListRows(const std::vector<std::string>& arguments) {
  if (arguments.size() != 3) throw Trouble("LOCATOR REQUESTS.csv ROWS.txt are needed");
  const ComPtr<ILocator> locator = OpenLocator(arguments[0]);
  const ComPtr<ISpatialReference> wgs84 = MakeSpatialReference(kWgs84Text);
  CsvFile requests(arguments[1]);
  std::ofstream answers(arguments[2]);
  for (size_t number = 1; requests.NextRow(); ++number) {
    const ComPtr<IPropertySet> request = NewPropertySet();
    std::string lon, lat;
    for (size_t i = 0; i < requests.row().size(); ++i) {
      const std::string &name = requests.columns()[i], &value = requests.row()[i];
      if (name == "lon" || name == "lat") {
        (name == "lon" ? lon : lat) = value;
      } else if (!value.empty()) {
        request->SetProperty(ToWide(name).c_str(), Variant(ToWide(value)));
      }
    }
    if (!lon.empty()) {
      const ComPtr<IPoint> point =
          MakePoint(std::atof(lon.c_str()), std::atof(lat.c_str()), wgs84.Get());
      request->SetProperty(u"location", Variant(point));
    }
    ComPtr<IArray> rows;
    Must(locator.As<ICompleter>()->Suggest(request.Get(), rows.Out()), "Cannot be completed");
    answers << number << '\n';
    for (int32_t i = 0, count = CountOf(rows.Get()); i < count; ++i) {
      ComPtr<IUnknown> row;
      rows->Element(i, row.Out());
      for (const char16_t* name : {u"Text", u"SearchLabel", u"isCollection", u"IntegralScore",
                                   u"Score", u"Rank", u"Proximity", u"magicKey"}) {
        answers << '\t' << TextOf(row.As<IPropertySet>().Get(), name);
      }
      answers << '\n';
    }
  }
  return 0;
}

// Lines of settings, for who reads them one by one.
class Lines final : public ComObject<IEnumBSTR> {
 public:
  explicit Lines(const std::vector<std::string>& lines) : lines_(lines) {}
  HRESULT Reset() override {
    next_ = 0;
    return S_OK;
  }
  HRESULT Next(BSTR* out) override {
    if (next_ < lines_.size()) return HandOut(ToWide(lines_[next_++]), out);
    *out = nullptr;
    return S_FALSE;
  }

 private:
  const std::vector<std::string> lines_;
  size_t next_ = 0;
};

int Main(int count, char** arguments) {
  const std::string mode = count > 1 ? arguments[1] : "";
  if (mode == "--pick" || mode == "--list" || mode == "--join") {
    LoadLibrary();
    const std::vector<std::string> others(arguments + 2, arguments + count);
    if (mode == "--pick") return PickRows(others);
    if (mode == "--list") return ListRows(others);
    Must(CreateObject<IIndexBuilder>(kIndexBuilderClass)
             ->RunCustomSteps(MakeObject<Lines>(others).Get()),
         "The index cannot be built");
    return 0;
  }
  if (count < 5) throw Trouble("LOCATOR LABELS.csv TYPED.csv MISSES.txt are needed");
  bool near = false;
  std::string peer_path;
  for (int i = 5; i < count; ++i) {
    if (std::strcmp(arguments[i], "--near") == 0) near = true;
    if (std::strcmp(arguments[i], "--peer") == 0 && i + 1 < count) peer_path = arguments[++i];
  }
  LoadLibrary();
  Locator locator(arguments[1], near);
  const std::vector<Query> queries = ReadQueries(arguments[3]);
  std::ofstream misses(arguments[4]);

  size_t found = 0, characters = 0, keys = 0, right_keys = 0;
  size_t foreign_numbers = 0, lost = 0;  // that the street lacks; those that lead nowhere
  std::vector<double> times;
  std::vector<String> typed;          // all inputs, for the peer
  std::vector<size_t> query_of;       // of each of them
  locator.Suggest(u"a", queries[0]);  // opens it
  for (size_t i = 0; i < queries.size(); ++i) {
    const Query& query = queries[i];
    const String wanted = query.Wanted(), start = query.number.empty() ? u"" : query.number + u' ';
    std::vector<Row> rows;
    bool is_found = false;
    for (size_t length = query.number.empty() ? 1 : 0; length <= query.typed.size(); ++length) {
      const String text = start + query.typed.substr(0, length);
      const double begin = Milliseconds();
      rows = locator.Suggest(text, query);
      times.push_back(Milliseconds() - begin);
      typed.push_back(query.typed.substr(0, length));
      query_of.push_back(i);
      is_found = std::any_of(rows.begin(), rows.begin() + std::min(rows.size(), kRows),
                             [&](const Row& row) { return CompareNoCase(row.text, wanted) == 0; });
      if (!is_found) continue;
      ++found;
      characters += length;
      break;
    }
    if (!is_found) {
      misses << ToUtf8(wanted) << '\t' << ToUtf8(start + query.typed);
      for (const Row& row : rows) misses << '\t' << ToUtf8(row.text);
      misses << '\n';
    }
    for (const Row& row : rows) {
      const std::string with_key = locator.Find(row, true);
      const std::string text = ToUtf8(row.text);
      bool is_right = with_key.starts_with(text + ' ');
      if (!query.number.empty()) {
        // Only where the street has the number that is typed.
        const std::string without = locator.Find(row, false);
        if (!without.starts_with(text)) {
          ++foreign_numbers;
          lost += with_key.empty();
          continue;
        }
        is_right = with_key == without;
      }
      ++keys;
      right_keys += is_right;
      if (!is_right) misses << "KEY\t" << text << '\t' << with_key << '\n';
    }
  }
  const auto all = static_cast<double>(queries.size());
  std::printf(
      "found %g\nmean %g\nkeys %g\nkeys_checked %zu\nkeys_without_house %zu\nlost %zu\n",
      100 * static_cast<double>(found) / all,
      static_cast<double>(characters) / static_cast<double>(std::max<size_t>(found, 1)),
      100 * static_cast<double>(right_keys) / static_cast<double>(std::max<size_t>(keys, 1)), keys,
      foreign_numbers, lost);
  PrintTimes("ours", times);
  const double mean =
      std::accumulate(times.begin(), times.end(), 0.0) / static_cast<double>(times.size());
  std::printf("hardest %g\n", TimeHardInputs(&locator, queries) / mean);

  if (!peer_path.empty()) {
    Peer peer(peer_path, arguments[2], near);
    std::vector<double> peer_times;
    for (size_t i = 0; i < typed.size(); ++i) {
      const double begin = Milliseconds();
      peer.Suggest(typed[i], queries[query_of[i]]);
      peer_times.push_back(Milliseconds() - begin);
    }
    PrintTimes("peer", peer_times);
  }
  return 0;
}

}  // namespace

}  // namespace Host

int main(int count, char** arguments) { return Host::RunProgram(Host::Main, count, arguments); }
