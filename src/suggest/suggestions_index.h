// An opened suggestions index, with everything that a search for suggestions reads.
//
//   SuggestionsIndex index;
//   index.Load(manager, files, reference, {}, timer);
//
// A search label has the same number everywhere: it is the id of the word in `addresses`, the label
// in `labels`, the key in the relationships, and the index into `ranks` and `types_of_records`.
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

#include "index/search/gg_data_manager.h"
#include "index/structures/dictionary/alias_strategy.h"
#include "index/structures/proximity/proximity_filter.h"
#include "interfaces/storage/index-files/simple_file_factory.h"
#include "storage/streams/stream_array.h"
#include "suggest/house_numbers.h"
#include "suggest/stage_timer.h"

namespace Vrel {

// Names of categories or businesses that a user may search for. Entry i belongs to word i of the
// dictionary.
struct NamedCollection {
  struct Entry {
    String name;
    uint32_t rank = kNoId;
  };
  CHndl<CGGDictionaryI> dictionary;
  std::vector<Entry> entries;
  uint32_t default_rank = kNoId;  // replaces the rank of entries that are less important

  bool IsEmpty() const { return !dictionary || entries.empty(); }
};

struct SuggestionsIndex {
  // The configured ranks, kNoId where none is configured. Load scales them into the range of the
  // labels' ranks.
  struct DefaultRanks {
    uint32_t categories = kNoId;
    uint32_t businesses = kNoId;
  };

  // Words are looked up in any letter case.
  CHndl<CGGSearchStrategyI> strategy = MakeEngineObject<CAliasStrategy>();
  // Asked one after the other for the words that a typed one may become: `strategy` itself, then
  // those that forgive a typing error.
  std::vector<CHndl<CGGSearchStrategyI>> forgiving = {strategy};

  // Throws std::runtime_error when a part that every search needs is missing, and CException when any
  // part is damaged. Without a reference the shapes are in degrees.
  void Load(const CHndl<CGGDataManager>& manager, const CHndl<CSimpleFileFactoryI>& files,
            ISpatialReference* reference, const DefaultRanks& ranks, const StageTimer& log);

  // Returns the word that is the text or, when the text is not complete, all words that begin with
  // it. Returns none when the index lacks the dictionary.
  StringArray FindWords(const CHndl<CGGDictionaryI>& dictionary, const String& text,
                        bool is_complete, uint32_t most) const {
    return FindWords(dictionary, text, is_complete, most, strategy);
  }
  static StringArray FindWords(const CHndl<CGGDictionaryI>& dictionary, const String& text,
                               bool is_complete, uint32_t most,
                               const CHndl<CGGSearchStrategyI>& strategy);
  // Returns the number of the first word that is the text or continues it after a blank, or kNoId.
  uint32_t FindWord(const CHndl<CGGDictionaryI>& dictionary, const String& text) const;

  CHndl<CGGDictionaryI> addresses;  // the search labels
  CHndl<CGGDictionaryI> words;      // the single words of the search labels
  // What users write for words of labels: NORTH and STREET, VERMONT and GERMANY, endings like WEG.
  CHndl<CGGDictionaryI> street_words, region_names, street_splitters;
  CHndl<CGGDictionaryI> types, types_ext;
  NamedCollection categories, businesses;
  CHndl<CGGHashedDictionary> search_keys;      // one or two words that occur in a label
  CHndl<CGGRelationshipI> records_of_keys;     // leads from these keys to search labels
  CHndl<CFlatRelationship> records_of_cells;   // leads from cells to search labels
  CHndl<CGGL2Relationship> labels_of_types;    // leads from types through cells to display labels
  CHndl<CGGAddressLabelsCollectionI> labels;   // leads from search labels to display labels
  CHndl<CFlatRelationship> records_of_labels;  // leads from display labels to records
  HouseNumbers houses;                         // of the display labels

  ProximityFilter proximity;
  bool has_proximity = false;
  RecordIdFilter countries;

  // Whether display labels have a place for a house number, postal codes, and cells for keys.
  bool has_house_numbers = false;
  bool has_postal_codes = false;
  bool has_geohash_keys = false;

  StreamArray<uint32_t> ranks;       // the best rank of each search label; empty without ranks
  StreamCellArray types_of_records;  // the types of each search label, ascending
  bool uses_ranks = false;  // the labels are places, not addresses: ranks choose among them
  bool ranks_differ = false;
  uint32_t rank_scale = 1;
  uint32_t top_rank = kNoId;  // labels with a smaller rank stay, however many others are found

  // The locators from which the index was made, by source and source inside it. The `label_code` of
  // a label item is an index into them.
  std::vector<std::pair<String, String>> locators;

 private:
  void LoadDictionaries(CGGDataManager& manager, CHndl<CGGDictionaryI>* cells,
                        const StageTimer& log);
  void LoadFilters(CGGDataManager& manager, const CHndl<CGGDictionaryI>& cells,
                   ISpatialReference* reference, const StageTimer& log);
  void LoadLabels(CGGDataManager& manager, const CHndl<CSimpleFileFactoryI>& files,
                  const DefaultRanks& defaults, const StageTimer& log);
  void LoadRanks(const CHndl<CSimpleFileFactoryI>& files);
  void ScaleRanks(const DefaultRanks& defaults);
};

// Brings a rank into the range of an index. The rank is multiplied by 10 until it reaches the
// smallest rank of the index, then divided by 10 until it does not exceed the largest. 0 becomes
// the smallest.
uint32_t ScaleDefaultRank(uint32_t rank, uint32_t smallest, uint32_t largest);

// Opens the index in a folder or in a container file. All callers that open the same path share one
// copy in memory. The function reads the index again when its files have changed, and throws when it
// cannot be read.
struct SuggestionsPath {
  String path;
  bool is_container = false;
};
CHndl<CGGDataManager> OpenSuggestionsIndex(const SuggestionsPath& path,
                                           CHndl<CSimpleFileFactoryI>* files);

}  // namespace Vrel

#endif  // SUGGEST_SUGGESTIONS_INDEX_H_
