/*
 * Answers questions about this process, its user and the machine, mostly out of /proc and the C
 * library. Both memory queries go through ReadFigures, fill a local struct and copy it out only
 * when every figure was there, so a false answer leaves the caller's struct as it was. IsFriend
 * uses LibraryPath to find the file this code runs from, and thereby its owner. The fork counter
 * is the only state that changes between calls.
 */
#include "platform/system/process.h"

#include <dlfcn.h>
#include <pthread.h>
#include <pwd.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>

#include "platform/system/owners.h"

namespace Vrel {

namespace {

// With a null buffer realpath allocates the result, hence the free. A path that cannot be resolved
// comes back as it was given.
String FullPath(const char* path) {
  const std::unique_ptr<char, void (*)(void*)> full(realpath(path, nullptr), free);
  return ToWide(full ? full.get() : path);
}

struct Figure {
  const char* name;  // with its colon
  uint64_t* bytes;
};

// Reads lines such as "VmRSS:     1234 kB" of a system file; true when all were there.
bool ReadFigures(const char* path, std::initializer_list<Figure> figures) {
  const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(path, "re"), fclose);
  if (!file) return false;
  size_t found = 0;
  char line[256];
  while (found < figures.size() && fgets(line, sizeof line, file.get())) {
    for (const Figure& figure : figures) {
      const size_t length = strlen(figure.name);
      // The colon keeps a longer key with the same beginning from matching. Behind it strtoull
      // skips the blanks and stops at " kB": 1234 becomes 1263616 bytes.
      if (strncmp(line, figure.name, length) != 0) continue;
      *figure.bytes = strtoull(line + length, nullptr, 10) * 1024;
      ++found;
    }
  }
  return found == figures.size();
}

}  // namespace

String LibraryPath(const void* address) {
  Dl_info info;
  return dladdr(address, &info) && info.dli_fname ? FullPath(info.dli_fname) : String();
}

String HostPath() { return FullPath("/proc/self/exe"); }

uint32_t ProcessId() { return getpid(); }

namespace {
constinit std::atomic<uint32_t> forks{0};
// The third handler runs in the child alone: the parent keeps its count, and a child's child reads
// 2 more.
[[maybe_unused]] const int forks_are_counted =
    pthread_atfork(nullptr, nullptr, [] { forks.fetch_add(1, std::memory_order_relaxed); });
}  // namespace
uint32_t ForkCount() { return forks.load(std::memory_order_relaxed); }

String GetEnvironment(const char* name) {
  const char* value = getenv(name);
  return value ? ToWide(value) : String();
}

uint32_t ProcessorCount() {
  // The system refuses a set that is smaller than its own.
  for (int processors = 1024; processors <= 1 << 20; processors *= 2) {
    const size_t size = CPU_ALLOC_SIZE(processors);
    const std::unique_ptr<cpu_set_t, void (*)(cpu_set_t*)> set(
        CPU_ALLOC(processors), [](cpu_set_t* set) { CPU_FREE(set); });
    if (set && sched_getaffinity(0, size, set.get()) == 0) {
      return std::max(CPU_COUNT_S(size, set.get()), 1);
    }
  }
  return 1;
}

bool ProcessMemory(ProcessMemoryInfo* out) {
  ProcessMemoryInfo info;
  uint64_t swapped;
  if (!ReadFigures("/proc/self/status", {{"VmRSS:", &info.working_set},
                                         {"VmHWM:", &info.peak},
                                         {"RssAnon:", &info.private_bytes},
                                         {"VmSwap:", &swapped}})) {
    return false;
  }
  // RssAnon leaves out what is swapped: 300 MB resident and 100 MB swapped make 400.
  info.private_bytes += swapped;
  *out = info;
  return true;
}

bool SystemMemory(SystemMemoryInfo* out) {
  constexpr uint64_t kUserSpace = 1ull << 47;
  SystemMemoryInfo info;
  uint64_t taken;
  rlimit limit;
  if (!ReadFigures("/proc/meminfo", {{"MemAvailable:", &info.available_physical}}) ||
      !ReadFigures("/proc/self/status", {{"VmSize:", &taken}}) ||
      getrlimit(RLIMIT_AS, &limit) != 0) {
    return false;
  }
  // No limit is RLIM_INFINITY, the largest value, so kUserSpace wins. The inner min below keeps
  // the unsigned difference from wrapping: it ends at 0.
  const uint64_t space = std::min<uint64_t>(limit.rlim_cur, kUserSpace);
  info.address_space = space - std::min(space, taken);
  *out = info;
  return true;
}

bool IsFriend(uint32_t user) {
  // Its address lies in this library, which is all LibraryPath needs.
  static const char here = 0;
  struct stat library, root;
  return user == geteuid() || user == 0 ||
         (stat(ToUtf8(LibraryPath(&here)).c_str(), &library) == 0 && user == library.st_uid) ||
         (stat("/", &root) == 0 && user == root.st_uid);
}

String NameOfUser(uint32_t id) {
  passwd entry;
  passwd* found = nullptr;
  char buffer[4096];
  // `found` stays null for an unknown number and for a failed lookup alike.
  getpwuid_r(id, &entry, buffer, sizeof buffer, &found);
  return ToWide(found ? found->pw_name : std::to_string(id));
}

String GetUserName() {
  String name = NameOfUser(geteuid());
  std::replace(name.begin(), name.end(), u'.', u'_');
  return name;
}

}  // namespace Vrel
