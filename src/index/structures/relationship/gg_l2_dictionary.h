// Ids for the compound keys of an index over several fields: the combinations of the fields' key ids
// that occur in the records.
//
//   auto dictionary = MakeEngineObject<CGGL2Dictionary>();
//   dictionary->Load(stream);
//   const uint32_t any_city[] = {street, kNoId};
//   std::vector<uint32_t> ids;
//   if (dictionary->Find(any_city, &ids)) …
//
// Components, compressed (.l2d) and mapped (.ul2d):
//
//   uint32 version
//   uint32 number of keys
//   uint32 number of fields, uint32 fields          data fields, in the order of a key's components
//   numbers of the tree (gg_md_array.h)             as a compressed storage, or up to the end
#ifndef INDEX_STRUCTURES_RELATIONSHIP_GG_L2_DICTIONARY_H_
#define INDEX_STRUCTURES_RELATIONSHIP_GG_L2_DICTIONARY_H_

#include <cstdint>
#include <optional>
#include <vector>

#include "index/structures/component.h"
#include "index/structures/relationship/gg_md_array.h"

namespace Vrel {

class CGGL2Dictionary final : public Component<CGGMemoryConsumerI> {
 public:
  void Load(const CHndl<IStreamAdapter>& stream);  // from the start of the component

  // Keys have a component for each field; kNoId matches any value. The ids are appended, in the order
  // of the keys. False: there is no such key.
  bool Find(const uint32_t* key, std::vector<uint32_t>* ids);
  bool Lookup(const uint32_t* key, uint32_t* id) { return array_->Lookup(key, id); }  // no "any"
  uint32_t GetFieldCount() const { return static_cast<uint32_t>(fields_.size()); }
  uint32_t GetField(uint32_t position) const {  // the data field of a component
    return position < fields_.size() ? fields_[position] : kNoId;
  }
  // One caller at a time; `key` stays until the next call. False: there are no more.
  uint32_t ResetEnumeration();
  bool NextKey(uint32_t* id, const uint32_t** key);
  uint32_t GetHeaderWord() const { return header_word_; }  // number of keys, as the file tells it

 private:
  uint32_t header_word_ = 0;
  std::vector<uint32_t> fields_;
  std::optional<CGGMDArray> array_;

  // ---- Enumeration ----

  std::vector<uint32_t> any_;    // a key that all others match
  std::optional<KeyWalk> walk_;  // empty before the first key
  uint32_t next_ = 0;            // of the keys that the walk is at
  std::vector<uint32_t> key_;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_RELATIONSHIP_GG_L2_DICTIONARY_H_
