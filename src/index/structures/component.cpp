#include "index/structures/component.h"

#include <numeric>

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
  // At least one, so that what nobody wants is divided equally.
  std::vector<uint64_t> used, missing;
  for (const auto& cache : caches_) {
    used.push_back(cache->GetMemoryUsed());
    missing.push_back(std::max(cache->GetMemoryWanted(), used.back()) - used.back() + 1);
  }
  const auto sum = [](const std::vector<uint64_t>& parts) {
    return std::accumulate(parts.begin(), parts.end(), uint64_t{0});
  };
  const uint64_t all_used = sum(used), all_missing = sum(missing);
  const auto part = [](uint64_t bytes, uint64_t weight, uint64_t all) {
    return static_cast<uint64_t>(static_cast<unsigned __int128>(bytes) * weight / all);
  };
  for (size_t i = 0; i < caches_.size(); ++i) {
    caches_[i]->SetMemoryLimit(bytes < all_used
                                   ? part(bytes, used[i], all_used)
                                   : used[i] + part(bytes - all_used, missing[i], all_missing));
  }
}

void ValueCaches::AttachMemoryManager(uint32_t consumer, CGGMemoryManagerI* manager) const {
  for (const auto& cache : caches_) cache->AttachMemoryManager(consumer, manager);
}
