/*
 * Writes 400,001 numbers to a stream, hands it to ComponentPages and lets four threads read from
 * random places at once, comparing what they get with the numbers in memory. The threads share the
 * pages object, but every round opens its own stream, so that positions do not mix. At the end,
 * reads beyond the last byte must throw.
 */
#include "storage/index-files/component_pages.h"

#include <gtest/gtest.h>

#include <atomic>
#include <numeric>
#include <random>
#include <thread>

#include "storage/written_stream.h"

namespace Vrel {

namespace {

// More than stays in memory, so that pages go while others read.
TEST(ComponentPages, GiveTheSameBytesToAllThreads) {
  std::vector<uint32_t> numbers(400'001);
  std::iota(numbers.begin(), numbers.end(), 7);
  const uint64_t size = numbers.size() * 4;
  const auto pages = MakeEngineObject<ComponentPages>(WrittenStream([&](CCompFileStream& out) {
    out.WriteBits(numbers.data(), size * 8);
    out.AlignToWord();
  }));
  ASSERT_EQ(pages->GetSize(), size);
  std::atomic<int> wrong{0};
  std::vector<std::thread> threads;
  for (uint32_t seed = 0; seed < 4; ++seed) {
    threads.emplace_back([&, seed] {
      std::mt19937 random(seed);
      for (int i = 0; i < 3000; ++i) {
        const uint64_t place = random() % size;
        const CHndl<IStreamAdapter> in = pages->OpenAt(place);
        std::string read, expected;
        // Goes on until at least 300 bytes are read or the component ends: 100 bytes before the
        // end it stops after those 100.
        for (uint64_t left = size - place; read.size() < 300 && left > read.size();) {
          // Numbers one by one, and some long lists.
          const uint64_t next = i % 8 == 0 ? 40'000 : 1 + random() % 8;
          const auto count = static_cast<uint32_t>(std::min(next, left - read.size()));
          read.resize(read.size() + count);
          in->ReadBytes(count, read.data() + read.size() - count);
        }
        expected.assign(reinterpret_cast<const char*>(numbers.data()) + place, read.size());
        wrong += read != expected || in->Tell() != place + read.size();
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
  char bytes[100];
  for (const uint32_t count : {5, 100}) {
    EXPECT_THROW(pages->OpenAt(size - 4)->ReadBytes(count, bytes), CArchiveException);
    EXPECT_THROW(pages->OpenAt(size + 4)->ReadBytes(count, bytes), CArchiveException);
    // Place plus count wraps around to 0 here, 2^64 - 5 plus 5, so comparing the plain sum with
    // the size would let it pass.
    EXPECT_THROW(pages->OpenAt(0 - uint64_t{count})->ReadBytes(count, bytes), CArchiveException);
  }
}

}  // namespace

}  // namespace Vrel
