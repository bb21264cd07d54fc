/*
 * Gives the steps of an index build what they share: field numbers by name, the record keys of a
 * field, open components and progress reports. AddKeys puts an entry into record_keys and GetKeys
 * finds it later, so the step that adds a field's keys must run before those that read them.
 */
#include "index/writers/build_context.h"

#include "interfaces/index/structures/gg_search_result.h"
#include "platform/system/errors.h"

namespace Vrel {

uint32_t BuildContext::FindField(const String& name) const {
  if (!source) throw CNotSupportedException();
  const uint32_t field = source->FindField(name);
  if (field == kNoId) throw CException();
  return field;
}

std::vector<uint32_t> BuildContext::FindFields(const StringArray& names) const {
  std::vector<uint32_t> fields;
  for (const String& name : names) fields.push_back(FindField(name));
  return fields;
}

// They are read in order, so a small block is enough.
RecordKeys& BuildContext::AddKeys(uint32_t field) {
  constexpr uint32_t kShift = 14, kCachedBlocks = 2;
  RecordKeys& added = record_keys[field];
  // The field number is part of the file name, so fields do not share a scratch file: field 7 gets
  // 7.keys.
  added.keys.Create(ScratchPath(Format(u"%u.keys", field)), kShift, kCachedBlocks);
  return added;
}

RecordKeys& BuildContext::GetKeys(uint32_t field) {
  const auto found = record_keys.find(field);
  if (found == record_keys.end()) throw CNotSupportedException();
  return found->second;
}

CHndl<CCompFileStream> BuildContext::CreateComponent(const String& name) const {
  auto stream = MakeEngineObject<CCompFileStream>(CZStream::kWriting);
  stream->Open(name, CCompFileStream::kComponentWords, files.Get());
  return stream;
}

void BuildContext::StartStep(int64_t range) const { tracker.SetRange(range); }

void BuildContext::EndStep(int64_t range) const { tracker.SetPosition(range); }

}  // namespace Vrel
