// An opened suggestions index: everything that a search of suggestions reads.
//
//   SuggestionsIndex index;
//   index.strategy = strategy;
//   index.Load(manager, files, reference, {}, timer);
//
// Its numbers meet in the search labels: the word id of a label in `addresses` is its label number
// in `labels`, the key of the relationships and the index into `ranks` and `types_of_records`.
//
// Files beside the components (LocsInfo.dat, Categories.labels, Business.labels):
//
//   uint32 version, uint32 number of entries
//   for each entry of LocsInfo.dat   two texts: source, source inside it
//   for each entry of the others     a text, uint32 rank
//   a text is uint32 number of units, uint16 units
#ifndef SUGGEST_SUGGESTIONS_INDEX_H_
#define SUGGEST_SUGGESTIONS_INDEX_H_

#include <cstdint>
#include <utility>
#include <vector>

#include "index/structures/proximity/proximity_filter.h"
#include "interfaces/index/search/gg_data_manager.h"
#include "interfaces/storage/index-files/simple_file_factory.h"
#include "storage/streams/stream_array.h"
#include "suggest/stage_timer.h"

namespace Vrel {

// Names to search for: categories or businesses. Entry i belongs to word i of the dictionary.
struct NamedCollection {
  struct Entry {
    String name;
    uint32_t rank = kNoId;
  };
  CHndl<CGGDictionaryI> dictionary;
  std::vector<Entry> entries;
  uint32_t default_rank = kNoId;  // no entry counts as less important

  bool IsEmpty() const { return !dictionary || entries.empty(); }
};

struct SuggestionsIndex {
  // As configured; kNoId: not at all. They are scaled into the range of the labels' ranks.
  struct DefaultRanks {
    uint32_t categories = kNoId;
    uint32_t businesses = kNoId;
  };

  // Set before loading. Who asks for words accepts what it accepts.
  CHndl<CGGSearchStrategyI> strategy;

  // Throws std::runtime_error or CException when something that a search needs is missing or
  // damaged. What is optional then stays empty. A null reference: shapes are in degrees.
  void Load(const CHndl<CGGDataManagerI>& manager, const CHndl<CSimpleFileFactoryI>& files,
            ISpatialReference* reference, const DefaultRanks& ranks, const StageTimer& log);

  // The words of a dictionary that the text is, or that begin with it when it is not complete. None
  // when the index lacks the dictionary.
  StringArray FindWords(const CHndl<CGGDictionaryI>& dictionary, const String& text,
                        bool is_complete, uint32_t most) const;
  // The number of the first word that is the text or goes on after a blank; kNoId without one.
  uint32_t FindWord(const CHndl<CGGDictionaryI>& dictionary, const String& text) const;

  CHndl<CGGDictionaryI> addresses;  // the search labels
  CHndl<CGGDictionaryI> words;      // of them
  CHndl<CGGDictionaryI> aliases, street_aliases, street_splitters;
  CHndl<CGGDictionaryI> types, types_ext;
  NamedCollection categories, businesses;
  CHndl<CGGHashedDictionaryI> search_keys;      // one or two words that occur in a label
  CHndl<CGGRelationshipI> records_of_keys;      // from there to the search labels
  CHndl<CFlatRelationshipI> records_of_cells;   // from cells to search labels
  CHndl<CGGL2RelationshipI> labels_of_types;    // from types through cells to display labels
  CHndl<CGGAddressLabelsCollectionI> labels;    // from search labels to display labels
  CHndl<CFlatRelationshipI> records_of_labels;  // from display labels to the locator's own records

  ProximityFilter proximity;
  bool has_proximity = false;
  RecordIdFilter countries;

  // What the display labels can hold.
  bool has_house_numbers = false;
  bool has_postal_codes = false;
  bool has_geohash_keys = false;

  StreamArray<uint32_t> ranks;       // the best one of each search label; empty without ranks
  StreamCellArray types_of_records;  // ascending
  bool uses_ranks = false;           // they decide what is found: labels are places, not addresses
  bool ranks_differ = false;
  uint32_t rank_scale = 1;
  uint32_t top_rank = kNoId;  // from here on a rank is nothing special

  // Locators that the index was made of; a label item tells which one.
  std::vector<std::pair<String, String>> locators;

 private:
  void LoadDictionaries(CGGDataManagerI& manager, CHndl<CGGDictionaryI>* cells,
                        const StageTimer& log);
  void LoadFilters(CGGDataManagerI& manager, const CHndl<CGGDictionaryI>& cells,
                   ISpatialReference* reference, const StageTimer& log);
  void LoadLabels(CGGDataManagerI& manager, const CHndl<CSimpleFileFactoryI>& files,
                  const DefaultRanks& defaults, const StageTimer& log);
  void LoadRanks(const CHndl<CSimpleFileFactoryI>& files);
  void ScaleRanks(const DefaultRanks& defaults);
};

// A rank within the range of those of an index: 10 times as high until it is not below the smallest
// one, then a tenth until it is not above the largest. 0 counts as the smallest.
uint32_t ScaleDefaultRank(uint32_t rank, uint32_t smallest, uint32_t largest);

// Opens the index in a folder, or in a container file. All who open one path share what is in
// memory; after the index has changed it is read anew. False when it cannot be read.
struct SuggestionsPath {
  String path;
  bool is_container = false;
  bool managed_dictionaries = false;  // as in IndexOptions
};
bool OpenSuggestionsIndex(const SuggestionsPath& path, CHndl<CSimpleFileFactoryI>* files,
                          CHndl<CGGDataManagerI>* manager);

}  // namespace Vrel

#endif  // SUGGEST_SUGGESTIONS_INDEX_H_
