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

template <class Figure>
uint64_t ValueCaches::Sum(Figure figure) const {
  uint64_t sum = 0;
  for (const Storage& storage : storages_) sum += std::visit(figure, storage);
  return sum;
}

uint64_t ValueCaches::GetMemoryWanted() const {
  return Sum([](const auto& values) { return values->GetMemoryWanted(); });
}

uint64_t ValueCaches::GetMemoryUsed() const {
  return Sum([](const auto& values) { return values->GetMemoryUsed(); });
}

uint64_t ValueCaches::GetMemoryLimit() const {
  return Sum([](const auto& values) { return values->GetMemoryLimit(); });
}

void ValueCaches::SetMemoryLimit(uint64_t bytes) const {
  for (const Storage& storage : storages_) {
    std::visit([&](const auto& values) { values->SetMemoryLimit(bytes / storages_.size()); },
               storage);
  }
}

void ValueCaches::AttachMemoryManager(uint32_t consumer, CGGMemoryManagerI* manager) const {
  for (const Storage& storage : storages_) {
    std::visit([&](const auto& values) { values->AttachMemoryManager(consumer, manager); },
               storage);
  }
}
