/*
 * Checks a dictionary that numbers keys of several components and finds them by exact key, by a
 * key with open components, or by enumeration. AddNode writes sorted keys as a tree of nodes in
 * one array, MakeComponent puts a header before it and stores it mapped or compressed, and Load
 * hands it to the dictionary. Answers are compared with expected values or with Scan, a plain pass
 * over the same keys. The last cases feed arrays that are damaged or that no set of keys would
 * give.
 */
#include "index/structures/relationship/gg_l2_dictionary.h"

#include <gmock/gmock.h>

#include <map>
#include <set>

#include "index/structures/component_fixture.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Key = std::vector<uint32_t>;
using Ids = std::vector<uint32_t>;

// ---- Making dictionaries -----------------------------------------------------------------------

// Appends the node of the keys from `begin` to `end` - 1, which agree up to `level`.
uint32_t AddNode(const std::vector<Key>& keys, size_t begin, size_t end, size_t level, Ids& array) {
  // Keys must be sorted and distinct, since the id of a key is its position. The root holds the
  // number of components, then a child position for each first component from 0 on. Inner nodes
  // hold a count, the components and the child positions; last ones the id of their first key, a
  // count and the components.
  const uint32_t start = static_cast<uint32_t>(array.size());
  std::map<uint32_t, std::pair<size_t, size_t>> groups;  // by component
  // Each first component has a node, if need be an empty one.
  if (level == 0 && !keys.empty()) {
    // The root stores no components, only positions found by index, so gaps need an entry too. The
    // keys are sorted, so the last one has the greatest first component.
    for (uint32_t i = 0; i <= keys.back()[0]; ++i) groups[i] = {begin, begin};
  }
  for (size_t i = begin; i < end; ++i) {
    auto& group = groups.try_emplace(keys[i][level], i, i).first->second;
    // A group that is still empty, whether new or filled in above, starts at this key; its
    // placeholder start would otherwise take in keys of other groups.
    if (group.first == group.second) group.first = i;
    group.second = i + 1;
  }
  const bool is_last = level + 1 == keys[0].size();
  if (level == 0) array.push_back(static_cast<uint32_t>(keys[0].size()));
  if (is_last) array.push_back(static_cast<uint32_t>(begin));
  array.push_back(static_cast<uint32_t>(groups.size()));
  if (level > 0) {
    for (const auto& [component, group] : groups) array.push_back(component);
  }
  if (is_last) return start;
  // Kept as an index, because AddNode appends to the same array and may move its storage.
  size_t child = array.size();
  array.resize(child + groups.size());
  for (const auto& [component, group] : groups) {
    const uint32_t position = AddNode(keys, group.first, group.second, level + 1, array);
    array[child++] = position;
  }
  return start;
}

Ids MakeArray(const std::vector<Key>& keys) {
  Ids array;
  AddNode(keys, 0, keys.size(), 0, array);
  return array;
}

Ids MakeHeader(uint32_t dimension_count) {
  Ids words = {0x00010000, 77, dimension_count, 3, 7};
  // Fields past the second get 9. With one component the resize cuts the 7 off instead.
  words.resize(3 + dimension_count, 9);
  return words;
}

CHndl<IStreamAdapter> MakeComponent(const Ids& array, bool mapped) {
  // The header takes its number of components from the array, so that the two agree; an empty
  // array has none and gets a header for 2.
  const Ids header = MakeHeader(array.empty() ? 2 : array[0]);
  if (!mapped) {
    return CompressedComponent([&](CCompFileStream& out) {
      for (uint32_t word : header) out.WriteUInt32(word);
      StoreValues<uint32_t>(array, out, 100);
    });
  }
  std::string bytes;
  for (const Ids& words : {header, array}) {
    bytes.append(reinterpret_cast<const char*>(words.data()), words.size() * 4);
  }
  return MappedComponent(bytes);
}

CHndl<CGGL2Dictionary> Load(const CHndl<IStreamAdapter>& stream) {
  auto dictionary = MakeEngineObject<CGGL2Dictionary>();
  dictionary->Load(stream);
  return dictionary;
}

CHndl<CGGL2Dictionary> Make(const Ids& array, bool mapped) {
  return Load(MakeComponent(array, mapped));
}

// ---- Asking them -------------------------------------------------------------------------------

Ids Find(CGGL2Dictionary& dictionary, const Key& key) {
  Ids ids;
  const bool found = dictionary.Find(key.data(), &ids);
  // The return value must say the same as the ids: true just when there are some.
  EXPECT_EQ(found, !ids.empty());
  return ids;
}

std::vector<Key> ListKeys(CGGL2Dictionary& dictionary) {
  std::vector<Key> keys;
  uint32_t id;
  dictionary.ResetEnumeration();
  for (const uint32_t* key; dictionary.NextKey(&id, &key);) {
    // Enumeration follows the order of the ids, from 0 without gaps.
    EXPECT_EQ(id, keys.size());
    keys.emplace_back(key, key + dictionary.GetFieldCount());
  }
  const uint32_t* key;
  // Once at the end, a further call must still give nothing.
  EXPECT_FALSE(dictionary.NextKey(&id, &key));
  return keys;
}

Ids Scan(const std::vector<Key>& keys, const Key& wanted) {
  Ids ids;
  for (uint32_t i = 0; i < keys.size(); ++i) {
    bool matches = true;
    for (size_t k = 0; k < wanted.size(); ++k) {
      // kNoId leaves a component open, so any value matches it.
      matches &= wanted[k] == kNoId || wanted[k] == keys[i][k];
    }
    if (matches) ids.push_back(i);
  }
  return ids;
}

TEST(L2Dictionary, FindsKeysInBothForms) {
  // Two components and two first components, whose nodes begin at 4 and 8. The node at 4 has first
  // id 0 and two components, 5 and 9; the one at 8 has first id 2 and one component, 7. So {0, 9}
  // has id 0 + 1 = 1.
  const Ids array = {2, 2, 4, 8, 0, 2, 5, 9, 2, 1, 7};
  EXPECT_EQ(MakeArray({{0, 5}, {0, 9}, {1, 7}}), array);
  for (const bool mapped : {false, true}) {
    const auto dictionary = Make(array, mapped);
    ASSERT_TRUE(dictionary);
    EXPECT_EQ(dictionary->GetHeaderWord(), 77);
    EXPECT_EQ(dictionary->GetFieldCount(), 2);
    EXPECT_EQ(dictionary->GetField(0), 3);
    EXPECT_EQ(dictionary->GetField(1), 7);
    EXPECT_EQ(dictionary->GetField(2), kNoId);

    // Lookup takes kNoId as a value, not as an open component. A miss in the last node sets the id
    // to kNoId, while a first component beyond the root leaves the 5 as it was.
    const std::tuple<Key, bool, uint32_t> lookups[] = {
        {{0, 9}, true, 1},  {{1, 7}, true, 2},          {{1, 5}, false, kNoId},
        {{2, 0}, false, 5}, {{0, kNoId}, false, kNoId}, {{kNoId, 5}, false, 5}};
    for (const auto& [key, found, wanted] : lookups) {
      uint32_t id = 5;
      EXPECT_EQ(dictionary->Lookup(key.data(), &id), found);
      EXPECT_EQ(id, wanted);
    }
    EXPECT_THAT(Find(*dictionary, {0, 9}), ElementsAre(1));
    EXPECT_THAT(Find(*dictionary, {kNoId, kNoId}), ElementsAre(0, 1, 2));
    EXPECT_THAT(Find(*dictionary, {0, kNoId}), ElementsAre(0, 1));
    EXPECT_THAT(Find(*dictionary, {kNoId, 7}), ElementsAre(2));
    EXPECT_THAT(Find(*dictionary, {kNoId, 6}), IsEmpty());
    EXPECT_THAT(Find(*dictionary, {1, 5}), IsEmpty());
    EXPECT_THAT(Find(*dictionary, {2, kNoId}), IsEmpty());
    EXPECT_EQ(dictionary->ResetEnumeration(), 2);
    EXPECT_THAT(ListKeys(*dictionary), ElementsAre(Key{0, 5}, Key{0, 9}, Key{1, 7}));
  }
}

// Two to four components; gaps between the first ones, small nodes and long ones.
TEST(L2Dictionary, AnswersAsAScanOfItsKeys) {
  std::mt19937 generator(1);
  const auto random = [&] { return static_cast<uint32_t>(generator()); };
  for (uint32_t dimension_count : {2, 3, 4}) {
    std::set<Key> set;
    while (set.size() < 3000) {
      // First components are even, from 0 to 38, so the odd ones between have empty nodes. About
      // half of the keys have 1 as their second component, which makes some nodes below it long.
      Key key = {random() % 20 * 2, random() % 2 ? 1 : random() % 900};
      while (key.size() < dimension_count) key.push_back(random() % 7 * 100);
      set.insert(key);
    }
    // The set has sorted the keys and dropped duplicates, as AddNode needs, so positions here are
    // the ids.
    const std::vector<Key> keys(set.begin(), set.end());
    const Ids array = MakeArray(keys);
    for (const bool mapped : {false, true}) {
      const auto dictionary = Make(array, mapped);
      ASSERT_TRUE(dictionary);
      EXPECT_EQ(ListKeys(*dictionary), keys);
      for (int i = 0; i < 300; ++i) {
        Key key = keys[random() % keys.size()];
        // A changed key may happen to exist as well, so the set decides what Lookup should return.
        if (i % 5 == 0) ++key[random() % key.size()];
        uint32_t id;
        ASSERT_EQ(dictionary->Lookup(key.data(), &id), set.contains(key));
        for (uint32_t& component : key) {
          if (random() % 2) component = kNoId;
        }
        // Compared as vectors, so Find must also give the ids in rising order.
        ASSERT_EQ(Find(*dictionary, key), Scan(keys, key));
      }
    }
  }
}

TEST(L2Dictionary, HasNoKeysWithoutRecords) {
  for (const bool mapped : {false, true}) {
    // In turn: no first component at all; three that share the empty last node at 5; one whose
    // inner node at 3 has no components.
    for (const Ids& array : {Ids{2, 0}, {2, 3, 5, 5, 5, 0, 0}, {3, 1, 3, 0}}) {
      const auto dictionary = Make(array, mapped);
      ASSERT_TRUE(dictionary);
      EXPECT_THAT(Find(*dictionary, Key(array[0], kNoId)), IsEmpty());
      EXPECT_THAT(ListKeys(*dictionary), IsEmpty());
    }
  }
}

// ---- Damage ------------------------------------------------------------------------------------

TEST(L2Dictionary, RefusesDamageOrAnswersCleanly) {
  std::vector<Key> keys;
  // Key i has id i, so {5, 23, 117} is the key with id 117: 117 / 20 = 5 and 117 / 5 = 23.
  for (uint32_t i = 0; i < 200; ++i) keys.push_back({i / 20, i / 5, i});
  for (bool mapped : {false, true}) {
    const std::string bytes = ComponentBytes(MakeComponent(MakeArray(keys), mapped));
    ForDamagedBytes(bytes, 500, [&](const std::string& damaged) {
      CHndl<CGGL2Dictionary> dictionary;
      if (!Try([&] {
            dictionary = Load(mapped ? MappedComponent(damaged) : CompressedComponent(damaged));
          })) {
        return;
      }
      uint32_t id;
      const Key key = {5, 23, 117};
      Try([&] { dictionary->Lookup(key.data(), &id); });
      for (const Key& wanted : {Key{5, 23, 117}, {5, kNoId, 117}, {kNoId, kNoId, kNoId}}) {
        // Damaged counts must not make the answer grow out of proportion to the bytes.
        Try([&] { ASSERT_LE(Find(*dictionary, wanted).size(), damaged.size() * 100); });
      }
    });
  }
}

TEST(L2Dictionary, RefusesArraysThatNoKeysHave) {
  // The empty array lacks even the number of components. The last one claims four first
  // components, which would need 2 + 4 words, but has 5 words in all.
  const Ids unsound[] = {{},
                         {1, 1, 3, 0, 0},   // one component
                         {2, 4, 4, 4, 4}};  // shorter than its root
  for (const Ids& array : unsound) EXPECT_THROW(Make(array, true), CException);
  // More components than the header has fields: callers would give shorter keys.
  const Ids header = MakeHeader(2);
  std::string bytes(reinterpret_cast<const char*>(header.data()), header.size() * 4);
  // The array is the one accepted above under a header with three fields, so only the disagreement
  // can be the reason to refuse it.
  EXPECT_THROW(Load(MappedComponent(bytes + NumberBytes(3, 1, 3, 0))), CException);

  // Nodes that lead in a circle, or from many parents to one.
  for (const Ids& array : {Ids{4, 1, 3, 1, 6, 3, 1, 6, 3}, {3, 3, 5, 5, 5, 1, 4, 8, 0, 1, 6}}) {
    EXPECT_THROW(Find(*Make(array, true), Key(array[0], kNoId)), CException);
  }
}

}  // namespace

}  // namespace Vrel
