// What the engine of the classic locators takes and gives: plain values. Texts are
// UTF-8.
//
//   LE_Properties properties = {{"RD.Table", "Table1"}, {"DefaultPath", "/data/locators"}};
//   bool exists;
//   if (int32_t code = LE_main_index_exists(properties, &exists)) …           // errors.h
#ifndef PLATFORM_ENGINE_PROPERTIES_H_
#define PLATFORM_ENGINE_PROPERTIES_H_

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace Vrel {

struct LE_Property {
  std::string name;
  std::string value;
};
// In order; a list of values repeats the name. Names compare without letter case.
using LE_Properties = std::vector<LE_Property>;
// The first value of that name; empty when there is none.
std::string_view LE_find_property(const LE_Properties& properties, std::string_view name);

struct LE_InputField {
  std::string name;
  std::string alias;
  bool required = false;
  int32_t length = 0;
};

struct LE_OutputField {
  std::string name;
  int32_t type = 0;  // a FieldType
  int32_t length = 0;
};

// Whether the index file exists that belongs to the reference data and may serve several locators:
// "RD.IndexFileName", relative to "DefaultPath".
int32_t LE_main_index_exists(const LE_Properties& properties, bool* out);

}  // namespace Vrel

#endif  // PLATFORM_ENGINE_PROPERTIES_H_
