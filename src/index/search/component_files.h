// The names of the files that make up an index. Whoever writes one names it here; the data manager
// tells by the extension what a file is, and by the numbers in it which fields it belongs to.
//
//   ComponentName(3, kDictionaryExt)                      // 3.ggd
//   ComponentName({3, 5}, kRelationshipExt)               // 3_5.rel, fields in the writer's order
//
// Files begin with uint32 0x00010000, but for shapes. In an uncompressed
// container most kinds have a form of their own, with a "u" behind the dot: 3.uggd.
#ifndef INDEX_SEARCH_COMPONENT_FILES_H_
#define INDEX_SEARCH_COMPONENT_FILES_H_

#include <cstdint>
#include <string_view>
#include <vector>

#include "platform/core/text.h"

namespace Vrel {

inline constexpr uint32_t kComponentVersion = 0x00010000;

// ---- Extensions --------------------------------------------------------------------------------

// Keys of a field, and what belongs to them.
inline constexpr char16_t kDictionaryExt[] = u".ggd";
inline constexpr char16_t kWordsExt[] = u".ggw";             // single words of the keys
inline constexpr char16_t kWordKeysExt[] = u".wdr";          // from those words to the keys
inline constexpr char16_t kStandardizedExt[] = u".std";      // standardized forms of the keys
inline constexpr char16_t kStandardizedKeysExt[] = u".str";  // from those forms to the keys
inline constexpr char16_t kFrequenciesExt[] = u".frqb";
inline constexpr char16_t kLetterFrequenciesExt[] = u".lfrq";

// From keys to records and back.
inline constexpr char16_t kL2DictionaryExt[] = u".l2d";  // compound keys of several fields
inline constexpr char16_t kRelationshipExt[] = u".rel";
inline constexpr char16_t kReverseRelationshipExt[] = u".rev";
inline constexpr char16_t kShapesExt[] = u".shs";

// Of a suggestions index.
inline constexpr char16_t kHashedDictionaryExt[] = u".hggd";
inline constexpr char16_t kFlatRelationshipExt[] = u".flrel";
inline constexpr char16_t kL2RelationshipExt[] = u".l2rel";
inline constexpr char16_t kLabelsExt[] = u".lfo";
inline constexpr char16_t kLabelTextsExt[] = u".csa";
inline constexpr char16_t kLabelPairsExt[] = u".pairel";

// Of the whole index.
inline constexpr char16_t kDataFieldsExt[] = u".fld";
inline constexpr char16_t kBoundsExt[] = u".bounds";
inline constexpr char16_t kCountersExt[] = u".cntrs";

// ---- Names -------------------------------------------------------------------------------------

// Field 0xFFFFFFFF gives -1.
String ComponentName(uint32_t field, std::u16string_view extension);
String ComponentName(const std::vector<uint32_t>& fields, std::u16string_view extension);

// The name of the same component outside of an uncompressed container: 3.ggd for 3.uggd.
String CompressedName(std::u16string_view name);

inline constexpr char16_t kDataFieldsFile[] = u"datafieldsinfo.fld";

// The components of a suggestions index. It may share a storage with the index of the addresses,
// which is opened much more often: the data manager reads these files only when it is asked to.
namespace SuggestionFiles {
inline constexpr char16_t kAddresses[] = u"Addresses.ggd";
inline constexpr char16_t kQuadrants[] = u"quadrants.ggd";
inline constexpr char16_t kAllWords[] = u"all_words.ggd";
inline constexpr char16_t kAliases[] = u"aliases.ggd";
inline constexpr char16_t kStreetAliases[] = u"stAliases.ggd";
inline constexpr char16_t kCountryCodes[] = u"countryCodes.ggd";
inline constexpr char16_t kStreetSplitters[] = u"StreetSplitters.ggd";
inline constexpr char16_t kCategories[] = u"Categories.ggd";
inline constexpr char16_t kBusiness[] = u"Business.ggd";
inline constexpr char16_t kTypesExt[] = u"TypesExt.ggd";
inline constexpr char16_t kTypes[] = u"Types.ggd";
inline constexpr char16_t kKeyToAddresses[] = u"KeyToAddresses.rel";
inline constexpr char16_t kSpatialToAddresses[] = u"SpatialToAddresses.flrel";
inline constexpr char16_t kAddressesToCountryCodes[] = u"AddressesToCountryCodes.flrel";
inline constexpr char16_t kAddressesToSpatial[] = u"AddressesToSpatial.flrel";
inline constexpr char16_t kWordToLabels[] = u"WordToLabels.flrel";
inline constexpr char16_t kLabelsToRecords[] = u"LabelsToRecords.flrel";  // of the addresses
inline constexpr char16_t kSearchKeys[] = u"searchkeys.hggd";
inline constexpr char16_t kLabels[] = u"Labels.lfo";
inline constexpr char16_t kTypesToLabels[] = u"TypesToGeohashedShowLabels.l2rel";
inline constexpr char16_t kKeyToGeohashedAddresses[] = u"KeyToGeohashedAddresses.l2rel";
}  // namespace SuggestionFiles

// In any letter case.
bool IsSuggestionFile(std::u16string_view name);

}  // namespace Vrel

#endif  // INDEX_SEARCH_COMPONENT_FILES_H_
