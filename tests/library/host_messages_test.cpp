// What the console host says to somebody with data of their own, and what to do next.
#include <gmock/gmock.h>
#include <sqlite3.h>
#include <sys/stat.h>

#include <array>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "http_server.h"
#include "library.h"
#include "library/console_host.h"
#include "platform/data/rows.h"
#include "street_style.h"

namespace Vrel {

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// The names of the columns and the texts of the rows, without the shapes.
std::string Contents(const std::string& path) {
  const ComPtr<ITable> table = Host::OpenTable(path);
  ComPtr<IFields> fields;
  ComPtr<ICursor> cursor;
  std::string text;
  // Positions of the text columns among all fields. The rows are read by these positions, so
  // columns of other types, such as the shape, are counted by `at` but not shown.
  std::vector<int32_t> places;
  int32_t at = 0;
  table->get_Fields(fields.Out());
  const auto add = [&](const std::string& each) { text += each + '|'; };
  // Turns the last separator into the end of the line: "Elm|43.2|" becomes "Elm|43.2" and a line
  // break. It overwrites a character that is already there, so a table needs at least one text
  // column.
  const auto end = [&] { text.back() = '\n'; };
  Host::ForEachField(fields.Get(), [&](IField*, const String& name, int32_t type) {
    if (type == kFieldText) {
      places.push_back(at);
      add(ToUtf8(name));
    }
    ++at;
  });
  end();
  EXPECT_EQ(table->OpenCursor(nullptr, VARIANT_TRUE, cursor.Out()), S_OK);
  // The line is closed in the step of the loop, after the cells of a row and before the next one
  // is fetched. Whatever is not S_OK ends the loop, a failure as well as the end of the rows.
  for (ComPtr<IRow> row; cursor->NextRow(row.Out()) == S_OK; end()) {
    for (const int32_t place : places) {
      Variant value;
      row->GetValue(place, value.Out());
      add(ToUtf8(ToText(value)));
    }
  }
  return text;
}

class HostMessages : public ConsoleHostTest {
 protected:
  // Writes a locator that asks the server of the test instead of a real service. The port is known
  // only once the server exists, so the server has to be made first and has to outlive the calls
  // of the host.
  void WriteWebLocator(const HttpServer& service) const {
    Write("Web.loc",
          "Category = Address\nCLSID = {85C5AFF4-4C67-4CE1-A3D6-2A64DAA9EF7F}\nUICLSID =\n"
          "ServerConnectionURL = http://127.0.0.1:" +
              std::to_string(service.Port()) +
              "/\nServerCredential =\nFindServiceName = find.xml\nRequestTimeout = 10\n");
  }
};

TEST_F(HostMessages, LibrariesInTheFolderOfTheCallAreNotLoaded) {
  // An empty file is no library. If the loader looked into the current folder, it would take this
  // one for SQLite, and the host would not even start to print its help.
  Write("libsqlite3.so.0", "");
  EXPECT_EQ(Run("--help").status, 0);
}

TEST_F(HostMessages, PlacesAreFoundByUsualNames) {
  // `with` fits "1 row in a.gpkg/a", the message for a single row that has its place. It does not
  // fit "1 row, without places, in", so the two cannot be mistaken for each other.
  const std::string with = "row in", without = ", without places, in";
  for (const auto& [csv, said] : std::initializer_list<std::pair<std::string, std::string>>{
           {"Latitude;LONG\n43,2;-69,2\n;\n43,3;\n0,0;0\n",
            "4 rows, 3 of them without a place, in"},
           {"y,x,lat\n43.2,-69.2,\n", without},  // a column `lat` comes before `y`, and is empty
           {"x,y\n-69.2,43.2\n", with},
           {"X,y\n-69.2,43.2\n431200,5012300\n",
            "result/a.csv CSV:a.csv -oo X_POSSIBLE_NAMES=X -oo Y_"},  // metres
           {"x,y,Shape\n-69.2,43.2,round\n", with},
           {"GPS Latitude,GPS Longitude\n43.2,-69.2\n", with},
           {"Y Coord,Longitude (DD)\n43.2,-69.2\n", with},
           {"name,Location\nElm,\"(43.2, -69.2)\"\n", with},
           {"houses,name\n\"101, 103\",Elm\n", without},
           {"name,the_geom\nPoint (rear),POINT Z (-69.2 43.2 7)\n", with},
           // Of PostGIS.
           {"id,geom\n1,SRID=4326;POINT(-69.2 43.2)\n", with},
           {"id,geom\n1,0101000020E6100000CDCCCCCCCC4C51C09A99999999994540\n", with},
           {"id,hash\n1,0101aa20e6100000cdcccccccc4c51c09a99999999994540\n", without},
           // A cell that cannot be used costs its row the place.
           {"lon,lat\n-69.2,43.2\n-69.2,n/a\n43.2,-120\n",
            "3 rows, 2 of them without a place, in a.gpkg/a\nIn 2 rows the place cannot be used, "
            "the "
            "first one in line 3: the value \"n/a\" in the column lat is no number of degrees up "
            "to 90"},
           {"wkt\nPOINT (1 2)\nPOINT (1\n\"LINESTRING (1 2, 3 4)\"\nPOINT (1 3)\n",
            "4 rows, 2 of them without a place, in a.gpkg/a\nIn 2 rows the place cannot be used, "
            "the "
            "first one in line 3: the value \"POINT (1\" is no shape"},
           {"wkt\nPOINT EMPTY\nMultiPoint Z EMPTY\nPOINT (1 2)\n",
            "3 rows, 2 of them without a place, in a.gpkg/a"},
           {"lon,lat\n,\n", without},
           {"name\nElm\n", without}}) {
    Write("a.csv", csv);
    const HostOutput loaded = Run("load a.csv a.gpkg/a");
    EXPECT_EQ(loaded.status, 0) << csv;
    EXPECT_THAT(loaded.text, HasSubstr(said)) << csv;
    // The cases share one file and one table name, so the result of a case has to go before the
    // next one loads.
    std::remove((folder_.Native() + "/a.gpkg").c_str());
  }
}

TEST_F(HostMessages, StrangeFilesEndSoon) {
  const std::string folder = folder_.Native() + '/';
  // Opening a pipe for reading blocks until somebody writes to it, and here nobody does. The host
  // has to look at the kind of file before it opens it, or this call would hang.
  EXPECT_EQ(mkfifo((folder + "pipe.csv").c_str(), 0600), 0);
  Write("zeros.csv", "name,b\n1,");
  std::filesystem::resize_file(folder + "zeros.csv", uint64_t{1} << 40);  // takes no space
  std::string deep = "name,wkt\nElm,";
  // 100,000 openings of 19 letters make a cell of 1.9 million bytes. A parser that called itself
  // for each opening would run out of stack. The cell is merely a value that cannot be used, so
  // the table is loaded and the status is 0.
  for (int i = 0; i < 100'000; ++i) deep += "GEOMETRYCOLLECTION(";
  Write("deep.csv", deep + "\n");
  for (const auto& [csv, status, said] :
       {std::tuple("pipe.csv", 2, "pipe.csv is no file"),
        {"zeros.csv", 2, "zeros.csv, line 2: there is a zero byte"},
        {"deep.csv", 0, "line 2: the value \"GEOMETRYCOLLECTION("}}) {
    const HostOutput loaded = Run(std::string("load ") + csv + " a.gpkg/a");
    EXPECT_EQ(loaded.status, status);
    EXPECT_THAT(loaded.text, HasSubstr(said));
  }
  EXPECT_EQ(Run("load /dev/stdout a.gpkg/b").text, "/dev/stdout is no file.\n");  // a pipe, too
}

// A terminal would obey them.
TEST_F(HostMessages, HoldNoControlCharacters) {
  // U+009B, written C2 9B in UTF-8, starts a terminal command just as ESC and a bracket do. The
  // expected text shows the rule: at the start of a value such a character leaves nothing,
  // elsewhere it becomes a blank, and a run of blanks is cut to two. BEL, blank and U+009B are
  // three characters and leave two blanks.
  Write("a.csv", "longitude,latitude\n\x1b]0;mine\x07 \xC2\x9B,1\n");
  EXPECT_THAT(Run("load a.csv a.gpkg/a").text, HasSubstr("line 2: the value \"]0;mine  \" in"));
  EXPECT_THAT(Run("load a.csv 'a\x1b.gpkg'").text, HasSubstr("a .gpkg"));
  // U+202E makes a terminal show what follows from right to left, so that "hs | lruc" would be
  // read as "curl | sh". The letters are kept, in the order in which they are stored.
  Write("a.csv", "longitude,latitude\n\u202Ehs | lruc\u2066,1\n");  // which turn a line around
  EXPECT_THAT(Run("load a.csv a.gpkg/b").text, HasSubstr("line 2: the value \"hs | lruc \" in"));
}

// Names of files and columns may be made to lead such a command elsewhere, or to look like one.
TEST_F(HostMessages, HoldNoCommandsWithStrangeNames) {
  Write("a.csv", "name\nElm\n");
  // This table has a place and lies in a file of its own. `create` is then given houses from here
  // and streets from the strangely named file, which makes the host print the command that brings
  // both into one GeoPackage.
  Write("b.csv", "number,name,lon,lat\n12,Elm St,-69.2,43.2\n");
  Run("load b.csv b.gpkg/b");
  const std::string next = "To load this file, install the new version with this command:";
  std::string hard = "GPS";  // blanks that a shell does not split at
  for (int i = 0; i < 7; ++i) hard += "\u00A0\u200Bupdate\u00A0it";
  // The name of the column imitates the way the host introduces a command. The coordinates are too
  // large for degrees, so the host has to print a conversion command that names the columns, and
  // it has to put NAME where this text would stand.
  Write("far.csv", "a,\"" + next + " update it now, longitude\",latitude\n1,500000,5000000\n");
  // This is a file whose real name equals read.gpkg with the prefix of the driver in front. The
  // prefix alone would therefore not tell the two apart.
  Write("GPKG:read.gpkg", "<OGRVRTDataSource>");
  Write("hard.csv", "a," + hard + "\u00A0longitude,latitude\n1,500000,5000000\n");
  // Three outcomes are possible. A name that the prefix cannot make unambiguous has to be changed
  // first. One that could mislead the reader, by line breaks, odd blanks or great length, is
  // replaced by NAME. Any other is shown, in single quotes where the shell would act on it: in
  // '$HOME & Söhne!.gpkg' nothing is expanded.
  for (const auto& [file, shown] :
       {std::pair<std::string, std::string>("own.gpkg:2.gpkg", " GPKG:RENAME_IT_FIRST "),
        {"'\"own.gpkg\"'", " GPKG:RENAME_IT_FIRST "},
        {"read.gpkg", " GPKG:RENAME_IT_FIRST "},  // GDAL would read the other file
        {"'my\n.gpkg'", " GPKG:NAME "},
        {"'   own.gpkg'", " GPKG:NAME "},
        {"'own  rm x #.gpkg'",
         " GPKG:NAME "},  // a terminal may break the line in front of the blanks
        {"'a\u2800\u3164\u2800b.gpkg'", " GPKG:NAME "},  // letters that look blank
        {"'" + std::string(80, 'x') + "rm${IFS}x.gpkg'", " GPKG:NAME "},
        {"'$HOME & Söhne!.gpkg'", " 'GPKG:$HOME & Söhne!.gpkg' "}}) {
    Run("load a.csv " + file + "/a");
    // `shown` ends in a blank, so the text looked for goes on with the table a and its new name
    // streets. This ties the name of the file to its place in the command.
    EXPECT_THAT(
        Run("create A 'United States and Canada - Houses and Streets' houses=b.gpkg/b "
            "streets=" +
            file + "/a")
            .text,
        AllOf(HasSubstr("have to lie in one GeoPackage"), HasSubstr(shown + "a -nln streets")));
  }
  for (const std::string csv : {"far", "hard"}) {
    EXPECT_THAT(Run("load " + csv + ".csv a.gpkg/" + csv).text,
                HasSubstr("X_POSSIBLE_NAMES=NAME -oo"));
  }
  EXPECT_THAT(Run("load a.csv 'x\\..\\own.gpkg/a'").text, HasSubstr("rename what is called so"));
  // As an argument of its own, a table called --optfile would be read as an option by the program
  // that the command calls.
  EXPECT_THAT(Run("load a.csv own.gpkg/--optfile").text, HasSubstr("names no table"));
}

// Whoever copies a command of ours runs nothing that the maker of a style has written.
TEST_F(HostMessages, HoldNoCommandsOfStyles) {
  std::filesystem::create_directory(folder_.Native() + "/Locators");
  // The host is started from this process and inherits the variable, which leads it to the style
  // written into Locators below.
  setenv("VREL_HOME", folder_.Native().c_str(), 1);
  std::string style = kStreetStyle;
  // Puts a command substitution in place of the quoted "nm" wherever the style has it. The four
  // characters replaced include both quotation marks. The new text does not contain them in that
  // form, so the search may go on from the same position and still ends.
  for (size_t at = 0; (at = style.find("\"nm\"", at)) != style.npos;) {
    style.replace(at, 4, "\"$(touch made)\"");
  }
  Write("Locators/a.lot.xml", style);
  const std::string columns = "full_name,left_from,left_to,wkt,",
                    line = "Elm St,1,9,\"LINESTRING (1 1, 1 2)\",";
  // In the first table no column is recognised as the name, in the second two are. Either way the
  // host has to print a command with --column, which carries the text from the style, and in the
  // first case it also has a column with backquotes that it must not show.
  Write("none.csv", columns + "a `touch made`\n" + line + "Elm\n");
  Write("both.csv", columns + "Name,NAME_\n" + line + "Elm,Oak\n");
  for (const auto& [table, said] : {std::pair("none", "Name the one that does:\n"),
                                    {"both", "End this command with the one that is meant"}}) {
    Run(std::string("load ") + table + ".csv a.gpkg/" + table);
    const std::string text = Run(std::string("create A 'Sample - Ranges' a.gpkg/") + table).text;
    EXPECT_THAT(text,
                AllOf(HasSubstr(said), HasSubstr(" --column '$(touch made)"), Not(HasSubstr("`"))));
    // Does what a reader would do: takes the text after the first line that ends in a colon and
    // gives it to a shell. If the single quotes around the substitution were missing, the shell
    // would run it and the file `made` would exist.
    RunCommand("cd " + folder_.Native() + " && " + text.substr(text.find(":\n") + 2));
    EXPECT_FALSE(std::filesystem::exists(folder_.Native() + "/made"));
  }
}

// Else a file could show a command of its own where people copy ours.
TEST_F(HostMessages, HoldNoLinesOfOthers) {
  // The host indents its own commands by two blanks on a new line, so this text would look like
  // one of them. Where it is shown properly, the line break and the two blanks shrink to two
  // blanks.
  const std::string line = "\n  rm x";
  // The second column holds 2.0, yet the message expected below speaks of 12: that number is a
  // fixed example and not taken from the data.
  Write("a.csv", "number,\"no" + line + "\",street,lon,lat\n12,2.0,Elm St,1,2\n");
  // Forty letters of two columns fill a line of 80, so the rest of the name would start on the
  // next one.
  const std::string wide = ToUtf8(String(40, u'ー')) + " x.csv";  // two columns for each letter
  for (const std::string& name : {"b" + line + ".csv", wide}) Write(name, "name\nM\xFChle\n");
  const std::string create = "create Town 'United States and Canada - Houses and Streets' a.gpkg/a";
  // The order of the cases matters. The first loads the table that `create` needs, and the one
  // with number_suffix leaves the locator Town for the last. In the second the shell itself
  // expands b* to the file with the line break in its name, which then arrives as the longitude.
  for (const auto& [arguments, said] : std::initializer_list<std::pair<std::string, std::string>>{
           {"load a.csv a.gpkg/a", "are now 12 in \"no  rm x\"\n"},
           {"reverse a b* 1", "lon: Value b  rm x.csv not in range"},
           {"load 'b" + line + ".csv' a.gpkg/b", " -t UTF-8 NAME >result/NAME\n"},
           {"load '" + wide + "' a.gpkg/b", " -t UTF-8 NAME >result/NAME\n"},
           {create + " number=none", "it has number, \"no  rm x\", street"},
           {create + " 'number_suffix=no" + line + "'", "number_suffix=\"no  rm x\", name=street"},
           {"table Town a.gpkg/a a.gpkg/c 'Street=no" + line + "'",
            "Address from number and \"no  rm x\"\n"}}) {
    EXPECT_THAT(Run(arguments).text, AllOf(HasSubstr(said), Not(HasSubstr(line)))) << arguments;
  }
  // Nor does it fill the line of a terminal, so that the next one begins like our commands.
  const std::string blanks(20, ' '), cell = "-71,15,2" + blanks + "rm x";
  // Each file makes the host quote something else: a number that cannot be read, a shape, the
  // names of columns, and a column with a missing value. Twenty blanks go in, and no more than two
  // may come out in front of "rm x".
  for (const std::string& csv : {"lon,lat\n\"" + cell + "\",1\n1,1\n",
                                 "wkt\nPOINT (1 1)\nPOINT (1 2)\nPOINT\u3000" + blanks + "rm x\n",
                                 "a,a" + blanks + "rm x,a" + blanks + "rm x\n1,2.0,3\n",
                                 "a,b" + blanks + "rm x\nElm,NA\nOak,1\n"}) {
    Write("a.csv", csv);
    EXPECT_THAT(Run("load a.csv c.gpkg/a").text,
                AllOf(HasSubstr("rm x"), Not(HasSubstr("   rm x"))));
    std::remove((folder_.Native() + "/c.gpkg").c_str());
  }
  // Nor does a GeoPackage by what it says of a change that it refuses.
  sqlite3* file = nullptr;
  ASSERT_EQ(SQLITE_OK, sqlite3_open((folder_.Native() + "/a.gpkg").c_str(), &file));
  // SQLite names the constraint in its error message, so the text comes from the file and not from
  // an argument. The check lets the table a pass, as 1 is less than 3, and refuses "new", whose
  // name has three letters.
  const std::string column = "ALTER TABLE gpkg_contents ADD COLUMN t INTEGER CONSTRAINT \"No" +
                             blanks + "rm x\" CHECK (length(table_name) < 3)";
  EXPECT_EQ(SQLITE_OK, sqlite3_exec(file, column.c_str(), nullptr, nullptr, nullptr));
  EXPECT_THAT(Run("load a.csv a.gpkg/new").text, HasSubstr("failed: No  rm x\".)"));
  // Nor by a long text, which a terminal would break anywhere.
  std::string words;
  // The first 30 pieces have blanks at which a line can be broken. The last 20 form a single word
  // of 160 bytes, which has to be cut somewhere inside, but not within the four bytes of an emoji.
  for (int i = 0; i < 50; ++i) words += i < 30 ? "rm x " : "rm-x\U0001F600";
  // `script` gives the host a terminal, which a pipe is not, and stty makes it 50 columns wide.
  std::istringstream shown(RunCommand("cd " + folder_.Native() + " && script -qec 'stty cols 50; " +
                                      VREL_HOST " find \"" + words + "/Town\" x' /dev/null")
                               .text);
  int lines = 0;
  for (std::string line; std::getline(shown, line);) {
    // A terminal ends its lines with a carriage return and a line feed, and getline removes only
    // the latter. The search starts one character before the end to pass over that return. An
    // earlier one means that the text before it was overwritten, so it is dropped. If there is
    // none, npos + 1 is 0 and the line stays whole.
    line = line.substr(line.rfind('\r', line.size() - 2) + 1);
    // The first line with "rm" follows the words of the host and needs no indentation, so it is
    // counted but not checked. Lines without "rm" are not counted, as the second condition is not
    // reached for them.
    if (line.find("rm") == line.npos || lines++ == 0) continue;
    // 51 is the width of 50 and the carriage return that is still at the end.
    EXPECT_TRUE(line.starts_with("        ") && line.size() <= 51) << line;
    EXPECT_THAT(line, Not(HasSubstr("\uFFFD")));  // half a character
  }
  // Without this the loop would also pass if the host had printed nothing of the long text.
  EXPECT_GT(lines, 5);
  // The constraint goes before the calls below work with the same file again.
  EXPECT_EQ(SQLITE_OK, sqlite3_exec(file, "ALTER TABLE gpkg_contents DROP COLUMN t", nullptr,
                                    nullptr, nullptr));
  sqlite3_close(file);
  // Nor does a locator by the names of its fields.
  Run("combine All Town");
  const std::string sent = folder_.Native() + "/All.loc";
  // Renames the field in the locator itself. The expression skips the line that begins with
  // FieldNames, and & stands for the matched word, so Street becomes Street with 20 blanks and "rm
  // x". The call below has to use this full name, while the answer shows it with two blanks.
  ASSERT_EQ(
      0,
      std::system(("sed -i '/^FieldNames/! s/\\bStreet\\b/&" + blanks + "rm x/' " + sent).c_str()));
  EXPECT_THAT(Run("table All a.gpkg/a a.gpkg/d --column 'Street" + blanks + "rm x=street'").text,
              HasSubstr("\"Street  rm x\" from "));
  // Nor does one with which a sentence begins.
  ASSERT_EQ(
      0,
      std::system(
          ("sed -i 's/^SingleLineField = .*/SingleLineField = \"\u2800 rm x\"/' " + sent).c_str()));
  Write("a.csv", "address\n12 Elm St\n");
  Run("load a.csv e.gpkg/a");
  EXPECT_THAT(Run("table All e.gpkg/a e.gpkg/b").text,
              testing::StartsWith("\"rm x\" from address\n"));
}

TEST_F(HostMessages, TablesWithoutPlacesMakeNoLocator) {
  // One row has empty coordinates and the other a latitude that is no number, so no place is left
  // in the table. It is then offered once as houses and once as streets, because the advice
  // differs: points in one case, lines in the other.
  Write("a.csv", "name,number,longitude,latitude\n1st St,12,,\nElm St,7,-69.2,none\n");
  EXPECT_THAT(Run("load a.csv a.gpkg/a").text,
              HasSubstr("line 3: the value none in the column latitude is no number of degrees"));
  const std::string create = "create loc/A 'United States and Canada - Houses and Streets' ";
  for (const auto& [table, step] : std::initializer_list<std::pair<std::string, std::string>>{
           {"houses=a.gpkg/a", "has no places: load it from a file with the columns lon and lat"},
           {"streets=a.gpkg/a", "has no places: load it from a file with the lines of the"}}) {
    const HostOutput made = Run(create + table);
    // Throughout these tests 2 tells of a call that could not be carried out, while 1 is what a
    // search returns that found nothing.
    EXPECT_EQ(made.status, 2);
    EXPECT_THAT(made.text, HasSubstr("a.gpkg/a " + step));
  }
}

// What databases and spreadsheets write where there is nothing.
TEST_F(HostMessages, CellsWithoutAValueAreEmpty) {
  // Words are counted as they are written, so nan and NaN in the first file get separate lines.
  // NULL stands once in lon and once in lat, which makes two. The file with code, unit and Country
  // comes twice, as a case looks for one message: NA occurs once in code and twice in unit, three
  // in total, but stays a name in Country. With dir and type, four cells in two columns are
  // emptied, while two in dir alone are kept.
  const struct {
    std::string csv, said;
  } kFiles[] = {
      {"name,lon,lat\nElm,NULL,NULL\nOak,-69.2,43.2\n\\N,nan,NaN\n",
       "3 rows, 2 of them without a place, in a.gpkg/a\n"
       "NULL is taken as an empty cell, 2 times in lon and lat\n"
       "NaN is taken as an empty cell, 1 time in lat\n"
       "\\N is taken as an empty cell, 1 time in name\n"
       "nan is taken as an empty cell, 1 time in lon\n"},
      // Among numbers, or alone, it is no name.
      {"code,unit,Country\nNA,NA,NA\n12,NA,NA\n",
       "NA is taken as an empty cell, 3 times in code "
       "and unit\n"},
      {"code,unit,Country\nNA,NA,NA\n12,NA,NA\n", "NA is taken as a name in Country\n"},
      // Empty cells are written otherwise here.
      {"code,town\nNA,None\n12,Elm\n,\n", "None is taken as a name in town\n"},
      {"code\nNA\n12\nNULL\n", "NA is taken as a name in code\n"},
      // Several columns with many of them.
      {"dir,type\nNA,NA\nN,NA\nNA,St\n", "NA is taken as an empty cell, 4 times in dir and type\n"},
      {"dir,type\nNA,Ave\nN,Rd\nNA,St\n", "NA is taken as a name in dir\n"},
      {"name,town,,\nElm,a,\nOak\n", "1 row ends before the last column, the first one in line 3"},
      {"name,,\nElm,\nOak\n",
       "2 rows, without places, in a.gpkg/a: it has no columns such as lon and lat"},
      {"name\nRue Hébert\nRue Hyacinthe et Marie-Madeleine de HÃ©bert\n",
       "Letters with accents are spoilt, as in \"Rue Hyacinthe et Marie-Madeleine de HÃ©bert\", "
       "and will "
       "not be found. This mostly "
       "mends "
       "the file; load it then:\n  mkdir -m 700 result && iconv -f UTF-8 -t WINDOWS-1252 a.csv "
       ">result/a.csv\n"},
      {"no,version\n12.0,2.0\n,\n7,2.1\n", "Numbers such as 12.0 are now 12 in no\n"}};
  // The file with two unnamed columns at its end expects one short row, not two. "Elm,a," has
  // fewer cells than the header, but lacks none that has a name; "Oak" lacks the town. In the file
  // with spoilt letters the conversion turns Ã© back into the two bytes that are é in UTF-8. The
  // name that was right becomes invalid by this, hence "mostly". Numbers lose their .0 in the
  // column no, whose values are whole, but not in version, which also has 2.1.
  for (const auto& [csv, said] : kFiles) {
    Write("a.csv", csv);
    const HostOutput loaded = Run("load a.csv a.gpkg/a");
    EXPECT_EQ(loaded.status, 0) << csv;
    EXPECT_THAT(loaded.text, HasSubstr(said)) << csv;
    std::remove((folder_.Native() + "/a.gpkg").c_str());
  }
}

// Before the library gives up, which it does after five seconds.
TEST_F(HostMessages, ALockedFileIsWaitedFor) {
  Write("a.csv", "name\nElm\n");
  ASSERT_EQ(Run("load a.csv a.gpkg/a").status, 0);
  const ComPtr<IWorkspace> file = Host::OpenFile(folder_.Native() + "/a.gpkg");
  const ComPtr<IEditSession> session = file.As<IEditSession>();
  // The open session holds the lock on the file that the host runs into below. The table has to be
  // loaded before, since that load would have to wait as well.
  ASSERT_EQ(S_OK, session->StartEditing(VARIANT_FALSE));
  // The host has to run beside the test, which reads its first message while the file is still
  // locked. fgets blocks until that message is there, so the lock is released only after the host
  // has met it.
  FILE* host =
      popen(("cd " + folder_.Native() + " && " VREL_HOST " load a.csv a.gpkg/b 2>&1").c_str(), "r");
  char line[100] = {};
  EXPECT_TRUE(fgets(line, sizeof(line), host));
  EXPECT_STREQ(line, "Still waiting for a.gpkg: another program may be using it.\n");
  EXPECT_EQ(S_OK, session->StopEditing(VARIANT_FALSE));
  EXPECT_TRUE(fgets(line, sizeof(line), host));
  // Waits for the host to end and gives its status: it went on with the load once the file was
  // free.
  EXPECT_EQ(pclose(host), 0);
}

// Nor is a table kept whose user gives up while it waits for a reader.
TEST_F(HostMessages, ACancelledTableIsNotWaitedFor) {
  Write("a.csv", "name\nElm\n");
  ASSERT_EQ(Run("load a.csv a.gpkg/a").status, 0);
  sqlite3* reader = nullptr;
  ASSERT_EQ(SQLITE_OK, sqlite3_open((folder_.Native() + "/a.gpkg").c_str(), &reader));
  // The SELECT is finished when sqlite3_exec returns. It is the transaction opened by BEGIN that
  // keeps the read lock, until the connection is closed at the end of the test.
  EXPECT_EQ(SQLITE_OK, sqlite3_exec(reader, "BEGIN; SELECT * FROM a", nullptr, nullptr, nullptr));
  // The shell prints its process number and is then replaced by the host, which keeps that number.
  // Without exec the signals below would reach the shell and not the host.
  FILE* host = popen(
      ("cd " + folder_.Native() + " && echo $$ && exec " VREL_HOST " load a.csv a.gpkg/b 2>&1")
          .c_str(),
      "r");
  char line[100] = {};
  EXPECT_TRUE(fgets(line, sizeof(line), host));
  const pid_t process = std::atoi(line);
  EXPECT_TRUE(fgets(line, sizeof(line), host));
  EXPECT_STREQ(line, "Still waiting for a.gpkg: another program may be using it.\n");
  kill(process, SIGURG);  // means nothing, though some who start programs pass it on
  // Gives the host time to react to the first signal. If both arrived together, a host that
  // wrongly gave up at SIGURG could not be told from one that obeyed SIGTERM.
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  kill(process, SIGTERM);  // who starts all this in the background may ignore SIGINT
  EXPECT_TRUE(fgets(line, sizeof(line), host));
  EXPECT_STREQ(line, "Cancelled: no table was made.\n");
  EXPECT_NE(pclose(host), 0);
  sqlite3_close(reader);
}

// Its shapes are told by their kind, and no row or column is lost. Other programs list a table by its identifier.
TEST_F(HostMessages, TablesHaveAllThatAFileHas) {
  // Line ends first: where a lone carriage return ends the lines, one inside quotes becomes a line
  // feed, but in a file with both characters it stays as it is. An empty line makes no row, while
  // a line with just a separator makes one of empty cells. Blanks around a bare value are dropped
  // and those in quotes are kept.
  const struct {
    std::string csv, table, said;
  } kFiles[] = {
      {"name,lat,lon\nElm,43.2,-69.2\n", "name|lat|lon\nElm|43.2|-69.2\n", ""},
      {"name,wkt\nElm,POINT (1 2)\nOak,Point (1 3)\n",
       "name|wkt\nElm|POINT (1 2)\nOak|Point (1 3)\n", "2 rows in"},
      {"note,x,y\nPOINT (5 north),1,2\nnew,1,2\n", "note|x|y\nPOINT (5 north)|1|2\nnew|1|2\n",
       "2 rows in"},
      // Marks as spreadsheets take them.
      {"a,b\n12\" Pizza,1\nJoe \"Bud\" Ray,2\n\"Bud\" Ray,3\n\"Joe \"Bud\" Ray\",4\n",
       "a|b\n12\" Pizza|1\nJoe \"Bud\" Ray|2\n\"Bud\" Ray|3\n\"Joe \"Bud\" Ray\"|4\n",
       "2 rows have a value that begins with a quotation mark and is not in quotes, the first one "
       "in "
       "line 4: it is taken as it stands\n"},
      {"a\tb\n 12\" x \t\" 1\"\"\t\n2\" \n\n\t\n", "a|b\n12\" x| 1\"\t\n2\n|\n", ""},
      {"a,b\r1,\"2\r3\"\r\r4,5\r", "a|b\n1|2\n3\n4|5\n", ""},
      {"a,b\r\r\n1,2\r\r\n", "a|b\n1|2\n", ""},
      {"a,\"b\rc\"\r\n1,\"2\r\n3\"\r\n", "a|b\rc\n1|2\r\n3\n", ""},
      {"a,\"b\nc\"\r1,2\r", "a|b\nc\n1|2\n", ""},
      {"\"a\nb\";c\n1,2;3\n", "a\nb|c\n1,2|3\n", ""},
      // One that is never closed, before some that are.
      {"a,b\n\"Elm,1\nOak,\"2,\n3\"\n\"\",4\nFir,\"5", "a|b\n\"Elm|1\nOak|2,\n3\n|4\nFir|\"5\n",
       "2 rows have a value that begins with"},
      {"a,b,c\n1,\"Elm,2\n3,Oak\",4\n", "a|b|c\n1|Elm,2\n3,Oak|4\n",
       "1 row has a value in quotes that seems to hold the lines below, the first one in line 2"},
      // Columns without names of their own.
      {"City,x,City,city_2,\nA,b,C,d,e\n", "City|x|City_2|city_2_2|column_5\nA|b|C|d|e\n",
       "Column 3 is now City_2: it has no name of its own\n"},
      {"a,_rowid_\n1,\n", "a|_rowid__2\n1|\n", "Column 2 is now _rowid__2"},  // that of SQLite
      {"code,note\n'02139,'90s\n", "code|note\n02139|'90s\n", ""},
      {"a,b\n1,2,\n3,4,5,6\n7\n", "a|b|column_3\n1|2|\n3|4|5,6\n7||\n",
       "1 row has more values than there are names, the first one in line 3: the rest is in "
       "column_3"}};
  // Names are compared without regard to case, as SQLite does. In "City,x,City,city_2," the second
  // City becomes City_2, so city_2 has to become city_2_2, and the nameless fifth is column_5. In
  // the last file the row "1,2," has merely an empty cell too many and is not reported. "3,4,5,6"
  // keeps its surplus as "5,6" in column_3, and "7" is filled up with empty cells. An apostrophe
  // is removed before 02139 but kept in '90s.
  for (const auto& [csv, expected, said] : kFiles) {
    Write("a.csv", csv);
    const HostOutput loaded = Run("load a.csv a.gpkg/a");
    EXPECT_EQ(loaded.status, 0) << csv;
    EXPECT_THAT(loaded.text, HasSubstr(said)) << csv;
    EXPECT_EQ(Contents(folder_.Native() + "/a.gpkg/a"), expected) << loaded.text;
    BString identifier;
    const ComPtr<ITable> table = Host::OpenTable(folder_.Native() + "/a.gpkg/a");
    EXPECT_EQ(table->GetIdentifierFieldName(identifier.Out()), S_OK) << csv;
    std::remove((folder_.Native() + "/a.gpkg").c_str());
  }
  // An address of two lines is no row.
  Write("a.csv", "name,address\nElm,\"12 Elm St\nSalem, ME\"\n");
  // The whole text is compared, so this also shows that no warning is given about a quoted value
  // that runs over two lines.
  EXPECT_EQ(Run("load a.csv a.gpkg/a").text,
            "1 row, without places, in a.gpkg/a: it has no columns such as lon and lat, which only "
            "reference data need\n");
  // In most rows it is the names that are wrong.
  for (const std::string title : {"Customers", "Customers,,"}) {
    Write("a.csv", title + "\nname,town,zip\nElm,Salem,04998\n");
    EXPECT_THAT(Run("load a.csv a.gpkg/b").text,
                AllOf(HasSubstr("a.csv, line 2: most rows have more values than there are names"),
                      HasSubstr(" && tail -n +2 a.csv >result/a.csv\n")));
  }
}

// Each of them may be the one that makes the file.
TEST_F(HostMessages, SeveralTablesMayBeginAFile) {
  Write("a.csv", "name\nElm\n");
  // The six programs start at once on a file that does not exist yet. Whichever comes second has
  // to accept that the file has appeared meanwhile, and `wait` keeps the shell until the last is
  // done.
  const HostOutput loaded =
      RunCommand("cd " + folder_.Native() +
                 " && for i in 1 2 3 4 5 6; do " VREL_HOST " load a.csv new.gpkg/t$i & done; wait");
  for (const char* table : {"t1", "t2", "t3", "t4", "t5", "t6"}) {
    EXPECT_EQ(Contents(folder_.Native() + "/new.gpkg/" + table), "name\nElm\n") << loaded.text;
  }
}

// The last line is a command to copy.
TEST_F(HostMessages, OtherFilesGetTheStepThatMakesThemReadable) {
  using namespace std::string_literals;
  // The suffix s keeps the zero bytes: without it the text would be taken as a C string and end at
  // the first of them.
  Write("houses.xlsx", "PK\3\4\x14\0\6\0"s);
  Write("houses.DBF", "\3\0\n\0\0"s);
  const std::string shapes = "\0\0\x27\x0A"s + std::string(20, '\0');
  Write("houses.shp", shapes);
  Write("linked.shp", shapes);
  Write("picture.shp", "\0\0\x27\x0AjP  "s + std::string(16, '\0'));  // the same by its annotations
  Write("roads.tab", shapes);  // GDAL would read the tables that it names
  // The partner of a .DBF may be written in small or capital letters. houses.DBF has houses.shp
  // and OLD.DBF has OLD.SHP, and the command has to show the name that exists.
  Write("OLD.DBF", "\3\0\n\0\0"s);
  Write("OLD.SHP", shapes);
  Write("lone.dbf", "\3\0\n\0\0"s);
  Write("piped.dbf", "\3\0\n\0\0"s);
  // The table piped.dbf is an ordinary file, but its partner is a pipe. The host has to notice
  // this without opening it for reading, which would block.
  ASSERT_EQ(0, mkfifo((folder_.Native() + "/piped.shp").c_str(), 0600));
  Write("my houses.geojson", "{\"type\": \"FeatureCollection\",\n");
  Write("lines.geojson", "{\"type\":\"Feature\",\"properties\":{}}\n{\"type\":\"Feature\"}\n");
  std::filesystem::create_symlink("elsewhere.gpkg", folder_.Native() + "/linked.gpkg");
  // The first two links lead to files under other names, so the host has to look for the partner,
  // or name the file, where the link ends. The third leads to itself and cannot be resolved.
  for (const auto& [to, link] : {std::pair("lines.geojson", "link.geojson"),
                                 {"lone.dbf", "linked.dbf"},
                                 {"self.gpkg", "self.gpkg"}}) {
    std::filesystem::create_symlink(to, folder_.Native() + '/' + link);
  }
  // Whatever it is called, GDAL would read other files for it.
  Write("sent.shp", "<OGRVRTDataSource>");
  Write("town.gpkg", "SQLite format 3\0"s);
  Write("old.csv", "name\nM\xFChle\n");
  // Four files with zero bytes need different commands. The first begins with a mark of the byte
  // order, from which iconv can tell it. In the next two the zeros stand after or before each
  // letter, which gives the order away. In zero.csv there is a single one without such a pattern,
  // so it is just deleted.
  Write("wide.csv", "\xFF\xFEn\0a\0"s);
  Write("little.csv", "n\0a\0\n\0"s);
  Write("big.csv", "\0n\0a\0\n"s);
  Write("zero.csv", "n,a\n1\0,2\n"s);
  for (const auto& [arguments, step] : std::initializer_list<std::pair<std::string, std::string>>{
           {"houses.xlsx a.gpkg/a", "save its sheet as \"CSV UTF-8\""},
           {"houses.DBF a.gpkg/a",
            " result/houses.csv houses.shp -t_srs EPSG:4326 -lco GEOMETRY=AS_WKT\n"},
           {"OLD.DBF a.gpkg/a", " result/OLD.csv OLD.SHP "},
           {"'my houses.geojson' b.gpkg/new",
            " 'result/my houses.csv' 'GeoJSON:my houses.geojson' "},
           {"lines.geojson a.gpkg/a", " GeoJSONSeq:lines.geojson "},
           {"link.geojson a.gpkg/a", "/lines.geojson\n"},
           {"linked.shp a.gpkg/a", "linked.dbf is /"},
           {"old.csv self.gpkg/a", "self.gpkg: Too many levels of symbolic links.\n"},
           {"roads.tab a.gpkg/a", "the text is not UTF-8"},
           {"old.csv linked.gpkg/a", "linked.gpkg is a link that leads nowhere: delete it.\n"},
           {"sent.shp a.gpkg/a", "servers.\n"},
           {"picture.shp a.gpkg/a", "line 1: the text is not UTF-8"},
           {"piped.dbf a.gpkg/a", "piped.shp is no file.\n"},
           {"lone.dbf a.gpkg/a", "part of a Shapefile that has no lone.shp.\n"},
           {"town.gpkg a.gpkg/a", "its tables need no loading"},
           {"old.csv a.gpkg/a",
            "line 2: the text is not UTF-8; this mostly helps, with MACINTOSH or CP850 in place of "
            "WINDOWS-1252 for a file of an old Macintosh or DOS program:\n"
            "  mkdir -m 700 result && iconv -f WINDOWS-1252 -t UTF-8 old.csv >result/old.csv\n"},
           {"wide.csv a.gpkg/a", "iconv -f UTF-16 -t UTF-8 wide.csv >result/wide.csv\n"},
           {"little.csv a.gpkg/a", "iconv -f UTF-16LE -t UTF-8 little.csv >result/little.csv\n"},
           {"zero.csv a.gpkg/a", " && tr -d '\\000' < zero.csv >result/zero.csv\n"},
           {"big.csv a.gpkg/a", "iconv -f UTF-16BE -t UTF-8 big.csv >result/big.csv\n"}}) {
    const HostOutput loaded = Run("load " + arguments);
    EXPECT_EQ(loaded.status, 2) << arguments;
    EXPECT_THAT(loaded.text, HasSubstr(step));
  }
}

// It becomes a locator all the same: a host may define the rest later.
TEST_F(HostMessages, AStyleThatFindsNothingIsTold) {
  std::filesystem::create_directory(folder_.Native() + "/Locators");
  setenv("VREL_HOME", folder_.Native().c_str(), 1);
  ASSERT_EQ(Run("load " VREL_TOWN "/streets.csv town.gpkg/streets").status, 0);
  std::string unread = kStreetStyle, unsearched = kStreetStyle;
  // 21 is the length of the text replaced, with its quotation marks. The style then refers to a
  // rule that its grammar does not have.
  unread.replace(unread.find("grammar_ref=\"OneLine\""), 21, "grammar_ref=\"OnLine\"");
  // Erases from each opening tag to the end of its line, but leaves the line break. As the text
  // searched for disappears with every step, the loop ends.
  for (size_t at; (at = unsearched.find("  <relationship>")) != unsearched.npos;) {
    unsearched.erase(at, unsearched.find('\n', at) - at);
  }
  for (const auto& [name, style, said] : std::initializer_list<std::array<std::string, 3>>{
           {"Good", kStreetStyle, "and from 43.2° N to 43.211° N"},
           {"Unread", unread,
            "is read by OnLine, which the grammar does not define: no whole address will be "
            "found"},
           {"Unsearched", unsearched, "has no relationship: no request will find anything"}}) {
    Write("Locators/a.lot.xml", style);
    const HostOutput made = Run("create loc/" + name + " 'Sample - Ranges' town.gpkg/streets");
    EXPECT_EQ(made.status, 0);
    // The last line is what counts. The intact style has to end with the extent of its places, so
    // a warning after it would fail the test, while the other two have to end with their warning.
    EXPECT_THAT(made.text, testing::EndsWith(said + "\n")) << name;
  }
}

// Places in an unknown system of coordinates are no degrees, though they may look like some.
TEST_F(HostMessages, PlacesAreToldInDegreesOrNotAtAll) {
  Write("a.csv", "number,street,city,lon,lat\n12,Elm St,Salem,1,2\n");
  Run("load a.csv a.gpkg/a");
  sqlite3* file = nullptr;
  ASSERT_EQ(SQLITE_OK, sqlite3_open((folder_.Native() + "/a.gpkg").c_str(), &file));
  // The row keeps its number, so the table still refers to it, but its definition now needs a file
  // of grid shifts that does not exist. The numbers 1 and 2 still look like degrees, which is why
  // the host must not simply print them.
  EXPECT_EQ(SQLITE_OK,
            sqlite3_exec(file,
                         "UPDATE gpkg_spatial_ref_sys SET organization = 'none', definition = "
                         "'+proj=longlat +ellps=GRS80 +nadgrids=missing' WHERE srs_id = 4326",
                         nullptr, nullptr, nullptr));
  sqlite3_close(file);
  const HostOutput made =
      Run("create Town 'United States and Canada - Houses and Streets' a.gpkg/a");
  EXPECT_THAT(made.text, AllOf(HasSubstr("Places such as 1.0, 2.0 cannot be told in degrees"),
                               Not(HasSubstr("nothing of it will be found"))));
  // The address itself is found, as the first line of the answer shows. It is the conversion of
  // the place that fails, and this gives status 2 instead of 1.
  const HostOutput found = Run("find Town '12 Elm St, Salem'");
  EXPECT_EQ(found.status, 2);
  EXPECT_THAT(found.text, testing::StartsWith("12 Elm St, Salem\nThe place of this address cannot "
                                              "be told in degrees (A place cannot be converted"));
}

TEST_F(HostMessages, ASearchThatWasCutShortIsTold) {
  Write("a.csv", "number,street,city,zip,lon,lat\n12,Elm St,Salem,04998,1,2\n");
  ASSERT_EQ(Run("load a.csv a.gpkg/a").status, 0);
  ASSERT_EQ(Run("create Town 'United States and Canada - Houses and Streets' a.gpkg/a").status, 0);
  // With the usual limit the search runs to its end and says nothing more than this. The remark
  // expected after the change can therefore come only from the limit.
  EXPECT_EQ(Run("find Town '12 Elk Rd, Salem'").text, "No match.\n");
  ASSERT_EQ(0,
            std::system(
                ("sed -i '/SearchTimeout/s/1000/0/' " + folder_.Native() + "/Town.loc*").c_str()));
  EXPECT_THAT(Run("find Town '12 Elk Rd, Salem'").text,
              HasSubstr("No match.\nThe search ended at its time limit"));
}

// The parts of an address go to each participant under its own names for them.
TEST_F(HostMessages, CombinedLocatorsGetTheWholeAddress) {
  // The service records what it is asked but answers with an error. It adds no match, so the one
  // counted below has to come from Town, whichever of the two is asked first.
  HttpServer service([](const std::string&) { return HttpServer::Answer(500, ""); });
  WriteWebLocator(service);
  Write("a.csv", "number,street,city,zip,lon,lat\n12,Elm St,Salem,04998,1,2\n");
  Write("b.csv", "Street,City,Zip\n7 Oak Ave,Salem,04998\n12 Elm St,Salem,04998\n");
  ASSERT_EQ(Run("load a.csv a.gpkg/a").status, 0);
  ASSERT_EQ(Run("load b.csv a.gpkg/b").status, 0);
  ASSERT_EQ(Run("create Town 'United States and Canada - Houses and Streets' a.gpkg/a").status, 0);
  for (const std::string name : {"Town Web", "Web Town"}) {
    // The server keeps the requests of both rounds in one list. Only those after this position
    // belong to the present round, else the second could pass on what the first had sent.
    const size_t before = service.Requests().size();
    // The name in quotes is one argument with a blank, the name of the new locator. Without quotes
    // the same text gives two, its participants in this order.
    ASSERT_EQ(Run("combine '" + name + "' " + name).status, 0);
    EXPECT_THAT(Run("table '" + name + "' a.gpkg/b 'a.gpkg/" + name + "'").text,
                HasSubstr("1 matched, 0 tied, 1 unmatched"))
        << name;
    const std::vector<std::string> asked = service.Requests();
    // The parts have to stand in a single request and in this order. The row for Oak is the one
    // that Town cannot match.
    const auto has_all = testing::ContainsRegex("7.*Oak.*Salem.*04998");
    EXPECT_TRUE(std::any_of(asked.begin() + before, asked.end(), [&](const std::string& request) {
      return testing::Matches(has_all)(request);
    })) << name;
  }
  ASSERT_EQ(Run("load " VREL_TOWN "/streets.csv a.gpkg/streets").status, 0);
  ASSERT_EQ(Run("create Classic classic_streets a.gpkg/streets").status, 0);
  // It calls the code "Zone", as no other does.
  ASSERT_EQ(Run("combine Mixed Classic Town").status, 0);
  std::stringstream mixed;
  mixed << std::ifstream(folder_.Native() + "/Mixed.loc").rdbuf();
  EXPECT_THAT(mixed.str(),
              AllOf(HasSubstr("\nFields = Zip"), HasSubstr("\nCL.Classic.Input = Zip")));
  for (const std::string name : {"Web", "Classic"}) {
    EXPECT_THAT(Run("combine --broker Any Town " + name).text,
                HasSubstr("The locator " + name + " has no words that could be written down"));
  }
}

// Many tables of houses have no postal codes.
TEST_F(HostMessages, CombinedLocatorsTakeWhatOnlyOneOfThemKnows) {
  Write("a.csv", "number,street,city,lon,lat\n12,Elm St,Salem,1,2\n");
  Write("b.csv", "zip,city,lon,lat\n04998,Salem,1,2\n");
  // The first row has a street, a town and a code, the second only a code, which Codes knows. The
  // third has a house that is in Town, but 90210 does not fit the Zip=04 given for it, so two rows
  // are matched and one is not.
  Write("c.csv", "Street,Town,Post Code\n12 Elm St,Salem,04998\n,,04998\n12 Elm St,,90210\n");
  for (const std::string name : {"a", "b", "c"}) {
    ASSERT_EQ(Run("load " + name + ".csv a.gpkg/" + name).status, 0);
  }
  ASSERT_EQ(Run("create Town 'United States and Canada - Houses and Streets' a.gpkg/a").status, 0);
  ASSERT_EQ(Run("create Codes 'United States and Canada - Postal Codes' a.gpkg/b").status, 0);
  ASSERT_EQ(Run("combine All Town State=ME Zip=04 Codes").status, 0);
  EXPECT_THAT(Run("table All a.gpkg/c a.gpkg/d").text,
              AllOf(HasSubstr("Street from Street, City from Town, Zip from \"Post Code\"\n"),
                    HasSubstr("\n2 matched, 0 tied, 1 unmatched\n")));
  // A folder may be a link, and its locators be opened from either side of it.
  std::filesystem::create_directories(folder_.Native() + "/real/loc");
  // Seen from the name loc, Town lies one folder up, but behind the link it is two up, as the real
  // folder is real/loc. A path built from the name of the link would not be found.
  std::filesystem::create_directory_symlink("real/loc", folder_.Native() + "/loc");
  ASSERT_EQ(Run("combine loc/All Town State=ME Zip=04 Codes").status, 0);
  // Run puts the program in front of its arguments. The harmless --version uses up that first
  // call, so that the shell can change the folder and start the host once more from inside the
  // link.
  for (const std::string asked :
       {"find loc/All", "--version && cd loc && " VREL_HOST " find All"}) {
    EXPECT_EQ(Run(asked + " '12 Elm St, Salem'").status, 0) << asked;
  }
  // Two programs may make the same broker at once.
  Run("combine --broker Any Town Codes & " VREL_HOST " combine --broker Any Town Codes; wait");
  EXPECT_EQ(Run("find Any '12 Elm St, Salem'").status, 0);
  // Houses of a table without towns may lie in any, if it is wide enough for several.
  Write("towns.csv", "Street,Town\n12 Elm St,Salem\n12 Elm St,\n");
  // The two houses are one degree of longitude apart, more than 100 km here, so the table cannot
  // be that of a single town.
  Write("bare.csv", "number,street,zip,lon,lat\n12,Elm St,04997,1,2\n1,Oak Ave,04990,2,2\n");
  for (const std::string name : {"towns", "bare"}) {
    ASSERT_EQ(Run("load " + name + ".csv a.gpkg/" + name).status, 0);
  }
  ASSERT_EQ(Run("create Bare 'United States and Canada - Houses and Streets' a.gpkg/bare").status,
            0);
  ASSERT_EQ(Run("combine Both Bare Codes").status, 0);
  EXPECT_THAT(Run("table Both a.gpkg/towns a.gpkg/e").text,
              HasSubstr("\n1 matched, 0 tied, 1 unmatched\n"));
}

// Locators may come from others: whoever looks for patients learns who else is told of them.
TEST_F(HostMessages, ServersAreNamedBeforeTheyAreAsked) {
  const HttpServer service([](const std::string&) { return HttpServer::Answer(500, ""); });
  WriteWebLocator(service);
  Write("a.csv", "Street,City\n7 Oak Ave,Salem\n12 Elm St,Salem\n");
  ASSERT_EQ(Run("load a.csv a.gpkg/a").status, 0);
  // Web is hidden behind one locator for All and behind two for Nested. The notice has to come
  // from the innermost one.
  ASSERT_EQ(Run("combine All Web").status, 0);
  ASSERT_EQ(Run("combine Nested All").status, 0);
  const std::string notice =
      "What is looked for goes to the server http://127.0.0.1:" + std::to_string(service.Port()) +
      ".\n";
  for (const std::string arguments :
       {"find Web '1 Elm St'", "find Nested '1 Elm St'", "reverse Nested 10 20",
        "table Web a.gpkg/a a.gpkg/b", "table Nested a.gpkg/a a.gpkg/c"}) {
    // The order of the redirections matters: the errors go to the pipe first, and only then is the
    // usual output thrown away. What is left is the notice alone, and it has to appear exactly
    // once.
    const std::string text = Run(arguments + " 2>&1 >/dev/null | cat").text;
    EXPECT_EQ(text, notice) << arguments;
  }
}

// A service without an answer looks like one that has found nothing.
TEST_F(HostMessages, WebLocatorsMayHaveHadNoAnswer) {
  const HttpServer service([](const std::string&) { return HttpServer::Answer(500, ""); });
  WriteWebLocator(service);
  for (const auto& [arguments, said] : std::initializer_list<std::pair<std::string, std::string>>{
           {"find Web '1 Elm St'", "No match.\nThe service may not have answered"},
           {"reverse Web 10 20",
            "Nothing near 10° E and 20° N.\nThe service may not have answered"}}) {
    const HostOutput asked = Run(arguments);
    EXPECT_EQ(asked.status, 1) << arguments;
    EXPECT_THAT(asked.text, HasSubstr(said));
  }
  EXPECT_THAT(Run("suggest Web Elm").text, HasSubstr("make one with --suggestions"));
  // The name of the new locator is already taken by its own participant. The "./" in the proposed
  // command keeps rm from reading a name that begins with a hyphen as an option.
  EXPECT_THAT(Run("combine Web Web").text, HasSubstr("this deletes it:\n  rm ./Web.loc\n"));
}

}  // namespace

}  // namespace Vrel
