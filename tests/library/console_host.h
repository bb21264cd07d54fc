// Runs the console host as a person at a terminal does.
#ifndef TESTS_LIBRARY_CONSOLE_HOST_H_
#define TESTS_LIBRARY_CONSOLE_HOST_H_

#include <gtest/gtest.h>
#include <sys/wait.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>

#include "paths.h"
#include "temp_folder.h"

namespace Vrel {

struct HostOutput {
  int status;
  std::string text;  // with its errors
};

inline HostOutput RunCommand(const std::string& command) {
  FILE* host = popen((command + " 2>&1").c_str(), "r");
  HostOutput output;
  for (char unit; fread(&unit, 1, 1, host) == 1;) output.text += unit;
  output.status = WEXITSTATUS(pclose(host));
  return output;
}

// In the folder, so that its tables and locators can be named from there.
inline HostOutput RunHostIn(const std::string& folder, const std::string& arguments) {
  return RunCommand("cd " + folder + " && " VREL_HOST " " + arguments);
}

// Somebody with data of their own, in a folder of their own.
class ConsoleHostTest : public testing::Test {
 protected:
  void SetUp() override { setenv("VREL_HOME", VREL_STYLES, 1); }  // for the host
  void TearDown() override { unsetenv("VREL_HOME"); }

  void Write(const std::string& name, const std::string& text) const {
    std::ofstream(folder_.Native() + '/' + name) << text;
  }
  HostOutput Run(const std::string& arguments) const {
    return RunHostIn(folder_.Native(), arguments);
  }

  const TempFolder folder_;
};

}  // namespace Vrel

#endif  // TESTS_LIBRARY_CONSOLE_HOST_H_
