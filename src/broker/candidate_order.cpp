#include "broker/candidate_order.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "module/values/properties.h"
#include "module/values/requests.h"
#include "module/values/units.h"
#include "module/values/variants.h"
#include "platform/com/com_object.h"
#include "platform/data/arrays.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

constexpr double kUnknown = std::numeric_limits<double>::max();

struct Candidate {
  ComPtr<IUnknown> element;
  uint32_t priority = 0;
  uint32_t number = ~0u;
  double score = -1;
  double rank = -1;
  double distance = kUnknown;
  int32_t group = -1;
  size_t index = 0;
};

double DistanceTo(const WantedPlace& place, IPoint* point) {
  double x = 0, y = 0, to_x = 0, to_y = 0;
  Check(place.location->GetXY(&x, &y));
  if (Failed(point->GetXY(&to_x, &to_y))) return kUnknown;  // an empty point
  return DistanceBetween(x, y, to_x, to_y, place.is_geographic);
}

// Not a strict order over several groups, so only sorts that merely compare neighbours may use it.
bool ComesBefore(const Candidate& a, const Candidate& b, double tolerance) {
  if (a.group == b.group) return a.index < b.index;
  if (a.number != b.number) return a.number < b.number;
  const bool places_count = tolerance != kUnknown && std::abs(a.distance - b.distance) > tolerance;
  if (places_count && a.rank != b.rank) return a.rank < b.rank;
  if (a.score != b.score) return a.score > b.score;
  if (places_count && a.distance != b.distance) return a.distance < b.distance;
  return a.priority > b.priority;
}

// Sorts short runs by insertion, then merges neighbours. Unlike those of the standard library it is
// defined for every comparison.
void MergeSort(std::vector<Candidate>* items, double tolerance) {
  constexpr size_t kRun = 32;
  std::vector<Candidate>& list = *items;
  const size_t count = list.size();
  for (size_t start = 0; start < count; start += kRun) {
    const size_t end = std::min(start + kRun, count);
    for (size_t i = start + 1; i < end; ++i) {
      Candidate moved = std::move(list[i]);
      size_t at = i;
      for (; at > start && ComesBefore(moved, list[at - 1], tolerance); --at) {
        list[at] = std::move(list[at - 1]);
      }
      list[at] = std::move(moved);
    }
  }
  std::vector<Candidate> merged(count > kRun ? count : 0);
  for (size_t run = kRun; run < count; run *= 2) {
    for (size_t start = 0; start < count; start += 2 * run) {
      const size_t middle = std::min(start + run, count), end = std::min(middle + run, count);
      size_t left = start, right = middle;
      for (size_t to = start; to < end; ++to) {
        const bool from_right =
            left == middle || (right < end && ComesBefore(list[right], list[left], tolerance));
        merged[to] = std::move(list[from_right ? right++ : left++]);
      }
    }
    list.swap(merged);
  }
}

}  // namespace

double RankByPlace(double score, double distance, double search_distance) {
  double weight = (1 - 1 / (4 * std::pow(distance, 4) + 1)) * 100;
  if (search_distance > distance) {
    weight =
        search_distance < 0.5 ? std::min(0.1, weight) * 0.9 : weight * (1 - 0.1 / search_distance);
  }
  return (10.1 - score / 10) * (weight + 1);
}

WantedPlace ReadWantedPlace(IPropertySet* request, ISpatialReference* reference) {
  MapUnit unit;
  double distance = 0;
  Check(GetSpatialReferenceInfo(reference, &unit));
  GetPropertyAsDouble(request, u"distance", &distance);
  return {.location = ReadGeometry<IPoint>(request, u"location", reference),
          .distance = DistanceToMapUnits(distance, DistanceUnit::kMeters, unit),
          .tolerance = DistanceToMapUnits(100, DistanceUnit::kMeters, unit),
          .is_geographic = unit.IsGeographic()};
}

HRESULT RankPOICandidates(const AddressTypeRanks& types, const WantedPlace& place,
                          ComPtr<IArray>* candidates) {
  return Guard([&] {
    if (!*candidates) *candidates = NewArray();
    int32_t count = 0;
    Check((*candidates)->Count(&count));
    if (count < 2) return S_OK;
    const auto array = candidates->As<IArrayReplace>();
    if (!array) return E_NOINTERFACE;

    std::map<String, int32_t, LessNoCase> groups;
    std::vector<Candidate> list(count);
    for (int32_t i = 0; i < count; ++i) {
      Candidate& candidate = list[i];
      candidate.index = i;
      Check((*candidates)->Element(i, candidate.element.Out()));
      const auto values = candidate.element.As<IPropertySet>();
      if (!values) continue;
      String group, type;
      GetPropertyAsString(values.Get(), u"Loc_name", &group);
      GetPropertyAsString(values.Get(), u"Addr_type", &type);
      if (CompareNoCase(type, u"POI") == 0) group = u"POI";
      candidate.group = groups.try_emplace(group, groups.size()).first->second;
      GetPropertyAsDouble(values.Get(), u"Score", &candidate.score);
      if (const auto at = types.find(type); at != types.end()) {
        candidate.priority = at->second.priority;
        candidate.number = at->second.number;
      }
      if (!place.location) continue;
      Variant shape;
      if (Succeeded(values->GetProperty(u"Shape", shape.Out()))) {
        if (const auto point = ObjectOf<IPoint>(shape)) {
          candidate.distance = DistanceTo(place, point.Get());
        }
      }
      candidate.rank = RankByPlace(candidate.score, candidate.distance, place.distance);
    }
    MergeSort(&list, place.location ? place.tolerance : kUnknown);
    for (int32_t i = 0; i < count; ++i) Check(array->Replace(i, list[i].element.Get()));
    return S_OK;
  });
}

}  // namespace Vrel
