// The order of candidates with equal scores, or of all when the request names a place.
//
//   ComPtr<IRankingStrategy> ranking;
//   if (HRESULT hr = definition->CreateRankingStrategy(ranking.Out()); Failed(hr)) return hr;
//   ranking->SetLocation(point, 50000);                   // for each request; null: none
//   ranking->Rank(record, candidate);                     // when its score is known
//
// The rank is a field of the reference data, such as the size of a town, perhaps translated:
//
//   <ranking><field_ref ref="Kind"/>
//     <rank_mappings><mapping from="city" to="1"/><mapping from="hamlet" to="5"/></rank_mappings>
//   </ranking>
//
// With a location, the candidates near it come first, the better ones of them before the nearer
// ones, and each learns its "distance" in meters.
#ifndef ENGINE_DEFINITION_RANKING_STRATEGY_H_
#define ENGINE_DEFINITION_RANKING_STRATEGY_H_

#include <map>
#include <optional>

#include "interfaces/index/structures/extent.h"
#include "platform/com/com_object.h"
#include "platform/core/text.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

struct ICandidate;
struct IDatabaseRecord;
struct IXMLDOMNode;

struct IRankingStrategy : IUnknown {
  static constexpr GUID kIid = Uuid("8E023022-B640-4C67-8E71-3CDDD943291A");
  // Sets the rank of a candidate that has its score. The record may be null.
  virtual HRESULT Rank(IDatabaseRecord* record, ICandidate* candidate) = 0;
  virtual HRESULT IsRankAscending(bool* out) = 0;  // the smallest rank first
  virtual HRESULT IgnoreScores(bool* out) = 0;     // ranks alone order the candidates
  // The place of a request and a distance in units of its reference; null for none.
  virtual HRESULT SetLocation(IPoint* point, double distance) = 0;
  virtual HRESULT HasRankField(bool* out) = 0;
  // What a candidate that lies in this box, in the reference of the place, must score for this rank or a smaller
  // one. S_FALSE, and nothing, without a place, and where ranks depend on more than that.
  virtual HRESULT FindLeastScore(double rank, const XYExtent& box, double* out) = 0;
};

// What the `ranking` element of a mapping schema says.
struct RankingStrategy {
  String field;
  int32_t field_index = -1;  // among the fields of the definition; -1: every rank is 0
  // The field's text to a number; with mappings, a text that is not among them ranks as 0.
  std::optional<std::map<String, String, std::less<>>> mappings;

  void ReadXml(IXMLDOMNode* element);  // throws a StatusError
};

class LocationBasedRankingStrategy final : public ComObject<IRankingStrategy> {
 public:
  explicit LocationBasedRankingStrategy(RankingStrategy ranking) : ranking_(std::move(ranking)) {}

  HRESULT Rank(IDatabaseRecord* record, ICandidate* candidate) override;
  HRESULT IsRankAscending(bool* out) override;
  HRESULT IgnoreScores(bool* out) override;
  HRESULT SetLocation(IPoint* point, double distance) override;
  HRESULT HasRankField(bool* out) override;
  HRESULT FindLeastScore(double rank, const XYExtent& box, double* out) override;

 private:
  struct Location {  // in degrees
    double x;
    double y;
    double radius;
    double unit;  // of the reference in which it was given
    ComPtr<ISpatialReference> reference;
    ComPtr<IPoint> middle;  // of the box that is measured
    double Weigh(double distance, double field_rank) const;
  };
  HRESULT GetFieldRank(IDatabaseRecord* record, double* out) const;
  HRESULT RankByLocation(ICandidate* candidate, double rank);

  const RankingStrategy ranking_;
  std::optional<Location> location_;
  ComPtr<ISpatialReference> wgs84_;
};

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_RANKING_STRATEGY_H_
