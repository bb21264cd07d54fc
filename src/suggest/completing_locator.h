// A locator that only completes what a user types. It reads suggestions indexes in folders and also
// answers requests for candidates with suggestions. These properties describe it:
//
//   "CL.Locator" = "Streets", "Places"           its participants; by default its own folder is one
//   "CL.Streets.LocWks" = "streets"              folder of the index, relative to its own one
//   "CL.Streets.ConfigPath", ".Category", ".CategoryRank", ".BusinessNameRank"
//   "MaxSuggestCandidates", "CountryPrioritiesPath", "SuggestionLogPath", "LogLevel"
//
// The workspace that opens the locator adds "DefaultPath" and "SafeLocatorName". SetProperties
// opens the indexes. Any number of threads may ask the locator afterwards.
#ifndef SUGGEST_COMPLETING_LOCATOR_H_
#define SUGGEST_COMPLETING_LOCATOR_H_

#include "interfaces/locators/address_candidates.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/completer.h"
#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_impl.h"
#include "interfaces/locators/single_line_address_input.h"
#include "locators/base/stored_locator.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"
#include "suggest/completer.h"

namespace Vrel {

inline constexpr GUID kCompletingLocatorClass = Uuid("31EC0394-8B1D-4AD3-84E2-0D553E28B7A9");

class CompletingLocator
    : public IdentityMembers<WithFaces<StoredLocator, ILocator, ILocatorImpl, IAddressCandidates2,
                                       ISingleLineAddressInput, IAddressGeocoding, IAddressInputs,
                                       ICompleter, ICategoryHierarchyReader>> {
 public:
  explicit CompletingLocator(IUnknown* outer = nullptr) : WithFaces(outer) {}

  HRESULT CreateUserInterface(IUnknown** out) override;  // E_FAIL: there is none

  HRESULT GetProperties(IPropertySet** out) override;  // returns a copy
  HRESULT SetProperties(IPropertySet* properties) override;

  HRESULT GetCandidateFields(IFields** out) override;
  HRESULT FindCandidates(IPropertySet* address, IArray** out) override {
    return Suggest(address, out);
  }
  HRESULT FindMatchingCandidates(IPropertySet* address, IArray** out) override {
    return Suggest(address, out);
  }
  HRESULT GetMatchFields(IFields** out) override;
  HRESULT GeocodeAddress(IPropertySet*, IPropertySet**) override { return E_NOTIMPL; }
  HRESULT MatchTable(ITable*, const char16_t*, const char16_t*, IUnknown*, const char16_t*,
                     IPropertySet*, ITrackCancel*) override {
    return E_NOTIMPL;
  }
  HRESULT CheckLocatorValid() override { return S_OK; }

  HRESULT GetAddressFields(IFields** out) override;  // returns none, since the input is one line
  HRESULT GetDefaultInputFieldNames(const char16_t* field, VARIANT* out) override;
  HRESULT GetSingleLineAddressField(IField** out) override;
  HRESULT GetSingleLineFieldNames(VARIANT* out) override;

  // Each row also has "Match_time", the milliseconds that the whole request took. Returns E_FAIL
  // until SetProperties has succeeded.
  HRESULT Suggest(IPropertySet* request, IArray** out) override;
  HRESULT GetCategoryHierarchy(IArray** out) override;

 protected:
  GUID ClassIdentifier() const override { return kCompletingLocatorClass; }

 private:
  ComPtr<IPropertySet> properties_ = NewPropertySet();
  ComPtr<Completer> completer_;
  Completer::Logger log_;
};

}  // namespace Vrel

#endif  // SUGGEST_COMPLETING_LOCATOR_H_
