// A process locale with a decimal comma, made for the test: machines seldom have one.
//
//   CommaLocale german;              // printf("%.1f", 0.5) gives "0,5" while it lives
//   ASSERT_TRUE(german.IsSet());
#ifndef TESTS_COMMA_LOCALE_H_
#define TESTS_COMMA_LOCALE_H_

#include <clocale>
#include <cstdio>
#include <cstdlib>
#include <fstream>

#include "temp_folder.h"

namespace Vrel {

class CommaLocale {
 public:
  CommaLocale() {
    std::ofstream(folder_.Native() + "/comma")
        << "LC_NUMERIC\ndecimal_point \",\"\nthousands_sep \".\"\ngrouping 3;3\nEND LC_NUMERIC\n";
    // Answers 1 for the categories that are not described, and makes the locale all the same.
    std::string command =
        "cd '" + folder_.Native() + "' && localedef -c --no-archive -i comma ./xx_XX >log 2>&1";
    if (std::system(command.c_str()) < 0) return;
    setenv("LOCPATH", folder_.Native().c_str(), 1);
    const char* const made = std::setlocale(LC_NUMERIC, "xx_XX");
    // With a path the C library leaks in newlocale, which libraries call when they are loaded.
    unsetenv("LOCPATH");
    char text[8] = {};
    if (made) std::snprintf(text, sizeof(text), "%.1f", 0.5);
    is_set_ = text[1] == ',';
  }
  ~CommaLocale() { std::setlocale(LC_NUMERIC, "C"); }
  bool IsSet() const { return is_set_; }

 private:
  TempFolder folder_;
  bool is_set_ = false;
};

}  // namespace Vrel

#endif  // TESTS_COMMA_LOCALE_H_
