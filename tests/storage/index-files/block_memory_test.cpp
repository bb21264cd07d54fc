/*
 * Four threads take thousands of pieces of random size from one BlockMemory and fill each with a
 * mark byte. A piece is checked against its mark just before it goes back, either by the thread
 * that took it or, for what is left, by the main thread after the join. Mistakes seen in threads
 * are only counted in an atomic, which must be 0 at the end.
 */
#include "storage/index-files/block_memory.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <random>
#include <thread>
#include <vector>

#include "platform/system/pages.h"

namespace Vrel {

namespace {

struct Piece {
  uint8_t* place;
  size_t size;
  uint8_t mark;
};

// Threads take pieces and give them back in any order, also those of others. Nobody's bytes change,
// and in the end the system has all pages again.
TEST(BlockMemory, KeepsPiecesApartAndReturnsThem) {
  BlockMemory memory;
  constexpr int kThreads = 4;
  std::vector<Piece> left[kThreads];
  std::atomic<int> wrong{0};
  const auto give_back = [&](const Piece& piece) {
    // The bytes must be counted before GiveBack, since another thread may get the place right
    // after it.
    wrong += std::count(piece.place, piece.place + piece.size, piece.mark) !=
             static_cast<ptrdiff_t>(piece.size);
    memory.GiveBack(piece.place, piece.size);
  };
  std::vector<std::thread> threads;
  for (int seed = 0; seed < kThreads; ++seed) {
    threads.emplace_back([&, seed] {
      std::mt19937 random(seed);
      std::vector<Piece>& pieces = left[seed];
      for (int i = 0; i < 6000; ++i) {
        // Two steps in five give back and three take, so about 1200 pieces per thread are left for
        // the main thread.
        if (!pieces.empty() && random() % 5 < 2) {
          std::swap(pieces[random() % pieces.size()], pieces.back());
          give_back(pieces.back());
          pieces.pop_back();
        } else {
          const size_t size = i == 3000 ? 3 * kLargePage + 5 : 1 + random() % 5000;
          const Piece piece{memory.Take(size), size, static_cast<uint8_t>(random())};
          wrong += reinterpret_cast<uintptr_t>(piece.place) % 16 != 0;
          std::memset(piece.place, piece.mark, size);
          pieces.push_back(piece);
        }
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  size_t used = 0;
  for (const auto& pieces : left) {
    for (const Piece& piece : pieces) used += piece.size;
  }
  EXPECT_GE(memory.GetHeld(), used);
  EXPECT_LE(memory.GetHeld(), used + used / 2 + kLargePage);
  for (const auto& pieces : left) std::for_each(pieces.begin(), pieces.end(), give_back);
  EXPECT_EQ(wrong, 0);
  EXPECT_EQ(memory.GetHeld(), 0);
}

}  // namespace

}  // namespace Vrel
