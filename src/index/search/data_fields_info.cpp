/*
 * Stores each field as a pair of texts, recognizing "Shape" in any letter case.
 */
#include "index/search/data_fields_info.h"

namespace Vrel {

void CDataFieldsInfo::AddField(String name, String type) {
  if (CompareNoCase(name, u"Shape") == 0) type = u"geometry";
  fields_.emplace_back(std::move(name), std::move(type));
}

}  // namespace Vrel
