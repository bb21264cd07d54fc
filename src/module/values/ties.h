// When two answers fit a text equally well, so that nobody knows which of them is meant: the one rule of all locators.
//
//   const FittingAnswer here{100, u"12 Elm St, Barre, VT", place}, there{99.7, u"12 Elm St, Salem, MA", other};
//   FitAlike(here, there, u"12 Elm St");                                 // true: it names no town
//   FitAlike(here, there, u"12 Elm St, Barre");                          // false
//   IsSameHouse(here, there);                                            // false: they are tied
//
// A house scores a little more as a point than as a place on a line. That says what a table holds there, not which
// town is meant.
#ifndef MODULE_VALUES_TIES_H_
#define MODULE_VALUES_TIES_H_

#include "module/values/units.h"
#include "platform/core/text.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

struct FittingAnswer {
  double score = 0;  // of 100
  String address = {};
  ComPtr<IGeometry> place = {};
  // Of the house that was asked, or its street alone: a number does not tell which of several streets of that name is
  // meant.
  bool is_neighbour = false;
};

// By how many points one that fits as well scores less at most.
constexpr double kTiePoints = 0.5;
// By how many one near the place of a request may score less than one elsewhere. In the shipped styles a direction that
// the text leaves out costs 0.8 to 1.1, and another number of the street 1.6 or more.
constexpr double kNearPoints = 1.3;
// How far apart two sources may place one address: a line has the numbers of a long road up to a kilometer from its
// houses.
constexpr double kOneAddressMeters = 1000;
constexpr double OneHouseMeters(double points) {
  return points == 0 ? kOneHouseMeters : kOneAddressMeters;
}

// Only the first one's town is looked for in the text when both score the same: where that of another one stands, the
// first one scores less.
bool FitAlike(const FittingAnswer& one, const FittingAnswer& other, std::u16string_view text,
              double tie_points = kTiePoints);
// One place may have several names, and one house the towns on both sides of it.
bool IsSameHouse(const FittingAnswer& one, const FittingAnswer& other);

// " 12 SAINT ANNE ST ": a phrase stands in another text as it is.
String AsPhrase(std::u16string_view text);

}  // namespace Vrel

#endif  // MODULE_VALUES_TIES_H_
