/*
 * Finds a row by its identifier, through a hash index that the first call builds over ObjectMap(),
 * and puts together the name by which hosts know a class.
 */
#include "library/object_map.h"

#include <unordered_map>

namespace Vrel {

namespace {
// Identifiers are random enough in their first number.
struct FirstNumber {
  size_t operator()(const GUID& id) const { return id.data1; }
};
}  // namespace

const ObjectMapEntry* FindClass(const GUID& clsid) {
  static const auto index = [] {
    std::unordered_map<GUID, const ObjectMapEntry*, FirstNumber> rows;
    for (const ObjectMapEntry& entry : ObjectMap()) {
      // Of two rows with one identifier the first stays: emplace does not replace.
      if (!entry.is_category) rows.emplace(entry.clsid, &entry);
    }
    return rows;
  }();
  auto found = index.find(clsid);
  return found == index.end() ? nullptr : found->second;
}

String ProgIdOf(const ObjectMapEntry& entry) { return String(u"vrelLocation.") + entry.name; }

}  // namespace Vrel
