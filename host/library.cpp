/*
 * Lets command-line programs read and make tables in GeoPackage files and locators in folders, and
 * tells the user in sentences what happens. Failures are thrown as a Trouble, which RunProgram
 * turns into a warning and the exit status 2. A new table takes a fixed path: the constructor of
 * NewTable checks the names, Create opens an edit session and makes the table in it, Keep commits,
 * and the destructor takes back what was not kept. Sentences go through Plain and Folded on their
 * way to the terminal, while names that become part of a command to copy go through a quoting
 * function.
 */
#include "library.h"

#include <dlfcn.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <mutex>
#include <set>
#include <thread>

#include "interfaces/locators/completer.h"
#include "interfaces/workspaces/manager/locator_manager.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "platform/core/plain_text.h"
#include "platform/data/rows.h"
#include "platform/data/sqlite.h"
#include "platform/geometry/geometry.h"
#include "platform/http/http_client.h"
#include "platform/progress/cancel_scope.h"
#include "platform/system/owners.h"
#include "platform/system/privacy.h"

namespace Host {

namespace {

void CheckName(const std::string& path) {
  // The name must survive the way to UTF-16 and back unchanged.
  if (NativePath(ToWide(path)) == path) return;  // else the library would look for another file
  throw Trouble(
      "The name " + path +
      " is not UTF-8 or has a \"\\\": rename what is called so, and write \"/\" behind a folder");
}

// "a/b" into "a" and "b"; without a slash the first part is empty.
void Split(const std::string& path, std::string* first, std::string* last) {
  CheckName(path);
  // The last slash counts: "/Town" gives "/" and "Town". "loc/" gives "loc" and an empty last
  // part, which TablePath and LocatorPath refuse.
  const size_t slash = path.rfind('/');
  *last = slash == std::string::npos ? path : path.substr(slash + 1);
  *first = slash == std::string::npos ? "" : slash == 0 ? "/" : path.substr(0, slash);
}

// A terminal breaks long lines anywhere. Here they go on behind blanks, so that no text in them begins a line.
std::string Folded(const std::string& sentence, FILE* stream) {
  constexpr size_t kIndent = 8;
  winsize size;
  // Output into a file or a pipe has no width, so the call fails and the sentence stays one line.
  // So it does in a window of 16 columns or fewer, where the indent would take half of each line
  // or more.
  if (ioctl(fileno(stream), TIOCGWINSZ, &size) != 0 || size.ws_col <= 2 * kIndent) return sentence;
  String lines, line;
  for (const char16_t unit : ToWide(sentence)) {
    line += unit;
    if (ColumnsOf(line) <= size.ws_col) continue;
    const size_t blank = line.rfind(u' ');
    // On a continued line, a blank at index 8 or less belongs to the indent or directly follows
    // it. A break there would write a line of nothing but blanks and hardly shorten the rest.
    const bool is_between = blank != line.npos && blank > kIndent;
    const bool is_second_half = (unit & 0xFC00) == 0xDC00;  // of one character
    // Without a usable blank the break comes before the character that made the line too wide. If
    // that character is a surrogate pair, both of its units move on, as half a pair cannot be
    // turned into UTF-8.
    const size_t end = is_between ? blank : line.size() - 1 - is_second_half;
    lines += line.substr(0, end) + u'\n';
    // The blank at the break is dropped, since the line end and the indent replace it. Without
    // one, nothing may be skipped.
    line = String(kIndent, u' ') + line.substr(end + is_between);
  }
  return ToUtf8(lines + line);
}

void Write(FILE* stream, const std::string& sentence, const Command& command,
           const char* before = "") {
  std::string text = Folded(before + Plain(sentence), stream);
  // The command is added after the folding, so that no line end or indent gets into what the user
  // copies.
  if (!command.Text().empty()) text += ":\n  " + Plain(command.Text());
  text += '\n';
  // One call for the whole text: a warning from the thread of a WaitNotice cannot get into the
  // middle of another one.
  std::fwrite(text.data(), 1, text.size(), stream);
}

}  // namespace

std::string Plain(const std::string& text) { return ToUtf8(VisibleText(ToWide(text))); }

void Print(const std::string& sentence, const Command& command) {
  Write(stdout, sentence, command);
}
void PrintBelow(const std::string& sentence, const Command& command) {
  Write(stdout, sentence, command, "  ");
}
void Warn(const std::string& sentence, const Command& command) {
  constexpr int kWidth = 80;  // of the bar that shows progress
  // Blanks overwrite the bar, and the second return puts the warning at the start of the line. A
  // log file has no bar and gets none of this.
  if (isatty(STDERR_FILENO)) std::fprintf(stderr, "\r%*s\r", kWidth, "");
  Write(stderr, sentence, command);
}

int RunProgram(int (*run)(int, char**), int count, char** arguments) {
  SetServerNotice([](const std::string& server) {
    Warn("What is looked for goes to the server " + server + '.');
  });
  try {
    const int status = run(count, arguments);
    // Output is buffered, so a full disk may show only at this flush. Without the check, a cut-off
    // result would end with the status of a complete one.
    if (std::fflush(stdout) != 0 || std::ferror(stdout)) {
      throw Trouble(std::string("The output cannot be written: ") + std::strerror(errno));
    }
    return status;
  } catch (const std::exception& error) {
    // Three kinds of errors are told apart: a Trouble may bring a command along, a filesystem
    // error is told as its path and the reason, and others speak through what().
    const auto* const trouble = dynamic_cast<const Trouble*>(&error);
    const auto* const path = dynamic_cast<const std::filesystem::filesystem_error*>(&error);
    const Command command = trouble ? trouble->command : Command();
    // What was printed before the failure goes out first, so that the warning stands below it
    // where both streams share a terminal.
    std::fflush(stdout);
    Warn((path ? path->path1().string() + ": " + path->code().message() : error.what()) +
             (command.Text().empty() ? "." : ""),
         command);
    return 2;
  }
}

std::string Counted(int64_t count, const char* one, const char* several) {
  return std::to_string(count) + ' ' + (count == 1 ? one : several);
}

void Must(HRESULT hr, const std::string& sentence) {
  // Codes of success other than S_OK pass, too: ForEachRow relies on that at the end of its rows.
  if (Failed(hr)) throw Trouble(sentence + " (" + ToUtf8(ReasonOf(hr)) + ")");
}

Command Quoted(const std::string& text) {
  const auto is_plain = [](unsigned char unit) {
    // Bytes from 0x80 on are parts of UTF-8 letters, which a shell takes as they are, so
    // "Zürich.csv" stays without quotes.
    return std::isalnum(unit) || unit >= 0x80 || std::strchr("_-+.,:/=@%", unit);
  };
  // An empty text needs its quotes: without them, the shell would see one argument less.
  if (!text.empty() && std::ranges::all_of(text, is_plain)) return Command(text);
  // Double quotes are easier to read around others, but there "!" repeats an old command.
  const bool has_quote = text.find('\'') != text.npos && text.find('!') == text.npos;
  std::string quoted;
  for (const char unit : text) {
    if (has_quote && std::strchr("\"$`\\", unit)) quoted += '\\';
    // Nothing can be escaped between single quotes, so a single quote ends them, stands escaped
    // and begins them anew: it's! becomes 'it'\''s!'. Without the "!", it's becomes "it's" in
    // double quotes.
    quoted += !has_quote && unit == '\'' ? "'\\''" : std::string(1, unit);
  }
  return Command(has_quote ? '"' + quoted + '"' : "'" + quoted + "'");
}

// Gives the name itself only where it can be copied from the screen unchanged; otherwise the user
// has to fill in NAME. A long name passes if it needs no quotes, while one with two blanks in a
// row is replaced however short it is.
std::string InCommand(const std::string& name) {
  constexpr size_t kMost = 79;  // columns, fewer than a line of most terminals has
  const bool is_long =
      ColumnsOf(ToWide(name)) > kMost && Quoted(name).Text() != name;  // no mere path
  // Our commands begin with two blanks. A terminal that breaks a line may put any of its letters first.
  return is_long || Plain(name) != name || name.find("  ") != name.npos ? "NAME" : name;
}

Command ForGdal(const std::string& file, const std::string& kind) {
  // GDAL may read a colon or a double quote as more than a part of a name. And if a file is called
  // like the kind and the name together, the command could open that one instead. The words put in
  // place of the name make such a command fail rather than read something else.
  const bool may_mean_another = file.find_first_of(":\"") != file.npos ||
                                (!kind.empty() && access((kind + file).c_str(), F_OK) == 0);
  return Quoted(kind + (may_mean_another ? "RENAME_IT_FIRST" : InCommand(file)));
}

Command CommandToMake(const std::string& file, const Command& begin, const Command& end) {
  const char* const home = KeepsNewFiles(".") ? nullptr : std::getenv("HOME");
  const std::filesystem::path place = home ? home : "";
  std::string folder = "result";
  // The status of the link itself is asked for, so that a link that leads nowhere counts as taken:
  // mkdir would fail on it. If "result" and "result-2" are there, the folder becomes "result-3".
  for (int i = 2; std::filesystem::exists(std::filesystem::symlink_status(place / folder)); ++i) {
    folder = "result-" + std::to_string(i);
  }
  const Command before = home ? Command("~/") : Command();  // which means nothing in quotes
  const Command path = before + Quoted(folder + '/' + file);
  const bool is_open = AsPrivateAs::AreOpen();
  // The folder is closed to others before anything is written into it, so the file is out of their
  // reach while it grows. The chmod comes last, as the file must exist by then, and "&&" stops at
  // the first step that fails.
  return "mkdir -m 700 " + before + Quoted(folder) + " && " + begin + path + end +
         (is_open ? Command() : " && chmod 600 " + path);
}

Command CommandForCsv(const std::string& name, const Command& source, const Command& options) {
  // Shapes are written as well-known text, in a column of the CSV file, after they were
  // transformed to EPSG:4326.
  return CommandToMake(InCommand(name) + ".csv", kOgr2ogr,
                       " " + source + options + " -t_srs EPSG:4326 -lco GEOMETRY=AS_WKT");
}

Command CommandLine(const std::vector<std::string>& arguments) {
  // The name by which the program was called, with its folder if one was typed, so that the line
  // works again from the same place.
  Command command = ForShell(program_invocation_name);
  for (const std::string& argument : arguments) command = command + " " + ForShell(argument);
  return command;
}

void* LoadLibrary() {
  // RTLD_NOW makes a missing symbol fail here, where dlerror can tell its name, and not at some
  // later call. RTLD_LOCAL keeps the symbols of the library from being used for others that are
  // loaded after it.
  void* library = dlopen(VREL_LIBRARY_NAME, RTLD_NOW | RTLD_LOCAL);
  if (!library) throw Trouble(std::string("The library cannot be loaded: ") + dlerror());
  return library;
}

std::string TellFollowed(const std::string& path) {
  std::string meant = path;
  // If MayRead leaves the text alone, it still equals the path, and there is nothing to tell.
  MayRead(path, &meant);
  if (meant == path || !std::filesystem::exists(meant)) return path;  // or it is a pipe
  Print(path + " is " + Excerpt(meant));
  return meant;
}

void TellClosed(const std::string& made) {
  // Kept for the whole run, so that each folder is told once, with the first file made of it.
  static std::set<std::string> told;  // a command may make several files
  for (const std::filesystem::path file : AsPrivateAs::ClosedTo(made)) {
    const std::string folder = file.parent_path();
    if (!told.insert(folder).second) continue;
    Warn(made + " is made of what lies in " + Excerpt(folder) +
         ", which is closed to some who may read it.");
  }
}

// ---- Tables ------------------------------------------------------------------------------------

TablePath::TablePath(const std::string& path) {
  Split(path, &named, &table);
  file = named;
  // In commands, GDAL would take "--optfile" for an option, which reads more of them from a file.
  const bool is_option = table.starts_with('-');
  // A folder in place of the file is refused as well: in "maps/town.gpkg", "maps" would be the
  // file and "town.gpkg" the table.
  if (file.empty() || table.empty() || is_option || std::filesystem::is_directory(file)) {
    throw Trouble("\"" + path + "\" names no table: write the file and the table, as in " +
                  "town.gpkg/streets. \"load\" makes one of a CSV file");
  }
  // For a link that leads nowhere, the file stays as it was named, so that NewTable still sees the
  // link and can tell the user to delete it.
  const bool leads_nowhere = std::filesystem::is_symlink(file) && !std::filesystem::exists(file);
  if (!leads_nowhere) MayRead(named, &file);
}

// Visits the first row and then every step-th one: a step of 10 takes the rows 0, 10, 20 and so
// on. The step is a divisor and must not be 0. The values stand in the order of the columns asked
// for, and one that the table lacks keeps its place with a value that is never filled.
void ForEachRow(ITable* table, const StringArray& columns,
                const std::function<void(const std::vector<Variant>&)>& visit, size_t step) {
  const std::string sentence = "The columns of a table cannot be read";
  const auto filter = CreateObject<IQueryFilter>(kQueryFilterClass);
  std::vector<int32_t> places;
  for (const String& column : columns) {
    places.push_back(FindField(table, column.c_str()));
    if (places.back() >= 0) Must(filter->AddSubField(ListedName(column).c_str()), sentence);
  }
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  Must(table->OpenCursor(filter.Get(), VARIANT_TRUE, cursor.Out()), sentence);
  // The same vector serves all rows, so visit must copy what it wants to keep.
  std::vector<Variant> values(columns.size());
  HRESULT hr = S_OK;
  for (size_t i = 0; (hr = cursor->NextRow(row.Out())) == S_OK; ++i) {
    if (i % step != 0) continue;
    for (size_t k = 0; k < places.size(); ++k) {
      if (places[k] >= 0) Must(row->GetValue(places[k], values[k].Out()), sentence);
    }
    visit(values);
  }
  // The loop also ends on a failure, which would otherwise look like the end of the table. By
  // then, visit has already had the rows before it.
  Must(hr, sentence);
}

void ForEachRow(ITable* table, const StringArray& columns,
                const std::function<void(const StringArray&)>& visit, size_t step) {
  StringArray texts(columns.size());
  const auto with_texts = [&](const std::vector<Variant>& values) {
    // Shapes and arrays arrive as empty texts, as TextIn has none for them. The texts are
    // overwritten by the next row.
    std::ranges::transform(values, texts.begin(), TextIn);
    visit(texts);
  };
  ForEachRow(table, columns, with_texts, step);
}

int64_t CountRows(ITable* table, const String& where) {
  const auto filter = CreateObject<IQueryFilter>(kQueryFilterClass);
  int32_t count = 0;
  Must(filter->PutWhere(where.c_str()), "The rows of a table cannot be counted");
  Must(table->CountRows(filter.Get(), &count), "The rows of a table cannot be counted");
  return count;
}

ComPtr<IWorkspace> OpenFile(const std::string& file) {
  ComPtr<IWorkspace> workspace;
  Must(CreateObject<IWorkspaceFactory>(kFileWorkspaceFactoryClass)
           ->OpenFromPath(ToWide(file).c_str(), 0, workspace.Out()),
       "The file " + Excerpt(file) + " cannot be opened as a GeoPackage");
  return workspace;
}

namespace {

// The tables that a file lists: those that it needs itself are not among them.
StringArray TablesOf(ITableStore* file, const std::string& path) {
  StringArray names;
  ComPtr<ITable> contents;
  Must(file->OpenTable(u"gpkg_contents", contents.Out()),
       "The tables of " + path + " cannot be listed");
  ForEachRow(contents.Get(), {u"table_name"},
             [&](const StringArray& name) { names.push_back(name[0]); });
  return names;
}

// While this object exists, the program may wait for a file that another one reads or writes: it says so when that
// takes long.
class WaitNotice {
 public:
  explicit WaitNotice(const std::string& file)
      : thread_([file](std::stop_token stop) {
          std::mutex mutex;
          std::unique_lock hold(mutex);
          std::condition_variable_any change;
          // The condition is never true, so a chance wake-up does not end the wait: only the three
          // seconds or the stop do. The destructor of the jthread asks for the stop and joins, so
          // a short operation ends at once and without a word.
          change.wait_for(hold, stop, std::chrono::seconds(3), [] { return false; });
          if (stop.stop_requested()) return;
          Warn("Still waiting for " + file + ": another program may be using it.");
        }) {}

 private:
  std::jthread thread_;
};

}  // namespace

ComPtr<ITable> OpenTable(const std::string& path) {
  const TablePath at(path);
  // Told before the library is asked, whose reason would be less plain than this sentence.
  if (!std::filesystem::exists(at.file)) throw Trouble("There is no file " + at.named);
  const auto file = OpenFile(at.file).As<ITableStore>();
  ComPtr<ITable> table;
  const HRESULT hr = file->OpenTable(ToWide(at.table).c_str(), table.Out());
  // A mistyped name is the likely cause, so the tables that are there are listed.
  if (hr == kTableNotFound) {
    const StringArray names = TablesOf(file.Get(), at.named);
    throw Trouble("The file " + at.named + " has no table " + Excerpt(at.table) +
                  (names.empty() ? "" : "; it has " + Joined(names)));
  }
  Must(hr, "The table " + path + " cannot be opened");
  return table;
}

NewTable::NewTable(const std::string& path) : path_(path) {
  const std::filesystem::path folder = std::filesystem::path(path_.named).parent_path();
  if (!folder.empty() && !std::filesystem::is_directory(folder)) {
    throw Trouble("There is no folder " + folder.string());
  }
  // Without a file there is no table that could be in the way; Create makes the file later.
  if (!std::filesystem::exists(path_.file)) {
    if (std::filesystem::is_symlink(path_.file)) {
      throw Trouble("The file " + path_.named + " is a link that leads nowhere: delete it");
    }
    return;
  }
  const WaitNotice notice(path_.named);
  ComPtr<ITable> old;
  const auto file = OpenFile(path_.named).As<ITableStore>();
  const HRESULT hr = file->OpenTable(ToWide(path_.table).c_str(), old.Out());
  if (Succeeded(hr)) {
    throw Trouble("The file " + path_.named + " already has a table " + Excerpt(path_.table) +
                  ": choose another name, or a new file");
  }
  // Only "not found" is the hoped-for answer. Any other failure leaves open whether the table
  // exists, so it must not pass for a free name.
  if (hr != kTableNotFound) Must(hr, "The table " + path + " cannot be opened");
  // Clears the error information of that expected failure, so that it is not taken for the reason
  // of a later one.
  SetErrorInfo(nullptr);
}

void NewTable::Create(IFields* fields) {
  std::error_code error;  // of one that is not there yet
  // On an error, the count is the largest number there is and would pass for more than one name.
  // The left side runs first, so the error is set when the right side looks at it.
  if (std::filesystem::hard_link_count(path_.file, error) > 1 && !error) {
    Print(path_.named +
          " has another name, too, perhaps in a backup, which gets the table with it");
  }
  const WaitNotice notice(path_.named);
  if (!std::filesystem::exists(path_.file)) {
    const HRESULT hr = CreateWorkspaceFile(ToWide(path_.named).c_str());
    // Only a file made by this very call may be deleted by the destructor. If another program made
    // it since the check above, the call may fail, but the file is there and gets the table.
    is_file_new_ = Succeeded(hr);
    const bool is_there = std::filesystem::exists(path_.file);  // by another host, too
    if (!is_there) Must(hr, "The file " + path_.named + " cannot be made");
    SetErrorInfo(nullptr);
  }
  TellFollowed(path_.named);
  const ComPtr<IWorkspace> file = OpenFile(path_.named);
  const std::string sentence =
      "The table " + Excerpt(path_.table) + " cannot be made in " + path_.named;
  session_ = file.As<IEditSession>();
  // From here to Keep, all changes belong to this session, including the table itself, so that the
  // destructor can take them back together.
  Must(session_->StartEditing(VARIANT_FALSE), sentence);
  Must(file.As<ITableStore>()->CreateTable(ToWide(path_.table).c_str(), fields, nullptr, nullptr,
                                           nullptr, table_.Out()),
       sentence);
}

void NewTable::Keep(ITrackCancel* tracker) {
  const WaitNotice notice(path_.named);
  const CancelScope scope(tracker, CancelScope::kEndsCommits);
  const std::string sentence =
      "The table " + Excerpt(path_.table) + " cannot be written into " + path_.named;
  const bool may_replace = AsPrivateAs::MayReplace(path_.file, FileRights(path_.file));
  // A refusal takes the form of a failed call, so that it is told like other reasons. It comes
  // before the commit, and the session is still there for the destructor to undo.
  Must(may_replace ? S_OK : E_ACCESSDENIED, sentence);
  // Begins as a failure, so that a cancel before the commit is told like one during it. A commit
  // that succeeds in spite of a late cancel counts: the table is there.
  HRESULT hr = E_ABORT;
  if (!CancelScope::IsCancelled()) hr = session_->StopEditing(VARIANT_TRUE);
  if (Failed(hr) && CancelScope::IsCancelled()) throw Trouble("Cancelled: no table was made");
  Must(hr, sentence);
  // Without a session the destructor does nothing. This must stay behind the check: if that
  // throws, the session remains and is rolled back.
  session_.Reset();
  TellClosed(path_.named);
}

// Runs while a Trouble is on its way, too, so failures are only tested here and not passed to
// Must: a second exception would end the program. After the rollback, a file that Create made is
// deleted if it lists no table.
NewTable::~NewTable() {
  if (!session_) return;
  session_->StopEditing(VARIANT_FALSE);
  if (!is_file_new_ || Failed(session_->StartEditing(VARIANT_FALSE))) return;
  // Now nobody else can write into it. By its list, nobody has.
  ComPtr<ITable> tables;
  int32_t count = 0;
  // A failure to open or to count keeps the file, as does a table that another program has put
  // into it meanwhile.
  if (Succeeded(session_.As<ITableStore>()->OpenTable(u"gpkg_contents", tables.Out())) &&
      Succeeded(tables->CountRows(nullptr, &count)) && count == 0) {
    DeleteFile(ToWide(path_.file));
  }
  session_->StopEditing(VARIANT_FALSE);
}

// ---- Locators ----------------------------------------------------------------------------------

LocatorPath::LocatorPath(const std::string& path) {
  Split(path, &folder, &name);
  // A bare "Town" means a locator in the current folder.
  if (folder.empty()) folder = ".";
  // Done before the test for an empty name, so that "loc/.loc" is refused as well.
  if (name.ends_with(".loc")) name.resize(name.size() - 4);  // as a shell completes it
  if (name.empty()) {
    throw Trouble("\"" + path + "\" names no locator: write its folder and its name, as in " +
                  "loc/Town");
  }
}

namespace {

ComPtr<ILocatorManager> Manager() {
  const auto manager = CreateObject<ILocatorManager>(kLocatorManagerClass);
  if (!manager) throw Trouble("The library has no locator manager");
  return manager;
}

}  // namespace

ComPtr<ILocatorWorkspace> OpenLocatorFolder(const std::string& folder) {
  // Tested before the general case, because a table file given where the locator belongs deserves
  // a better answer than "no folder".
  if (std::filesystem::is_regular_file(folder)) {
    throw Trouble(folder + " is a file, and locators lie in folders: the locator, such as " +
                  "loc/Town, stands in front of the tables");
  }
  if (!std::filesystem::is_directory(folder)) throw Trouble("There is no folder " + folder);
  ComPtr<ILocatorWorkspace> workspace;
  // The manager gets a full path without dots: in /data, "./loc" becomes "/data/loc". The messages
  // keep what the user typed.
  const std::string path = std::filesystem::absolute(folder).lexically_normal();
  Must(Manager()->GetLocatorWorkspaceFromPath(ToWide(path).c_str(), workspace.Out()),
       "The folder " + folder + " cannot be opened");
  return workspace;
}

ComPtr<ILocatorWorkspace> OpenDefaultLocators() {
  ComPtr<ILocatorWorkspace> workspace;
  Must(Manager()->GetLocatorWorkspace(nullptr, workspace.Out()),
       "The folder of the installed styles cannot be opened");
  return workspace;
}

ComPtr<ILocator> OpenLocator(const std::string& path) {
  const LocatorPath at(path);
  ComPtr<ILocator> locator;
  const HRESULT hr =
      OpenLocatorFolder(at.folder)->GetLocator(ToWide(at.name).c_str(), locator.Out());
  if (hr == kLocatorNotFound) {
    throw Trouble("The folder " + at.folder + " has no locator " + Excerpt(at.name));
  }
  Must(hr, "The locator " + path + " cannot be opened");
  // What is made of it has its names and texts.
  for (const char* file : {".loc", ".loc.xml"}) {
    AsPrivateAs::Add(at.folder + '/' + at.name + file);
  }
  return locator;
}

// Says no only on evidence: there must be a list of categories, and none in it may be called
// "Address". A locator that cannot tell its categories, or has an empty list, counts as one that
// knows streets.
bool KnowsStreets(const ComPtr<ILocator>& locator) {
  const auto reader = locator.As<ICategoryHierarchyReader>();
  ComPtr<IArray> categories;
  if (!reader || Failed(reader->GetCategoryHierarchy(categories.Out()))) return true;
  const std::vector<ComPtr<IPropertySet>> all = SetsIn(categories.Get());
  return all.empty() || std::ranges::any_of(all, [](const ComPtr<IPropertySet>& category) {
           return TextOf(category.Get(), u"name") == "Address";
         });
}

bool MakeFolder(const std::string& folder) {
  CheckName(folder);
  const std::filesystem::path above = std::filesystem::path(folder).parent_path();
  // Missing folders above are made first, from the top down. The answer concerns the last folder
  // alone: for "a/b/c" it tells whether "c" is new.
  if (!above.empty() && !std::filesystem::exists(above)) MakeFolder(above);
  const bool is_new = CreateFolder(ToWide(folder));
  // The call also fails where the folder already exists, which is no error here, even if another
  // program has just made it.
  if (!is_new && !std::filesystem::exists(folder)) {
    Must(HResultFromSystemError(LastError()), "The folder " + folder + " cannot be made");
  }
  return is_new;
}

NewLocatorFolder::NewLocatorFolder(const std::string& folder)
    : folder_(folder), is_new_(MakeFolder(folder)) {}

// Once the other constructor has finished, C++ runs the destructor even if this one throws. So a
// folder made for a locator that then cannot be opened or checked is removed again.
NewLocatorFolder::NewLocatorFolder(const LocatorPath& path) : NewLocatorFolder(path.folder) {
  workspace_ = OpenLocatorFolder(folder_);
  // The commands below name the folder that a link leads to, so that files are moved or deleted
  // there.
  const std::string folder = TellFollowed(folder_);
  ComPtr<ILocatorName> name;
  // A folder made a moment ago is not searched.
  if (!is_new_ && Succeeded(workspace_->GetLocatorName(ToWide(path.name).c_str(), name.Out()))) {
    BString text;
    name->GetName(text.Out());
    const std::string stored = ToUtf8(text);  // letter case aside, the same
    const std::string sentence = "The folder " + folder_ + " already has a locator " +
                                 Excerpt(stored) + ": choose another name";
    // The files of an index may be moved; those of a composite name places beside them.
    if (std::filesystem::exists(folder_ + '/' + stored + ".lox")) {
      throw Trouble(
          sentence +
              ". For new data, make it in another folder, and then move it over this one, which "
              "answers until then",
          "mv OTHER/" + ForShell(stored) + ".* " + ForShell(folder + '/'));
    }
    throw Trouble(sentence + ". If nobody needs that locator, this deletes it",
                  "rm " + ForShell(folder + '/' + stored + ".loc"));
  }
  SetErrorInfo(nullptr);
}

NewLocatorFolder::~NewLocatorFolder() {
  // Let go first, so that nothing of this object still uses the folder when it is removed.
  workspace_.Reset();
  if (is_new_) RemoveFolder(ToWide(folder_));  // one that holds something else by now stays
}

// ---- Values ------------------------------------------------------------------------------------

String TextIn(const Variant& value) {
  // Objects, such as shapes, and arrays have no text of their own and give an empty one.
  return value.Kind() == VT_UNKNOWN || (value.Kind() & VT_ARRAY) ? String() : ToText(value);
}

std::string TextOf(IPropertySet* set, const char16_t* name) {
  Variant value;
  // A missing set, a missing property and one of blanks alone all give the same empty text, so
  // callers cannot tell them apart.
  return set && set->GetProperty(name, value.Out()) == S_OK ? ToUtf8(Trim(TextIn(value))) : "";
}

std::vector<ComPtr<IPropertySet>> SetsIn(IArray* array) {
  std::vector<ComPtr<IPropertySet>> sets(CountOf(array));
  for (size_t i = 0; i < sets.size(); ++i) {
    ComPtr<IUnknown> set;
    array->Element(static_cast<int32_t>(i), set.Out());
    // An element that is no property set leaves an empty pointer, so the places match those of the
    // array. TextOf accepts such a pointer.
    sets[i] = set.As<IPropertySet>();
  }
  return sets;
}

bool IsIn(const StringArray& texts, std::u16string_view text) {
  return std::ranges::any_of(texts,
                             [&](const String& each) { return CompareNoCase(each, text) == 0; });
}

// Takes one text or an array of texts; a value of another type gives an empty list.
StringArray TextsOf(const VARIANT& value) {
  StringArray texts;
  if (value.vt == VT_BSTR) {
    texts.emplace_back(ViewOf(value.bstrVal));
  } else if (value.vt == (VT_ARRAY | VT_BSTR) && value.parray) {
    for (uint32_t i = 0; i < SafeArrayCount(value.parray); ++i) {
      Variant text;
      // An element that cannot be read is left out, so the list may be shorter than the array and
      // its places may differ.
      if (Succeeded(SafeArrayGetElement(value.parray, i, text.Out()))) {
        texts.push_back(ToText(text));
      }
    }
  }
  return texts;
}

}  // namespace Host
