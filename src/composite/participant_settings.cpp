#include "composite/participant_settings.h"

#include <algorithm>

#include "interfaces/broker/locator_matcher.h"
#include "interfaces/locators/advanced_geocoding.h"
#include "interfaces/locators/batch_geocoding.h"
#include "interfaces/locators/completer.h"
#include "interfaces/locators/composite_locator.h"
#include "interfaces/locators/intersection_geocoding.h"
#include "interfaces/locators/locator_dataset.h"
#include "interfaces/locators/locator_impl.h"
#include "interfaces/locators/locator_metadata.h"
#include "interfaces/locators/locator_performance_properties_impl.h"
#include "interfaces/locators/single_line_address_input.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "locators/base/participant_walk.h"
#include "module/values/variants.h"
#include "platform/com/com_object.h"
#include "platform/data/property_set.h"
#include "platform/data/server_connection.h"

namespace Vrel {

void SetParticipantMultithreading(ILocator* participant, bool share_data_managers, bool use) {
  const VARIANT_BOOL flag = ToVariantBool(use);
  if (const auto settings = QueryFor<ILocatorPerformancePropertiesImpl>(participant)) {
    settings->SetShareDataManagers(ToVariantBool(share_data_managers));
    settings->SetUseMultithreading(flag);
    return;
  }
  const auto implementation = QueryFor<ILocatorImpl>(participant);
  ComPtr<IPropertySet> properties;
  if (!implementation || Failed(implementation->GetProperties(properties.Out())) || !properties ||
      Failed(properties->SetProperty(u"UseMultithreading", Variant(use)))) {
    return;
  }
  implementation->SetProperties(properties.Get());
}

namespace {

int32_t KindOfWorkspace(IUnknown* locator) {
  // One that a broker has made from its cache may know of no workspace.
  if (QueryFor<IRemoteLocatorInit>(locator)) return ILocatorWorkspaceName::kServer;
  const auto dataset = QueryFor<ILocatorDataset>(locator);
  ComPtr<ILocatorName> name;
  ComPtr<ILocatorWorkspaceName> workspace;
  int32_t kind = ILocatorWorkspaceName::kOther;
  if (!dataset || Failed(dataset->GetLocatorName(name.Out())) || !name) return kind;
  if (Failed(name->GetWorkspaceName(workspace.Out())) || !workspace) return kind;
  return Succeeded(workspace->GetKind(&kind)) ? kind : int32_t{ILocatorWorkspaceName::kOther};
}

}  // namespace

bool IsOnServer(IUnknown* locator) {
  return KindOfWorkspace(locator) == ILocatorWorkspaceName::kServer;
}

bool AsksServer(ILocator* locator) {
  bool does = IsOnServer(locator);
  Try([&] {
    ForEachParticipant(locator,
                       [&](const String&, ILocator* each) { does = does || AsksServer(each); });
  });
  return does;
}

bool SupportsMultithreading(ILocator* participant) {
  constexpr int32_t kFirstRelease = 10;
  switch (KindOfWorkspace(participant)) {
    case ILocatorWorkspaceName::kServer:
      return true;
    case ILocatorWorkspaceName::kNothing:
    case ILocatorWorkspaceName::kFolder:
      break;
    default:
      return false;
  }
  if (QueryFor<ILocatorMatcher>(participant)) return true;  // a broker can always do so
  if (QueryFor<ICompositeLocator>(participant)) {
    bool all_do = true;
    const bool is_done = Try([&] {
      ForEachParticipant(participant, [&](const String&, ILocator* each) {
        all_do = all_do && SupportsMultithreading(each);
      });
    });
    return is_done && all_do;
  }
  const auto release = QueryFor<IVrelLocatorReleaseInfo>(participant);
  BString version;
  if (!release || Failed(release->GetVersion(version.Out()))) return false;
  return ToNumber<int32_t>(version.View()) >= kFirstRelease;
}

bool DependsOnParticipants(const GUID& interface) {
  static constexpr GUID kAll[] = {IAdvancedGeocoding::kIid,
                                  IAdvancedGeocoding2::kIid,
                                  IIntersectionGeocoding::kIid,
                                  IAdvancedIntersectionGeocoding::kIid,
                                  IBatchGeocoding::kIid,
                                  IBatchGeocoding2::kIid,
                                  ICompleter::kIid,
                                  ISingleLineAddressInput::kIid};
  return std::ranges::find(kAll, interface) != std::end(kAll);
}

}  // namespace Vrel
