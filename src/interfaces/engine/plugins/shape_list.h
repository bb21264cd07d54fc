// A list of candidates that knows where they lie before it makes them. Methods that work with the
// streets of a search get one: of hundreds they mostly want a few.
//
//   const ComPtr<IShapeList> list = streets.As<IShapeList>();            // or null
//   StreetEnds ends;
//   if (list) Check(list->GetEnds({}, &ends));
//   if (IsWanted(ends[0])) streets->Element(ends[0].street, street.Out());
#ifndef INTERFACES_ENGINE_PLUGINS_SHAPE_LIST_H_
#define INTERFACES_ENGINE_PLUGINS_SHAPE_LIST_H_

#include <memory>
#include <vector>

#include "interfaces/index/structures/extent.h"
#include "platform/com/com.h"

namespace Vrel {

struct StreetEnd;
using StreetEnds = std::shared_ptr<const std::vector<StreetEnd>>;

struct IShapeList : IUnknown {
  static constexpr GUID kIid = Uuid("1A7E0BD1-A301-408B-8E57-D349DFAAC5B0");
  // Of all candidates that are lines. Those in places that the filter does not want may be missing.
  virtual HRESULT GetEnds(const BoxFilter& wants, StreetEnds* out) = 0;
  // Whether the candidate scores less than this, as far as it shows before it is made.
  virtual bool IsBelow(double score, int32_t index) = 0;
  // Its names as numbers, which other lists of the request have for the same names, too. Empty when
  // they do not show before it is made.
  virtual HRESULT GetNames(int32_t index, std::vector<uint32_t>* out) = 0;
  // The request wants its best answer only: of several at one place, one is enough.
  virtual bool WantsBest() = 0;
  // From the place near which the request looks, in the coordinates of the shapes; 0 without one.
  virtual double GetDistance(double x, double y) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_ENGINE_PLUGINS_SHAPE_LIST_H_
