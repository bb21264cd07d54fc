// Runs the console host as a person at a terminal does.
#ifndef TESTS_LIBRARY_CONSOLE_HOST_H_
#define TESTS_LIBRARY_CONSOLE_HOST_H_

#include <sys/wait.h>

#include <cstdio>
#include <string>

#include "paths.h"

namespace Vrel {

struct HostOutput {
  int status;
  std::string text;  // with its errors
};

// In the folder, so that its tables and locators can be named from there.
inline HostOutput RunHostIn(const std::string& folder, const std::string& arguments) {
  FILE* host = popen(("cd " + folder + " && " VREL_HOST " " + arguments + " 2>&1").c_str(), "r");
  HostOutput output;
  for (char unit; fread(&unit, 1, 1, host) == 1;) output.text += unit;
  output.status = WEXITSTATUS(pclose(host));
  return output;
}

}  // namespace Vrel

#endif  // TESTS_LIBRARY_CONSOLE_HOST_H_
