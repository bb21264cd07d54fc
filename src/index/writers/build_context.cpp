#include "index/writers/build_context.h"

#include "index/search/gg_data_manager.h"
#include "platform/system/clock.h"
#include "platform/system/errors.h"

namespace Vrel {

uint32_t BuildContext::FindField(const String& name) const {
  if (!source) throw CNotSupportedException();
  const uint32_t field = source->FindField(name.c_str());
  if (field == 0xFFFFFFFF) throw CException();
  return field;
}

std::vector<uint32_t> BuildContext::FindFields(const StringArray& names) const {
  std::vector<uint32_t> fields;
  for (const String& name : names) fields.push_back(FindField(name));
  return fields;
}

void BuildContext::Reload() const {
  constexpr uint64_t kMemory = 64 << 20;  // bytes for caches: steps read in order, and once
  if (!index->Reload()) throw CNotSupportedException();
  index->SetMemoryBudget(kMemory);
}

CHndl<CCompFileStream> BuildContext::CreateComponent(const String& name) const {
  Trace(3, u"Create index file: = %s\n", name);
  auto stream = MakeEngineObject<CCompFileStream>(CZStream::kWriting);
  stream->Open(name, CCompFileStream::kComponentWords, files.Get());
  return stream;
}

void BuildContext::StartStep(int64_t range) {
  step_start_ = GetTickCount();
  tracker->SetRange(0, range);
  tracker->SetPosition(0);
}

void BuildContext::EndStep(int64_t range, int32_t trace_level) const {
  Trace(trace_level, trace_level < 3 ? u"Done. Time = %ums\n\n" : u"Done. Time = %ums\n",
        GetTickCount() - step_start_);
  tracker->SetPosition(range);
}

}  // namespace Vrel
