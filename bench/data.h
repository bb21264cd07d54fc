// What several benchmarks measure with: columns of the reference data, and the arrays of numbers
// that an index makes of them.
#ifndef BENCH_DATA_H_
#define BENCH_DATA_H_

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <map>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include "reference_data.h"

namespace Vrel {

using Clock = std::chrono::steady_clock;
using Numbers = std::vector<uint32_t>;

inline double Seconds(Clock::time_point from) {
  return std::chrono::duration<double>(Clock::now() - from).count();
}

// For each value its place among the different ones.
inline Numbers KeysOf(const std::vector<std::string>& values) {
  std::vector<std::string> words = values;
  std::sort(words.begin(), words.end());
  words.erase(std::unique(words.begin(), words.end()), words.end());
  Numbers keys;
  for (const std::string& value : values) {
    keys.push_back(
        static_cast<uint32_t>(std::lower_bound(words.begin(), words.end(), value) - words.begin()));
  }
  return keys;
}

// The array of a relationship: the number of keys, where the list of each begins, then the lists:
// length and record numbers, runs of neighbours folded.
inline Numbers MakeRelationship(const std::vector<std::string>& keys) {
  std::map<std::string, Numbers> records;
  for (uint32_t i = 0; i < keys.size(); ++i) records[keys[i]].push_back(i);
  std::vector<Numbers> lists;
  for (const auto& [key, list] : records) {
    Numbers coded;
    for (size_t i = 0, run; i < list.size(); i += run) {
      for (run = 1; i + run < list.size() && list[i + run] == list[i] + run;) ++run;
      if (run == 1) coded.push_back(list[i]);
      if (run == 2) coded.push_back(list[i] | 0x80000000);
      if (run > 2) coded.insert(coded.end(), {0xFFFFFFFF, list[i], static_cast<uint32_t>(run)});
    }
    lists.push_back(std::move(coded));
  }
  Numbers array{static_cast<uint32_t>(lists.size())};
  uint32_t offset = array[0] + 1;
  for (const Numbers& list : lists) {
    array.push_back(offset);
    offset += 1 + static_cast<uint32_t>(list.size());
  }
  for (const Numbers& list : lists) {
    array.push_back(static_cast<uint32_t>(list.size()));
    array.insert(array.end(), list.begin(), list.end());
  }
  return array;
}

// ---- Arrays of an index; empty without the reference data ----

inline Numbers StreetsOfAddresses() {
  return MakeRelationship(ReadColumn("address_points.csv.xz", "full_street"));
}
inline Numbers CitiesOfAddresses() {
  return MakeRelationship(ReadColumn("address_points.csv.xz", "city"));
}
inline Numbers NamesOfPlaces() { return MakeRelationship(ReadColumn("places.csv.xz", "name")); }

// All relationships of an index, one for each field that is searched.
inline std::vector<Numbers> MakeIndex(const char* file, const std::vector<std::string>& columns) {
  std::vector<Numbers> arrays;
  for (const std::string& column : columns) {
    const std::vector<std::string> keys = ReadColumn(file, column);
    if (keys.empty()) return {};
    arrays.push_back(MakeRelationship(keys));
  }
  return arrays;
}
inline std::vector<Numbers> IndexOfAddresses() {
  return MakeIndex("address_points.csv.xz", {"number", "full_street", "city", "state", "zip"});
}
inline std::vector<Numbers> IndexOfStreets() {
  return MakeIndex("streets.csv.xz",
                   {"full_name", "left_city", "right_city", "left_zip", "right_zip", "state"});
}
inline std::vector<Numbers> IndexOfPlaces() {
  return MakeIndex("places.csv.xz", {"name", "admin1_name", "admin2_name", "country"});
}

// ---- Arrays at random ----

inline Numbers KeysAtRandom() {
  std::mt19937 random(1);
  std::vector<std::string> keys;
  for (int i = 0; i < 500000; ++i) keys.push_back(std::to_string(random() % 50000));
  return MakeRelationship(keys);
}
inline Numbers LongRuns() {
  std::mt19937 random(2);
  Numbers numbers;
  while (numbers.size() < 1000000) numbers.insert(numbers.end(), random() % 2000, random() % 50);
  return numbers;
}
inline Numbers RandomNumbers() {
  std::mt19937 random(3);
  Numbers numbers(1000000);
  for (uint32_t& number : numbers) number = random();
  return numbers;
}

}  // namespace Vrel

#endif  // BENCH_DATA_H_
