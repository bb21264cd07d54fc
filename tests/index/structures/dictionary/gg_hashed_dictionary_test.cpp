#include "index/structures/dictionary/gg_hashed_dictionary.h"

#include <gmock/gmock.h>

#include "index/structures/component_fixture.h"
#include "index/structures/dictionary/gg_std_hash_calculator.h"

namespace Vrel {

namespace {

using Hashes = std::vector<uint64_t>;

TEST(StdHashCalculator, GivesTheHashesThatIndexesHold) {
  const CHndl<CGGHashCalculatorI> calculator = MakeEngineObject<CGGStdHashCalculator>()->Clone();
  EXPECT_EQ(calculator->HashWide(u"", 0), 0x811C9DC5);
  EXPECT_EQ(calculator->HashWide(u"abc", 3), 0xFB2E14EE439C2F4B);
  EXPECT_EQ(calculator->HashBytes("abc", 3), 0xFB2E14EE439C2F4B);
  EXPECT_EQ(calculator->HashWide(u"\u00E9", 1), 0x00811D69050C5DF6);
  EXPECT_EQ(calculator->HashBytes("\xE9", 1), 0xFF7EE296FAF3A2F6);
}

CHndl<IStreamAdapter> Compressed(Hashes hashes) {
  hashes.insert(hashes.begin(), hashes.size());
  const auto stream = CompressedComponent([&](CCompFileStream& out) {
    for (uint32_t word : {0x00010000, 0}) out.WriteUInt32(word);
    StoreValues<uint64_t>(hashes, out, 3);
  });
  stream->Seek(8);
  return stream;
}

CHndl<IStreamAdapter> Mapped(const Hashes& hashes) {
  std::string bytes = NumberBytes(0x00010000, 0, uint64_t{hashes.size()});
  for (uint64_t hash : hashes) bytes += NumberBytes(hash);
  const auto stream = MappedComponent(bytes);
  stream->Seek(8);
  return stream;
}

TEST(HashedDictionary, FindsHashesInBothForms) {
  const uint64_t abc = HashText(u"abc");
  const Hashes hashes = {5, 9, 9, 20, abc};
  for (const auto& stream : {Compressed(hashes), Mapped(hashes)}) {
    CHndl<CGGHashedDictionaryI> keys;
    {
      auto loaded = MakeEngineObject<CGGHashedDictionary>();
      loaded->Load(stream);
      loaded->SetName(u"searchkeys.hggd");
      keys = loaded->Clone();
    }
    EXPECT_EQ(String(keys->GetName()), u"searchkeys.hggd");
    EXPECT_EQ(keys->GetCount(), 5);
    EXPECT_EQ(keys->GetMemoryUsed(), 40);
    const struct {
      uint64_t hash;
      int position;
    } cases[] = {{0, -1}, {5, 0}, {9, 1}, {10, -1}, {20, 3}, {abc, 4}, {~uint64_t{0}, -1}};
    for (const auto& test : cases) {
      uint32_t position = ~0u;
      EXPECT_EQ(keys->ContainsHash(test.hash), test.position >= 0);
      EXPECT_EQ(keys->FindIndexOfHash(test.hash, &position), test.position >= 0);
      EXPECT_EQ(static_cast<int>(position), test.position);
    }
    uint32_t position;
    EXPECT_TRUE(keys->Contains(u"abcd", 3));
    EXPECT_FALSE(keys->Contains(u"abcd", 4));
    ASSERT_TRUE(keys->FindIndex(u"abc", 3, &position));
    uint64_t hash;
    ASSERT_TRUE(keys->GetHash(position, &hash));
    EXPECT_EQ(hash, abc);
    EXPECT_FALSE(keys->GetHash(5, &hash));
  }
}

TEST(HashedDictionary, MayBeEmptyButNotCutShort) {
  for (const auto& stream : {Compressed({}), Mapped({})}) {
    auto keys = MakeEngineObject<CGGHashedDictionary>();
    keys->Load(stream);
    EXPECT_EQ(keys->GetCount(), 0);
    EXPECT_FALSE(keys->Contains(u"", 0));
  }
  const auto more_than_there_are = CompressedComponent([](CCompFileStream& out) {
    StoreValues<uint64_t>(Hashes{3, 1, 2}, out, 3);
  });
  EXPECT_THROW(MakeEngineObject<CGGHashedDictionary>()->Load(more_than_there_are), CException);
  for (uint64_t count : {uint64_t{3}, uint64_t{1} << 61}) {
    const auto stream = MappedComponent(NumberBytes(count, uint64_t{1}, uint64_t{2}));
    EXPECT_THROW(MakeEngineObject<CGGHashedDictionary>()->Load(stream), CException);
  }
}

}  // namespace

}  // namespace Vrel
