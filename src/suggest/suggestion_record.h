// The request of a suggestion search, its records, and the orders in which records compete. There
// is one record for each address, place or category that the search may suggest.
//
//   PartialSortRecords(10, &records);                    // the ten best ones lead, in their order
//   records.resize(std::min<size_t>(records.size(), 10));
#ifndef SUGGEST_SUGGESTION_RECORD_H_
#define SUGGEST_SUGGESTION_RECORD_H_

#include <cstdint>
#include <optional>
#include <vector>

#include "index/structures/proximity/geohash.h"
#include "interfaces/index/structures/gg_search_result.h"
#include "locators/base/magic_key.h"
#include "suggest/house_numbers.h"

namespace Vrel {

class CPriorityTable;

// Coordinates are degrees on WGS 1984, distances are metres.
struct SuggestionRequest {
  String text = {};       // the text that the user has typed
  String category = {};   // the wanted categories, separated by commas; empty for all
  String countries = {};  // names or codes of the wanted countries, separated by blanks or commas
  std::optional<GeoPoint> location = {};
  std::optional<GeoBox> extent = {};  // the eastern border may exceed 180
  double distance = 0;                // the radius around the location
  uint32_t most_records = 0;
  bool any_house_number = false;  // also on streets that cannot have the typed one
};

struct SuggestionRecord {
  enum Kind : int32_t {
    kPlace = 0,
    kCollection = 1,       // a category or business name: the user may search for it
    kPlaceOfCategory = 2,  // a place that was found by its type
  };

  String text;          // first the search label, then the label that the user sees
  String search_label;  // the normalized label under which the index has it
  // First the number of the search label, then that of the display label. For a place that was
  // found by its type it is the number of a record.
  uint32_t id = kNoId;
  float score = 0;              // how well the search label fits the input, 0 to 1
  uint32_t rank = kNoId;        // a smaller rank is more important
  double distance = kNoDistance;
  MagicKeyRecord magic_key;
  float score_input = 0;     // how well the display label fits the input, 0 to 1
  float integral_score = 0;  // see CalcIntegralScore
  bool house_number_inserted = false;
  bool lacks_word = false;  // the search label has not all of the typed words
  HouseNumbers::Answer house = HouseNumbers::kKnown;  // the first number that was typed
  Kind kind = kPlace;
};

// Combines how well a record fits, how near it is and how important it is. The two scores make up
// 0.8 of the result, distance and rank 0.1 each. Ranks are divided by `rank_scale` first.
float CalcIntegralScore(const SuggestionRecord& record, uint32_t rank_scale);

// ---- Orders: each function tells whether `a` comes before `b` ----------------------------------

// Puts the best record first.
bool CompareSuggestionRecords(const SuggestionRecord& a, const SuggestionRecord& b);
// Sorts by text, and records with equal texts by quality.
bool CompareRecordsByText(const SuggestionRecord& a, const SuggestionRecord& b);

// Puts the best record first, but of two records that are nearly as good the one in the more
// important country. The code of the country stands at the end of the search label, as in "MAIN ST
// SPRINGFIELD USA". When the label does not end with three letters, the source name in the key is
// the code. This is no strict order, since A may come before B, B before C, and C before A. Sort
// with std::stable_sort, which ends all the same.
struct SuggestionOrder {
  const CPriorityTable* countries = nullptr;  // without a table all countries are alike

  bool operator()(const SuggestionRecord& a, const SuggestionRecord& b) const;
};

// Sorts the `count` best records to the front. The others stay in the order that they have.
void PartialSortRecords(size_t count, std::vector<SuggestionRecord>* records);
// Removes each record that has the same text as the one before it.
void RemoveRepeatedTexts(std::vector<SuggestionRecord>* records);
// Sorts the `count` best records and removes the others.
void KeepBestRecords(size_t count, std::vector<SuggestionRecord>* records);

}  // namespace Vrel

#endif  // SUGGEST_SUGGESTION_RECORD_H_
