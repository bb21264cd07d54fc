#include "engine/definition/ranking_strategy.h"

#include <cmath>
#include <limits>

#include "engine/definition/definition_xml.h"
#include "engine/definition/failures.h"
#include "interfaces/engine/plugins/candidate.h"
#include "interfaces/index/search/database_record.h"
#include "module/shapes/wgs84.h"
#include "module/values/objects.h"
#include "module/values/units.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

constexpr double kMetersPerHalfTurn = 20015077;
constexpr double kMetersPerDegree = 111194.87222222223;

// The place that stands for a shape: the point itself, of all others one of their box. The shape
// stays as it is.
HRESULT GetPlace(IGeometry* shape, ISpatialReference* wgs84, double* x, double* y) {
  ComPtr<IGeometry> geometry;
  if (HRESULT hr = CloneAs(shape, geometry.Out()); Failed(hr)) return hr;
  if (HRESULT hr = geometry->Project(wgs84); Failed(hr)) return hr;
  ComPtr<IPoint> point = geometry.As<IPoint>();
  if (!point) {
    ComPtr<IEnvelope> box;
    if (HRESULT hr = geometry->GetEnvelope(box.Out()); Failed(hr)) return hr;
    const ComPtr<IArea> area = box.As<IArea>();
    if (!area) return E_FAIL;
    if (HRESULT hr = area->GetLabelPoint(point.Out()); Failed(hr)) return hr;
  }
  if (HRESULT hr = point->GetXY(x, y); Failed(hr)) return hr;
  *x = NormalizeLongitude(*x);
  return S_OK;
}

}  // namespace

void RankingStrategy::ReadXml(IXMLDOMNode* element) {
  if (const ComPtr<IXMLDOMNode> list = LE::FindUniqueChild(element, u"rank_mappings")) {
    mappings.emplace();
    LE::ForEachChild(list.Get(), u"mapping", [&](IXMLDOMNode* mapping) {
      const String from = LE::RequiredAttribute(mapping, u"from");
      (*mappings)[from] = LE::RequiredAttribute(mapping, u"to");
    });
  }
  const ComPtr<IXMLDOMNode> reference = LE::RequiredChild(element, u"field_ref");
  field = LE::RequiredAttribute(reference.Get(), u"ref");
}

HRESULT LocationBasedRankingStrategy::Rank(IDatabaseRecord* record, ICandidate* candidate) {
  if (!candidate) return E_INVALIDARG;
  double rank = 0;
  if (HRESULT hr = GetFieldRank(record, &rank); Failed(hr)) return hr;
  if (HRESULT hr = candidate->SetRank(rank); Failed(hr)) return hr;
  return location_ ? RankByLocation(candidate, rank) : S_OK;
}

HRESULT LocationBasedRankingStrategy::GetFieldRank(IDatabaseRecord* record, double* out) const {
  if (ranking_.field_index < 0 || !record) return S_OK;
  const char16_t* text = nullptr;
  const HRESULT hr = record->GetFieldValue(static_cast<uint32_t>(ranking_.field_index), &text);
  if (IsReadFailure(hr)) return hr;
  if (hr != S_OK) return S_OK;
  std::u16string_view number = ViewOf(text);
  if (ranking_.mappings) {
    const auto found = ranking_.mappings->find(number);
    number = found == ranking_.mappings->end() ? std::u16string_view() : found->second;
  }
  *out = ToNumber<double>(number);
  return S_OK;
}

// Within the radius the distance has less weight. The result grows with it and with the field's rank.
double LocationBasedRankingStrategy::Location::Weigh(double distance, double field_rank) const {
  double by_distance = (1 - 1 / (4 * std::pow(distance, 4) + 1)) * 100;
  if (distance <= radius) {
    const double near = (200 - field_rank) * 0.5 / 200;
    const double share = near * 0.2;
    if (near > radius) {
      by_distance = std::min(0.1, by_distance) * (1 - share);
    } else {
      by_distance *= 1 - (radius > 0 ? share / radius : 0);
    }
  }
  return by_distance + 1;
}

HRESULT LocationBasedRankingStrategy::RankByLocation(ICandidate* candidate, double rank) {
  double score = 0;
  if (HRESULT hr = candidate->GetScore(&score); Failed(hr)) return hr;
  ComPtr<IGeometry> shape;
  const HRESULT hr = candidate->GetShape(shape.Out());
  if (IsReadFailure(hr)) return hr;

  double x = 0, y = 0;
  if (!shape || Failed(GetPlace(shape.Get(), wgs84_.Get(), &x, &y))) {
    constexpr double kNowhere = 201;
    return candidate->SetRank((rank + 1) * (10.1 - score / 10) * kNowhere);
  }
  const double distance = DistanceBetween(location_->x, location_->y, x, y, /*is_geographic=*/true);
  ComPtr<IPropertySet> properties;
  if (Succeeded(candidate->GetPropertySet(properties.Out()))) {
    properties->SetProperty(u"distance", Variant(distance * kMetersPerDegree));
  }
  return candidate->SetRank((rank + 1) * (10.1 - score * 10) * location_->Weigh(distance, rank));
}

HRESULT LocationBasedRankingStrategy::FindLeastScore(double rank, const XYExtent& box,
                                                     double* out) {
  if (!out) return E_POINTER;
  if (!location_ || ranking_.field_index >= 0) return S_FALSE;
  const auto& [x, y, radius, unit, reference, middle] = *location_;
  double to_x = 0, to_y = 0;
  const bool is_somewhere = Try([&] {
    Check(middle->SetSpatialReference(reference.Get()));
    Check(middle->SetXY((box.x_min + box.x_max) / 2, (box.y_min + box.y_max) / 2));
    Check(middle->Project(wgs84_.Get()));
    return middle->GetXY(&to_x, &to_y);
  });
  const double to_middle = is_somewhere ? DistanceBetween(x, y, to_x, to_y, /*is_geographic=*/true)
                                        : std::numeric_limits<double>::infinity();
  // Meridians run together, so the size of the box counts more than once far away.
  constexpr double kRounding = 1e-6;
  const double size = std::hypot(box.x_max - box.x_min, box.y_max - box.y_min) * unit;
  *out = 1.01 - rank / 10 / location_->Weigh(std::max(0.0, to_middle - 2 * size - kRounding), 0);
  return S_OK;
}

HRESULT LocationBasedRankingStrategy::IsRankAscending(bool* out) { return HandOut(true, out); }

HRESULT LocationBasedRankingStrategy::IgnoreScores(bool* out) {
  return HandOut(location_.has_value(), out);
}

HRESULT LocationBasedRankingStrategy::HasRankField(bool* out) {
  return HandOut(ranking_.field_index >= 0, out);
}

HRESULT LocationBasedRankingStrategy::SetLocation(IPoint* point, double distance) {
  location_.reset();
  if (!point) return S_OK;
  return Guard([&] {
    if (!wgs84_) wgs84_ = CreateWgs84SpatialReference();
    ComPtr<ISpatialReference> reference;
    Check(point->GetSpatialReference(reference.Out()));
    MapUnit unit;
    Check(GetSpatialReferenceInfo(reference.Get(), &unit));
    Location location;
    if (!Try([&] { return GetPlace(point, wgs84_.Get(), &location.x, &location.y); })) {
      return S_OK;  // a point that cannot be converted is ignored
    }
    location.unit = unit.IsGeographic() ? 1 : unit.size * 180 / kMetersPerHalfTurn;
    location.radius = distance * location.unit;
    location.reference = reference;
    Check(CloneAs(point, location.middle.Out()));
    location_ = std::move(location);
    return S_OK;
  });
}

}  // namespace Vrel
