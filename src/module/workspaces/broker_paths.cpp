#include "module/workspaces/broker_paths.h"

#include "module/values/properties.h"
#include "module/values/texts.h"
#include "module/values/variants.h"
#include "platform/com/com_object.h"
#include "platform/data/property_set.h"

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
    Check(properties->SetProperty(name, TextsToVariant(paths)));
  }
}

}  // namespace Vrel
