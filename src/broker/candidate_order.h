// One order for the candidates of several participants.
//
//   AddressTypeRanks types = {{u"PointAddress", {2}}, {u"StreetAddress", {1}}};
//   HRESULT hr = RankPOICandidates(types, ReadWantedPlace(request, reference), &candidates);
//
// Candidates of one participant stay in its order, and so do points of interest, whoever found
// them. Others are compared by these rules, the first one that tells them apart:
//
//   1. the number of the address type, the smaller first
//   2. score and nearness together, when their distances differ by more than the tolerance
//   3. the score, the higher first; then, as in 2, the distance
//   4. the priority of the address type, the higher first
#ifndef BROKER_CANDIDATE_ORDER_H_
#define BROKER_CANDIDATE_ORDER_H_

#include <map>

#include "module/values/texts.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

struct IArray;
struct IPropertySet;

struct AddressTypeRank {
  int32_t priority = 0;  // 0 for a type that is not listed
  int32_t number = -1;   // compared unsigned, so that -1 comes last
};
using AddressTypeRanks = std::map<String, AddressTypeRank, LessNoCase>;

// Where the request wants its answers to be, in the coordinates of the candidates.
struct WantedPlace {
  ComPtr<IPoint> location;  // null: anywhere
  double distance = 0;      // within it all places are almost as good
  double tolerance = 0;     // 100 meters
  bool is_geographic = false;
};
// From "location" and "distance". Throws a StatusError.
WantedPlace ReadWantedPlace(IPropertySet* request, ISpatialReference* reference);

// A missing array is made. After a failure the old order stands.
HRESULT RankPOICandidates(const AddressTypeRanks& types, const WantedPlace& place,
                          ComPtr<IArray>* candidates);

// Score and nearness in one number, the smaller the better.
double RankByPlace(double score, double distance, double search_distance);

}  // namespace Vrel

#endif  // BROKER_CANDIDATE_ORDER_H_
