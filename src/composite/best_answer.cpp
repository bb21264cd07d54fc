#include "composite/best_answer.h"

#include <algorithm>
#include <cmath>

#include "module/values/ties.h"
#include "module/values/units.h"
#include "module/values/variants.h"
#include "platform/core/plain_text.h"

namespace Vrel {

namespace {

// Whether a text names the town of "12 Elm St, Barre, VT 05641", or with `all` whatever tells it from
// others: its code, or the town and the state. A street may be called like one of them.
bool NamesPlaceOf(std::u16string_view address, const String& text, bool all) {
  const std::u16string_view place = address.substr(std::min(address.find(u','), address.size()));
  const String name = AsPhrase(address.substr(0, address.size() - place.size()));
  const String said = AsPhrase(text);
  const auto is_named = [&](const String& part) {
    const String phrase = AsPhrase(part);
    return said.find(phrase) != said.npos && name.find(phrase) == name.npos;
  };
  const StringArray parts =
      DelimitedList(place, all ? u" ," : u",", /*trim=*/true, /*drop_empty=*/true);
  if (!all) return parts.empty() || is_named(parts[0]);
  return std::ranges::any_of(
             parts, [&](const String& word) { return HasNumber(word) && is_named(word); }) ||
         std::ranges::all_of(parts,
                             [&](const String& word) { return HasNumber(word) || is_named(word); });
}

// Whether an answer begins with the first number of a text, as both "12 Elm St, El Paso" and "88512, El Paso"
// may do. Else nobody knows whether that is a house's or a code.
bool TellsNumberOf(const String& address, const String& text) {
  const String said = AsPhrase(text), told = AsPhrase(address.substr(0, address.find(u',')));
  const size_t digit = std::ranges::find_if(said, IsDigit) - said.begin();
  if (digit == said.size()) return false;
  const size_t begin = said.rfind(u' ', digit), end = said.find(u' ', digit);
  return told.find(said.substr(begin, end + 1 - begin)) != told.npos;
}

}  // namespace

bool BestAnswer::Wants(const ChosenParticipant& next) const {
  if (!best_.is_match) return true;
  if (tier_ == ChosenParticipant::kDecides) return false;
  const bool may_be_better = best_.score < AnswerWorth::kAllAgrees;
  if (wants_address_ && !(best_.is_address && next.participant->knows_addresses)) {
    // Only the number of a street that fits so well is another one: "28104, Matthews, NC" is no Matthews Rd.
    constexpr double kWordsAgree = 90;
    return next.tier > ChosenParticipant::kLast &&
           (!best_.is_address || (may_be_better && (best_.score < kWordsAgree || IsAnywhere()) &&
                                  !TellsNumberOf(best_.address, text_)));
  }
  const bool is_wanted =
      next.tier < tier_ ? may_be_better && (best_.is_neighbour || IsAnywhere())
                        : may_be_better || ((!is_tied_ || !std::isnan(best_.rank)) && IsAnywhere());
  // A house may be written as no data have it: "2nd" as "Second". But behind one with a single typing error, who has
  // fewer of the words knows nothing better.
  constexpr double kOneError = 93;
  return is_wanted && (best_.score < kOneError || !has_words_ || has_words_(next));
}

bool BestAnswer::IsAnywhere() const {
  if (is_tied_) return true;
  if (!names_place_) names_place_ = NamesPlaceOf(best_.address, text_, /*all=*/true);
  return !*names_place_;
}

bool BestAnswer::Take(AnswerWorth worth, int32_t tier) {
  if (!worth.is_match) return false;
  if (area_.middle) worth.rank = MetersBetween(area_.middle.Get(), worth.place.Get());
  worth.is_near = area_.middle && worth.rank <= area_.meters;
  worth.is_address =
      wants_address_ && (worth.is_on_street || (TellsNumberOf(worth.address, text_) &&
                                                NamesPlaceOf(worth.address, text_, /*all=*/false)));
  const bool counts_rank =
      best_.is_match && (area_.middle || worth.score == best_.score) && FitsElsewhere(worth);
  if (counts_rank ? worth.rank < best_.rank : worth > best_) {
    std::swap(worth, best_);
    if (worth.is_match) others_.push_back(std::move(worth));
    tier_ = tier;
    names_place_ = {};
    is_tied_ = std::ranges::any_of(others_, [&](const auto& other) { return IsTiedWith(other); });
    return true;
  }
  is_tied_ = is_tied_ || IsTiedWith(worth);
  others_.push_back(std::move(worth));
  return false;
}

// Whether it is as good as the best one, and another place.
bool BestAnswer::FitsElsewhere(const AnswerWorth& other) const {
  if (other.is_address != best_.is_address || other.is_on_street != best_.is_on_street ||
      !FitAlike(best_, other, text_, other.is_near == best_.is_near ? kTiePoints : kNearPoints) ||
      IsSameHouse(other, best_)) {
    return false;
  }
  // Two participants place one address differently, and even more so the middle of a town.
  const double one_place_meters = !other.is_on_street ? 10000
                                  : CompareNoCase(other.address, best_.address) == 0
                                      ? kOneAddressMeters
                                      : 0;
  return !(MetersBetween(other.place.Get(), best_.place.Get()) <= one_place_meters);
}

// None outside of the area is tied with one in it.
bool BestAnswer::IsTiedWith(const AnswerWorth& other) const {
  return other.is_near == best_.is_near && FitsElsewhere(other);
}

bool HasNumber(std::u16string_view text) {
  static constexpr std::u16string_view kNumerals =
      u"\u96F6\u3007\u4E00\u4E8C\u4E09\u56DB\u4E94\u516D\u4E03\u516B\u4E5D\u5341\u767E\u5343\u4E07";
  return std::ranges::any_of(
      text, [](char16_t unit) { return IsDigit(unit) || kNumerals.find(unit) != kNumerals.npos; });
}

// "PointAddress" and its like, in any letter case: an answer with a place on a street.
static bool IsAddressLevelAddrType(std::u16string_view type) {
  constexpr std::u16string_view kTypes[] = {u"PointAddress", u"StreetAddress", u"NearestAddress",
                                            u"AddrPoint",    u"StreetName",    u"StreetInt",
                                            u"BuildingName", u"RoadKM"};
  return std::ranges::any_of(
      kTypes, [&](std::u16string_view each) { return CompareNoCase(each, type) == 0; });
}

AnswerWorth WorthOf(const VARIANT& type, const VARIANT& score, const VARIANT& address,
                    const VARIANT& shape, const VARIANT& rank) {
  const String name = VariantToText(type);
  const auto number = [](const VARIANT& value, double absent) {
    return value.vt == VT_EMPTY || value.vt == VT_NULL ? absent : ToKind(value, VT_R8).dblVal;
  };
  AnswerWorth worth;
  worth.is_match = true;
  worth.is_address = worth.is_on_street = name.empty() || IsAddressLevelAddrType(name);
  // A street whose numbers are all far away is told without any.
  worth.is_neighbour =
      CompareNoCase(name, u"NearestAddress") == 0 || CompareNoCase(name, u"StreetName") == 0;
  worth.score = number(score, AnswerWorth::kAllAgrees);
  worth.address = VariantToText(address);
  worth.place = ObjectOf<IGeometry>(shape);
  worth.rank = number(rank, worth.rank);
  return worth;
}

AnswerWorth WorthOf(IPropertySet* match) {
  Variant type, score, address, shape, rank;
  match->GetProperty(u"Addr_type", type.Out());
  match->GetProperty(u"Score", score.Out());
  match->GetProperty(u"Match_addr", address.Out());
  match->GetProperty(u"Shape", shape.Out());
  match->GetProperty(u"Rank", rank.Out());
  return WorthOf(type, score, address, shape, rank);
}

bool KeepBetter(const ConvertedMatch& found, int32_t tier, BestAnswer* best,
                ComPtr<IPropertySet>* kept) {
  const bool is_better = found.has_place ? best->Take(WorthOf(found.match.Get()), tier)
                                         : found.match && !best->HasMatch();
  if (is_better) *kept = found.match;
  if (best->IsTied()) Check((*kept)->SetProperty(u"Status", Variant(u"T")));
  return is_better && found.has_place;
}

}  // namespace Vrel
