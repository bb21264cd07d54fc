// Deals out locators to threads so that all have about as many records to do.
#ifndef BUILD_SUGGESTIONS_LOCATOR_QUEUES_H_
#define BUILD_SUGGESTIONS_LOCATOR_QUEUES_H_

#include <algorithm>
#include <cstdint>
#include <vector>

namespace Vrel {

struct LocatorQueue {
  std::vector<size_t> locators;
  uint64_t weight = 0;  // records of all of them
};

// Each locator goes to the queue with the fewest records. Then the longest queue hands locators to
// the shortest one as long as that makes the two more equal.
inline std::vector<LocatorQueue> DealOutLocators(const std::vector<uint64_t>& weights,
                                                 size_t count) {
  std::vector<LocatorQueue> queues(count);
  const auto is_lighter = [](const LocatorQueue& a, const LocatorQueue& b) {
    return a.weight < b.weight;
  };
  const auto add = [&](LocatorQueue& queue, size_t locator) {
    queue.locators.push_back(locator);
    queue.weight += weights[locator];
  };
  for (size_t i = 0; i < weights.size(); ++i) {
    add(*std::min_element(queues.begin(), queues.end(), is_lighter), i);
  }
  for (;;) {
    LocatorQueue& longest = *std::max_element(queues.begin(), queues.end(), is_lighter);
    LocatorQueue& shortest = *std::min_element(queues.begin(), queues.end(), is_lighter);
    const uint64_t half = (longest.weight - shortest.weight) / 2;
    auto best = longest.locators.end();
    for (auto each = longest.locators.begin(); each != longest.locators.end(); ++each) {
      const uint64_t weight = weights[*each];
      if (weight == 0 || weight >= half) continue;
      if (best == longest.locators.end() || weight > weights[*best]) best = each;
    }
    if (best == longest.locators.end()) return queues;
    const size_t moved = *best;
    longest.locators.erase(best);
    longest.weight -= weights[moved];
    add(shortest, moved);
  }
}

}  // namespace Vrel

#endif  // BUILD_SUGGESTIONS_LOCATOR_QUEUES_H_
