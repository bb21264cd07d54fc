// A set of texts of which only the hashes are kept, such as the search keys of a suggestions index.
// Texts that share a hash are one text to it.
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
// The hashes (gg_std_hash_calculator.h) ascend. Compressed ones are decoded by the first look-up:
// most processes that suggest addresses never need those of their index.
#ifndef INDEX_STRUCTURES_DICTIONARY_GG_HASHED_DICTIONARY_H_
#define INDEX_STRUCTURES_DICTIONARY_GG_HASHED_DICTIONARY_H_

#include <atomic>
#include <cstdint>
#include <memory>

#include "index/structures/component.h"
#include "interfaces/index/structures/dictionary/gg_hash_calculator.h"
#include "storage/streams/stream_array.h"

namespace Vrel {

class CGGHashedDictionary final : public Component<CGGHashedDictionaryI> {
 public:
  // From the stream's position on. Throws what it cannot read.
  void Load(const CHndl<IStreamAdapter>& stream);

  bool Contains(const char16_t* text, uint64_t length) override;
  bool ContainsHash(uint64_t hash) override;
  bool GetHash(uint32_t position, uint64_t* out) override;
  bool FindIndex(const char16_t* text, uint64_t length, uint32_t* position) override;
  bool FindIndexOfHash(uint64_t hash, uint32_t* position) override;  // the first of equal ones
  CHndl<CGGHashedDictionaryI> Clone() override;
  CHndl<CGGHashCalculatorI> GetHashCalculator() override;
  uint64_t GetCount() override { return hashes_->count; }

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
