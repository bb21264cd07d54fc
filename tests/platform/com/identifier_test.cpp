/*
 * Checks that identifiers are parsed strictly and written in capitals, and that a process and its
 * forked child never draw the same one.
 */
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <set>
#include <string>

#include "platform/com/com.h"

namespace Vrel {

TEST(Identifier, IsReadAndWrittenExactly) {
  GUID id;
  ASSERT_EQ(CLSIDFromString(u"{0c79caa4-cdef-11d3-9f6e-00c04f8ed1c4}", &id), S_OK);
  EXPECT_EQ(id, Uuid("0C79CAA4-CDEF-11D3-9F6E-00C04F8ED1C4"));
  // The first field lies in memory with its lowest byte first.
  EXPECT_EQ(std::memcmp(&id, "\xA4\xCA\x79\x0C", 4), 0);
  BSTR text = StringFromGUID2(id);
  EXPECT_EQ(std::u16string(text), u"{0C79CAA4-CDEF-11D3-9F6E-00C04F8ED1C4}");
  SysFreeString(text);
  for (const char16_t* bad :
       {u"0c79caa4-cdef-11d3-9f6e-00c04f8ed1c4", u"", u"{}",
        u"{0c79caa4-cdef-11d3-9f6e-00c04f8ed1c4} ", u"{0c79caa4-cdef-11d3-9f6e-00c04f8ed1g4}",
        u"{0c79caa4-cdef-11d3-9f6e400c04f8ed1c4}"}) {
    // Not zero beforehand, so the failed call must have cleared it.
    id.data1 = 1;
    EXPECT_TRUE(Failed(CLSIDFromString(bad, &id)));
    EXPECT_TRUE(id.IsZero());
  }
}

TEST(Identifier, NewOnesDifferAlsoAfterFork) {
  constexpr int kHalf = 50'000;
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  GUID id;
  // Drawn before the fork, so that a generator with stored state would hand the same state to
  // both.
  ASSERT_EQ(CoCreateGuid(&id), S_OK);
  std::set<GUID> all{id};
  pid_t child = fork();
  ASSERT_GE(child, 0);
  for (int i = 0; i < kHalf; ++i) {
    if (CoCreateGuid(&id) != S_OK) _exit(1);
    if (child == 0) {
      if (write(ends[1], &id, sizeof(id)) != sizeof(id)) _exit(1);
    } else {
      all.insert(id);
      // Reading one per round keeps the pipe from filling up and blocking the child.
      ASSERT_EQ(read(ends[0], &id, sizeof(id)), static_cast<ssize_t>(sizeof(id)));
      all.insert(id);
    }
  }
  if (child == 0) _exit(0);
  waitpid(child, nullptr, 0);
  close(ends[0]);
  close(ends[1]);
  // 50,000 from each side and the one before the fork: 100,001.
  EXPECT_EQ(all.size(), 2u * kHalf + 1);
}

}  // namespace Vrel
