// Five ways of somebody's own tables to a map, by what the console host says alone: reference data as
// an export of a spreadsheet, a GeoJSON file and a Shapefile, customers in one column and in five.
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <regex>

#include "library.h"
#include "library/console_host.h"
#include "platform/data/rows.h"

namespace Vrel {

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// The blanks at both ends part the style from the locator before it and the table behind it, so
// the tests join the three without more; the single quotes keep the many words one argument.
constexpr char kStyle[] = " 'United States and Canada - Houses and Streets' ";

// Each test writes small tables into folder_, loads them into a GeoPackage, makes a locator of
// them and asks it, each step by a run of the console host of its own. What one step leaves in the
// folder is what the next one reads, so the order of the runs matters, and a name that is taken
// already can make a later run refuse.
class OwnData : public ConsoleHostTest {
 protected:
  // Hides the function of the base so that no test can overlook a failure: the status is compared
  // with 0 unless another is given. Below, 2 stands for a command that is refused and 1 for a find
  // without an answer. A wrong status is noted but the text still comes back, so the checks on it
  // run as well. A test that can't tell the status beforehand calls the base itself.
  std::string Run(const std::string& arguments, int status = 0) const {
    const HostOutput output = ConsoleHostTest::Run(arguments);
    EXPECT_EQ(output.status, status) << arguments << '\n' << output.text;
    return output.text;
  }
  // The shell returns 0 only if it finds ogr2ogr on the path. Where it is missing, tests leave out
  // the part that runs the advice, or write by hand the table that the advice would have made.
  bool HasGdal() const { return std::system("command -v ogr2ogr >/dev/null") == 0; }
  // The command that stands in a line of what the host has said.
  static std::string AdviceIn(const std::string& said) {
    // An absent text gives npos, the greatest number, so min picks the line that is there, or the
    // first if both are. Adding 1 steps over the line break and turns npos into 0, which the next
    // line reports. In "x\n  GDAL_A\n" the break is at 1, so begin is 2 and the next break at 10,
    // which leaves the eight characters "  GDAL_A".
    const size_t begin = std::min(said.find("\n  GDAL_"), said.find("\n  mkdir ")) + 1;
    EXPECT_NE(begin, 0) << said;
    return said.substr(begin, said.find('\n', begin) - begin);
  }
  void RunAdvice(const std::string& said) const { RunShell(AdviceIn(said)); }
  // The advice names files as the user typed them, relative to where the host ran, so the command
  // has to start in folder_. The cd happens in a child shell and doesn't move the test itself.
  void RunShell(const std::string& command) const {
    // ASSERT leaves only this helper; the test that called it goes on, and its next checks fail in
    // turn.
    ASSERT_EQ(std::system(("cd " + folder_.Native() + " && " + command).c_str()), 0) << command;
  }
  // The addresses that a table has got, in the order of its rows.
  std::vector<std::string> AnswersIn(const std::string& path) const {
    // The path has the form that the host takes, file and table with a slash between, such as
    // out.gpkg/places.
    const ComPtr<ITable> table = Host::OpenTable(folder_.Native() + '/' + path);
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    std::vector<std::string> answers;
    EXPECT_EQ(S_OK, table->OpenCursor(nullptr, VARIANT_TRUE, cursor.Out()));
    while (cursor->NextRow(row.Out()) == S_OK) {
      Variant address;
      row->GetValue(FindField(table.Get(), u"vrel_Match_addr"), address.Out());
      // A row without an answer adds an empty text instead of being left out, so the place in the
      // list is the place of the row in the input. The tests on postal codes and countries rely on
      // that when they expect "".
      answers.push_back(ToUtf8(ToText(address)));
    }
    return answers;
  }
};

// Goes the whole way for tables as a spreadsheet exports them, and compares the complete words of
// the host, so a change of any message of load, create or table on this way shows here.
TEST_F(OwnData, OfASpreadsheetAndCustomersInOneColumn) {
  // A byte order mark, semicolons as separators, commas as decimal signs and both characters at
  // the ends of lines. The third house has empty coordinates: it counts among the 4 rows and is
  // the 1 without a place.
  Write("houses.csv",
        "\xEF\xBB\xBFObjectID;House No;Street Name;Town;Post Code;Latitude;Longitude\r\n"
        "1;12;Elm St;Salem;04998;43,2001;-69,2001\r\n2;14A;Elm St;Salem;04998;43,2002;-69,2002\r\n"
        "3;7;Oak Ave;Salem;04998;;\r\n4;9;Oak Ave;Salem;04998;43,2003;-69,2\r\n");
  // The line with sep= comes before the column names and has to be passed over, or FULLNAME and
  // the others would not be known as names below.
  Write("streets.csv",
        "sep=;\r\nFULLNAME;LFROMADD;LTOADD;RFROMADD;RTOADD;ZIPL;ZIPR;wkt\r\n"
        "Elm St;1;99;2;98;04998;04998;LINESTRING (-69.2 43.2, -69.21 43.21)\r\n");
  Write("customers.csv",
        "Customer;Full Address\r\nA;12 Elm St, Salem\r\nB;14A Elm Street, Salem, ME 04998\r\n");
  EXPECT_EQ(Run("load houses.csv town.gpkg/houses"),
            "4 rows, 1 of them without a place, in town.gpkg/houses\n");
  Run("load streets.csv town.gpkg/streets");
  Run("load customers.csv in.gpkg/customers");
  // The places that are told follow from the rows: the longitudes 69.2001, 69.2002 and 69.2 all
  // round to 69.2 at three decimals, so one value stands there and no range. The street from -69.2
  // to -69.21 counts with its middle, 69.205. Names with a blank are in quotes, as they have to be
  // typed again.
  EXPECT_EQ(
      Run("create loc/Town" + std::string(kStyle) +
          "houses=town.gpkg/houses streets=town.gpkg/streets"),
      R"(town.gpkg/houses: shape=Shape, number="House No", name="Street Name", city=Town, zip="Post Code"
  without a column: number_suffix, prefix_dir, prefix_type, suffix_type, suffix_dir, state
  The places lie at 69.2° W and at 43.2° N
town.gpkg/streets: line=Shape, line_name=FULLNAME, left_from=LFROMADD, left_to=LTOADD, right_from=RFROMADD, right_to=RTOADD, left_zip=ZIPL, right_zip=ZIPR
  without a column: line_prefix_dir, line_prefix_type, line_suffix_type, line_suffix_dir, left_city, right_city, line_state
  The places lie at 69.205° W and at 43.205° N
  No column tells the town: "12 Antrim St, Cambridge" may not be found without its postal code, or be taken for a house here.
  If a column has the towns, name it, as in left_city=NAME. If all of it lies in one town, GDAL makes a table town.gpkg/streets_town that says so, with the name of yours:
  GDAL_HTTP_PROXY=none: GDAL_HTTPS_PROXY=none: PROJ_NETWORK=OFF no_proxy= NO_PROXY= ogr2ogr --config SPATIALITE_LOAD NO -f GPKG -update GPKG:town.gpkg GPKG:town.gpkg -nln streets_town -unsetFid -dialect sqlite -sql "SELECT *, 'Cambridge' AS city FROM \"streets\""
)");
  // The second customer writes Street for St and adds a state that neither table has; both have to
  // match all the same.
  EXPECT_EQ(Run("table loc/Town in.gpkg/customers out.gpkg/located"),
            "Address from \"Full Address\"\n2 matched, 0 tied, 0 unmatched\n  found: 2 houses\n");
  EXPECT_THAT(Run("find loc/Town '7 Oak Ave, Salem'"), HasSubstr("9 Oak Ave"));  // 7 has no place
  Run("create loc/Streets" + std::string(kStyle) + "town.gpkg/streets");
  // Without the houses the town is known nowhere. The customer with "Salem" alone stays unmatched,
  // as the advice of create has warned, and the one with 04998 fits ZIPL and ZIPR.
  EXPECT_THAT(Run("table loc/Streets in.gpkg/customers out.gpkg/coded"),
              HasSubstr("\n1 matched, 0 tied, 1 unmatched\n"));
  Run("create loc/Classic classic_streets town.gpkg/streets");
  Run("combine loc/Only loc/Classic");  // which takes whole addresses in its first field
  EXPECT_THAT(Run("table loc/Only in.gpkg/customers out.gpkg/only"), HasSubstr("\n1 matched, "));
}

// Each file here has something odd about its head. Only the one without any names is refused; the
// others are loaded, and the words tell what has been made of them.
TEST_F(OwnData, SaysWhatAFileLacks) {
  Write("nothing.csv", ",,,\n,,,\n");
  EXPECT_THAT(Run("load nothing.csv a.gpkg/a", 2), HasSubstr("no column names"));
  // The name grows by two letters a turn to exactly 600,000, far beyond what a column is called.
  // The row behind it still has to arrive.
  std::string name;
  while (name.size() < 600'000) name += "no";
  Write("long.csv", name + ",b\n1,2\n");
  EXPECT_THAT(Run("load long.csv a.gpkg/long"), HasSubstr("1 row, "));
  // No line of names, and an unusual separator. The first row is taken for the names, and since
  // that is a guess the host has to show a name that looks like a value.
  Write("numbers.csv", "12^Elm St^43.2^-69.2\n14^Elm St^43.2^-69.2\n");
  EXPECT_THAT(Run("load numbers.csv a.gpkg/b"), HasSubstr("\"43.2\" in place of a name"));
  // A line of nothing but separators comes before the names. The exact answer shows that it is
  // neither taken for the names nor counted as a row.
  Write("houses.csv", ",,,,\nnumber,name,city,lon,lat\n12,Elm St,Salem,-69.2,43.2\n");
  EXPECT_EQ(Run("load houses.csv a.gpkg/houses"), "1 row in a.gpkg/houses\n");
  Run("create Town" + std::string(kStyle) + "a.gpkg/houses");
  // Makes a table whose one row has no answer: its columns are those of a result, but no place
  // stands in it. A locator can be made of it with status 0, so the warning is all that tells the
  // user that it will find nothing.
  Write("lost.csv", "Address\n7 Oak Ave Nowhere\n");
  Run("load lost.csv a.gpkg/lost");
  Run("table ./Town a.gpkg/lost a.gpkg/unmatched");
  EXPECT_THAT(Run("create None" + std::string(kStyle) +
                  "a.gpkg/unmatched number=vrel_House name=vrel_Street"),
              HasSubstr("no places: nothing of it will be found"));
}

// As when they were sent. GDAL knows tables that are other files, and a trigger is enough to read them.
TEST_F(OwnData, StaysApartFromAGeoPackageOfOthers) {
  Write("pins.csv", "name,pin\nAda,1234\n");
  // The number 2-6 stands for several houses, for which create shows a GDAL command that splits
  // them. The end of the test needs such a command to run.
  Write("houses.csv", "number,name,city,lon,lat\n2-6,Elm St,Salem,-69.2,43.2\n");
  Run("load houses.csv own.gpkg/houses");
  // The target is relative and counts from the folder of the link, so sent.gpkg is another name of
  // own.gpkg beside it. The host has to tell the full path that it leads to before it says what it
  // has done.
  std::filesystem::create_symlink("own.gpkg", folder_.Native() + "/sent.gpkg");
  EXPECT_THAT(Run("load houses.csv sent.gpkg/more"),
              AllOf(HasSubstr("sent.gpkg is /"), HasSubstr("1 row in sent.gpkg/more\n")));
  // Leads to the folder itself, so sent/houses.csv is the same houses.csv, this time behind a link
  // in the middle of the path rather than at its end.
  std::filesystem::create_directory_symlink(".", folder_.Native() + "/sent");
  EXPECT_THAT(Run("load sent/houses.csv a.gpkg/a"), HasSubstr("sent/houses.csv is /"));
  // Only the line that tells of a link has the name of what it leads to, and marks it.
  Run("load houses.csv 'own. Now run x.gpkg/houses'");
  // The name of the target reads like a sentence of the host. In the words of the host it may
  // stand only within quotes, and the lines behind have to keep to advice.gpkg, the name that was
  // typed.
  std::filesystem::create_symlink("own. Now run x.gpkg", folder_.Native() + "/advice.gpkg");
  const std::string create = "create Town" + std::string(kStyle) + "advice.gpkg/houses";
  // The type of the list comes from its first entry, which therefore spells out std::pair and
  // std::string; the second is converted to it.
  for (const auto& [command, said] :
       {std::pair(std::string("load houses.csv advice.gpkg/more"), "1 row in advice.gpkg/more"),
        {create, "advice.gpkg/houses: shape=Shape"}}) {
    // The pattern is bound to the start of the text and runs over the line break, so nothing can
    // stand before the line on the link or between it and the line on the work.
    EXPECT_THAT(Run(command),
                testing::ContainsRegex("^advice.gpkg is \"[^\"]*own. Now run x.gpkg\"\n" +
                                       std::string(said)));
  }
  // sent is the folder itself, where the command above has just made Town. The locator that is in
  // the way has to be noticed through the link, too.
  EXPECT_THAT(Run("create sent/Town" + std::string(kStyle) + "own.gpkg/houses", 2),
              HasSubstr("The folder sent already has"));
  // The link has the ending of a GeoPackage but leads to a plain text. The message gives the path
  // of the file in quotes, since this name, too, runs on like a sentence.
  Write("text. Now run x", "text");
  std::filesystem::create_symlink("text. Now run x", folder_.Native() + "/text.gpkg");
  EXPECT_THAT(Run("create New" + std::string(kStyle) + "text.gpkg/houses", 2),
              HasSubstr("The file \"/"));

  // Open to all with the sticky bit, as a folder for temporary files is. lchown gives away the
  // link itself; chown would follow it and give away own.gpkg instead. The same load that worked
  // above is refused once the link belongs to somebody else.
  if (geteuid() == 0) {  // who can give links away
    ASSERT_EQ(0, chmod(folder_.Native().c_str(), 01777));
    ASSERT_EQ(0, lchown((folder_.Native() + "/sent.gpkg").c_str(), 65534, 65534));
    EXPECT_THAT(Run("load houses.csv sent.gpkg/again", 2), HasSubstr("is another user's"));
  }

  if (!HasGdal()) return;
  // The advice is taken before the file is changed below and run afterwards, so that it meets
  // tables and a trigger that were not there when it was shown.
  const std::string advice = Run("create loc/Town" + std::string(kStyle) + "own.gpkg/houses");
  // pins is no table of its own but reads pins.csv whenever it is asked. Adding a layer writes a
  // row to gpkg_contents, and so the trigger would copy from pins.csv into notes as soon as the
  // advice adds its table.
  for (const std::string statement :
       {"CREATE VIRTUAL TABLE pins USING VirtualText('pins.csv', 'UTF-8', 0)",
        "CREATE TABLE notes (pin)",
        "CREATE TRIGGER look AFTER INSERT ON gpkg_contents BEGIN"
        " INSERT INTO notes SELECT COL001 FROM pins; END"}) {
    RunShell("ogrinfo own.gpkg -sql \"" + statement + '"');
  }
  const std::string way = advice.substr(advice.find("\n  GDAL_") + 1);
  // RunCommand instead of RunShell, because the text of GDAL is wanted and a failure is no fault
  // here. The command switches SpatiaLite off, as SPATIALITE_LOAD NO in the first test shows, so
  // the module behind pins doesn't exist for it and the trigger can't read the file.
  EXPECT_THAT(RunCommand("cd " + folder_.Native() + " && " + way.substr(0, way.find('\n'))).text,
              HasSubstr("no such module: VirtualText"));
}

// Nor does a view in a file from others get what the user adds to it: all goes into a new one.
TEST_F(OwnData, IsJoinedWithTablesOfOthersInANewFile) {
  Write("houses.csv", "number,street,city,lon,lat\n12,Elm St,Salem,-69.2,43.2\n");
  Write("streets.csv",
        "name,left_from,left_to,right_from,right_to,left_city,right_city,wkt\n"
        "Oak St,1,99,2,98,Salem,Salem,\"LINESTRING (-69.2 43.2, -69.21 43.21)\"\n");
  Run("load houses.csv own.gpkg/mine");
  Run("load streets.csv sent.gpkg/theirs");
  const std::string create = "create loc/Town 'United States and Canada - Houses and Streets' ";
  // The houses and the streets lie in two files. This is refused, and the advice copies both into
  // result/tables.gpkg, under the names houses and streets whatever they were called before.
  const std::string said = Run(create + "houses=own.gpkg/mine streets=sent.gpkg/theirs", 2);
  EXPECT_THAT(said, HasSubstr("new=result/tables.gpkg && GDAL_"));
  if (!HasGdal()) return;
  RunAdvice(said);
  Run(create + "houses=result/tables.gpkg/houses streets=result/tables.gpkg/streets");
  EXPECT_THAT(Run("find loc/Town '12 Elm St, Salem'"), HasSubstr("\n  -69.200000 43.200000"));
  // 50 is no house in the table but lies in the range 2 to 98 of the right side. The kind
  // StreetAddress shows that the copied streets answer, and the check above does so for the
  // houses.
  EXPECT_THAT(Run("find loc/Town '50 Oak St, Salem'"), HasSubstr("StreetAddress"));
}

// Follows the rights of a file through all that is made of it: from houses.csv to the GeoPackage,
// on to both files of the locator and to the table of answers. The later parts do the same for
// copies that the advice makes by a shell command.
TEST_F(OwnData, StaysAsPrivateAsTheFirstFile) {
  // Gives the bits as a number to be compared with an octal one such as 0600; a failure prints
  // both as decimals, 384 for 0600. The status is that of the target where the file is a link.
  const auto rights = [&](const std::string& file) {
    return static_cast<int>(std::filesystem::status(folder_.Native() + file).permissions());
  };
  Write("houses.csv", "number,street,city,lon,lat\n12,Elm St,Salem,-69.2,43.2\n");
  Run("load houses.csv open.gpkg/houses");
  // The empty name is the folder itself. It has to be open as well, or nobody could reach
  // open.gpkg, and there would be no other readers to think of.
  for (const char* path : {"", "/open.gpkg"}) chmod((folder_.Native() + path).c_str(), 0755);
  // Closed only after open.gpkg was made of it, so the same rows now lie in an open table and in a
  // closed source. Files made from here on have to follow the source.
  chmod((folder_.Native() + "/houses.csv").c_str(), 0600);
  Run("load houses.csv town.gpkg/houses");
  Run("create loc/Town" + std::string(kStyle) + "town.gpkg/houses");
  Run("table loc/Town open.gpkg/houses out.gpkg/located");
  // out.gpkg is made of an open table by a closed locator, and the closed one decides.
  for (const char* file : {"/town.gpkg", "/loc/Town.loc", "/loc/Town.lox", "/out.gpkg"}) {
    EXPECT_EQ(0600, rights(file)) << file;
  }
  // What others read is neither closed to them nor gets what they may not read.
  EXPECT_THAT(Run("load houses.csv open.gpkg/more", 2), HasSubstr("users who may not read"));

  // As files of old programs are called and written.
  Write("old.csv", "name,pin\nRen\351,1234\n");
  // The byte \351 before the comma is no UTF-8, so load refuses the file and shows a command that
  // writes a converted copy to result.
  chmod((folder_.Native() + "/old.csv").c_str(), 0600);
  const std::string advice = AdviceIn(Run("load old.csv old.gpkg/old", 2));
  // Before it is copied somebody else may have a link there.
  std::filesystem::create_directory_symlink("loc", folder_.Native() + "/result");
  // result exists as a link to loc, so the command must fail instead of writing through it. The
  // check behind it makes sure that no copy has reached loc.
  EXPECT_NE(RunCommand("cd " + folder_.Native() + " && " + advice).status, 0);
  EXPECT_FALSE(std::filesystem::exists(folder_.Native() + "/loc/old.csv"));
  // Takes away the link alone, not loc behind it, and so the same command can now make the folder.
  std::filesystem::remove(folder_.Native() + "/result");
  RunShell(advice);
  EXPECT_EQ(0700, rights("/result"));
  EXPECT_EQ(0600, rights("/result/old.csv"));
  // Where others may write they could exchange the new folder, too.
  chmod(folder_.Native().c_str(), 0775);
  // With 0775 the group may write the folder, and the same file gets another advice: the copy goes
  // below the home of the user.
  EXPECT_THAT(AdviceIn(Run("load old.csv old.gpkg/old", 2)), HasSubstr(" ~/result"));
  chmod(folder_.Native().c_str(), 0700);
  // The converted copy moves to a name that is itself no UTF-8. It keeps its rights of 0600, which
  // then show in old.gpkg, and the folder result stays behind, empty.
  std::filesystem::rename(folder_.Native() + "/result/old.csv", folder_.Native() + "/\374.csv");
  Run("load \374.csv old.gpkg/old");
  EXPECT_EQ(0600, rights("/old.gpkg"));
  // A Shapefile has its columns in another file.
  Write("map.shp", std::string("\0\0\x27\x0A", 4) + std::string(20, '\0'));
  Write("map.dbf", "");
  chmod((folder_.Native() + "/map.dbf").c_str(), 0600);
  // map.shp is open and map.dbf closed, and the copy has to be as closed as the stricter of the
  // two. It goes to result-2 because the folder result from above is still there.
  EXPECT_THAT(Run("load map.shp new.gpkg/map", 2), HasSubstr(" && chmod 600 result-2/map.csv\n"));
}

// Neither its reference data nor its place names: somebody else may have sent the style.
TEST_F(OwnData, IsNamedByTheUserAndNotByAStyle) {
  // Two street tables of the same form and extent that differ in the name, Harbor for the user's
  // and Secret for the other. What the locator finds thus tells which of them it was built of.
  Write("streets.csv",
        "id,name,left_from,left_to,right_from,right_to,left_zip,right_zip,wkt\n"
        "1,Harbor,2,98,1,99,04998,04998,\"LINESTRING (-69 43, -69 44)\"\n");
  Write("plans.csv",
        "id,name,left_from,left_to,right_from,right_to,left_zip,right_zip,wkt\n"
        "1,Secret,2,98,1,99,04998,04998,\"LINESTRING (-69 43, -69 44)\"\n");
  // As place names these rows would make Smith another word for 12 Harbor.
  Write("patients.csv", "patient,address\nSmith,12 Harbor\n");
  Run("load streets.csv town.gpkg/streets");
  Run("load plans.csv private.gpkg/plans");
  Run("load patients.csv private.gpkg/patients");
  std::stringstream style;
  style << std::ifstream(VREL_STYLES "/Locators/classic_streets.lot").rdbuf();
  // Used twice below, for the street table and for the place names, so the style names a file of
  // its own for both.
  const std::string file =
      "ProgID = vrelTassvirn.FileWorkspaceFactory; Path = " + folder_.Native() + "/private.gpkg\n";
  std::filesystem::create_directories(folder_.Native() + "/sent/Locators");
  // A copy of the style classic_streets, to which lines are added that name plans as the reference
  // data and patients as the place names. All else has to stay as it was, so that create accepts
  // the style.
  Write("sent/Locators/sent.lot",
        style.str() + "\nTolvane::Tolvane::RD.WorkspaceString = " + file +
            "Tolvane::RD.Val.Table1 = plans\nPlacenameAlias.WorkspaceString = " + file +
            "PlacenameAlias.Table = patients\nPlacenameAlias.AliasColumn = patient\n"
            "PlacenameAlias.AddressColumns = address\n");
  // The host inherits this and looks for its styles in sent/Locators, where the one called sent
  // has just been written.
  setenv("VREL_HOME", (folder_.Native() + "/sent").c_str(), 1);
  Run("create new/loc/Town sent town.gpkg/streets");  // both folders are made
  EXPECT_THAT(Run("find new/loc/Town '12 Harbor'"), HasSubstr("12 HARBOR"));
  // Status 1 is a search that ran and found nothing. Secret would be found had the table of the
  // style been taken, and Smith below had its place names been.
  Run("find new/loc/Town '12 Secret'", 1);
  Run("find new/loc/Town Smith", 1);

  // The two names differ in one capital only. The style is asked for as sent, which could mean
  // either, so create has to refuse instead of choosing one.
  std::filesystem::copy_file(folder_.Native() + "/sent/Locators/sent.lot",
                             folder_.Native() + "/sent/Locators/Sent.lot");
  EXPECT_THAT(Run("create new/loc/Other sent town.gpkg/streets", 2),
              HasSubstr("Several styles are called sent:"));
}

// Names of places and definitions are read before anything is made of them, whichever locator has them.
TEST_F(OwnData, ClosesTheAnswersThatHoldClosedTexts) {
  Write(
      "streets.csv",
      "id,name,suffix_type,left_from,left_to,right_from,right_to,left_city,right_city,left_zip,"
      "right_zip,state,wkt\n"
      "1,Harbor,Rd,2,98,1,99,Larkhaven,Larkhaven,04998,04998,ME,\"LINESTRING (-69 43, -69 44)\"\n");
  // The word Shelter stands in no street table. An answer to it can come only through this file,
  // and that proves that the locator has read it.
  Write("shelters.csv", "alias,address\nShelter,12 Harbor Rd\n");
  Write("places.csv", "place\nShelter\n");
  for (const std::string name : {"streets", "shelters", "places"}) {
    Run("load " + name + ".csv " + name + ".gpkg/" + name);
  }
  const std::string shelters = folder_.Native() + "/shelters.gpkg";
  const std::filesystem::path made = folder_.Native() + "/out.gpkg";
  // The folder is open, so that the rights of the single files decide who can read them.
  ASSERT_EQ(0, chmod(folder_.Native().c_str(), 0755));
  Run("create loc/Lines classic_streets streets.gpkg/streets");
  Run("create loc/Town" + std::string(kStyle) + "streets.gpkg/streets");
  // Adds the place names behind the properties of a finished locator. The one of the other kind
  // gets them below in its XML.
  std::ofstream(folder_.Native() + "/loc/Lines.loc", std::ios::app)
      << "\nPlacenameAlias.Table = shelters\nPlacenameAlias.WorkspaceString = "
      << "ProgID = vrelTassvirn.FileWorkspaceFactory.1; Path = " << shelters
      << "\nPlacenameAlias.AliasColumn = alias\nPlacenameAlias.AddressColumns = address\n";
  std::stringstream definition;
  definition << std::ifstream(folder_.Native() + "/loc/Town.loc.xml").rdbuf();
  // [^]* also matches line breaks, which a dot would not, and so the whole element goes, however
  // it is laid out.
  Write(
      "loc/Town.loc.xml",
      std::regex_replace(
          definition.str(), std::regex("<placename_alias_table>[^]*</placename_alias_table>"),
          "<placename_alias_table><workspace_properties><factory_progid>"
          "vrelTassvirn.FileWorkspaceFactory.1</factory_progid><path>" +
              shelters +
              "</path></workspace_properties><table>shelters</table><alias_field><field_name>alias"
              "</field_name></alias_field><address_fields><field>address</field></address_fields>"
              "</placename_alias_table>"));
  constexpr char kAnswer[] = "12 Harbor Rd, Larkhaven, ME 04998";
  // Three files that can be closed while all else is open: the place names for either kind of
  // locator, and the definition of the second one itself. The two kinds also differ in the name of
  // their address column and in how they write the answer.
  for (const auto& [locator, column, answer, file] :
       {std::tuple("Lines", "Street", "12 HARBOR RD", "/shelters.gpkg"),
        {"Town", "Address", kAnswer, "/shelters.gpkg"},
        {"Town", "Address", kAnswer, "/loc/Town.loc.xml"}}) {
    const std::string closed = folder_.Native() + file;
    const auto match = [&](const std::string& table, int status) {
      return Run("table loc/" + std::string(locator) + " places.gpkg/places out.gpkg/" + table +
                     " --column " + column + "=place",
                 status);
    };
    // The result is removed first, because a file that exists keeps its rights. Made anew it has
    // to get just those of the closed file, 0600 or 0644, and nothing stricter than needed.
    for (const mode_t rights : {0600, 0644}) {
      std::filesystem::remove(made);
      ASSERT_EQ(0, chmod(closed.c_str(), rights));
      match("places", 0);
      EXPECT_THAT(AnswersIn("out.gpkg/places"), testing::ElementsAre(answer));
      EXPECT_EQ(std::filesystem::perms(rights), std::filesystem::status(made).permissions());
    }
    // Not even for a while they stand in a file that others read.
    ASSERT_EQ(0, chmod(closed.c_str(), 0600));
    // out.gpkg is left from the last turn with 0644 while the source is closed again. The refusal
    // has to come before the line that names the columns, thus before any work on the rows.
    EXPECT_THAT(match("more", 2),
                AllOf(HasSubstr("users who may not read"), Not(HasSubstr(" from place"))));
    // Opens the file again, or the next case would have two closed files and couldn't tell which
    // one counted.
    ASSERT_EQ(0, chmod(closed.c_str(), 0644));
  }
  // A composite holds the names of their fields.
  const std::string lines = folder_.Native() + "/loc/Lines.loc",
                    all = folder_.Native() + "/All.loc";
  // loc/Town is open again after the loop above, so the rights of Lines.loc alone make the
  // difference.
  for (const mode_t rights : {0600, 0644}) {
    std::filesystem::remove(all);
    ASSERT_EQ(0, chmod(lines.c_str(), rights));
    Run("combine All loc/Town loc/Lines");
    EXPECT_EQ(std::filesystem::perms(rights), std::filesystem::status(all).permissions());
  }
}

// Somebody else who may write the shared folder has put links and a composite there.
TEST_F(OwnData, OfAClosedFolderIsNotForOthersToName) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  Write("houses.csv", "number,street,city,lon,lat\n12,Elm St,Salem,-69.2,43.2\n");
  Run("load houses.csv home.gpkg/houses");
  Run("create home/Town" + std::string(kStyle) + "home.gpkg/houses");
  // The composite lies in the shared folder and names a locator in home. It is made while home is
  // still open, and home is closed only below.
  Run("combine shared/All home/Town");
  const std::string home = folder_.Native() + "/home", shared = folder_.Native() + "/shared";
  // The table and its source move into home after the locators were made, so that all of it lies
  // behind the rights of that one folder. home/Town still has to answer further down.
  std::filesystem::rename(folder_.Native() + "/home.gpkg", home + "/town.gpkg");
  std::filesystem::rename(folder_.Native() + "/houses.csv", home + "/houses.csv");
  // The targets count from shared, hence the step up; both lead into home.
  std::filesystem::create_directory_symlink("../home", shared + "/folder");
  std::filesystem::create_symlink("../home/town.gpkg", shared + "/link.gpkg");
  for (const auto& [folder, rights] : {std::pair(folder_.Native(), 0755), {home, 0700}}) {
    ASSERT_EQ(0, chmod(folder.c_str(), rights));
  }
  // Where others read what is made of closed files, the user hears of it: somebody may have sent the composite, or have
  // given the folder its name.
  Run("load home/houses.csv open.gpkg/houses");
  // Told or not depends on where the result goes: from home into shared the user hears of it, from
  // home into home there is nothing to tell. In the first case the input is open, and the closed
  // folder comes in through the composite alone.
  for (const auto& [command, is_told] :
       {std::pair("table shared/All open.gpkg/houses shared/a.gpkg/x", true),
        {"table shared/All home/town.gpkg/houses home/b.gpkg/x", false},
        {"load home/houses.csv shared/c.gpkg/x", true},
        {"create shared/Town 'United States and Canada - Houses and Streets' "
         "houses=home/town.gpkg/houses",
         true},
        {"combine --broker shared/Any home/Town", true},
        {"load home/houses.csv home/d.gpkg/x", false}}) {
    // Expects status 0 in each case: the host tells the user, but does the work all the same.
    const std::string said = Run(command);
    EXPECT_EQ(is_told, said.find("/home, which is closed to ") != said.npos) << said;
  }
  // A folder whose name runs on like a sentence has to stand in quotes in the same message.
  std::filesystem::create_directory(home + "/it. Run x");
  std::filesystem::copy_file(home + "/houses.csv", home + "/it. Run x/houses.csv");
  EXPECT_THAT(Run("load 'home/it. Run x/houses.csv' shared/e.gpkg/x"),
              HasSubstr("/it. Run x\", which is closed to "));
  // The same four commands run twice. As long as the links and the composite belong to root, who
  // runs the host, they work; once they belong to somebody else, each is refused.
  for (const uid_t maker : {0, 65534}) {
    for (const char* name : {"/folder", "/link.gpkg", "/All.loc"}) {
      // lchown changes the links themselves and leaves what they lead to with root.
      ASSERT_EQ(0, lchown((shared + name).c_str(), maker, maker));
    }
    // Keeps the results of the two turns apart, so the second can't be refused for a name that is
    // taken.
    const std::string to = maker == 0 ? "mine" : "theirs";
    for (const std::string& command : std::vector<std::string>{
             "load shared/folder/houses.csv " + to + ".gpkg/houses",
             "create " + to + "/Town" + kStyle + "shared/link.gpkg/houses",
             "find shared/folder/Town '12 Elm St, Salem'", "find shared/All '12 Elm St, Salem'"}) {
      const std::string said = Run(command, maker == 0 ? 0 : 2);
      if (maker != 0) EXPECT_THAT(said, HasSubstr("able to read that")) << command;
    }
  }
  for (const char* name : {"a\nb", "C:"}) {  // which would be "a b" or a drive in a file
    // Both links lead to home, whose locator could be combined; the name alone is the reason to
    // refuse.
    std::filesystem::create_directory_symlink("home", folder_.Native() + '/' + name);
    EXPECT_THAT(Run(std::string("combine Odd './") + name + "/Town'", 2), HasSubstr("rename it"));
  }
  // shared/folder belongs to somebody else since the last turn of the loop. Nothing may be written
  // through it, and the check on home/new makes sure that nothing was left before the refusal.
  Run("words shared/folder/new home/Town", 2);
  EXPECT_FALSE(std::filesystem::exists(home + "/new"));
  // Now everybody may read home, so reading through the link would give nothing away. Writing is a
  // matter of its own and is still refused.
  ASSERT_EQ(0, chmod(home.c_str(), 0755));
  EXPECT_THAT(Run("load home/houses.csv shared/link.gpkg/more", 2),
              HasSubstr("able to write that"));
}

// Locators of a colleague name what only the user can read, each in its own way.
TEST_F(OwnData, IsReadOutForNobodyWhoCannotReadIt) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  Write("streets.csv",
        "FULLNAME,LFROMADD,LTOADD,RFROMADD,RTOADD,CITYL,CITYR,wkt\n"
        "Elm St,1,99,2,98,Salem,Salem,\"LINESTRING (-69.2 43.2, -69.21 43.21)\"\n");
  const std::string all = folder_.Native(), shared = all + "/shared/", home = all + "/home/";
  // Makes the same set twice, once in shared and once in home, with the same names. A changed path
  // in a locator thus leads to something that would work, and a refusal can't come from a missing
  // file.
  for (const std::string folder : {"shared", "home"}) {
    Run("load streets.csv " + folder + ".gpkg/streets");
    Run("create " + folder + "/Town" + kStyle + folder + ".gpkg/streets");
    Run("create " + folder + "/Lines classic_streets " + folder + ".gpkg/streets");
    Run("combine --broker " + folder + "/Any " + folder + "/Town");
    Run("words '" + folder + "/Any words' " + folder + "/Town");
    std::filesystem::rename(all + '/' + folder + ".gpkg", all + '/' + folder + "/own.gpkg");
  }
  Run("combine shared/All shared/Town");
  // An open composite that names a closed locator. One of the cases below reaches home through it
  // in two steps, without naming home itself.
  Run("combine open/Town home/Town");
  Write("home/work.tql", "URL=http://127.0.0.1:1/\n");
  for (const auto& [folder, rights] : {std::pair(all, 0755), {home, 0700}}) {
    ASSERT_EQ(0, chmod(folder.c_str(), rights));
  }
  // Each case puts one property with a new value into a copy of a locator in shared. is_closed
  // tells whether the value leads to something in home; those that stay in shared are there to
  // show that not every path is refused.
  struct Case {
    std::string locator, property, value;
    bool is_closed = true;
  };
  const std::string tables = "ProgID = vrelTassvirn.FileWorkspaceFactory.1; Conn = (DATABASE=";
  for (const auto& [locator, property, value, is_closed] : std::initializer_list<Case>{
           {"All", "CL.Town.LocWks", "Type=Local;Path=\"../home\""},
           {"All", "CL.Town.LocWks", "Type=Local;Path=\"../open\""},  // which leads the user there
           {"All", "CL.Town.LocWks", "Type=Local;Path=\".\"", false},
           {"All", "CL.Town.LocWk\u017F", "Type=Local;Path=\"../home\""},  // an S to a property set
           {"All", "CL.Town.LocWks",
            "Type=Remote;Conn=(ConnProps=(ConnectionFile=" + home + "work.tql))"},
           {"Any", "CL.Town.LocWks", "Type=Local;Path=\"../home\""},
           {"Any", "BrokerDataFolder", "../home/Any words"},
           {"Any", "BrokerDataFolder", "Any words", false},
           {"Any", "HotFix.FeatureService", "../home/own.gpkg"},
           {"Lines", "RD.WorkspaceString", tables + home + "own.gpkg)"},
           {"Lines", "RD.WorkspaceString", tables + shared + "own.gpkg)", false},
           // A connection to one reader, and a description to the next.
           {"Lines", "RD.WorkspaceString",
            "Type=Local;Path=\"x;" + tables + home + "own.gpkg);y=\""}}) {
    std::ifstream in(shared + locator + ".loc");
    std::ofstream out(shared + "New.loc");
    // Cut before the long s, a letter whose capital is S. For that property all lines that start
    // with CL.Town.LocWk go, the usual spelling among them, so the odd one is left alone. Other
    // properties have no such letter: find gives npos, and the whole name is compared.
    const std::string old = property.substr(0, property.find("\u017F"));
    for (std::string line; std::getline(in, line);) {
      if (!line.starts_with(old)) out << line << '\n';
    }
    // The HotFix lines are written for every case, though just one of them names a feature
    // service.
    out << property << " = " << value << "\nHotFix.User = x\nHotFix.Password = x\n"
        << "HotFix.NameField = FULLNAME\n";
    // out lives to the end of the turn, so without this the last lines could still wait in its
    // buffer when the host reads the file.
    out.close();
    for (const uid_t maker : {0, 65534}) {
      ASSERT_EQ(0, chown((shared + "New.loc").c_str(), maker, maker));
      // The function of the base, since the status differs from case to case: a refusal, an
      // answer, or another failure of a value that leads nowhere useful.
      const std::string said = ConsoleHostTest::Run("find shared/New '12 Elm St, Salem'").text;
      const bool is_refused = said.find("able to read that") != said.npos;
      // Refused just if both hold: the value leads into home, and the file belongs to somebody
      // else. The same file of root has to pass, whatever else becomes of the request.
      EXPECT_EQ(is_closed && maker != 0, is_refused) << property << " = " << value << '\n' << said;
      // suggest reads the same properties by another command and must not be a way round the
      // refusal of find.
      if (is_refused) EXPECT_THAT(Run("suggest shared/New Elm", 2), HasSubstr("able to read that"));
      // A case that stays in shared has to give a real answer, for both owners.
      if (!is_closed) EXPECT_THAT(said, HasSubstr("Status M")) << property;
    }
  }
  // The user's own locators answer him, also where a group may write them.
  ASSERT_EQ(0, chown(shared.c_str(), 0, 5678));
  ASSERT_EQ(0, chmod(shared.c_str(), 02775));
  const mode_t usual = umask(002);
  Run("combine shared/Own home/Town");
  // The mask belongs to the whole process, so the former one returns before anything else is made.
  umask(usual);
  EXPECT_THAT(Run("find shared/Own '12 Elm St, Salem'"), HasSubstr("Status M"));
}

// The names are those of the street standard of the United States.
TEST_F(OwnData, OfStreetsWithTheirPostalTowns) {
  // The towns of the first pair are both Unincorporated, a word that no address has, and the
  // postal ones are Salem. create has to pass over the first pair although it comes earlier in the
  // table.
  Write("streets.csv",
        "FromAddr_L,ToAddr_L,FromAddr_R,ToAddr_R,St_Name,St_PosTyp,IncMuni_L,IncMuni_R,PostComm_L,"
        "PostComm_R,State_L,State_R,wkt\n1,99,2,98,Elm,Street,Unincorporated,Unincorporated,Salem,"
        "Salem,ME,ME,\"LINESTRING (-69.2 43.2, -69.21 43.21)\"\n");
  Run("load streets.csv town.gpkg/streets");
  EXPECT_THAT(Run("create Town" + std::string(kStyle) + "town.gpkg/streets"),
              HasSubstr("left_city=PostComm_L, right_city=PostComm_R, line_state=State_L\n"));
  // The same column has another role in this style, state instead of line_state, and has to be
  // found for it as well.
  EXPECT_THAT(Run("create Lines 'United States and Canada - Streets' town.gpkg/streets"),
              HasSubstr(", state=State_L, "));
  EXPECT_THAT(Run("find Town '12 Elm St, Salem, ME'"), HasSubstr("Status M"));
}

// A library that can't be loaded must end in status 2 with its name. Status 1 would say that the
// house doesn't exist.
TEST_F(OwnData, IsNeitherElsewhereNorAbsentWhereALibraryIsMissing) {
  // The place is a polygon, not a point as in the other tests. The locator is finished while the
  // library still works, so only the two requests below meet the one that doesn't.
  Write("houses.csv",
        "number,name,zip,wkt\n12,Elm St,04998,\"POLYGON ((-69.2 43.2, -69.2 43.201, -69.201 43.2, "
        "-69.2 43.2))\"\n");
  Run("load houses.csv town.gpkg/houses");
  Run("create loc/Town" + std::string(kStyle) + "town.gpkg/houses");
  Write(VREL_LIBRARY_GEOS, "");  // found first, and no library
  setenv("LD_LIBRARY_PATH", folder_.Native().c_str(), 1);
  for (const char* request : {"find loc/Town '12 Elm St, 04998'", "reverse loc/Town -69.2 43.2"}) {
    EXPECT_THAT(Run(request, 2), HasSubstr(VREL_LIBRARY_GEOS));
  }
  // The variable would be inherited by each host that this process starts later.
  unsetenv("LD_LIBRARY_PATH");
}

// Load takes no GeoJSON but shows how to make a table of it. Behind that both ways meet in
// town.gpkg/houses, and the rest tests how the columns of customers are told apart.
TEST_F(OwnData, OfAGeoJsonFileAndCustomersInFiveColumns) {
  Write("houses.geojson",
        R"({"type": "FeatureCollection", "features": [
{"type": "Feature", "properties": {"number": "12", "street": "ELM ST", "city": "Salem", "region": "ME",
 "postcode": "04998"}, "geometry": {"type": "Point", "coordinates": [-69.2001, 43.2001]}}]})");
  const std::string advice = Run("load houses.geojson town.gpkg/houses", 2);
  ASSERT_THAT(advice, HasSubstr(" ogr2ogr "));
  if (HasGdal()) {
    RunAdvice(advice);
    Run("load result/houses.csv town.gpkg/houses");
  } else {
    // The same columns and values as the converted file has, so that the checks below hold with
    // and without GDAL.
    Write(
        "same.csv",
        "number,street,city,region,postcode,lon,lat\n12,ELM ST,Salem,ME,04998,-69.2001,43.2001\n");
    Run("load same.csv town.gpkg/houses");
  }
  EXPECT_THAT(Run("create loc/Town" + std::string(kStyle) + "town.gpkg/houses"),
              HasSubstr("number=number, name=street, city=city, state=region, zip=postcode\n"));
  Write("customers.csv",
        "Name,House No,Street,Town,ST,Post Code\nA,12,Elm Street,Salem,ME,04998\n");
  Write("others.csv", "Number,Address,Town\n4711,12 Elm St,Salem\n");  // the customer's
  // Neither Where nor Which says what it holds, so the user has to name both below.
  Write("odd.csv", "Name,Phone,Where,Which\nA,802 555 0143,12 Elm St,Salem\n");
  Write("towns.csv", "Name,Which\nA,Salem\n");
  // A code as a number has lost its zero and gained a fraction: 4998.0 has to be read as 04998 and
  // 12.0 as 12. The other row has a street without a number and stays unmatched.
  Write("fractions.csv", "No,Street,Town,Zip\n,Oak Ave,Salem,\n12.0,Elm St,Salem,4998.0\n");
  // Here the streets themselves begin with a number, 104 St and 5 Ave. That must not be taken for
  // a house number, for which there is a column already.
  Write("numbered.csv", "House No,Street,Town\n12,104 St,Salem\n14,5 Ave,Salem\n");
  for (const char* name : {"customers", "others", "odd", "towns", "fractions", "numbered"}) {
    Run(std::string("load ") + name + ".csv in.gpkg/" + name);
  }
  EXPECT_EQ(
      Run("table loc/Town in.gpkg/customers out.gpkg/a"),
      "Street from \"House No\" and Street, City from Town, State from ST, Zip from \"Post Code\"\n"
      "1 matched, 0 tied, 0 unmatched\n  found: 1 house\n");
  // Number holds 4711, which belongs to the customer, and Address begins with the house number
  // itself. Had both been joined, 4711 would stand before 12 and the row would not match.
  EXPECT_EQ(Run("table loc/Town in.gpkg/others out.gpkg/b"),
            "Street from Address, City from Town\n  without a column: State, Zip\n"
            "1 matched, 0 tied, 0 unmatched\n  found: 1 house\n");
  EXPECT_THAT(Run("table loc/Town in.gpkg/fractions out.gpkg/d"),
              HasSubstr("\n1 matched, 0 tied, 1 unmatched\n"));
  EXPECT_THAT(Run("table loc/Town in.gpkg/numbered out.gpkg/e"),
              HasSubstr("Street from \"House No\" and Street, City from Town\n"));
  // Nothing is guessed from a table with two unclear columns. The message names them and gives the
  // command to type, with the user's own paths in it.
  EXPECT_THAT(Run("table loc/Town in.gpkg/towns out.gpkg/c", 2),
              AllOf(HasSubstr("it has Name, Which. Name the one"),
                    HasSubstr(" table loc/Town in.gpkg/towns out.gpkg/c --column NAME")));
  // Two columns without their roles: the host can't tell which is the street, and asks for the
  // form with the equals sign.
  EXPECT_THAT(Run("table loc/Town in.gpkg/odd out.gpkg/c --column Where --column Which", 2),
              HasSubstr("as in --column Street=Which"));
  // Street=Where stands alone and City=Which behind --column; both forms are taken, also mixed.
  // The table c is still free, since the two attempts above were refused.
  EXPECT_EQ(Run("table loc/Town in.gpkg/odd out.gpkg/c Street=Where --column City=Which"),
            "Street from Where, City from Which\n  without a column: State, Zip\n"
            "1 matched, 0 tied, 0 unmatched\n  found: 1 house\n");
}

// Tries by many names how a column of house numbers is known, first in reference data and then in
// tables of customers. Where the name is not enough, the host asks instead of guessing.
TEST_F(OwnData, WithHouseNumbersInAColumnOfAnyName) {
  Write("houses.csv",
        "number,street,city,lon,lat\n12,Elm St,Salem,-69.2,43.2\n14,Elm St,Salem,-69.21,43.2\n");
  Run("load houses.csv town.gpkg/houses");
  Run("create loc/Town" + std::string(kStyle) + "town.gpkg/houses");
  // "No" counts rows.
  for (const auto& [columns, said] :
       {std::pair("No,Hse Nbr,Str,Twn", "number=\"Hse Nbr\", name=Str, city=Twn"),
        {"Parcel,Site House No,Site St,Site City",
         "number=\"Site House No\", name=\"Site St\", city=\"Site City\""},
        {"Id,Customer No,Customer Street,City", " --column number=NAME\n"},
        {"No,Name,Street,City", " --column number=NAME\n"}}) {
    Write("a.csv", std::string(columns) + ",lon,lat\n7,12,Elm St,Salem,-69.2,43.2\n");
    // The list of columns also serves as the name of the table, which keeps the cases apart but
    // needs quotes for its blanks.
    Run("load a.csv 't.gpkg/" + std::string(columns) + "'");
    // The status is not checked here, because the message is what counts in cases that are settled
    // and in those that are not.
    EXPECT_THAT(RunHostIn(folder_.Native(), "create 'loc/" + std::string(columns) + "'" + kStyle +
                                                "'t.gpkg/" + columns + "'")
                    .text,
                HasSubstr(said));
  }
  int tables = 0;
  // The names with a blank or a # already have their quotes: in the file these are the quotes of
  // CSV, and in the answer those that the host sets, so one text fits both.
  for (const std::string column : {"House", "ST_NUM", "\"St No\"", "\"House #\"", "HSE_NO",
                                   "add_number", "addnum", "\"Street Number\""}) {
    const std::string table = "in.gpkg/" + std::to_string(++tables),
                      out = "out.gpkg/" + std::to_string(tables);
    // Were No taken for the house number, 7 and 8 would be looked for, and neither is in Elm St.
    Write("a.csv", "No," + column + ",Street,City\n7,12,Elm St,Salem\n8,14,Elm St,Salem\n");
    Run("load a.csv " + table);
    EXPECT_EQ(Run("table loc/Town " + table + " " + out),
              "Street from " + column +
                  " and Street, City from City\n"
                  "2 matched, 0 tied, 0 unmatched\n  found: 2 houses\n");
  }
  // The answers are matched again.
  EXPECT_THAT(Run("table loc/Town out.gpkg/1 again.gpkg/1"), HasSubstr("\n2 matched, 0 tied"));
  // Of any other name they stand beside the street.
  Write("a.csv", "Id,House,Nr,Street,City,Age\n3,Rose Cottage,12,Elm St,Salem,34\n");
  Write("b.csv", "House,Street,City,Nr\nRose Cottage,Elm St,Salem,4711\n");
  for (const std::string name : {"a", "b"}) Run("load " + name + ".csv in.gpkg/" + name);
  EXPECT_THAT(Run("table loc/Town in.gpkg/a out.gpkg/a"),
              AllOf(HasSubstr("Street from Nr and Street, City from City\n1 matched"),
                    HasSubstr("  found: 1 house\n")));
  // Elsewhere it may count anything.
  EXPECT_THAT(Run("table loc/Town in.gpkg/b out.gpkg/b"),
              HasSubstr("\n  --column Street=NUMBERS --column Street=Street\n"));
  // Two columns for one field are joined in the order in which they are given, number before
  // street.
  EXPECT_THAT(Run("table loc/Town in.gpkg/b out.gpkg/c --column Street=Nr --column Street=Street"),
              HasSubstr("Street from Nr and Street, City from City\n"));
}

// Spreadsheets write them so once a column is formatted as numbers.
TEST_F(OwnData, WithCommasBehindTheThousands) {
  // 101,103 has the same form as 1,234 but is a list of two houses. The answer names the column
  // number alone as changed. 567 and 8A stand in the same column as 1,234 and have to do no harm
  // to it.
  Write("houses.csv",
        "number,street,city,lon,lat,houses\n\"1,234\",Elm St,Salem,-69.2,43.2,\"101,103\"\n"
        "567,Elm St,Salem,-69.21,43.2,105\n8A,Elm St,Salem,-69.22,43.2,8\n");
  EXPECT_EQ(Run("load houses.csv t.gpkg/houses"),
            "3 rows in t.gpkg/houses\n"
            "Numbers such as 1,234 are now 1234 in number\n");
  Run("create loc/Town" + std::string(kStyle) + "t.gpkg/houses");
  EXPECT_THAT(Run("find loc/Town '1234 Elm St, Salem'"),
              HasSubstr("1234 Elm St, Salem\n  -69.2000"));
  // With semicolons between the columns a comma is the decimal sign, so 1,234 is a little more
  // than one. The exact answer shows that no thousands are reported.
  Write("fractions.csv", "lon;lat;weight\n-69,2;43,201;1,234\n-69,21;43;5\n");
  EXPECT_EQ(Run("load fractions.csv t.gpkg/fractions"), "2 rows in t.gpkg/fractions\n");
}

// Somebody who knows the town sees by it what is wrong.
TEST_F(OwnData, LiesWhereItIsSaid) {
  int tables = 0;
  // The first rows have latitude and longitude interchanged, which puts 69.2 south. A wide range
  // gets the numbers of the rows at its ends, so the odd one can be looked up; of the two rows at
  // -1,-1 the first is named, row 2.
  for (const auto& [rows, said] : std::initializer_list<std::pair<std::string, std::string>>{
           {"43.2,-69.2\n43.3,-69.3\n",
            "The places lie from 43.2° E to 43.3° E and from 69.3° S to 69.2° S. That is "
            "Antarctica: longitude and latitude may be interchanged\n"},
           {"-69.2,43.2\n69.2,43.2\n",
            "The places lie from 69.2° W (row 1) to 69.2° E (row 2) and at 43.2° N\n"},
           {"-69.2,43.2\n-1,-1\n-69.21,43\n-1,-1\n",
            "The places lie from 69.21° W (row 3) to 1° W (row 2) and from 1° S (row 2) to 43.2° N "
            "(row 1)\n"},
           // Alaska, Hawaii and Florida.
           {"-149.9,61.218\n-157.858,21.307\n-80.19,25.76\n",
            "The places lie from 157.858° W (row 2) to 80.19° W (row 3) and from 21.307° N (row 2) "
            "to 61.218° N (row 1)\n"}}) {
    const std::string table = std::to_string(++tables);
    // Each line break becomes the rest of an address, so the cases need to give nothing but their
    // coordinates.
    Write("a.csv", "lon,lat,number,street,city\n" +
                       std::regex_replace(rows, std::regex("\n"), ",12,Elm St,Salem\n"));
    Run("load a.csv a.gpkg/" + table);
    EXPECT_THAT(Run("create " + table + kStyle + "a.gpkg/" + table), HasSubstr("\n  " + said));
  }
  // Nor are these places.
  for (const auto& [row, said] : std::initializer_list<std::pair<std::string, std::string>>{
           {"43.2,-120.1", "longitude and latitude may be interchanged"},
           {"-999,-999", "nothing for an unknown place"},
           {"lon,lat", "the names of the columns stand there again"}}) {
    Write("a.csv", "lon,lat\n" + row + "\n");
    EXPECT_THAT(Run("load a.csv a.gpkg/" + std::to_string(++tables)),
                AllOf(HasSubstr("1 row, without places, in"), HasSubstr(said)));
  }
}

// What spreadsheets make of them.
TEST_F(OwnData, WithNumbersAndTownsThatCannotBeUsed) {
  std::string csv = "number,street,city,lon,lat\n";
  // Dates, powers of ten, error texts and signs that a spreadsheet makes of house numbers. These
  // eight rows have no town, either, which counts for the second message.
  for (const char* number : {"2-Dec", "Dec 12", "1.35E+04", "#REF!", "'12", "\"=\"\"12\"\"\"",
                             "1\u00A0234", "12/2/2024"}) {
    csv += std::string(number) + ",Elm St,,-69.2,43.2\n";
  }
  // Eight rows with a town. With those above this makes 16, of which 8 have none.
  for (const char* number :
       {"", "12", "12A", "12-14", "12 1/2", "12-REAR", "N6W23001", "12 Apt. 3"}) {
    csv += std::string(number) + ",Elm St,Salem,-69.2,43.2\n";
  }
  Write("a.csv", csv);
  // One more row without a town: 9 of 17, more than half. In the first table it is 8 of 16, and
  // there the message on towns must not come.
  Write("b.csv", csv + "12,Oak Ave,,-69.2,43.2\n");
  Run("load a.csv t.gpkg/a");
  Run("load b.csv t.gpkg/b");
  const std::string numbers =
                        "  In 7 rows the house number cannot be used, such as \"2-Dec\" in the "
                        "column number: no such row",
                    towns = "  9 of 17 rows have no town, and will not be found with";
  EXPECT_THAT(Run("create A" + std::string(kStyle) + "t.gpkg/a"),
              AllOf(HasSubstr(numbers), Not(HasSubstr("have no town"))));
  EXPECT_THAT(Run("create B" + std::string(kStyle) + "t.gpkg/b"),
              AllOf(HasSubstr(numbers), HasSubstr(towns)));
  // With houses on one side only.
  Write("streets.csv",
        "street,left_from,left_to,right_from,right_to,left_city,right_city,wkt\n"
        "Elm St,,,1,99,,Salem,\"LINESTRING (-69.2 43.2, -69.2 43.3)\"\n");
  Run("load streets.csv t.gpkg/streets");
  EXPECT_THAT(Run("create C 'United States and Canada - Streets' t.gpkg/streets"),
              Not(HasSubstr("have no town")));
  // Two houses 12 in Elm St, one in ME and one whose state is not told, and a 14 without a state.
  // A missing state doesn't shut a house out, as the 14 shows, but it weighs less than the right
  // one.
  Write("d.csv",
        "number,street,state,lon,lat\n12,Elm St,ME,-69.2,43.2\n14,Elm St,,-69.2,43.21\n"
        "12,Elm St,,-72.2,43.2\n");
  Run("load d.csv t.gpkg/d");
  Run("create D" + std::string(kStyle) + "t.gpkg/d");
  EXPECT_THAT(Run("find D '14 Elm St, ME'"), HasSubstr("14 Elm St\n"));
  // A house that surely lies there is no tie with one that may.
  EXPECT_THAT(Run("find D '12 Elm St, ME'"),
              AllOf(HasSubstr("12 Elm St, ME\n"), HasSubstr("Status M")));
}

// Mail names the post office's town. No neighbour there takes the place of a house with the number and the code.
TEST_F(OwnData, AskedByTheTownOfThePostOffice) {
  // The code 04998 covers Salem City and Dover, and there is another 93 Elm St with the code
  // 04997, which must not come up in any of the cases.
  Write("a.csv",
        "number,street,city,state,zip,lon,lat\n91,Elm St,Salem City,ME,04998,-69.2,43.2\n"
        "93,Elm St,Dover,ME,04998,-69.3,43.2\n93,Elm St,Orland,ME,04997,-69.4,43.2\n"
        "12,Route 102,Salem City,ME,04998,-69.2,43.3\n20,Route 102,Dover,ME,04998,-69.3,43.3\n");
  Run("load a.csv t.gpkg/a");
  Run("create A" + std::string(kStyle) + "t.gpkg/a");
  // House and code together outweigh the town: 93 is found in Dover though Salem is asked for, and
  // not 91 as its neighbour in Salem City. 95 exists nowhere, and there the neighbour 91 is right.
  // In the last two the 102 belongs to the name of the street and 20 is the house.
  for (const auto& [asked, found] :
       {std::pair("93 Elm St, Salem", "93 Elm St, Dover"),
        std::pair("93 Elm St, Salem City", "93 Elm St, Dover"),
        std::pair("93 Elm St, West Salem", "93 Elm St, Dover"),  // no town of the data
        std::pair("91 Elm St, Dover", "91 Elm St, Salem City"),
        std::pair("95 Elm St, Salem", "91 Elm St, Salem City"),
        std::pair("4-93 Elm St, Salem", "93 Elm St, Dover"),  // flat 4
        std::pair("20 Route 102, Salem", "20 Route 102, Dover"),
        std::pair("20 Highway 102, Salem", "20 Route 102, Dover")}) {
    // Each question is asked with the state, without it and with a country behind, as the weight
    // of the town could change with what else is there.
    for (const std::string end : {", ME 04998'", " 04998'", ", ME 04998, USA'"}) {
      EXPECT_THAT(Run("find A '" + std::string(asked) + end), HasSubstr(found)) << asked << end;
    }
  }
}

// A number that the street lacks lies between its neighbours, those on its own side of the street first.
TEST_F(OwnData, AskedForNumbersBetweenItsHouses) {
  Write("a.csv",
        "number,street,city,lon,lat\n10,Elm St,Salem,-69.2,43.2\n14,Elm St,Salem,-69.2,43.204\n"
        "24,Elm St,Salem,-69.2,43.214\n11,Elm St,Salem,-69.203,43.2\n12,Elm St,Dover,-69.4,43.3\n");
  Run("load a.csv t.gpkg/a");
  Run("create A" + std::string(kStyle) + "t.gpkg/a");
  // 20 lies six tenths of the way from 14 to 24, so 43.204 + 0.6 * 0.010 = 43.210. For 13 there is
  // one odd house, 11, and the next even one is 14: two thirds of the way gives -69.201 and
  // 43.202667. It is still named after 11, on its own side, though 14 is nearer. Beyond the last
  // house 26 gets the place of 24. The 12 in Dover takes no part.
  for (const auto& [asked, house, place] :
       {std::tuple("12", "10", "-69.200000 43.202000"),  // as near to 14, and no tie
        std::tuple("20", "24", "-69.200000 43.210000"),
        std::tuple("13", "11", "-69.201000 43.202667"),
        std::tuple("26", "24", "-69.200000 43.214000")}) {
    EXPECT_THAT(Run("find A '" + std::string(asked) + " Elm St, Salem'"),
                AllOf(HasSubstr(std::string(house) + " Elm St, Salem\n  " + place),
                      HasSubstr("Status M"), HasSubstr("Addr_type NearestAddress")));
  }
  // The second number is there, and has its own place.
  EXPECT_THAT(Run("find A '12-24 Elm St, Salem'"),
              HasSubstr("24 Elm St, Salem\n  -69.200000 43.214000  Addr_type PointAddress"));
  // Nothing lies between two towns of one name, nor between the two ends of a map.
  Write("b.csv",
        "number,street,city,lon,lat\n10,Oak St,Salem,-69.25,43.2\n14,Oak St,Salem,-122.9,44.9\n"
        "10,Fir St,Attu,179.9995,52.9\n14,Fir St,Attu,-179.9995,52.9\n");
  Run("load b.csv t.gpkg/b");
  Run("create B" + std::string(kStyle) + "t.gpkg/b");
  EXPECT_THAT(Run("find B '12 Oak St, Salem'"), HasSubstr("\n  -69.2"));
  EXPECT_THAT(Run("find B '12 Fir St, Attu'"), HasSubstr("\n  179.99"));
}

// What stands between the street and the code counts, too: a direction, and the town behind a remark.
TEST_F(OwnData, AskedWithWordsBehindTheStreet) {
  Write("a.csv",
        "number,street,city,state,zip,lon,lat\n14,N Main St,Salem,ME,04998,-69.2,43.2\n"
        "16,S Main St,Salem,ME,04998,-69.3,43.2\n20,N Main St,Salem,ME,04998,-69.2,43.3\n"
        "20,S Main St,Salem,ME,04998,-69.3,43.3\n93,Elm St,Salem,ME,04998,-69.4,43.2\n"
        "93,Elm St,Dover,ME,04998,-69.5,43.2\n95,Elm St,East Dover,ME,04998,-69.6,43.2\n"
        "7,Long Meadow Rd,Salem,ME,04998,-69.2,43.4\n1,Long Mdw,Dover,ME,04998,-69.5,43.4\n");
  Run("load a.csv t.gpkg/a");
  Run("create A" + std::string(kStyle) + "t.gpkg/a");
  // The direction weighs more than the number: there is no 14 on S Main St, so 16 S comes up and
  // not 14 N. For 20, which both streets have, the letter alone decides. The remarks in the others
  // must neither hide the town behind them nor be taken for one, and each is asked with both towns
  // where 93 exists.
  for (const auto& [asked, found] :
       {std::pair("14 Main St, S., Salem", "16 S Main St, Salem"),
        std::pair("14 Main St, S. Apt 4, Salem", "16 S Main St, Salem"),
        std::pair("20 Main St, S. Apt 4, Salem", "20 S Main St, Salem"),
        std::pair("20 Main St, N. Apt 4, Salem", "20 N Main St, Salem"),
        std::pair("93 Elm St (off), Salem", "93 Elm St, Salem"),
        std::pair("93 Elm St (off), Dover", "93 Elm St, Dover"),
        std::pair("93 Elm St, leave at door, Salem", "93 Elm St, Salem"),
        std::pair("93 Elm St, leave at door, Dover", "93 Elm St, Dover"),
        std::pair("93 Elm St w/garage, Salem", "93 Elm St, Salem"),
        std::pair("Store, 95 Elm St (off), East Dover", "95 Elm St, East Dover"),
        std::pair("93 Elm St w/garage, Dover", "93 Elm St, Dover")}) {
    EXPECT_THAT(Run("find A '" + std::string(asked) + ", ME 04998'"), HasSubstr(found)) << asked;
  }
  // Another town has a street whose type is the end of this one's name.
  for (const char* end : {"", ", ME"}) {
    EXPECT_THAT(Run("find A '7 Long Meadow Rdd, Salem" + std::string(end) + "'"),
                HasSubstr("7 Long Meadow Rd, Salem"));
  }
}

// No place on a street takes the place of a house whose table does not tell the state.
TEST_F(OwnData, WithStatesOfStreetsAlone) {
  Write("a.csv", "number,street,city,lon,lat\n12,Elm St,Salem,-69.2,43.2\n");
  // The second line covers 2 to 98 and thus 12, and it has the state that is asked for and that
  // the house lacks. Its place would lie north of 43.4, so the latitude 43.2 proves that the house
  // has won.
  Write("b.csv",
        "street,city,state,left_from,left_to,right_from,right_to,wkt\n"
        "Elm St,Salem,ME,2,8,,,\"LINESTRING (-69.2 43.3, -69.2 43.4)\"\n"
        "Elm St,Salem,ME,1,99,2,98,\"LINESTRING (-69.2 43.4, -69.2 43.9)\"\n");
  Run("load a.csv t.gpkg/a");
  Run("load b.csv t.gpkg/b");
  Run("create A 'United States and Canada - Houses and Streets' houses=t.gpkg/a streets=t.gpkg/b");
  EXPECT_THAT(Run("find A '12 Elm St, Salem, ME'"), HasSubstr("\n  -69.200000 43.200000"));
}

// Number and street, and later the town as well, stand in one column. create refuses and shows
// commands that split it into a new table; the columns of that table then take the roles.
TEST_F(OwnData, WithNumbersAndStreetsInOneColumn) {
  Write("a.csv",
        "Id,ADDRESS,City,lon,lat\nA,12A Elm St,Salem,-69.2,43.2\nB,7 Oak Ave,Salem,-69.3,43.3\n");
  Run("load a.csv 'my town.gpkg/all'");
  const std::string create = "create loc/A" + std::string(kStyle);
  const std::string advice = Run(create + "'my town.gpkg/all'", 2);
  ASSERT_THAT(advice, HasSubstr("in one column, ADDRESS"));
  // To name the one column for both roles is no way out: the user gets the same commands as
  // before.
  EXPECT_THAT(
      Run("create loc/B" + std::string(kStyle) + "'my town.gpkg/all' number=ADDRESS name=ADDRESS"),
      HasSubstr(advice.substr(advice.find("\n  GDAL_"))));
  // The address of somebody else is none of the houses.
  Write("owners.csv",
        "Loc No,Loc Street,Loc City,Owner Street,lon,lat\n12,Elm St,Salem,7 Fir Rd,-69.2,43.2\n");
  Run("load owners.csv t.gpkg/owners");
  // Owner Street could pass for the street, but then 7 Fir Rd would be found at the place of 12
  // Elm St. Once the user names the number, the other columns that begin with Loc follow from it.
  EXPECT_THAT(Run("create loc/Owners" + std::string(kStyle) + "t.gpkg/owners", 2),
              HasSubstr(" seems to play the role number: it has \"Loc No\", "));
  EXPECT_THAT(Run("create loc/Owners" + std::string(kStyle) + "t.gpkg/owners 'number=Loc No'"),
              HasSubstr("number=\"Loc No\", name=\"Loc Street\", city=\"Loc City\"\n"));
  Write("towns.csv", "number,street,Owner City,lon,lat\n12,Elm St,Salem,-69.2,43.2\n");
  Run("load towns.csv t.gpkg/towns");
  // Owner City may be the town of the houses or that of their owner. It isn't taken, and the hint
  // tells how to name it if it is right.
  EXPECT_THAT(Run("create loc/Towns" + std::string(kStyle) + "t.gpkg/towns"),
              HasSubstr("  If \"Owner City\" has the towns, name it, as in 'city=Owner City'."));
  if (!HasGdal()) return;
  // All lines behind the first go to the shell, where RunAdvice would take a single one. loc/A is
  // still free, because create has refused it.
  RunShell(advice.substr(advice.find('\n') + 1));
  Run(create + "'my town.gpkg/all_split' number=split_number name=split_street");
  EXPECT_THAT(Run("find loc/A '7 Oak Ave, Salem'"), HasSubstr("7 Oak Ave, Salem\n  -69.3"));
  // And the town.
  Write("b.csv", "the #@,lon,lat\n\"12A Elm St, Salem, ME 04998\",-69.2,43.2\n");
  Run("load b.csv t.gpkg/b");
  RunAdvice(Run("create loc/C" + std::string(kStyle) + "t.gpkg/b", 2));
  Run("create loc/C" + std::string(kStyle) +
      "t.gpkg/b_split number=split_number name=split_street city=split_town");
  EXPECT_THAT(Run("find loc/C '12A Elm St, Salem, ME 04998'"), HasSubstr("12A Elm St, Salem\n"));
  // An empty column is neither the street nor the town.
  Write("c.csv", "Street,Addr,lon,lat\n,12 Elm St,-69.2,43.2\n");
  Run("load c.csv t.gpkg/c");
  RunAdvice(Run("create loc/D" + std::string(kStyle) + "t.gpkg/c", 2));
  EXPECT_THAT(Run("create loc/D" + std::string(kStyle) +
                  "t.gpkg/c_split number=split_number name=split_street"),
              HasSubstr("  If a column has the towns, name it, as in city=NAME. "));
}

// Assessors write one number for all houses of a parcel.
TEST_F(OwnData, WithSeveralNumbersInOne) {
  Write("a.csv",
        "HNR,street,city,lon,lat\n98-102,Elm St,Salem,-69.2,43.2\n37-12,Elm St,Salem,-69.3,43.2\n"
        "12A,Elm St,Salem,-69.4,43.2\n");
  Run("load a.csv t.gpkg/a");
  const std::string advice = Run("create A" + std::string(kStyle) + "t.gpkg/a --column number=HNR");
  // One row and not three: 98-102 is a span of houses, while 37-12 runs backwards and 12A is a
  // single house.
  EXPECT_THAT(advice,
              HasSubstr("  In 1 row the house number stands for several, such as \"98-102\""));
  if (!HasGdal()) return;
  RunAdvice(advice);
  EXPECT_THAT(Run("create B" + std::string(kStyle) + "t.gpkg/a_each number=each_number"),
              Not(HasSubstr("stands for several")));
  // 100 stands nowhere in the table; it is found only because 98-102 has become a row each for 98,
  // 100 and 102. The other two have to come through the split as they were.
  for (const std::string number : {"98", "100", "102", "37-12", "12A"}) {
    EXPECT_THAT(Run("find B '" + number + " Elm St, Salem'"),
                HasSubstr(number + " Elm St, Salem\n"));
  }
}

// In Queens the number before the hyphen is that of the block.
TEST_F(OwnData, WithHyphensInNumbers) {
  // 33-37 alone could be read as the houses 33 to 37. The other rows begin with 33 as well, and no
  // warning may come.
  Write("a.csv",
        "number,street,city,lon,lat\n33-01,Broadway,Astoria,-73.92,40.76\n"
        "33-19,Broadway,Astoria,-73.93,40.76\n33-37,Broadway,Astoria,-73.94,40.76\n");
  Run("load a.csv t.gpkg/a");
  EXPECT_THAT(Run("create A" + std::string(kStyle) + "t.gpkg/a"),
              Not(HasSubstr("stands for several")));
}

// An empty text fits a column that a table lacks: it is no code of an unknown town.
TEST_F(OwnData, WithoutPostalCodes) {
  Write("houses.csv", "number,street,city,state,lon,lat\n12,Elm St,Orland,ME,-69.2,43.2\n");
  Write("a.csv",
        "Street,City,State,Zip\n12 Elm St,Orland,ME,04997\n12 Elm St (rear),Orland,,04997\n12 Elm "
        "St,Dover,ME,\n12 Elm St,Dover,ME,04998\n12 Elm St,Dover,,\n");
  for (const std::string name : {"houses", "a"}) Run("load " + name + ".csv t.gpkg/" + name);
  Run("create Houses" + std::string(kStyle) + "t.gpkg/houses");
  // Of five rows the two in Orland match, with a code that the houses can't confirm and once
  // without a state. The three in Dover stay unmatched, also those with an empty code or state,
  // because the town is one that the houses do have a column for.
  EXPECT_THAT(Run("table Houses t.gpkg/a found.gpkg/a"), HasSubstr("\n2 matched, 0 tied, 3 un"));
}

// Where there is no state to know, the code decides.
TEST_F(OwnData, WithPostalCodesAlone) {
  Write("houses.csv", "number,street,zip,lon,lat\n12,Elm St,04998,-69.2,43.2\n");
  Write("a.csv",
        "Street,City,State,Zip\n12 Elm St,Orland,ME,04998\n12 Elm St,Houston,TX,77001\n12 Elm "
        "St (rear),,,97301\n");
  for (const std::string name : {"houses", "a"}) Run("load " + name + ".csv t.gpkg/" + name);
  Run("create Houses" + std::string(kStyle) + "t.gpkg/houses");
  // Orland can't be checked against a table without towns, but 04998 fits. The other two have the
  // right street and number with codes from elsewhere, and must not be matched.
  EXPECT_THAT(Run("table Houses t.gpkg/a found.gpkg/a"), HasSubstr("\n1 matched, 0 tied, 2 un"));
}

// The code of another region means another town, also for the neighbours that have no code.
TEST_F(OwnData, WithPostalCodesForSomeHouses) {
  Write("houses.csv",
        "number,street,city,state,zip,lon,lat\n12,Elm St,Salem,ME,04998,-69.2,43.2\n"
        "14,Elm St,Salem,ME,,-69.2,43.2\n8,Oak Ave,Orland,ME,,-69.3,43.3\n");
  // The second row asks for a house without a code; its neighbour in Salem has 04998, so 97301
  // means another Salem. 14998 is one wrong digit away and passes. In Orland no house has a code
  // that could speak against 04997.
  Write("fields.csv",
        "Street,City,Zip\n12 Elm St,Salem,97301\n14 Elm St,Salem,97301\n12 Elm St,Salem,14998\n"
        "8 Oak Ave,Orland,04997\n");
  // The same four addresses in one column, with a misspelt street in the last. Both ways of asking
  // have to end in the same answers.
  Write("lines.csv",
        "Address\n\"12 Elm St, Salem 97301\"\n\"14 Elm St, Salem 97301\"\n\"12 Elm St, Salem "
        "14998\"\n\"8 Oka Ave, Orland 04997\"\n");
  for (const std::string name : {"houses", "fields", "lines"}) {
    Run("load " + name + ".csv t.gpkg/" + name);
  }
  Run("create Houses" + std::string(kStyle) + "t.gpkg/houses");
  for (const std::string name : {"fields", "lines"}) {
    Run("table Houses t.gpkg/" + name + " found.gpkg/" + name);
    EXPECT_THAT(AnswersIn("found.gpkg/" + name),
                testing::ElementsAre("", "", "12 Elm St, Salem, ME 04998", "8 Oak Ave, Orland, ME"))
        << name;
  }
}

// A table of a town's own houses rarely names it, and customers do: then the user says it.
TEST_F(OwnData, OfOneTownWithoutItsName) {
  Write("own.csv", "number,street,lon,lat\n12,Elm St,-69.2,43.2\n7,Fir Rd,-69.201,43.201\n");
  Write("codes.csv",
        "zip,city,state,lon,lat\n04998,Salem,ME,-69.2,43.2\n05156,Dover,VT,-72.4,43.3\n");
  // Eight rows, from a complete address down to a street alone, with a state and a code from
  // elsewhere among them. The lists of answers below follow their order.
  Write("c.csv",
        "Street,City,State,Zip\n12 Elm St,Salem,ME,04998\n12 Elm St,Salem,Maine,4998\n12 Elm "
        "St,,,04998\n12 Elm St,Dover,VT,05156\n12 Elm St,Salem,VT,\n12 Elm St,Salem,,\n"
        "12 Elm St,Salem,,97301\n12 Elm St,,,\n");
  for (const std::string name : {"own", "codes", "c"}) Run("load " + name + ".csv t.gpkg/" + name);
  Run("create Codes 'United States and Canada - Postal Codes' t.gpkg/codes");
  const std::string advice = Run("create own" + std::string(kStyle) + "t.gpkg/own");
  const std::string here = "12 Elm St", salem = "04998, Salem, ME", dover = "05156, Dover, VT";
  using Answers = std::vector<std::string>;
  // With nothing said about the town, the houses answer only the last row, which names no place;
  // the codes take what they can. With City and State they also answer rows 1, 2 and 6, but not
  // row 5, which is in VT. Row 3 has just a code and needs Zip=049, the beginning of 04998. 97301
  // in row 7 is refused throughout.
  for (const auto& [place, unknown, found] :
       {std::tuple("", "City, State, Zip", Answers{salem, salem, salem, dover, "", "", "", here}),
        std::tuple(" City=Salem State=ME", "Zip",
                   Answers{here, here, salem, dover, "", here, "", here}),
        std::tuple(" City=Salem State=ME Zip=049", "",
                   Answers{here, here, here, dover, "", here, "", here})}) {
    // What is said about the place becomes part of the name of the composite, so the three turns
    // don't meet; the quotes keep its blanks together.
    const std::string all = "'All" + std::string(place) + "'";
    const std::string said = Run("combine " + all + " own" + place + " Codes");
    // An empty text for unknown means that nothing is left to ask and the message must be absent;
    // otherwise it has to be there and list just these fields.
    EXPECT_EQ(said.find("does not know the " + std::string(unknown) + " of") == said.npos,
              !*unknown);
    Run("table " + all + " t.gpkg/c t.gpkg/" + all);
    EXPECT_EQ(AnswersIn("t.gpkg/All" + std::string(place)), found) << place;
  }
  if (!HasGdal()) return;
  // The advice fills in Cambridge, the town of its example, for all rows. The test leaves it so,
  // and therefore the house is found there and no longer in Salem.
  RunShell(advice.substr(advice.find("\n  GDAL_") + 1));
  Run("create Named" + std::string(kStyle) + "t.gpkg/own_town");
  EXPECT_THAT(Run("find Named '12 Elm St, Cambridge'"), HasSubstr("12 Elm St, Cambridge\n"));
  Run("find Named '12 Elm St, Salem'", 1);
}

// Countries stand in the field that only the places read, and the others heed it all the same.
TEST_F(OwnData, AskedForCustomersInSeveralCountries) {
  // The same address stands in both tables, once with ME and once with a place in Germany but no
  // word of that. Which of the two may answer hangs on the country alone.
  Write("here.csv", "number,street,city,state,lon,lat\n12,Elm St,Salem,ME,-69.2,43.2\n");
  Write("there.csv", "number,street,city,lon,lat\n12,Elm St,Salem,13.4,52.5\n");
  // The code 10115 is one of New York here, and the customers use it for Berlin, too. With Germany
  // beside it this row must not answer.
  Write("codes.csv", "zip,city,state,lon,lat\n10115,New York,NY,-74,40.7\n");
  Write("places.csv",
        "name,region,state,country,lon,lat\nSalem,Maine,ME,US,-69.2,43.2\n"
        "New York,New York,NY,US,-74,40.7\nBerlin,Berlin,,DE,13.4,52.5\n");
  // Twelve rows: no country, several spellings of two of them, N/A for none, and names that mean
  // no country of these tables. N/A counts like an empty field, while Teutonia and USSR shut every
  // answer out.
  Write("c.csv",
        "Street,City,Zip,Country\n12 Elm St,Salem,,\n12 Elm St,Salem,,usa\n12 Elm St,Salem,,U.S.A."
        "\n12 Elm St,Salem,,N/A\n12 Elm St,Salem,,Canada\n12 Elm St,Salem,,"
        "Germany\n,Berlin,10115,Germany\n,Berlin,10115,Deutschland\n,,10115,US\n,Berlin,10115,"
        "Teutonia\n12 Elm St,Salem,,USSR\n,Berlin,,West Germany\n");
  for (const std::string name : {"here", "there", "codes", "places", "c"}) {
    Run("load " + name + ".csv t.gpkg/" + name);
  }
  for (const std::string name : {"here", "there"}) {
    Run("create " + name + std::string(kStyle) + "t.gpkg/" + name);
  }
  Run("create Codes 'United States and Canada - Postal Codes' t.gpkg/codes");
  Run("create Places 'World - Places' t.gpkg/places");
  EXPECT_THAT(Run("table Places t.gpkg/places t.gpkg/found --column name"),
              Not(HasSubstr("house number")));
  const std::string here = "12 Elm St, Salem, ME", there = "12 Elm St, Salem",
                    berlin = "Berlin, Berlin, DE", code = "10115, New York, NY";
  const std::string none;
  // Country=DE turns the answers for the houses round: Germany in row 6 is now right, and usa in
  // rows 2 and 3 wrong. Rows without a country match either way. What Codes and Places answer
  // stays the same.
  for (const auto& [houses, found] :
       {std::pair("here", std::vector{here, here, here, here, none, none, berlin, berlin, code,
                                      none, none, berlin}),
        std::pair("there Country=DE", std::vector{there, none, none, there, none, there, berlin,
                                                  berlin, code, none, none, berlin})}) {
    for (const auto& [all, option] : {std::pair("All", ""), std::pair("Any", "--broker ")}) {
      // The first four letters of the text, here or ther, keep the option behind it out of the
      // name. Each set is combined in both ways, and the two have to agree.
      const std::string name = all + std::string(houses, 4);
      Run("combine " + std::string(option) + name + " " + houses + " Codes Places");
      Run("table " + name + " t.gpkg/c t.gpkg/" + name);
      EXPECT_EQ(AnswersIn("t.gpkg/" + name), found) << name;
    }
  }
}

// A new locator takes the place of the old one by the command that is shown.
TEST_F(OwnData, ThatIsNewEachMonth) {
  for (const std::string month : {"may", "june"}) {
    Write("a.csv", "number,street,city,lon,lat\n12," + month + " St,Salem,-69.2,43.2\n");
    Run("load a.csv " + month + ".gpkg/houses");
  }
  Run("create 'loc/My Town'" + std::string(kStyle) + "may.gpkg/houses");
  // The name is taken, so create refuses and shows how to make the new one elsewhere and then move
  // it into place.
  std::string advice = Run("create 'loc/My Town'" + std::string(kStyle) + "june.gpkg/houses", 2);
  Run("create 'new/My Town'" + std::string(kStyle) + "june.gpkg/houses");
  // The refusal must not have harmed the old locator: it still answers with the street of May.
  Run("find 'loc/My Town' '12 May St, Salem'");
  advice = advice.substr(advice.find("\n  mv ") + 1);
  // OTHER stands in the command for the folder of the user's choice, and its five letters give way
  // to new, where the locator of June was made above.
  RunShell(advice.replace(advice.find("OTHER"), 5, "new"));
  Run("find 'loc/My Town' '12 June St, Salem'");
  Run("find 'loc/My Town' '12 May St, Salem'", 1);
}

// The library tells each of some forty steps from 0 to 100 %.
TEST_F(OwnData, BecomesALocatorBehindOneBar) {
  if (std::system("command -v script >/dev/null") != 0) GTEST_SKIP() << "no terminal";
  Run("load " VREL_TOWN "/address_points.csv t.gpkg/a");
  // The command goes into a file because script below gets its own in single quotes, and those
  // around the style would end them. $1 takes the option, or nothing.
  Write("create.sh", "exec " VREL_HOST " create Town" + std::string(kStyle) + "t.gpkg/a $1\n");
  for (const std::string option : {"", " --suggestions"}) {
    // script gives the host a terminal to draw on and writes what is drawn to bar.txt. The locator
    // of the turn before is removed, or create would refuse the name.
    std::system(("cd " + folder_.Native() + " && rm -f Town.* && script -qec 'sh create.sh" +
                 option + "' /dev/null >bar.txt")
                    .c_str());
    std::ifstream file(folder_.Native() + "/bar.txt");
    int last = 0, moves = 0;
    std::string steps;
    // The bar returns to the start of the line for each state, so the pieces between these signs
    // are its states one after the other.
    for (std::string line; std::getline(file, line, '\r');) {
      int percent = 0, end = 0;
      // The starred part is not counted, so 1 means that the percentage was read. %n is set only
      // if the % sign followed, which is why end starts at 0 and is checked as well. It then tells
      // where the name of the step begins.
      if (std::sscanf(line.c_str(), "[%*[# ]] %d %%%n", &percent, &end) != 1 || end == 0) continue;
      // The bar may stand still but must not go back when a new step starts from 0 again.
      EXPECT_GE(percent, last) << line;
      moves += percent > last;
      last = percent;
      steps += line.substr(end);
    }
    // More than 10 moves and more than 90 at the end: a bar that jumps to the end at once or stops
    // halfway would fail.
    EXPECT_GT(moves, 10) << steps;
    EXPECT_GT(last, 90) << steps;
    EXPECT_THAT(steps, AllOf(HasSubstr("Building dictionary for 'Name'"), HasSubstr("spatial")));
  }
}

// An empty point is no place that another program could move to other coordinates. By itself a composite gives such
// rows 0 points, and others none.
TEST_F(OwnData, RowsWithoutAnAnswerHaveNeitherPlaceNorScore) {
  Write("houses.csv", "number,street,city,lon,lat\n12,Elm St,Salem,-69.2,43.2\n");
  Write("a.csv", "Address,x,Y\n\"12 Elm St, Salem\",1,2\n\"1 Nowhere Rd, Salem\",1,2\n");
  Run("load houses.csv town.gpkg/houses");
  Run("load a.csv in.gpkg/a");
  Run("create loc/Town" + std::string(kStyle) + "town.gpkg/houses");
  Run("combine loc/Both loc/Town");
  for (const std::string locator : {"Both", "Town"}) {
    Run("table loc/" + locator + " in.gpkg/a out.gpkg/" + locator);
    const ComPtr<ITable> table = Host::OpenTable(folder_.Native() + "/out.gpkg/" + locator);
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    ASSERT_EQ(S_OK, table->OpenCursor(nullptr, VARIANT_TRUE, cursor.Out()));
    // The pairs follow the two rows of the input: the address that is found has a shape and a
    // score, and the one that is not has null for both, from the composite as well as from the
    // locator itself.
    for (const auto& [shape_kind, score_kind] :
         {std::pair(VT_UNKNOWN, VT_R8), {VT_NULL, VT_NULL}}) {
      Variant shape, score;
      ASSERT_EQ(S_OK, cursor->NextRow(row.Out()));
      EXPECT_EQ(S_OK, row->GetValue(FindField(table.Get(), u"vrel_Shape"), shape.Out()));
      EXPECT_EQ(S_OK, row->GetValue(FindField(table.Get(), u"vrel_Score"), score.Out()));
      EXPECT_EQ(shape.Kind(), shape_kind);
      EXPECT_EQ(score.Kind(), score_kind);
    }
  }
  if (HasGdal()) {
    // Moves all rows to another system; the row without a place has to pass, too.
    RunShell("ogr2ogr other.gpkg out.gpkg Town -t_srs EPSG:3857");
    RunShell("ogr2ogr located.csv out.gpkg Town -lco GEOMETRY=AS_XY -t_srs EPSG:4326");
    std::string names;
    std::getline(std::ifstream(folder_.Native() + "/located.csv"), names);
    // GDAL writes its own X and Y in front. The input has columns x and Y, which would clash with
    // them in a CSV, so the table of answers calls them in_x and in_Y, while Address keeps its
    // name.
    EXPECT_THAT(names, testing::MatchesRegex("X,Y,vrel_.*,Address,in_x,in_Y"));
  }
  // Where a locator gives no scores, those of the input stay.
  RunShell("sed -i 's/<output component=\"Score\"[^>]*>//' loc/Town.loc.xml");
  Write("b.csv", "Address,Score\n\"12 Elm St, Salem\",7\n\"1 Nowhere Rd, Salem\",8\n");
  Run("load b.csv in.gpkg/b");
  Run("table loc/Town in.gpkg/b out.gpkg/b");
  String scores;
  Host::ForEachRow(Host::OpenTable(folder_.Native() + "/out.gpkg/b").Get(), {u"Score"},
                   [&](const StringArray& row) {
                     scores += row[0] + u' ';
                     return true;
                   });
  // Both rows keep their value, also the second, which has no answer and above had null for a
  // score.
  EXPECT_EQ(scores, u"7 8 ");
}

// Names of more than ten letters are cut there.
TEST_F(OwnData, OfAShapefile) {
  const std::string columns = "STREETNAME,L_ADD_FROM,L_ADD_TO,R_ADD_FROM,R_ADD_TO,";
  const std::string row = ",Salem,04998,\"LINESTRING (-69.2 43.2, -69.21 43.21)\"\n";
  if (HasGdal()) {
    // MUNICIPALITY and POSTCODE_LEFT are longer than ten letters and come back as MUNICIPALI and
    // POSTCODE_L; the other names fit.
    Write("roads.csv", columns + "MUNICIPALITY,POSTCODE_LEFT,wkt\nElm St,1,99,2,98" + row);
    RunShell("ogr2ogr -f 'ESRI Shapefile' -a_srs EPSG:4326 roads.shp roads.csv 2>/dev/null");
    RunAdvice(Run("load roads.shp town.gpkg/streets", 2));
    Run("load result/roads.csv town.gpkg/streets");
  } else {
    // Written with the names as they look after the cut, so the checks below are the same without
    // GDAL.
    Write("same.csv", columns + "MUNICIPALI,POSTCODE_L,wkt\nElm St,1,99,2,98" + row);
    Run("load same.csv town.gpkg/streets");
  }
  // One column of towns serves both sides. The code goes to the left one alone, for that is what
  // the end of its name still tells.
  EXPECT_THAT(Run("create loc/Town" + std::string(kStyle) + "town.gpkg/streets"),
              HasSubstr("left_city=MUNICIPALI, right_city=MUNICIPALI, left_zip=POSTCODE_L\n"));
  EXPECT_THAT(Run("find loc/Town '12 Elm St, Salem'"), HasSubstr("12 Elm St, Salem\n"));
  // Guards the size of a locator of a single street: under 500,000 bytes.
  EXPECT_LT(std::filesystem::file_size(folder_.Native() + "/loc/Town.lox"), 500'000u);
}

// Nobody else knows of which system they are.
TEST_F(OwnData, OfPlacesInMetres) {
  const std::string columns = "number,street,city,", row = "\n12,Elm St,Salem,";
  // 1 and 2 could be degrees, but not the rows around it. The whole table has to count as one
  // without places, or this row alone would lie off Africa.
  Write("wkt.csv", columns + "geom" + row + "POINT (500000 4300000)" + row + "POINT (1 2)" + row +
                       "POINT (500001 4300000)\n");
  Write("xy.csv", columns + "X,Y" + row + "500000,4300000\n");
  for (const std::string name : {"wkt", "xy"}) {
    const std::string table = "a.gpkg/" + name, load = Run("load " + name + ".csv " + table);
    EXPECT_THAT(load, AllOf(HasSubstr(", without places, in"), HasSubstr(" -s_srs EPSG:CODE ")));
    if (!HasGdal()) continue;
    // The user has to put the system in the place of CODE. In 32619 the point lies on the central
    // meridian, and 4,300,000 metres from the equator make 38.849 degrees.
    RunAdvice(std::regex_replace(load, std::regex("CODE"), "32619"));
    Run("load result/" + name + ".csv degrees.gpkg/" + name);
    EXPECT_THAT(Run("create " + name + kStyle + "degrees.gpkg/" + name), HasSubstr("38.849° N"));
    // The next turn runs an advice of its own. Were result still there, the copy would go to a
    // folder of another name, and the load from result would fail.
    std::filesystem::remove_all(folder_.Native() + "/result");
  }
  if (!HasGdal()) return;
  // As somebody else's table may come.
  RunShell("ogr2ogr other.gpkg xy.csv -oo X_POSSIBLE_NAMES=X -oo Y_POSSIBLE_NAMES=Y");
  const std::string told = Run("create Other" + std::string(kStyle) + "other.gpkg/xy");
  EXPECT_THAT(told, HasSubstr("  Places such as 500000.0, 4300000.0 cannot be told in degrees"));
  RunAdvice(std::regex_replace(told, std::regex("CODE"), "32619"));
  EXPECT_THAT(Run("create Placed" + std::string(kStyle) + "other.gpkg/xy_placed"),
              HasSubstr("38.849° N"));
}

// What a person has to decide.
TEST_F(OwnData, AsksWhichOfTwoColumnsIsMeant) {
  Write("a.csv", "House No,HOUSENO,Street,lon,lat\n12,1,Elm St,1,2\n");
  Run("load a.csv a.gpkg/a");
  const std::string create = "create loc/A" + std::string(kStyle) + "a.gpkg/a";
  // Both names mean a house number, and the values 12 and 1 are equally possible, so the host
  // refuses and names the two. That with a blank is quoted as it has to be typed.
  EXPECT_THAT(Run(create, 2), HasSubstr("the one that is meant, 'House No' or HOUSENO:\n"));
  EXPECT_THAT(Run(create + " 'number=House No'"), HasSubstr("number=\"House No\", name=Street\n"));
  // Names of columns but no rows. Both load and create end with 0, so the message is what tells
  // the user that the locator has nothing to find.
  Write("none.csv", "number,street,lon,lat\n");
  Run("load none.csv a.gpkg/none");
  EXPECT_THAT(Run("create loc/None" + std::string(kStyle) + "a.gpkg/none"),
              HasSubstr("The table is empty"));
}

}  // namespace

}  // namespace Vrel
