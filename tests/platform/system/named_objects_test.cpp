/*
 * Checks named mutexes, semaphores, events and memory areas that processes share by name, above
 * all when a holder is killed. Most tests fork a child that makes or takes an object, wait until
 * it reports, kill it, and then see what the survivors find. The state lives in files of a
 * per-user folder under /dev/shm, which some tests inspect directly. Status tells how a name was
 * met: 0 for a success, 183 when making found the object already there, 2 when there was nothing
 * to open, 6 when the name belongs to another kind or size.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <thread>
#include <vector>

#include "in_child.h"
#include "platform/core/text.h"
#include "platform/system/named_area.h"
#include "platform/system/waits.h"

namespace Vrel {

namespace {

// Names of this process, so that tests that run at the same time do not meet.
String Name(std::u16string_view text) { return Format(u"%s %d", text, getpid()); }

// Another process that does `begin`, says so, and then sleeps until it is killed.
class OtherProcess {
 public:
  template <class Begin>
  explicit OtherProcess(Begin begin) {
    int ends[2];
    EXPECT_EQ(0, pipe(ends));
    process_ = fork();
    if (process_ == 0) {
      // The child never leaves this scope, so whatever `begin` returned stays held until SIGKILL,
      // which runs no destructors.
      [[maybe_unused]] const auto held = begin();
      if (write(ends[1], "x", 1) != 1) _exit(1);
      for (;;) pause();
    }
    char byte;
    // Blocks until the child has finished `begin`, so the test can rely on the child's objects
    // from here on.
    EXPECT_EQ(1, read(ends[0], &byte, 1));
    close(ends[0]);
    close(ends[1]);
  }
  ~OtherProcess() { Kill(); }
  void Kill() {
    // Makes a second call harmless, and keeps a failed fork's -1 from kill, where it would mean
    // every process that may be signalled.
    if (process_ <= 0) return;
    kill(process_, SIGKILL);
    // Reaps the child, so that it is really gone, with its locks and descriptors, when Kill
    // returns.
    waitpid(process_, nullptr, 0);
    process_ = 0;
  }

 private:
  // Positive while the child runs, 0 once it has been killed and reaped.
  pid_t process_;
};

TEST(HmMutex, IsKeptByItsHolderUntilThatReleasesOrDies) {
  const String name = Name(u"Global\\Timer");
  OtherProcess other([&] {
    auto mutex = std::make_unique<HmMutex>(name.c_str());
    HmKernel::Wait(*mutex, 0);
    return mutex;
  });
  HmMutex mutex(name.c_str());
  EXPECT_EQ(183u, HmKernel::Status(mutex));
  EXPECT_EQ(HmKernel::kTimeout, HmKernel::Wait(mutex, 0));
  EXPECT_EQ(HmKernel::kTimeout, HmKernel::Wait(mutex, 20));
  // Having the mutex open is not enough to release it; the other process still owns it.
  EXPECT_FALSE(mutex.Release());
  other.Kill();
  EXPECT_EQ(0, HmKernel::Wait(mutex, 10'000));
  // The owner may take it again without blocking, but each wait needs its own release: two succeed
  // below and the third fails.
  EXPECT_EQ(0, HmKernel::Wait(mutex, 0));
  EXPECT_TRUE(mutex.Release());
  EXPECT_TRUE(mutex.Release());
  EXPECT_FALSE(mutex.Release());
}

TEST(HmMutex, GoesWithItsLastHolder) {
  const String name = Name(u"Left over");
  OtherProcess other([&] { return std::make_unique<HmMutex>(name.c_str()); });
  other.Kill();
  {
    // The killed process was the only holder, so the first object makes the name anew and the
    // second finds it.
    HmMutex made(name.c_str()), opened(name.c_str());
    EXPECT_EQ(0u, HmKernel::Status(made));
    EXPECT_EQ(183u, HmKernel::Status(opened));
  }
  // Both objects above are destroyed by now, so the name is new once more.
  EXPECT_EQ(0u, HmKernel::Status(HmMutex(name.c_str())));
}

TEST(HmMutexThreads, ExcludesThreadsAndIsFreedWithItsObject) {
  const String name = Name(u"Threads");
  std::atomic<int> inside = 0, rounds = 0;
  const auto work = [&] {
    for (int i = 0; i < 300; ++i) {
      // A new object in each round makes the threads open the name while the other may be giving
      // it up, not just contend for one lasting mutex.
      HmMutex mutex(name.c_str());
      ASSERT_EQ(0, HmKernel::Wait(mutex, HmKernel::kInfinite));
      // Any overlap of the two threads would show 2 here. The decrement comes before the
      // destructor lets the other thread in.
      EXPECT_EQ(1, ++inside);
      ++rounds;
      --inside;  // released by the destructor
    }
  };
  std::thread a(work), b(work);
  a.join();
  b.join();
  EXPECT_EQ(600, rounds);
}

TEST(NamedObjects, KeepTheirStateWhileAnyProcessHoldsThem) {
  struct Held {
    explicit Held(const String& name)
        : mutex((name + u"m").c_str()),
          semaphore(1, 512, (name + u"s").c_str()),
          event(/*manual_reset=*/true, /*initially_set=*/false, (name + u"e").c_str()),
          memory((name + u"t").c_str(), 100'000) {}
    HmMutex mutex;
    HmSemaphore semaphore;
    HmEvent event;
    SharedMemory memory;
  };
  const String name = Name(u"Global\\All");
  OtherProcess first([&] {
    auto held = std::make_unique<Held>(name);
    HmKernel::Wait(held->mutex, 0);
    // The semaphore starts at 1, so this leaves 5, which the waits further down count off.
    held->semaphore.Release(4);
    held->event.Set();
    // The last byte shows that the whole size is shared, not only the first page.
    static_cast<char*>(held->memory.Memory())[99'999] = 7;
    return held;
  });
  {
    // Must be opened before the first process is killed: from then on it alone keeps the objects
    // and their state alive.
    Held second(name);
    EXPECT_EQ(183u, HmKernel::Status(second.semaphore));
    EXPECT_EQ(183u, HmKernel::Status(second.event));
    EXPECT_EQ(183u, second.memory.Status());
    first.Kill();
    // The dead process owned the mutex, and its death passes it on.
    EXPECT_EQ(0, HmKernel::Wait(second.mutex, 10'000));
    for (int i = 0; i < 5; ++i) EXPECT_EQ(0, HmKernel::Wait(second.semaphore, 0));
    EXPECT_EQ(HmKernel::kTimeout, HmKernel::Wait(second.semaphore, 0));
    // This constructor takes only a name: it opens an existing event and makes none, as `missing`
    // shows below.
    HmEvent opened((name + u"e").c_str());
    EXPECT_EQ(0u, HmKernel::Status(opened));
    EXPECT_EQ(0, HmKernel::Wait(opened, 0));
    EXPECT_EQ(0, HmKernel::Wait(opened, 0));  // of the kind that was made
    SharedMemory table((name + u"t").c_str());
    EXPECT_EQ(0u, table.Status());
    EXPECT_EQ(100'000u, table.Size());
    ASSERT_NE(nullptr, table.Memory());
    EXPECT_EQ(7, static_cast<char*>(table.Memory())[99'999]);
    // The name is in use for shared memory, so it can't be opened as an event.
    EXPECT_EQ(6u, HmKernel::Status(HmEvent((name + u"t").c_str())));
  }
  // Everything in the block above is gone, so this process makes the objects afresh and dies as
  // their only holder.
  OtherProcess last([&] { return std::make_unique<Held>(name); });
  last.Kill();
  HmEvent missing((name + u"e").c_str());
  EXPECT_EQ(2u, HmKernel::Status(missing));
  EXPECT_EQ(HmKernel::kFailed, HmKernel::Wait(missing, 0));
  EXPECT_FALSE(missing.Set());
  EXPECT_EQ(2u, SharedMemory(name + u"t").Status());
  SharedMemory again((name + u"t").c_str(), 100'000);
  EXPECT_EQ(0u, again.Status());
  // The 7 written earlier must not come back: memory made anew starts as zeros.
  EXPECT_EQ(0, static_cast<const char*>(again.Memory())[99'999]);
}

TEST(NamedObjects, OfKilledProcessesLeaveNoFiles) {
  const String name = Name(u"Killed");
  // The space that Name puts before the process id appears as =20= in the file name.
  const std::string file =
      "/dev/shm/vrel-" + std::to_string(geteuid()) + "/Killed=20=" + std::to_string(getpid());
  OtherProcess killed([&] { return std::make_unique<HmEvent>(false, false, name.c_str()); });
  const SharedMemory made_meanwhile(Name(u"One").c_str(), 10);
  // Making another object must not remove the file of a process that still lives.
  EXPECT_TRUE(std::filesystem::exists(file));
  killed.Kill();
  // By the time a later object has been made, the dead process's file must be gone.
  const SharedMemory made_afterwards(Name(u"Two").c_str(), 10);
  EXPECT_FALSE(std::filesystem::exists(file));
}

TEST(NamedObjects, TakeTheRoomOfKilledProcesses) {
  const int status = InChild(false, [] {
    // A mount namespace of its own, made private, keeps the small /dev/shm from reaching the rest
    // of the system. 99 tells the parent to skip.
    if (unshare(CLONE_NEWNS) != 0 ||
        mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
        mount("none", "/dev/shm", "tmpfs", 0, "size=1m") != 0) {
      return 99;
    }
    constexpr size_t kMost = 700'000;
    // Made and dropped at once, for the folder it leaves behind, into which the next statement
    // writes.
    SharedMemory(u"Folder", 10);
    std::ofstream("/dev/shm/vrel-" + std::to_string(geteuid()) + "/Killed")
        << std::string(kMost, 'x');
    // Two lots of 700,000 bytes don't fit into 1 MiB (1,048,576), so this succeeds only if the
    // file that nobody holds is removed first.
    return static_cast<int>(SharedMemory(u"New", kMost).Status());
  });
  if (status == 99) GTEST_SKIP() << "the system allows no such folder";
  EXPECT_EQ(0, status);
}

TEST(HmEvent, GivesNoSignalToAKilledWaiter) {
  const String name = Name(u"Four wait");
  HmEvent event(/*manual_reset=*/false, false, name.c_str());
  HmSemaphore passed(0, 10, Name(u"Passed").c_str());
  std::vector<std::unique_ptr<OtherProcess>> waiting;
  for (int i = 0; i < 4; ++i) {
    waiting.push_back(std::make_unique<OtherProcess>([&] {
      // The wait runs in a thread of its own, so that `begin` returns and the child can report
      // while it is still waiting.
      std::thread([&] {
        if (HmKernel::Wait(event, HmKernel::kInfinite) == 0) passed.Release(1);
      }).detach();
      return 0;
    }));
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(100));  // until they wait
  // A signal handed to this dead waiter would be lost, and one of the three rounds below would
  // time out.
  waiting[0]->Kill();
  for (int i = 0; i < 3; ++i) {
    EXPECT_TRUE(event.Set());
    EXPECT_EQ(0, HmKernel::Wait(passed, 10'000)) << i;
    // An event that resets itself frees one waiter per Set, so no second pass may arrive.
    EXPECT_EQ(HmKernel::kTimeout, HmKernel::Wait(passed, 20)) << i;
  }
  EXPECT_TRUE(event.Set());
  EXPECT_EQ(0, HmKernel::Wait(event, 0));  // nobody else waits
  EXPECT_EQ(HmKernel::kTimeout, HmKernel::Wait(event, 0));
}

// Whether the system has put a thread of this process to sleep.
bool IsAsleep(pid_t thread) {
  std::ifstream file("/proc/self/task/" + std::to_string(thread) + "/stat");
  std::string line;
  // The line reads like "12 (name) S 1". The name may itself hold spaces and brackets, so the
  // state is found two characters after the last bracket. An id still 0 has no such file and
  // counts as not asleep.
  return std::getline(file, line) && line[line.rfind(')') + 2] == 'S';
}

TEST(HmEventThreads, FreesAllWaitersEvenWhenItIsResetAtOnce) {
  HmEvent event(/*manual_reset=*/true, false, Name(u"Pulse").c_str());
  std::atomic<int> passed = 0;
  std::atomic<pid_t> waiting[4] = {};
  std::vector<std::thread> threads;
  for (std::atomic<pid_t>& thread : waiting) {
    threads.emplace_back([&] {
      thread = gettid();
      passed += HmKernel::Wait(event, 60'000) == 0;
    });
  }
  // One may sleep for a moment while another one begins to wait, but not all of them twice.
  for (int i = 0; i < 2; i = std::ranges::all_of(waiting, IsAsleep) ? i + 1 : 0) {
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  event.Set();
  // The waiters may not have run yet and would find the event unset again, so Set itself must have
  // let them go.
  event.Reset();
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(4, passed);
  EXPECT_EQ(HmKernel::kTimeout, HmKernel::Wait(event, 0));
}

TEST(HmSemaphoreThreads, CountsUpToItsMaximum) {
  HmSemaphore semaphore(0, 512, Name(u"Count").c_str());
  for (int i = 0; i < 512; ++i) ASSERT_TRUE(semaphore.Release(1)) << i;
  EXPECT_FALSE(semaphore.Release(1));
  for (int i = 0; i < 512; ++i) ASSERT_EQ(0, HmKernel::Wait(semaphore, 0)) << i;
  EXPECT_EQ(HmKernel::kTimeout, HmKernel::Wait(semaphore, 0));
  // More than the maximum is refused as a whole, even at a count of 0.
  EXPECT_FALSE(semaphore.Release(513));
  std::atomic<int> taken = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] { taken += HmKernel::Wait(semaphore, 10'000) == 0; });
  }
  EXPECT_TRUE(semaphore.Release(5));  // all four at once, and one is left
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(4, taken);
  EXPECT_EQ(0, HmKernel::Wait(semaphore, 0));
  EXPECT_EQ(HmKernel::kTimeout, HmKernel::Wait(semaphore, 10));
}

TEST(NamedArea, NoNameLeavesTheFolderAndKindsAreToldApart) {
  const auto ignore = [](void*) {};
  const std::string folder = "/dev/shm/vrel-" + std::to_string(geteuid());
  const auto files = [&] {  // of this process
    int count = 0;
    for (const auto& file : std::filesystem::directory_iterator(folder)) {
      // Counts by the ending that Name gives, so files of other processes in the same folder don't
      // matter.
      count += file.path().string().ends_with("=20=" + std::to_string(getpid()));
    }
    return count;
  };
  for (const auto* text : {u"../../x", u"a/b", u".", u"Zürich"}) {
    const String name = Name(text);
    const NamedArea area(name, 1, 100, ignore);
    EXPECT_EQ(0u, area.Status());
    ASSERT_NE(nullptr, area.Memory());
    // Exactly one file in the folder shows that slashes and dots in a name did not lead elsewhere.
    EXPECT_EQ(1, files()) << ToUtf8(name);
    EXPECT_EQ(6u, NamedArea(name, 2, 100, ignore).Status());
    // The kind is right this time, but a different size is refused just the same.
    EXPECT_EQ(6u, NamedArea(name, 1, 200, ignore).Status());
    const NamedArea again(name, 1, 100, ignore);
    EXPECT_EQ(183u, again.Status());
    *static_cast<int*>(area.Memory()) = 5;
    EXPECT_EQ(5, *static_cast<int*>(again.Memory()));
  }
  // Each round's areas were destroyed at its end, and their files went with them.
  EXPECT_EQ(0, files());
  EXPECT_EQ(87u, NamedArea(u"", 1, 100, ignore).Status());
  // 400 characters are more than the 255 bytes a file name may have, so there is no memory.
  EXPECT_EQ(nullptr, NamedArea(String(400, u'x'), 1, 100, ignore).Memory());
}

// A debugger, say, has stopped it just then. The folder is another user's: tests that run at the same
// time need this one's.
TEST(NamedArea, AStoppedProcessHoldsUpNobody) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can be another user";
  constexpr uid_t kUser = 1'234'568;
  const std::string folder = "/dev/shm/vrel-" + std::to_string(kUser);
  EXPECT_EQ(0, InChild(false, [&] {
              // Comes before any named object, so that the folder is made by and for this user.
              // The results 1 to 3 tell which step failed.
              if (setuid(kUser) != 0) return 1;
              { const HmMutex made(u"Stopped"); }
              OtherProcess stopped([&] {
                const int file = open(folder.c_str(), O_RDONLY | O_DIRECTORY);
                // The descriptor is never closed, so the folder stays locked until the process is
                // killed.
                return flock(file, LOCK_EX);
              });
              HmMutex without(u"Stopped");
              // Even an endless wait must come back with a failure here, not hang behind the
              // locked folder.
              if (HmKernel::Wait(without, HmKernel::kInfinite) != HmKernel::kFailed) return 2;
              stopped.Kill();
              // A new object is needed, since the one above was made while the folder was locked.
              HmMutex with(u"Stopped");
              return HmKernel::Wait(with, HmKernel::kInfinite) == 0 ? 0 : 3;
            }));
  std::filesystem::remove_all(folder);
}

TEST(NamedArea, LivesOnInAForkedProcess) {
  const auto ignore = [](void*) {};
  const String name = Name(u"Forked");
  auto area = std::make_unique<NamedArea>(name, 1, 100, ignore);
  *static_cast<int*>(area->Memory()) = 7;
  // The child does nothing itself; it holds the area merely by having inherited it through fork.
  OtherProcess heir([] { return 0; });
  area.reset();
  const NamedArea again(name, 1, 100, ignore);
  // The parent has let go, so only the child's inherited hold can have kept the area and its 7.
  EXPECT_EQ(183u, again.Status());
  EXPECT_EQ(7, *static_cast<int*>(again.Memory()));
}

}  // namespace

}  // namespace Vrel
