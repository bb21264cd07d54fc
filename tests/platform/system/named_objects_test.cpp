#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <thread>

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
      [[maybe_unused]] const auto held = begin();
      if (write(ends[1], "x", 1) != 1) _exit(1);
      for (;;) pause();
    }
    char byte;
    EXPECT_EQ(1, read(ends[0], &byte, 1));
    close(ends[0]);
    close(ends[1]);
  }
  ~OtherProcess() { Kill(); }
  void Kill() {
    if (process_ <= 0) return;
    kill(process_, SIGKILL);
    waitpid(process_, nullptr, 0);
    process_ = 0;
  }

 private:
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
  EXPECT_FALSE(mutex.Release());
  other.Kill();
  EXPECT_EQ(0, HmKernel::Wait(mutex, 10'000));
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
    HmMutex made(name.c_str()), opened(name.c_str());
    EXPECT_EQ(0u, HmKernel::Status(made));
    EXPECT_EQ(183u, HmKernel::Status(opened));
  }
  EXPECT_EQ(0u, HmKernel::Status(HmMutex(name.c_str())));
}

TEST(HmMutexThreads, ExcludesThreadsAndIsFreedWithItsObject) {
  const String name = Name(u"Threads");
  std::atomic<int> inside = 0, rounds = 0;
  const auto work = [&] {
    for (int i = 0; i < 300; ++i) {
      HmMutex mutex(name.c_str());
      ASSERT_EQ(0, HmKernel::Wait(mutex, HmKernel::kInfinite));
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

TEST(NamedArea, NoNameLeavesTheFolderAndKindsAreToldApart) {
  const auto ignore = [](void*) {};
  const std::string folder = "/dev/shm/vrel-" + std::to_string(geteuid());
  const auto files = [&] {  // of this process
    int count = 0;
    for (const auto& file : std::filesystem::directory_iterator(folder)) {
      count += file.path().string().ends_with("=20=" + std::to_string(getpid()));
    }
    return count;
  };
  for (const auto* text : {u"../../x", u"a/b", u".", u"Zürich"}) {
    const String name = Name(text);
    const NamedArea area(name, 1, 100, ignore);
    EXPECT_EQ(0u, area.Status());
    ASSERT_NE(nullptr, area.Memory());
    EXPECT_EQ(1, files()) << ToUtf8(name);
    EXPECT_EQ(6u, NamedArea(name, 2, 100, ignore).Status());
    EXPECT_EQ(6u, NamedArea(name, 1, 200, ignore).Status());
    const NamedArea again(name, 1, 100, ignore);
    EXPECT_EQ(183u, again.Status());
    *static_cast<int*>(area.Memory()) = 5;
    EXPECT_EQ(5, *static_cast<int*>(again.Memory()));
  }
  EXPECT_EQ(0, files());
  EXPECT_EQ(87u, NamedArea(u"", 1, 100, ignore).Status());
  EXPECT_EQ(nullptr, NamedArea(String(400, u'x'), 1, 100, ignore).Memory());
}

TEST(NamedArea, LivesOnInAForkedProcess) {
  const auto ignore = [](void*) {};
  const String name = Name(u"Forked");
  auto area = std::make_unique<NamedArea>(name, 1, 100, ignore);
  *static_cast<int*>(area->Memory()) = 7;
  OtherProcess heir([] { return 0; });
  area.reset();
  const NamedArea again(name, 1, 100, ignore);
  EXPECT_EQ(183u, again.Status());
  EXPECT_EQ(7, *static_cast<int*>(again.Memory()));
}

}  // namespace

}  // namespace Vrel
