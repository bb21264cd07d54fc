/*
 * Runs a sorter from an enumerator of serialized texts to an output file and reads that file back
 * to compare it with std::sort. Random texts go through a cached file into Sort, while the
 * progress callback records the last state. A second case makes output, callback and folder fail
 * in turn and checks that neither descriptors nor files are left.
 */
#include "storage/sort/ppm_external_sorter.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <filesystem>
#include <random>

#include "storage/streams/cached_file.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using namespace QBIndex;

CHndl<CFileEnumerator> Texts(const StringArray& texts) {
  const CHndl<CCachedFile> file = OpenCachedFile();
  for (const String& text : texts) CStrSerializer::Write(text, *file);
  // Writing leaves the position at the end, so without this the enumerator would start behind the
  // texts.
  file->Seek(0, CFileBase::kBegin);
  return MakeEngineObject<CFileEnumerator>(file);
}

StringArray RandomTexts(int count) {
  std::mt19937 random(1);
  StringArray texts;
  for (int i = 0; i < count; ++i) {
    String text(random() % 9, u'x');
    // Any of six units, among them a null and a high surrogate that gets no low one. 0xD83D sorts
    // below 0xFFE6 here, since units are compared and not code points.
    for (char16_t& unit : text) unit = u"\0Bab\xD83D\xFFE6"[random() % 6];
    // Every tenth text shares a prefix of 110 units, so two of these are told apart only behind
    // it.
    if (i % 10 == 0) text.insert(0, 110, u'a');
    texts.push_back(text);
  }
  return texts;
}

TEST(PPMExternalSorter, PutsTextsInTheOrderOfTheirUnits) {
  TempFolder folder;
  rlimit files;  // however many runs there are, few of them are open
  getrlimit(RLIMIT_NOFILE, &files);
  // Only the soft limit drops, so the old one can be set again below. With a run for each text,
  // {1000, 1} would need more than 300 descriptors if all were open at once.
  const rlimit few = {300, files.rlim_max};
  setrlimit(RLIMIT_NOFILE, &few);
  struct {
    int count;
    uint32_t run_size;
  } cases[] = {{0, 1024}, {1, 1024}, {200, 1024}, {1000, 1}, {3000, 1024}, {3000, 1 << 20}};
  for (const auto& c : cases) {
    StringArray texts = RandomTexts(c.count);
    CPPMExternalSorter sorter(folder / u"", c.run_size);
    SProgressState last = {};
    sorter.on_progress = [&](const SProgressState& state) {
      EXPECT_LE(last.percent, state.percent);
      last = state;
    };
    const CHndl<CCachedFile> output = OpenCachedFile();
    EXPECT_EQ(texts.size(), sorter.Sort(*Texts(texts), *output));
    EXPECT_EQ(texts.size(), last.count);
    EXPECT_EQ(100u, last.percent);

    output->Seek(0, CFileBase::kBegin);
    const auto sorted = MakeEngineObject<CFileEnumerator>(output);
    sorted->Reset();
    StringArray read;
    for (String text; sorted->Next(&text);) read.push_back(text);
    std::sort(texts.begin(), texts.end());
    EXPECT_EQ(texts, read) << c.count << " in runs of " << c.run_size;
  }
  setrlimit(RLIMIT_NOFILE, &files);
  EXPECT_TRUE(std::filesystem::is_empty(folder.Native()));
}

TEST(PPMExternalSorter, LeavesNothingAfterAFailure) {
  TempFolder folder;
  const auto open_files = [] {
    const std::filesystem::directory_iterator files("/proc/self/fd");
    return std::distance(begin(files), end(files));
  };
  const auto texts = Texts(RandomTexts(200));
  // Counted with the input already open. The descriptor of the listing itself is in both counts
  // and cancels out.
  const auto before = open_files();
  CPPMExternalSorter sorter(folder / u"", 1024);
  CFile full;
  ASSERT_TRUE(full.Open(u"/dev/full", FileMode::kUpdate));
  EXPECT_THROW(sorter.Sort(*texts, full), CFileException);
  // Opened after the first count, so it must be closed before the second.
  full.Close();
  CMemFile output;
  sorter.on_progress = [](const SProgressState&) { throw CException(); };  // cancelled
  EXPECT_THROW(sorter.Sort(*texts, output), CException);
  EXPECT_THROW(CPPMExternalSorter(folder / u"none", 1024).Sort(*texts, output), CFileException);
  EXPECT_EQ(before, open_files());
  EXPECT_TRUE(std::filesystem::is_empty(folder.Native()));
}

}  // namespace

}  // namespace Vrel
