#include "index/writers/build_context.h"

#include "index/search/gg_data_manager.h"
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

void BuildContext::Reload() const {
  constexpr uint64_t kMemory = 64 << 20;  // bytes for caches: steps read in order, and once
  index->Reload();
  index->SetMemoryBudget(kMemory);
}

CHndl<CCompFileStream> BuildContext::CreateComponent(const String& name) const {
  auto stream = MakeEngineObject<CCompFileStream>(CZStream::kWriting);
  stream->Open(name, CCompFileStream::kComponentWords, files.Get());
  return stream;
}

void BuildContext::StartStep(int64_t range) const { tracker.SetRange(range); }

void BuildContext::EndStep(int64_t range) const { tracker.SetPosition(range); }

}  // namespace Vrel
