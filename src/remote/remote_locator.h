// A locator that asks a web service. It has no data of its own: an address becomes a request, the
// answer of the service becomes candidates.
//
//   class NAVTEQAddressLocator final : public RemoteLocator {
//    public:
//     explicit NAVTEQAddressLocator(IUnknown* outer = nullptr)
//         : RemoteLocator(outer, kService, std::make_shared<RemoteSettings>()) {}
//    protected:
//     Candidates RequestCandidates(IPropertySet* address, bool for_match) override { … }
//     …
//   };
//
// The base is the whole component. A service is its tables (RemoteService) and a few functions:
// complete the settings, ask for an address, ask for a point.
//
// A request that gets no answer finds nothing and is no failure, so that a composite asks its next
// participant; the log says why. Before the first successful SetProperties a request gives
// E_UNEXPECTED.
//
// Threads: one at a time, unlike other locators. Each locator has its own connection: clone it to
// send several requests at once.
#ifndef REMOTE_REMOTE_LOCATOR_H_
#define REMOTE_REMOTE_LOCATOR_H_

#include <memory>
#include <span>
#include <variant>

#include "interfaces/locators/address_candidates.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/batch_geocoding.h"
#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_display_name.h"
#include "interfaces/locators/locator_impl.h"
#include "interfaces/locators/map_extent_support.h"
#include "interfaces/locators/reverse_geocoding.h"
#include "interfaces/locators/single_line_address_input.h"
#include "locators/base/locator_setting.h"
#include "locators/base/stored_locator.h"
#include "locators/batch/batch_request.h"
#include "module/values/properties.h"
#include "platform/core/values.h"
#include "platform/geometry/geometry.h"
#include "remote/answers.h"
#include "remote/service_tables.h"

namespace Vrel {

class WebServiceClient;

// What the properties of a locator say. Never changed, only replaced as a whole; copies of a
// locator share it.
struct RemoteSettings {
  virtual ~RemoteSettings() = default;

  String url;                         // of the service; each request appends to it
  String credential;                  // goes into the URL as it is
  String service_name, reverse_name;  // appended to the URL
  int32_t timeout = 1;                // seconds
  Variant user_interface, workspace, in_columns, out_columns;  // only kept

  // Tarnwell.
  String reverse_credential;
  String map_url, map_credential;
  String referer;  // the header of this name; empty: none
  bool uses_version_100 = false, uses_version_210 = false;
};

// Where a property goes. The order of a table is that in which properties are saved.
struct RemoteSettingDef {
  const char16_t* name;
  std::variant<String RemoteSettings::*, Variant RemoteSettings::*, int32_t RemoteSettings::*,
               bool RemoteSettings::*>
      place;
  // The value of a missing text. Null: SetProperties fails without the text or kept value. Missing
  // flags are false, missing numbers 1.
  const char16_t* absent = nullptr;
};

struct RemoteService {
  GUID clsid;
  const char16_t* source;  // for error records: the class in double quotes
  std::span<const InputFieldDef> inputs;
  std::span<const ResponseFieldDef> candidate_fields;  // several rows may fill one field
  std::span<const RemoteSettingDef> settings;
  bool converts_texts;  // a number may stand for a text among the properties
};

class RemoteLocator
    : public TableMembers<SettingMembers<IdentityMembers<WithFaces<
          StoredLocator, ILocator, ILocatorImpl, IAddressCandidates2, ISingleLineAddressInput,
          IAddressGeocoding, ILocatorDisplayName, IBatchGeocoding, IGeocodingProperties,
          IMapExtentSupport, IReverseGeocoding, IClone>>>> {
 public:
  HRESULT CreateUserInterface(IUnknown** out) override;
  HRESULT GetProperties(IPropertySet** out) override;  // a new set
  // A failure changes nothing: the locator goes on with what it had.
  HRESULT SetProperties(IPropertySet* properties) override;

  // Everything but Clone and IsIdentical: E_NOTIMPL.
  HRESULT Clone(IUnknown** out) override;
  HRESULT Assign(IUnknown* source) override;
  HRESULT IsEqual(IUnknown* other, VARIANT_BOOL* out) override;
  HRESULT IsIdentical(IUnknown* other, VARIANT_BOOL* out) override;

  HRESULT GetAddressFields(IFields** out) override;
  HRESULT GetDefaultInputFieldNames(const char16_t* field, VARIANT* out) override;
  HRESULT GetSingleLineAddressField(IField** out) override;
  HRESULT GetSingleLineFieldNames(VARIANT* out) override;
  HRESULT GetCandidateFields(IFields** out) override;
  HRESULT GetMatchFields(IFields** out) override;  // those and "Status"

  HRESULT FindCandidates(IPropertySet* address, IArray** out) override;
  HRESULT FindMatchingCandidates(IPropertySet* address, IArray** out) override;
  // The first candidate.
  HRESULT GeocodeAddress(IPropertySet* address, IPropertySet** match) override;
  HRESULT CheckLocatorValid() override { return S_OK; }
  // Nothing there: S_FALSE and an empty set. "Shape" is in WGS 1984.
  HRESULT ReverseGeocode(IPoint* point, VARIANT_BOOL intersection, IPropertySet** out) override;

  HRESULT SetDefaultInputFieldNames(const char16_t*, const VARIANT&) final { return E_NOTIMPL; }

 protected:
  // `settings`: what holds until properties are set, of the type that CompleteSettings makes.
  RemoteLocator(IUnknown* outer, const RemoteService& service,
                std::shared_ptr<const RemoteSettings> settings);
  // A copy has the settings, the names and the workspace, and a connection of its own.
  RemoteLocator(const RemoteLocator& other);
  ~RemoteLocator() override;

  GUID ClassIdentifier() const override { return service_.clsid; }
  const char16_t* GetErrorSource() const override { return service_.source; }

  HRESULT MatchBatch(const BatchRequest& request) override;  // one row after the other
  // No setting: E_NOTIMPL. Tarnwell has two.
  HRESULT ReadSetting(const LocatorSetting&, Variant*) override { return E_NOTIMPL; }
  HRESULT WriteSetting(const LocatorSetting&, const Variant&) override { return E_NOTIMPL; }

  // ---- What each service does itself; all throw a StatusError ----------------------------------

  virtual ComPtr<RemoteLocator> Copy() const = 0;  // MakeObject<Itself>(*this)

  // The record to keep. `read` holds what the table of the service names.
  virtual std::shared_ptr<const RemoteSettings> CompleteSettings(RemoteSettings read,
                                                                 IPropertySet* properties) const;
  // Further properties, behind those of the table.
  virtual void SaveMore(IPropertySet*) const {}

  // The candidates for an address, with "Status". `for_match`: only from the minimum match score
  // on.
  virtual Candidates RequestCandidates(IPropertySet* address, bool for_match) = 0;
  // What is at a point, ready for the host; null when there is nothing.
  virtual ComPtr<IPropertySet> RequestAddress(double longitude, double latitude) = 0;

  // ---- For them --------------------------------------------------------------------------------

  const RemoteSettings& settings() const { return *settings_; }
  // Takes other settings at once, as setters do.
  void Replace(std::shared_ptr<const RemoteSettings> settings) { settings_ = std::move(settings); }
  // WGS 1984 with x from -180 to 180 and y from -90 to 90.
  ISpatialReference* degrees() const { return degrees_.Get(); }

  // Requests the URL `service_url` + `name` + "?" + `query` and returns the text of the answer, empty
  // when none came. Throws E_INVALIDARG, and sends nothing, when `name` leads elsewhere than below
  // the service: a credential goes with it.
  String Fetch(const String& service_url, const String& name, const String& query);
  // "searchExtent" of an address as a box in degrees, null when there is none. E_FAIL for a value
  // that is no envelope.
  ComPtr<IEnvelope> GetSearchExtent(IPropertySet* address) const;

 private:
  ComPtr<IFieldsEdit> MakeCandidateFields() const;
  HRESULT Find(IPropertySet* address, bool for_match, IArray** out);  // else without "Status"

  const RemoteService& service_;
  std::shared_ptr<const RemoteSettings> settings_;
  std::unique_ptr<WebServiceClient> client_;  // null until properties were set
  ComPtr<ISpatialReference> degrees_;
};

}  // namespace Vrel

#endif  // REMOTE_REMOTE_LOCATOR_H_
