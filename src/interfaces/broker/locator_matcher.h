// Tells hosts how well each locator of a broker fits a request.
//
//   ComPtr<IMatchesCollection> matches;
//   HRESULT hr = matcher->RateLocators(request.Get(), matches.Out());
//
// An index out of range gives E_INVALIDARG, which is tested before the out-pointer.
#ifndef INTERFACES_BROKER_LOCATOR_MATCHER_H_
#define INTERFACES_BROKER_LOCATOR_MATCHER_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct IAddressEstimateInfo;
struct IPropertySet;
struct IStringList;

// The second interface of an IMatchesCollection: what each word says about the locators.
struct ITokensInfo : IUnknown {
  static constexpr GUID kIid = Uuid("1A48A889-E212-4895-A0B9-5A37897715CA");
  virtual HRESULT GetTokenCount(int32_t* out) = 0;
  virtual HRESULT GetTokenText(int32_t token, BSTR* out) = 0;
  virtual HRESULT GetTokenEntryCount(int32_t token, int32_t* out) = 0;
  virtual HRESULT GetTokenEntryValue(int32_t token, int32_t entry, int32_t* out) = 0;
  virtual HRESULT GetTokenEntryTag(int32_t token, int32_t entry, int32_t* out) = 0;
};

struct IMatchesCollection : IUnknown {
  static constexpr GUID kIid = Uuid("3E4B132D-5B82-470D-8158-6DDC9C537CDB");
  virtual HRESULT GetMatchCount(int32_t* out) = 0;
  virtual HRESULT GetMatchName(int32_t match, BSTR* out) = 0;
  virtual HRESULT GetMatchRating(int32_t match, int32_t* out) = 0;
  virtual HRESULT GetTokensInfo(ITokensInfo** out) = 0;
};

// Requests are those of geocoding.
struct ILocatorMatcher : IUnknown {
  static constexpr GUID kIid = Uuid("FE2E91FD-16F6-44BA-A478-8992FE721261");
  // By phrases where the broker's data allow it, else by single words.
  virtual HRESULT RateLocators(IPropertySet* request, IMatchesCollection** out) = 0;
  virtual HRESULT RateLocatorsByWords(IPropertySet* request, IMatchesCollection** out) = 0;
  virtual HRESULT GetLocatorNames(IStringList* names) = 0;  // fills the caller's list
  virtual HRESULT RateLocators2(IPropertySet* request, IMatchesCollection** out) = 0;  // the same
  // The same; a separate broker process also tells what each word contributed.
  virtual HRESULT RateLocators3(IPropertySet* request, IMatchesCollection** out) = 0;
  // What the text of the request looks like. Always by the broker's own data.
  virtual HRESULT EstimateAddress(IPropertySet* request, IAddressEstimateInfo** out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_BROKER_LOCATOR_MATCHER_H_
