#include "module/values/ties.h"

#include <algorithm>

#include "platform/core/plain_text.h"

namespace Vrel {

String AsPhrase(std::u16string_view text) {
  String phrase = u" ";
  phrase.reserve(text.size() + 2);
  for (const char16_t unit : text) {
    const char16_t plain = IsAlnum(unit) ? ToUpper(WithoutAccent(unit)) : u' ';
    if (plain != u' ' || phrase.back() != u' ') phrase += plain;
  }
  if (phrase.back() != u' ') phrase += u' ';
  return phrase;
}

namespace {

// " 12 MAIN ST " of "12 Main St, Barre".
String NameOf(const FittingAnswer& answer) {
  return AsPhrase(std::u16string_view(answer.address).substr(0, answer.address.find(u',')));
}
// The same without its first number.
String StreetOf(const FittingAnswer& answer) {
  String street = NameOf(answer);
  const auto number = std::ranges::find_if(street, IsDigit);
  street.erase(number, std::find(number, street.end(), u' '));
  return AsPhrase(street);
}

}  // namespace

bool FitAlike(const FittingAnswer& best, const FittingAnswer& other, std::u16string_view text,
              double tie_points) {
  if (other.score > best.score) return FitAlike(other, best, text, tie_points);
  const double points = best.score - other.score;
  // Also of a road that crosses the border of a town, nobody knows on which side a missing house is.
  const bool is_one_name = best.is_neighbour && other.is_neighbour &&
                           (StreetOf(best) == StreetOf(other) || StreetOf(best) == NameOf(other));
  if (!is_one_name &&
      (points > tie_points || (points > 0 && MetersBetween(best.place.Get(), other.place.Get()) <=
                                                 OneHouseMeters(points)))) {
    return false;
  }
  // Words of the town, the state or the code that the other one lacks: the text has none of them.
  const String said = AsPhrase(text), others = AsPhrase(other.address);
  bool differs = false, is_named = false;
  for (const String& word :
       DelimitedList(best.address.substr(std::min(best.address.find(u','), best.address.size())),
                     u" ,", /*trim=*/true, /*drop_empty=*/true)) {
    const String phrase = AsPhrase(word);
    if (others.find(phrase) != others.npos) continue;
    differs = true;
    is_named |= said.find(phrase) != said.npos;
  }
  return (differs || (points == 0 && !is_one_name)) && !is_named;
}

bool IsSameHouse(const FittingAnswer& one, const FittingAnswer& other) {
  const double meters = MetersBetween(one.place.Get(), other.place.Get());
  const auto name = [](std::u16string_view address) {
    return address.substr(0, address.find(u','));
  };
  return meters == 0 ||
         (meters <= kOneHouseMeters && CompareNoCase(name(one.address), name(other.address)) == 0);
}

}  // namespace Vrel
