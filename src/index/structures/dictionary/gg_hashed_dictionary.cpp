#include "index/structures/dictionary/gg_hashed_dictionary.h"

#include <utility>

#include "index/structures/dictionary/gg_std_hash_calculator.h"

namespace Vrel {

bool CGGHashedDictionary::Load(const CHndl<IStreamAdapter>& stream) {
  return GuardBool([&] {
    ComponentReader in(stream);
    StreamArray<uint64_t> hashes;
    if (stream->IsMapped()) {
      const uint64_t count = in.Read<uint64_t>();
      hashes.Attach(stream, count, in.Tell());
    } else {
      std::vector<uint64_t> values =
          ValueBlocks<uint64_t>(GetBitStream(stream), in.Tell()).DecodeAll();
      if (values.empty() || values[0] >= values.size()) throw CArchiveException();
      values.resize(values[0] + 1);
      values.erase(values.begin());
      hashes = StreamArray<uint64_t>(std::move(values));
    }
    if (hashes.GetCount() > 0xFFFFFFFF) throw CNotSupportedException();  // positions have 32 bits
    fixed_memory_ = hashes.GetCount() * sizeof(uint64_t);
    hashes_ = std::move(hashes);
  });
}

bool CGGHashedDictionary::Contains(const char16_t* text, uint64_t length) {
  return ContainsHash(HashText(std::u16string_view(text, length)));
}

bool CGGHashedDictionary::ContainsHash(uint64_t hash) {
  uint32_t position;
  return FindIndexOfHash(hash, &position);
}

bool CGGHashedDictionary::GetHash(uint32_t position, uint64_t* out) {
  if (position >= hashes_.GetCount() || !out) return false;
  *out = hashes_[position];
  return true;
}

bool CGGHashedDictionary::FindIndex(const char16_t* text, uint64_t length, uint32_t* position) {
  return FindIndexOfHash(HashText(std::u16string_view(text, length)), position);
}

bool CGGHashedDictionary::FindIndexOfHash(uint64_t hash, uint32_t* position) {
  uint64_t first = 0;
  for (uint64_t count = hashes_.GetCount(); count > 0;) {
    const uint64_t half = count / 2;
    if (hashes_[first + half] < hash) {
      first += half + 1;
      count -= half + 1;
    } else {
      count = half;
    }
  }
  if (first == hashes_.GetCount() || hashes_[first] != hash) return false;
  *position = static_cast<uint32_t>(first);
  return true;
}

bool CGGHashedDictionary::Clone(CHndl<CGGHashedDictionaryI>* out) {
  return GuardBool([&] {
    auto clone = MakeEngineObject<CGGHashedDictionary>();
    clone->fixed_memory_ = fixed_memory_.load();
    clone->hashes_ = hashes_;
    if (!clone->SetName(GetName())) return false;
    *out = clone;
    return true;
  });
}

bool CGGHashedDictionary::GetHashCalculator(CHndl<CGGHashCalculatorI>* out) {
  return GuardBool([&] { *out = MakeEngineObject<CGGStdHashCalculator>(); });
}

}  // namespace Vrel
