/*
 * Answers the questions of a word search so that only letter case may differ: both cases of a
 * letter, no errors, no dropped letters, and a cost of 1.0 for any step. The object keeps no state
 * of its own, so calls can come in any order.
 */
#include "index/search/search_strategies.h"

#include "platform/com/com_object.h"
#include "platform/core/values.h"

namespace Vrel {

namespace {

class ExactStrategy final : public ComObject<ISearchStrategy, ISameLettersStrategy> {
 public:
  HRESULT GetCharAlternatives(const char16_t* text, int32_t length, int32_t position,
                              CharAlternatives* out) override {
    if (!out) return E_POINTER;
    if (!text || position < 0 || position >= length) return E_FAIL;
    // For "a" the result is "aA"; a digit, equal in both cases, is listed once.
    const char16_t lower = ToLower(text[position]), upper = ToUpper(text[position]);
    out->chars.assign(1, lower);  // one or two units fit without allocating: this cannot fail
    if (upper != lower) out->chars += upper;
    out->mayDrop = false;
    out->fuzzyPosition = false;
    return S_OK;
  }
  HRESULT GetErrorsByLength(std::vector<uint32_t>* out) override {
    if (!out) return E_POINTER;
    // The single entry 0 grants no error.
    return Guard([&] { out->assign(1, 0); });
  }
  HRESULT GetEndChars(BSTR* out) override { return HandOut(u"", out); }
  HRESULT GetSubstitutionCost(char16_t, char16_t, double* out) override { return One(out); }
  HRESULT GetNoiseCost(char16_t, double* out) override { return One(out); }
  // The threshold plays no part in any answer, so it is never reported as changed.
  HRESULT SetThreshold(double, bool* changed) override {
    if (changed) *changed = false;
    return S_OK;
  }

 private:
  static HRESULT One(double* out) { return HandOut(1.0, out); }
};

}  // namespace

HRESULT CreateExactStrategy(ISearchStrategy** out) {
  return GuardOut(out, [&] { *out = MakeObject<ExactStrategy>().Detach(); });
}

}  // namespace Vrel
