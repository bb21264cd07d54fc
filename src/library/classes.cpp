// The table of all classes: the only file that knows every folder. The rows keep the order in which
// hosts have always seen the classes.
#include "broker/broker_composite_locator.h"
#include "broker/service/broker_client.h"
#include "broker/service/broker_matcher.h"
#include "broker/service/locator_broker_data_manager.h"
#include "build/index_builder.h"
#include "classic/engine/address_locator.h"
#include "classic/engine/rul_locator_lib.h"
#include "classic/integration/address_locator_style.h"
#include "classic/integration/de_address_locator.h"
#include "classic/integration/generic_locator_style.h"
#include "classic/integration/geocoded_feature_class.h"
#include "classic/integration/geocoding_index.h"
#include "classic/integration/gp_address_locator_style.h"
#include "classic/integration/gp_geocoding_data_type_factory.h"
#include "classic/integration/soundex_table.h"
#include "composite/composite_locator.h"
#include "engine/plugins/calculate_score.h"
#include "engine/plugins/candidate.h"
#include "engine/plugins/distance_along_street.h"
#include "engine/plugins/generate_houses_from_range.h"
#include "engine/plugins/grid_references.h"
#include "engine/plugins/interpolate.h"
#include "engine/plugins/intersection.h"
#include "engine/plugins/match_house_to_range.h"
#include "engine/plugins/point_methods.h"
#include "engine/plugins/reverse_geocode_intersections.h"
#include "engine/plugins/value_methods.h"
#include "library/factories.h"
#include "library/object_map.h"
#include "locators/file/orimund_locator.h"
#include "remote/navteq_address_locator.h"
#include "remote/tarnwell_address_locator.h"
#include "suggest/completing_locator.h"
#include "workspaces/database/address_locator_workspace_extension.h"
#include "workspaces/manager/locator_manager.h"
#include "workspaces/names/locator_name.h"
#include "workspaces/names/locator_workspace_name.h"
#include "workspaces/names/server_locator_workspace.h"

namespace Vrel {

namespace {

// Categories of the host's framework.
constexpr GUID kWorkspaceExtensionCategory = Uuid("DA10C1C7-09A3-11D4-9FAA-00C04F6BDF0C");
constexpr GUID kHostServicesCategory = Uuid("7BF26B1F-C776-11D2-9F24-00C04F6BC69E");

// Stands in for class_factory<LocatorManager>, which would make a new manager for each request. A
// thread's first CreateInstance makes one here, and later calls on that thread only query it. The
// factory holds a reference between requests, so its row must carry is_live: DllCanUnloadNow asks
// only such rows to let the calling thread's manager go.
constinit SingletonClassFactory<LocatorManager> locator_manager_factory;
// One factory serves two rows, RulAddressLocator and LocalAddressLocator. CreateInstance is not
// told which identifier was asked for, so both give an AddressLocator made in the same way. Beside
// IClassFactory it answers to ICreateLocStyle, which makes an AddressLocatorStyle; the plain
// class_factory<AddressLocator> would lack that interface.
constinit CustomLocatorClassFactory<AddressLocator, AddressLocatorStyle> address_locator_factory;

// Rows without member names fill identifier, name and factory in that order and leave the rest at
// the defaults: no categories, not live, apartment threading. Hosts see u"LocatorName" as
// "vrelLocation.LocatorName", so renaming a row breaks those that make the class by name.
// Identifiers must differ, for FindClass keeps the first of two equal ones. Names must differ even
// without regard to case, for the lookup by name stops at the first match.
constinit const ObjectMapEntry kClasses[] = {
    {kRulLocatorLibClass, u"RulLocatorLib", &class_factory<RulLocatorLib>},
    {kLocalLocatorLibClass, u"LocalLocatorLib", &class_factory<LocalLocatorLib>},
    {kGenericLocatorStyleClass, u"GenericLocatorStyle", &class_factory<GenericLocatorStyle>},
    {kRulAddressLocatorClass, u"RulAddressLocator", &address_locator_factory},
    {kAddressLocatorStyleClass, u"AddressLocatorStyle", &class_factory<AddressLocatorStyle>},
    {kLocalAddressLocatorClass, u"LocalAddressLocator", &address_locator_factory},
    {kCompositeLocatorClass, u"CompositeLocator", &class_factory<CompositeLocator>},
    {kBrokerCompositeLocatorClass, u"BrokerCompositeLocator",
     &class_factory<BrokerCompositeLocator>},
    {kLocatorBrokerDataManagerClass, u"LocatorBrokerDataManager",
     &class_factory<LocatorBrokerDataManager>},
    {kLocatorWorkspaceNameClass, u"LocatorWorkspaceName", &class_factory<LocatorWorkspaceName>},
    {.clsid = kWorkspaceExtensionClass,
     .name = u"AddressLocatorWorkspaceExtension",
     .factory = &class_factory<AddressLocatorWorkspaceExtension>,
     .categories = {kWorkspaceExtensionCategory}},
    {kLocatorNameClass, u"LocatorName", &class_factory<LocatorName>},
    {.clsid = kLocatorManagerClass,
     .name = u"LocatorManager",
     .factory = &locator_manager_factory,
     .categories = {kHostServicesCategory},
     .is_live = true},
    {kGeocodedFeatureClass, u"GeocodedFeature", &class_factory<GeocodedFeature>},
    {kGeocodedFeatureClassExtensionClass, u"GeocodedFeatureClassExtension",
     &class_factory<GeocodedFeatureClassExtension>},
    {kGeocodingIndexObjectClass, u"GeocodingIndexObject", &class_factory<GeocodingIndexObject>},
    {kGeocodingIndexClassExtensionClass, u"GeocodingIndexClassExtension",
     &class_factory<GeocodingIndexClassExtension>},
    {kSoundexTableClassExtensionClass, u"SoundexTableClassExtension",
     &class_factory<SoundexTableClassExtension>},
    {kAddressLocatorElementTypeClass, u"DEAddressLocatorType",
     &class_factory<DEAddressLocatorType>},
    {kAddressLocatorElementClass, u"DEAddressLocator", &class_factory<DEAddressLocator>},
    {kLocatorStyleValueTypeClass, u"GPAddressLocatorStyleType",
     &class_factory<GPAddressLocatorStyleType>},
    {kLocatorStyleValueClass, u"GPAddressLocatorStyle", &class_factory<GPAddressLocatorStyle>},
    {kDataTypeFactoryClass, u"GPGeocodingDataTypeFactory",
     &class_factory<GPGeocodingDataTypeFactory>},
    {kOrimundLocatorClass, u"VrelGen2AddressLocator", &class_factory<OrimundLocator>},
    {Uuid("71942FE2-D90A-42B8-B7AC-2146E2E5E5F4"), u"NoOp", &class_factory<NoOp>},
    {Uuid("A2D58E46-2E66-4B4C-B95F-EF5AFC611BB3"), u"Concatenate", &class_factory<Concatenate>},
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
    {Uuid("B15A4C77-96A6-4809-AE73-75C02DF155CE"), u"CreatePoint", &class_factory<CreatePoint>},
    {Uuid("BA4E8190-4CE2-43B4-8326-5D701C20542C"), u"DirectedOffset",
     &class_factory<DirectedOffset>},
    {Uuid("785E2A2F-2890-41D2-A5F7-1E08DD32C638"), u"Intersection", &class_factory<Intersection>},
    {Uuid("9F25A520-801D-4977-99AE-C2A1277C1444"), u"MatchZipPlus4ToRange",
     &class_factory<MatchZipPlus4ToRange>},
    {Uuid("1A50603D-D418-48C9-A171-7069491E5C6B"), u"CreatePointMGRS",
     &class_factory<CreatePointMGRS>},
    {Uuid("D739B4A4-4E68-4461-AFEE-F4E9FD701255"), u"CalculatePermutableScore",
     &class_factory<CalculatePermutableScore>},
    {Uuid("77955E24-874D-4C4D-B91E-CF767887B34B"), u"CalculateScore",
     &class_factory<CalculateScore>},
    {Uuid("BDA407B7-33C0-4630-8492-C2B0AA1A11EC"), u"CalculatePolygonCentroid",
     &class_factory<CalculatePolygonCentroid>},
    {Uuid("581E2B01-1B2F-4A65-9BAE-0381510A4272"), u"ReverseGeocodeIntersections",
     &class_factory<ReverseGeocodeIntersections>},
    {Uuid("5AC986EB-514B-4E78-AF89-92C341665253"), u"ReverseMGRS", &class_factory<ReverseMGRS>},
    {Uuid("B8418BDB-E8DE-45AB-B991-E6C0D46138B6"), u"Select", &class_factory<Select>},
    {Uuid("77675864-7853-4FDC-A899-82428E7D9572"), u"Substring", &class_factory<Substring>},
    {Uuid("D76DE951-52F6-46E7-BE51-95AD0571A420"), u"OpAdd", &class_factory<OpAdd>},
    {Uuid("33206D8B-9FCB-4E84-B513-9C98FE8C7EF2"), u"OpSubtract", &class_factory<OpSubtract>},
    {Uuid("C95B2EF1-07BA-4353-9561-8760BDB460E7"), u"OpMultiply", &class_factory<OpMultiply>},
    {Uuid("67822A00-DADC-419F-848C-5FC244DDDDF8"), u"OpDivide", &class_factory<OpDivide>},
    {Uuid("8D44F735-0449-4996-A0EE-319251B14B50"), u"OpOr", &class_factory<OpOr>},
    {Uuid("F49C7B0E-370E-4406-8438-84E982FE7852"), u"OpAnd", &class_factory<OpAnd>},
    {Uuid("B3A6BD64-2888-40CA-A671-B0475BBB1F75"), u"OpXor", &class_factory<OpXor>},
    {Uuid("4CD8AF79-6E43-4BEA-B2D0-BD1E5B723FFD"), u"OpNot", &class_factory<OpNot>},
    {Uuid("6E43CDE8-D3EF-45C3-8892-E30C618BEA62"), u"Compare", &class_factory<Compare>},
    {Uuid("32EC7275-A1D6-4BC6-B5AF-C47CB72D7EEA"), u"Belongs", &class_factory<Belongs>},
    {Uuid("99EE4B02-D2BD-411A-A8CD-135F29EA1A33"), u"Translate", &class_factory<Translate>},
    {kCandidateClass, u"Candidate", &class_factory<Candidate>},
    {Uuid("BF43DB9E-5731-4D6E-BFD7-644E83EF6217"), u"DistanceAlongStreet",
     &class_factory<DistanceAlongStreet>},
    {kNAVTEQAddressLocatorClass, u"NAVTEQAddressLocator", &class_factory<NAVTEQAddressLocator>},
    {kCompletingLocatorClass, u"CompletingLocator", &class_factory<CompletingLocator>},
    {kTarnwellAddressLocatorClass, u"TarnwellAddressLocator",
     &class_factory<TarnwellAddressLocator>},
    {kBrokerMatcherClass, u"BrokerMatcher", &class_factory<BrokerMatcher>},
    {kBrokerClientClass, u"BrokerClient", &class_factory<BrokerClient>},
};

// Classes that folders make for each other by their identifier. Hosts do not see them: they have no
// name and are never registered.
struct InnerClass {
  // Must not stand in kClasses too, or two class sources would answer for it.
  GUID clsid;
  // Borrowed, never null: it points to a class_factory that lives as long as the library and whose
  // AddRef and Release count nothing.
  IClassFactory* factory;
};
// Not part of ObjectMap(), so DllGetClassObject, the lookup by name and registration pass these
// rows by. DllCanUnloadNow does not walk them either, so a factory that keeps an instance for each
// thread would not be asked to let it go. Only factories that keep nothing belong here.
constinit const InnerClass kInnerClasses[] = {
    {kIndexBuilderClass, &class_factory<IndexBuilder>},
    {kCompleterClass, &class_factory<Completer>},
    {kServerLocatorsClass, &class_factory<ServerLocatorWorkspace>},
};

// Has the parameters of DllGetClassObject, because AddClassSource takes either function as a
// source. It hands out the factory, not an object: `iid` names an interface of the factory, and
// the caller then gets an instance through CreateInstance.
HRESULT GetInnerClassObject(const GUID& clsid, const GUID& iid, void** out) {
  for (const InnerClass& inner : kInnerClasses) {
    // The first match decides. When the factory lacks the interface, its E_NOINTERFACE goes back
    // to the caller, and a null `out` gives E_POINTER; neither is turned into the code for an
    // unknown class.
    if (inner.clsid == clsid) return inner.factory->QueryInterface(iid, out);
  }
  return CLASS_E_CLASSNOTAVAILABLE;
}

// Ties the inner classes to the time that the library is loaded: the constructor runs among its
// static initializers, the destructor when these are undone. kInnerClasses and its factories are
// constinit, hence ready before any such initializer runs, so a request may come as soon as the
// source is added.
struct Announcement {
  // Null stands where entry_points.cpp passes its lookup by name: inner classes have no names to
  // look up.
  Announcement() { AddClassSource(GetInnerClassObject, nullptr); }
  // The source is identified by its function, so this must be the one that was added. Left in
  // place, it would point to code that is gone after unloading.
  ~Announcement() { RemoveClassSource(GetInnerClassObject); }
} announcement;

}  // namespace

// The way to the table from other files, as kClasses has internal linkage. The span copies nothing
// and the rows never move, so pointers to them stay good while the library is loaded; the index in
// FindClass keeps such pointers.
std::span<const ObjectMapEntry> ObjectMap() { return kClasses; }

}  // namespace Vrel
