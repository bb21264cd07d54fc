/*
 * Tests an allocator that keeps freed small blocks in lists of the freeing thread and hands them
 * out again. Callers give the size back together with the block, so each test has to remember what
 * it asked for. The limits on kept memory are checked by the count of allocated bytes, before and
 * after whole threads have run.
 */
#include "platform/core/small_memory.h"

#include <gtest/gtest.h>

#include <barrier>
#include <cstring>
#include <thread>
#include <utility>
#include <vector>

// Bytes that the process has allocated: only the sanitizers know.
extern "C" [[gnu::weak]] size_t __sanitizer_get_current_allocated_bytes();

namespace Vrel {

namespace {

size_t AllocatedBytes() {
  // The weak function is null without a sanitizer. Every count is then 0 and the limits below hold
  // trivially, as 0 is at most 0 + 2000.
  return __sanitizer_get_current_allocated_bytes ? __sanitizer_get_current_allocated_bytes() : 0;
}

constexpr size_t kOfLibraries = 2000;  // what others allocate for good when a thread runs

void InThread(auto&& work) { std::thread(work).join(); }

TEST(SmallMemory, IsTakenAgainByTheThreadThatFreedIt) {
  // The sizes of a pair share one size of block: 1 is served like 16, 17 like 32 and 250 like 256.
  for (const auto& [freed, taken] : {std::pair<size_t, size_t>{1, 16}, {17, 32}, {250, 256}}) {
    void* const place = SmallMemory::Take(freed);
    SmallMemory::GiveBack(place, freed);
    void* const again = SmallMemory::Take(taken);
    EXPECT_EQ(again, place);
    std::memset(again, 1, taken);  // there is room for the larger one
    SmallMemory::GiveBack(again, taken);
  }
  // Nothing is said about reuse for these sizes; they only have to work.
  for (const size_t size : {0, 257, 100'000}) {
    void* const place = SmallMemory::Take(size);
    std::memset(place, 1, size);
    SmallMemory::GiveBack(place, size);
  }
  SmallMemory::GiveBack(nullptr, 8);
}

// The last variable of a thread to go: frees and takes memory when the lists are gone.
struct Late {
  ~Late() {
    SmallMemory::GiveBack(place, 64);
    SmallMemory::GiveBack(SmallMemory::Take(64), 64);
  }
  void* place = nullptr;
};

TEST(SmallMemory, IsKeptUpToALimitAndUntilTheThreadEnds) {
  const size_t before = AllocatedBytes();
  InThread([] {
    // Made before this thread's first Take. Thread-local variables go in reverse order, so this
    // one outlives what that call sets up.
    static thread_local Late late;
    late.place = SmallMemory::Take(64);
    // Blocks for five times the limit, so that giving them all back has to release most of them.
    std::vector<void*> places(5 * SmallMemory::kMostKept / 64);
    // Counted after the vector exists, so that its own memory does not weigh on the limit.
    const size_t of_thread = AllocatedBytes();
    for (void*& place : places) place = SmallMemory::Take(64);
    for (void* place : places) SmallMemory::GiveBack(place, 64);
    EXPECT_LE(AllocatedBytes(), of_thread + SmallMemory::kMostKept + kOfLibraries);
  });
  EXPECT_LE(AllocatedBytes(), before + kOfLibraries);
}

// Each thread frees what its neighbour has made.
TEST(SmallMemory, LetsThreadsFreeWhatOthersMade) {
  constexpr size_t kThreads = 4, kObjects = 300;
  const size_t before = AllocatedBytes();
  {
    std::vector<void*> made[kThreads];
    std::barrier all_done(kThreads);
    std::vector<std::thread> threads;
    for (size_t own = 0; own < kThreads; ++own) {
      threads.emplace_back([&, own] {
        for (int round = 0; round < 20; ++round) {
          for (size_t i = 0; i < kObjects; ++i) {
            const size_t size = 1 + i % 256;
            made[own].push_back(std::memset(SmallMemory::Take(size), static_cast<int>(own), size));
          }
          // Nobody may look at a neighbour's blocks before all of them are made.
          all_done.arrive_and_wait();
          const size_t other = (own + 1) % kThreads;
          for (size_t i = 0; i < kObjects; ++i) {
            // The last byte of the block: with i = 299 the size is 1 + 43 = 44 and the index 43.
            ASSERT_EQ(static_cast<const uint8_t*>(made[other][i])[i % 256], other);
            SmallMemory::GiveBack(made[other][i], 1 + i % 256);
          }
          // The owner may clear its list only after the neighbour has finished reading it.
          all_done.arrive_and_wait();
          made[own].clear();
        }
      });
    }
    for (std::thread& thread : threads) thread.join();
  }
  EXPECT_LE(AllocatedBytes(), before + kOfLibraries);
}

struct alignas(64) Aligned : ObjectMemory {
  char bytes[64];
};

TEST(SmallMemory, KeepsSpecialAlignments) {
  // All 20 stay alive together, so they have different addresses and one lucky place is not
  // enough.
  std::vector<std::unique_ptr<Aligned>> objects(20);
  for (auto& object : objects) {
    object = std::make_unique<Aligned>();
    EXPECT_EQ(reinterpret_cast<uintptr_t>(object.get()) % 64, 0);
  }
}

}  // namespace

}  // namespace Vrel
