// Labels of a gazetteer from the fields of its records: "PlaceName", "Description", "Type", "City",
// "State", "Country", "FullAddress", "Shape" and, where there is one, "ID".
#ifndef BUILD_SUGGESTIONS_GAZETTEER_LABELS_H_
#define BUILD_SUGGESTIONS_GAZETTEER_LABELS_H_

#include "build/index_generator.h"
#include "build/suggestions/locator_info.h"

namespace Vrel {

// "Springfield, Illinois, USA": the name of a place and the areas by which names of its type are
// told apart. Also writes which records are one place, when they have identifiers.
void BuildGazetteerSearchLabels(const SLocatorInfo& locator, CGGDataManager& index,
                                bool trim_spaces, const BuildLog& log);

// What users see, and the types of the records. Different places with one name are told apart by
// their types, then by their cities: "Springfield (Lake), Greene".
void BuildGazetteerDisplayLabels(const SLocatorInfo& locator, CGGDataManager& index,
                                 const CIndexGenerator& words, bool trim_spaces,
                                 const BuildLog& log);

}  // namespace Vrel

#endif  // BUILD_SUGGESTIONS_GAZETTEER_LABELS_H_
