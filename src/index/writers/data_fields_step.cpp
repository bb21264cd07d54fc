#include "index/writers/data_fields_step.h"

#include "index/search/component_files.h"

void StoreDataFieldsInfo(BuildContext& build) {
  if (!build.source) throw CNotSupportedException();
  const CHndl<CCompFileStream> stream = build.CreateComponent(kDataFieldsFile);
  stream->WriteUInt32(kComponentVersion);
  const uint32_t count = build.source->GetFieldCount();
  stream->WriteUInt32(count);
  for (uint32_t field = 0; field < count; ++field) {
    const char16_t *name, *type;
    if (!build.source->GetFieldName(field, &name) || !build.source->GetFieldType(field, &type)) {
      throw CNotSupportedException();
    }
    WriteStreamString(*stream, ViewOf(name));
    WriteStreamString(*stream, ViewOf(type));
  }
  stream->Close();
}
