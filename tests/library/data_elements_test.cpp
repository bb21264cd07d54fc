// Locators and styles as the tools of a host see them.
#include "classic/integration/gp_geocoding_data_type_factory.h"
#include "interfaces/classic/integration/address_locator_element.h"
#include "interfaces/classic/integration/address_locator_style_value.h"
#include "library/loaded_library.h"
#include "library/town_locator.h"
#include "module/values/field_names.h"
#include "new_process.h"
#include "paths.h"
#include "platform/data/arrays.h"
#include "platform/geoprocessing/catalog.h"
#include "platform/geoprocessing/catalog_filters.h"
#include "platform/geoprocessing/values.h"

namespace Vrel {

namespace {

// Goes through the factory's enumeration first, then fetches types by name and makes values from
// one of them. Each name must lead back to the very factory that listed it, so a name alone is
// enough to reach its type.
TEST(DataElements, TypesAreListedAndMade) {
  const LoadedLibrary library(VREL_LIBRARY);
  const auto factory = CreateObject<IGPDataTypeFactory>(kDataTypeFactoryClass);
  ASSERT_TRUE(factory);
  std::string listed;
  ComPtr<IEnumGPName> names;
  ASSERT_EQ(S_OK, factory->GetDataTypeNames(names.Out()));
  HRESULT hr;
  // The result is kept outside the loop, because the loop stops on a failure as well as at the end
  // of the list. The check for S_FALSE afterwards tells the two apart.
  for (ComPtr<IGPName> name; (hr = names->Next(name.Out())) == S_OK;) {
    BString texts[4];
    ComPtr<IGPDataTypeFactory> source;
    name->GetName(texts[0].Out());
    name->GetDisplayName(texts[1].Out());
    name->GetDescription(texts[2].Out());
    name->GetCategory(texts[3].Out());
    name->GetFactory(source.Out());
    EXPECT_TRUE(IsSameObject(factory.Get(), source.Get()));
    // Every text ends with a newline, so an empty one would show as a blank line. Comparing the
    // whole string also checks the order of the types.
    for (const BString& text : texts) listed += ToUtf8(text) + "\n";
  }
  EXPECT_EQ(S_FALSE, hr);
  EXPECT_EQ(
      "DEAddressLocator\nAddress Locator\n"
      "Specifies how to geocode using specific reference data.\nGeocoding\n"
      "GPAddressLocatorStyle\nAddress Locator Style\n"
      "Specifies how to use reference data to create an address locator.\nGeocoding\n",
      listed);

  ComPtr<IGPDataType> type, again, other;
  ComPtr<IGPValue> values[2];
  // Case does not matter in the name of a type, and both spellings give one shared object. A name
  // that is not listed gives E_FAIL.
  ASSERT_EQ(S_OK, factory->GetDataType(u"gpaddresslocatorstyle", type.Out()));
  ASSERT_EQ(S_OK, factory->GetDataType(u"GPAddressLocatorStyle", again.Out()));
  EXPECT_TRUE(IsSameObject(type.Get(), again.Get()));
  EXPECT_EQ(E_FAIL, factory->GetDataType(u"GPLocator", other.Out()));
  // Both values stay held in the array until they are compared. Were the first released early, the
  // second could get the same address and look like the same object.
  for (ComPtr<IGPValue>& value : values) {
    VARIANT_BOOL empty = VARIANT_FALSE;
    ASSERT_EQ(S_OK, type->CreateValue(value.Out()));
    value->IsEmpty(&empty);
    EXPECT_TRUE(empty);
  }
  EXPECT_FALSE(IsSameObject(values[0].Get(), values[1].Get()));

  ASSERT_EQ(S_OK, factory->GetDataType(u"DEAddressLocator", other.Out()));
  // Starts as true, so that a call that wrote nothing would fail the check below.
  VARIANT_BOOL equal = VARIANT_TRUE;
  EXPECT_EQ(S_OK, type.As<IClone>()->IsEqual(other.Get(), &equal));
  EXPECT_FALSE(equal);
  ComPtr<IArray> filters;
  ComPtr<IUnknown> filter;
  GUID clsid;
  // The type of the locator element also brings filters for browsing. The first is recognised by
  // its class identifier, which it tells through IPersist.
  ASSERT_EQ(S_OK, other.As<IDataElementType>()->GetFilters(filters.Out()));
  ASSERT_EQ(S_OK, filters->Element(0, filter.Out()));
  EXPECT_EQ(S_OK, filter.As<IPersist>()->GetClassID(&clsid));
  EXPECT_EQ(kLocatorFilterClass, clsid);
}

// Asks for the full properties of an element. Passing it is what separates the second call of
// MakeDataElement below from the first.
class BrowseOptions final : public ComObject<IBrowseOptions> {
  HRESULT GetFullProperties(VARIANT_BOOL* out) override { return HandOut(true, out); }
};

// Joins the names with single spaces in the order of the fields, so that one comparison checks
// names and order. No fields give an empty string.
std::string NamesOf(const ComPtr<IFields>& fields) {
  std::string names;
  for (const String& name : ListFieldNames(fields.Get())) {
    names += (names.empty() ? "" : " ") + ToUtf8(name);
  }
  return names;
}

TEST(DataElements, TellWhatATownsLocatorAndItsStyleNeed) {
  InNewProcess([] {
    const SharedFolder folder;
    PrepareTown(folder);
    // Declared before the interface pointers: locals are destroyed in reverse order, so the
    // objects are released while their code is still loaded.
    const LoadedLibrary library(VREL_LIBRARY);
    ComPtr<ILocatorManager> manager;
    ComPtr<ILocatorWorkspace> town;
    ComPtr<ILocator> locator;
    CreateInstance(kLocatorManagerClass, manager.Out());
    manager->GetLocatorWorkspaceFromPath((folder / u"town").c_str(), town.Out());
    ASSERT_EQ(S_OK, town->AddLocator(u"Streets", OpenTownStyle(manager.Get(), folder).Get(),
                                     nullptr, nullptr, locator.Out()));

    const auto elements = manager.As<IWorkspaceDataElements>();
    ComPtr<IDataElement> element;
    ComPtr<IFields> fields;
    BString name;
    // Without browse options the element knows its name but not its fields, and asking for them
    // gives E_UNEXPECTED.
    ASSERT_EQ(S_OK, elements->MakeDataElement(locator.Get(), nullptr, element.Out()));
    EXPECT_EQ(S_OK, element->GetName(name.Out()));
    EXPECT_EQ(name, u"Streets");
    EXPECT_EQ(E_UNEXPECTED, element.As<IDEAddressLocator>()->GetAddressFields(fields.Out()));
    ASSERT_EQ(S_OK, elements->MakeDataElement(locator.Get(), MakeObject<BrowseOptions>().Get(),
                                              element.Out()));
    const auto details = element.As<IDEAddressLocator>();
    Variant names;
    EXPECT_EQ(S_OK, details->GetAddressFields(fields.Out()));
    EXPECT_EQ("Street City State Zip", NamesOf(fields));
    EXPECT_EQ(S_OK, details->GetMatchFields(fields.Out()));
    // Position 0 means that the list begins with these three names. Others may follow them without
    // breaking the test.
    EXPECT_EQ(0u, NamesOf(fields).find("Shape Status Score"));
    EXPECT_EQ(S_OK, details->GetDefaultInputFieldName(u"City", names.Out()));
    // Checks only that some default names are given for City, not which.
    EXPECT_NE(Variant(), names);

    const auto style = CreateObject<IGPValue>(kLocatorStyleValueClass);
    // The text alone chooses the style here. No workspace or locator is handed over, yet the value
    // can tell which tables and fields the style needs.
    ASSERT_EQ(S_OK, style->SetAsText(u"Sample - Ranges", nullptr));
    const auto roles = style.As<IGPAddressLocatorStyle>();
    int32_t count = 0;
    ComPtr<IArray> filters;
    roles->GetReferenceDataTableCount(&count);
    EXPECT_EQ(1, count);
    EXPECT_EQ(S_OK, roles->CreateReferenceDataFilters(0, filters.Out()));
    EXPECT_EQ(1, CountOf(filters.Get()));
    EXPECT_EQ(S_OK, roles->GetReferenceDataFields(0, fields.Out()));
    EXPECT_FALSE(ListFields(fields.Get()).empty());
    EXPECT_EQ(S_OK, roles->GetAddressFields(fields.Out()));
    // The same four fields, in the same order, as the locator made from the town's style gave
    // above.
    EXPECT_EQ("Street City State Zip", NamesOf(fields));
    VARIANT_BOOL aliases = VARIANT_FALSE;
    roles->GetSupportsPNAT(&aliases);
    EXPECT_TRUE(aliases);
  });
}

}  // namespace

}  // namespace Vrel
