// A table in shared memory: one process puts a row in under its own identifier, another one takes
// it out.
//
//   SlotTable<RequestRow, 512> table(memory);           // at least kSize bytes
//   table.Claim(client, request);                       // false: no row is free
//   table.TakeAll([&](const GUID& client, const RequestRow& request) { … });
//
// The bytes, for N rows:
//
//   0      256 × u8     how many of the lowest bits of the index are set, without a gap
//   256    N / 8 × u8   which rows are in use, the lowest bit for the first; at least 4 bytes
//          N × 16       the identifier of each row
//          …            up to a multiple of 8
//          N × (16 + n) identifier and record of each row
//          u64          left from earlier servers
//
// Callers hold the table's mutex around each operation. A row counts from the moment when its bit
// is set, which comes last: a process that dies while it writes leaves nothing behind. Whatever the
// bytes are, no operation leaves the table.
#ifndef BROKER_SERVICE_SLOT_TABLE_H_
#define BROKER_SERVICE_SLOT_TABLE_H_

#include <atomic>
#include <bit>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include "platform/com/com.h"

namespace Vrel {

template <class Record, size_t kRows>
class SlotTable {
  static_assert(std::is_trivially_copyable_v<Record> && kRows % 8 == 0);

  static constexpr size_t kInUse = 256;
  static constexpr size_t kDirectory = kInUse + (kRows / 8 < 4 ? 4 : kRows / 8);
  static constexpr size_t kFirstRow = (kDirectory + kRows * sizeof(GUID) + 7) / 8 * 8;
  static constexpr size_t kRowSize = sizeof(GUID) + sizeof(Record);

 public:
  static constexpr size_t kSize = kFirstRow + kRows * kRowSize + sizeof(uint64_t);

  explicit SlotTable(void* memory) : memory_(static_cast<uint8_t*>(memory)) {}

  // Writes the first 256 bytes, by which other programs find free rows.
  void WriteLowestBits() {
    for (int i = 0; i < 256; ++i) memory_[i] = static_cast<uint8_t>(std::countr_one(uint8_t(i)));
  }

  // The lowest free row.
  bool Claim(const GUID& owner, const Record& record) {
    for (size_t group = 0; group < kRows / 8; ++group) {
      uint8_t& in_use = memory_[kInUse + group];
      const int bit = std::countr_one(in_use);
      if (bit == 8) continue;
      const size_t row = group * 8 + bit;
      std::memcpy(RowAt(row) + sizeof(GUID), &record, sizeof(Record));
      std::memcpy(RowAt(row), &owner, sizeof(GUID));
      std::memcpy(memory_ + kDirectory + row * sizeof(GUID), &owner, sizeof(GUID));
      // Nobody may see the bit before the row is complete, even if this process is killed here.
      std::atomic_thread_fence(std::memory_order_release);
      in_use |= static_cast<uint8_t>(1 << bit);
      return true;
    }
    return false;
  }

  // The first row of the owner. False when there is none; `out` may be null.
  bool Take(const GUID& owner, Record* out) {
    bool found = false;
    ForEach([&](const GUID& each, const uint8_t* record) {
      if (found || each != owner) return false;
      if (out) std::memcpy(out, record, sizeof(Record));
      return found = true;
    });
    return found;
  }

  // Takes every row out, in their order.
  template <class Use>
  void TakeAll(Use use) {
    ForEach([&](const GUID& owner, const uint8_t* record) {
      Record copy;
      std::memcpy(&copy, record, sizeof(Record));
      use(owner, copy);
      return true;
    });
  }

  // Frees the rows whose owner is lost.
  template <class IsLost>
  void FreeLost(IsLost is_lost) {
    ForEach([&](const GUID& owner, const uint8_t*) { return is_lost(owner); });
  }

 private:
  uint8_t* RowAt(size_t row) { return memory_ + kFirstRow + row * kRowSize; }

  // Frees the rows for which `use` returns true.
  template <class Use>
  void ForEach(Use use) {
    for (size_t row = 0; row < kRows; ++row) {
      uint8_t& in_use = memory_[kInUse + row / 8];
      const uint8_t bit = static_cast<uint8_t>(1 << row % 8);
      if (in_use == 0) {
        row |= 7;  // the rest of the group
        continue;
      }
      if ((in_use & bit) == 0) continue;
      GUID owner;
      std::memcpy(&owner, RowAt(row), sizeof(GUID));
      if (use(owner, RowAt(row) + sizeof(GUID))) in_use &= static_cast<uint8_t>(~bit);
    }
  }

  uint8_t* const memory_;
};

}  // namespace Vrel

#endif  // BROKER_SERVICE_SLOT_TABLE_H_
