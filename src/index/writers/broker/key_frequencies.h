// How many records the keys of an opened index stand for.
#ifndef INDEX_WRITERS_BROKER_KEY_FREQUENCIES_H_
#define INDEX_WRITERS_BROKER_KEY_FREQUENCIES_H_

#include <vector>

#include "index/writers/broker/broker_settings.h"
#include "index/writers/broker/text_frequencies.h"

namespace Vrel {

// A field that takes part in a broker index. Fields without synonyms have an empty handle.
struct BrokerField {
  CHndl<CGGDictionaryI> keys;
  CHndl<CGGSynonymGroupsI> synonyms;
};

// By key, the number of records that have it. Throws CException when the records do not store the
// field.
std::vector<uint32_t> CountKeyRecords(CGGDictionaryI& keys, CGGReverseRelationship& records);

// The keys of a field, counted or as the settings want it. `settings` may be empty.
void GetKeyFrequencies(CGGDictionaryI& keys, CGGReverseRelationship& records,
                       const CHndl<CGGBrokerSettingsI>& settings, TextFrequencies& out);

// The compound keys of the records. Throws CException when the settings lack something.
//
// - Each run of records with the same keys gets its compound key, and the frequency of its key in
//   the synthetic field.
// - The compound keys are sorted; among equal ones the last run decides.
void GetCompoundKeyFrequencies(const std::vector<BrokerField>& fields,
                               CGGReverseRelationship& records, CGGBrokerSettingsI& settings,
                               const String& folder, TextFrequencies& out);

}  // namespace Vrel

#endif  // INDEX_WRITERS_BROKER_KEY_FREQUENCIES_H_
