#include "engine/plugins/create_plugin_method.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "engine/plugins/calculate_score.h"
#include "engine/plugins/distance_along_street.h"
#include "engine/plugins/generate_houses_from_range.h"
#include "engine/plugins/grid_references.h"
#include "engine/plugins/interpolate.h"
#include "engine/plugins/intersection.h"
#include "engine/plugins/match_house_to_range.h"
#include "engine/plugins/point_methods.h"
#include "engine/plugins/reverse_geocode_intersections.h"
#include "engine/plugins/value_methods.h"
#include "platform/com/com_object.h"
#include "platform/core/text.h"

namespace Vrel {

namespace {

struct Builtin {
  std::u16string_view name;
  ComPtr<IPluginMethod> (*make)();
};

template <class Method>
ComPtr<IPluginMethod> Make() {
  return MakeObject<Method>();
}

constexpr Builtin kBuiltins[] = {
    {u"Belongs", Make<Belongs>},
    {u"CalculatePermutableScore", Make<CalculatePermutableScore>},
    {u"CalculatePolygonCentroid", Make<CalculatePolygonCentroid>},
    {u"CalculateScore", Make<CalculateScore>},
    {u"Compare", Make<Compare>},
    {u"Concatenate", Make<Concatenate>},
    {u"CreatePoint", Make<CreatePoint>},
    {u"CreatePointGeometry", Make<CreatePointGeometry>},
    {u"CreatePointMGRS", Make<CreatePointMGRS>},
    {u"DirectedOffset", Make<DirectedOffset>},
    {u"DistanceAlongStreet", Make<DistanceAlongStreet>},
    {u"GenerateHousesFromRange", Make<GenerateHousesFromRange>},
    {u"GenerateHousesFromRange_QRN", Make<GenerateHousesFromRange_QRN>},
    {u"Interpolate", Make<Interpolate>},
    {u"Intersection", Make<Intersection>},
    {u"LatLongPlugin", Make<LatLongPlugin>},
    {u"MatchHouseToRange", Make<MatchHouseToRange>},
    {u"MatchHouseToRange_QRN", Make<MatchHouseToRange_QRN>},
    {u"MatchHouseToUSPSRange", Make<MatchHouseToUSPSRange>},
    {u"MatchToFloatRange", Make<MatchToFloatRange>},
    {u"MatchZipPlus4ToRange", Make<MatchZipPlus4ToRange>},
    {u"NoOp", Make<NoOp>},
    {u"OpAdd", Make<OpAdd>},
    {u"OpAnd", Make<OpAnd>},
    {u"OpDivide", Make<OpDivide>},
    {u"OpMultiply", Make<OpMultiply>},
    {u"OpNot", Make<OpNot>},
    {u"OpOr", Make<OpOr>},
    {u"OpSubtract", Make<OpSubtract>},
    {u"OpXor", Make<OpXor>},
    {u"ReverseGeocodeIntersections", Make<ReverseGeocodeIntersections>},
    {u"ReverseMGRS", Make<ReverseMGRS>},
    {u"Select", Make<Select>},
    {u"Substring", Make<Substring>},
    {u"Translate", Make<Translate>},
};

}  // namespace

HRESULT CreatePluginMethod(const char16_t* name, IPluginMethod** out) {
  if (!out) return E_POINTER;
  const auto found =
      std::find_if(std::begin(kBuiltins), std::end(kBuiltins),
                   [&](const Builtin& builtin) { return builtin.name == ViewOf(name); });
  if (found == std::end(kBuiltins)) return E_FAIL;
  return Guard([&] { *out = found->make().Detach(); });
}

}  // namespace Vrel
