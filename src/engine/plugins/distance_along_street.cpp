#include "engine/plugins/distance_along_street.h"

#include "engine/plugins/candidate.h"
#include "engine/plugins/street_walk.h"
#include "module/values/objects.h"
#include "platform/geometry/coordinate_system.h"

namespace Vrel {

namespace {

// The first of those with the highest score; null when none has one.
ComPtr<ICandidate> FindBest(IArray* candidates) {
  ComPtr<ICandidate> best;
  double best_score = 0;
  ForEachCandidate(candidates, [&](const ComPtr<ICandidate>& candidate) {
    double score = 0;
    if (!candidate) return;
    Check(candidate->GetScore(&score));
    if (!(score > best_score)) return;
    best = candidate;
    best_score = score;
  });
  return best;
}

}  // namespace

void DistanceAlongStreet::Run(const PluginArguments& arguments, IPropertySet*, Variant* out) {
  const ComPtr<IArray> streets = ObjectOf<IArray>(arguments.Single(0));
  const double distance = arguments.Number(1);
  const DistanceUnit unit = VariantToUnits(arguments.Single(2));
  const double bearing = arguments.Number(3);
  const Variant start = arguments.Single(4);

  ComPtr<IPoint> place = ObjectOf<IPoint>(start);
  ComPtr<ICandidate> source;
  if (const ComPtr<IArray> candidates = ObjectOf<IArray>(start); !place && candidates) {
    source = FindBest(candidates.Get());
    ComPtr<IGeometry> shape;
    const HRESULT hr = source ? source->GetShape(shape.Out()) : S_OK;
    if (IsReadFailure(hr)) throw StatusError{hr};
    place = shape.As<IPoint>();
  }
  if (!streets || !place) return;
  ComPtr<IPoint> projected;  // the caller's point stays as it is
  double x = 0, y = 0;
  Check(CloneAs(place.Get(), projected.Out()));
  Check(projected->Project(reference_.reference.Get()));
  Check(projected->GetXY(&x, &y));

  *out = ComPtr<IUnknown>();
  StreetWalk::Place end;
  const HRESULT hr = Guard([&] {
    StreetWalk walk(x, y, reference_.unit.IsGeographic());
    ForEachCandidate(streets.Get(), [&](const ComPtr<ICandidate>& street) {
      if (!street) return;
      const ComPtr<IPrimitiveShape> shape = ReadStreetShape(street.Get());
      if (shape) walk.AddStreet(shape);
    });
    return walk.FindEnd(DistanceToMapUnits(distance, unit, reference_.unit), bearing * kDegree,
                        &end)
               ? S_OK
               : S_FALSE;
  });
  if (IsReadFailure(hr)) throw StatusError{hr};
  if (hr != S_OK) return;  // streets that cannot be followed lead nowhere

  const ComPtr<Candidate> found =
      MakeCandidateAt(end.x, end.y, end.z, reference_.reference.Get(), source.Get());
  double score = 0;
  if (source) Check(source->GetScore(&score));
  found->match_address = u"****";
  found->score = score;
  Check(found->SetProperty(u"Bearing", Variant(bearing)));
  Check(found->SetProperty(u"Distance", Variant(distance)));
  Check(found->SetProperty(u"Units", Variant(NameOfUnits(unit))));
  *out = found.As<ICandidate>();
}

}  // namespace Vrel
