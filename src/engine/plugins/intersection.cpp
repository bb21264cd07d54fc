#include "engine/plugins/intersection.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "engine/plugins/candidate.h"
#include "interfaces/engine/plugins/shape_list.h"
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

namespace {

ComPtr<ICandidate> StreetAt(IArray* streets, int32_t index) {
  ComPtr<IUnknown> element;
  Check(streets->Element(index, element.Out()));
  ComPtr<ICandidate> street = element.As<ICandidate>();
  if (!street) throw StatusError{E_NOINTERFACE};
  return street;
}

}  // namespace

Intersection::Streets Intersection::ReadEnds(const PluginArguments& arguments, int32_t index) {
  Streets streets;
  const Variant value = arguments.Single(index);
  if (value.Kind() == VT_EMPTY || value.Kind() == VT_NULL) return streets;
  streets.all = ObjectOf<IArray>(value);
  if (!streets.all) throw StatusError{E_INVALIDARG};
  const auto shapes = streets.all.As<IShapeList>();
  int32_t count = 0;
  Check(streets.all->Count(&count));
  for (int32_t i = 0; i < count; ++i) {
    ComPtr<IPrimitiveShape> shape;
    if (shapes) {
      Check(shapes->GetShape(i, shape.Out()));
    } else {
      shape = ReadStreetShape(StreetAt(streets.all.Get(), i).Get());
    }
    if (!shape) continue;
    ShapePoints points;
    Check(points.Read(shape.Get(), false));
    if (points.point_count() < 2) continue;
    const uint32_t last = points.point_count() - 1;
    const auto end_at = [&](uint32_t point) {
      const double* const xy = points.xy() + size_t{2} * point;
      return StreetEnd{xy[0],      xy[1], points.z() ? points.z()[point] : 0, points.z() != nullptr,
                       point == 0, i};
    };
    const auto is_finite = [](const StreetEnd& end) {
      return std::isfinite(end.x) && std::isfinite(end.y) && std::isfinite(end.z);
    };
    const StreetEnd start = end_at(0), end = end_at(last);
    if (!is_finite(start) || !is_finite(end)) continue;
    streets.ends.push_back(start);
    streets.ends.push_back(end);
  }
  return streets;
}

std::vector<Intersection::MeetingStreet> Intersection::ReadMeeting(
    IArray* streets, std::span<const StreetEnd> ends) {
  std::vector<MeetingStreet> meeting;
  for (const StreetEnd& end : ends) {
    MeetingStreet& each = meeting.emplace_back();
    each.end = &end;
    each.street = StreetAt(streets, end.street);
    Check(each.street->GetScore(&each.score));
    Check(each.street->GetMatchAddress(each.address.Out()));
  }
  std::stable_sort(meeting.begin(), meeting.end(),
                   [](const MeetingStreet& a, const MeetingStreet& b) {
                     return CompareNoCase(a.address, b.address) < 0;
                   });
  return meeting;
}

ComPtr<ICandidate> Intersection::MakeCrossing(const MeetingStreet& first,
                                              const MeetingStreet& second) const {
  const StreetEnd& place = *first.end;
  const ComPtr<Candidate> crossing =
      MakeCandidateAt(place.x, place.y, place.has_z ? std::optional(place.z) : std::nullopt,
                      reference_.reference.Get(), first.street.Get());
  Check(crossing->AddRelated(second.street.Get()));
  crossing->match_address = first.address.Str() + u" & " + second.address.Str();
  crossing->score = (first.score + second.score) * 0.5;
  const std::pair<const char16_t*, double> extent[] = {{u"MinX", place.x - padding_},
                                                       {u"MinY", place.y - padding_},
                                                       {u"MaxX", place.x + padding_},
                                                       {u"MaxY", place.y + padding_}};
  for (auto [name, bound] : extent) Check(crossing->SetProperty(name, Variant(bound)));
  for (const MeetingStreet* each : {&first, &second}) {
    ComPtr<IPropertySet> properties;
    each->street->GetPropertySet(properties.Out());
    if (properties) properties->SetProperty(u"Pct_along", Variant(each->end->is_start ? 0 : 100));
  }
  return crossing.As<ICandidate>();
}

void Intersection::Run(const PluginArguments& arguments, IPropertySet*, Variant* out) {
  Streets lists[] = {ReadEnds(arguments, 0), ReadEnds(arguments, 1)};
  const std::vector<StreetEnd>&first = lists[0].ends, &second = lists[1].ends;
  CSearchExtent extent;
  extent.SetGeometry(ObjectOf<IEnvelope>(arguments.OrEmpty(2)).Get());
  *out = ComPtr<IUnknown>();
  if (first.empty() || second.empty()) return;

  const auto place_of = [](const StreetEnd& end) { return std::tie(end.x, end.y, end.z); };
  for (Streets& streets : lists) {
    std::stable_sort(
        streets.ends.begin(), streets.ends.end(),
        [&](const StreetEnd& a, const StreetEnd& b) { return place_of(a) < place_of(b); });
  }
  // The ends of a list at the place of its element `begin`.
  const auto ends_at = [&](const std::vector<StreetEnd>& list, size_t begin) {
    size_t end = begin + 1;
    while (end < list.size() && place_of(list[end]) == place_of(list[begin])) ++end;
    return std::span(list).subspan(begin, end - begin);
  };
  const ComPtr<IArray> crossings = NewArray();
  for (size_t i = 0, j = 0; i < first.size() && j < second.size();) {
    const StreetEnd &a = first[i], &b = second[j];
    if (place_of(a) < place_of(b)) {
      ++i;
    } else if (place_of(b) < place_of(a)) {
      ++j;
    } else {
      const std::span<const StreetEnd> here = ends_at(first, i), there = ends_at(second, j);
      i += here.size();
      j += there.size();
      if (extent.IsValid() && !extent.ContainsPoint(a.x, a.y)) continue;
      const std::vector<MeetingStreet> others = ReadMeeting(lists[1].all.Get(), there);
      for (const MeetingStreet& street : ReadMeeting(lists[0].all.Get(), here)) {
        for (const MeetingStreet& other : others) {
          Check(crossings->Add(MakeCrossing(street, other).Get()));
        }
      }
    }
  }
  *out = crossings;
}

}  // namespace Vrel
