// All candidates for an address, best first; an empty array when there are none. Those of a composite
// are in the order of its participants. Each is an IPropertySet.
#ifndef INTERFACES_LOCATORS_ADDRESS_CANDIDATES_H_
#define INTERFACES_LOCATORS_ADDRESS_CANDIDATES_H_

#include "platform/com/com.h"

namespace Vrel {

struct IArray;
struct IFields;
struct IPropertySet;

struct IAddressCandidates : IUnknown {
  static constexpr GUID kIid = Uuid("600A5899-DDC1-11D3-9F74-00C04F8ED1C4");
  virtual HRESULT GetCandidateFields(IFields** out) = 0;  // the names in a candidate
  virtual HRESULT FindCandidates(IPropertySet* address, IArray** out) = 0;
};

struct IAddressCandidates2 : IAddressCandidates {
  static constexpr GUID kIid = Uuid("E62C17A3-595A-4A07-B862-A870ABA99A98");
  using Extends = IAddressCandidates;
  // Only from the minimum match score on.
  virtual HRESULT FindMatchingCandidates(IPropertySet* address, IArray** out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_ADDRESS_CANDIDATES_H_
