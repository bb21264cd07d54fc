/*
 * Reads a component's file with sizes checked before memory is taken, and makes several block
 * caches look like one to whoever sets memory limits. Figures are summed over the caches; a limit
 * goes the other way and is split among them by what they use and still want.
 */
#include "index/structures/component.h"

namespace Vrel {

// ---- ComponentReader ---------------------------------------------------------------------------

void ComponentReader::Seek(uint64_t position) {
  // The end itself is allowed: an empty rest is no error.
  if (position > stream_->GetSize()) throw CArchiveException();
  stream_->Seek(position);
}

String ComponentReader::ReadText(uint64_t units) {
  CheckRoom(units, sizeof(char16_t));
  String text(units, u'\0');
  ReadInto(text.data(), units * sizeof(char16_t));
  return text;
}

void ComponentReader::ReadInto(void* out, uint64_t bytes) {
  // ReadBytes gets a 32-bit count, so 5 GiB are read in five steps.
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

// The figures may change meanwhile; the next division then corrects it.
void ValueCaches::SetMemoryLimit(uint64_t bytes) const {
  // At least one, so that what nobody wants is divided equally.
  const auto get_missing = [](const BlockCacheI& cache) {
    // Read once, so that the subtraction cannot go below zero if the cache grows meanwhile.
    const uint64_t used = cache.GetMemoryUsed();
    return std::max(cache.GetMemoryWanted(), used) - used + 1;
  };
  const auto part = [](uint64_t bytes, uint64_t weight, uint64_t all) {
    // The product can exceed 64 bits; the quotient is rounded down.
    return static_cast<uint64_t>(static_cast<unsigned __int128>(bytes) * weight / all);
  };
  const uint64_t used = GetMemoryUsed();
  uint64_t missing = 0;
  for (const auto& cache : caches_) missing += get_missing(*cache);
  // Two caches use 30 and 10 and want 50 and 30, so both weigh 21. A limit of 100 leaves 60 to
  // divide: they get 60 and 40. A limit of 20 is below the 40 in use: they get 15 and 5.
  for (const auto& cache : caches_) {
    const uint64_t own = cache->GetMemoryUsed();
    cache->SetMemoryLimit(bytes < used ? part(bytes, own, used)
                                       : own + part(bytes - used, get_missing(*cache), missing));
  }
}

void ValueCaches::AttachMemoryManager(uint32_t consumer, CGGMemoryManagerI* manager) const {
  for (const auto& cache : caches_) cache->AttachMemoryManager(consumer, manager);
}

}  // namespace Vrel
