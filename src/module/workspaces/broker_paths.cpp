#include "module/workspaces/broker_paths.h"

#include "module/values/paths.h"
#include "module/values/properties.h"
#include "module/values/texts.h"
#include "module/values/variants.h"
#include "platform/com/com_object.h"
#include "platform/data/property_set.h"
#include "platform/system/files.h"

namespace Vrel {

void ChangeBrokerPaths(IPropertySet* properties, const std::function<void(String*)>& change) {
  for (const char16_t* name : {u"BrokerDataFolder", u"CL.Localization", u"CategoryPath",
                               u"CountryPrioritiesPath", u"HotFix.FeatureService"}) {
    StringArray paths;
    if (Failed(GetPropertyStrings(properties, name, &paths)) || paths.empty()) continue;
    for (String& path : paths) {
      path = TakeOff(path, u'"', u'"');
      change(&path);
    }
    Check(properties->SetProperty(
        name, paths.size() == 1 ? Variant(paths[0]) : StringArrayToSafeArray(paths)));
  }
}

String FindBrokerFile(const String& path, std::u16string_view folder) {
  const String whole = NormalizeFolderPath(path, folder);
  return FileExists(whole) || !FileExists(path) ? whole : NormalizeFolderPath(path, {});
}

}  // namespace Vrel
