/*
 * Turns a broker's flat property set into working parts: usage flags, an optional locator cache,
 * and the opened participant. The cache is read first and handed to OpenBrokerParticipant, which
 * also accepts an empty one. That function opens the workspace, then looks up the locator in it,
 * and finally reads the flags for the new WL. Both HRESULT functions store their result as the
 * last step, after the calls that can fail.
 */
#include "broker/participant_opening.h"

#include "composite/locator_adapter.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "module/values/paths.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "module/workspaces/locator_connection.h"
#include "platform/com/com_object.h"

namespace Vrel {

using Geocoding::CRefHandle;
using Geocoding::MakeCounted;

// A missing key takes the value given as absent, so a participant without keys is used in find and
// batch but has none of the other flags. For "World" the last key read is "CL.World.UseDirectly".
ParticipantFlags ReadParticipantFlags(IPropertySet* properties, const String& name) {
  const auto flag = [&](const char16_t* key, bool absent) {
    bool value = absent;
    GetPropertyBoolDefault(properties, (u"CL." + name + u'.' + key).c_str(), &value, absent);
    return value;
  };
  return {
      .gazetteer = flag(u"Gazetteer", false),
      .geo_coordinate = flag(u"GeoCoordinate", false),
      .use_in_find = flag(u"UseInFind", true),
      .use_in_batch = flag(u"UseInBatch", true),
      .geo_name = flag(u"GeoName", false),
      .use_directly = flag(u"UseDirectly", false),
  };
}

HRESULT ReadLocatorCache(IPropertySet* properties, const String& folder,
                         CRefHandle<CLocatorCache>* out) {
  if (!properties) return E_INVALIDARG;
  return Guard([&] {
    // Reset comes first, so a cache that is switched off or fails to load does not leave the
    // caller with an earlier one.
    out->Reset();
    int32_t is_used = 1;
    GetPropertyAsLong(properties, u"UseRemoteLocatorCache", &is_used, 1);
    // A missing property counts as 1. Values such as -1 or 2 switch the cache off just as 0 does.
    if (is_used != 1) return S_OK;
    String location;
    GetPropertyAsString(properties, u"RemoteLocatorCacheLocation", &location, folder);
    String path = RequiredText(properties, u"ServedLocatorName") + u".cache";
    if (!NormalizePath(&path, location)) return E_FAIL;
    const auto cache = MakeCounted<CLocatorCache>();
    Check(cache->Load(path));
    *out = cache;
    return S_OK;
  });
}

HRESULT OpenBrokerParticipant(IPropertySet* properties, const String& name,
                              const CRefHandle<CLocatorCache>& cache, std::shared_ptr<WL>* out) {
  if (!properties) return E_INVALIDARG;
  return Guard([&] {
    const String key = u"CL." + name + u'.';
    String workspace_text, base_folder, adapter;
    const String locator_name = RequiredText(properties, (key + u"Name").c_str());
    Variant text;
    // The key is optional and leaves the text empty when missing, but a value that cannot become
    // text is an error.
    if (Succeeded(properties->GetProperty((key + u"LocWks").c_str(), text.Out()))) {
      Check(VariantToString(text, &workspace_text));
    }
    GetPropertyAsString(properties, u"DefaultPath", &base_folder);
    GetPropertyAsString(properties, (key + u"Adapter").c_str(), &adapter);

    ComPtr<ILocatorWorkspace> workspace;
    ComPtr<ILocator> known, locator;
    Check(OpenWorkspaceFromConnectionText(workspace_text, base_folder, workspace.Out()));
    bool was_known = false;
    // Without a cache, known stays null and GetSharedAdapter is called with that.
    if (cache) {
      Check(cache->CacheLocator(name, locator_name, workspace.Get(), &was_known, known.Out()));
    }
    Check(LocatorAdapter::GetSharedAdapter(workspace.Get(), locator_name, adapter, known.Get(),
                                           locator.Out()));
    *out = std::make_shared<WL>(name, locator_name, workspace_text, locator.Get(),
                                ReadParticipantFlags(properties, name), adapter);
    return S_OK;
  });
}

}  // namespace Vrel
