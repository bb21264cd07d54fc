// Which folder may use which: read from the includes themselves, since every target sees all of
// src/.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "paths.h"

namespace Vrel {

namespace {

namespace fs = std::filesystem;

// Lowest first: each may include itself and what stands before it.
const std::vector<std::string> kFolders = {
    "platform",     "interfaces",    "module",       "storage",    "index/structures",
    "index/search", "index/writers", "index/access", "engine",     "styles",
    "locators",     "build",         "suggest",      "workspaces", "classic",
    "composite",    "broker",        "remote",       "library"};

// The place of a file below src/ in that order; past the end for a folder that is not listed.
size_t LevelOf(const std::string& file) {
  const auto holds = [&](const std::string& folder) { return file.starts_with(folder + "/"); };
  return std::ranges::find_if(kFolders, holds) - kFolders.begin();
}

// "storage/a.cpp includes engine/b.h" for each include that points up.
std::vector<std::string> FindArrowsUp(const fs::path& sources, size_t* include_count) {
  std::vector<std::string> found;
  for (const auto& entry : fs::recursive_directory_iterator(sources)) {
    const std::string extension = entry.path().extension();
    if (extension != ".h" && extension != ".cpp") continue;
    const std::string user = entry.path().lexically_relative(sources);
    std::ifstream text(entry.path());
    for (std::string line; std::getline(text, line);) {
      if (!line.starts_with("#include \"")) continue;
      const size_t from = line.find('"') + 1;
      const std::string used = line.substr(from, line.find('"', from) - from);
      ++*include_count;
      if (LevelOf(used) > LevelOf(user) || LevelOf(used) == kFolders.size()) {
        found.push_back(user + " includes " + used);
      }
    }
  }
  return found;
}

TEST(Folders, IncludeOnlyWhatStandsBelowThem) {
  size_t include_count = 0;
  EXPECT_THAT(FindArrowsUp(VREL_SOURCES, &include_count), testing::IsEmpty());
  EXPECT_GT(include_count, 1000u) << "the sources were not read";
}

}  // namespace

}  // namespace Vrel
