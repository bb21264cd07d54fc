// Finds the rows of a reference table that an address means, and where on them it is.
//
//   AddressMatcher matcher(settings, table, &index);
//   std::vector<EngineMatch> matches;
//   const int32_t code = matcher.Find(ReadRequest(…), extent, &matches);
//
// The steps: rows whose names sound alike; what each is worth, as the weighted mean over the parts
// that the request gives; the best of them that are good enough, each with its place. Streets of an
// intersection are found in the same way; they meet where their ends are equal.
//
// The reverse way begins with the rows around a place and takes the nearest.
#ifndef CLASSIC_ENGINE_ADDRESS_MATCHER_H_
#define CLASSIC_ENGINE_ADDRESS_MATCHER_H_

#include <map>

#include "classic/engine/engine_fields.h"
#include "classic/engine/house_matcher.h"
#include "classic/engine/street_index.h"
#include "engine/plugins/spelling_comparer.h"

namespace Vrel {

class AddressMatcher {
 public:
  // All three stay with the caller.
  AddressMatcher(const EngineSettings& settings, const ReferenceTable& table, StreetIndex* index);

  // Best first. 0, or LE_NO_MATCH or LE_LOW_SCORE without matches. The reading that fits best
  // counts. `extent` may be null: x min, y min, x max, y max.
  int32_t Find(const std::vector<AddressReading>& readings, const double* extent,
               std::vector<EngineMatch>* matches);

  // The address or intersection nearest to the place, within the distance of the settings; none
  // when there is none.
  std::optional<EngineMatch> FindNearest(double x, double y, bool intersection);

 private:
  struct Scored {
    double score;  // 0 to 100
    EngineMatch match;
    ComPtr<IGeometry> shape;
  };
  using Place = std::pair<double, double>;
  // Where the streets of a name end: the best row at each place.
  using Ends = std::map<Place, Scored>;

  bool Score(const AddressParts& request, const ReferenceRow& row, Scored* out);
  double ScoreSides(const AddressParts& request, const ReferenceRow& row, double* weight,
                    EngineMatch* match);
  double Compare(const String& a, const String& b) {
    return a == b ? 1 : spelling_.Compare(a, b, {});
  }
  // Calls `row` for each row that sounds like the address and is spelled alike.
  template <class OnScored>
  void ForEachScored(const AddressParts& request, OnScored&& row);

  std::vector<Scored> FindAddresses(const AddressParts& request);
  std::vector<Scored> FindIntersections(const AddressReading& reading);
  Ends FindEnds(const AddressParts& street);
  int32_t Choose(std::vector<Scored> found, const double* extent,
                 std::vector<EngineMatch>* matches) const;

  void PlaceOnRow(const ComPtr<IGeometry>& shape, EngineMatch* match) const;
  ComPtr<IPoint> NewPoint(double x, double y) const;
  static std::vector<Place> EndsOf(IGeometry* line);

  struct Nearest {
    double distance;
    EngineMatch match;
  };
  std::optional<Nearest> NearestAddress(const std::vector<int64_t>& ids, Place place);
  std::optional<Nearest> NearestIntersection(const std::vector<int64_t>& ids, Place place);
  std::optional<Nearest> NearestOnRow(const ReferenceRow& row, Place place) const;
  double XScale(double y) const;

  const EngineSettings& settings_;
  const ReferenceTable& table_;
  StreetIndex* const index_;
  double side_offset_;  // in units of the map
  SpellingComparer spelling_;
  HouseMatcher houses_;
};

}  // namespace Vrel

#endif  // CLASSIC_ENGINE_ADDRESS_MATCHER_H_
