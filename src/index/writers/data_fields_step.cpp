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
void Store(const CGGIdxBuilder& build, const StringArray& names, const StringArray& types) {
  const CHndl<CCompFileStream> stream = build.CreateComponent(kDataFieldsFile);
  stream->WriteUInt32(kComponentVersion);
  stream->WriteUInt32(static_cast<uint32_t>(names.size()));
  for (size_t field = 0; field < names.size(); ++field) {
    WriteStreamString(*stream, names[field]);
    WriteStreamString(*stream, types[field]);
  }
  stream->Close();
}

}  // namespace

void StoreDataFieldsInfo(CGGIdxBuilder& build) {
  if (!build.source) throw CNotSupportedException();
  StringArray names, types;
  for (const IndexRecords::Field& field : build.source->fields) {
    names.push_back(field.name);
    types.push_back(field.type);
  }
  Store(build, names, types);
}

void CopyDataFieldsInfo(CGGIdxBuilder& build, CGGDataManager& from) {
  CHndl<CDataFieldsInfo> fields;
  if (!from.GetDataFieldsInfo(&fields)) throw CNotSupportedException();
  StringArray names, types;
  for (uint32_t field = 0; field < fields->GetFieldCount(); ++field) {
    const char16_t *name, *type;
    if (!fields->GetFieldName(field, &name) || !fields->GetFieldType(field, &type)) {
      throw CNotSupportedException();
    }
    names.emplace_back(ViewOf(name));
    types.emplace_back(ViewOf(type));
  }
  Store(build, names, types);
}

}  // namespace Vrel
