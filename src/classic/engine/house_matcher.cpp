/*
 * Scores a house number against a range by handing the three texts to a MatchHouseToRange method
 * as a value buffer, then reads the score and the result properties into a HouseFit.
 */
#include "classic/engine/house_matcher.h"

#include <algorithm>

#include "engine/plugins/match_house_to_range.h"
#include "module/values/properties.h"

namespace Vrel {

namespace {

// Keeps pointers and no copies, so the strings must outlive the buffer; in Match they last through
// Execute.
class HouseArguments final : public ComObject<IValueBuffer> {
 public:
  HouseArguments(const String& house, const String& from, const String& to)
      : texts_{&house, &from, &to} {}
  HRESULT GetCount(int32_t* out) override { return HandOut(3, out); }
  HRESULT GetValue(int32_t index, VARIANT* out) override {
    return index >= 0 && index < 3 ? Variant(*texts_[index]).CopyTo(out) : kBadPosition;
  }
  HRESULT GetName(int32_t, BSTR*) override { return E_FAIL; }
  HRESULT GetOriginalValue(int32_t, VARIANT*) override { return S_FALSE; }

 private:
  const String* texts_[3];
};

}  // namespace

HouseMatcher::HouseMatcher()
    : method_(MakeObject<MatchHouseToRange>()), results_(NewPropertySet()) {}

HouseFit HouseMatcher::Match(const String& house, const String& from, const String& to) {
  HouseFit fit;
  Variant score;
  const auto arguments = MakeObject<HouseArguments>(house, from, to);
  Check(method_->Execute(arguments.Get(), results_.Get(), score.Out()));
  // Negative scores are raised to 0, the lowest that HouseFit knows.
  fit.score = std::max(0.0, ToKind(score, VT_R8).dblVal);
  GetPropertyAsDouble(results_.Get(), u"Pct_along", &fit.position);
  GetPropertyAsString(results_.Get(), u"House", &fit.house);
  // Pct_along is in percent, while HouseFit counts from 0 to 1: 51 becomes 0.51.
  fit.position /= 100;
  return fit;
}

}  // namespace Vrel
