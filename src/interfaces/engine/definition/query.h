// Records one after the other: reference data, transformed reference data, a parser's candidates.
//
//   HRESULT hr;
//   while ((hr = query->NextRecord()) == S_OK) {
//     VARIANT city = {};
//     if (Failed(hr = query->GetValue(2, &city))) break;
//     …
//   }
//   if (Failed(hr)) return hr;                         // broken off; S_FALSE is the end
#ifndef INTERFACES_ENGINE_DEFINITION_QUERY_H_
#define INTERFACES_ENGINE_DEFINITION_QUERY_H_

#include <cstdint>

#include "interfaces/index/structures/extent.h"
#include "platform/com/com.h"

namespace Vrel {

struct ICoordref;
struct IRealRecordsProgressor;

struct IQuery : IUnknown {
  static constexpr GUID kIid = Uuid("A7D40A68-A02B-4557-9899-ED6F0416FD5D");
  // The fields of a parser's query. The flags (VT_BOOL) answer in every state, also before the first
  // record and after the end.
  enum ParserField : int32_t {
    kCandidate = 0,
    kTimedOut = 3,
    kEndedByGrammar = 4,  // a "final" alternative has read the request
  };

  virtual HRESULT NextRecord() = 0;
  virtual HRESULT GetFieldCount(int32_t* out) = 0;
  virtual HRESULT GetValue(int32_t field, VARIANT* out) = 0;
  virtual HRESULT GetFieldName(int32_t field, BSTR* out) = 0;
  // "string", "Int", "float", "dateTime", "oid", "uuid" or "geometry".
  virtual HRESULT GetFieldTypeName(int32_t field, BSTR* out) = 0;
  // Starts again, with a condition in SQL or null. The progressor, or null, is told of every record
  // that is read. A parser answers E_NOTIMPL.
  virtual HRESULT Execute(const char16_t* condition, IRealRecordsProgressor* progressor) = 0;
  virtual HRESULT GetCoordref(ICoordref** out) = 0;
  virtual HRESULT GetExtent(ShapeExtent* out) = 0;  // a parser: E_NOTIMPL
  // In kilobytes. Only parsers know; the others answer E_NOTIMPL.
  virtual HRESULT GetMemoryUsage(uint32_t* limit, uint32_t* used, uint32_t* wanted) = 0;
  virtual HRESULT SetMemoryBudget(uint32_t kilobytes) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_ENGINE_DEFINITION_QUERY_H_
