/*
 * Checks a queue that many producers fill, each through its own endpoint, and one consumer
 * empties. The order holds within an endpoint, not between them. The tests cover closing, a stop
 * event that ends the waiting, and real threads, where no item may be lost or come twice.
 */
#include "module/core/queue.h"

#include <gmock/gmock.h>

#include "module/diag/thread.h"

namespace Vrel {

namespace {

using namespace Geocoding;
using Queue = CMultiProducerSingleConsumerQueue<std::unique_ptr<int>>;
using testing::ElementsAre;

std::vector<int> TakeAll(Queue* queue) {
  // A wait of 0 ends the loop as soon as the queue has nothing ready, so a test cannot hang here.
  std::vector<int> taken;
  std::unique_ptr<int> item;
  while (queue->Pop(0, &item) == S_OK) taken.push_back(*item);
  return taken;
}

TEST(Queue, KeepsTheOrderOfEachProducer) {
  auto queue = MakeCounted<Queue>();
  auto first = queue->CreateOutputEndpoint(), second = queue->CreateOutputEndpoint();
  second->Push(std::make_unique<int>(10));
  first->Push(std::make_unique<int>(1));
  second->Push(std::make_unique<int>(11));
  std::unique_ptr<int> item;
  ASSERT_EQ(queue->Pop(0, &item), S_OK);
  // Although 10 was pushed earlier, 1 comes out first, as its endpoint was created first. This Pop
  // also takes 10 and 11 out of the endpoints, which is why the later 2 follows them.
  EXPECT_EQ(*item, 1);
  first->Push(std::make_unique<int>(2));  // behind all that was taken together
  EXPECT_THAT(TakeAll(queue.Get()), ElementsAre(10, 11, 2));
  EXPECT_EQ(queue->Pop(1, &item), S_FALSE);

  first->Push(std::make_unique<int>(3));
  // Closing refuses new items, also from endpoints created later, but what was pushed before can
  // still be taken.
  queue->Close();
  EXPECT_EQ(first->Push(std::make_unique<int>(4)), E_ABORT);
  EXPECT_EQ(queue->CreateOutputEndpoint()->Push(std::make_unique<int>(5)), E_ABORT);
  EXPECT_THAT(TakeAll(queue.Get()), ElementsAre(3));
}

TEST(Queue, EndsItsWaitingWhenStopped) {
  // With manual reset the event stays set for the three calls of Pop below.
  HmEvent stop(/*manual_reset=*/true);
  auto queue = MakeCounted<Queue>(&stop);
  auto endpoint = queue->CreateOutputEndpoint();
  endpoint->Push(std::make_unique<int>(1));
  stop.Set();
  std::unique_ptr<int> item;
  // An item that is there goes before the stop. Only the empty queue answers S_FALSE, and at once
  // in spite of the endless wait.
  EXPECT_EQ(queue->Pop(HmKernel::kInfinite, &item), S_OK);
  EXPECT_EQ(queue->Pop(HmKernel::kInfinite, &item), S_FALSE);
  endpoint->Push(std::make_unique<int>(2));
  EXPECT_EQ(queue->Pop(HmKernel::kInfinite, &item), S_OK);
}

TEST(QueueThreads, LoseAndDoubleNothing) {
  constexpr int kProducers = 4, kItems = 20'000, kBraked = 500;
  auto queue = MakeCounted<Queue>();
  // The first producer goes on when its last item was finished.
  HmEvent is_finished(/*manual_reset=*/false, /*initially_set=*/true);
  std::vector<CRefHandle<CThread>> producers(kProducers);
  for (int p = 0; p < kProducers; ++p) {
    auto endpoint = queue->CreateOutputEndpoint();
    const int count = p == 0 ? kBraked : kItems;
    ASSERT_EQ(CThread::Start(
                  [=, &is_finished] {
                    HRESULT hr = S_OK;
                    for (int i = 0; i < count && hr == S_OK; ++i) {
                      // Holds this producer to one item at a time, so the consumer also meets an
                      // empty queue and has to be woken. The event starts set to let the first
                      // item through.
                      if (p == 0) HmKernel::Wait(is_finished, HmKernel::kInfinite);
                      // The number carries its producer: item 5 of producer 2 is 40005, and the
                      // consumer gets 2 by division and 5 as the remainder.
                      hr = endpoint->Push(std::make_unique<int>(p * kItems + i));
                    }
                    return hr;
                  },
                  &producers[p]),
              S_OK);
  }
  int next[kProducers] = {};
  std::unique_ptr<int> item;
  for (int left = kBraked + (kProducers - 1) * kItems; left > 0; --left) {
    ASSERT_EQ(queue->Pop(HmKernel::kInfinite, &item), S_OK);
    const int p = *item / kItems;
    // Each producer's items must come as 0, 1, 2 and so on; a lost, doubled or overtaken one
    // breaks the row.
    ASSERT_EQ(*item % kItems, next[p]++);
    if (p == 0) is_finished.Set();
  }
  for (const auto& producer : producers) {
    producer->Join();
    EXPECT_EQ(producer->Result(), S_OK);
  }
  EXPECT_EQ(queue->Pop(0, &item), S_FALSE);
}

}  // namespace

}  // namespace Vrel
