// The table of goals that `bench/index` prints. Each program adds its rows to a file in the folder
// where the indexes lie.
//
//   Goals goals(folder);
//   goals.Add("build time, 1,000,000 records", "at most 1.0 of SQLite's", ours / other, "",
//             ours <= other);
//   return goals.AreReached() ? 0 : 1;
#ifndef BENCH_GOALS_H_
#define BENCH_GOALS_H_

#include <cstdio>
#include <filesystem>
#include <string>

namespace Vrel {

class Goals {
 public:
  explicit Goals(const std::filesystem::path& folder) : path_(folder / "goals.txt") {}

  void Add(const std::string& measure, const std::string& goal, double measured, const char* unit,
           bool is_reached) {
    are_reached_ = are_reached_ && is_reached;
    char row[200];
    std::snprintf(row, sizeof(row), "%-52s %-26s %8.2f %-5s %s\n", measure.c_str(), goal.c_str(),
                  measured, unit, is_reached ? "reached" : "MISSED");
    std::fputs(row, stdout);
    std::fflush(stdout);
    if (FILE* file = std::fopen(path_.c_str(), "a")) {
      std::fputs(row, file);
      std::fclose(file);
    }
  }
  bool AreReached() const { return are_reached_; }

 private:
  const std::filesystem::path path_;
  bool are_reached_ = true;
};

}  // namespace Vrel

#endif  // BENCH_GOALS_H_
