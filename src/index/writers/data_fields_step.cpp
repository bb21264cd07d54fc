// The steps that write which fields the records have: datafieldsinfo.fld.

#include "index/search/component_files.h"
#include "index/writers/build_steps.h"

namespace Vrel {

namespace {

// uint32 version                    0x00010000
// uint32 number of fields
// for each field, nothing aligned:
//   uint32 length, uint16 units     its name
//   uint32 length, uint16 units     the name of its type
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
