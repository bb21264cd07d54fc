// From the keys of a field, or of several fields together, to the records that carry them; also
// from words to the keys that hold them.
//
//   auto relationship = MakeEngineObject<CGGRelationship>();
//   relationship->Load(stream);
//   const CHndl<CGGSearchResultI> ids = relationship->GetIds(key);
//   for (uint32_t id; ids->Next(&id);) …
//
// Compressed components (.rel, .wdr, .str):
//
//   uint32 version
//   uint32 number of fields, uint32 fields
//   compressed storage of uint32
//     number of keys
//     start of each key's list, as an index into the storage, modulo 2^32
//     lists: number of entries, entries (id_enums.h)
//
// Mapped components (.urel, .uwdr, .ustr):
//
//   uint32 number of fields, uint32 fields
//   uint32 number of keys
//   uint64 start of each key's list and end of the last one, in bytes from the component's start
//   lists: uint32 ids
#ifndef INDEX_STRUCTURES_RELATIONSHIP_GG_RELATIONSHIP_H_
#define INDEX_STRUCTURES_RELATIONSHIP_GG_RELATIONSHIP_H_

#include <cstdint>
#include <vector>

#include "index/structures/component.h"
#include "interfaces/index/structures/relationship/gg_relationship.h"
#include "storage/streams/stream_array.h"

namespace Vrel {

// Where each key's list begins in a compressed component. Starts grow with the keys but are stored
// modulo 2^32, so 2^32 is added for each time they fall.
class ListStarts {
 public:
  ListStarts() = default;
  explicit ListStarts(CHndl<QBIndex::CReadOnlyArrayI<uint32_t>> values);

  uint32_t GetKeyCount() const { return key_count_; }
  uint64_t operator[](uint32_t key) const;  // throws CNotSupportedException beyond the keys

 private:
  static constexpr uint64_t kMostUnwrapped = 0x7FFFFFFF;  // up to so many values no start falls

  CHndl<QBIndex::CReadOnlyArrayI<uint32_t>> values_;
  uint32_t key_count_ = 0;
  std::vector<uint32_t> falls_;  // the keys whose start is below that of the key before
};

class CGGRelationship final : public Component<CGGRelationshipI> {
 public:
  // From the start of the component.
  void Load(const CHndl<IStreamAdapter>& stream);

  CHndl<CGGSearchResultI> GetIds(uint32_t key) override;
  uint32_t GetIdCount(uint32_t key) override { return FindList(key).count; }
  uint32_t GetKeyCount() override { return key_count_; }
  uint32_t GetFieldCount() override { return static_cast<uint32_t>(fields_.size()); }
  uint32_t GetField(uint32_t position) override {
    return position < fields_.size() ? fields_[position] : kNoId;
  }

 private:
  struct List {
    uint64_t start;  // of the entries: an index into values_, or bytes in mapped_
    uint32_t count;
  };
  List FindList(uint32_t key) const;

  std::vector<uint32_t> fields_;
  uint32_t key_count_ = 0;

  CHndl<QBIndex::CReadOnlyArrayI<uint32_t>> values_;
  ListStarts starts_;

  CHndl<IStreamAdapter> mapped_;  // empty when the component is compressed
  StreamArray<uint64_t> offsets_;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_RELATIONSHIP_GG_RELATIONSHIP_H_
