/*
 * Finds the street crossing nearest to a location, from streets that arrive one at a time.
 * ReadParameters comes first, as it sets the reference and the scale. BeginSession then sets the
 * location and the search distance, Run files the ends of a street under their exact coordinates
 * in junctions_, and EndSession answers with the best crossing, or Null, and clears the junctions.
 * Distances are in units of the reference, with longitudes shrunk to match latitudes.
 */
#include "engine/plugins/reverse_geocode_intersections.h"

#include <algorithm>
#include <cmath>

#include "engine/plugins/candidate.h"
#include "engine/plugins/shapes.h"
#include "module/shapes/polyline.h"
#include "module/shapes/shape_points.h"
#include "module/values/properties.h"
#include "platform/geometry/coordinate_system.h"

namespace Vrel {

void ReverseGeocodeIntersections::ReadParameters(IPropertySet* set) {
  ForgetJunctions();
  location_ = {kFar, kFar};
  x_scale_ = 1;
  const LocatorReference read = ReadLocatorReference(set);
  reference_ = read.reference;
  is_projected_ = !read.unit.IsGeographic();
  GetPropertyAsDouble(set, u"SearchDistance", &search_distance_);
  names_ = StreetTexts(set, u"FeatureNameFields");
  side_field_.clear();
  GetPropertyAsString(set, u"SideField", &side_field_);
}

void ReverseGeocodeIntersections::ForgetJunctions() {
  // This points into junctions_, so the two have to be dropped together.
  nearest_ = nullptr;
  best_distance_ = kFar;
  junctions_.clear();
}

HRESULT ReverseGeocodeIntersections::BeginSession(IValueBuffer* buffer) {
  return Guard([&] {
    ForgetJunctions();
    const PluginArguments arguments(buffer);
    arguments.Expect(2, 2);
    const ComPtr<IPoint> point = ObjectOf<IPoint>(arguments.Single(0));
    // If reading the number throws, the distance of an earlier session does not stay in force.
    search_distance_ = 0;
    search_distance_ = arguments.Number(1);
    if (!point) return E_INVALIDARG;
    Check(point->GetXY(&location_.first, &location_.second));
    // At 60 degrees north the scale is 0.5, so 0.02 degrees of longitude count as 0.01. A
    // projected reference keeps the 1 from ReadParameters.
    if (!is_projected_) x_scale_ = std::cos(location_.second * kDegree);
    return S_OK;
  });
}

// ---- Streets -----------------------------------------------------------------------------------

bool ReverseGeocodeIntersections::Street::HasShapeOf(const Street& other) const {
  // A line drawn from the other end is the same shape, so two records of one road do not count as
  // two. The coordinates must agree exactly.
  return points == other.points ||
         std::equal(points.begin(), points.end(), other.points.rbegin(), other.points.rend());
}

bool ReverseGeocodeIntersections::IsHouse(ICandidate* street, IPrimitiveShape* shape) const {
  // Only an area can be a house, and only if a side field is configured; a blank side then makes
  // it one.
  if (side_field_.empty() || !IsArea(shape)) return false;
  ComPtr<IFields> fields;
  Variant side;
  street->GetFields(fields.Out());
  const int32_t position = FindField(fields.Get(), side_field_.c_str());
  if (position >= 0) Check(street->GetValue(position, side.Out()));
  return VariantToText(side).empty();
}

double ReverseGeocodeIntersections::LongitudeFor(const Place& place) const {
  return is_projected_ ? location_.first : TurnTowards(location_.first, place.first, place.first);
}

double ReverseGeocodeIntersections::DistanceTo(const Place& place) const {
  return std::hypot((LongitudeFor(place) - place.first) * x_scale_,
                    location_.second - place.second);
}

void ReverseGeocodeIntersections::Run(const PluginArguments& arguments, IPropertySet*, Variant*) {
  arguments.Expect(1, 1);
  const auto found = arguments.Object<ICandidateImpl>(0);
  Candidate* candidate = nullptr;
  Check(found->GetObject(&candidate));
  auto street = std::make_shared<Street>();
  street->candidate = ComPtr<ICandidate>(candidate);
  street->names = names_.Read(street->candidate.Get());
  const auto is_blank = [](const String& name) { return Trim(name).empty(); };
  if (std::all_of(street->names.begin(), street->names.end(), is_blank)) return;

  const ComPtr<IPrimitiveShape> shape = ShapeOfStreet(candidate);
  if (!shape || IsHouse(street->candidate.Get(), shape.Get())) return;
  ShapePoints points;
  Check(points.Read(shape.Get(), false));
  for (uint32_t i = 0; i < points.point_count(); ++i) {
    street->points.emplace_back(points.xy()[2 * i], points.xy()[2 * i + 1]);
  }
  const auto is_place = [](const Place& place) {
    return std::isfinite(place.first) && std::isfinite(place.second);
  };
  // The ends serve as keys. A NaN equals nothing, itself included, so such an end could not be
  // matched with another.
  if (street->points.empty() || !is_place(street->points.front()) ||
      !is_place(street->points.back())) {
    return;
  }
  NearestOnLine nearest;
  PolylinePointHelper(shape.Get(), LongitudeFor(street->points.front()), location_.second, x_scale_,
                      &nearest);
  street->distance = nearest.distance;

  for (const Place& place : {street->points.front(), street->points.back()}) {
    const double distance = DistanceTo(place);
    // With a best crossing at 30, an end at 40 can no longer win and is left out, while one at 30
    // passes, so that more streets can join that very crossing. The negation also drops a distance
    // that is NaN.
    if (!(distance <= best_distance_ && distance <= search_distance_)) continue;
    const auto found = junctions_.try_emplace(place).first;
    Junction& junction = found->second;
    junction.distance = distance;
    Join(place, &junction, street);
    // Two shapes that run straight on may be one road that changes its name, so they need a corner
    // as well. Three shapes do without one.
    const bool is_crossing = junction.names >= 2 && (junction.shapes >= 3 ||
                                                     (junction.shapes == 2 && junction.has_corner));
    if (!is_crossing) continue;
    nearest_ = &*found;
    best_distance_ = distance;
    // The crossing just found has this very distance and stays, so nearest_ remains valid. Farther
    // places can go, since the test above now refuses their ends.
    std::erase_if(junctions_, [&](const auto& each) { return each.second.distance > distance; });
  }
}

// ---- Junctions ---------------------------------------------------------------------------------

bool ReverseGeocodeIntersections::FormCorner(const Street& a, const Street& b,
                                             const Place& place) const {
  // The direction runs to the far end, not along the first segment, so a curved street counts as
  // its chord. The place must be one of the two ends.
  const auto direction_of = [&](const Street& street) -> Place {
    const Place& end =
        place == street.points.front() ? street.points.back() : street.points.front();
    return {(end.first - place.first) * x_scale_, end.second - place.second};
  };
  const auto [ax, ay] = direction_of(a);
  const auto [bx, by] = direction_of(b);
  const double lengths = std::hypot(ax, ay) * std::hypot(bx, by);
  // A street that ends where it starts has no direction and counts as a corner.
  if (lengths == 0) return true;
  constexpr double kStraight = 2.0943951023931953;  // 120 degrees
  // Rounding can push the cosine just past 1, where acos gives NaN. A right angle, 1.57, is a
  // corner; a straight continuation, 3.14, is not.
  return std::acos(std::clamp((ax * bx + ay * by) / lengths, -1.0, 1.0)) <= kStraight;
}

void ReverseGeocodeIntersections::Join(const Place& place, Junction* junction,
                                       const std::shared_ptr<const Street>& street) {
  bool is_new_shape = true, is_new_name = true;
  for (const auto& other : junction->streets) {
    is_new_shape = is_new_shape && !street->HasShapeOf(*other);
    is_new_name = is_new_name && street->names != other->names;
    if (is_new_shape && !junction->has_corner) {
      junction->has_corner = FormCorner(*street, *other, place);
    }
    if (!is_new_shape && !is_new_name) break;
  }
  junction->shapes += is_new_shape;
  junction->names += is_new_name;
  // A repeat of a known shape and name raises neither count but is kept, so MakeAnswer sees it
  // too.
  junction->streets.push_back(street);
}

// ---- The answer --------------------------------------------------------------------------------

ComPtr<ICandidate> ReverseGeocodeIntersections::MakeAnswer() const {
  const auto& [place, junction] = *nearest_;
  std::vector<std::shared_ptr<const Street>> streets = junction.streets;
  std::stable_sort(streets.begin(), streets.end(),
                   [](const auto& a, const auto& b) { return a->distance < b->distance; });
  const Street& first = *streets.front();
  // The counts of a crossing do not promise such a pair. If the nearest is shape 1 named A, and
  // the others are shape 1 named B and shape 2 named A, none differs in both and the call fails.
  const auto second = std::find_if(streets.begin(), streets.end(), [&](const auto& street) {
    return street->names != first.names && !street->HasShapeOf(first);
  });
  if (second == streets.end()) throw StatusError{E_FAIL};
  const ComPtr<Candidate> crossing = MakeCandidateAt(place.first, place.second, std::nullopt,
                                                     reference_.Get(), first.candidate.Get());
  Check(crossing->AddRelated((*second)->candidate.Get()));
  return crossing.As<ICandidate>();
}

HRESULT ReverseGeocodeIntersections::EndSession(IValueBuffer*, VARIANT* result) {
  if (!result) return E_POINTER;
  Variant answer = Variant::Null();
  const HRESULT hr = Guard([&] {
    if (nearest_) answer = MakeAnswer();
  });
  // This runs after a failure too, so no junctions outlast the session. The result is written on
  // success alone, and VariantClear releases what it held, so the caller must pass an initialized
  // VARIANT.
  ForgetJunctions();
  if (Failed(hr)) return hr;
  VariantClear(result);
  *result = answer.Detach();
  return S_OK;
}

}  // namespace Vrel
