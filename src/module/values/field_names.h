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
  for (int32_t i = 0; i < count; ++i) Check(fields->GetField(i, all[i].Out()));
  return all;
}

// Appends them in order. Fields that cannot be read are passed over; null has none.
inline void CollectFieldNames(IFields* fields, StringArray* names) {
  int32_t count = 0;
  if (!fields || Failed(fields->GetCount(&count))) return;
  for (int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString name;
    if (Failed(fields->GetField(i, field.Out())) || !field) continue;
    if (Succeeded(field->GetName(name.Out()))) names->push_back(name.Str());
  }
}

}  // namespace Vrel

#endif  // MODULE_VALUES_FIELD_NAMES_H_
