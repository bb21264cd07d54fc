// What a broker keeps of its remote participants, so that it need not ask their servers whenever it
// starts.
//
//   const auto cache = MakeCounted<CLocatorCache>();
//   HRESULT hr = cache->Load(path);                       // a missing file is no failure
//   …
//   hr = cache->CacheLocator(u"World", name, workspace, &was_known, locator.Out());
//   if (hr == S_FALSE) … open the participant in the ordinary way …
//   …
//   if (cache->Save(&was_written) == S_FALSE) report(cache->TakeMessage());
//
// The file, in UTF-16 without a byte-order mark. Objects stand in the form of XmlSerializer.
//
//   <Cache version="2" BrokerFolder="/data/loc">         empty where the file lies beside its broker
//     <Locator Name="World">                             by participant name
//       <AddressFields>…</AddressFields>                 and CandidateFields,
//         IntersectionCandidateFields, StandardizedFields, StandardizedIntersectionFields,
//         ResultFields, Properties, ServerProperties, SingleLineAddressField
//       <DefaultFieldNames><Name Value="Full Address"/>…</DefaultFieldNames>
//       <AddressDefaultFieldNames>
//         <AddressField Name="City"><DefaultFieldNames>…</DefaultFieldNames></AddressField>…
//       </AddressDefaultFieldNames>
//       <SubLocators><Locator Name="…">…</Locator>…</SubLocators>
//     </Locator>…
//   </Cache>
//
// What a locator does not have is missing. Addresses of servers and secrets are never written. An
// entry is not renewed: delete the file when a server's locator has changed. Names count by letter
// case. A cache serves one thread; its records may be released by any.
#ifndef BROKER_LOCATOR_CACHE_H_
#define BROKER_LOCATOR_CACHE_H_

#include <map>
#include <optional>

#include "interfaces/module/core/counting.h"
#include "platform/core/values.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"

namespace Vrel {

struct ILocator;
struct ILocatorWorkspace;
struct ILocatorWorkspaceName;

// The description of one locator. Without an interface its members stay empty.
struct SRemoteAddressLocatorCache : Geocoding::CReferenceCountedBase {
  ComPtr<IFields> address_fields;
  ComPtr<IFields> candidate_fields;
  ComPtr<IFields> intersection_candidate_fields;
  ComPtr<IFields> standardized_fields;
  ComPtr<IFields> standardized_intersection_fields;
  ComPtr<IFields> result_fields;
  ComPtr<IField> single_line_address_field;
  Variant default_field_names;  // of the single-line field: one text or an array
  ComPtr<IPropertySet> properties;
  ComPtr<IPropertySet> server_properties;
  std::map<String, Variant> address_default_field_names;  // by address field
  using Records = std::map<String, Geocoding::CRefHandle<SRemoteAddressLocatorCache>>;
  Records sub_locators;  // of a composite
};

class CLocatorCache : public Geocoding::CReferenceCountedBase {
 public:
  // The one that the settings of a broker want: "<name>.cache" in "RemoteLocatorCacheLocation", else in its workspace. Null
  // when "UseRemoteLocatorCache" is not 1, or for a broker that lies nowhere. Without a name "ServedLocatorName" is
  // required. Throws.
  static Geocoding::CRefHandle<CLocatorCache> Open(IPropertySet* settings,
                                                   ILocatorWorkspaceName* workspace,
                                                   const std::optional<String>& name = {});

  // A file that cannot be read, or is of another version or broker, gives an empty cache. Save
  // replaces these, but no file that is not a cache, since settings may name any file. Fails for a
  // damaged entry.
  HRESULT Load(const String& path);

  // A locator that stands for the participant. `was_known` says that no server was asked for it.
  // S_FALSE and null for a participant that is not remote, and where the host has no class for such
  // locators.
  HRESULT CacheLocator(const String& participant, const String& locator_name,
                       ILocatorWorkspace* workspace, bool* was_known, ILocator** out);

  // Writes the file when something was added. S_FALSE when it cannot be made; the next call then
  // tries again.
  HRESULT Save(bool* was_written);
  const String& Path() const { return path_; }
  String TakeMessage() { return std::exchange(message_, {}); }  // why the file could not be made

 private:
  String path_, broker_folder_;
  SRemoteAddressLocatorCache::Records locators_;
  bool is_changed_ = false;
  String message_;
};

}  // namespace Vrel

#endif  // BROKER_LOCATOR_CACHE_H_
