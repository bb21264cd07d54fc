#include "index/writers/data_fields_step.h"

#include "index/search/component_files.h"

namespace Vrel {

namespace {

template <class Fields>
void Store(const BuildContext& build, const CHndl<Fields>& fields) {
  if (!fields) throw CNotSupportedException();
  const CHndl<CCompFileStream> stream = build.CreateComponent(kDataFieldsFile);
  stream->WriteUInt32(kComponentVersion);
  const uint32_t count = fields->GetFieldCount();
  stream->WriteUInt32(count);
  for (uint32_t field = 0; field < count; ++field) {
    const char16_t *name, *type;
    if (!fields->GetFieldName(field, &name) || !fields->GetFieldType(field, &type)) {
      throw CNotSupportedException();
    }
    WriteStreamString(*stream, ViewOf(name));
    WriteStreamString(*stream, ViewOf(type));
  }
  stream->Close();
}

}  // namespace

void StoreDataFieldsInfo(BuildContext& build) { Store(build, build.source); }

void CopyDataFieldsInfo(BuildContext& build, CGGDataManagerI& from) {
  CHndl<CDataFieldsInfoI> fields;
  from.GetDataFieldsInfo(&fields);
  Store(build, fields);
}

}  // namespace Vrel
