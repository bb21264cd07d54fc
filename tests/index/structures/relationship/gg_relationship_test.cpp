/*
 * Checks the relationship that gives a list of ids for each key, the one that gives a single
 * entry, and the list starts that grow past 32 bits. Compressed writes entries in which pairs and
 * runs of ids are packed, while mapped components hold plain ids, and both must read the same. Ids
 * come through a result object that is read by Next until it returns false. Other cases cover
 * entries that are refused, damaged bytes and several threads on one object.
 */
#include "index/structures/relationship/gg_relationship.h"

#include <gmock/gmock.h>

#include <numeric>
#include <random>
#include <thread>

#include "index/structures/component_fixture.h"
#include "index/structures/relationship/gg_one2one_relationship.h"
#include "index/structures/relationship/relationship_fixture.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Ids = std::vector<uint32_t>;

// An entry with the top bit stands for the id in its other bits and the next one: kPair | 5 is 5
// and 6. kRun is followed by a first id and a count: kRun, 7, 4 is 7 to 10. It has the top bit as
// well, so it has to be told from a pair. Plain ids end at 0x7FFFFFFF.
constexpr uint32_t kPair = 0x80000000, kRun = 0xFFFFFFFF;

Ids ReadAll(CGGSearchResultI& result) {
  Ids ids;
  for (uint32_t id; result.Next(&id);) ids.push_back(id);
  return ids;
}

Ids GetIds(CGGRelationshipI& relationship, uint32_t key) {
  return ReadAll(*relationship.GetIds(key));
}

// The values are the number of keys, a start for each key, then each list after its length. Starts
// are positions among the values: {{9}, {5, 6}} becomes 2, 3, 5, 1, 9, 2, 5, 6.
CHndl<IStreamAdapter> Compressed(const std::vector<Ids>& entries) {
  Ids values = {static_cast<uint32_t>(entries.size())};
  uint32_t start = values[0] + 1;
  for (const Ids& list : entries) {
    values.push_back(start);
    start += 1 + list.size();
  }
  for (const Ids& list : entries) {
    values.push_back(list.size());
    values.insert(values.end(), list.begin(), list.end());
  }
  return CompressedComponent([&](CCompFileStream& out) {
    for (uint32_t word : {0x00010000, 2, 4, 7}) out.WriteUInt32(word);
    StoreValues<uint32_t>(values, out, 16);
  });
}

CHndl<CGGRelationship> Load(const CHndl<IStreamAdapter>& stream) {
  auto relationship = MakeEngineObject<CGGRelationship>();
  relationship->Load(stream);
  return relationship;
}

TEST(Relationship, AnswersTheSameInBothForms) {
  std::vector<Ids> ids = {{7, 8, 9, 10, 20}, {5, 6}, {}, {0x7FFFFFFF}};
  std::vector<Ids> entries = {{kRun, 7, 4, 20}, {kPair | 5}, {}, {0x7FFFFFFF}};
  ids.emplace_back(100);
  std::iota(ids.back().begin(), ids.back().end(), 1);
  entries.push_back({kRun, 1, 100});
  ids.push_back({});
  // No two of these ids are neighbours, so the packed list is the same as the plain one.
  for (uint32_t i = 0; i < 100; ++i) ids.back().push_back(i * 3);  // lies in several blocks
  entries.push_back(ids.back());

  for (const auto& stream : {Compressed(entries), MappedRelationship(ids)}) {
    const auto relationship = Load(stream);
    ASSERT_EQ(relationship->GetKeyCount(), ids.size());
    for (uint32_t key = 0; key < ids.size(); ++key) {
      EXPECT_EQ(GetIds(*relationship, key), ids[key]);
      // GetIdCount gives the stored length without unpacking: for key 0 that is 5 when mapped, but
      // 4 when compressed.
      EXPECT_EQ(relationship->GetIdCount(key), (stream->IsMapped() ? ids : entries)[key].size());
    }
    EXPECT_EQ(relationship->GetFieldCount(), 2);
    EXPECT_EQ(relationship->GetField(1), 7);
    EXPECT_EQ(relationship->GetField(2), kNoId);
    EXPECT_EQ(relationship->IsTrimmable(), !stream->IsMapped());

    EXPECT_THROW(relationship->GetIds(ids.size()), CException);
    EXPECT_THROW(relationship->GetIdCount(ids.size()), CException);
  }
}

TEST(Relationship, ResultsStandOnTheirOwn) {
  for (bool is_mapped : {false, true}) {
    CHndl<CGGSearchResultI> result;
    {
      // The relationship goes out of scope before the result is read, so the result has to keep
      // alive whatever it reads from.
      const auto relationship = Load(is_mapped ? MappedRelationship({{7, 8, 9, 10, 20}})
                                               : Compressed({{kRun, 7, 4, 20}}));
      result = relationship->GetIds(0);
    }
    uint32_t id;
    ASSERT_TRUE(result->Next(&id) && result->Next(&id));
    // The count covers the whole list, not what is left after two calls of Next, and asking for it
    // does not move the position.
    EXPECT_EQ(result->GetCount(), 5);
    EXPECT_EQ(result->GetCount(), 5);
    result->Reset(nullptr);
    EXPECT_THAT(ReadAll(*result), ElementsAre(7, 8, 9, 10, 20));
    id = 3;
    // At the end Next leaves the id as it was.
    EXPECT_FALSE(result->Next(&id));
    EXPECT_EQ(id, 3);
  }
}

TEST(Relationship, RefusesEntriesThatAreNoIds) {
  // Refused in turn: a run without its count, a count of 0, a count that is too large, a run that
  // passes 0x7FFFFFFF by one, and two runs that are sound alone but have 0xFFFFFFFE ids together.
  // The last key ends exactly at the greatest id and is accepted.
  const auto relationship = Load(Compressed({{1, kRun, 7},
                                             {kRun, 7, 0},
                                             {kRun, 7, 0x80000000},
                                             {kRun, 0x7FFFFFFF, 2},
                                             {kRun, 0, 0x7FFFFFFF, kRun, 0, 0x7FFFFFFF},
                                             {kRun, 0x7FFFFFFE, 2}}));
  // GetIds itself throws, before any id has been read.
  for (uint32_t key = 0; key < 5; ++key) EXPECT_THROW(relationship->GetIds(key), CException) << key;
  EXPECT_THAT(GetIds(*relationship, 5), ElementsAre(0x7FFFFFFE, 0x7FFFFFFF));
}

// Whoever goes through all keys takes memory for each.
TEST(Relationship, RefusesMoreKeysThanValues) {
  // There are three values, enough for the count and two starts. With 0xFFFFFFFF keys, the count
  // plus one is 0 in 32 bits, so a check that adds that way would let it pass.
  for (uint32_t keys : {2u, 3u, 0xFFFFFFFFu}) {
    const auto stream = CompressedComponent([&](CCompFileStream& out) {
      for (uint32_t word : {0x00010000, 1, 4}) out.WriteUInt32(word);
      StoreValues<uint32_t>(Ids{keys, 2, 0}, out, 16);
    });
    const auto load = [&] { MakeEngineObject<CGGRelationship>()->Load(stream); };
    EXPECT_EQ(Try(load), keys == 2) << keys;
  }
}

TEST(Relationship, AnswersOrFailsCleanlyWhenDamaged) {
  std::mt19937 random(1);
  std::vector<Ids> lists(30);
  for (Ids& list : lists) {
    // Ids below 1000 have no top bit, so the same lists serve as entries for both forms.
    for (uint32_t i = random() % 20; i > 0; --i) list.push_back(random() % 1000);
  }
  for (const auto& stream : {Compressed(lists), MappedRelationship(lists)}) {
    const bool is_mapped = stream->IsMapped();
    ForDamagedBytes(ComponentBytes(stream), 150, [&](const std::string& bytes) {
      auto relationship = MakeEngineObject<CGGRelationship>();
      if (!Try([&] {
            relationship->Load(is_mapped ? MappedComponent(bytes) : CompressedComponent(bytes));
          })) {
        return;
      }
      // Goes past the 30 keys, since damage may have raised their number; a key that is refused
      // does not end the loop.
      for (uint32_t key = 0; key < 40; ++key) {
        CHndl<CGGSearchResultI> result;
        if (!Try([&] { result = relationship->GetIds(key); })) continue;
        // A damaged word can become a run of very many ids, which would take too long to read.
        if (result->GetCount() > 10000) continue;
        EXPECT_EQ(ReadAll(*result).size(), result->GetCount());
      }
    });
  }
}

TEST(RelationshipThreads, AskOneObject) {
  std::vector<Ids> lists(2000);
  // The ids of a list repeat its key, so a list mixed up with another one shows, except where both
  // are empty.
  for (uint32_t i = 0; i < lists.size(); ++i) lists[i].assign(i % 50, i);
  for (const auto& stream : {Compressed(lists), MappedRelationship(lists)}) {
    const auto relationship = Load(stream);
    relationship->SetMemoryLimit(0);  // so that blocks come and go
    std::vector<std::thread> threads;
    for (uint32_t t = 0; t < 8; ++t) {
      threads.emplace_back([&, t] {
        for (uint32_t i = 0; i < 1000; ++i) {
          // 37 has no factor in common with 2000, so a thread asks for 1000 different keys, in
          // jumps and from a start of its own.
          const uint32_t key = (i * 37 + t * 250) % lists.size();
          if (GetIds(*relationship, key) != lists[key]) ADD_FAILURE() << key;
        }
      });
    }
    for (std::thread& thread : threads) thread.join();
  }
}

// ---- ListStarts --------------------------------------------------------------------------------

struct LongStorage final : EngineObject<QBIndex::CReadOnlyArrayI<uint32_t>> {
  LongStorage(uint64_t count, Ids head) : count(count), head(std::move(head)) {}
  uint64_t GetCount() override { return count; }
  uint32_t GetAt(uint64_t index) override { return head.at(index); }
  void GetRange(uint64_t first, size_t size, uint32_t* out) override {
    for (size_t i = 0; i < size; ++i) out[i] = GetAt(first + i);
  }
  uint64_t count;
  Ids head;
};

TEST(ListStarts, GoOnAboveTheir32Bits) {
  // The first word is the number of keys, the others are the low 32 bits of their starts.
  const Ids head = {5, 100, 0xFFFFFFF0, 7, 0x90000000, 3};
  const auto get_all = [&](uint64_t count) {
    const ListStarts starts(MakeEngineObject<LongStorage>(count, head));
    std::vector<uint64_t> all;
    for (uint32_t key = 0; key < starts.GetKeyCount(); ++key) all.push_back(starts[key]);
    return all;
  };
  // From 0x80000000 values on, a start smaller than the one before means a carry: 7 after
  // 0xFFFFFFF0 is 0x100000007, and 3 after 0x90000000 adds another. With one value fewer the
  // starts are taken as they stand.
  EXPECT_THAT(get_all(0x80000000),
              ElementsAre(100, 0xFFFFFFF0, 0x100000007, 0x190000000, 0x200000003));
  EXPECT_THAT(get_all(0x7FFFFFFF), ElementsAre(100, 0xFFFFFFF0, 7, 0x90000000, 3));
}

// ---- One to one --------------------------------------------------------------------------------

TEST(One2OneRelationship, GivesOneEntryForEachKey) {
  const auto compressed = CompressedComponent([](CCompFileStream& out) {
    for (uint32_t word : {0x00010000, 0, 0}) out.WriteUInt32(word);
    StoreValues<uint32_t>(Ids{3, 9, kPair | 16, 0}, out, 2);
  });
  // Load begins where the stream stands, so the words before, 12 bytes here and 4 in the mapped
  // form, are skipped first.
  compressed->Seek(12);
  const auto mapped = MappedComponent(NumberBytes(0x00010000, 3, 9, kPair | 16, 0));
  mapped->Seek(4);
  for (const auto& stream : {compressed, mapped}) {
    const auto relationship = MakeEngineObject<CGGOne2OneRelationship>();
    relationship->Load(stream);
    EXPECT_EQ(relationship->GetKeyCount(), 3);
    EXPECT_THAT(GetIds(*relationship, 0), ElementsAre(9));
    // Only the compressed form unpacks a pair; the mapped one gives the word as an id. The
    // parentheses keep the comma within the braces from splitting the arguments of the macro.
    EXPECT_THAT(GetIds(*relationship, 1), stream->IsMapped() ? Ids{kPair | 16} : (Ids{16, 17}));
    EXPECT_EQ(relationship->GetIdCount(2), 1);
    EXPECT_THROW(relationship->GetIdCount(3), CException);
    EXPECT_THROW(relationship->GetIds(3), CException);
    EXPECT_EQ(relationship->GetFieldCount(), 0);
    EXPECT_EQ(relationship->GetField(0), kNoId);
  }

  // Four keys are announced, but three entries follow.
  const auto too_short = MappedComponent(NumberBytes(4, 1, 2, 3));
  EXPECT_THROW(MakeEngineObject<CGGOne2OneRelationship>()->Load(too_short), CException);
  // The first has no number of keys, the second has two keys and one entry.
  for (const Ids& values : {Ids{}, Ids{2, 5}}) {
    const auto cut =
        CompressedComponent([&](CCompFileStream& out) { StoreValues<uint32_t>(values, out, 2); });
    EXPECT_THROW(MakeEngineObject<CGGOne2OneRelationship>()->Load(cut), CException);
  }
}

}  // namespace

}  // namespace Vrel
