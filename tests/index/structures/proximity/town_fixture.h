// Words at places around a town, for tests of what looks for them.
//
//   Town town({{At(0, 0)}, {At(0, 5), At(3, 0)}, {}});       // word 2 lies nowhere
//   town.filter.Setup(nullptr, &kCentre, 10000);
#ifndef TESTS_INDEX_STRUCTURES_PROXIMITY_TOWN_FIXTURE_H_
#define TESTS_INDEX_STRUCTURES_PROXIMITY_TOWN_FIXTURE_H_

#include <map>

#include "index/structures/component_fixture.h"
#include "index/structures/proximity/proximity_filter.h"
#include "index/structures/relationship/flat_relationship.h"
#include "index/structures/shape/shape_fixture.h"

namespace Vrel {

// Builds a proximity filter over a few words at chosen places and shortens the questions put to
// it. The constructor of Town sorts the places into geohash cells, derives the cells of each word
// and the words of each cell from that one map, and attaches both to `filter`. FlatRelationship
// turns such lists into a mapped component and loads it.
inline constexpr double kCell = 0.0439453125;  // degrees
inline constexpr GeoPoint kCentre = {48.2, 16.37};

// A geohash of 5 characters has 13 bits for the longitude and 12 for the latitude, so a cell
// measures 360 / 8192 = 180 / 4096 degrees both ways, and a step of one lands in the next cell.
inline GeoPoint At(int north, int east) {  // in cells from the centre
  return {kCentre.latitude + north * kCell, kCentre.longitude + east * kCell};
}

// Entries are byte offsets from the start of the component: 8 bytes of header, 4 for each entry,
// then the lists before. {{3}, {9, 4}} gives the entries 16 and 24, then 1, 3, 2, 9, 4.
inline CHndl<CFlatRelationship> FlatRelationship(const std::vector<std::vector<uint32_t>>& lists) {
  std::string entries, bytes;
  for (const std::vector<uint32_t>& ids : lists) {
    entries += NumberBytes(static_cast<uint32_t>(8 + lists.size() * 4 + bytes.size()));
    bytes += NumberBytes(static_cast<uint32_t>(ids.size()));
    for (uint32_t id : ids) bytes += NumberBytes(id);
  }
  auto relationship = MakeEngineObject<CFlatRelationship>();
  const auto count = static_cast<uint32_t>(lists.size());
  relationship->Load(MappedComponent(NumberBytes(0x00010000, count) + entries + bytes));
  return relationship;
}

// A filter over words at the given places. Words and cells without one are in a cell without name.
struct Town {
  explicit Town(const std::vector<std::vector<GeoPoint>>& words, const ShapeFixture& shapes = {}) {
    std::map<String, std::vector<uint32_t>> cells;
    for (uint32_t word = 0; word < words.size(); ++word) {
      // The empty name sorts first in the map, so this cell has number 0 if it exists.
      if (words[word].empty()) cells[u""].push_back(word);
      for (const GeoPoint& place : words[word]) {
        String cell;
        EXPECT_TRUE(GeohashEncode(place, 5, &cell));
        // Words come in rising order, so comparing with the last one is enough to list a word once
        // in a cell where it has several places.
        if (cells[cell].empty() || cells[cell].back() != word) cells[cell].push_back(word);
      }
    }
    std::vector<std::vector<uint32_t>> words_of_cells, cells_of_words(words.size());
    for (const auto& [cell, ids] : cells) {
      for (uint32_t word : ids) {
        // Must come before the push below: the size is still the number that this cell is about to
        // get.
        cells_of_words[word].push_back(static_cast<uint32_t>(words_of_cells.size()));
      }
      words_of_cells.push_back(ids);
      filter.AddCell(cell);
    }
    filter.Attach(FlatRelationship(cells_of_words), FlatRelationship(words_of_cells),
                  shapes.Load()[0]);
  }

  std::vector<uint32_t> Nearby(uint32_t first, uint32_t last,
                               const CategoryFilter& categories = {nullptr, nullptr}) {
    std::vector<NearbyWord> words;
    EXPECT_TRUE(filter.CollectNearbyIds(first, last, categories, &words));
    std::vector<uint32_t> ids;
    for (const NearbyWord& word : words) ids.push_back(word.id);
    return ids;
  }
  double Distance(uint32_t word) {
    double distance = 0;
    const bool is_known = filter.MinDistanceOfRecords(word, &distance);
    // A distance that is not known has to be reported twice, by false and by kNoDistance.
    EXPECT_EQ(is_known, distance != kNoDistance);
    return distance;
  }
  bool IsInExtent(uint32_t word) {
    double distance = 0;
    return filter.FilterRecords(word, &distance);
  }

  ProximityFilter filter;
};

}  // namespace Vrel

#endif  // TESTS_INDEX_STRUCTURES_PROXIMITY_TOWN_FIXTURE_H_
