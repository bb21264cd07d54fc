// What the console host says to somebody with data of their own, and what to do next.
#include <gmock/gmock.h>

#include <fstream>

#include "http_server.h"
#include "paths.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using testing::HasSubstr;

struct HostOutput {
  int status;
  std::string text;
};

class HostMessages : public testing::Test {
 protected:
  void Write(const std::string& name, const std::string& text) const {
    std::ofstream(folder_.Native() + '/' + name) << text;
  }
  HostOutput Run(const std::string& arguments) const {
    const std::string command =
        "cd " + folder_.Native() + " && VREL_HOME=" VREL_STYLES " " VREL_HOST " " + arguments;
    FILE* host = popen((command + " 2>&1").c_str(), "r");
    HostOutput output;
    for (char unit; fread(&unit, 1, 1, host) == 1;) output.text += unit;
    output.status = WEXITSTATUS(pclose(host));
    return output;
  }

  const TempFolder folder_;
};

TEST_F(HostMessages, PlacesAreFoundByUsualNames) {
  const std::string with = "rows in", without = "rows, without places, in";
  for (const auto& [csv, said] : std::initializer_list<std::pair<std::string, std::string>>{
           {"Latitude;LONG\n43,2;-69,2\n;\n43,3;\n", with},
           {"y,x,lat\n43.2,-69.2,\n", without},  // a column `lat` comes before `y`, and is empty
           {"x,y\n-69.2,43.2\n", with},
           {"x,y\n-69.2,43.2\n431200,5012300\n", without},  // metres
           {"x,y,Shape\n-69.2,43.2,round\n", without},
           {"lon,lat\n,\n", without},
           {"name\nElm\n", without}}) {
    Write("a.csv", csv);
    const HostOutput loaded = Run("load a.csv a.gpkg/a");
    EXPECT_EQ(loaded.status, 0) << csv;
    EXPECT_THAT(loaded.text, HasSubstr(said)) << csv;
    std::remove((folder_.Native() + "/a.gpkg").c_str());
  }
}

TEST_F(HostMessages, TablesWithoutPlacesMakeNoLocator) {
  Write("a.csv", "name,number,town\n1st St,12,Larkhaven\n");
  ASSERT_EQ(Run("load a.csv a.gpkg/a").status, 0);
  const HostOutput made = Run("create loc/A 'United States and Canada - Address Points' a.gpkg/a");
  EXPECT_EQ(made.status, 2);
  EXPECT_THAT(made.text, HasSubstr("a.gpkg/a has no places: load it from a file with"));
}

// They have values that a table of answers hands on, which shapes are not.
TEST_F(HostMessages, ColumnsWithOtherUsualNamesStay) {
  Write("a.csv", "name,Latitude,x\nElm,43.2,-69.2\n");
  ASSERT_EQ(Run("load a.csv a.gpkg/a").status, 0);
  std::ifstream file(folder_.Native() + "/a.gpkg", std::ios::binary);
  const std::string bytes{std::istreambuf_iterator<char>(file), {}};
  EXPECT_THAT(bytes, HasSubstr("Elm43.2-69.2"));
}

TEST_F(HostMessages, OtherFilesGetTheStepThatMakesThemReadable) {
  using namespace std::string_literals;
  Write("houses.xlsx", "PK\3\4\x14\0\6\0"s);
  Write("houses.SHP", "\0\0\x27\n\0\0"s);
  Write("old.csv", "name\nM\xFChle\n");
  Write("wide.csv", "\xFF\xFEn\0a\0"s);
  for (const auto& [file, step] : std::initializer_list<std::pair<std::string, std::string>>{
           {"houses.xlsx", "save its sheet as \"CSV UTF-8\""},
           {"houses.SHP", "ogr2ogr -f GPKG town.gpkg \"houses.SHP\" -nln streets"},
           {"old.csv", "line 2: the text is not UTF-8; this mostly helps: iconv -f WINDOWS-1252"},
           {"wide.csv", "iconv -f UTF-16 -t UTF-8 \"wide.csv\" >utf8.csv"}}) {
    const HostOutput loaded = Run("load " + file + " a.gpkg/a");
    EXPECT_EQ(loaded.status, 2) << file;
    EXPECT_THAT(loaded.text, HasSubstr(step));
  }
}

// A service without an answer looks like one that has found nothing.
TEST_F(HostMessages, WebLocatorsMayHaveHadNoAnswer) {
  const HttpServer service([](const std::string&) { return HttpServer::Answer(500, ""); });
  Write("Web.loc",
        "Category = Address\nCLSID = {85C5AFF4-4C67-4CE1-A3D6-2A64DAA9EF7F}\nUICLSID =\n"
        "ServerConnectionURL = http://127.0.0.1:" +
            std::to_string(service.Port()) +
            "/\nServerCredential =\nFindServiceName = find.xml\nRequestTimeout = 10\n");
  for (const auto& [arguments, said] : std::initializer_list<std::pair<std::string, std::string>>{
           {"find Web '1 Elm St'", "No match.\nThe service may not have answered"},
           {"reverse Web 10 20", "Nothing near.\nThe service may not have answered"}}) {
    const HostOutput asked = Run(arguments);
    EXPECT_EQ(asked.status, 1) << arguments;
    EXPECT_THAT(asked.text, HasSubstr(said));
  }
  EXPECT_THAT(Run("suggest Web Elm").text, HasSubstr("make one with --suggestions"));
  EXPECT_THAT(Run("combine Web Web").text, HasSubstr("or delete these files first: ./Web.loc"));
}

}  // namespace

}  // namespace Vrel
