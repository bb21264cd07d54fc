// One locator for all brokers of a process: repeated requests are answered from a cache, and up to
// ten matches run at once, each on a copy of the locator.
//
//   std::shared_ptr<const SharedLocator> world = GetSharedAdapter(key, opened.Get());
//   participant->SetLocator(world->adapter.Get());
//
// Requests and answers are copied into and out of the cache, so a caller may change what it gets.
//
// All else is handed on to the locator. It answers only the interfaces that the locator answers too,
// so callers see what that can really do. A setting that changes its value, and new properties, empty
// the cache and reach each copy before its next match.
#ifndef COMPOSITE_LOCATOR_ADAPTER_H_
#define COMPOSITE_LOCATOR_ADAPTER_H_

#include <array>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>

#include "interfaces/locators/address_candidates.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_impl.h"
#include "interfaces/locators/map_extent_support.h"
#include "interfaces/locators/reverse_geocoding.h"
#include "interfaces/locators/setting_changes.h"
#include "interfaces/locators/single_line_address_input.h"
#include "locators/base/locator_setting.h"
#include "locators/batch/row_matcher.h"
#include "platform/core/lock.h"
#include "platform/data/property_set.h"
#include "platform/system/privacy.h"

namespace Vrel {

class LocatorAdapter final
    : public WithSettings<Unknown, ILocator, IAddressGeocoding, IMapExtentSupport,
                          IGeocodingProperties, IAddressCandidates2, ISingleLineAddressInput,
                          ILocatorImpl, IReverseGeocoding, ISettingChanges, ITableGeocoding> {
 public:
  // Throws a StatusError for a locator that cannot be copied.
  explicit LocatorAdapter(ILocator* locator);

  HRESULT GetName(BSTR* out) override { return Get(&ILocator::GetName, out); }
  HRESULT GetDescription(BSTR* out) override { return Get(&ILocator::GetDescription, out); }
  HRESULT SetDescription(const char16_t* text) override {
    return Forward(&ILocator::SetDescription, text);
  }
  HRESULT GetCategory(BSTR* out) override { return Get(&ILocator::GetCategory, out); }
  HRESULT CreateUserInterface(IUnknown** out) override {
    return Get(&ILocator::CreateUserInterface, out);
  }

  HRESULT SetName(const char16_t* name) override { return Forward(&ILocatorImpl::SetName, name); }
  HRESULT SetCategory(const char16_t* category) override {
    return Forward(&ILocatorImpl::SetCategory, category);
  }
  // A copy. Locators may hand out their own set, and a change to that would go unseen.
  HRESULT GetProperties(IPropertySet** out) override;
  HRESULT SetProperties(IPropertySet* properties) override;
  uint64_t CountSettingChanges() override;

  HRESULT GetAddressFields(IFields** out) override {
    return Get(&IAddressInputs::GetAddressFields, out);
  }
  HRESULT GetDefaultInputFieldNames(const char16_t* field, VARIANT* out) override {
    return out ? Forward(&IAddressInputs::GetDefaultInputFieldNames, field, out) : E_POINTER;
  }
  HRESULT SetDefaultInputFieldNames(const char16_t* field, const VARIANT& names) override {
    return Forward(&IGeocodingProperties::SetDefaultInputFieldNames, field, names);
  }
  HRESULT GetSingleLineAddressField(IField** out) override {
    return Get(&ISingleLineAddressInput::GetSingleLineAddressField, out);
  }
  HRESULT GetSingleLineFieldNames(VARIANT* out) override {
    return Get(&ISingleLineAddressInput::GetSingleLineFieldNames, out);
  }
  HRESULT GetMatchFields(IFields** out) override {
    return Get(&IAddressGeocoding::GetMatchFields, out);
  }
  HRESULT GetCandidateFields(IFields** out) override {
    return Get(&IAddressCandidates::GetCandidateFields, out);
  }
  HRESULT CheckLocatorValid() override { return Forward(&IAddressGeocoding::CheckLocatorValid); }

  // S_FALSE and no match when all copies are busy for 2 seconds, or as many times longer as the
  // property "RequestTimeout" says.
  HRESULT GeocodeAddress(IPropertySet* address, IPropertySet** match) override;
  HRESULT FindCandidates(IPropertySet* address, IArray** out) override;
  HRESULT FindMatchingCandidates(IPropertySet* address, IArray** out) override;
  HRESULT ReverseGeocode(IPoint* point, VARIANT_BOOL intersection, IPropertySet** out) override;
  // On a new copy of the locator: tables of several participants can depend on each other's
  // answers.
  HRESULT MatchTable(ITable* input, const char16_t* address_fields, const char16_t* where_clause,
                     IUnknown* output, const char16_t* output_fields, IPropertySet* fields_to_copy,
                     ITrackCancel* tracker) override;
  HRESULT NewRowMatcher(IRowMatcher** out) override;  // the same

 protected:
  HRESULT InternalQueryInterface(const GUID& iid, void** out) override;
  HRESULT ReadSetting(const LocatorSetting& setting, Variant* out) override;
  HRESULT WriteSetting(const LocatorSetting& setting, const Variant& value) override;

 private:
  static constexpr size_t kCopies = 10;
  static constexpr size_t kMaxAnswers = 200;

  // E_NOINTERFACE when the locator lacks the interface.
  template <class I, class... Parameters, class... Arguments>
  static HRESULT Call(ILocator* locator, HRESULT (I::*method)(Parameters...),
                      const Arguments&... arguments) {
    const ComPtr<I> face = QueryFor<I>(locator);
    return face ? (face.Get()->*method)(arguments...) : E_NOINTERFACE;
  }
  HRESULT Run(const std::function<HRESULT()>& call);  // with the lock
  template <class I, class... Parameters, class... Arguments>
  HRESULT Forward(HRESULT (I::*method)(Parameters...), const Arguments&... arguments) {
    return Run([&] { return Call(locator_.Get(), method, arguments...); });
  }
  template <class I, class T>
  HRESULT Get(HRESULT (I::*getter)(T*), T* out) {
    return out ? Forward(getter, out) : E_POINTER;
  }

  template <class I>
  HRESULT FindCandidates(IPropertySet* address, HRESULT (I::*find)(IPropertySet*, IArray**),
                         const char16_t* kind, IArray** out);
  HRESULT MatchWithCopy(IPropertySet* address, IPropertySet** match);

  // Gives the answer that is remembered, or asks and remembers it. Answers are property sets or
  // arrays of them.
  template <class T, class Ask>
  HRESULT Remember(IPropertySet* question, T** out, const Ask& ask);
  bool FindAnswer(IPropertySet* question, IUnknown** out);
  void KeepAnswer(IPropertySet* question, IUnknown* answer, uint64_t generation);
  void ForgetAnswers();

  const ComPtr<ILocator> locator_;
  HmCriticalSection lock_;  // held while the locator is asked

  HmCriticalSection answers_lock_;  // never held while a locator is asked
  struct Answer {
    ComPtr<IPropertySet> question;
    ComPtr<IUnknown> answer;
  };
  std::deque<Answer> answers_;            // newest first
  std::atomic<uint64_t> generation_ = 1;  // counts how often the answers became invalid

  struct Copy {
    ComPtr<ILocator> locator;  // null until it is needed
    uint64_t generation = 0;   // whose settings and properties it has
    bool is_busy = false;      // guarded by the lock of the copies
  };
  std::array<Copy, kCopies> copies_;
  void BringUpToDate(Copy* copy);  // which nobody else uses

  std::atomic<uint32_t> longest_wait_ = 2000;  // milliseconds
  HmCriticalSection copies_lock_;
  std::condition_variable_any has_free_copy_;
};

struct SharedLocator {
  String key;
  NamedBy by;                       // a locator asks only what all who name it may read
  ComPtr<IPropertySet> properties;  // as it was opened
  ComPtr<ILocator> adapter;
};

// All who open a locator with the same properties and give the same key get the same one, until the last of them
// lets it go. The key says where the locator lies and who may change its settings. Throws a StatusError for one
// that cannot be copied.
std::shared_ptr<const SharedLocator> GetSharedAdapter(const String& key, ILocator* locator);

}  // namespace Vrel

#endif  // COMPOSITE_LOCATOR_ADAPTER_H_
