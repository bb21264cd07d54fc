// Finds the rows of a reference table that an address means, and where on them it is.
//
//   AddressMatcher matcher(settings, table, &index);
//   std::vector<EngineMatch> matches;
//   const int32_t code = matcher.Find(ReadRequest(…), extent, &matches);
//
// The steps: rows whose names sound alike (SoundAlikesCache); what each is worth (RowScorer); the
// best of them that are good enough, each with its place. Streets of an intersection are found in the
// same way; they meet where their ends are equal.
//
// The reverse way begins with the rows around a place and takes the nearest.
#ifndef CLASSIC_ENGINE_ADDRESS_MATCHER_H_
#define CLASSIC_ENGINE_ADDRESS_MATCHER_H_

#include <map>
#include <memory>

#include "classic/engine/engine_fields.h"
#include "classic/engine/row_scorer.h"

namespace Vrel {

class AddressMatcher {
 public:
  // All of them stay with the caller.
  AddressMatcher(const EngineSettings& settings, const ReferenceTable& table, StreetIndex* index,
                 SoundAlikesCache* streets);

  // Best first. 0, or LE_NO_MATCH or LE_LOW_SCORE without matches. The reading that fits best
  // counts. `extent` may be null: x min, y min, x max, y max.
  int32_t Find(const std::vector<AddressReading>& readings, const double* extent,
               std::vector<EngineMatch>* matches);

  // The address or intersection nearest to the place, within the distance of the settings; none
  // when there is none.
  std::optional<EngineMatch> FindNearest(double x, double y, bool intersection);

 private:
  // One of the streets of an intersection.
  struct CrossedStreet {
    std::shared_ptr<SoundAlikes> rows;
    std::unique_ptr<RowScorer> scorer;
    // Where its rows end: the best estimate there, and the row that has it.
    std::map<Place, std::pair<double, size_t>> ends;
  };

  // Takes matches, best first, and keeps those that the settings ask for.
  class Choice {
   public:
    Choice(const AddressMatcher& matcher, const double* extent, std::vector<EngineMatch>* matches);
    double least() const { return least_; }
    bool IsGoodEnough(int32_t score) const { return score >= least_; }
    // False: no further match counts. The shape is needed for a match without a point.
    bool Add(EngineMatch match, const ComPtr<IGeometry>& shape);
    int32_t Finish();  // as Find

   private:
    void PreferNear();  // of equal matches, to the place of the request

    const AddressMatcher& matcher_;
    const bool all_;
    const double least_;
    const double* const extent_;
    std::vector<EngineMatch>* const matches_;
    bool has_good_ = false, is_low_ = false;
  };

  int32_t FindAddresses(const AddressParts& request, const double* extent,
                        std::vector<EngineMatch>* matches);
  int32_t FindIntersections(const AddressReading& reading, const double* extent,
                            std::vector<EngineMatch>* matches);
  CrossedStreet FindEnds(const AddressParts& request);
  // Null without a name.
  std::shared_ptr<SoundAlikes> FindStreets(const AddressParts& request);

  void PlaceOnRow(const ComPtr<IGeometry>& shape, EngineMatch* match) const;
  ComPtr<IPoint> NewPoint(double x, double y) const;

  struct Nearest {
    double distance;
    EngineMatch match;
  };
  std::optional<Nearest> NearestAddress(const std::vector<int64_t>& ids, Place place);
  std::optional<Nearest> NearestIntersection(const std::vector<int64_t>& ids, Place place);
  std::optional<Nearest> NearestOnRow(const ReferenceRow& row, Place place) const;
  // These complete the match, which has the parts of its row. False when it has no address.
  bool PlaceOnShape(const ComPtr<IGeometry>& shape, Place place, Nearest* nearest) const;
  bool FindHouseOnLine(const ReferenceRow& row, const ComPtr<IGeometry>& shape, Place place,
                       Nearest* nearest) const;

  const EngineSettings& settings_;
  const ReferenceTable& table_;
  StreetIndex* const index_;
  SoundAlikesCache* const streets_;
  double side_offset_;  // in units of the map
  SpellingComparer spelling_;
};

}  // namespace Vrel

#endif  // CLASSIC_ENGINE_ADDRESS_MATCHER_H_
