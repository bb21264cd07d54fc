/*
 * Checks the files that lead from keys to record ids and from compound keys to their numbers, once
 * word by word and once through the classes that read them. Two helpers pass pairs or keys to the
 * writers, which store into the files of an Output. The tests then read the raw words there or
 * load the component and ask it. Random data comes from generators with a fixed seed, so a run can
 * be repeated.
 */
#include <gmock/gmock.h>

#include <map>
#include <random>
#include <set>

#include "index/build_output.h"
#include "index/search/component_files.h"
#include "index/structures/relationship/gg_l2_dictionary.h"
#include "index/structures/relationship/gg_relationship.h"
#include "index/writers/l2_dictionary_file.h"
#include "index/writers/relationship_file.h"
#include "storage/container_fixture.h"
#include "storage/streams/component_stream.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using Numbers = std::vector<uint32_t>;

// A builder that is never initialised with a source: the writers get by with its files and a
// folder for scratch.
struct Output : BuildOutput {
  Output() {
    build.files = files;
    build.folder = ToWide(folder.Native());
  }

  template <class T, class... Options>
  CHndl<T> Load(const String& name, Options... options) const {
    auto component = MakeEngineObject<T>();
    component->Load(CreateIndexComponentStream(name, 4096, files.Get()), options...);
    return component;
  }

  CGGIdxBuilder build;
};

// ---- Relationships -----------------------------------------------------------------------------

void StoreIds(const Output& output, const std::vector<UIntPair>& pairs, uint32_t key_count) {
  IdLists ids(output.build.ScratchPath(u"ids"));
  for (const auto& [key, id] : pairs) ids.Add(key, id);
  // Sorting here lets callers pass the pairs in any order.
  ids.Sort(output.build.tracker, 0);
  StoreRelationship(output.build, u"7.rel", {7}, ids, key_count, 0);
}

TEST(RelationshipFile, FoldsNeighboursAndGivesEachKeyAPlace) {
  // Behind the header stand the key count, the place of each list in words from that count, and
  // the lists, each led by its length. In the first case the list of key 0 starts at word 3 and
  // has 5 words: 0xFFFFFFFF, 5, 3 for the run 5 to 7, 0x80000009 for the pair 9 and 10, then 12
  // alone. A key without ids has only the length 0.
  const std::tuple<std::vector<UIntPair>, uint32_t, Numbers> cases[] = {
      {{{0, 12}, {0, 9}, {0, 10}, {0, 5}, {1, 0}, {0, 6}, {0, 7}},
       2,
       {2, 3, 9, 5, 0xFFFFFFFF, 5, 3, 0x80000009, 12, 1, 0}},
      {{{1, 3}, {3, 4}}, 5, {5, 6, 7, 9, 10, 12, 0, 1, 3, 0, 1, 4, 0}},
      {{{0, 0x7FFFFFFE}, {0, 0x7FFFFFFF}}, 1, {1, 2, 1, 0xFFFFFFFE}},
      {{}, 0, {0}}};
  for (const auto& [pairs, key_count, values] : cases) {
    Output output;
    StoreIds(output, pairs, key_count);
    EXPECT_EQ(output.storage->files["7.rel"].substr(0, 12), NumberBytes(0x00010000, 1, 7));
    EXPECT_EQ(ReadValues<uint32_t>(output.files, u"7.rel", 12), values);
  }
  EXPECT_THROW(StoreIds(Output(), {{0, 1}, {2, 1}}, 2), CNotSupportedException);
  // The top bit marks a pair, so ids end at 0x7FFFFFFF. This pair would otherwise be written as
  // 0xFFFFFFFF, which marks a run.
  EXPECT_THROW(StoreIds(Output(), {{0, 0x7FFFFFFF}, {0, 0x80000000}}, 1), CNotSupportedException);
}

TEST(RelationshipFile, HoldsWhatWasAddedInAnyOrder) {
  std::mt19937 random(1);
  std::map<uint32_t, std::set<uint32_t>> expected;
  std::vector<UIntPair> pairs;
  for (uint32_t id = 0; id < 20000; ++id) {
    // Three quarters of the ids scatter over the even keys, the rest go to one key per hundred,
    // which makes neighbours. Odd keys stay empty.
    const uint32_t key = random() % 4 ? random() % 700 * 2 : id / 100 * 2;
    if (expected[key].insert(id).second) pairs.push_back({key, id});
  }
  std::shuffle(pairs.begin(), pairs.begin() + 10000, random);

  Output output;
  StoreIds(output, pairs, 1400);
  const auto relationship = output.Load<CGGRelationship>(u"7.rel");
  ASSERT_EQ(relationship->GetKeyCount(), 1400);
  for (uint32_t key = 0; key < 1400; ++key) {
    const CHndl<CGGSearchResultI> ids = relationship->GetIds(key);
    std::vector<uint32_t> read;
    for (uint32_t id; ids->Next(&id);) read.push_back(id);
    ASSERT_EQ(read, Numbers(expected[key].begin(), expected[key].end())) << key;
  }
}

// ---- Compound keys -----------------------------------------------------------------------------

void StoreKeys(const Output& output, const std::vector<Numbers>& keys,
               const std::vector<uint32_t>& fields, uint32_t first_key_count) {
  CTmpFileRecordArray array;
  array.Create(output.build.ScratchPath(u"keys"), static_cast<uint32_t>(fields.size()));
  for (const Numbers& key : keys) array.Append(key.data());
  StoreL2Dictionary(output.build, u"keys.l2d", fields, array, first_key_count, 0);
}

TEST(L2DictionaryFile, GivesEachFirstKeyANode) {
  // The tree holds the width, the number of first keys and the place of a node for each. A node of
  // the last level holds the number of its first key, a count and the values: in the first case
  // the node at word 4 is 0, 2, 5, 7 and the one at word 8 is 2, 1, 5. Nodes above the last level
  // have no such number, but a place behind each value, as 1, 2, 8 in the third case. First keys
  // without entries still get a node with count 0.
  const std::tuple<std::vector<Numbers>, Numbers, uint32_t, Numbers> cases[] = {
      {{{0, 5}, {0, 7}, {1, 5}}, {3, 5}, 2, {2, 2, 4, 8, 0, 2, 5, 7, 2, 1, 5}},
      {{{0, 5}, {2, 5}}, {3, 5}, 4, {2, 4, 6, 9, 11, 14, 0, 1, 5, 1, 0, 1, 1, 5, 2, 0}},
      {{{1, 2, 3}}, {3, 5, 4}, 2, {3, 2, 4, 5, 0, 1, 2, 8, 0, 1, 3}},
      {{}, {3, 5}, 2, {2, 2, 4, 6, 0, 0, 0, 0}},
      {{}, {3, 5}, 0, {2, 0}}};
  for (const auto& [keys, fields, first_key_count, tree] : cases) {
    Output output;
    StoreKeys(output, keys, fields, first_key_count);
    const uint32_t count = static_cast<uint32_t>(keys.size());
    const uint32_t width = static_cast<uint32_t>(fields.size());
    EXPECT_EQ(output.storage->files["keys.l2d"].substr(0, 20),
              NumberBytes(0x00010000, count, width, fields[0], fields[1]));
    EXPECT_EQ(ReadValues<uint32_t>(output.files, u"keys.l2d", 12 + 4 * width), tree);
    EXPECT_EQ(output.Load<CGGL2Dictionary>(u"keys.l2d")->ResetEnumeration(), first_key_count);
  }
  // First key 2 is outside a count of 2, and a compound key needs at least two fields.
  EXPECT_THROW(StoreKeys(Output(), {{2, 0}}, {3, 5}, 2), CNotSupportedException);
  EXPECT_THROW(StoreKeys(Output(), {{0}}, {3}, 2), CNotSupportedException);
}

TEST(L2DictionaryFile, NumbersTheKeysInTheirOrder) {
  std::mt19937 random(1);
  for (const Numbers& fields : {Numbers{5, 3}, {5, 3, 4}, {5, 3, 4, 9}}) {
    std::set<Numbers> keys;
    for (int i = 0; i < 3000; ++i) {
      Numbers key;
      for (size_t field = 0; field < fields.size(); ++field) {
        key.push_back(static_cast<uint32_t>(random() % (field == 1 ? 300 : 30)));
      }
      keys.insert(key);
    }
    Output output;
    // The set hands the keys over sorted and without duplicates. First values end at 29, so the
    // nodes from 30 to 39 are empty.
    StoreKeys(output, {keys.begin(), keys.end()}, fields, 40);
    const auto dictionary = output.Load<CGGL2Dictionary>(u"keys.l2d");
    uint32_t number = 0;
    for (const Numbers& key : keys) {
      uint32_t id;
      ASSERT_TRUE(dictionary->Lookup(key.data(), &id));
      ASSERT_EQ(id, number++);
    }
    EXPECT_EQ(dictionary->GetHeaderWord(), keys.size());
  }
}

}  // namespace

}  // namespace Vrel
