// An empty folder for the time of a test.
#ifndef TESTS_TEMP_FOLDER_H_
#define TESTS_TEMP_FOLDER_H_

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "platform/core/path.h"
#include "platform/core/text.h"

namespace Vrel {

// The constructor lets mkdtemp replace the six X's of a path under gtest's temporary directory,
// and the destructor removes that folder with all it holds. Copying is deleted, since two owners
// would both remove the same folder.
class TempFolder {
 public:
  TempFolder() {
    std::string name = testing::TempDir() + "/vrelXXXXXX";
    native_ = mkdtemp(name.data());
  }
  ~TempFolder() { std::filesystem::remove_all(native_); }
  TempFolder(const TempFolder&) = delete;
  TempFolder& operator=(const TempFolder&) = delete;

  const std::string& Native() const { return native_; }
  String operator/(std::u16string_view name) const { return JoinPath(ToWide(native_), name); }

 private:
  std::string native_;
};

}  // namespace Vrel

#endif  // TESTS_TEMP_FOLDER_H_
