#include "engine/plugins/intersection.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "engine/plugins/candidate.h"
#include "module/shapes/search_extent.h"
#include "module/shapes/shape_points.h"
#include "module/values/properties.h"

namespace Vrel {

void Intersection::ReadParameters(IPropertySet* set) {
  reference_ = ReadLocatorReference(set);
  double meters = 0;
  GetPropertyAsDouble(set, u"OutExtentPaddingMeters:Point", &meters, 111.111);
  padding_ = DistanceToMapUnits(meters, DistanceUnit::kMeters, reference_.unit);
}

std::vector<Intersection::StreetEnd> Intersection::ReadEnds(const PluginArguments& arguments,
                                                            int32_t index) {
  std::vector<StreetEnd> ends;
  const Variant value = arguments.Single(index);
  if (value.Kind() == VT_EMPTY || value.Kind() == VT_NULL) return ends;
  const ComPtr<IArray> streets = ObjectOf<IArray>(value);
  if (!streets) throw StatusError{E_INVALIDARG};
  ForEachCandidate(streets.Get(), [&](ComPtr<ICandidate> street) {
    if (!street) throw StatusError{E_NOINTERFACE};
    const ComPtr<IPrimitiveShape> shape = ReadStreetShape(street.Get());
    if (!shape) return;
    ShapePoints points;
    Check(points.Read(shape.Get(), false));
    if (points.point_count() < 2) return;
    const uint32_t last = points.point_count() - 1;
    const auto end_at = [&](uint32_t point) {
      const double* const xy = points.xy() + size_t{2} * point;
      return StreetEnd{xy[0],      xy[1], points.z() ? points.z()[point] : 0, points.z() != nullptr,
                       point == 0, street};
    };
    StreetEnd both[] = {end_at(0), end_at(last)};
    for (const StreetEnd& end : both) {
      if (!std::isfinite(end.x) || !std::isfinite(end.y) || !std::isfinite(end.z)) return;
    }
    for (StreetEnd& end : both) ends.push_back(std::move(end));
  });
  return ends;
}

std::vector<Intersection::MeetingStreet> Intersection::ReadMeeting(
    std::span<const StreetEnd> ends) {
  std::vector<MeetingStreet> streets;
  for (const StreetEnd& end : ends) {
    MeetingStreet& street = streets.emplace_back();
    street.end = &end;
    Check(end.street->GetScore(&street.score));
    Check(end.street->GetMatchAddress(street.address.Out()));
  }
  std::stable_sort(streets.begin(), streets.end(),
                   [](const MeetingStreet& a, const MeetingStreet& b) {
                     return CompareNoCase(a.address, b.address) < 0;
                   });
  return streets;
}

ComPtr<ICandidate> Intersection::MakeCrossing(const MeetingStreet& first,
                                              const MeetingStreet& second) const {
  const StreetEnd& place = *first.end;
  const ComPtr<Candidate> crossing =
      MakeCandidateAt(place.x, place.y, place.has_z ? std::optional(place.z) : std::nullopt,
                      reference_.reference.Get(), place.street.Get());
  Check(crossing->AddRelated(second.end->street.Get()));
  crossing->match_address = first.address.Str() + u" & " + second.address.Str();
  crossing->score = (first.score + second.score) * 0.5;
  const std::pair<const char16_t*, double> extent[] = {{u"MinX", place.x - padding_},
                                                       {u"MinY", place.y - padding_},
                                                       {u"MaxX", place.x + padding_},
                                                       {u"MaxY", place.y + padding_}};
  for (auto [name, bound] : extent) Check(crossing->SetProperty(name, Variant(bound)));
  for (const StreetEnd* end : {first.end, second.end}) {
    ComPtr<IPropertySet> properties;
    end->street->GetPropertySet(properties.Out());
    if (properties) properties->SetProperty(u"Pct_along", Variant(end->is_start ? 0 : 100));
  }
  return crossing.As<ICandidate>();
}

void Intersection::Run(const PluginArguments& arguments, IPropertySet*, Variant* out) {
  std::vector<StreetEnd> lists[] = {ReadEnds(arguments, 0), ReadEnds(arguments, 1)};
  CSearchExtent extent;
  extent.SetGeometry(ObjectOf<IEnvelope>(arguments.OrEmpty(2)).Get());
  *out = ComPtr<IUnknown>();
  if (lists[0].empty() || lists[1].empty()) return;

  const auto place_of = [](const StreetEnd& end) { return std::tie(end.x, end.y, end.z); };
  for (std::vector<StreetEnd>& ends : lists) {
    std::stable_sort(ends.begin(), ends.end(), [&](const StreetEnd& a, const StreetEnd& b) {
      return place_of(a) < place_of(b);
    });
  }
  // The ends of a list at the place of its element `first`.
  const auto ends_at = [&](const std::vector<StreetEnd>& list, size_t first) {
    size_t end = first + 1;
    while (end < list.size() && place_of(list[end]) == place_of(list[first])) ++end;
    return std::span(list).subspan(first, end - first);
  };
  const ComPtr<IArray> crossings = NewArray();
  for (size_t i = 0, j = 0; i < lists[0].size() && j < lists[1].size();) {
    const StreetEnd &a = lists[0][i], &b = lists[1][j];
    if (place_of(a) < place_of(b)) {
      ++i;
    } else if (place_of(b) < place_of(a)) {
      ++j;
    } else {
      const std::span<const StreetEnd> here = ends_at(lists[0], i), there = ends_at(lists[1], j);
      i += here.size();
      j += there.size();
      if (extent.IsValid() && !extent.ContainsPoint(a.x, a.y)) continue;
      const std::vector<MeetingStreet> second = ReadMeeting(there);
      for (const MeetingStreet& street : ReadMeeting(here)) {
        for (const MeetingStreet& other : second) {
          Check(crossings->Add(MakeCrossing(street, other).Get()));
        }
      }
    }
  }
  *out = crossings;
}

}  // namespace Vrel
