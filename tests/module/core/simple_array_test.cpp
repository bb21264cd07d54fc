/*
 * Checks a growing array through element addresses, destruction order, copying and failed
 * allocation. The aligned operator new and delete are replaced for the whole program, and a flag
 * makes that new throw on demand, so that one test can fail a chosen allocation. The other tests
 * observe the array from outside, through kept addresses, a log written by destructors and the use
 * count of a shared pointer.
 */
#include "module/core/simple_array.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <memory>
#include <new>
#include <stdexcept>
#include <string>

#include "module/diag/recording_logger.h"

#ifndef __SANITIZE_THREAD__  // which brings its own operators
// Only elements of large alignment ask for their memory here. Inlined, the compiler would take the
// pair for a mismatch.
static bool no_memory = false;
// Memory from aligned_alloc has to go back through free, so this operator and the two deletes
// below must change together.
[[gnu::noinline]] void* operator new(size_t size, std::align_val_t alignment) {
  void* memory = no_memory ? nullptr : std::aligned_alloc(static_cast<size_t>(alignment), size);
  return memory ? memory : throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory, std::align_val_t) noexcept {
  std::free(memory);
}
[[gnu::noinline]] void operator delete(void* memory, size_t, std::align_val_t) noexcept {
  std::free(memory);
}

#endif

namespace Vrel {
namespace {

using testing::ElementsAre;

TEST(SimpleArray, ElementsStayWhereTheyAre) {
  SimpleArray<std::string, 4> names;
  std::vector<std::string*> places;
  // Keeps the address each Add returned. If growth moved the elements, the comparison below would
  // fail.
  for (int i = 0; i < 100; ++i) places.push_back(&names.Add(std::to_string(i)));
  size_t i = 0;
  for (std::string& name : names) {
    EXPECT_EQ(&name, places[i]);
    EXPECT_EQ(names[i], std::to_string(i));
    ++i;
  }
  EXPECT_EQ(i, 100u);

  // The memory of removed elements serves the next ones.
  names.RemoveAll();
  EXPECT_TRUE(names.empty());
  for (std::string* place : places) EXPECT_EQ(&names.Add(), place);
}

#ifndef __SANITIZE_THREAD__
TEST(SimpleArray, StaysAsItWasWithoutMemory) {
  // An alignment of 64 is above what plain operator new promises, which sends the memory of the
  // items through the operator replaced above.
  struct alignas(64) Item {
    int n;
  };
  auto logger = MakeObject<RecordingLogger>();
  PushLocatorLogger(logger.Get());
  SimpleArray<Item, 1> list;
  list.Add(1);
  // Set for one Add only, because while it is true every aligned allocation in the program throws.
  no_memory = true;
  EXPECT_THROW(list.Add(2), std::bad_alloc);
  no_memory = false;
  EXPECT_EQ(list.size(), 1u);
  EXPECT_EQ(list.Add(3).n, 3);
  PopLocatorLogger();
  EXPECT_THAT(logger->Take(), ElementsAre(RecordingLogger::Message{
                                  100, 0, u"ErrorHandling", u"SimpleArray: page alloc error\n"}));
}
#endif

TEST(SimpleArray, RemovesFromTheEnd) {
  struct Noisy {
    Noisy(int n, std::vector<int>* log) : n(n), log(log) {
      if (n < 0) throw std::runtime_error("refused");
    }
    ~Noisy() { log->push_back(n); }
    int n;
    std::vector<int>* log;
  };
  std::vector<int> log;
  {
    SimpleArray<Noisy, 2> list;
    for (int n = 0; n < 7; ++n) list.Add(n, &log);
    // The constructor throws, so no destructor runs for this element, and -1 never appears in the
    // log.
    EXPECT_THROW(list.Add(-1, &log), std::runtime_error);
    EXPECT_EQ(list.size(), 7u);
    // Of the elements 0 to 6, those from index 4 on go, last one first. The next Add then takes
    // index 4 again.
    list.RemoveFrom(4, true);
    EXPECT_THAT(log, ElementsAre(6, 5, 4));
    list.Add(9, &log);
    EXPECT_EQ(list[4].n, 9);
    EXPECT_EQ(list[3].n, 3);
  }
  EXPECT_THAT(log, ElementsAre(6, 5, 4, 9, 3, 2, 1, 0));
}

TEST(SimpleArray, CopiesAndOwns) {
  using Names = std::vector<std::string>;
  SimpleArray<std::string, 2> a;
  for (const char* name : {"x", "y", "z"}) a.Add(name);
  SimpleArray<std::string, 2> b = a;
  b[0] = "w";
  EXPECT_EQ(Names(a.begin(), a.end()), (Names{"x", "y", "z"}));
  a = b;
  // Self-assignment in a spelling that compilers do not warn about. The elements must survive it.
  a = *&a;
  EXPECT_EQ(Names(a.begin(), a.end()), (Names{"w", "y", "z"}));

  auto shared = std::make_shared<int>();
  {
    SimpleArray<std::unique_ptr<std::shared_ptr<int>>, 1> owner;
    for (int i = 0; i < 3; ++i) owner.Add(std::make_unique<std::shared_ptr<int>>(shared));
    // One local pointer and three owned copies make 4. Leaving the block must bring the count back
    // to 1.
    EXPECT_EQ(shared.use_count(), 4);
  }
  EXPECT_EQ(shared.use_count(), 1);

  // A copy that fails gives back what it has taken.
  struct Scarce {
    explicit Scarce(std::shared_ptr<int> taken) : taken(std::move(taken)) {}
    Scarce(const Scarce& other) : taken(other.taken) {
      // The count is 3 before the copy: shared and two elements. The first copied element makes it
      // 4 and passes, the second makes it 5 and throws. The array must then destroy the first
      // copy, or the count would stay at 4.
      if (taken.use_count() > 4) throw std::bad_alloc();
    }
    std::shared_ptr<int> taken;
  };
  SimpleArray<Scarce, 1> two;
  for (int i = 0; i < 2; ++i) two.Add(shared);
  EXPECT_THROW((SimpleArray<Scarce, 1>(two)), std::bad_alloc);
  EXPECT_EQ(shared.use_count(), 3);
}

}  // namespace
}  // namespace Vrel
