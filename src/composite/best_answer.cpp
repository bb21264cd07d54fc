#include "composite/best_answer.h"

#include <algorithm>

#include "module/values/units.h"
#include "module/values/variants.h"
#include "platform/core/plain_text.h"

namespace Vrel {

namespace {

// " 12 SAINT ANNE ST ": a phrase stands in another text as it is.
String AsPhrase(std::u16string_view text) {
  String phrase = u" ";
  for (const char16_t unit : text) {
    const char16_t plain = IsAlnum(unit) ? ToUpper(WithoutAccent(unit)) : u' ';
    if (plain != u' ' || phrase.back() != u' ') phrase += plain;
  }
  return phrase.back() == u' ' ? phrase : phrase + u' ';
}

// Whether a text names the town or the code of "12 Elm St, Barre, VT 05641", if there is one. A state has
// many towns, and a street may be called like one.
bool NamesPlaceOf(const String& address, const String& text) {
  constexpr size_t kLongestState = 2;
  const size_t end = std::min(address.find(u','), address.size());
  const String street = AsPhrase(address.substr(0, end)), said = AsPhrase(text);
  const auto is_named = [&](const String& name) {
    const String phrase = AsPhrase(name);
    return name.size() > kLongestState && said.find(phrase) != said.npos &&
           street.find(phrase) == street.npos;
  };
  const StringArray places = DelimitedList(address.substr(end), u",", true, /*drop_empty=*/true);
  return places.empty() || std::ranges::any_of(places, [&](const String& place) {
           if (!HasNumber(place)) return is_named(place);
           StringArray words = DelimitedList(place, u" ", true, true);  // "VT 05641"
           std::erase_if(words, [](const String& word) { return !HasNumber(word); });
           return std::ranges::any_of(words, is_named);
         });
}

// Two participants may write one place as "Barre, VT" and "Barre City, VT 05641", or name the town of
// its post office.
bool AreElsewhere(const AnswerWorth& one, const AnswerWorth& other) {
  const auto place = [](const String& address) {
    return address.substr(std::min(address.find(u','), address.size()));
  };
  const String first = place(one.address), second = place(other.address);
  return !NamesPlaceOf(first, second) && !NamesPlaceOf(second, first) &&
         !(MetersBetween(one.place.Get(), other.place.Get()) <= kOneHouseMeters);
}

}  // namespace

bool BestAnswer::Wants(const ChosenParticipant& next) const {
  if (!best_.is_match) return true;
  if (tier_ == ChosenParticipant::kDecides) return false;
  if (wants_address_ && !best_.is_address) return next.tier > ChosenParticipant::kLast;
  if (wants_address_ && !next.participant->knows_addresses) return false;
  const bool may_be_better = best_.score < AnswerWorth::kAllAgrees;
  if (next.tier < tier_) return may_be_better && is_anywhere_;
  return may_be_better || (is_anywhere_ && !is_tied_);
}

bool BestAnswer::Take(AnswerWorth worth, int32_t tier) {
  if (!worth.is_match) return false;
  const bool is_on_street = worth.is_address;
  worth.is_address &= wants_address_;
  if (worth <= best_) {
    is_tied_ |=
        is_anywhere_ && is_on_street && (worth <=> best_) == 0 && AreElsewhere(best_, worth);
    return false;
  }
  best_ = std::move(worth);
  is_anywhere_ = is_on_street && !NamesPlaceOf(best_.address, text_);
  is_tied_ = false;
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

AnswerWorth WorthOf(const VARIANT& type, const VARIANT& score, const VARIANT& address,
                    const VARIANT& shape) {
  const String name = VariantToText(type);
  const bool has_score = score.vt != VT_EMPTY && score.vt != VT_NULL;
  return {.is_match = true,
          .is_address = name.empty() || IsAddressLevelAddrType(name),
          .score = has_score ? ToKind(score, VT_R8).dblVal : AnswerWorth::kAllAgrees,
          .address = VariantToText(address),
          .place = ObjectOf<IPoint>(shape)};
}

AnswerWorth WorthOf(IPropertySet* match) {
  Variant type, score, address, shape;
  match->GetProperty(u"Addr_type", type.Out());
  match->GetProperty(u"Score", score.Out());
  match->GetProperty(u"Match_addr", address.Out());
  match->GetProperty(u"Shape", shape.Out());
  return WorthOf(type, score, address, shape);
}

}  // namespace Vrel
