/*
 * Finds fields by name and opens a scratch file for the values of each field but the shapes.
 */
#include "index/writers/index_records.h"

#include "interfaces/index/structures/gg_search_result.h"
#include "platform/core/path.h"

namespace Vrel {

uint32_t IndexRecords::FindField(std::u16string_view name) const {
  for (uint32_t i = 0; i < fields.size(); ++i) {
    if (CompareNoCase(fields[i].name, name) == 0) return i;
  }
  return kNoId;
}

void IndexRecords::StartValues(const String& folder) {
  const uint32_t shape = FindField(u"Shape");
  for (uint32_t i = 0; i < fields.size(); ++i) {
    // Without a "Shape" field `shape` is kNoId, which is no index here, so every field gets its
    // values.
    if (i != shape) fields[i].values.emplace(JoinPath(folder, Format(u"%u.values", i)));
  }
}

}  // namespace Vrel
