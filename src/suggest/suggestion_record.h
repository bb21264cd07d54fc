// What a suggestion search is asked, and what it finds: one record for each address, place or
// category that it may suggest, and the orders in which they compete.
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

namespace Vrel {

class CPriorityTable;

// Degrees on WGS 1984, metres.
struct SuggestionRequest {
  String text = {};       // what was typed
  String category = {};   // those that are wanted, separated by commas
  String countries = {};  // names or codes, separated by blanks or commas
  std::optional<GeoPoint> location = {};
  std::optional<GeoBox> extent = {};  // its eastern border may exceed 180
  double distance = 0;                // around the location
  uint32_t most_records = 0;
};

struct SuggestionRecord {
  enum Kind : int32_t {
    kPlace = 0,
    kCollection = 1,       // a category or business name, to search for
    kPlaceOfCategory = 2,  // found through its type
  };

  String text;                  // the label, as users see it
  String search_label;          // under what it was found
  uint32_t id = kNoId;          // of a search label, a display label or a record, by stage
  float score = 0;              // of the search label, 0 to 1
  uint32_t rank = kNoId;        // smaller is more important
  uint32_t alias_rank = kNoId;  // that of the display label, also where `rank` is not used
  double distance = kNoDistance;
  MagicKeyRecord magic_key;
  float score_input = 0;     // of what is shown
  float integral_score = 0;  // all of them together
  bool house_number_inserted = false;
  Kind kind = kPlace;
};

// How good a record is altogether: how well it fits, how near it is, how important. Ranks are
// divided by `rank_scale`.
float CalcIntegralScore(const SuggestionRecord& record, uint32_t rank_scale);

// ---- Orders: does `a` come before `b`?
// -----------------------------------------------------------

// The best first.
bool CompareSuggestionRecords(const SuggestionRecord& a, const SuggestionRecord& b);
// By text; of equal texts the best first.
bool CompareRecordsByText(const SuggestionRecord& a, const SuggestionRecord& b);

// The best first, but of two that are nearly as good the one in the more important country. Its
// code stands at the end of the search label, "MAIN ST SPRINGFIELD USA"; where that does not end
// with three letters, it is the source's name in the key. This order may run in a circle: sort with
// std::stable_sort, which ends whatever it is told.
struct SuggestionOrder {
  const CPriorityTable* countries = nullptr;  // null: all are alike

  bool operator()(const SuggestionRecord& a, const SuggestionRecord& b) const;
};

// Brings the `count` best records to the front, in their order; the others keep theirs.
void PartialSortRecords(size_t count, std::vector<SuggestionRecord>* records);
// Of neighbours with the same text the first one stays.
void RemoveRepeatedTexts(std::vector<SuggestionRecord>* records);
// As PartialSortRecords, and drops the others.
void KeepBestRecords(size_t count, std::vector<SuggestionRecord>* records);

}  // namespace Vrel

#endif  // SUGGEST_SUGGESTION_RECORD_H_
