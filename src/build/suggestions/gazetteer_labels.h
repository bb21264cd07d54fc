// Labels of a gazetteer from the fields of its records: "PlaceName", "Description", "Type", "City",
// "State", "Country", "FullAddress", "Shape" and, where there is one, "ID".
#ifndef BUILD_SUGGESTIONS_GAZETTEER_LABELS_H_
#define BUILD_SUGGESTIONS_GAZETTEER_LABELS_H_

#include "build/index_generator.h"
#include "build/suggestions/locator_info.h"
#include "interfaces/engine/parser/parser_query.h"

namespace Vrel {

// Hands out for each record, in their order:
//   label   "Springfield, Illinois, USA": the name of a place and the areas by which names of its
//           type are told apart. Records with the same identifier are one feature
//   shown   what users see. Different places with one name are told apart by their types, then by
//           their cities: "Springfield (Lake), Greene"
//   type    normalized
void ReadGazetteerLabels(CGGDataManager& index, const CIndexGenerator& words, bool trim_spaces,
                         const BuildLog& log,
                         const std::function<void(const SRecordLabel& label, const String& shown,
                                                  const String& type)>& receive);

}  // namespace Vrel

#endif  // BUILD_SUGGESTIONS_GAZETTEER_LABELS_H_
