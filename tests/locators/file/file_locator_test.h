// File-based locators in a folder, with the real workspace and the real builder of indexes.
#ifndef TESTS_LOCATORS_FILE_FILE_LOCATOR_TEST_H_
#define TESTS_LOCATORS_FILE_FILE_LOCATOR_TEST_H_

#include <gmock/gmock.h>

#include <initializer_list>
#include <utility>

#include "build/index_builder.h"
#include "locators/file/orimund_locator.h"
#include "module/workspaces/test_locators.h"
#include "platform/system/files.h"
#include "street_definition.h"
#include "temp_folder.h"
#include "workspaces/folder/locator_workspace.h"
#include "workspaces/manager/locator_manager.h"
#include "workspaces/names/locator_name.h"
#include "workspaces/names/locator_workspace_name.h"

namespace Vrel {

// A request or an answer with these texts.
using TextProperty = std::pair<const char16_t*, const char16_t*>;
inline ComPtr<IPropertySet> NewRequest(std::initializer_list<TextProperty> texts) {
  ComPtr<IPropertySet> request = NewPropertySet();
  for (const auto& [name, text] : texts) request->SetProperty(name, Variant(text));
  return request;
}

inline Variant ValueOf(IPropertySet* answer, const char16_t* name) {
  Variant value;
  if (answer) answer->GetProperty(name, value.Out());
  return value;
}
inline String TextOf(IPropertySet* answer, const char16_t* name) {
  const Variant value = ValueOf(answer, name);
  return value.Kind() == VT_EMPTY ? u"-" : ToText(value);
}
inline double NumberOf(IPropertySet* answer, const char16_t* name) {
  return ToNumber<double>(TextOf(answer, name));
}
inline ComPtr<IPoint> PointOf(IPropertySet* answer) {
  const Variant shape = ValueOf(answer, u"Shape");
  return shape.Kind() == VT_UNKNOWN ? QueryFor<IPoint>(shape.Get().punkVal) : nullptr;
}

inline ComPtr<IPoint> NewPoint(double x, double y, const char16_t* reference = kWgs84Text) {
  auto point = CreateObject<IPoint>(kPointClass);
  ComPtr<ISpatialReference> system;
  MakeSpatialReference(reference, system.Out());
  point->SetSpatialReference(system.Get());
  point->SetXY(x, y);
  return point;
}

class FileLocatorTest : public testing::Test {
 protected:
  // Writes the entry and the definition of a locator. Its index is not built yet.
  void Store(const char16_t* name, const String& definition) {
    const String path = folder / name;
    ASSERT_TRUE(WriteWholeFile(
        path + u".loc",
        "Category = Address\nCLSID = " + ToUtf8(GuidToText(kOrimundLocatorClass)) + "\n"));
    ASSERT_TRUE(WriteWholeFile(path + u".loc.xml", ToUtf8(definition)));
  }
  // The streets of the tests' town; `change` may edit the definition.
  void AddStreets(const char16_t* name = u"Streets",
                  const std::function<void(String*)>& change = {}) {
    const String table = folder / u"town.gpkg";
    if (!FileExists(table)) CreateStreetTable(table);
    String definition = StreetDefinition(table);
    if (change) change(&definition);
    Store(name, definition);
    ASSERT_EQ(S_OK, workspace->RebuildLocator(name, nullptr));
  }
  ComPtr<ILocator> Open(const char16_t* name = u"Streets") {
    ComPtr<ILocator> locator;
    EXPECT_EQ(S_OK, workspace->GetLocator(name, locator.Out()));
    return locator;
  }
  template <class I>
  ComPtr<I> OpenAs(const char16_t* name = u"Streets") {
    ComPtr<I> face = Open(name).As<I>();
    EXPECT_TRUE(face);
    return face;
  }

  ClassForTest<LocatorName, kLocatorNameClass> names_;
  ClassForTest<LocatorWorkspaceName, kLocatorWorkspaceNameClass> workspace_names_;
  ClassForTest<LocatorManager, kLocatorManagerClass> managers_;
  ClassForTest<OrimundLocator, kOrimundLocatorClass> locators_;
  ClassForTest<IndexBuilder, kIndexBuilderClass> builders_;
  TempFolder folder;
  ComPtr<LocatorWorkspace> workspace = LocatorWorkspace::Open(folder / u"");
};

// The answer to an address.
inline ComPtr<IPropertySet> Geocode(IAddressGeocoding* locator, IPropertySet* request) {
  ComPtr<IPropertySet> answer;
  EXPECT_EQ(S_OK, locator->GeocodeAddress(request, answer.Out()));
  return answer;
}
inline ComPtr<IPropertySet> Geocode(IAddressGeocoding* locator, const char16_t* line) {
  return Geocode(locator, NewRequest({{u"Line", line}}).Get());
}

}  // namespace Vrel

#endif  // TESTS_LOCATORS_FILE_FILE_LOCATOR_TEST_H_
