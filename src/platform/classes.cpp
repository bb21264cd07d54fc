// The table of all classes of the layer. It stands above all areas: the only file that knows each
// of them. One line a class, ordered by area.
#include "platform/com/class_table.h"
#include "platform/geometry/creators.h"
#include "platform/geometry/geometry.h"

namespace {

constexpr PlatformClass kClasses[] = {
    // com
    {kCategoryManagerClass, nullptr, NewCategoryManager},
    {kErrorListClass, nullptr, NewErrorList},
    {kFileStreamClass, nullptr, NewFileStream},
    // geometry
    {kSpatialReferenceClass, nullptr, NewSpatialReference},
    {kPointClass, nullptr, NewPoint},
    {kEnvelopeClass, nullptr, NewEnvelope},
    {kMultipointClass, nullptr, NewMultipoint},
    {kLineClass, nullptr, NewLine},
    {kPolygonClass, nullptr, NewPolygon},
    {kGeometryDefinitionClass, nullptr, NewGeometryDefinition},
};

}  // namespace

std::span<const PlatformClass> PlatformClasses() { return kClasses; }
