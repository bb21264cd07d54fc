/*
 * Checks the text hash against fixed values and looks up sorted 64-bit hashes in a
 * CGGHashedDictionary. Compressed and Mapped write the same layout, two 32-bit numbers, a 64-bit
 * count and then the hashes, and hand over a stream that already stands at the count, where Load
 * begins.
 */
#include "index/structures/dictionary/gg_hashed_dictionary.h"

#include <gmock/gmock.h>

#include "index/structures/component_fixture.h"
#include "index/structures/dictionary/gg_hashed_dictionary.h"

namespace Vrel {

namespace {

using Hashes = std::vector<uint64_t>;

// Fixed numbers, because a changed hash would no longer find the keys that were stored with it.
TEST(HashText, GivesTheHashesThatIndexesHold) {
  EXPECT_EQ(HashText(u""), 0x811C9DC5);
  EXPECT_EQ(HashText(u"abc"), 0xFB2E14EE439C2F4B);
  EXPECT_EQ(HashText(u"\u00E9"), 0x00811D69050C5DF6);
}

CHndl<IStreamAdapter> Compressed(Hashes hashes) {
  // The list is a copy, so the count can go in front of it: 5, 9, 9, 20 becomes 4, 5, 9, 9, 20.
  hashes.insert(hashes.begin(), hashes.size());
  const auto stream = CompressedComponent([&](CCompFileStream& out) {
    for (uint32_t word : {0x00010000, 0}) out.WriteUInt32(word);
    StoreValues<uint64_t>(hashes, out, 3);
  });
  stream->Seek(8);
  return stream;
}

CHndl<IStreamAdapter> Mapped(const Hashes& hashes) {
  // The count must be written with 64 bits, so its type is spelled out.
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
    const auto keys = MakeEngineObject<CGGHashedDictionary>();
    keys->Load(stream);
    EXPECT_EQ(keys->GetCount(), 5);
    // Five hashes of eight bytes each, without the count.
    EXPECT_EQ(keys->GetMemoryUsed(), 40);
    const struct {
      uint64_t hash;
      int position;
    } cases[] = {{0, -1}, {5, 0}, {9, 1}, {10, -1}, {20, 3}, {abc, 4}, {~uint64_t{0}, -1}};
    // A hash that occurs twice gives its first position. For one that is missing the position
    // stays at all ones, which reads as -1.
    for (const auto& test : cases) {
      uint32_t position = ~0u;
      EXPECT_EQ(keys->Find(test.hash, &position), test.position >= 0);
      EXPECT_EQ(static_cast<int>(position), test.position);
    }
    uint32_t position;
    EXPECT_TRUE(keys->Find(u"abc", &position));
    EXPECT_EQ(position, 4);
    EXPECT_FALSE(keys->Find(u"abcd", &position));
  }
}

TEST(HashedDictionary, MayBeEmptyButNotCutShort) {
  for (const auto& stream : {Compressed({}), Mapped({})}) {
    auto keys = MakeEngineObject<CGGHashedDictionary>();
    keys->Load(stream);
    EXPECT_EQ(keys->GetCount(), 0);
    uint32_t position;
    EXPECT_FALSE(keys->Find(u"", &position));
  }
  const auto more_than_there_are = CompressedComponent([](CCompFileStream& out) {
    // The first number claims three hashes, but only two follow.
    StoreValues<uint64_t>(Hashes{3, 1, 2}, out, 3);
  });
  EXPECT_THROW(MakeEngineObject<CGGHashedDictionary>()->Load(more_than_there_are), CException);
  // Three is one too many for the bytes that follow. With 1 << 61 the size in bytes wraps to 0 in
  // 64 bits, so a check made after multiplying by eight would let it pass.
  for (uint64_t count : {uint64_t{3}, uint64_t{1} << 61}) {
    const auto stream = MappedComponent(NumberBytes(count, uint64_t{1}, uint64_t{2}));
    EXPECT_THROW(MakeEngineObject<CGGHashedDictionary>()->Load(stream), CException);
  }
}

}  // namespace

}  // namespace Vrel
