// The table of all classes: the only file that knows every folder. The rows keep the order in which
// hosts have always seen the classes.
#include "build/index_builder.h"
#include "engine/plugins/candidate.h"
#include "engine/plugins/generate_houses_from_range.h"
#include "engine/plugins/interpolate.h"
#include "engine/plugins/match_house_to_range.h"
#include "library/factories.h"
#include "library/object_map.h"
#include "workspaces/manager/locator_manager.h"
#include "workspaces/names/locator_name.h"
#include "workspaces/names/locator_workspace_name.h"

namespace Vrel {

namespace {

// A category of the host's framework.
constexpr GUID kHostServicesCategory = Uuid("7BF26B1F-C776-11D2-9F24-00C04F6BC69E");

constinit SingletonClassFactory<LocatorManager> locator_manager_factory;

constinit const ObjectMapEntry kClasses[] = {
    {kLocatorWorkspaceNameClass, u"LocatorWorkspaceName", &class_factory<LocatorWorkspaceName>},
    {kLocatorNameClass, u"LocatorName", &class_factory<LocatorName>},
    {.clsid = kLocatorManagerClass,
     .name = u"LocatorManager",
     .factory = &locator_manager_factory,
     .categories = {kHostServicesCategory},
     .is_live = true},
    {Uuid("A4FDF93B-8265-4D72-87EB-B5770438BDF2"), u"MatchHouseToRange",
     &class_factory<MatchHouseToRange>},
    {Uuid("9C4FCA74-D2C3-4E94-A05C-5BEAEC9E5140"), u"MatchHouseToUSPSRange",
     &class_factory<MatchHouseToUSPSRange>},
    {Uuid("E9444951-F3F3-4556-8F1D-594FE6C52EA9"), u"MatchToFloatRange",
     &class_factory<MatchToFloatRange>},
    {Uuid("8F29E09B-F86B-4421-9D20-120555EE32D7"), u"MatchHouseToRange_QRN",
     &class_factory<MatchHouseToRange_QRN>},
    {Uuid("E61044CF-AE08-4606-AA9A-D974F2783D69"), u"Interpolate", &class_factory<Interpolate>},
    {Uuid("7716B236-F3DF-4FBD-B080-4D94CF390D82"), u"GenerateHousesFromRange",
     &class_factory<GenerateHousesFromRange>},
    {Uuid("2D2C9C5C-6D83-4138-A747-31ACCE5A021F"), u"GenerateHousesFromRange_QRN",
     &class_factory<GenerateHousesFromRange_QRN>},
    {Uuid("9F25A520-801D-4977-99AE-C2A1277C1444"), u"MatchZipPlus4ToRange",
     &class_factory<MatchZipPlus4ToRange>},
    {kCandidateClass, u"Candidate", &class_factory<Candidate>},
};

// Classes that folders make for each other by their identifier. Hosts do not see them: they have no
// name and are never registered.
struct InnerClass {
  GUID clsid;
  IClassFactory* factory;
};
constinit const InnerClass kInnerClasses[] = {
    {kIndexBuilderClass, &class_factory<IndexBuilder>},
};

HRESULT GetInnerClassObject(const GUID& clsid, const GUID& iid, void** out) {
  for (const InnerClass& inner : kInnerClasses) {
    if (inner.clsid == clsid) return inner.factory->QueryInterface(iid, out);
  }
  return CLASS_E_CLASSNOTAVAILABLE;
}

struct Announcement {
  Announcement() { AddClassSource(GetInnerClassObject, nullptr); }
  ~Announcement() { RemoveClassSource(GetInnerClassObject); }
} announcement;

}  // namespace

std::span<const ObjectMapEntry> ObjectMap() { return kClasses; }

}  // namespace Vrel
