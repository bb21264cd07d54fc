// A set of texts of which only the hashes are kept, ascending, such as the search keys of a
// suggestions index. Texts that share a hash are one text to it. A position is an index into that
// order.
//
//   auto keys = MakeEngineObject<CGGHashedDictionary>();
//   keys->Load(stream);
//   uint32_t position;
//   if (keys->FindIndex(text.data(), text.size(), &position)) …
//
// Components, behind two words that the caller reads:
//
//   compressed (.hggd)    compressed storage of uint64: number of hashes, hashes
//   mapped (.uhggd)       uint64 number of hashes, uint64 hashes
//
// Compressed hashes are decoded by the first look-up: most processes that suggest addresses never
// need those of their index.
#ifndef INDEX_STRUCTURES_DICTIONARY_GG_HASHED_DICTIONARY_H_
#define INDEX_STRUCTURES_DICTIONARY_GG_HASHED_DICTIONARY_H_

#include <atomic>
#include <cstdint>
#include <memory>
#include <string_view>

#include "index/structures/component.h"
#include "storage/streams/stream_array.h"

namespace Vrel {

// The 64-bit hash under which the index keeps texts that it only has to recognise. It is FNV-1 with
// the numbers of its 32-bit form but 64-bit arithmetic. Stored indexes hold its values.
inline uint64_t HashText(std::u16string_view text) {
  uint64_t hash = 0x811C9DC5;
  for (const char16_t unit : text) hash = hash * 0x01000193 ^ unit;
  return hash;
}

class CGGHashedDictionary final : public Component<CGGMemoryConsumerI> {
 public:
  // From the stream's position on. Throws what it cannot read.
  void Load(const CHndl<IStreamAdapter>& stream);

  // False: there is no such text.
  bool Find(std::u16string_view text, uint32_t* position) { return Find(HashText(text), position); }
  bool Find(uint64_t hash, uint32_t* position);
  uint64_t GetCount() const { return hashes_->count; }

 private:
  struct Hashes {                        // shared by all clones
    const StreamArray<uint64_t>& Get();  // throws when they are damaged

    uint64_t count = 0;
    HmCriticalSection lock;
    std::unique_ptr<ValueBlocks<uint64_t>> blocks;  // until they are decoded
    std::atomic<bool> is_decoded{false};
    StreamArray<uint64_t> values;
  };
  std::shared_ptr<Hashes> hashes_ = std::make_shared<Hashes>();
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_DICTIONARY_GG_HASHED_DICTIONARY_H_
