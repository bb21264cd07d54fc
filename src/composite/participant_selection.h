// Which requests a participant of a composite locator takes: a condition over the input fields.
//
//   std::shared_ptr<const ParticipantSelection> selection;
//   HRESULT hr = ParticipantSelection::Parse(u"STATE = 'VT'", address_fields, &selection);
//   if (selection && !selection->Accepts(request)) …                 // not for this participant
//
// Letter case and white space around values do not count. Any thread may ask.
#ifndef COMPOSITE_PARTICIPANT_SELECTION_H_
#define COMPOSITE_PARTICIPANT_SELECTION_H_

#include <memory>
#include <mutex>
#include <unordered_map>
#include <utility>
#include <vector>

#include "platform/data/sql_query.h"

namespace Vrel {

struct IFields;
struct IPropertySet;

class ParticipantSelection {
 public:
  static constexpr HRESULT kBadExpression = static_cast<HRESULT>(0x80040207);
  static constexpr HRESULT kUnknownField = static_cast<HRESULT>(0x80040358);

  // An empty text gives null and S_OK.
  static HRESULT Parse(std::u16string_view text, IFields* address_fields,
                       std::shared_ptr<const ParticipantSelection>* out);

  bool Accepts(IPropertySet* request) const;

 private:
  explicit ParticipantSelection(std::u16string_view condition) : query_(condition) {}

  SqlQuery query_;
  std::vector<std::pair<String, String>> columns_;  // name and alias of each field that it reads

  // What the query said of the first texts: most requests name one of a few countries or states.
  static constexpr size_t kMostKnown = 64;
  mutable std::mutex lock_;
  mutable std::unordered_map<String, bool> known_;
};

}  // namespace Vrel

#endif  // COMPOSITE_PARTICIPANT_SELECTION_H_
