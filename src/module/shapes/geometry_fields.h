// The shape field among others, and the spatial reference of its shapes.
#ifndef MODULE_SHAPES_GEOMETRY_FIELDS_H_
#define MODULE_SHAPES_GEOMETRY_FIELDS_H_

#include "platform/com/com.h"

namespace Vrel {

struct IField;
struct IFields;
struct ISpatialReference;

// The first field of shapes; E_FAIL when there is none.
HRESULT FindGeometryField(IFields* fields, IField** out);
// A copy of its spatial reference. A failure also when it has none.
HRESULT GetGeometryFieldDefinition(IFields* fields, ISpatialReference** out);
// The same for the answers of a locator; E_NOINTERFACE for an object that geocodes no addresses.
HRESULT GetClassGeometryDefinition(IUnknown* locator, ISpatialReference** out);

}  // namespace Vrel

#endif  // MODULE_SHAPES_GEOMETRY_FIELDS_H_
