// The way from the command line to the library: its classes, its messages, its files.
//
//   LoadLibrary();
//   ComPtr<ILocator> locator = OpenLocator("loc/Town");    // throws a Trouble
#ifndef HOST_LIBRARY_H_
#define HOST_LIBRARY_H_

#include <algorithm>
#include <functional>
#include <stdexcept>
#include <string>
#include <vector>

#include "interfaces/locators/locator.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/data/arrays.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"
#include "platform/data/tables.h"
#include "platform/data/workspace.h"
#include "platform/system/files.h"

namespace Host {

using namespace Vrel;

// ---- What the user reads -----------------------------------------------------------------------
//
// All of it is printed line by line. Names, addresses and other texts in it come from files of others: they stand there
// as an Excerpt, and neither begin a new line, where they could look like advice of ours, nor hold what a terminal obeys. There a long
// sentence goes on behind eight blanks. No sentence has more than two blanks in a row, which could fill a line where
// another program shows the output. Long texts still can there: it breaks lines anywhere.

// With blanks for all that nobody sees or that a terminal obeys, none at the beginning and no more than two in a row.
std::string Plain(const std::string& text);
// How many columns of a terminal a text takes at most: letters that keyboards lack may take two.
inline size_t ColumnsOf(std::u16string_view text) {
  return text.size() + std::ranges::count_if(text, [](char16_t each) { return each >= 0x80; });
}

// A command to copy, or a part of one. Only what this program says itself stands there as it is written. Any other text
// has to be an argument first, in quotes where a shell would read more than a text in it: see ForShell.
class Command {
 public:
  Command() = default;
  template <size_t size>
  Command(const char (&own)[size]) : text_(own) {}
  const std::string& Text() const { return text_; }
  friend Command operator+(Command begin, const Command& rest) {
    begin.text_ += rest.text_;
    return begin;
  }

 private:
  friend Command Quoted(const std::string& text);
  explicit Command(std::string argument) : text_(std::move(argument)) {}

  std::string text_;
};

// A command stands below its sentence, which has no end then.
void Print(const std::string& sentence, const Command& command = {});
// The same for what is said of the sentence before. It begins with words of ours, behind two blanks like a command.
void PrintBelow(const std::string& sentence, const Command& command = {});
// The same on the error stream, also while work goes on.
void Warn(const std::string& sentence, const Command& command = {});

struct Remark {
  std::string sentence;
  Command command = {};
};
inline Remark operator+(const std::string& begin, const Remark& rest) {
  return {begin + rest.sentence, rest.command};
}
inline void Print(const Remark& remark) { Print(remark.sentence, remark.command); }
inline void PrintBelow(const Remark& remark) { PrintBelow(remark.sentence, remark.command); }

// What went wrong.
struct Trouble : std::runtime_error {
  explicit Trouble(const std::string& sentence, const Command& that_mends_it = {})
      : runtime_error(sentence), command(that_mends_it) {}
  explicit Trouble(const Remark& remark) : Trouble(remark.sentence, remark.command) {}
  Command command;
};

// The whole of a program. An exception becomes its last sentence and the status 2.
int RunProgram(int (*run)(int, char**), int count, char** arguments);

// "1 row has", "2 rows have": a number with what it counts.
std::string Counted(int64_t count, const char* one, const char* several);

// Throws for a failed status code: the sentence, and what the library says about the reason.
void Must(HRESULT hr, const std::string& sentence);

// Where this program finds vrelplatform, too. Returns its handle.
void* LoadLibrary();

// An argument as the user has to write it in a shell.
Command Quoted(const std::string& text);
// A name as it stands in a command that is printed to be copied. Somebody else may have made it so that it fills
// lines of the terminal, which look like commands of ours: such a one is NAME there, which the user fills in.
std::string InCommand(const std::string& name);
inline Command ForShell(const std::string& name) { return Quoted(InCommand(name)); }
// As GDAL's commands begin. With SpatiaLite, tables of a GeoPackage can be any files of the user. And a file may name a
// server that describes its coordinate system: GDAL reaches none this way.
inline constexpr char kOgr2ogr[] =
    "GDAL_HTTP_PROXY=none: GDAL_HTTPS_PROXY=none: PROJ_NETWORK=OFF no_proxy= NO_PROXY= ogr2ogr "
    "--config SPATIALITE_LOAD NO ";
// A file as GDAL's commands name it, with its kind. Where GDAL guesses that, some files make it read others and ask
// servers. One with a colon or marks in its name may mean another to it, and has to be renamed. So has "town.gpkg" where
// an archive has brought a file "GPKG:town.gpkg", which GDAL would read.
Command ForGdal(const std::string& file, const std::string& kind = "GPKG:");
// The path, or where links on the way lead, which is printed: out of an archive they may lead to any file of the user,
// who has to see which one is read, changed or deleted.
std::string TellFollowed(const std::string& path);
// Says of which closed folders a new file was made that some may read who do not get there. Others may have given such a
// folder the name that the user reads, or have sent a locator that asks those there.
void TellClosed(const std::string& made);
// A command that makes a file, whose path stands between its two parts. In a shared folder somebody else may put a
// link there before the user copies the command, or read what it writes. So the file lies in a new folder, which the
// command makes and nobody else gets into: at home where others could exchange it. It is closed itself where an
// AsPrivateAs wants that: it will be read, too.
Command CommandToMake(const std::string& file, const Command& begin, const Command& end = {});
// The one by which GDAL makes a CSV file for "load", with the places in degrees. `options` are more of ogr2ogr's.
Command CommandForCsv(const std::string& name, const Command& source, const Command& options = {});
// A command of this program as the user has to write it.
Command CommandLine(const std::vector<std::string>& arguments);

// "town.gpkg/streets": the table "streets" of the file "town.gpkg", or of that to which links on the way lead.
struct TablePath {
  explicit TablePath(const std::string& path);
  std::string Text() const { return named + '/' + table; }
  std::string named, table;  // as the user writes them: only he chooses what stands in sentences
  std::string file;          // where links lead, which their makers have named
};
ComPtr<IWorkspace> OpenFile(const std::string& file);
ComPtr<ITable> OpenTable(const std::string& path);

// Visits these columns row by row; a missing one is empty. With a step each so many.
void ForEachRow(ITable* table, const StringArray& columns,
                const std::function<void(const std::vector<Variant>&)>& visit, size_t step = 1);
void ForEachRow(ITable* table, const StringArray& columns,
                const std::function<void(const StringArray&)>& visit, size_t step = 1);
int64_t CountRows(ITable* table, const String& where = {});  // an SQL condition

// A new table in a file, which is made when it is missing. Others see it when it is kept, with all its rows:
// of a work that fails or is killed none stays. One that fails also deletes the file that was made for it. Until then
// nobody else can write into the file.
class NewTable {
 public:
  explicit NewTable(const std::string& path);  // one that exists is refused; nothing is made yet
  ~NewTable();
  void Create(IFields* fields);
  // Throws when the user has cancelled, also while others who read the file are waited for.
  void Keep(ITrackCancel* tracker);
  ITable* operator->() const { return table_.Get(); }
  ITable* Get() const { return table_.Get(); }

 private:
  const TablePath path_;
  bool is_file_new_ = false;
  ComPtr<IEditSession> session_;  // while the table is neither kept nor gone
  ComPtr<ITable> table_;
};

// "loc/Town": the locator "Town" of the folder "loc".
struct LocatorPath {
  explicit LocatorPath(const std::string& path);
  std::string folder, name;
};
ComPtr<ILocatorWorkspace> OpenLocatorFolder(const std::string& folder);
ComPtr<ILocatorWorkspace> OpenDefaultLocators();  // those and the styles of the installation
ComPtr<ILocator> OpenLocator(const std::string& path);
// Whether a locator answers with houses or streets, not only with the places of codes or towns.
bool KnowsStreets(const ComPtr<ILocator>& locator);

// Makes a folder, or answers false when it is there.
bool MakeFolder(const std::string& folder);

// A folder for a new locator. A folder that was made for it goes again unless it is kept.
class NewLocatorFolder {
 public:
  explicit NewLocatorFolder(const LocatorPath& path);  // a locator that exists is refused
  ~NewLocatorFolder();
  ILocatorWorkspace* operator->() const { return workspace_.Get(); }
  void Keep() { is_new_ = false; }

 private:
  explicit NewLocatorFolder(const std::string& folder);

  const std::string folder_;
  bool is_new_;
  ComPtr<ILocatorWorkspace> workspace_;
};

// The text of a value, empty for one that has none, such as a picture.
String TextIn(const Variant& value);
// The text of a property without blanks around it, empty without one.
std::string TextOf(IPropertySet* set, const char16_t* name);
// The answers or other property sets that an array holds.
std::vector<ComPtr<IPropertySet>> SetsIn(IArray* array);
// The texts that a variant holds: none, one or an array.
StringArray TextsOf(const VARIANT& value);
// Adds a text to a list such as "a, b".
template <class Text>
void Append(Text* list, const Text& text, const typename Text::value_type* between) {
  if (!list->empty()) *list += between;
  *list += text;
}
// Whether a text is in a list, letter case aside.
bool IsIn(const StringArray& texts, std::u16string_view text);
// Several texts for a sentence, each as an Excerpt: not for conditions or commands. People copy names from there with their
// marks, in which a shell runs what `…` and $(…) hold.
inline std::string Joined(const StringArray& texts, const char16_t* between = u", ") {
  std::string all = ToUtf8(Excerpt(texts, between));
  std::erase_if(all, [](char unit) { return unit == '`' || unit == '$'; });
  return all;
}

// Visits each field: visit(IField*, name, type).
template <class Visit>
void ForEachField(IFields* fields, Visit visit) {
  int32_t count = 0;
  fields->GetCount(&count);
  for (int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString name;
    int32_t type = 0;
    fields->GetField(i, field.Out());
    field->GetName(name.Out());
    field->GetType(&type);
    visit(field.Get(), name.Str(), type);
  }
}
template <class Visit>
void ForEachField(ITable* table, Visit visit) {
  ComPtr<IFields> fields;
  Must(table->get_Fields(fields.Out()), "The columns of a table cannot be read");
  ForEachField(fields.Get(), visit);
}

}  // namespace Host

#endif  // HOST_LIBRARY_H_
