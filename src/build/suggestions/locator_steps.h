// Cuts one locator into the intermediate files of a suggestions' build (intermediate_files.h).
//
//   LocatorSteps steps(&locator, words, log, progress);
//   steps.DumpLabels(town, {.format = u"format_completer_Town"});
//   steps.DumpGeohashes();
//   steps.BuildIntermediateSource();
//
// Each record of the locator has a label, and some have a second text to show. Equal labels are one
// display label; what is left of them when case, accents, street types and so on do not count is
// their search label. So 44 and 46 Goose Pond Rd, whose numbers stand in no label, share both.
//
// What there is for each record or label lies in scratch files and is joined by sorting them, so the
// number of records does not matter: 16 million houses once took 1.3 GB. Only gazetteers still keep
// the ranks, types and shapes of their places in memory.
#ifndef BUILD_SUGGESTIONS_LOCATOR_STEPS_H_
#define BUILD_SUGGESTIONS_LOCATOR_STEPS_H_

#include <optional>
#include <span>

#include "build/index_generator.h"
#include "build/suggestions/intermediate_files.h"
#include "build/suggestions/locator_info.h"
#include "build/suggestions/text_numbers.h"
#include "module/diag/logger.h"

namespace Vrel {

struct IProgressIndicator;

// One label of a record.
struct SLabelRecord {
  uint32_t search_label;  // until these are known, the number of the label's text
  uint32_t display_label;
  uint32_t record;
  uint16_t house_number;  // where it stands in the label; 0xFFFF: nowhere
  uint16_t postal_code;   // its place in the low byte, its length in the high one; 0xFFFF: nowhere
  uint64_t feature;       // records of one feature have the same
};

class LocatorSteps {
 public:
  // The progress may be null. All calls throw what fails, and E_ABORT soon after a cancel.
  LocatorSteps(SLocatorInfo* locator, const CIndexGenerator& words, BuildLog log,
               IProgressIndicator* progress)
      : locator_(*locator), words_(words), log_(std::move(log)), progress_(progress) {}

  struct LabelOptions {
    String format = {};        // of the definition; empty: the one of the custom steps
    String custom_steps = {};  // a file with a format for each locator; may be empty
    bool append_country_code = false;
    bool trim_spaces = false;
  };
  // Has the locator write the labels of its records. A locator without any fails. Its index is kept
  // in more memory from then on.
  void DumpLabels(ILocator* locator, const LabelOptions& options);
  // Writes the cells in which each record lies.
  void DumpGeohashes();
  // All the rest; also fills in the locator's ranks.
  void BuildIntermediateSource();

 private:
  // The steps of BuildIntermediateSource, in this order.
  void ReadLabels();
  void PrepareSearchLabels();  // makes one text of each label; equal ones are joined later
  void FindStreets();
  void PrepareDisplayLabels();
  void StoreUniqueSearchLabels();
  void StoreRecordsOfLabels();
  void StoreRecordsInfo();
  void GenerateSearchKeys();
  void StoreUniqueGeohashes();

  void LogSecondLabels(uint64_t count) const;
  void StoreTexts(const char16_t* file, TextNumbers& texts) const;
  bool AreLabelsSimilar(const char16_t* label, const char16_t* address) const;
  String MakeSearchText(const char16_t* label) const;
  // A number of `size` bytes for each record, in a file beside the labels. None when it is missing.
  std::optional<CIntermediateReader> OpenNumbers(const char16_t* extension, uint64_t size) const;
  std::optional<CIntermediateReader> OpenFeatures() const;
  void ReadRanks(CGGDataManager& index);
  void ReadShapeNumbers(CGGDataManager& index);
  void StoreTypeInfo();
  void MarkBestLabels(size_t display_labels);
  void FindRelatedLabels();
  uint32_t GetFlags() const;

  // Returns the best rank.
  uint32_t StoreSearchItem(std::span<const SLabelRecord> labels, CIntermediateWriter* file);
  void StoreRelatedLabels(CIntermediateWriter* file);
  void StoreShapes(std::span<const SLabelRecord> labels, uint32_t best, CIntermediateWriter* file);

  template <class... Values>
  void Log(std::u16string_view format, const Values&... values) const {
    LogLine(log_, Geocoding::kLogNormal, format, values...);
  }
  void Show(const char16_t* text) const;
  // These do something for the first of a few thousand items only.
  void ShowPosition(uint64_t item) const;
  void CheckCancel(uint64_t item = 0) const;  // throws E_ABORT

  SLocatorInfo& locator_;
  const CIndexGenerator& words_;
  const BuildLog log_;
  IProgressIndicator* const progress_;

  String GetFolder() const;  // of the intermediate files

  CTmpFileArray<SLabelRecord> labels_;  // by their search label, then their display label
  // The texts of the labels, what is shown of them where that is something else, and by what they
  // are found.
  std::optional<TextNumbers> texts_, shown_texts_, search_texts_;
  // A street: labels that differ in their postal code only. Each of them gets the cells of all.
  CTmpFileArray<UIntPair> street_labels_;   // {street, search label}, ascending by the street
  CTmpFileArray<UIntPair> record_streets_;  // {record, street}
  bool has_house_numbers_ = false, has_postal_codes_ = false;

  // An entry is one display label of one search label, counted in the order of labels_.
  CTmpFileArray<UIntPair> related_;  // {entry, display label of the same feature}, ascending
  uint64_t next_related_ = 0;
  uint32_t entry_ = 0;  // the one to be stored next

  // Of each record; empty when the locator does not have them.
  std::vector<uint32_t> ranks_, shapes_, types_;
  // Of each display label.
  std::vector<char16_t> first_units_;
  std::vector<bool> is_best_;  // some record of it has rank 0
};

}  // namespace Vrel

#endif  // BUILD_SUGGESTIONS_LOCATOR_STEPS_H_
