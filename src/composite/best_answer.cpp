#include "composite/best_answer.h"

#include <algorithm>

#include "module/values/variants.h"

namespace Vrel {

bool BestAnswer::Wants(const ChosenParticipant& next) const {
  if (!best_.is_match) return true;
  if (tier_ == ChosenParticipant::kDecides) return false;
  if (wants_address_ && !best_.is_address) return next.tier > ChosenParticipant::kLast;
  return best_.score < AnswerWorth::kAllAgrees && next.tier >= tier_ &&
         (!wants_address_ || next.participant->knows_addresses);
}

bool BestAnswer::Take(AnswerWorth worth, int32_t tier) {
  if (!worth.is_match) return false;
  worth.is_address &= wants_address_;
  if (worth <= best_) return false;
  best_ = worth;
  tier_ = tier;
  return true;
}

bool HasNumber(std::u16string_view text) {
  static constexpr std::u16string_view kNumerals =
      u"\u96F6\u3007\u4E00\u4E8C\u4E09\u56DB\u4E94\u516D\u4E03\u516B\u4E5D\u5341\u767E\u5343\u4E07";
  return std::ranges::any_of(
      text, [](char16_t unit) { return IsDigit(unit) || kNumerals.find(unit) != kNumerals.npos; });
}

bool IsAddressLevelAddrType(std::u16string_view type) {
  constexpr std::u16string_view kTypes[] = {u"PointAddress", u"StreetAddress", u"NearestAddress",
                                            u"AddrPoint",    u"StreetName",    u"StreetInt",
                                            u"BuildingName", u"RoadKM"};
  return std::ranges::any_of(
      kTypes, [&](std::u16string_view each) { return CompareNoCase(each, type) == 0; });
}

AnswerWorth WorthOf(const VARIANT& type, const VARIANT& score) {
  const String name = VariantToText(type);
  const bool has_score = score.vt != VT_EMPTY && score.vt != VT_NULL;
  return {.is_match = true,
          .is_address = name.empty() || IsAddressLevelAddrType(name),
          .score = has_score ? ToKind(score, VT_R8).dblVal : AnswerWorth::kAllAgrees};
}

AnswerWorth WorthOf(IPropertySet* match) {
  Variant type, score;
  match->GetProperty(u"Addr_type", type.Out());
  match->GetProperty(u"Score", score.Out());
  return WorthOf(type, score);
}

}  // namespace Vrel
