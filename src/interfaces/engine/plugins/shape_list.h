// A list of candidates that knows where they lie before it makes them. Methods that work with the
// streets of a search get one: of hundreds they mostly want a few.
//
//   const ComPtr<IShapeList> shapes = streets.As<IShapeList>();          // or null
//   if (shapes) Check(shapes->GetShape(i, shape.Out()));
//   if (IsWanted(shape.Get())) streets->Element(i, street.Out());
#ifndef INTERFACES_ENGINE_PLUGINS_SHAPE_LIST_H_
#define INTERFACES_ENGINE_PLUGINS_SHAPE_LIST_H_

#include "platform/com/com.h"

namespace Vrel {

struct IPrimitiveShape;

struct IShapeList : IUnknown {
  static constexpr GUID kIid = Uuid("E2B7C0D4-6F19-4A83-8D5E-3B0C9A71F264");
  // See IDatabaseRecord::GetShape.
  virtual HRESULT GetShape(int32_t index, IPrimitiveShape** out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_ENGINE_PLUGINS_SHAPE_LIST_H_
