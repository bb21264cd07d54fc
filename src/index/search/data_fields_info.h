// The data fields of an index, in order. Texts belong to the object.
#ifndef INDEX_SEARCH_DATA_FIELDS_INFO_H_
#define INDEX_SEARCH_DATA_FIELDS_INFO_H_

#include <cstdint>
#include <utility>
#include <vector>

#include "interfaces/module/core/counting.h"
#include "platform/core/text.h"

namespace Vrel {

class CDataFieldsInfo final : public EngineObject<> {
 public:
  // The field "Shape" always has the type "geometry".
  void AddField(String name, String type);

  uint32_t GetFieldCount() { return static_cast<uint32_t>(fields_.size()); }
  bool GetFieldName(uint32_t field, const char16_t** out) {  // false beyond the count
    if (field >= fields_.size()) return false;
    *out = fields_[field].first.c_str();
    return true;
  }
  // Letter case aside; 0xFFFFFFFF for none.
  uint32_t FindField(std::u16string_view name) const {
    for (uint32_t i = 0; i < fields_.size(); ++i) {
      if (CompareNoCase(fields_[i].first, name) == 0) return i;
    }
    return -1;
  }
  bool GetFieldType(uint32_t field, const char16_t** out) {
    if (field >= fields_.size()) return false;
    *out = fields_[field].second.c_str();
    return true;
  }

 private:
  std::vector<std::pair<String, String>> fields_;  // name and type
};

}  // namespace Vrel

#endif  // INDEX_SEARCH_DATA_FIELDS_INFO_H_
