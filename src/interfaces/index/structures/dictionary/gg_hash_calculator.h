// The 64-bit text hash, and a set of texts of which only the hashes are kept, ascending. A position
// is an index into that order.
#ifndef INTERFACES_INDEX_STRUCTURES_DICTIONARY_GG_HASH_CALCULATOR_H_
#define INTERFACES_INDEX_STRUCTURES_DICTIONARY_GG_HASH_CALCULATOR_H_

#include <cstdint>

#include "interfaces/index/structures/gg_memory_manager.h"
#include "interfaces/module/core/counting.h"

namespace Vrel {

struct CGGHashCalculatorI {
  virtual uint64_t HashWide(const char16_t* text, uint64_t length) = 0;
  virtual uint64_t HashBytes(const char* bytes, uint64_t count) = 0;
  virtual CHndl<CGGHashCalculatorI> Clone() = 0;
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CGGHashCalculatorI() = default;
};

// Members throw what they cannot read; false means that there is no such text or position.
struct CGGHashedDictionaryI : CGGMemoryConsumerI {
  virtual bool Contains(const char16_t* text, uint64_t length) = 0;
  virtual bool ContainsHash(uint64_t hash) = 0;
  virtual bool GetHash(uint32_t position, uint64_t* out) = 0;
  virtual bool FindIndex(const char16_t* text, uint64_t length, uint32_t* position) = 0;
  virtual bool FindIndexOfHash(uint64_t hash, uint32_t* position) = 0;
  virtual CHndl<CGGHashedDictionaryI> Clone() = 0;
  virtual CHndl<CGGHashCalculatorI> GetHashCalculator() = 0;
  virtual uint64_t GetCount() = 0;
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CGGHashedDictionaryI() = default;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_STRUCTURES_DICTIONARY_GG_HASH_CALCULATOR_H_
