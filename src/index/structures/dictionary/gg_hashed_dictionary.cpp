/*
 * Finds a 64-bit hash by binary search in an ascending array. For a mapped stream Load attaches
 * the values at once; for others it decodes only the first block, to learn the count, and the
 * first Find decodes the rest. Copies share one Hashes object, so one decoding under its lock
 * serves them all.
 */
#include "index/structures/dictionary/gg_hashed_dictionary.h"

namespace Vrel {

void CGGHashedDictionary::Load(const CHndl<IStreamAdapter>& stream) {
  ComponentReader in(stream);
  const auto hashes = std::make_shared<Hashes>();
  if (stream->IsMapped()) {
    hashes->count = in.Read<uint64_t>();
    hashes->values.Attach(stream, hashes->count, in.Tell());
    hashes->is_decoded = true;
  } else {
    hashes->blocks = std::make_unique<ValueBlocks<uint64_t>>(GetBitStream(stream), in.Tell());
    if (hashes->blocks->GetCount() == 0) throw CArchiveException();
    ValueBlock<uint64_t> first;
    hashes->blocks->Decode(0, first);
    hashes->count = ValueBlock<uint64_t>::View(first.GetData(), first.GetDataShift())[0];
    // The count itself is the first value in the storage, so there must be at least count + 1
    // values.
    if (hashes->count >= hashes->blocks->GetCount()) throw CArchiveException();
  }
  if (hashes->count > 0xFFFFFFFF) throw CNotSupportedException();  // positions have 32 bits
  fixed_memory_ = hashes->count * sizeof(uint64_t);
  hashes_ = hashes;
}

const StreamArray<uint64_t>& CGGHashedDictionary::Hashes::Get() {
  if (is_decoded.load(std::memory_order_acquire)) return values;
  HmAutoLock guard(lock);
  if (!is_decoded && blocks) {
    std::vector<uint64_t> all = blocks->DecodeAll();
    all.resize(count + 1);
    all.erase(all.begin());
    values = StreamArray<uint64_t>(std::move(all));
    blocks.reset();
    // Set last: a thread that sees the flag without taking the lock must also see the finished
    // values.
    is_decoded.store(true, std::memory_order_release);
  }
  return values;
}

bool CGGHashedDictionary::Find(uint64_t hash, uint32_t* position) {
  const StreamArray<uint64_t>& hashes = hashes_->Get();
  uint64_t first = 0;
  for (uint64_t count = hashes.GetCount(); count > 0;) {
    const uint64_t half = count / 2;
    if (hashes[first + half] < hash) {
      first += half + 1;
      count -= half + 1;
    } else {
      count = half;
    }
  }
  if (first == hashes.GetCount() || hashes[first] != hash) return false;
  *position = static_cast<uint32_t>(first);
  return true;
}

}  // namespace Vrel
