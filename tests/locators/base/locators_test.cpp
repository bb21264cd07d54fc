// The bases of the locator classes.
#include <gmock/gmock.h>

#include <limits>

#include "interfaces/workspaces/names/locator_name.h"
#include "locators/base/barebone_locator.h"
#include "module/values/variants.h"
#include "module/workspaces/test_locators.h"
#include "platform/data/fields.h"
#include "platform/data/metadata.h"
#include "platform/xml/xml.h"
#include "storage/locator/locator_storage.h"
#include "storage/locator/storage_workspace.h"
#include "storage/locator/stores.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

// Gives the tests a way to the property set behind the settings and records path conversions
// instead of doing them. Most settings are read from that set, so tests can prepare a stored state
// with Set and look at the result with Property.
class Locator final : public BareboneLocator {
 public:
  Locator() = default;
  // Public so that MakeObject can copy a locator for the equality test. Declaring it suppresses
  // the implicit default constructor, hence the line before.
  Locator(const Locator&) = default;
  HRESULT Clone(IUnknown**) override { return E_NOTIMPL; }
  HRESULT GetAddressFields(IFields** out) override { return CreateAddressFields(out); }
  HRESULT ConvertStoredPaths(bool relative, const String& folder) override {
    converted = (relative ? u"relative to " : u"absolute from ") + folder;
    return S_OK;
  }

  // Keeps the caller's set itself before the base class handles it, so that Property afterwards
  // looks into the set that was handed over.
  HRESULT SetProperties(IPropertySet* properties) override {
    properties_ = ComPtr(properties);
    return BareboneLocator::SetProperties(properties);
  }
  HRESULT Set(const char16_t* name, const Variant& value) {
    return properties_->SetProperty(name, value);
  }
  // The marker tells a missing property from one that holds an empty text.
  String Property(const char16_t* name) {
    Variant value;
    return properties_->GetProperty(name, value.Out()) == S_OK ? ToText(value) : u"(absent)";
  }
  // Asks by interface id at run time, since the answer can change with the kind of workspace.
  bool Has(const GUID& iid) {
    ComPtr<IUnknown> face;
    return Succeeded(QueryInterface(iid, reinterpret_cast<void**>(face.Out())));
  }

  String converted;
};

// Takes a callable because the getters are methods of different interfaces; a failing getter is
// reported here and not by the caller.
template <class Get>
String TextOf(Get get) {
  BString text;
  EXPECT_EQ(get(text.Out()), S_OK);
  return text.Str();
}

// ---- Identity ----------------------------------------------------------------------------------

TEST(MinimalLocator, KnowsItself) {
  auto locator = MakeObject<Locator>();
  EXPECT_EQ(locator->SetName(u"Streets"), S_OK);
  EXPECT_EQ(locator->SetCategory(u"Address"), S_OK);
  // Descriptions are cut without an error: of 70 characters 63 remain.
  EXPECT_EQ(locator->SetDescription(String(70, u'd').c_str()), S_OK);
  EXPECT_EQ(locator->SetName(nullptr), E_POINTER);
  EXPECT_EQ(TextOf([&](BSTR* out) { return locator->GetCategory(out); }), u"Address");
  EXPECT_EQ(TextOf([&](BSTR* out) { return locator->GetDescription(out); }), String(63, u'd'));
  EXPECT_EQ(TextOf([&](BSTR* out) { return locator->GetDisplayName(out); }), u"Streets");
  locator->SetDisplayName(u"All streets");
  EXPECT_EQ(TextOf([&](BSTR* out) { return locator->GetDisplayName(out); }), u"All streets");
  // Null takes the separate display name away, and the plain name shows through again.
  locator->SetDisplayName(nullptr);
  EXPECT_EQ(TextOf([&](BSTR* out) { return locator->GetDisplayName(out); }), u"Streets");

  ComPtr<IUnknown> window;
  EXPECT_EQ(locator->CreateUserInterface(window.Out()), static_cast<HRESULT>(0x80040202));
  Variant date;
  EXPECT_TRUE(Failed(locator->GetRebuildStartTime(date.Out())));
  // The time is stored as decimal text counting steps of 100 nanoseconds from the start of 1601. A
  // missing property and a text that is no number both make the getter fail.
  locator->Set(u"RebuildStartTime", Variant(u"133537000000000000"));
  ASSERT_EQ(locator->GetRebuildStartTime(date.Out()), S_OK);
  EXPECT_EQ(ToText(date), u"2024-02-29T17:06:40");
  locator->Set(u"RebuildStartTime", Variant(u"yesterday"));
  EXPECT_EQ(locator->GetRebuildStartTime(date.Out()), E_FAIL);
}

TEST(MinimalLocator, KeepsItsPerformanceSettingsAmongTheProperties) {
  auto locator = MakeObject<Locator>();
  // All rows go through one locator, so a row must fully override the one before it. Text that
  // cannot be read counts as false or 0, just as empty values do. A thread count of -1 means that
  // none is set, and the property is then absent.
  struct {
    Variant multithreading, threads;
    const char16_t *expected_multithreading, *expected_threads;
  } rows[] = {
      {Variant(), Variant(), u"False", u"0"},  // empty values read as false and 0
      {Variant(u"maybe"), Variant(u"abc"), u"False", u"0"},
      {Variant(u"True"), Variant(u"4"), u"True", u"4"},
      {Variant(false), Variant(-1), u"False", u"(absent)"},
  };
  for (const auto& row : rows) {
    ComPtr<IPropertySet> set = NewPropertySet(), out;
    set->SetProperty(u"UseMultithreading", row.multithreading);
    set->SetProperty(u"NumThreads", row.threads);
    ASSERT_EQ(locator->SetProperties(set.Get()), S_OK);
    ASSERT_EQ(locator->GetProperties(out.Out()), S_OK);
    EXPECT_EQ(locator->Property(u"UseMultithreading"), row.expected_multithreading);
    EXPECT_EQ(locator->Property(u"NumThreads"), row.expected_threads);
  }
  // The last row left multithreading off and the count unset. After this call both read as set,
  // and a property set that mentions neither leaves them alone.
  locator->SetNumThreads(3);
  ASSERT_EQ(locator->SetProperties(NewPropertySet().Get()), S_OK);  // says nothing of threads
  ComPtr<IPropertySet> out;
  locator->GetProperties(out.Out());
  EXPECT_EQ(locator->Property(u"UseMultithreading"), u"True");
  EXPECT_EQ(locator->Property(u"NumThreads"), u"3");
  EXPECT_EQ(locator->Property(u"BatchPresortCacheSize"), u"(absent)");
}

TEST(MinimalLocator, EqualsOneOfTheSameContent) {
  auto locator = MakeObject<Locator>();
  locator->SetName(u"Streets");
  locator->Set(u"a", Variant(1));
  // The copy takes over the name but not the property set, which is why the two differ until "a"
  // is set in both.
  auto copy = MakeObject<Locator>(*locator);
  // Compares in both directions, because equality has to be symmetric even though each locator
  // reads the other through its interfaces.
  const auto is_equal = [&] {
    VARIANT_BOOL equal = VARIANT_FALSE;
    EXPECT_EQ(locator->IsEqual(copy->Identity(), &equal), S_OK);
    VARIANT_BOOL way_back = VARIANT_FALSE;
    EXPECT_EQ(copy->IsEqual(locator->Identity(), &way_back), S_OK);
    EXPECT_EQ(equal, way_back);
    return equal != 0;
  };
  EXPECT_FALSE(is_equal());  // the copy has no properties
  copy->Set(u"a", Variant(1));
  EXPECT_TRUE(is_equal());
  copy->SetNumThreads(2);
  EXPECT_FALSE(is_equal());
  // The thread count is taken back first, so that the case of the name is the difference under
  // test.
  copy->SetNumThreads(-1);
  copy->SetName(u"streets");
  EXPECT_FALSE(is_equal());

  VARIANT_BOOL flag;
  // An object that is no locator is an error here, not merely unequal.
  EXPECT_EQ(locator->IsEqual(NewPropertySet().Get(), &flag), E_INVALIDARG);
  // Identity is about the object and not its content. The answer comes twice, as S_OK or S_FALSE
  // and in the flag.
  EXPECT_EQ(locator->IsIdentical(copy->Identity(), &flag), S_FALSE);
  EXPECT_EQ(flag, VARIANT_FALSE);
  // Another interface pointer to the same object still counts as identical.
  EXPECT_EQ(locator->IsIdentical(QueryFor<ILocator>(locator->Identity()).Get(), &flag), S_OK);
  EXPECT_EQ(flag, VARIANT_TRUE);
}

// ---- Storage -----------------------------------------------------------------------------------

TEST(MinimalLocator, KnowsWhereItLies) {
  auto locator = MakeObject<Locator>();
  ComPtr<ILocatorWorkspace> workspace;
  EXPECT_EQ(locator->GetLocatorWorkspace(workspace.Out()), E_UNEXPECTED);
  EXPECT_EQ(locator->SetLocatorWorkspaceName(nullptr), E_INVALIDARG);
  auto name = MakeObject<TestWorkspaceName>();
  EXPECT_EQ(locator->SetLocatorWorkspaceName(name.Get()), S_OK);
  EXPECT_EQ(locator->GetLocatorWorkspace(workspace.Out()), S_OK);
  EXPECT_TRUE(workspace);

  // The locator keeps the name object itself, so changing its kind afterwards is enough to make
  // these interfaces appear or vanish. They are offered for an enterprise database and refused for
  // a folder.
  for (const GUID& iid : {IRulLocator::kIid, IRulLocatorImpl::kIid, ISQLPrivilege::kIid}) {
    name->kind = ILocatorWorkspaceName::kFolder;
    EXPECT_FALSE(locator->Has(iid));
    name->kind = ILocatorWorkspaceName::kEnterpriseDatabase;
    EXPECT_TRUE(locator->Has(iid));
  }
  // One object, whatever face is asked.
  const auto one = QueryFor<IRulLocator>(locator->Identity());
  EXPECT_TRUE(IsSameObject(one.Get(), QueryFor<IGeocodingProperties>(one.Get()).Get()));
}

TEST(MinimalLocator, KeepsAnEmptyStorageInADatabase) {
  TableStore store;
  auto workspace = MakeObject<StorageWorkspace>();
  // The same life cycle runs for both kinds: create, copy, rename, delete. The calls succeed in a
  // folder too, but only a database gets a storage.
  for (const auto kind :
       {ILocatorWorkspaceName::kFolder, ILocatorWorkspaceName::kEnterpriseDatabase}) {
    const bool is_database = kind == ILocatorWorkspaceName::kEnterpriseDatabase;
    workspace->folder = is_database ? String() : store.folder / u"";
    workspace->name =
        MakeObject<StorageWorkspaceName>(store.workspace.Get(), workspace.Get(), kind);
    auto locator = MakeObject<Locator>();
    // No workspace name has been set yet, so there is no place to store anything, and that is no
    // error.
    EXPECT_EQ(locator->OnCreate(0, 0, nullptr, nullptr), S_OK);  // stored nowhere
    locator->SetLocatorWorkspaceName(workspace->name.Get());
    // OnCreate takes the name of the storage from this property.
    locator->Set(u"SafeLocatorName", Variant(u"Town"));
    // Opens the storage through the workspace name instead of asking the locator, so the check
    // does not depend on what is being tested.
    const auto exists = [&](const char16_t* name) {
      ComPtr<LE::IFileStorage> storage;
      return Succeeded(
          OpenLocatorStorage(workspace->name.Get(), NamedLocator(name).Get(), storage.Out()));
    };
    EXPECT_EQ(locator->OnCreate(0, 0, nullptr, nullptr), S_OK);
    EXPECT_EQ(exists(u"Town"), is_database);
    EXPECT_EQ(
        locator->OnCopy(workspace.Get(), u"Copy", NamedLocator(u"Copy").Get(), nullptr, nullptr),
        S_OK);
    EXPECT_EQ(exists(u"Copy"), is_database);
    int32_t privileges = 0;
    if (is_database) {
      EXPECT_EQ(locator->GetPrivileges(&privileges), S_OK);
      EXPECT_EQ(privileges, 15);
    }
    EXPECT_EQ(locator->OnRename(u"City", 0), S_OK);
    EXPECT_EQ(exists(u"City"), is_database);
    // The rename moves the storage but this test sets the property itself, so that OnDelete looks
    // for "City" and not for "Town".
    locator->Set(u"SafeLocatorName", Variant(u"City"));
    EXPECT_EQ(locator->OnDelete(0), S_OK);
    EXPECT_FALSE(exists(u"City"));
  }
  // The workspace holds a name that was made with a pointer back to it. Letting go of the name
  // keeps the two from holding each other.
  workspace->name.Reset();
}

// ---- Settings ----------------------------------------------------------------------------------

TEST(BareboneLocator, SetsOnlyWhatItWasStoredWith) {
  auto locator = MakeObject<Locator>();
  int32_t number = 7;
  // A setter needs the property to exist already, so even a valid score is refused. The getter
  // fails as well, yet still overwrites the 7 with 0.
  EXPECT_EQ(locator->SetMinimumMatchScore(100), E_UNEXPECTED);
  EXPECT_TRUE(Failed(locator->GetMinimumMatchScore(&number)));
  EXPECT_EQ(number, 0);
  for (const char16_t* name : {u"MinimumMatchScore", u"EndOffset", u"SideOffset"}) {
    locator->Set(name, Variant(u"5"));
  }
  // The limits are inclusive: a score may be 100 but not 101, an end offset 50 but not 51.
  EXPECT_EQ(locator->SetMinimumMatchScore(101), E_INVALIDARG);
  EXPECT_EQ(locator->SetMinimumMatchScore(100), S_OK);
  EXPECT_EQ(locator->GetMinimumMatchScore(&number), S_OK);
  EXPECT_EQ(number, 100);
  EXPECT_EQ(locator->SetEndOffset(51), E_INVALIDARG);
  EXPECT_EQ(locator->SetEndOffset(50), S_OK);
  // Values that are not finite are refused for both distances.
  for (double bad : {std::numeric_limits<double>::infinity(), std::nan("")}) {
    EXPECT_EQ(locator->SetSideOffset(bad), E_INVALIDARG);
    EXPECT_EQ(locator->SetReverseDistance(bad), E_INVALIDARG);
  }
  // A side offset may be negative. A reverse distance may be 0 but not less, and unlike the others
  // it can be set although no such property was stored.
  EXPECT_EQ(locator->SetSideOffset(-2.5), S_OK);
  EXPECT_EQ(locator->SetReverseDistance(-1), E_INVALIDARG);
  EXPECT_EQ(locator->SetReverseDistance(0), S_OK);
  double distance = 1;
  EXPECT_EQ(locator->GetReverseDistance(&distance), S_OK);
  EXPECT_EQ(distance, 0);

  BString connectors;
  EXPECT_EQ(locator->GetIntersectionConnectors(connectors.Out()), E_UNEXPECTED);
  EXPECT_EQ(locator->SetIntersectionConnectors(u"&"), E_UNEXPECTED);
  // As from two lines of a file.
  locator->Set(u"IntersectionConnectors", StringArrayToSafeArray({u"&", u"@"}));
  // An empty text is a valid list of connectors, and it replaces both stored entries.
  EXPECT_EQ(locator->SetIntersectionConnectors(u""), S_OK);
  EXPECT_EQ(TextOf([&](BSTR* out) { return locator->GetIntersectionConnectors(out); }), u"");
  // Without a stored version the getter still succeeds.
  EXPECT_EQ(TextOf([&](BSTR* out) { return locator->GetVersion(out); }), u"0.0");
}

TEST(BareboneLocator, ReadsFlagsAndUnits) {
  auto locator = MakeObject<Locator>();
  // Only a Boolean true or the word "true" in any case switches a flag on. The number 1 and "yes"
  // do not.
  const std::pair<Variant, bool> flags[] = {{Variant(u"TRUE"), true},
                                            {Variant(true), true},
                                            {Variant(1), false},
                                            {Variant(u"yes"), false}};
  for (const auto& [value, expected] : flags) {
    locator->Set(u"WriteXYCoordFields", value);
    VARIANT_BOOL flag = VARIANT_FALSE;
    EXPECT_EQ(locator->GetWriteXYCoordFields(&flag), S_OK);
    EXPECT_EQ(flag != 0, expected) << value.Kind();
  }
  EXPECT_EQ(locator->SetWriteXYCoordFields(VARIANT_TRUE), S_OK);
  EXPECT_EQ(locator->Property(u"WriteXYCoordFields"), u"True");

  int32_t units = -1;
  // Unit names are read without regard to case, and an unknown one gives 0. Decimeters count as
  // unknown in this class.
  const std::pair<const char16_t*, int32_t> names[] = {
      {u"meters", 9}, {u"Furlongs", 0}, {u"Decimeters", 0}};
  for (const auto& [name, expected] : names) {
    locator->Set(u"SideOffsetUnits", Variant(name));
    EXPECT_EQ(locator->GetSideOffsetUnits(&units), S_OK);
    EXPECT_EQ(units, expected);
  }
  // A code without a name here is written as ReferenceDataUnits, so 12 and -1 end up the same.
  for (const auto& [code, name] :
       {std::pair(3, u"Feet"), {12, u"ReferenceDataUnits"}, {-1, u"ReferenceDataUnits"}}) {
    EXPECT_EQ(locator->SetSideOffsetUnits(code), S_OK);
    EXPECT_EQ(locator->Property(u"SideOffsetUnits"), name);
  }

  EXPECT_EQ(locator->SetUseRelativePaths(VARIANT_TRUE), E_UNEXPECTED);
  locator->Set(u"UseRelativePaths", Variant(u"False"));
  locator->Set(u"DefaultPath", Variant(u"/data/loc"));
  // A change of the flag hands DefaultPath to ConvertStoredPaths, which the test class only
  // records.
  EXPECT_EQ(locator->SetUseRelativePaths(VARIANT_TRUE), S_OK);
  EXPECT_EQ(locator->converted, u"relative to /data/loc");
}

TEST(BareboneLocator, DescribesItsAddressFields) {
  auto locator = MakeObject<Locator>();
  // The four properties are parallel lists, matched by position: index 0 is Street, shown as
  // "Street or place", required and 100 long.
  locator->Set(u"Fields", StringArrayToSafeArray({u"Street", u"City"}));
  locator->Set(u"FieldAliases", StringArrayToSafeArray({u"Street or place", u"Town"}));
  locator->Set(u"FieldsRequired", StringArrayToSafeArray({u"true", u"False"}));
  // One size for two fields leaves the lists unequal, and no fields are made until the size list
  // has two entries too.
  locator->Set(u"FieldSizes", Variant(u"100"));
  ComPtr<IFields> fields;
  EXPECT_EQ(locator->GetAddressFields(fields.Out()), static_cast<HRESULT>(0x8004020A));
  locator->Set(u"FieldSizes", StringArrayToSafeArray({u"100", u"40"}));
  ASSERT_EQ(locator->GetAddressFields(fields.Out()), S_OK);
  ComPtr<IField> field;
  VARIANT_BOOL required = VARIANT_FALSE;
  int32_t length = 0, type = 0;
  fields->GetField(0, field.Out());
  field->IsRequired(&required);
  field->GetLength(&length);
  field->GetType(&type);
  EXPECT_TRUE(required && length == 100 && type == kFieldText);
  EXPECT_EQ(TextOf([&](BSTR* out) { return field->GetAlias(out); }), u"Street or place");
  EXPECT_EQ(FindField(fields.Get(), u"City"), 1);

  Variant names;
  EXPECT_EQ(locator->GetDefaultInputFieldNames(u"Zone", names.Out()), E_INVALIDARG);
  // The field is found without regard to case, and its position gives the property name: City is
  // at 1, hence "FieldNames.1".
  EXPECT_EQ(locator->SetDefaultInputFieldNames(u"CITY", Variant(u"Town")), S_OK);
  EXPECT_EQ(locator->Property(u"FieldNames.1"), u"Town");
  ASSERT_EQ(locator->GetDefaultInputFieldNames(u"City", names.Out()), S_OK);
  EXPECT_EQ(names, StringArrayToSafeArray({u"Town"}));  // one text comes as an array, too
}

TEST(BareboneLocator, WritesItsPropertiesIntoMetadata) {
  auto locator = MakeObject<Locator>();
  locator->SetName(u"Streets");
  // Dots become nested elements and an array repeats the innermost one. An XML name cannot begin
  // with a digit, so "1st" gets an underscore in front.
  locator->Set(u"RD.1st.Field", StringArrayToSafeArray({u"a", u"b"}));
  // The values that must not show up share the word "hidden", so one search of the result covers
  // them. Some are recognized by a part of the property name, whatever its case, others by the
  // whole name.
  locator->Set(u"HotFix.Password", Variant(u"hidden"));
  locator->Set(u"serverCREDENTIAL", Variant(u"hidden"));
  locator->Set(u"Tolvane::CLSID", Variant(u"hidden"));
  locator->Set(u"DefaultPath", Variant(u"/home/hidden/"));
  locator->Set(u"LocatorWorkspaceString", Variant(u"Path = /home/hidden/"));
  // A space cannot stand in the name of an XML element.
  locator->Set(u"bad name", Variant(u"left out"));
  locator->Set(u"Last", Variant(5));
  const auto metadata = CreateObject<IPropertySet>(kXmlPropertySetClass);
  const auto text_of = [](IPropertySet* set) {
    BString text;
    EXPECT_EQ(QueryFor<IXmlPropertySetText>(set)->GetText(u"", text.Out()), S_OK);
    return ToUtf8(text);
  };
  const std::string before = text_of(metadata.Get());
  ComPtr<IPropertySet> written;
  ASSERT_EQ(locator->UpdateMetadata(metadata.Get(), VARIANT_FALSE, written.Out()), S_OK);
  // The caller's metadata stays as it was; the additions are in the returned set.
  EXPECT_EQ(text_of(metadata.Get()), before);
  const std::string text = text_of(written.Get());
  EXPECT_THAT(text, testing::HasSubstr("<RD><_1st><Field>a</Field><Field>b</Field></_1st></RD>"));
  EXPECT_THAT(text, testing::HasSubstr("<Last>5</Last>"));
  EXPECT_THAT(text, testing::HasSubstr("<DatasetName>Streets</DatasetName>"));
  EXPECT_THAT(text, testing::Not(testing::HasSubstr("hidden")));
  // Written again, nothing doubles.
  ComPtr<IPropertySet> again;
  ASSERT_EQ(locator->UpdateMetadata(written.Get(), VARIANT_FALSE, again.Out()), S_OK);
  EXPECT_EQ(text_of(again.Get()), text);

  // The password sits two levels down in a connection string. The rest of the text is kept, and
  // the entry comes out under another key with a changed value.
  locator->Set(u"CL.World.LocWks",
               Variant(u"Type=Remote;Conn=(ConnProps=(URL=a;PASSWORD=hidden))"));
  ASSERT_EQ(locator->UpdateMetadata(metadata.Get(), VARIANT_FALSE, again.Out()), S_OK);
  EXPECT_THAT(text_of(again.Get()), testing::HasSubstr("(URL=a;ENCRYPTED_PASSWORD="));
  EXPECT_EQ(locator->UpdateMetadata(nullptr, VARIANT_FALSE, again.Out()), E_INVALIDARG);
}

}  // namespace

}  // namespace Vrel
