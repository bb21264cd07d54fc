/*
 * Checks two stores of id lists against bytes written out by hand: a flat one that gives a list
 * for each key, and one of two levels that gives groups with members for each key. Both are loaded
 * from mapped and from compressed components and must answer alike. Further cases cut or change
 * the bytes and expect an exception or an orderly answer.
 */
#include "index/structures/relationship/flat_relationship.h"

#include <gmock/gmock.h>

#include "index/structures/component_fixture.h"
#include "index/structures/relationship/gg_l2_relationship.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using Ids = std::vector<uint32_t>;

// In a flat entry the top bit says that the rest is the only id, not an offset. In two levels it
// ends a run of groups or members, or marks a member that stands where a position would.
constexpr uint32_t kMark = 0x80000000;

TEST(FlatRelationship, ReadsListsInBothForms) {
  // The header takes 8 bytes and the entries 12, so the lists begin at 20: one id, 5, and at 28
  // two ids, 9 and 4. Key 0 has no list, since its entry holds the 7.
  const std::string bytes = NumberBytes(0x00010000, 3, kMark | 7, 20, 28, 1, 5, 2, 9, 4);
  for (bool is_mapped : {false, true}) {
    const auto lists = MakeEngineObject<CFlatRelationship>();
    lists->Load(is_mapped ? MappedComponent(bytes) : CompressedComponent(bytes));
    EXPECT_EQ(lists->GetMemoryUsed(), 12);
    // The 1 must be gone after the first call: GetIds replaces what the vector held.
    Ids ids = {1};
    lists->GetIds(2, &ids);
    EXPECT_THAT(ids, ElementsAre(9, 4));
    lists->GetIds(1, &ids);
    EXPECT_THAT(ids, ElementsAre(5));
    lists->GetIds(0, &ids);
    EXPECT_THAT(ids, ElementsAre(7));
    // A key past the last one has an empty list and does not throw.
    lists->GetIds(3, &ids);
    EXPECT_THAT(ids, IsEmpty());
  }
}

TEST(FlatRelationship, RefusesListsThatTheFileCannotHold) {
  auto relationship = MakeEngineObject<CFlatRelationship>();
  EXPECT_THROW(relationship->Load(MappedComponent(NumberBytes(0x00010000, 3, 7, 8))), CException);
  // The component ends at byte 28. Key 0 announces two ids at 20 where only one word is left, key
  // 2 points to 400, and key 1 finds a count of 0 in the last word, which is sound.
  relationship->Load(MappedComponent(NumberBytes(0x00010000, 3, 20, 24, 400, 2, 0)));
  Ids ids;
  for (uint32_t key : {0, 2}) EXPECT_THROW(relationship->GetIds(key, &ids), CException);
  relationship->GetIds(1, &ids);
  EXPECT_THAT(ids, IsEmpty());
}

// ---- Two levels --------------------------------------------------------------------------------

// Keys 0 and 1 in the first block of lists, key 2 in the second.
std::string TwoLevels() {
  // Offsets in bytes: 24 of header, two block starts of 8, three key words of 4, so 52, 88 and
  // 112. A key word counts in words from the start of its block; its mark means that all groups
  // share the one member written before them.
  const uint64_t start = 24 + 2 * 8 + 3 * 4, second = start + 9 * 4, end = second + 6 * 4;
  // In the list of key 0, the groups 5 and 9 are followed by a word for each: member 3 itself, and
  // 4, the position in the list where 11 and 12 begin. Both groups of key 2 point to the same
  // members.
  return NumberBytes(0x00010000) + NumberBytes(end, uint64_t{3}) + NumberBytes(2) +
         NumberBytes(start, second) + NumberBytes(0, kMark | 6, 0) +
         NumberBytes(5, 9 | kMark, 3 | kMark, 4, 11, 12 | kMark) +  // 5: 3, 9: 11 12
         NumberBytes(42, 7, 8 | kMark) +                            // 7 and 8: 42
         NumberBytes(1, 2 | kMark, 4, 4, 6, 8 | kMark);             // 1 and 2: 6 8
}

std::vector<std::pair<uint32_t, Ids>> Groups(const CGGL2Relationship& relationship, uint32_t key) {
  std::vector<std::pair<uint32_t, Ids>> groups;
  L2List list = relationship.GetGroups(key);
  for (uint32_t i = 0; i < list.GetCount(); ++i) {
    list.AppendMembers(i, &groups.emplace_back(list.GetGroup(i), Ids()).second);
  }
  return groups;
}

TEST(L2Relationship, ReadsGroupsInBothForms) {
  for (const auto& stream : {MappedComponent(TwoLevels()), CompressedComponent(TwoLevels())}) {
    const auto relationship = MakeEngineObject<CGGL2Relationship>();
    relationship->Load(stream);
    EXPECT_THAT(Groups(*relationship, 0), ElementsAre(Pair(5, Ids{3}), Pair(9, Ids{11, 12})));
    EXPECT_THAT(Groups(*relationship, 1), ElementsAre(Pair(7, Ids{42}), Pair(8, Ids{42})));
    EXPECT_THAT(Groups(*relationship, 2), ElementsAre(Pair(1, Ids{6, 8}), Pair(2, Ids{6, 8})));
    EXPECT_THAT(Groups(*relationship, 3), IsEmpty());

    std::set<uint32_t> ids = {12};
    // These groups lie before, between and after 5 and 9, so a search that took the nearest one
    // would add members.
    relationship->GetMemberIdsOfGroups(0, {4, 6, 10}, &ids);
    EXPECT_THAT(ids, ElementsAre(12));
    relationship->GetMemberIdsOfGroups(0, {5, 9}, &ids);
    relationship->GetMemberIdsOfGroups(1, {7, 8}, &ids);
    EXPECT_THAT(ids, ElementsAre(3, 11, 12, 42));
  }
}

TEST(L2Relationship, AnswersOrFailsCleanlyWhenDamaged) {
  const std::string sound = TwoLevels();
  ForDamagedBytes(sound, 120, [](const std::string& bytes) {
    for (const auto& stream : {MappedComponent(bytes), CompressedComponent(bytes)}) {
      auto relationship = MakeEngineObject<CGGL2Relationship>();
      if (!Try([&] { relationship->Load(stream); })) continue;
      for (uint32_t key = 0; key < 4; ++key) {
        Try([&] { Groups(*relationship, key); });
      }
    }
  });
  std::string bytes = sound;
  bytes[4] += 2;  // the end is no longer that of a word
  // The two bytes more make the end of 114 lie within the component, so it can only be refused for
  // not being a multiple of 4.
  EXPECT_THROW(MakeEngineObject<CGGL2Relationship>()->Load(MappedComponent(bytes + "ab")),
               CException);
  bytes = sound;
  bytes[20] = 0;  // keys in a block
  EXPECT_THROW(MakeEngineObject<CGGL2Relationship>()->Load(MappedComponent(bytes)), CException);

  // Very many groups that all begin where very many members follow.
  std::vector<uint32_t> words(6000, 3000);
  // The mark ends the groups after 3000 of them. Each has the position 3000, from which members
  // run to the last word, so 9000 words describe 3000 * 6000 = 18 million members.
  words[2999] |= kMark;
  words.insert(words.end(), 3000, 1);
  words.back() |= kMark;
  L2List list(PackedValues<uint32_t>(reinterpret_cast<uint8_t*>(words.data()), words.size()),
              false);
  Ids ids;
  EXPECT_THROW(
      {
        for (uint32_t i = 0; i < list.GetCount(); ++i) list.AppendMembers(i, &ids);
      },
      CException);
  // The exception has to come early, before the ids have taken much memory.
  EXPECT_LE(ids.size(), 1 << 20);
}

}  // namespace

}  // namespace Vrel
