#include "index/search/search_strategies.h"

#include "platform/com/com_object.h"
#include "platform/core/values.h"

namespace Vrel {

namespace {

// Stores one or two units, which fit into any string without allocating: this cannot fail.
void AcceptOnly(char16_t first, char16_t second, CharAlternatives* out) {
  out->chars.assign(1, first);
  if (first != second) out->chars += second;
  out->mayDrop = false;
  out->fuzzyPosition = false;
}

class ExactStrategy final : public ComObject<ISearchStrategy, ISameLettersStrategy> {
 public:
  HRESULT GetCharAlternatives(const char16_t* text, int32_t length, int32_t position,
                              CharAlternatives* out) override {
    if (!out) return E_POINTER;
    if (!text || position < 0 || position >= length) return E_FAIL;
    AcceptOnly(ToLower(text[position]), ToUpper(text[position]), out);
    return S_OK;
  }
  HRESULT GetErrorsByLength(std::vector<uint32_t>* out) override {
    if (!out) return E_POINTER;
    return Guard([&] { out->assign(1, 0); });
  }
  HRESULT GetEndChars(BSTR* out) override { return HandOut(u"", out); }
  HRESULT GetSubstitutionCost(char16_t, char16_t, double* out) override { return One(out); }
  HRESULT GetNoiseCost(char16_t, double* out) override { return One(out); }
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

bool CGGExactStrategy::GetCharAlternatives(const char16_t* text, uint32_t length, uint32_t position,
                                           CharAlternatives* out) {
  if (position >= length) return false;
  AcceptOnly(text[position], text[position], out);
  return true;
}

}  // namespace Vrel
