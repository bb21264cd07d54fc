// The misspelling rules of a locator definition: which characters may stand for others, which may
// be left out, and how many errors are allowed. The tolerant search strategy reads them.
#ifndef INTERFACES_ENGINE_DEFINITION_CHARACTER_EQUIVALENCY_TABLE_H_
#define INTERFACES_ENGINE_DEFINITION_CHARACTER_EQUIVALENCY_TABLE_H_

#include <cstdint>

#include "interfaces/engine/definition/string_enum.h"
#include "platform/com/com.h"

namespace Vrel {

struct ITransitionItem : IUnknown {
  static constexpr GUID kIid = Uuid("7F392D7E-7B0A-4E32-A219-61B3CFAD0BB0");
  enum Type : int32_t {
    kSimple = 1,
    kGroup = 2,
  };
  virtual HRESULT GetFrom(BSTR* out) = 0;
  virtual HRESULT GetTo(BSTR* out) = 0;
  virtual HRESULT GetSpell(double* out) = 0;  // the spelling level of the rule
  virtual HRESULT GetCost(double* out) = 0;
  virtual HRESULT GetType(int32_t* out) = 0;  // a Type
  virtual HRESULT GetBidirectional(bool* out) = 0;
  virtual HRESULT GetCaseSensitive(bool* out) = 0;
};

// A group of characters; among the allowed penalties a comma-separated list of numbers.
struct ICharsItem : IUnknown {
  static constexpr GUID kIid = Uuid("B346C8E6-1597-4D12-A9A1-FD0BC2286553");
  virtual HRESULT GetList(BSTR* out) = 0;
  virtual HRESULT GetSpell(double* out) = 0;
  virtual HRESULT GetCost(double* out) = 0;
  virtual HRESULT GetCaseSensitive(bool* out) = 0;
};

struct ITransitionList : EnumOf<ITransitionItem*> {
  static constexpr GUID kIid = Uuid("2ADD9EAC-7F6B-4766-97CC-C9E4DC78C712");
};
struct ICharsList : EnumOf<ICharsItem*> {
  static constexpr GUID kIid = Uuid("4D671EEB-5107-41EA-91B3-9C25C3D30C98");
};

// Each list is null when there is none.
struct ICharacterEquivalencyTable : IUnknown {
  static constexpr GUID kIid = Uuid("892A1CC0-7AFB-4094-A85A-3BE74CCD6935");
  virtual HRESULT GetTransitions(ITransitionList** out) = 0;
  virtual HRESULT GetNoiseChars(ICharsList** out) = 0;
  virtual HRESULT GetDoubleChars(ICharsList** out) = 0;
  virtual HRESULT GetIgnoreEndChars(ICharsList** out) = 0;
  virtual HRESULT GetAllowedPenalties(ICharsList** out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_ENGINE_DEFINITION_CHARACTER_EQUIVALENCY_TABLE_H_
