// The coordinate reference of stored shapes: numbers and text. It projects nothing; an
// ISpatialReference made from the text does.
#ifndef INTERFACES_INDEX_SEARCH_COORDREF_H_
#define INTERFACES_INDEX_SEARCH_COORDREF_H_

#include "platform/com/com.h"

namespace Vrel {

struct ICoordref : IUnknown {
  static constexpr GUID kIid = Uuid("9E7F034B-2271-4DFB-A3E7-B169009BA36F");
  virtual HRESULT GetXY(double* x_origin, double* y_origin, double* units) = 0;
  virtual HRESULT GetZ(double* origin, double* units) = 0;  // without z E_UNEXPECTED
  // Without m E_UNEXPECTED. A loaded pair 0, 0 is reported as 0, 1.
  virtual HRESULT GetM(double* origin, double* units) = 0;
  virtual HRESULT GetFirstFlag(VARIANT_BOOL* out) = 0;
  virtual HRESULT HasZ(VARIANT_BOOL* out) = 0;
  virtual HRESULT HasM(VARIANT_BOOL* out) = 0;
  virtual HRESULT IsPolygon(VARIANT_BOOL* out) = 0;  // the shapes are areas
  virtual HRESULT GetText(BSTR* out) = 0;            // well-known text, "" without one
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_SEARCH_COORDREF_H_
