// Makes a suggestions index of the labels of one or more locators.
//
//   SuggestionSteps steps(folder, {&locator, 1}, words, log, progress);
//   steps.ReadLabels(locator, opened, {.format = u"format_completer_Town"});  // of each
//   steps.Run();
//
// The records of all locators are one list, and each has a label; some have a second text to show.
// Equal labels are one display label; what is left of them when case, accents, street types and so
// on do not count is their search label. So 44 and 46 Goose Pond Rd, whose numbers stand in no label,
// share both. A search label leads to the records of one locator only.
//
// What there is for each record or label lies in scratch files and is joined by sorting them, so the
// number of records does not matter: 16 million houses once took 1.3 GB. Only gazetteers still keep
// the ranks, types and shapes of their places in memory.
#ifndef BUILD_SUGGESTIONS_SUGGESTION_STEPS_H_
#define BUILD_SUGGESTIONS_SUGGESTION_STEPS_H_

#include <mutex>
#include <optional>
#include <span>

#include "build/index_generator.h"
#include "build/suggestions/locator_info.h"
#include "build/suggestions/text_numbers.h"
#include "interfaces/engine/parser/parser_query.h"
#include "module/diag/logger.h"
#include "platform/core/path.h"
#include "storage/sort/record_orders.h"
#include "storage/streams/comp_file_stream.h"
#include "storage/streams/progress_stepper.h"

namespace Vrel {

// One label of a record.
struct SLabelRecord {
  uint32_t search_label;  // until these are known, the number of the label's text
  uint32_t display_label;
  uint32_t record;        // counted over all locators
  uint16_t house_number;  // where it stands in the label; 0xFFFF: nowhere
  uint16_t postal_code;   // its place in the low byte, its length in the high one; 0xFFFF: nowhere
  uint64_t feature;       // records of one feature have the same
};

struct LabelOptions {
  String format = {};        // of the definition; empty: the one of the custom steps
  String custom_steps = {};  // a file with a format for each locator; may be empty
  bool append_country_code = false;
  bool trim_spaces = false;
};

class SuggestionSteps {
 public:
  // The folder is there and gets the index; scratch files lie in it, too. A gazetteer stands alone.
  // All arguments outlive the object.
  SuggestionSteps(const String& folder, std::span<const SLocatorInfo> locators,
                  const CIndexGenerator& words, BuildLog log, const BuildTracker& tracker);

  // Everything here throws what fails, and E_ABORT soon after a cancel.

  // Asks a locator for the labels of its records. One without any fails. Its index is kept in more
  // memory from then on. Several threads may ask different locators at once.
  void ReadLabels(const SLocatorInfo& locator, IUnknown* opened, const LabelOptions& options);
  // Makes the labels of a gazetteer from the fields of its records.
  void ReadPlaces(bool trim_spaces);
  // Then, once. Two locators with the same search label cannot be joined: E_FAIL.
  void Run();

 private:
  // The steps, in this order.
  void StoreCommonStructures();  // words of the definition, the locators' names, shapes
  void MakeSearchLabels();       // one text of each label; equal ones are joined later
  void FindStreets();
  void StoreDisplayLabels();
  void StoreSearchLabels();
  void StoreRecordsOfLabels();
  void StoreItems();
  void StoreCells();
  void StoreSearchKeys();

  // `shown` is a second text of the record, or empty.
  void AddLabel(const SLocatorInfo& locator, uint32_t record, const SRecordLabel& from,
                const String& shown);
  bool AreLabelsSimilar(const String& label, const String& address) const;
  String MakeSearchText(const String& label) const;
  void MarkBestLabels();
  void FindRelatedLabels();
  uint32_t GetFlags() const;

  // Returns the best rank.
  uint32_t StoreItem(std::span<const SLabelRecord> labels, CCompFileStream& file);
  uint16_t FindLocator(std::span<const SLabelRecord> labels);
  void StoreRelatedLabels(CCompFileStream& file);
  void StoreShapes(std::span<const SLabelRecord> labels, uint32_t best, CCompFileStream& file);
  void AddCells(CGGDataManager& index, const SLocatorInfo& locator, uint32_t first_record,
                CTmpFileArray<UIntPair>* record_cells);

  template <class... Values>
  void Log(std::u16string_view format, const Values&... values) const {
    LogLine(log_, Geocoding::kLogNormal, format, values...);
  }
  String ScratchPath(const char16_t* name) const { return JoinPath(folder_, String(u"_") + name); }
  void CheckCancel(uint64_t item = 0) const;  // throws E_ABORT; asks at few items only

  const String& folder_;
  const std::span<const SLocatorInfo> locators_;
  const bool is_gazetteer_, has_house_numbers_, has_postal_codes_;
  const CIndexGenerator& words_;
  const BuildLog log_;
  const BuildTracker tracker_;

  std::vector<uint32_t> first_records_;  // of each locator
  uint32_t record_count_ = 0;
  std::mutex adding_;                   // a label, while labels are read
  CTmpFileArray<SLabelRecord> labels_;  // by their search label, then their display label
  // The texts of the labels, what is shown of them where that is something else, and by what they
  // are found.
  std::optional<TextNumbers> texts_, shown_texts_, search_texts_;
  // A street: labels that differ in their postal code only. Each of them gets the cells of all.
  CTmpFileArray<UIntPair> street_labels_;   // {street, search label}, ascending by the street
  CTmpFileArray<UIntPair> record_streets_;  // {record, street}

  // An entry is one display label of one search label, counted in the order of labels_.
  CTmpFileArray<UIntPair> related_;  // {entry, display label of the same feature}, ascending
  uint64_t next_related_ = 0;
  uint32_t entry_ = 0;  // the one to be stored next

  // Of each record; empty when a gazetteer does not have them.
  std::vector<uint32_t> ranks_, shapes_, types_;
  std::vector<uint32_t> label_ranks_;  // the smallest of each search label of a gazetteer
  // Of each display label.
  std::vector<char16_t> first_units_;
  std::vector<bool> is_best_;  // some record of it has rank 0
};

}  // namespace Vrel

#endif  // BUILD_SUGGESTIONS_SUGGESTION_STEPS_H_
