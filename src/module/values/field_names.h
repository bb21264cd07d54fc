// The fields of a collection, and their names.
#ifndef MODULE_VALUES_FIELD_NAMES_H_
#define MODULE_VALUES_FIELD_NAMES_H_

#include <vector>

#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/data/fields.h"

namespace Vrel {

// In order; null has none. Throws a StatusError.
inline std::vector<ComPtr<IField>> ListFields(IFields* fields) {
  int32_t count = 0;
  if (fields) Check(fields->GetCount(&count));
  std::vector<ComPtr<IField>> all(count);
  for (int32_t i = 0; i < count; ++i) {
    Check(fields->GetField(i, all[i].Out()));
    if (!all[i]) throw StatusError{E_FAIL};
  }
  return all;
}

inline StringArray ListFieldNames(IFields* fields) {  // as ListFields
  StringArray names;
  for (const ComPtr<IField>& field : ListFields(fields)) {
    BString name;
    Check(field->GetName(name.Out()));
    names.push_back(name.Str());
  }
  return names;
}

}  // namespace Vrel

#endif  // MODULE_VALUES_FIELD_NAMES_H_
