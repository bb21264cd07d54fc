/*
 * Adds random texts one by one to a sorter, takes them back through the callback of Sort and
 * compares them with std::sort. Run sizes from 1 to 1 << 20 are tried under a low limit on open
 * files. A second case throws from the callback and uses a folder that does not exist, then looks
 * for leftover descriptors and files.
 */
#include "storage/sort/text_sorter.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <filesystem>
#include <random>

#include "temp_folder.h"

namespace Vrel {

namespace {

StringArray RandomTexts(int count) {
  std::mt19937 random(1);
  StringArray texts;
  for (int i = 0; i < count; ++i) {
    String text(random() % 9, u'x');
    // The null rules out handling by terminator, and the lone surrogate rules out a conversion
    // that insists on valid UTF-16.
    for (char16_t& unit : text) unit = u"\0Bab\xD83D\xFFE6"[random() % 6];
    if (i % 10 == 0) text.insert(0, 110, u'a');
    texts.push_back(text);
  }
  return texts;
}

TEST(TextSorter, PutsTextsInTheOrderOfTheirUnits) {
  TempFolder folder;
  rlimit files;  // however many runs there are, few of them are open
  getrlimit(RLIMIT_NOFILE, &files);
  const rlimit few = {300, files.rlim_max};
  setrlimit(RLIMIT_NOFILE, &few);
  struct {
    int count;
    uint32_t run_size;
  } cases[] = {{0, 1024}, {1, 1024}, {200, 1024}, {1000, 1}, {3000, 1024}, {3000, 1 << 20}};
  for (const auto& c : cases) {
    StringArray texts = RandomTexts(c.count);
    TextSorter sorter(folder / u"", c.run_size);
    for (const String& text : texts) sorter.Add(text);
    EXPECT_EQ(texts.size(), sorter.GetCount());
    StringArray read;
    // emplace_back copies the units, so read does not depend on how long the view stays valid.
    sorter.Sort([&](std::u16string_view text) { read.emplace_back(text); });
    std::sort(texts.begin(), texts.end());
    EXPECT_EQ(texts, read) << c.count << " in runs of " << c.run_size;
  }
  setrlimit(RLIMIT_NOFILE, &files);
  EXPECT_TRUE(std::filesystem::is_empty(folder.Native()));
}

TEST(TextSorter, LeavesNothingAfterAFailure) {
  TempFolder folder;
  const auto open_files = [] {
    const std::filesystem::directory_iterator files("/proc/self/fd");
    return std::distance(begin(files), end(files));
  };
  const auto before = open_files();
  // 200 texts have 2200 units in prefixes and at most 1600 more, which is above the first run size
  // and far below the second.
  for (const uint32_t run_size : {1024, 1 << 20}) {
    TextSorter sorter(folder / u"", run_size);
    for (const String& text : RandomTexts(200)) sorter.Add(text);
    EXPECT_THROW(sorter.Sort([](std::u16string_view) { throw CException(); }), CException);
  }
  EXPECT_THROW(TextSorter(folder / u"none", 1).Add(u"a"), CFileException);
  EXPECT_EQ(before, open_files());
  EXPECT_TRUE(std::filesystem::is_empty(folder.Native()));
}

}  // namespace

}  // namespace Vrel
