/*
 * Checks how the path of the main index is put together from the properties, in a folder with a
 * name beyond ASCII.
 */
#include "platform/engine/properties.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace Vrel {

namespace {

TEST(EngineProperties, FindTheMainIndexInTheLocatorsFolder) {
  const std::filesystem::path folder = std::filesystem::path(testing::TempDir()) / "Stra\u00DFen";
  std::filesystem::create_directories(folder);
  std::ofstream(folder / "Main.idx") << "x";
  // Property names count in any case, a full path ignores the default folder, and a missing file
  // name means no index, not an error.
  const struct {
    LE_Properties properties;
    bool exists;
  } cases[] = {
      {{{"RD.IndexFileName", "Main.idx"}, {"DefaultPath", folder.string()}}, true},
      {{{"defaultpath", folder.string() + "/"}, {"rd.indexfilename", "./Main.idx"}}, true},
      {{{"RD.IndexFileName", (folder / "Main.idx").string()}, {"DefaultPath", "/"}}, true},
      {{{"RD.IndexFileName", "Other.idx"}, {"DefaultPath", folder.string()}}, false},
      {{{"DefaultPath", folder.string()}}, false},
  };
  for (size_t i = 0; i < std::size(cases); ++i) {
    // Starts with the wrong answer, so a call that leaves it untouched fails.
    bool exists = !cases[i].exists;
    EXPECT_EQ(0, LE_main_index_exists(cases[i].properties, &exists));
    EXPECT_EQ(cases[i].exists, exists) << i;
  }
}

}  // namespace

}  // namespace Vrel
