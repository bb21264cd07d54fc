/*
 * Builds the file names of index components and recognizes them again. Names are put together from
 * field numbers and an extension, the form for several fields resting on the one for a single
 * field. The other functions go the opposite way: one takes the mark of an uncompressed container
 * out of an extension, the other looks a name up in a fixed list.
 */
#include "index/search/component_files.h"

#include <algorithm>
#include <iterator>

namespace Vrel {

String ComponentName(uint32_t field, std::u16string_view extension) {
  return Format(u"%d%s", static_cast<int32_t>(field), extension);
}

String ComponentName(const std::vector<uint32_t>& fields, std::u16string_view extension) {
  String name;
  for (uint32_t field : fields) {
    // Separators go between numbers only, so {3, 5} with ".rel" grows from "3" over "3_" to "3_5"
    // and ends as "3_5.rel". An empty list gives the bare extension.
    if (!name.empty()) name += u'_';
    name += ComponentName(field, {});
  }
  return name.append(extension);
}

String CompressedName(std::u16string_view name) {
  String compressed(name);
  // The position behind the last dot, or 0 when there is no dot, since npos + 1 wraps around. A
  // name that ends with its dot has nothing there to look at.
  const size_t kind = compressed.rfind(u'.') + 1;
  if (kind != 0 && kind < name.size() && ToLower(name[kind]) == u'u') compressed.erase(kind, 1);
  return compressed;
}

bool IsSuggestionFile(std::u16string_view name) {
  using namespace SuggestionFiles;
  static constexpr std::u16string_view kNames[] = {kAddresses,
                                                   kQuadrants,
                                                   kAllWords,
                                                   kAliases,
                                                   kStreetAliases,
                                                   kCountryCodes,
                                                   kStreetSplitters,
                                                   kCategories,
                                                   kBusiness,
                                                   kTypesExt,
                                                   kTypes,
                                                   kKeyToAddresses,
                                                   kSpatialToAddresses,
                                                   kAddressesToCountryCodes,
                                                   kAddressesToSpatial,
                                                   kWordToLabels,
                                                   kLabelsToRecords,
                                                   kSearchKeys,
                                                   kLabels,
                                                   kTypesToLabels,
                                                   kKeyToGeohashedAddresses};
  return std::any_of(std::begin(kNames), std::end(kNames),
                     [&](std::u16string_view known) { return CompareNoCase(known, name) == 0; });
}

}  // namespace Vrel
