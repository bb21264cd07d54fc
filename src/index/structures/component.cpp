#include "index/structures/component.h"

// ---- ComponentReader ---------------------------------------------------------------------------

void ComponentReader::Seek(uint64_t position) {
  if (position > stream_->GetSize()) throw CArchiveException();
  stream_->Seek(position);
}

String ComponentReader::ReadText(uint64_t units) {
  Expect(units, sizeof(char16_t));
  String text(units, u'\0');
  ReadInto(text.data(), units * sizeof(char16_t));
  return text;
}

void ComponentReader::ReadInto(void* out, uint64_t bytes) {
  constexpr uint64_t kAtOnce = 1 << 30;
  for (auto* place = static_cast<uint8_t*>(out); bytes > 0;) {
    const uint64_t here = std::min(bytes, kAtOnce);
    stream_->ReadBytes(static_cast<uint32_t>(here), place);
    place += here;
    bytes -= here;
  }
}

// ---- ValueCaches -------------------------------------------------------------------------------

uint64_t ValueCaches::Sum(uint64_t (BlockCacheI::*figure)() const) const {
  uint64_t sum = 0;
  for (const auto& cache : caches_) sum += (cache.Get()->*figure)();
  return sum;
}

uint64_t ValueCaches::GetMemoryWanted() const { return Sum(&BlockCacheI::GetMemoryWanted); }
uint64_t ValueCaches::GetMemoryUsed() const { return Sum(&BlockCacheI::GetMemoryUsed); }
uint64_t ValueCaches::GetMemoryLimit() const { return Sum(&BlockCacheI::GetMemoryLimit); }

void ValueCaches::SetMemoryLimit(uint64_t bytes) const {
  for (const auto& cache : caches_) cache->SetMemoryLimit(bytes / caches_.size());
}

void ValueCaches::AttachMemoryManager(uint32_t consumer, CGGMemoryManagerI* manager) const {
  for (const auto& cache : caches_) cache->AttachMemoryManager(consumer, manager);
}
