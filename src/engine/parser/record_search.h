// The search for the records that fit a parse.
//
//   1. While the loop reads a request, the words that stand in the index become conditions of the named
//      searches of the grammar (ParseIndex).
//   2. The result of a complete parse asks for what a search has found. The index is searched now: its keys of
//      all conditions, the best combinations first, lead to records.
//   3. Each record is compared with the parse (parse_scorer.h) and becomes a candidate. Most cannot be among
//      the best, and are passed over without being read.
//   4. Behind each parse the loop learns which others would search for the same in vain.
#ifndef ENGINE_PARSER_RECORD_SEARCH_H_
#define ENGINE_PARSER_RECORD_SEARCH_H_

#include <array>
#include <deque>
#include <map>
#include <optional>
#include <unordered_map>

#include "engine/parser/best_scores.h"
#include "engine/parser/index_words.h"
#include "engine/parser/named_searches.h"
#include "engine/parser/parse_components.h"
#include "engine/parser/parser_state.h"
#include "engine/parser/record_list.h"
#include "module/shapes/search_extent.h"

namespace Vrel {

// Members throw a StatusError, also those that give a status.
class RecordSearch final : public ParseIndex {
 public:
  explicit RecordSearch(ParserState* state) : state_(*state) {}

  // With an index. `values` gives the texts that records are compared with.
  void Open(ParseScorer::Context* values);
  void Begin(std::span<const std::u16string_view> texts);  // of a request, before they are read

  // ---- While a parse is looked at --------------------------------------------------------------

  // What a named search has found, an IArray: scored candidates, or its records as the index has them. E_FAIL
  // for a name that no open search has.
  HRESULT FindCandidates(std::u16string_view name, bool original, IUnknown** out);
  // The result may be kNoIndex; `step` is the one to which it belongs.
  void EndParse(uint32_t result, uint32_t step);
  // Before a result is computed. Few of a country's streets with a name lie in the state that the request
  // names. With `only_fitting` methods get these alone: if others may be better than what they find,
  // the result is computed again with all.
  void BeginLists(bool only_fitting);
  std::optional<double> left_out_limit() const { return left_out_limit_; }  // of their scores
  void CloseLists();  // that methods got: they may have kept them

  // The best house near the number that is asked for, and one as good on another street or in another town,
  // which does not have the number either; null for none.
  struct Neighbours {
    ComPtr<ICandidate> best, other;
  };
  const Neighbours& neighbours() const { return neighbours_; }
  // A number that its street lacks lies between two that it has. Where both are equally near, they are one answer.
  void PlaceInGaps(std::span<const ComPtr<ICandidate>> answers);

  // ---- For all that makes candidates -----------------------------------------------------------

  ComPtr<Candidate> CreateCandidate(const ComPtr<IDatabaseRecord>& record, bool original,
                                    ComPtr<IPropertySet> values = NewPropertySet()) const;
  IVirtualRow* row() const { return row_.Get(); }

  // ---- ParseIndex ------------------------------------------------------------------------------

  std::span<const IndexMatch> Find(const GrammarItem& item, uint16_t separator_set, uint32_t input,
                                   uint32_t text) override {
    return words_.Find(item, separator_set, input, text);
  }
  int16_t OpenSearch(uint16_t context) override {
    return searches_.GetOrAdd(state_.grammar->search_contexts[context]);
  }
  void CloseSearch(int16_t search) override { searches_.Close(search); }
  bool AddCondition(int16_t search, const IndexMatch& match, const GrammarItem& item) override;
  void RemoveLastCondition(int16_t search) override { searches_.RemoveLastCondition(search); }
  const DictionaryMatch* FindOthers(const Symbol& symbol, const DictionaryMatch* keys,
                                    const DictionaryMatch* known) override {
    return words_.FindOthers(symbol, keys, known);
  }

 private:
  struct SearchRun;
  struct Found {
    ComPtr<Candidate> candidate;  // null when another record of the search is better
    // Where the candidate lacks the number: how well all else fits.
    std::optional<double> words;
  };

  // ---- Running a search ------------------------------------------------------------------------
  void RunNamedSearch(LE::NamedSearch* search);
  // A street alone has a million records in a large country, and few of them lie in a state. If there is another
  // condition now, gives what the records without that state score at most, which is less than `score`.
  std::optional<double> AddRegion(SearchRun* run, double score);
  const DictionaryMatch* FindKeys(const ParseScorer::NeededWord& word);
  // The values of another field of whose records these keys have a fifth, such as the postal codes of a town; null for
  // none. The smallest relationship of `field` must have both.
  const DictionaryMatch* FindShared(const DictionaryMatch* keys, uint32_t field, uint32_t other);

  // The next records that a search of the index finds; null at the end, and when time is up.
  ComPtr<IRecordBatch> FindNext(IOrimundSearch* index, IEnvelope* extent = nullptr);

  // ---- Lists of records ------------------------------------------------------------------------
  ComPtr<IArray> ListRecords(LE::NamedSearch* search);
  void ListAll(LE::NamedSearch* search, std::vector<uint32_t>* ids);
  void KeepIn(const BoxFilter& wants, std::vector<uint32_t>* ids);  // those with a place there

  // ---- Candidates of a search ------------------------------------------------------------------
  void FindRecords(SearchRun* run);
  const ComPtr<IRecordBatch>& AllRecords();  // of the index, by their ids

  // ---- Scoring ---------------------------------------------------------------------------------
  // Collects those of these records that are not beaten, until the parse ends: in their order, or the most promising
  // ones first where the best one is wanted.
  void ScoreRecords(SearchRun* run, IRecordBatch* records, std::span<const uint32_t> ids);
  // What all records with one combination of keys can score at most, by the first of them.
  double FindLimit(SearchRun* run, IRecordBatch* records, uint32_t first);
  // Without a candidate when the score is below `least`.
  Found ScoreRecord(SearchRun* run, const ComPtr<IDatabaseRecord>& record, double least);
  // Adds a candidate to the results of its search. False for none, and for one outside the extent.
  bool Collect(SearchRun* run, const Found& found);
  // Counts more records; ends the parse when they are enough or time is up.
  void LookAtLimits(SearchRun* run, uint32_t count);
  void FindOtherPlace(SearchRun* run);
  void PlaceInGap(std::span<const uint32_t> street, std::span<const ComPtr<ICandidate>> answers);
  ComPtr<Candidate> FindHouseElsewhere(SearchRun* run, const Candidate& best, double words);

  // ---- Searches that find nothing --------------------------------------------------------------
  void NoteEmptySearch(LE::DelayedSearch* search);
  void LeaveOutHopelessParses(uint32_t result, uint32_t step);
  // Whether a search finds nothing, or nothing better, once it has this condition, too.
  bool IsHopeless(int16_t search, const DictionaryMatch* next, uint32_t field);
  bool FindsOnlyNumberless(LE::NamedSearch* search, const DictionaryMatch* next, uint32_t field);
  LE::NamedSearch* FindDecidingSearch(uint32_t result) const;

  ParserState& state_;
  ParseScorer::Context* values_ = nullptr;
  ComPtr<IVirtualRow> row_;  // of the record that is scored
  std::vector<ComPtr<IVirtualField>> row_fields_;
  IndexWords words_;
  LE::NamedSearchArray searches_;
  ComPtr<IRecordBatch> all_records_;  // once they are needed
  // With the memory of earlier searches: new one for a million records costs more than what is written there.
  std::vector<std::unique_ptr<ParseScorer>> spare_scorers_;
  std::vector<uint32_t> spare_records_;

  // ---- Of the request --------------------------------------------------------------------------
  EmptyCombinations empty_combinations_;
  // The lists that methods got: many ways to read a crossing name the same streets.
  struct KnownList {
    String search;
    std::vector<const DictionaryMatch*> matches;
    std::vector<uint32_t> records = {};
    std::unordered_map<uint32_t, ComPtr<Candidate>> candidates =
        {};  // that were made, by their records
  };
  std::deque<KnownList> known_lists_;
  // Kept for later requests, as long as the grammar stays: all words of the field are compared for each.
  static constexpr size_t kMostNeededWords = 1000;
  std::map<ParseScorer::NeededWord::Meaning, std::optional<DictionaryMatch>> needed_words_;
  std::shared_ptr<const Grammar> grammar_of_words_;
  static constexpr uint32_t kManyShared = 500;  // records are enough, whoever else has the value
  static constexpr size_t kLeastShare = 5;      // else one of so many
  // Keys, their field and the other one.
  using SharedBy = std::tuple<std::vector<uint32_t>, uint32_t, uint32_t>;
  std::map<SharedBy, DictionaryMatch> shared_;  // of FindShared; kept for later requests, too
  Neighbours neighbours_;
  // What a search has found, and by which matches, where the best house has all that is asked for but the number: who
  // reads the last match, its place, in another way finds nothing better among these.
  struct {
    std::vector<const DictionaryMatch*> matches;
    std::vector<uint32_t> records;
  } numberless_;
  bool knows_neighbour_ = false;  // an earlier parse has found a match that lacks the number
  // Where the best house has another number than the one that is asked for: all records of its street, and of the one to
  // which the house elsewhere belongs.
  ParseScorer::AskedNumber asked_number_;
  std::array<std::vector<uint32_t>, 2> streets_;
  double best_parse_score_ = 0;  // of a candidate of any search
  BestScores best_scores_;       // of requests for all candidates; near a location their ranks
  BestTie best_tie_;             // of requests for the best one

  // ---- Of the parse that is looked at ----------------------------------------------------------
  struct OpenList {
    const LE::NamedSearch* search;
    std::shared_ptr<SearchRun> run;
    ComPtr<RecordList> list;
  };
  std::vector<OpenList> lists_;           // that methods got
  bool only_fitting_ = false;             // stand in them
  std::optional<double> left_out_limit_;  // of the others
  // Made for the first record; null where nobody reads them.
  std::optional<ComPtr<ParseComponents>> components_;
};

}  // namespace Vrel

#endif  // ENGINE_PARSER_RECORD_SEARCH_H_
