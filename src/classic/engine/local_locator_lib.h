// The library behind the classic locators in folders: it turns what a locator is asked into calls
// of the engine, and the engine's records into property sets, fields and rows.
//
//   auto library = CreateObject<ILocatorLib>(kLocalLocatorLibClass);
//   ComPtr<IArray> found;
//   HRESULT hr = library->FindCandidates(locator, Variant(u"150 Main St"), nullptr, found.Out());
//
// It keeps one engine locator open, and with it the reference data, as long as the locator's
// properties allow. All but a few of the properties stay as they were at the first request between
// BeginBatchLocate and EndBatchLocate. A failure of the engine has its text as error information,
// with the source "LocationEngine".
#ifndef CLASSIC_ENGINE_LOCAL_LOCATOR_LIB_H_
#define CLASSIC_ENGINE_LOCAL_LOCATOR_LIB_H_

#include <mutex>

#include "classic/engine/locator_engine.h"
#include "interfaces/classic/engine/locator_lib.h"
#include "module/com/unknown.h"
#include "platform/data/property_set.h"

namespace Vrel {

struct BatchRequest;

class LocalLocatorLib : public WithFaces<Unknown, ILocatorLib> {
 public:
  explicit LocalLocatorLib(IUnknown* outer = nullptr) : WithFaces(outer) {}

  // A value that is neither number nor text gives 0x8004020B.
  HRESULT MatchAddress(ILocator* locator, const VARIANT& values, IArray** out) override;
  HRESULT FindCandidates(ILocator* locator, const VARIANT& values, IEnvelope* extent,
                         IArray** out) override;
  HRESULT ReverseGeocode(ILocator* locator, IPoint* point, VARIANT_BOOL intersection,
                         IPropertySet** out) override;
  HRESULT GetAddressInputs(ILocator* locator, IFields** out) override;
  HRESULT GetOutputFields(ILocator* locator, IFields** out) override;

  // An output field gets the field of the answer with its name, and one with a name of its own that
  // of its place in the list. MatchTable2 takes the address fields together as one line.
  HRESULT MatchTable(ILocator* locator, ITable* input, const char16_t* address_fields,
                     const char16_t* where_clause, IUnknown* output, const char16_t* output_fields,
                     IPropertySet* fields_to_copy, VARIANT_BOOL separate_output,
                     ITrackCancel* tracker) override;
  HRESULT MatchTable2(ILocator* locator, ITable* input, const char16_t* address_fields,
                      const char16_t* where_clause, IUnknown* output, const char16_t* output_fields,
                      IPropertySet* fields_to_copy, VARIANT_BOOL separate_output,
                      VARIANT_BOOL record_output_fields, ITrackCancel* tracker) override;
  HRESULT MatchRows(ILocator* locator, ICursor* rows, const char16_t* address_fields,
                    IUnknown* output, const char16_t* output_fields, IPropertySet* fields_to_copy,
                    ITrackCancel* tracker) override;

  // Nothing to define for properties without "Locator.FactoryCLSID".
  HRESULT DefineLocator(IPropertySet* properties, VARIANT_BOOL refresh, const char16_t* text,
                        ITrackCancel* tracker) override;
  HRESULT RenameLocator(IPropertySet* properties, const char16_t* new_name,
                        ITrackCancel* tracker) override;
  HRESULT DeleteLocator(IPropertySet* properties, ITrackCancel* tracker) override;
  HRESULT CopyLocator(IPropertySet* properties, IPropertySet* target,
                      ITrackCancel* tracker) override;
  HRESULT ValidateLocator(ILocator* locator) override;
  HRESULT ChangePrivileges(IPropertySet*, VARIANT_BOOL, const char16_t*) override {
    return E_NOTIMPL;
  }
  HRESULT GetPrivileges(IPropertySet*, int32_t*) override { return E_NOTIMPL; }

  HRESULT BeginBatchLocate() override;
  HRESULT EndBatchLocate() override;
  HRESULT Reserved() override { return S_OK; }
  HRESULT SetMaxIndexCacheMemoryKB(ILocator* locator, int32_t kilobytes) override;
  HRESULT GetIndexSizeKB(ILocator* locator, int32_t* out) override;

 protected:
  GUID ClassIdentifier() const override { return kLocalLocatorLibClass; }
  const char16_t* GetErrorSource() const override {
    return u"\"vrelLocation.LocalLocatorWorkspace\"";
  }

 private:
  using Turn = std::lock_guard<std::recursive_mutex>;

  // The engine with the locator's current properties. Throws a StatusError.
  LocatorEngine& Open(ILocator* locator);
  // The same with these properties. Opens a new engine when they need other data.
  LocatorEngine& OpenWith(IPropertySet* properties);
  template <class Out, class Call>
  HRESULT Ask(ILocator* locator, Out* out, Call ask);
  HRESULT Match(ILocator* locator, const BatchRequest& request);
  template <class Call>
  HRESULT ChangeIndex(IPropertySet* properties, Call call);

  std::recursive_mutex lock_;  // guards the members below and each engine call
  // Null until the first request. A running batch keeps the engine that it began with.
  std::shared_ptr<LocatorEngine> engine_;
  bool is_batch_ = false;
  ComPtr<IPropertySet> frozen_;  // those of the batch, once a request has come
};

}  // namespace Vrel

#endif  // CLASSIC_ENGINE_LOCAL_LOCATOR_LIB_H_
