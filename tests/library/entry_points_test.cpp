/*
 * Loads built libraries at run time and checks them from outside, as a host would: by the names
 * they export, by asking for class objects, and by creating objects through the platform's
 * CreateInstance. Many tests end by asking whether the library can be unloaded, which holds only
 * once every object and lock is gone. Interface pointers must therefore be released first, by an
 * inner scope or an explicit Reset. The tests of the Classes fixture use a library of small test
 * classes and get that last question from its TearDown.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <regex>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "classic/integration/gp_geocoding_data_type_factory.h"
#include "interfaces/build/index_builder.h"
#include "interfaces/engine/definition/value_buffer.h"
#include "interfaces/engine/plugins/candidate.h"
#include "interfaces/engine/plugins/plugin_method.h"
#include "interfaces/locators/create_loc_style.h"
#include "interfaces/locators/locator_impl.h"
#include "interfaces/module/com/singleton.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/manager/locator_manager.h"
#include "interfaces/workspaces/names/enum_locator.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "library/loaded_library.h"
#include "library_classes/test_classes.h"
#include "new_process.h"
#include "paths.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"
#include "platform/system/files.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

// Lets nm list the defined dynamic symbols. In the posix format the name comes first on a line, so
// everything from the first space on is cut off. The set sorts the names and drops duplicates.
std::set<std::string> ExportsOf(const std::string& library) {
  std::set<std::string> names;
  FILE* list = popen(("nm -D --defined-only --format=posix " + library).c_str(), "r");
  for (std::array<char, 4000> line; fgets(line.data(), line.size(), list);) {
    names.insert(std::string(line.data()).substr(0, std::string(line.data()).find(' ')));
  }
  // The exit status of the command tells a list that nm could not make from one that is really
  // short.
  EXPECT_EQ(pclose(list), 0);
  return names;
}

TEST(Library, ExportsItsEntryPointsOnly) {
  // ElementsAre compares in order, which works because the set is sorted by character codes:
  // capitals come before small letters, so the Dll names precede the vrel ones.
  EXPECT_THAT(ExportsOf(VREL_LIBRARY),
              testing::ElementsAre("DllCanUnloadNow", "DllGetClassObject", "DllRegisterServer",
                                   "DllUnregisterServer", "vrelDllRegisterServer",
                                   "vrelDllUnregisterServer"));
}

// A host may have a class Store of its own: the loader would take one for the other.
TEST(Platform, ExportsNoNameOutsideItsNamespace) {
  // As compilers write them: a mark for tables and thunks, then the outermost scope. Templates and
  // inline functions of other libraries are compiled into ours.
  const std::regex allowed(
      "_Z(T[VISTW]|GVZ?|GR|Z|Th?[vchn0-9_]*_)?[PF]*v?P?(N[VKRO]*)?"
      "(4Vrel|S[tasbiod]|9__gnu_cxx|6icu_[0-9]+|13GeographicLib|10_xmlSchema).*"
      "|__(odr_)?[at]san.*");
  const std::set<std::string> names = ExportsOf(VREL_PLATFORM);
  // One name that is surely exported. Without it, an empty list would pass the check below and
  // prove nothing.
  EXPECT_TRUE(names.contains("_ZN4Vrel16CoCreateInstanceERKNS_4GUIDEPNS_8IUnknownES2_PPv"));
  std::vector<std::string> outside;
  for (const std::string& name : names) {
    // The whole name has to match, not a part of it. In _ZN4Vrel16CoCreateInstance..., for
    // example, _Z is the mark of a mangled name, N opens a nested name, 4Vrel is the outermost
    // scope with its length, and the rest is free.
    if (!std::regex_match(name, allowed)) outside.push_back(name);
  }
  EXPECT_THAT(outside, testing::IsEmpty());
}

TEST(Library, RefusesOtherClasses) {
  LoadedLibrary library(VREL_LIBRARY);
  int untouched;
  // Points to a known place, so that the test can see that a refused request leaves the caller's
  // pointer alone.
  void* out = &untouched;
  EXPECT_EQ(library.GetClassObject(GUID{}, IClassFactory::kIid, &out), CLASS_E_CLASSNOTAVAILABLE);
  EXPECT_EQ(out, &untouched);
}

TEST(Library, TranslatesItsTextsByAFileBesideIt) {
  InNewProcess([] {
    const TempFolder folder;
    const std::string copy = folder.Native() + "/library.so";
    // A copy, because the file of messages has to lie in the same folder as the library that reads
    // it.
    std::filesystem::copy(VREL_LIBRARY, copy);
    std::ofstream(folder.Native() + "/messages.de.txt") << "1020 Adresslokator\n";
    // The language must be set before the library is loaded. It is set in a process of its own, so
    // the other tests keep theirs.
    setenv("LC_ALL", "de_DE.UTF-8", 1);
    LoadedLibrary library(copy.c_str());
    ComPtr<IClassFactory> factory;
    library.GetClassObject(kDataTypeFactoryClass, IClassFactory::kIid,
                           reinterpret_cast<void**>(factory.Out()));
    ComPtr<IGPDataTypeFactory> types;
    ComPtr<IGPName> type;
    BString name, category;
    ASSERT_EQ(factory->CreateInstance(nullptr, IGPDataTypeFactory::kIid,
                                      reinterpret_cast<void**>(types.Out())),
              S_OK);
    ASSERT_EQ(types->GetDataTypeName(u"DEAddressLocator", type.Out()), S_OK);
    type->GetDisplayName(name.Out());
    type->GetCategory(category.Out());
    EXPECT_EQ(name.Str(), u"Adresslokator");
    // The file has a line for the display name only. A text without a translation keeps its
    // English wording.
    EXPECT_EQ(category.Str(), u"Geocoding");
  });
}

TEST(Library, CanBeUnloaded) {
  GUID clsid;
  {
    LoadedLibrary library(VREL_LIBRARY);
    // Looks for a name that no class has while the library is loaded. The same question is
    // repeated after unloading, when it must still get a plain answer.
    EXPECT_EQ(CLSIDFromProgID(u"vrelLocation.Nothing", &clsid), CO_E_CLASSSTRING);
    EXPECT_EQ(library.CanUnloadNow(), S_OK);
  }
  // RTLD_NOLOAD loads nothing and gives a handle only if the library is still in the process, so
  // null proves that it is gone.
  EXPECT_EQ(dlopen(VREL_LIBRARY, RTLD_NOW | RTLD_NOLOAD), nullptr);
  // Nobody asks it any more.
  EXPECT_EQ(CLSIDFromProgID(u"vrelLocation.Nothing", &clsid), CO_E_CLASSSTRING);
  ComPtr<IUnknown> object;
  EXPECT_EQ(CreateInstance(kLocatorNameClass, object.Out()), CLASS_E_CLASSNOTAVAILABLE);
}

TEST(Library, MakesClassesForItselfThatHostsDoNotSee) {
  LoadedLibrary library(VREL_LIBRARY);
  ComPtr<IIndexBuilder> builder;
  // The platform's CreateInstance finds this class while the library is loaded, although the
  // library's own GetClassObject refuses the same identifier below.
  EXPECT_EQ(CreateInstance(kIndexBuilderClass, builder.Out()), S_OK);
  EXPECT_EQ(library.CanUnloadNow(), S_FALSE);
  // The builder has to go first: a single living object makes the library answer S_FALSE.
  builder.Reset();
  EXPECT_EQ(library.CanUnloadNow(), S_OK);
  void* out;
  EXPECT_EQ(library.GetClassObject(kIndexBuilderClass, IClassFactory::kIid, &out),
            CLASS_E_CLASSNOTAVAILABLE);
}

// The arguments of a method, from a host.
class HostArguments final : public ComObject<IValueBuffer> {
 public:
  explicit HostArguments(std::vector<Variant> values) : values_(std::move(values)) {}
  HRESULT GetCount(int32_t* out) override {
    return HandOut(static_cast<int32_t>(values_.size()), out);
  }
  // The index counts from 0 and must be below what GetCount gives.
  HRESULT GetValue(int32_t index, VARIANT* out) override { return values_[index].CopyTo(out); }
  // Names and original values are not offered, so the method under test has to manage with the
  // count and the values.
  HRESULT GetName(int32_t, BSTR*) override { return E_NOTIMPL; }
  HRESULT GetOriginalValue(int32_t, VARIANT*) override { return E_NOTIMPL; }

 private:
  const std::vector<Variant> values_;
};

TEST(Library, LendsHostsTheMethodsOfDefinitions) {
  LoadedLibrary library(VREL_LIBRARY);
  {
    ComPtr<IPluginMethod> method;
    // MatchHouseToRange must stay last. Each turn replaces what the variable method holds, and the
    // checks after the loop run on the one that is left.
    for (const char16_t* name : {u"NoOp",
                                 u"Concatenate",
                                 u"MatchHouseToUSPSRange",
                                 u"MatchToFloatRange",
                                 u"MatchHouseToRange_QRN",
                                 u"Interpolate",
                                 u"GenerateHousesFromRange",
                                 u"GenerateHousesFromRange_QRN",
                                 u"CreatePoint",
                                 u"DirectedOffset",
                                 u"Intersection",
                                 u"MatchZipPlus4ToRange",
                                 u"CreatePointMGRS",
                                 u"CalculatePermutableScore",
                                 u"CalculateScore",
                                 u"CalculatePolygonCentroid",
                                 u"ReverseGeocodeIntersections",
                                 u"ReverseMGRS",
                                 u"Select",
                                 u"Substring",
                                 u"OpAdd",
                                 u"OpSubtract",
                                 u"OpMultiply",
                                 u"OpDivide",
                                 u"OpOr",
                                 u"OpAnd",
                                 u"OpXor",
                                 u"OpNot",
                                 u"Compare",
                                 u"Belongs",
                                 u"Translate",
                                 u"DistanceAlongStreet",
                                 u"MatchHouseToRange"}) {
      GUID clsid;
      EXPECT_EQ(S_OK, CLSIDFromProgID((u"vrelLocation." + String(name)).c_str(), &clsid));
      EXPECT_EQ(S_OK, CreateInstance(clsid, method.Out())) << ToUtf8(name);
    }
    // The last one, with the odd numbers' own word for their side.
    const ComPtr<IPropertySet> settings = NewPropertySet(), more = NewPropertySet();
    settings->SetProperty(u"ParityOddValue", Variant(u"U"));
    ASSERT_EQ(S_OK, method->Configure(settings.Get()));
    Variant score, house;
    // House 152 is looked for in the range 101 to 199 on side U, which the settings make the word
    // for odd. The number lies within the range but is even, so the score is 0.5 rather than 1 or
    // 0, and the house is given as 153, an odd number beside it.
    const auto arguments =
        MakeObject<HostArguments>(std::vector<Variant>{u"152", u"101", u"199", u"U"});
    // The score is the result itself, while the house found comes back as a property in the second
    // argument.
    ASSERT_EQ(S_OK, method->Execute(arguments.Get(), more.Get(), score.Out()));
    EXPECT_EQ(score, Variant(0.5)) << "on the wrong side";
    EXPECT_EQ(S_OK, more->GetProperty(u"House", house.Out()));
    EXPECT_EQ(house, Variant(u"153"));
    ComPtr<ICandidate> candidate;
    EXPECT_EQ(S_OK, CreateInstance(Uuid("497F0708-4EC6-45F1-B42E-0AD49505D47E"), candidate.Out()));
  }
  EXPECT_EQ(library.CanUnloadNow(), S_OK);
}

TEST(Library, ShowsAHostTheLocatorsOfAFolder) {
  TempFolder folder;
  WriteWholeFile(folder / u"Streets.loc", "Category = Address\nDescription = Of the town\n");
  LoadedLibrary library(VREL_LIBRARY);
  {
    ComPtr<ILocatorManager2> manager, same;
    ASSERT_EQ(CreateInstance(kLocatorManagerClass, manager.Out()), S_OK);
    ASSERT_EQ(CreateInstance(kLocatorManagerClass, same.Out()), S_OK);
    // Both requests come from one thread while the first manager is still held, so they get the
    // same object.
    EXPECT_EQ(manager.Get(), same.Get());
    ComPtr<ILocatorWorkspace> workspace;
    ComPtr<IEnumLocatorName> names;
    ComPtr<ILocatorName> name;
    ASSERT_EQ(
        manager->GetLocatorWorkspaceFromPath(ToWide(folder.Native()).c_str(), workspace.Out()),
        S_OK);
    ASSERT_EQ(workspace->GetLocatorNames(ILocatorWorkspace::kBoth, nullptr, names.Out()), S_OK);
    ASSERT_EQ(names->Next(name.Out()), S_OK);
    BString text;
    name->GetDescription(text.Out());
    EXPECT_EQ(text, u"Of the town");
    // The single file in the folder makes a single name, so the second request meets the end of
    // the list.
    EXPECT_EQ(names->Next(name.Out()), S_FALSE);
  }
  EXPECT_EQ(library.CanUnloadNow(), S_OK);
}

// Loads the library anew for each test. TearDown runs when the locals of the test are gone but the
// library member still lives, so a test that leaves an object or a lock behind fails there.
class Classes : public testing::Test {
 protected:
  void TearDown() override { EXPECT_EQ(library.CanUnloadNow(), S_OK); }

  // Asks the library itself for the class object, past the platform, and for any interface that
  // such an object may have. A refusal is recorded as a failure and gives a null pointer, since a
  // function with a result cannot use ASSERT.
  template <class I>
  ComPtr<I> Factory(const GUID& clsid) {
    ComPtr<I> factory;
    EXPECT_EQ(library.GetClassObject(clsid, I::kIid, reinterpret_cast<void**>(factory.Out())),
              S_OK);
    return factory;
  }

  LoadedLibrary library{VREL_TEST_CLASSES};
};
using ClassesThreads = Classes;

TEST_F(Classes, AreFoundByIdentifierAndByNameWithoutRegistration) {
  std::set<std::string> found;
  for (int i = 0; i < kClassCount; ++i) {
    GUID clsid;
    // The prefix is in capitals and a version follows the name, and the class is still to be
    // found. Numbers without a class are passed over.
    if (CLSIDFromProgID(Format(u"VRELLOCATION.numbered%d.1", i).c_str(), &clsid) != S_OK) continue;
    ComPtr<ITestObject> object;
    EXPECT_EQ(CreateInstance(clsid, object.Out()), S_OK);
    // Collects identifiers rather than counting hits, so two names that led to one class would
    // count once.
    found.insert(ToUtf8(GuidToText(clsid)));
  }
  EXPECT_GT(found.size(), 50u);

  GUID clsid;
  EXPECT_EQ(CLSIDFromProgID(u"vrelLocation.Plain", &clsid), S_OK);
  EXPECT_EQ(clsid, kPlainClass);
  EXPECT_EQ(CLSIDFromProgID(u"vrelLocation.Classes of tests", &clsid), CO_E_CLASSSTRING);

  GUID neighbour = kPlainClass;  // all classes share their first 32 bits
  // Changes one bit behind the shared first 32. A search that compared only the beginning would
  // take this identifier for the plain class.
  neighbour.data2 ^= 1;
  for (const GUID& unknown : {neighbour, kCategory, GUID{}}) {
    void* out;
    EXPECT_EQ(library.GetClassObject(unknown, IClassFactory::kIid, &out),
              CLASS_E_CLASSNOTAVAILABLE);
  }
}

TEST_F(Classes, AnswerRequestsThatCannotBeMet) {
  ComPtr<IClassFactory> factory = Factory<IClassFactory>(kPlainClass);
  // Holds its own address, which is not null, so the check below shows that the failed request
  // really cleared it.
  void* out = &out;
  EXPECT_EQ(factory->QueryInterface(IClone::kIid, &out), E_NOINTERFACE);
  EXPECT_EQ(out, nullptr);
  // The factory of a plain class claims neither of the two special interfaces. Callers may tell
  // the kinds of factory apart by asking for them.
  EXPECT_FALSE(factory.As<ISingleton>() || factory.As<ICreateLocStyle>());

  EXPECT_EQ(factory->CreateInstance(nullptr, IClone::kIid, &out), E_NOINTERFACE);
  // An outer object is refused, whatever interface is asked for: these classes cannot become part
  // of another object.
  EXPECT_EQ(factory->CreateInstance(factory.Get(), ITestObject::kIid, &out), CLASS_E_NOAGGREGATION);
  // Neither class can be made, and each has its own error. The factory has to pass that code on
  // and clear the pointer, which is set again in each round.
  for (auto [clsid, code] : {std::pair(kBrokenClass, E_FAIL), {kLargeClass, E_OUTOFMEMORY}}) {
    out = &out;
    EXPECT_EQ(Factory<IClassFactory>(clsid)->CreateInstance(nullptr, ITestObject::kIid, &out),
              code);
    EXPECT_EQ(out, nullptr);
  }
}

TEST_F(Classes, KeepTheLibraryLoaded) {
  for (const GUID& clsid : {kPlainClass, kEngineClass, kManagerClass}) {
    ComPtr<ITestObject> object;
    ASSERT_EQ(CreateInstance(clsid, object.Out()), S_OK);
    EXPECT_EQ(library.CanUnloadNow(), S_FALSE);
    object.Reset();
    EXPECT_EQ(library.CanUnloadNow(), S_OK);
  }
  ComPtr<IClassFactory> factory = Factory<IClassFactory>(kPlainClass);
  // A lock keeps the library loaded without any object made. The factory pointer itself is
  // released at the end of the test, before TearDown asks again.
  EXPECT_EQ(factory->LockServer(true), S_OK);
  EXPECT_EQ(library.CanUnloadNow(), S_FALSE);
  EXPECT_EQ(factory->LockServer(false), S_OK);
}

TEST_F(Classes, AFactoryOfLocatorsMakesTheirStylesToo) {
  // The class object of a locator gives a second interface besides IClassFactory. Through it come
  // styles, while CreateInstance with the same identifier makes locators; the numbers 3 and 1 tell
  // the two apart.
  ComPtr<ICreateLocStyle> styles = Factory<ICreateLocStyle>(kLocatorClass);
  ComPtr<ILocatorImpl> style;
  ASSERT_EQ(styles->CreateLocatorStyle(style.Out()), S_OK);
  EXPECT_EQ(style.As<ITestObject>()->Number(), 3);
  EXPECT_EQ(styles->CreateLocatorStyle(nullptr), E_POINTER);
  ComPtr<ITestObject> locator;
  EXPECT_EQ(CreateInstance(kLocatorClass, locator.Out()), S_OK);
  EXPECT_EQ(locator->Number(), 1);
}

TEST_F(ClassesThreads, OneManagerForEachThread) {
  // Returns a reference that the caller may drop at once. In the thread below, the manager
  // released after its first Number still answers 2 later, so it was kept between the requests.
  auto manager = [] {
    ComPtr<ITestObject> made;
    EXPECT_EQ(CreateInstance(kManagerClass, made.Out()), S_OK);
    return made;
  };
  ComPtr<ITestObject> first = manager(), kept;
  EXPECT_EQ(first->Number(), 1);
  std::thread([&] {
    // The first manager is still held by the main thread, so a different pointer here means a
    // different object and not a reused address.
    EXPECT_NE(manager(), first);
    EXPECT_EQ(manager()->Number(), 1);
    kept = manager();
    EXPECT_EQ(library.CanUnloadNow(), S_FALSE);
    EXPECT_EQ(manager(), kept) << "one that somebody holds stays the thread's";
  }).join();
  EXPECT_EQ(kept->Number(), 2) << "it outlives its thread";
  kept.Reset();

  // Work and end of the other thread have not touched the main thread's manager.
  EXPECT_EQ(manager(), first);
  first.Reset();
  EXPECT_EQ(manager()->Number(), 2) << "it waits for the thread's next request";
  // An ended thread leaves nothing behind.
  std::thread([&] { manager(); }).join();
  // Only waiting managers are left at this point, and they do not keep the library loaded. The
  // request after this answer gets a number of 1 again, where the old manager would have gone on
  // to 3.
  EXPECT_EQ(library.CanUnloadNow(), S_OK);
  EXPECT_EQ(manager()->Number(), 1) << "a new one";

  ComPtr<IClassFactory> factory = Factory<IClassFactory>(kManagerClass);
  void* out = &out;
  // The factory of managers follows the same rules as that of plain classes: no outer object, and
  // a null pointer when the interface is unknown.
  EXPECT_EQ(factory->CreateInstance(factory.Get(), IUnknown::kIid, &out), CLASS_E_NOAGGREGATION);
  EXPECT_EQ(factory->CreateInstance(nullptr, IClone::kIid, &out), E_NOINTERFACE);
  EXPECT_EQ(out, nullptr);
}

}  // namespace

}  // namespace Vrel
