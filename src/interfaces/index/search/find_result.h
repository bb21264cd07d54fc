// One field's dictionary as the engine sees it, in two interfaces, and the ids that it finds. The
// members do what those of CGGDictionaryI do.
#ifndef INTERFACES_INDEX_SEARCH_FIND_RESULT_H_
#define INTERFACES_INDEX_SEARCH_FIND_RESULT_H_

#include <cstdint>
#include <vector>

#include "interfaces/index/structures/gg_search_result.h"
#include "platform/com/com.h"

namespace Vrel {

struct ISearchStrategy;

struct IFindResult : IUnknown {
  static constexpr GUID kIid = Uuid("056D0E0E-9472-4095-8AA6-0FE020C2635B");
  virtual HRESULT Reset() = 0;
  virtual HRESULT Next(uint32_t* id) = 0;  // S_FALSE at the end
};

// The words with which an input begins, all by as many of its units.
struct DictionaryMatch {
  uint32_t length = 0;
  std::vector<CGGSDHit> keys;
  bool operator==(const DictionaryMatch&) const = default;
};

struct IDictionary : IUnknown {
  static constexpr GUID kIid = Uuid("4CBCBC78-1D83-45C0-8ECA-F805347EB43A");
  // The longest match first. `exact_positions` is null or one byte for each position.
  virtual HRESULT Match(const char16_t* text, uint32_t length, const uint8_t* exact_positions,
                        bool own_words_only, ISearchStrategy* strategy, bool prefix_mode,
                        std::vector<DictionaryMatch>* out) = 0;
  virtual HRESULT GetField(uint32_t* out) = 0;
  virtual HRESULT ClearCache() = 0;
  virtual HRESULT SetOption(bool empty_text_matches_all) = 0;
};

struct IDictionaryEx : IUnknown {
  static constexpr GUID kIid = Uuid("7BC0B8D0-5ACD-44C8-8FED-2AE8CFE9A192");
  virtual HRESULT Find(const char16_t* text, uint32_t length, ISearchStrategy* strategy,
                       IFindResult** out) = 0;
  virtual HRESULT GetKeyCount(uint32_t* out) = 0;
  virtual HRESULT GetKeyText(uint32_t key, BSTR* out) = 0;
  virtual HRESULT GetKeyFrequency(uint32_t key, uint32_t* out) = 0;    // 0 beyond the table
  virtual HRESULT GetCharFrequency(char16_t unit, uint32_t* out) = 0;  // the same
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_SEARCH_FIND_RESULT_H_
