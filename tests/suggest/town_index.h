// A small suggestions index in a folder of its own, written from its display labels.
//
//   TownIndex town;
//   town.labels = {{.text = u"Main St, Ulm", .places = {{48.4, 9.99}}, .house_number = 0}};
//   town.Write();
//   CGGCompleter engine;
//   engine.Init({.path = town.Path(), .config_name = u"Town"}, {});
#ifndef TESTS_SUGGEST_TOWN_INDEX_H_
#define TESTS_SUGGEST_TOWN_INDEX_H_

#include <map>
#include <set>

#include "build/index_generator.h"
#include "definitions.h"
#include "index/search/component_files.h"
#include "index/structures/dictionary/gg_hashed_dictionary.h"
#include "index/structures/proximity/geohash.h"
#include "index/structures/shape/shape_fixture.h"
#include "index/writers/suggestion_files.h"
#include "interfaces/index/structures/gg_search_result.h"
#include "storage/container_fixture.h"
#include "temp_folder.h"

namespace Vrel {

// How American addresses and places are written.
inline constexpr std::u16string_view kTownGrammar =
    u"<section desc='Street mapping'><def name='ST'><alt>STREET</alt><alt>STR</alt></def>"
    u"<def name='RD'><alt>ROAD</alt></def><def name='AVE'><alt>AVENUE</alt></def></section>"
    u"<section desc='Street prefixes'><def name='N'><alt>NORTH</alt></def>"
    u"<def name='S'><alt>SOUTH</alt></def></section>"
    u"<section desc='Postal code formats'><alt>99999</alt></section>"
    u"<section desc='Country names'><def name='USA'><alt>United States</alt></def>"
    u"<def name='CHE'><alt>Switzerland</alt></def></section>"
    u"<section desc='State names'><def name='ME'><alt>Maine</alt></def>"
    u"<def name='OR'><alt>Oregon</alt></def></section>"
    u"<section desc='City aliases'><def name='BIGTOWN'><alt>SPRINGFIELD</alt></def></section>"
    u"<ordinals><suffices ref='1' list='ST'/><suffices ref='2' list='ND'/></ordinals>";

// It maps the full stop to a comma, and folds what has an accent.
inline constexpr std::u16string_view kTownSpelling =
    u"<spelling><character_equivalency_table name='suggest'>"
    u"<entry type='group' from='.' to=','/><entry type='group' from='ü' to='u'/>"
    u"<entry type='group' from='Ü' to='U'/></character_equivalency_table></spelling>";

// One display label and what the files say about it. Its number is its position in
// TownIndex::labels, and related refers to labels by these numbers. By default it has no place,
// rank, house number or type.
struct TownLabel {
  String text;
  std::vector<GeoPoint> places = {};  // of its records
  uint32_t rank = kNoId;
  uint16_t house_number = 0xFFFF;  // where it goes
  String postal_code = {};         // a part of the text
  // A position in TownIndex::types. The default matches none of them, so WriteTypes passes the
  // label by.
  uint16_t type = 0xFFFF;
  std::vector<uint32_t> related = {};  // other labels; with the top bit the main one
  String country = {};                 // its code
};

// Fill the public fields, then call Write; later changes take effect with the next Write. Write
// first derives search_labels, and the position of an entry in that map is the number of the
// search label throughout the files. WriteCells leaves cell_ids_ for WriteTypes, and the relations
// built from pairs of numbers share pairs_. WriteCollection has to come after Write, which empties
// the folder.
class TownIndex {
 public:
  std::vector<TownLabel> labels;
  bool has_addresses = true;             // house numbers and postal codes in place of ranks
  // Has no effect without has_addresses.
  bool has_codes = true;                 // among them
  String grammar{kTownGrammar}, others;  // of the definition
  String categories;                     // that it supports
  StringArray types;                     // ascending; without any there are no places of a type

  const TempFolder& folder() const { return folder_; }
  String Path() const { return ToWide(folder_.Native()); }
  String Definition() const {
    return others + u"<grammar>" + String(kTownSpelling) + grammar + u"</grammar>";
  }

  void Write();
  // A list of names to search for, beside its dictionary.
  void WriteCollection(const char16_t* name, const std::map<String, uint32_t>& ranks) const;
  std::map<String, std::vector<uint32_t>> search_labels;  // from its text to display labels

 private:
  using Ids = std::set<uint32_t>;

  // A set hands over its words in ascending order, and the callers take the position of a word
  // there as its number in the dictionary. Without keys no dictionary is written.
  template <class Keys>
  void WriteWords(const char16_t* name, const Keys& keys) const {
    if (keys.empty()) return;
    StoreFieldDictionary(StringArray(keys.begin(), keys.end()), name, Path() + u"/");
  }
  // Flattens the lists into pairs, ascending by key and then by id: {2, 5}, {}, {0} become (0, 2),
  // (0, 5), (2, 0). An empty list leaves no pair. Each call fills the same array, so the result
  // has to be used before the next call.
  CTmpFileArray<UIntPair>& Pairs(const std::vector<Ids>& ids) {
    pairs_.Create(folder_ / u"pairs.tmp");
    for (uint32_t key = 0; key < ids.size(); ++key) {
      for (const uint32_t id : ids[key]) pairs_.Append({key, id});
    }
    return pairs_;
  }
  void WriteKeys(const CIndexGenerator& words);
  void WriteCells();
  void WriteCountries();
  void WriteLabels();
  void WriteTypes() const;

  std::map<String, uint32_t> cell_ids_;
  TempFolder folder_;
  // Declared after folder_ and so destroyed before it, since pairs.tmp lies in that folder.
  CTmpFileArray<UIntPair> pairs_;
};

// A 32-bit count of UTF-16 units, then the units without a terminator. An empty text is the count
// alone.
inline std::string TextBytes(const String& text) {
  std::string bytes = NumberBytes(static_cast<uint32_t>(text.size()));
  for (const char16_t unit : text) bytes += NumberBytes(unit);
  return bytes;
}

// Pads with zero bytes to a multiple of four: 13 bytes become 16, and 16 stay 16.
inline std::string FillWords(std::string bytes) {
  bytes.resize((bytes.size() + 3) / 4 * 4);
  return bytes;
}

inline void TownIndex::Write() {
  // Whoever has the old files open goes on with them.
  for (const auto& entry : std::filesystem::directory_iterator(folder_.Native())) {
    std::filesystem::remove(entry.path());
  }
  CIndexGenerator words;
  // ASSERT_EQ returns from the function it stands in, so Write and the helpers that assert have to
  // return void.
  ASSERT_EQ(S_OK, words.SetConfigurableInternals(MakeDefinition(Definition()).Get(), u"", true));
  search_labels.clear();
  std::set<String> all_words;
  for (uint32_t i = 0; i < labels.size(); ++i) {
    const StringArray parts = words.GetSearchWords(labels[i].text);
    all_words.insert(parts.begin(), parts.end());
    // Display labels with the same search words share one search label, which lists their numbers
    // in ascending order.
    search_labels[JoinWords(parts)].push_back(i);
  }
  // The set sorts its texts as the map does, so an address has the same number in the dictionary
  // as the writers get by counting through search_labels.
  std::set<String> addresses;
  for (const auto& entry : search_labels) addresses.insert(entry.first);
  WriteWords(u"Addresses", addresses);
  WriteWords(u"all_words", all_words);
  WriteWords(u"aliases", words.GetStreetTypeWords());
  WriteWords(u"stAliases", words.GetRegionNames());
  WriteWords(u"StreetSplitters", words.GetStreetSplitters());
  WriteKeys(words);
  WriteCells();
  WriteLabels();
  // This looks up cells in cell_ids_, so WriteCells has to run before it.
  if (!types.empty()) WriteTypes();
  // Only the first label is asked, so either all labels have a country or none.
  if (!labels.empty() && !labels[0].country.empty()) WriteCountries();
  WriteBytes(folder_ / u"LocsInfo.dat", FillWords(NumberBytes(kComponentVersion, uint32_t{1}) +
                                                  TextBytes(u"Town") + TextBytes(u"")));
  WriteBytes(folder_ / u"Town.loc.xml",
             ToUtf8(u"<locators><locator><plugins/>" + Definition() + u"</locator></locators>"));
}

inline void TownIndex::WriteKeys(const CIndexGenerator& words) {
  // Texts with equal hashes share one key, and the set keeps a label from being listed twice under
  // it.
  std::map<uint64_t, Ids> keys;
  uint32_t label = 0;
  for (const auto& entry : search_labels) {
    for (const auto& [text, count] : words.ExpandEntryLists(SplitWords(entry.first, u" "))) {
      if (count > 1 || text.size() > 1) keys[HashText(text)].insert(label);
    }
    ++label;
  }
  CTmpFileArray<uint64_t> hashes;
  hashes.Create(folder_ / u"keys.tmp");
  std::vector<Ids> ids;
  // The map yields its hashes in ascending order and both lists grow together, so the position of
  // a hash is the key under which Pairs puts its labels.
  for (const auto& [hash, of_key] : keys) {
    hashes.Append(hash);
    ids.push_back(of_key);
  }
  StoreSearchKeys(hashes, Path() + u"/");
  BuildKeyToAddresses(Pairs(ids), Path() + u"/");
}

// Relates cells and search labels in both directions. A search label belongs to the cells of all
// places of its display labels, once per cell however many places fall into it.
inline void TownIndex::WriteCells() {
  std::map<String, Ids> cells;
  std::vector<Ids> of_labels;
  for (const auto& entry : search_labels) {
    const auto label = static_cast<uint32_t>(of_labels.size());
    of_labels.emplace_back();
    bool is_somewhere = false;
    for (const uint32_t shown : entry.second) {
      for (const GeoPoint& place : labels[shown].places) {
        String cell;
        ASSERT_TRUE(GeohashEncode(place, 5, &cell));
        cells[cell].insert(label);
        is_somewhere = true;
      }
    }
    // A label without a place still goes into a cell, so each search label has at least one in
    // AddressesToSpatial.
    if (!is_somewhere) cells[u""].insert(label);
  }
  std::set<String> names;
  std::vector<Ids> of_cells;
  cell_ids_.clear();
  for (const auto& [cell, ids] : cells) {
    // The cells come in ascending order, so the size of names before the insert is the number of
    // this cell: 0 for the first, 1 for the second. Inserting earlier would shift the numbers by
    // one.
    for (const uint32_t label : ids) of_labels[label].insert(static_cast<uint32_t>(names.size()));
    cell_ids_[cell] = static_cast<uint32_t>(names.size());
    names.insert(cell);
    of_cells.push_back(ids);
  }
  WriteWords(u"quadrants", names);
  BuildFlatRelationship(Pairs(of_cells), Path() + u"/", u"SpatialToAddresses");
  BuildFlatRelationship(Pairs(of_labels), Path() + u"/", u"AddressesToSpatial");
}

// By which suggestions are filtered: the codes, and those of each search label. All labels need one.
inline void TownIndex::WriteCountries() {
  std::set<String> codes;
  for (const TownLabel& label : labels) codes.insert(label.country);
  WriteWords(u"countryCodes", codes);
  std::vector<Ids> of_labels;
  for (const auto& entry : search_labels) {
    Ids& ids = of_labels.emplace_back();
    for (const uint32_t shown : entry.second) {
      // The position in the sorted set is the number in the countryCodes dictionary: with CHE and
      // USA, USA is 1.
      ids.insert(
          static_cast<uint32_t>(std::distance(codes.begin(), codes.find(labels[shown].country))));
    }
  }
  BuildFlatRelationship(Pairs(of_labels), Path() + u"/", u"AddressesToCountryCodes");
}

// Places are numbered in one run over all labels: place k is shape k and record 1000 + k. Labels
// with 2, 0 and 1 places start at 0, 2 and 2, so the third has record 1002. LabelsToRecords and
// Labels.lfo have to agree on these numbers.
inline void TownIndex::WriteLabels() {
  constexpr uint32_t kRankTypePairs = 7, kLabelCode = 16, kHouses = 0x20, kCodes = 0xC0, kIds = 256,
                     kGeohashKeys = 512;
  CFileStringStorage texts;
  texts.Create(folder_ / u"texts.tmp");
  ShapeFixture shapes;
  std::vector<uint32_t> first_record;
  std::vector<Ids> records;
  for (const TownLabel& label : labels) {
    texts.Append(label.text);
    first_record.push_back(static_cast<uint32_t>(shapes.shapes.size()));
    records.emplace_back();
    for (const GeoPoint& place : label.places) {
      // The shape is added only after this, so the size is still its own number.
      records.back().insert(1000 + static_cast<uint32_t>(shapes.shapes.size()));
      // A shape takes x before y, thus longitude first, while a GeoPoint begins with the latitude.
      shapes.Add({{{place.longitude, place.latitude}}});
    }
  }
  BuildFlatRelationship(Pairs(records), Path() + u"/", u"LabelsToRecords");
  BuildAddressLabels(texts, Path() + u"/");
  WriteBytes(folder_ / u"0.shs", shapes.CompressedBytes());

  // The flags tell which fields each label has, so they must match the conditions in the loop
  // below. The fixed ones make 791; house numbers raise that to 823, and postal codes to 1015.
  std::string bytes =
      NumberBytes(uint32_t{0x00010002},
                  kRankTypePairs | kLabelCode | kIds | kGeohashKeys |
                      (has_addresses ? kHouses : 0) | (has_addresses && has_codes ? kCodes : 0),
                  static_cast<uint32_t>(search_labels.size()));
  for (const auto& entry : search_labels) {
    bytes += NumberBytes(uint16_t{0}, static_cast<uint32_t>(entry.second.size()));
    for (const uint32_t shown : entry.second) {
      const TownLabel& label = labels[shown];
      bytes += NumberBytes(shown, static_cast<uint32_t>(label.related.size()));
      for (const uint32_t id : label.related) bytes += NumberBytes(id);
      bytes += NumberBytes(label.rank, uint32_t{label.type});
      if (has_addresses) bytes += NumberBytes(label.house_number);
      if (has_addresses && has_codes) {
        // The last occurrence counts: for 12345 in "12345 Main St, ME 12345" position 18 and
        // length 5 are written. A code that is not in the text also ends up as 0xFFFF, because the
        // cast keeps the low 16 bits of npos.
        const size_t code =
            label.postal_code.empty() ? 0xFFFF : label.text.rfind(label.postal_code);
        bytes += NumberBytes(static_cast<uint16_t>(code),
                             static_cast<uint16_t>(label.postal_code.size()));
      }
      bytes += NumberBytes(static_cast<uint32_t>(label.places.size()));
      for (uint32_t i = 0; i < label.places.size(); ++i) {
        bytes += NumberBytes(1000 + first_record[shown] + i, first_record[shown] + i);
      }
    }
  }
  // The 16-bit fields are packed without gaps, so only the whole file is padded, not each label.
  WriteBytes(folder_ / u"Labels.lfo", FillWords(bytes));
}

// From each type through its cells to the labels, and from each label to where it stands. Every
// type needs a place, every label a search label of its own.
inline void TownIndex::WriteTypes() const {
  // Set on the last number of a list, as the lists carry no count.
  constexpr uint32_t kLast = 0x80000000;
  WriteWords(u"Types", types);
  std::string entries, lists;
  for (uint32_t type = 0; type < types.size(); ++type) {
    std::map<uint32_t, Ids> cells;
    for (uint32_t label = 0; label < labels.size(); ++label) {
      if (labels[label].type != type) continue;
      for (const GeoPoint& place : labels[label].places) {
        String cell;
        // WriteCells has encoded the same places to the same length, so the cell is known. With
        // another length here, at would throw.
        GeohashEncode(place, 5, &cell);
        cells[cell_ids_.at(cell)].insert(label);
      }
    }
    // Where the block of this type begins, counted in 32-bit numbers from the start of all lists.
    entries += NumberBytes(static_cast<uint32_t>(lists.size() / 4));
    std::string groups, places, members;
    for (const auto& [cell, ids] : cells) {
      groups += NumberBytes(cell | (cell == cells.rbegin()->first ? kLast : 0));
      // Where the labels of this cell begin, counted from the start of the block, behind one
      // number per cell in groups and one in places. Two cells with 3 and 1 labels get 4 and 7. It
      // has to be taken before the labels are added.
      places += NumberBytes(static_cast<uint32_t>(2 * cells.size() + members.size() / 4));
      for (const uint32_t id : ids) members += NumberBytes(id | (id == *ids.rbegin() ? kLast : 0));
    }
    lists += groups + places + members;
  }
  // A byte offset: the header takes 32 bytes and each type 4 more, so with two types the lists
  // start at 40.
  const uint64_t count = types.size(), start = 32 + entries.size();
  WriteBytes(folder_ / u"TypesToGeohashedShowLabels.l2rel",
             NumberBytes(kComponentVersion) + NumberBytes(start + lists.size(), count) +
                 NumberBytes(uint32_t{1000}) + NumberBytes(start) + entries + lists);

  std::string pairs = NumberBytes(kComponentVersion, static_cast<uint32_t>(labels.size()));
  // Turns search_labels round: for each display label the number of its search label.
  std::vector<uint32_t> search_label(labels.size());
  uint32_t number = 0;
  for (const auto& entry : search_labels) {
    for (const uint32_t label : entry.second) search_label[label] = number;
    ++number;
  }
  // A display label has just one search label, so its list ends with the first number.
  for (const uint32_t label : search_label) pairs += NumberBytes(label | kLast, uint32_t{0});
  WriteBytes(folder_ / u"Labels.pairel", pairs);
}

inline void TownIndex::WriteCollection(const char16_t* name,
                                       const std::map<String, uint32_t>& ranks) const {
  std::set<String> words;
  std::string bytes = NumberBytes(kComponentVersion, static_cast<uint32_t>(ranks.size()));
  for (const auto& [text, rank] : ranks) {
    String word = text;
    MakeUpper(&word);
    words.insert(word);
    bytes += TextBytes(text) + NumberBytes(rank);
  }
  WriteWords(name, words);
  WriteBytes(folder_ / (String(name) + u".labels"), FillWords(bytes));
}

}  // namespace Vrel

#endif  // TESTS_SUGGEST_TOWN_INDEX_H_
