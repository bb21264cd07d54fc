// Faults of declarations that compile and only show when an object is asked for a face: read from
// the headers themselves, so that a new interface is checked without being listed anywhere.

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <regex>
#include <string>
#include <vector>

#include "paths.h"

namespace Vrel {

namespace {

namespace fs = std::filesystem;

struct Declaration {
  std::string name;
  std::string base;
  std::string identifier;
  std::string extends;
  std::string text;
};

// The text between two marks, or nothing when either is missing.
std::string Between(const std::string& line, const std::string& before, const std::string& after) {
  size_t from = line.find(before);
  if (from == std::string::npos) return "";
  from += before.size();
  const size_t to = line.find(after, from);
  return to == std::string::npos ? "" : line.substr(from, to - from);
}

// Every component interface of the headers below src/: a struct with a kIid.
std::vector<Declaration> ReadInterfaces() {
  std::vector<Declaration> found;
  for (const auto& entry : fs::recursive_directory_iterator(VREL_SOURCES)) {
    if (entry.path().extension() != ".h") continue;
    std::ifstream header(entry.path());
    Declaration current;
    for (std::string line; std::getline(header, line);) {
      current.text += line.substr(0, line.find("//")) + " ";
      if (line.starts_with("struct ") && line.ends_with("{")) {
        current = {Between(line, "struct ", " : "), Between(line, " : ", " {"), "", "", ""};
      } else if (line.starts_with("  static constexpr GUID kIid =")) {
        if (line.ends_with("=")) std::getline(header, line);
        current.identifier = Between(line, "Uuid(\"", "\"");
      } else if (line.starts_with("  using Extends = ")) {
        current.extends = Between(line, "using Extends = ", ";");
      } else if (line.starts_with("}")) {
        if (!current.identifier.empty()) found.push_back(current);
        current = {};
      }
    }
  }
  return found;
}

TEST(Interfaces, HaveIdentifiersOfTheirOwn) {
  std::map<std::string, std::string> names;
  for (const Declaration& each : ReadInterfaces()) {
    auto [known, is_new] = names.emplace(each.identifier, each.name);
    EXPECT_TRUE(is_new) << each.name << " has the identifier of " << known->second;
  }
  EXPECT_GT(names.size(), 100u) << "the headers were not read";
}

// An object answers what its interfaces extend by following Extends. One that is left out is
// inherited from the base, so the base itself would be skipped without a word.
TEST(Interfaces, NameWhatTheyExtend) {
  std::map<std::string, Declaration> interfaces;
  for (const Declaration& each : ReadInterfaces()) interfaces[each.name] = each;
  for (const auto& [name, each] : interfaces) {
    if (each.extends == name) continue;  // says on purpose that its base is not to be answered
    const bool extends = interfaces.count(each.base) != 0;
    EXPECT_EQ(each.extends, extends ? each.base : "") << name;
  }
}

// The members that hosts have compiled keep their places and types; new ones stand behind them.
// The list has the members of each interface at its first release, as a number of their text.
TEST(Interfaces, KeepTheMembersThatHostsCall) {
  std::map<std::string, std::string> texts;
  for (const Declaration& each : ReadInterfaces()) texts[each.name] = each.text;
  const std::regex member("virtual ([^;{=]+)"), detail(R"( *\b\w+(\[\d*\])?(?=[,)])|\s)");
  std::ifstream list(VREL_SOURCES "/../tests/interfaces/released_members.txt");
  std::string name;
  size_t count = 0, known = 0, interfaces = 0;
  for (; list >> name >> count >> known; ++interfaces) {
    const std::string& text = texts[name];
    uint32_t sum = 0;
    std::sregex_iterator at(text.begin(), text.end(), member);
    for (size_t i = 0; i < count && at != std::sregex_iterator(); ++i, ++at) {
      for (const char c : std::regex_replace(at->str(1), detail, "")) sum = sum * 31 + c;
    }
    EXPECT_EQ(sum, known) << name << ": one of its first " << count << " members has changed";
  }
  EXPECT_GT(interfaces, 100u) << "the list was not read";
}

}  // namespace

}  // namespace Vrel
