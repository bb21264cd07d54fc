// How tolerant a word search is: for each position of the input the characters that a dictionary
// word may carry there, how many errors a word may have, and what each error costs.
//
// The engine hands in an ISearchStrategy; the dictionaries call a CGGSearchStrategyI.
// CGGSearchStrategyWrp turns the first into the second.
#ifndef INTERFACES_INDEX_SEARCH_SEARCH_STRATEGY_H_
#define INTERFACES_INDEX_SEARCH_SEARCH_STRATEGY_H_

#include <cstdint>
#include <vector>

#include "interfaces/module/core/counting.h"
#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

// Another spelling for the next `length` units of the input.
struct WordSubstitution {
  String text;
  uint32_t length = 0;
};

// What may stand at one position. A strategy replaces `chars` and sets both flags; only the
// sound-alike one empties `substitutions` before it adds its own.
struct CharAlternatives {
  String chars;                // ascending at a fuzzy position: searched by bisection there
  bool mayDrop = false;        // the input's character may be skipped, as noise
  bool fuzzyPosition = false;  // errors may begin here: behind the exact beginning of a word
  std::vector<WordSubstitution> substitutions;
};

struct ISearchStrategy : IUnknown {
  static constexpr GUID kIid = Uuid("FD72339E-48C6-4C13-AE25-D3826B6089FF");
  // E_FAIL when the position is not below the length.
  virtual HRESULT GetCharAlternatives(const char16_t* text, int32_t length, int32_t position,
                                      CharAlternatives* out) = 0;
  // Entry i: errors allowed in a word of i units; longer ones have the last entry.
  virtual HRESULT GetErrorsByLength(std::vector<uint32_t>* out) = 0;
  virtual HRESULT GetEndChars(BSTR* out) = 0;  // may be ignored at the end of a word
  virtual HRESULT GetSubstitutionCost(char16_t from, char16_t to, double* out) = 0;
  virtual HRESULT GetNoiseCost(char16_t dropped, double* out) = 0;
  // `changed` may be null: did the value differ from the one in force?
  virtual HRESULT SetThreshold(double threshold, bool* changed) = 0;
};

// Has no members. A strategy that also implements it promises to allow no errors and to take the
// same letters in either case.
struct ISameLettersStrategy : IUnknown {
  static constexpr GUID kIid = Uuid("5E0C1B52-3D0B-4C5C-9E35-7A0D5B1F6C28");
};

// Strategies that allow no errors inherit all default bodies.
struct CGGSearchStrategyI {
  // False when the position is not below the length.
  virtual bool GetCharAlternatives(const char16_t* text, uint32_t length, uint32_t position,
                                   CharAlternatives* out) = 0;
  virtual uint32_t GetAllowedErrors(uint32_t /*length*/) { return 0; }
  virtual const char16_t* GetEndChars() { return u""; }  // never null
  virtual double SubstitutionCost(char16_t /*from*/, char16_t /*to*/) { return 1.0; }
  virtual double NoiseCost(char16_t /*dropped*/) { return 1.0; }
  // True at the start; false clears mayDrop and fuzzyPosition of later answers.
  virtual void SetDropAllowed(bool /*allowed*/) {}
  // Whether a word must have the same letters as the text, in either case, and no more: such words
  // are found without asking for each letter.
  virtual bool AcceptsSameLettersOnly() { return false; }
  // Identifies the strategy, also through its wrappers. Dictionaries remember results by it.
  virtual const void* GetIdentity() { return this; }
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CGGSearchStrategyI() = default;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_SEARCH_SEARCH_STRATEGY_H_
