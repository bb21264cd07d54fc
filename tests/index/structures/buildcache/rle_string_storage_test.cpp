/*
 * Lists of strings are written to a file, read back, and compared both as values and as the exact
 * bytes of the runs. Store writes and returns the storage still open, and ReadAll walks it from
 * the start, either value by value or by the values stored for the runs. The later tests reopen
 * finished files, check the statistics, and damage the bytes to see that reading fails or stays
 * complete. Within a test the same file name is often used again, so one storage must be gone
 * before the next writes to it.
 */
#include "index/structures/buildcache/rle_string_storage.h"

#include <gmock/gmock.h>

#include <random>

#include "storage/container_fixture.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using testing::ElementsAreArray;
using Values = std::vector<String>;

// The member function is a template argument, so the same loop serves Next and NextRunValue. Each
// value is copied into a String before the next call moves on.
template <bool (CRLEStringStorageI::*Next)(const char16_t**) = &CRLEStringStorageI::Next>
Values ReadAll(CRLEStringStorage& storage) {
  storage.BeginRead();
  Values values;
  for (const char16_t* value; (storage.*Next)(&value);) values.push_back(value);
  return values;
}

// The storage comes back open for writing. A caller may read from it at once or drop it to finish
// the file.
CHndl<CRLEStringStorage> Store(const String& path, const Values& values) {
  auto storage = MakeEngineObject<CRLEStringStorage>();
  EXPECT_TRUE(storage->Open(path, false));
  for (const String& value : values) storage->Add(value.c_str());
  return storage;
}

std::string Single(uint32_t times, char16_t a) { return NumberBytes(times, 1, a); }
// The top bit of the count marks a run of two alternating values, and the rest counts pairs:
// "ababab" is stored as 0x80000003, then a and b.
std::string Pair(uint32_t times, char16_t a, char16_t b) {
  return NumberBytes(times | 0x80000000, 1, a, 1, b);
}

TEST(RLEStringStorage, FoldsRepeatsAndTurns) {
  TempFolder folder;
  // A pair run holds whole pairs. "aba" is therefore one pair and a single a, which makes three
  // stored values, while "ababab" needs two. "aabb" shows that a repeat is folded as a single run
  // and not taken for a pair.
  const struct {
    String values;  // one unit each
    String run_values;
    std::string runs;
  } cases[] = {
      {u"", u"", ""},
      {u"xxx", u"x", Single(3, 'x')},
      {u"ababab", u"ab", Pair(3, 'a', 'b')},
      {u"aba", u"aba", Pair(1, 'a', 'b') + Single(1, 'a')},
      {u"abac", u"abac", Pair(1, 'a', 'b') + Pair(1, 'a', 'c')},
      {u"abaa", u"aba", Pair(1, 'a', 'b') + Single(2, 'a')},
      {u"ababc", u"abc", Pair(2, 'a', 'b') + Single(1, 'c')},
      {u"aabb", u"ab", Single(2, 'a') + Single(2, 'b')},
  };
  for (const auto& test : cases) {
    Values values, run_values;
    for (char16_t unit : test.values) values.push_back(String(1, unit));
    for (char16_t unit : test.run_values) run_values.push_back(String(1, unit));
    const auto storage = Store(folder / u"1.rle", values);
    EXPECT_THAT(ReadAll(*storage), ElementsAreArray(values));
    EXPECT_THAT(ReadAll<&CRLEStringStorageI::NextRunValue>(*storage), ElementsAreArray(run_values));
    EXPECT_EQ(storage->GetCount(), values.size());
    EXPECT_EQ(storage->GetStoredCount(), run_values.size());
    // The header has the number of values in its low 32 bits and the number of stored values in
    // the high ones: "xxx" gives 3 and 1. The storage is still open here, so what was added must
    // have reached the file by the time it has been read.
    EXPECT_EQ(FileBytes(folder / u"1.rle"),
              NumberBytes(values.size() | uint64_t{run_values.size()} << 32) + test.runs);
  }
}

TEST(RLEStringStorage, KeepsLongAndEmptyValuesAndIsReadAgainLater) {
  TempFolder folder;
  std::mt19937 random(1);
  const Values texts = {u"", u"Straße", String(40000, u'z'), u"\xFFFF", u"7"};
  Values values;
  // The base index moves on by one every 100 values and wraps at 5. For i = 450 three picks in
  // four are texts[4] or texts[0], and the fourth is any of the five.
  for (int i = 0; i < 600; ++i) {
    // Mostly one of two neighbours, so that runs of all kinds arise.
    values.push_back(texts[(i / 100 + random() % (random() % 4 ? 2 : 5)) % 5]);
  }
  Store(folder / u"1.rle", values);  // nobody reads it, so its end finishes the file

  auto storage = MakeEngineObject<CRLEStringStorage>();
  ASSERT_TRUE(storage->Open(folder / u"1.rle", true));
  EXPECT_EQ(storage->GetCount(), values.size());
  EXPECT_EQ(ReadAll(*storage), values);
  EXPECT_THROW(storage->Add(u"8"), CNotSupportedException);

  // The two ways of reading may take turns: the second one drops the rest of a run.
  const auto mixed = Store(folder / u"2.rle", {u"a", u"b", u"a", u"b", u"c", u"c", u"d"});
  // The runs are a, b twice, then c twice, then d. After Next has given the first a, NextRunValue
  // continues with b of the same pair, skips the second a, b and goes on to c.
  mixed->BeginRead();
  const char16_t* value = nullptr;
  ASSERT_TRUE(mixed->Next(&value));
  for (const char16_t* expected : {u"b", u"c", u"d"}) {
    ASSERT_TRUE(mixed->NextRunValue(&value));
    EXPECT_EQ(String(value), expected);
  }
  EXPECT_FALSE(mixed->NextRunValue(&value));
}

TEST(RLEStringStorage, TellsWhetherAllValuesAreNumbers) {
  TempFolder folder;
  // Lengths are in units. Empty values do not spoil a list of numbers, but a list of nothing else
  // is not one. A leading zero rules a value out, as in "012", though "0" alone counts.
  const struct {
    Values values;
    uint32_t shortest, longest;
    bool all_numbers;
  } cases[] = {
      {{u"12", u"7", u""}, 0, 2, true}, {{u"0"}, 1, 1, true},
      {{u"012"}, 3, 3, false},          {{u"1a", u"5"}, 1, 2, false},
      {{u"", u""}, 0, 0, false},        {Values(65536, u"a"), 1, 1, false},
  };
  for (const auto& test : cases) {
    CRLEStringStorageI::Stats stats;
    // The storage is a temporary that lives until the end of this statement, so the file is closed
    // before the next case writes to the same path.
    ASSERT_TRUE(Store(folder / u"1.rle", test.values)->GetStats(&stats));
    EXPECT_EQ(stats.shortest, test.shortest);
    EXPECT_EQ(stats.longest, test.longest);
    EXPECT_EQ(stats.all_numbers, test.all_numbers) << testing::PrintToString(test.values[0]);
  }
}

TEST(RLEStringStorage, NeverEndsEarlyInADamagedFile) {
  TempFolder folder;
  const Values values = {u"N", u"N", u"N", u"E", u"W", u"E", u"W", u"7"};
  const String path = folder / u"1.rle";
  Store(path, values);
  const std::string sound = FileBytes(path);
  // Three outcomes pass: Open refuses, a CArchiveException is thrown, or as many values are read
  // as GetCount promises. Another exception escapes and fails the test.
  const auto check = [&](const std::string& bytes) {
    WriteBytes(path, bytes);
    auto storage = MakeEngineObject<CRLEStringStorage>();
    try {
      if (!storage->Open(path, true)) return;
      EXPECT_EQ(ReadAll(*storage).size(), storage->GetCount());
    } catch (const CArchiveException&) {
    }
  };
  for (size_t size = 0; size < sound.size(); ++size) check(sound.substr(0, size));
  for (size_t i = 0; i < sound.size(); ++i) {
    // Flips the lowest or the highest bit of one byte, so that counts and lengths change by little
    // or by a lot.
    for (char change : {'\x01', '\x80'}) {
      std::string bytes = sound;
      bytes[i] ^= change;
      check(bytes);
    }
  }
  // As a build leaves it that was killed.
  WriteBytes(path, std::string(8, '\0') + sound.substr(8));
  // The eight header bytes are zero but runs follow. Opening works, and reading has to throw
  // instead of passing the file off as an empty list.
  auto storage = MakeEngineObject<CRLEStringStorage>();
  ASSERT_TRUE(storage->Open(path, true));
  EXPECT_THROW(ReadAll(*storage), CArchiveException);

  // A missing file to read and a missing folder to write into are both reported by the return
  // value, not by an exception.
  EXPECT_FALSE(MakeEngineObject<CRLEStringStorage>()->Open(folder / u"none.rle", true));
  EXPECT_FALSE(MakeEngineObject<CRLEStringStorage>()->Open(folder / u"none/1.rle", false));
}

}  // namespace

}  // namespace Vrel
