// Cuts one locator into the intermediate files of a suggestions' build (intermediate_files.h).
//
//   LocatorSteps steps(&locator, words, log, progress);
//   steps.DumpLabels({.format = u"format_completer_Town"});
//   steps.DumpGeohashes();
//   steps.BuildIntermediateSource();
//
// Each record of the locator has a label, and some have a second text to show. Equal labels are one
// display label; what is left of them when case, accents, street types and so on do not count is
// their search label. So 44 and 46 Goose Pond Rd, whose numbers stand in no label, share both.
#ifndef BUILD_SUGGESTIONS_LOCATOR_STEPS_H_
#define BUILD_SUGGESTIONS_LOCATOR_STEPS_H_

#include <span>

#include "build/index_generator.h"
#include "build/suggestions/intermediate_files.h"
#include "build/suggestions/locator_info.h"
#include "module/diag/logger.h"

namespace Vrel {

struct IProgressIndicator;

// One label of a record.
struct SLabelRecord {
  const char16_t* text;  // the label, later its display text, then its search text
  uint32_t record;
  uint32_t search_label = 0;
  uint32_t display_label = 0;
  bool is_second = false;    // the record has one more label
  bool is_repeated = false;  // equals the label before, the postal code aside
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
  // Has the locator write the labels of its records. A locator without any fails.
  void DumpLabels(const LabelOptions& options);
  // Writes the cells in which each record lies.
  void DumpGeohashes();
  // All the rest; also fills in the locator's ranks.
  void BuildIntermediateSource();

 private:
  // The steps of BuildIntermediateSource, in this order.
  void ReadLabels();
  void PrepareSearchLabels();     // writes one text for each label; equal texts are joined later
  void CombineStreetGeohashes();  // records of one street get the cells of all of them
  void SwitchToDisplayTexts();
  void PrepareDisplayLabels();
  void StoreUniqueSearchLabels();
  void StoreRecordsOfLabels();
  void NumberRecordSources();
  void StoreRecordsInfo();
  void GenerateSearchKeys();
  void StoreUniqueGeohashes();

  CLines ReadGeohashLines() const;  // the cells of each record
  void LogSecondLabels() const;
  void SortLabels();  // by their texts, equal ones by what is shown
  // Writes each text once and numbers it in `member`.
  void StoreDistinctTexts(const char16_t* file, uint32_t SLabelRecord::*member);
  bool AreLabelsSimilar(const char16_t* label, const char16_t* address) const;
  String MakeSearchText(const char16_t* label) const;
  std::vector<uint16_t> LoadPositions(const char16_t* extension) const;
  void ReadRanks(CGGDataManager& index);
  void ReadShapeNumbers(CGGDataManager& index);
  void StoreTypeInfo();
  void MarkBestLabels(size_t display_labels);
  uint32_t GetFlags() const;

  // Returns the best rank.
  uint32_t StoreSearchItem(std::span<const SLabelRecord> labels, CIntermediateWriter* file);
  void StoreRelatedLabels(std::span<const SLabelRecord> labels, CIntermediateWriter* file);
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

  std::vector<SLabelRecord> labels_;
  CLines texts_, addresses_;      // of each record; the second ones only where there are any
  std::vector<bool> has_second_;  // the record has a label of each kind
  // Records of one feature form a group.
  std::vector<uint32_t> groups_;        // of each record
  std::vector<uint32_t> group_starts_;  // places of each group's labels in the next, and the end
  std::vector<uint32_t> group_labels_;  // display labels

  // A street is a run of equal labels; a record that is alone with its label has none.
  static constexpr uint32_t kNoStreet = 0xFFFFFFFF;
  std::vector<uint32_t> streets_;  // of each record; empty when streets are not combined
  StringArray street_cells_;       // of each street, all its cells with blanks between them

  // Of each record; empty when the locator does not have them.
  std::vector<uint32_t> ranks_, shapes_, types_;
  std::vector<uint16_t> house_numbers_, postal_codes_;
  // Of each display label.
  std::vector<char16_t> first_units_;
  std::vector<bool> is_best_;  // some record of it has rank 0
};

}  // namespace Vrel

#endif  // BUILD_SUGGESTIONS_LOCATOR_STEPS_H_
