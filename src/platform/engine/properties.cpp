/*
 * Scans a plain list of named settings and tests the path that two of them form.
 */
#include "platform/engine/properties.h"

#include "platform/core/path.h"
#include "platform/engine/errors.h"
#include "platform/system/files.h"

namespace Vrel {

// The result points into `properties`, so it lasts only while that list stays unchanged.
std::string_view LE_find_property(const LE_Properties& properties, std::string_view name) {
  const String wanted = ToWide(name);
  for (const LE_Property& property : properties) {
    if (CompareNoCase(ToWide(property.name), wanted) == 0) return property.value;
  }
  return {};
}

int32_t LE_main_index_exists(const LE_Properties& properties, bool* out) {
  const String folder = ToWide(LE_find_property(properties, "DefaultPath"));
  String file = ToWide(LE_find_property(properties, "RD.IndexFileName"));
  // An absolute name leaves the folder unused.
  if (!FileSystemPath(file).IsAbsolute()) file = JoinPath(folder, file);
  *out = FileExists(file);
  // A missing file is an answer, not a failure.
  return LE_set_last_error(0);
}

}  // namespace Vrel
