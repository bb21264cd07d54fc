// Summarises an opened index for the broker, which sends a request to the locators that know its
// words. The summary is an index of its own, in a folder.
//
//   const BrokerOutput output = {folder, u" -"};
//   StoreBrokerIndex(*index, output, {3, 5}, {{3, street_synonyms}}, {u"AT", u"AUT"});
//
//   0.ggd, 0.frqb, 0.lfrq     the words of all chosen fields, and how many records each stands for;
//                             the letters in them (text_frequencies.h)
//   -1.ggd, -1.frqb …         the same of the abbreviations of the country, if there are any
//   _.cntrs                   uint32 version, 1, 0xFFFFFFFF, number of records
//   2.bounds                  uint32 version, field of the shapes; double x, y, z, m of all shapes,
//                             each from and to; missing when there are no shapes
//   *.txt                     the same for people
//
// With settings the steps are called one by one:
//
//   PrepareBrokerOutput(*index, output);
//   WordsTally tally(folder);
//   BuildBrokerDictionaries(*index, output, fields, synonyms, settings, tally);
//   StoreBrokerSummary(*index, output, tally, abbreviations);
//
// After a failure, which throws, what was written stays. Nobody may reload the index meanwhile.
#ifndef INDEX_WRITERS_BROKER_BROKER_INDEX_H_
#define INDEX_WRITERS_BROKER_BROKER_INDEX_H_

#include <vector>

#include "index/search/gg_data_manager.h"
#include "index/writers/broker/broker_output.h"
#include "index/writers/broker/broker_settings.h"
#include "index/writers/broker/text_frequencies.h"

namespace Vrel {

struct FieldSynonyms {
  uint32_t field;
  CHndl<CGGSynonymGroupsI> groups;
};

void StoreBrokerIndex(CGGDataManager& index, const BrokerOutput& output,
                      const std::vector<uint32_t>& fields,
                      const std::vector<FieldSynonyms>& synonyms, const StringArray& abbreviations);

// ---- Steps -------------------------------------------------------------------------------------

void PrepareBrokerOutput(CGGDataManager& index, const BrokerOutput& output);
// Fields without a dictionary fail. `settings` may be empty.
void BuildBrokerDictionaries(CGGDataManager& index, const BrokerOutput& output,
                             const std::vector<uint32_t>& fields,
                             const std::vector<FieldSynonyms>& synonyms,
                             const CHndl<CGGBrokerSettingsI>& settings, WordsTally& tally);
// The tally is used up.
void StoreBrokerSummary(CGGDataManager& index, const BrokerOutput& output, WordsTally& tally,
                        const StringArray& abbreviations);

// ---- Parts of the steps ------------------------------------------------------------------------

void CreateOutputDirectory(const BrokerOutput& output);  // one level; it may be there
void StoreShapeBoundary(CGGDataManager& index, const BrokerOutput& output);
void StoreBrokerDictionary(const BrokerOutput& output, WordsTally& tally);
void StoreRecordStatistics(CGGDataManager& index, const BrokerOutput& output);
void StoreCountryAbbreviationDictionary(CGGDataManager& index, const BrokerOutput& output,
                                        StringArray abbreviations);

}  // namespace Vrel

#endif  // INDEX_WRITERS_BROKER_BROKER_INDEX_H_
