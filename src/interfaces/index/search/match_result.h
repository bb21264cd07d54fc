// What a dictionary finds in an input: for each length that matches a candidate, longest first, and
// in each candidate the keys of the words that match.
//
//   Check(matches->Reset());
//   for (ComPtr<IMatch> match; IsThere(matches->Next(match.Out()));) {
//     uint32_t length = 0;
//     Check(match->GetValue(&length));
//     for (CGGSDHit hit; IsThere(match->NextRecord(&hit));) …
//   }
#ifndef INTERFACES_INDEX_SEARCH_MATCH_RESULT_H_
#define INTERFACES_INDEX_SEARCH_MATCH_RESULT_H_

#include <cstdint>

#include "interfaces/index/structures/gg_search_result.h"
#include "interfaces/module/core/counting.h"
#include "platform/com/com.h"

namespace Vrel {

struct IMatch : IUnknown {
  static constexpr GUID kIid = Uuid("614FFB66-AC3A-4CC2-BB4F-499945A2C14B");
  virtual HRESULT GetValue(uint32_t* length) = 0;  // units of the input that match
  virtual HRESULT Reset() = 0;                     // back to the first key
  virtual HRESULT NextRecord(CGGSDHit* out) = 0;   // S_FALSE at the end
  virtual HRESULT Next(uint32_t* key) = 0;         // S_FALSE at the end
  virtual HRESULT GetKeyText(uint32_t key, BSTR* out) = 0;
};

struct IMatchResult : IUnknown {
  static constexpr GUID kIid = Uuid("99949DC3-67DC-46B1-BC7C-EEBBF4BC30F6");
  virtual HRESULT Reset() = 0;
  virtual HRESULT Next(IMatch** out) = 0;  // S_FALSE at the end
};

// A second interface of the index's own candidates, which gives their keys directly.
struct IMatchResultItemImpl : IUnknown {
  static constexpr GUID kIid = Uuid("DC89703C-6B65-440F-B33F-E512E19AE595");
  virtual void GetKeys(CHndl<CGGSearchResultI>* out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_SEARCH_MATCH_RESULT_H_
