// Which numbers the houses of a street have, so that a typed one is offered where it can be.
//
//   HouseNumbers houses;
//   houses.Load(*index, definition);
//   houses.Find(label, u"12A");        // kKnown: the street has a number 12, or a side with it
//
// The numbers are those of the locator's own records, which an index of many locators lacks.
#ifndef SUGGEST_HOUSE_NUMBERS_H_
#define SUGGEST_HOUSE_NUMBERS_H_

#include <cstdint>
#include <vector>

#include "index/search/gg_data_manager.h"

namespace Vrel {

struct IConfiguration;

class HouseNumbers {
 public:
  enum Answer {
    kKnown,     // also where nothing can be said
    kPossible,  // not far from one that is known
    kImpossible,
  };
  // What is left of a street's score. One that cannot have the typed house comes last, however near
  // it is.
  static constexpr float kScores[] = {1, 0.93f, 0.8f};

  // The definition says which fields hold the numbers. Throws what cannot be read.
  void Load(CGGDataManager& index, IConfiguration* definition);
  Answer Find(uint32_t display_label, std::u16string_view number);

 private:
  struct Field {
    uint32_t position = 0;           // among the stored ones
    CHndl<CGGDictionaryI> words;     // when records have keys in place of the numbers
    std::vector<int32_t> of_keys;    // the numbers of these keys, once they are known
    std::vector<int32_t> of_street;  // those that were read last
  };
  bool Open(CGGDataManager& index, uint32_t data_field, Field* field) const;
  void Read(Field* field) const;

  CHndl<CFlatRelationship> records_of_labels_;
  CHndl<CGGReverseRelationship> values_;  // null: nothing can be said
  Field first_, last_;                    // of each record
  bool is_one_ = false;                   // both are the same field
  std::vector<uint32_t> records_;         // of the street; keeps its memory
};

}  // namespace Vrel

#endif  // SUGGEST_HOUSE_NUMBERS_H_
