// Optional settings for the build of a broker index.
#ifndef INDEX_WRITERS_BROKER_BROKER_SETTINGS_H_
#define INDEX_WRITERS_BROKER_BROKER_SETTINGS_H_

#include <cstdint>
#include <set>
#include <vector>

#include "index/structures/relationship/gg_reverse_relationship.h"
#include "interfaces/index/structures/dictionary/gg_dictionary.h"
#include "interfaces/module/core/counting.h"
#include "platform/core/text.h"

namespace Vrel {

// Texts of a field that stand for each other, in groups.
struct CGGSynonymGroupsI {
  virtual uint32_t GetGroupCount() = 0;
  virtual bool GetGroup(uint32_t index, std::set<String>* members) = 0;
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CGGSynonymGroupsI() = default;
};

// Without settings each field counts for itself, and the frequency of a key is the number of
// records that have it.
struct CGGBrokerSettingsI {
  virtual String GetName() = 0;  // becomes a part of the reports' names

  // All keys get the fixed frequency, but those in one of the exclusion dictionaries get 0.
  virtual bool UsesFixedFrequency() = 0;
  virtual uint32_t GetFixedFrequency() = 0;
  virtual std::vector<CHndl<CGGDictionaryI>> GetExclusionDictionaries() = 0;

  // The keys that a record has in all chosen fields become one compound key. Its frequency is that
  // of the record's key in the synthetic field, which is one of the fields, but with a dictionary
  // and records of its own; the fixed one where there is none.
  virtual bool HasSyntheticField() = 0;
  // %1, %2 … stand for the keys in the order of the fields. An empty text: all keys in a row.
  virtual bool GetCompoundKeyTemplate(String* out) = 0;
  virtual uint32_t GetSyntheticField() = 0;
  virtual bool GetSyntheticDictionary(CHndl<CGGDictionaryI>* out) = 0;
  virtual bool GetSyntheticRecords(CHndl<CGGReverseRelationship>* out) = 0;

  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CGGBrokerSettingsI() = default;
};

}  // namespace Vrel

#endif  // INDEX_WRITERS_BROKER_BROKER_SETTINGS_H_
