// The request of a suggestion search, its records, and the orders in which records compete. There
// is one record for each address, place or category that the search may suggest.
//
//   KeepBestRecords(10, &records);                       // in their order
#ifndef SUGGEST_SUGGESTION_RECORD_H_
#define SUGGEST_SUGGESTION_RECORD_H_

#include <cstdint>
#include <optional>
#include <vector>

#include "index/structures/proximity/geohash.h"
#include "interfaces/index/structures/gg_search_result.h"
#include "locators/base/magic_key.h"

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

// A text with all that decides which ones are shown.
struct RatedText {
  String text;
  uint32_t id = kNoId;    // of the text; of a place that was found by its type, that of its record
  float score = 0;        // how well the search label fits the input, 0 to 1
  float score_input = 0;  // how well the display label fits the input, 0 to 1
  float integral_score = 0;  // see CalcIntegralScore
  uint32_t rank = kNoId;     // a smaller rank is more important
  double distance = kNoDistance;
  bool house_number_inserted = false;
};

// The normalized label under which the index has one display label or several.
struct SearchLabel : RatedText {
  bool lacks_word = false;  // it has not all of the typed words
};

struct SuggestionRecord : RatedText {
  String search_label;
  MagicKeyRecord magic_key;
  bool is_collection = false;  // a category or business name: the user may search for it
};

// Combines how well a record fits, how near it is and how important it is. The two scores make up
// 0.8 of the result, distance and rank 0.1 each. Ranks are divided by `rank_scale` first.
float CalcIntegralScore(const RatedText& record, uint32_t rank_scale);

// ---- Orders: each function tells whether `a` comes before `b` ----------------------------------

// Puts the best record first.
bool CompareSuggestionRecords(const RatedText& a, const RatedText& b);

// Puts the best record first, but of two records that are nearly as good the one in the more
// important country. The code of the country stands at the end of the search label, as in "MAIN ST
// SPRINGFIELD USA". When the label does not end with three letters, the source name in the key is
// the code. This is no strict order, since A may come before B, B before C, and C before A. Sort
// with std::stable_sort, which ends all the same.
struct SuggestionOrder {
  const CPriorityTable* countries = nullptr;  // without a table all countries are alike

  bool operator()(const SuggestionRecord& a, const SuggestionRecord& b) const;
};

// Sorts the `count` best records and removes the others. Equal ones keep their order.
template <class Record>  // SearchLabel, SuggestionRecord
void KeepBestRecords(size_t count, std::vector<Record>* records);
// The same, with each text only once.
void KeepBestTexts(size_t count, std::vector<SuggestionRecord>* records);

}  // namespace Vrel

#endif  // SUGGEST_SUGGESTION_RECORD_H_
