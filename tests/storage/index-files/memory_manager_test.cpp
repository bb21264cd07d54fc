/*
 * Checks how MemoryManager divides a budget among its consumers and moves memory between them as
 * hits, misses and shortages are reported. The first tests use a fake Component whose wishes and
 * use are set by hand; Components registers them in order, so that of[i] has index i. The last
 * ones put real CFCCompStorage caches behind the same interface, to see whether their memory stays
 * near the budget and whether a manager can go away while other threads read.
 */
#include "storage/index-files/memory_manager.h"

#include <gmock/gmock.h>

#include <atomic>
#include <random>
#include <thread>

#include "storage/index-files/comp_storage_writer.h"
#include "storage/index-files/fc_comp_storage.h"
#include "storage/index-files/whole_db_records.h"
#include "storage/written_stream.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

class Component : public EngineObject<CGGMemoryConsumerI> {
 public:
  bool IsTrimmable() override { return trimmable; }
  uint64_t GetMemoryWanted() override { return wanted; }
  uint64_t GetMemoryUsed() override { return used; }
  uint64_t GetMemoryLimit() override { return limit; }
  void SetMemoryLimit(uint64_t bytes) override {
    limit = bytes;
    used = std::min(used, limit);
  }
  void AttachMemoryManager(uint32_t consumer, CGGMemoryManagerI* new_manager) override {
    index = consumer;
    manager = new_manager;
  }
  void SetName(const char16_t*) override {}
  const char16_t* GetName() override { return u""; }

  // Reports as a cache would: hits in one sum, misses one by one, each with a shortage before it
  // when the memory is used up. The component must be registered, as manager is null before.
  void Use(uint32_t hits, uint32_t misses) {
    if (hits > 0) manager->NoteHit(index, hits);
    for (; misses > 0; --misses) {
      if (used >= limit) manager->NoteShortage(index);
      manager->NoteMiss(index);
    }
  }

  bool trimmable = true;
  uint64_t wanted = 0;
  uint64_t used = 0;
  uint64_t limit = 0;
  uint32_t index = 0;
  CGGMemoryManagerI* manager = nullptr;
};

struct Components {
  explicit Components(size_t count) {
    for (size_t i = 0; i < count; ++i) {
      all.push_back(MakeEngineObject<Component>());
      memory.RegisterConsumer(all.back());
    }
  }
  Component& operator[](size_t i) { return *all[i]; }

  std::vector<CHndl<Component>> all;
  // Declared last and so destroyed first, while the components are still there.
  MemoryManager memory;
};

constexpr uint64_t kMiB = 1 << 20;

TEST(MemoryManager, SharesOutHalfOfTheBudget) {
  Components of(3);
  of[0].wanted = 100'000'000;
  of[1].wanted = 300'000'000;
  of.memory.SetBudget(700 * kMiB);
  // Half of the budget is 367,001,600 bytes. The wishes add up to 400,000,000, so of[0] gets a
  // quarter of it and of[1] three quarters.
  EXPECT_EQ(of[0].limit, 91'750'400);
  EXPECT_EQ(of[1].limit, 275'251'200);

  // The same budget is not divided again, one that was changed in between is. What cannot shrink
  // takes its part first.
  of[2].trimmable = false;
  of[2].wanted = 100'000'000;
  of.memory.SetBudget(700 * kMiB);
  EXPECT_EQ(of[0].limit, 91'750'400);
  of.memory.SetBudget(0);
  EXPECT_EQ(of[0].limit, 0);
  of.memory.SetBudget(700 * kMiB);
  // The 100,000,000 of of[2] go off first, which leaves 267,001,600. of[0] gets 100/500 of that,
  // as the sum of wishes still counts of[2], whose own limit stays 0.
  EXPECT_EQ(of[0].limit, 53'400'320);
  EXPECT_EQ(of[2].limit, 0);

  // The components of the next index get their shares, too.
  of.memory.ReleaseAll();
  of.memory.RegisterConsumer(of.all[0]);
  of.memory.SetBudget(700 * kMiB);
  // As the only consumer it gets the whole half, though it wants less.
  EXPECT_EQ(of[0].limit, 350 * kMiB);
}

TEST(MemoryManager, GivesFreeMemoryToFullCaches) {
  Components of(3);
  of.memory.SetBudget(1000);
  for (size_t i : {0, 1, 2}) of[i].wanted = 900;
  of[0].used = of[0].limit = 100;
  of[1].used = of[1].limit = 100;
  of[2].limit = 200;  // not full
  of[2].Use(0, 1);
  of[0].Use(0, 1);  // of[1] misses nothing
  // The limits add up to 400, which leaves 600 free, and the 100 that of[0] gains are a sixth of
  // it. The later step fits the same rule: 500 free and 83 more.
  EXPECT_EQ(of[0].limit, 200);
  EXPECT_EQ(of[1].limit, 100);
  EXPECT_EQ(of[2].limit, 200);

  // Before the first hit every miss was a reason, then only one after every 10,000 hits.
  of[0].used = 200;
  of[0].Use(9999, 1);
  EXPECT_EQ(of[0].limit, 200);
  of[0].Use(1, 1);
  EXPECT_EQ(of[0].limit, 283);
  of[0].used = 283;
  of[0].Use(500, 5);
  EXPECT_EQ(of[0].limit, 283);
}

TEST(MemoryManager, GivesMemoryToThoseThatNeedItMost) {
  Components of(5);
  of.memory.SetBudget(13 * kMiB + 1000);  // a little is always left
  for (size_t i : {0, 1, 2, 3, 4}) {
    of[i].wanted = (i == 4 ? 400 : 100) * kMiB;
    of[i].used = of[i].limit = i == 3 ? kMiB : 3 * kMiB;
  }
  // Called directly, since Use would also report a shortage for this full component.
  of[0].manager->NoteMiss(of[0].index);
  of[0].Use(500, 0);     // misses nothing
  of[1].Use(10000, 90);  // hits more often, but would miss less with a little more
  of[2].Use(5, 10);
  of[3].Use(5, 1);   // is small
  of[4].Use(5, 90);  // needs much for that
  of[0].manager->NoteMiss(of[0].index);
  // At first the limits add up to 13 MiB, and 1000 bytes are free. Three components give 1 MiB
  // each, and of[1] gets these and the rest: 3 + 3 MiB + 1000. of[3] has only 1 MiB and keeps it.
  EXPECT_EQ(of[0].limit, 2 * kMiB);
  EXPECT_EQ(of[1].limit, 6 * kMiB + 1000);
  EXPECT_EQ(of[2].limit, 2 * kMiB);
  EXPECT_EQ(of[3].limit, kMiB);
  EXPECT_EQ(of[4].limit, 2 * kMiB);
}

// Components that are opened for one caller must not pile up.
TEST(MemoryManager, ForgetsWhatNobodyUses) {
  Components of(2);
  const auto counter = of[0].GetUnknown();
  counter->AddRef();
  of.all[0].Reset();
  // One reference is the one added above, the other the manager's. After Release only the manager
  // holds the component.
  EXPECT_EQ(counter->GetRefCount(), 2);
  counter->Release();
  const auto next = MakeEngineObject<Component>(), last = MakeEngineObject<Component>();
  of.memory.RegisterConsumer(next);
  of.memory.RegisterConsumer(last);
  // The place of the forgotten component is used again; index 1 is still taken, so last gets 2.
  EXPECT_EQ(next->index, 0);
  EXPECT_EQ(last->index, 2);
  next->used = 3, of[1].used = 4;
  EXPECT_EQ(of.memory.GetUsage().used, 7);
}

TEST(MemoryManager, TakesLateReports) {
  Components of(1);
  const CHndl<CGGMemoryManagerI> manager(of[0].manager);
  of.memory.ReleaseAll();
  EXPECT_EQ(of[0].manager, nullptr);
  EXPECT_EQ(of[0].GetRefCount(), 1);
  // Nobody is registered under index 0 any more, and such reports must do no harm.
  manager->NoteMiss(0);
  manager->NoteHit(0, 5);
}

TEST(WholeDBRecords, AreAllIds) {
  CWholeDBRecords records(3);
  for (int round = 0; round < 2; ++round) {
    CGGSDHit hit;
    // Next and NextItem move the same position. At the end Next leaves id as it was, and Reset
    // starts over, which the second round shows.
    uint32_t id = kNoId;
    EXPECT_TRUE(records.Next(&id) && id == 0);
    EXPECT_TRUE(records.NextItem(&hit) && hit.id == 1 && !hit.exact && hit.score == 0);
    EXPECT_TRUE(records.Next(&id) && id == 2);
    EXPECT_FALSE(records.Next(&id));
    EXPECT_EQ(id, 2);
    records.Reset(nullptr);
  }
  EXPECT_EQ(records.GetCount(), 3);
  EXPECT_FALSE(records.IsSpatial());
}

// ---- With real caches --------------------------------------------------------------------------

class StoredValues final : public Component {
 public:
  StoredValues(uint32_t count, uint32_t per_block) {
    std::vector<uint32_t> values(count);
    for (uint32_t i = 0; i < count; ++i) values[i] = i * 7;
    const auto stream =
        WrittenStream([&](CCompFileStream& out) { StoreValues<uint32_t>(values, out, per_block); });
    storage = MakeEngineObject<CFCCompStorage<uint32_t>>(stream, 0, 1000);
  }
  uint64_t GetMemoryWanted() override { return storage->GetMemoryWanted(); }
  uint64_t GetMemoryUsed() override { return storage->GetMemoryUsed(); }
  uint64_t GetMemoryLimit() override { return storage->GetMemoryLimit(); }
  void SetMemoryLimit(uint64_t bytes) override { storage->SetMemoryLimit(bytes); }
  // The storage reports to the manager itself, so manager and index of the base class stay unset.
  void AttachMemoryManager(uint32_t consumer, CGGMemoryManagerI* new_manager) override {
    storage->AttachMemoryManager(consumer, new_manager);
  }

  CHndl<CFCCompStorage<uint32_t>> storage;
};

TEST(MemoryManager, StaysWithinTheBudget) {
  MemoryManager memory;
  std::vector<CHndl<StoredValues>> components;
  for (uint32_t count : {100000, 50000, 20000, 500}) {
    components.push_back(MakeEngineObject<StoredValues>(count, 100));
    memory.RegisterConsumer(components.back());
  }
  // The 170,500 values take 682,000 bytes when decoded to 4 bytes each, so they cannot all stay.
  const uint64_t budget = 400000;
  memory.SetBudget(budget);
  std::mt19937 random(1);
  uint64_t most = 0;
  // Each quarter of the reads favours one component, and one read in eight goes to any of the
  // four.
  for (uint32_t i = 0; i < 200000; ++i) {
    // Now this component is in demand, now that.
    CFCCompStorage<uint32_t>& storage =
        *components[random() % 8 == 0 ? random() % 4 : i / 50000]->storage;
    const uint32_t index = random() % storage.GetCount();
    ASSERT_EQ(storage.GetAt(index), index * 7);
    if (i % 64 == 0) most = std::max(most, memory.GetUsage().used);
  }
  EXPECT_LE(most, budget + budget / 50);
  EXPECT_GE(most, budget * 3 / 4);
}

// The index is closed while others still read what they hold of it.
TEST(MemoryManagerThreads, GoesWhileCachesAreRead) {
  const auto component = MakeEngineObject<StoredValues>(2000, 10);
  std::atomic<bool> done{false};
  std::atomic<uint32_t> reads{0};
  std::vector<std::thread> threads;
  for (uint32_t seed = 0; seed < 4; ++seed) {
    threads.emplace_back([&, seed] {
      std::mt19937 random(seed);
      for (; !done; ++reads) component->storage->GetAt(random() % 2000);
    });
  }
  // Each round destroys its manager at the end, while the four threads go on reading the cache
  // attached to it.
  for (uint32_t i = 0; reads < 50000; ++i) {
    MemoryManager memory;
    memory.RegisterConsumer(component);
    memory.SetBudget(10000 + i % 2 * 10000);
    std::this_thread::yield();
  }
  done = true;
  for (std::thread& thread : threads) thread.join();
}

}  // namespace

}  // namespace Vrel
