/*
 * Builds a one-key relationship from lists of ids, lets a collector read the groups of that key,
 * and compares the ids of the labels that come back. Relationship writes and loads the bytes, Row
 * makes the filter that ranks groups by distance, and Labels turns ids into texts. Collect runs
 * one search with whatever limit, terms and filter the test has left in the shared collector, so
 * settings last from one call to the next within a test.
 */
#include "index/structures/relationship/label_collector.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "index/structures/component_fixture.h"
#include "index/structures/relationship/gg_l2_relationship.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Ids = std::vector<uint32_t>;

// Ends a list when set on one of its words; on the word of the key it says that the groups share
// one member.
constexpr uint32_t kMark = 0x80000000;
constexpr GeoPoint kCentre = {48.2, 16.37};

// One key whose groups are cells with these members, or all have the same one.
CHndl<CGGL2Relationship> Relationship(const std::vector<Ids>& groups, bool has_common_member) {
  // Group words come first, then a word for each group, then the longer lists. With groups {6},
  // {5}, {0}, {1, 9}, {2, 3, 4}, words 5 to 7 are marked ids, and words 8 and 9 hold 10 and 12,
  // where 1 and 2 stand. No group may be empty, as its last member takes the mark.
  Ids words, members;
  if (has_common_member) words.push_back(groups[0][0]);
  for (uint32_t i = 0; i < groups.size(); ++i) words.push_back(i);
  words.back() |= kMark;
  if (!has_common_member) {
    for (const Ids& ids : groups) {
      if (ids.size() == 1) {
        words.push_back(ids[0] | kMark);
      } else {
        words.push_back(static_cast<uint32_t>(2 * groups.size() + members.size()));
        members.insert(members.end(), ids.begin(), ids.end());
        members.back() |= kMark;
      }
    }
    words.insert(words.end(), members.begin(), members.end());
  }
  // The words begin at byte 36, behind 24 bytes of head, the 8-byte start of the list and the word
  // of the key.
  const uint64_t start = 24 + 8 + 4;
  std::string bytes = NumberBytes(0x00010000) + NumberBytes(start + words.size() * 4, uint64_t{1}) +
                      NumberBytes(1) + NumberBytes(start) +
                      NumberBytes(has_common_member ? kMark : 0);
  for (uint32_t word : words) bytes += NumberBytes(word);
  auto relationship = MakeEngineObject<CGGL2Relationship>();
  relationship->Load(MappedComponent(bytes));
  return relationship;
}

// Cell 4 has the location, or there is none; cells 3 to 0 are ever farther east.
ProximityFilter Row(bool has_location) {
  ProximityFilter filter;
  for (int i = 0; i < 5; ++i) {
    String cell;
    EXPECT_TRUE(GeohashEncode({kCentre.latitude, kCentre.longitude + (4 - i) * 0.15}, 5, &cell));
    filter.AddCell(cell);
  }
  filter.Attach({}, {}, {});
  EXPECT_EQ(filter.Setup(nullptr, has_location ? &kCentre : nullptr, 50000), has_location);
  return filter;
}

// Labels that are their numbers in words; 9 has none.
class Labels final : public Component<CGGAddressLabelsCollectionI> {
 public:
  bool GetLabelText(uint32_t text, String* out) override {
    constexpr const char16_t* kTexts[] = {u"zero", u"one", u"two",   u"three", u"four",
                                          u"five", u"six", u"seven", u"eight"};
    if (text >= std::size(kTexts)) return false;
    *out = kTexts[text];
    return true;
  }
  bool GetItems(uint32_t, std::vector<SLabelItem>*) override { return false; }
  bool GetLabelSummary(uint32_t, uint32_t*, std::vector<uint16_t>*) override { return false; }
  bool GetPairs(uint32_t, std::vector<uint64_t>*) override { return false; }
  uint32_t GetTextCount() override { return 9; }
  bool SupportsHouseNumbers() override { return false; }
  bool SupportsPostalCodes() override { return false; }
  bool SupportsGeohashKeys() override { return false; }
  uint32_t GetLabelCount() override { return 0; }
};

struct LabelFixture : testing::Test {
  LabelFixture() {
    collector.labels = MakeEngineObject<Labels>();
    collector.normalize = [](String* text) {
      // Enough for labels of small letters alone. Terms are not changed, so the tests write them
      // in capitals.
      for (char16_t& unit : *text) unit = unit - u'a' + u'A';
    };
    collector.most_labels = 4;
  }
  Ids Collect(const std::vector<Ids>& groups, bool has_common_member = false) {
    // Starts with a hit that CollectList has to throw away.
    std::vector<LabelHit> hits(1);
    collector.CollectList(Relationship(groups, has_common_member)->GetGroups(0), &hits);
    Ids ids;
    for (const LabelHit& hit : hits) {
      String label;
      EXPECT_TRUE(collector.labels->GetLabelText(hit.id, &label));
      EXPECT_EQ(hit.label, label);
      ids.push_back(hit.id);
    }
    return ids;
  }
  LabelCollector collector;
};
using LabelCollectorTest = LabelFixture;

TEST_F(LabelCollectorTest, TakesTheNearestGroupsWhole) {
  const ProximityFilter filter = Row(true), idle = Row(false);
  const std::vector<Ids> groups = {{6}, {5}, {0}, {1, 9}, {2, 3, 4}};
  collector.proximity = &filter;
  // A group is not cut, so the nearest one passes the limit of one with its three labels.
  collector.most_labels = 1;
  EXPECT_THAT(Collect(groups), ElementsAre(2, 3, 4));
  // Three labels are below four, so the next group is taken too; its 9 has no text and yields
  // nothing.
  collector.most_labels = 4;
  EXPECT_THAT(Collect(groups), ElementsAre(2, 3, 4, 1));
  collector.most_labels = 50;
  EXPECT_THAT(Collect(groups), ElementsAre(2, 3, 4, 1, 0, 5, 6));
  EXPECT_THAT(Collect({{7}, {7}}, true), ElementsAre(7));
  // A filter without a location lets nothing through, unlike no filter at all.
  collector.proximity = &idle;
  EXPECT_THAT(Collect(groups), IsEmpty());
}

TEST_F(LabelCollectorTest, FindsTheFirstTerm) {
  const std::vector<Ids> groups = {{0, 1}, {2, 3}, {4, 5}, {6, 7, 8}};
  EXPECT_THAT(Collect(groups), ElementsAre(0, 1, 2, 3));
  // A lone one-letter term has to begin the label: T finds two and three but not eight. With a
  // second term or with three letters the first is found anywhere, as EVE in SEVEN. For E and X
  // the limit of four is reached before seven and eight, and none of the labels taken has an X.
  const struct {
    std::vector<String> terms;
    Ids ids;
  } rows[] = {{{u"T"}, {2, 3}},
              {{u"E"}, {8}},
              {{u"E", u"X"}, {0, 1, 3, 5}},
              {{u"EVE"}, {7}},
              {{u"one"}, {}}};
  for (const auto& row : rows) {
    collector.terms = row.terms;
    EXPECT_EQ(Collect(groups), row.ids) << row.terms.size();
  }
  collector.terms = rows[0].terms;
  EXPECT_THAT(Collect({{4}, {4}}, true), IsEmpty());
  // There is no key 1, and the old hit has to go nevertheless.
  std::vector<LabelHit> hits(1);
  collector.CollectList(Relationship({{4}}, false)->GetGroups(1), &hits);
  EXPECT_THAT(hits, IsEmpty());
}

}  // namespace

}  // namespace Vrel
