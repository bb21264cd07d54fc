// One answer to a request: its score, its address, its place, and values computed when asked for.
// It is a row buffer, whose GetValue gives the texts of the computed fields and below 0 the shape,
// and answers IPropertySet, too.
//
//   double score = 0;
//   candidate->GetScore(&score);                       // 1.0 is perfect, -1.0 not set
//   ComPtr<IPropertySet> values;
//   candidate->GetPropertySet(values.Out());
//   values->GetProperty(u"Match_addr", &address);
#ifndef INTERFACES_ENGINE_PLUGINS_CANDIDATE_H_
#define INTERFACES_ENGINE_PLUGINS_CANDIDATE_H_

#include <cstdint>

#include "platform/com/com.h"
#include "platform/data/rows.h"

namespace Vrel {

class Candidate;
struct IGeometry;
struct IPropertySet;

struct ICandidate : IRowBuffer {
  static constexpr GUID kIid = Uuid("B2EF1B8C-1A97-4815-B7A1-0A8DF1408894");
  using Extends = ICandidate;  // so a query for IRowBuffer fails
  virtual HRESULT GetScore(double* out) = 0;
  virtual HRESULT SetScore(double score) = 0;
  virtual HRESULT GetMatchAddress(BSTR* out) = 0;
  virtual HRESULT SetMatchAddress(const char16_t* address) = 0;
  virtual HRESULT GetShape(IGeometry** out) = 0;  // made once, then kept; null for none
  virtual HRESULT SetShape(IGeometry* shape) = 0;
  virtual HRESULT GetPropertySet(IPropertySet** out) = 0;  // a view, not a copy
  // The values that the view reads first: an IPropertySet, or null.
  virtual HRESULT SetValues(IUnknown* values) = 0;
  // Objects that writers attach, in their order. Beyond the count: 0x80040585.
  virtual HRESULT GetRelated(int32_t index, IUnknown** out) = 0;
  virtual HRESULT AddRelated(IUnknown* object) = 0;
  virtual HRESULT GetRank(double* out) = 0;
  virtual HRESULT SetRank(double rank) = 0;
  virtual HRESULT GetAuxText(BSTR* out) = 0;
  virtual HRESULT SetAuxText(const char16_t* text) = 0;
};

// For the engine, which fills the object directly.
struct ICandidateImpl : IUnknown {
  static constexpr GUID kIid = Uuid("ADE9C36F-20D7-41C5-8E53-EC25107E5E43");
  virtual HRESULT GetObject(Candidate** out) = 0;  // no reference added
};

}  // namespace Vrel

#endif  // INTERFACES_ENGINE_PLUGINS_CANDIDATE_H_
