// Texts with a value each, looked up without making a String. Letter case counts.
//
//   StringHashSet<uint32_t> ranks;
//   auto [entry, is_new] = ranks.try_emplace(name, rank);
//   if (auto found = ranks.find(view); found != ranks.end()) … found->second …
#ifndef MODULE_CORE_STRING_HASH_SET_H_
#define MODULE_CORE_STRING_HASH_SET_H_

#include <functional>
#include <unordered_map>

#include "platform/core/text.h"

namespace Vrel {

struct StringHash {
  using is_transparent = void;
  size_t operator()(std::u16string_view text) const { return HashProc(text); }
};

template <class Value = bool>
using StringHashSet = std::unordered_map<String, Value, StringHash, std::equal_to<>>;

}  // namespace Vrel

#endif  // MODULE_CORE_STRING_HASH_SET_H_
