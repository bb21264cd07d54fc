// A style for the streets of a small town, ready to become a locator, as a host gets it from the
// loaded library.
#ifndef TESTS_LIBRARY_TOWN_LOCATOR_H_
#define TESTS_LIBRARY_TOWN_LOCATOR_H_

#include <gtest/gtest.h>

#include <cstdlib>
#include <optional>

#include "assign_tables.h"
#include "interfaces/locators/create_loc_style.h"
#include "interfaces/locators/locator.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/manager/locator_manager.h"
#include "platform/data/property_set.h"
#include "platform/data/tables.h"
#include "platform/data/workspace.h"
#include "platform/system/files.h"
#include "street_definition.h"
#include "temp_folder.h"

namespace Vrel {

inline std::string TextOf(IPropertySet* set, const char16_t* name) {
  Variant value;
  return set->GetProperty(name, value.Out()) == S_OK ? ToUtf8(ToText(value)) : "(none)";
}

// One folder for all processes of the test: each runs it from its beginning.
class SharedFolder {
 public:
  SharedFolder() {
    if (std::getenv(kVariable)) return;
    own_.emplace();
    setenv(kVariable, own_->Native().c_str(), 1);
  }
  ~SharedFolder() {
    if (own_) unsetenv(kVariable);
  }
  String operator/(std::u16string_view name) const {
    return JoinPath(ToWide(std::getenv(kVariable)), name);
  }

 private:
  static constexpr const char* kVariable = "VREL_TEST_FOLDER";
  std::optional<TempFolder> own_;
};

// The table of streets in the folder "town", the style where the library looks for it.
inline void PrepareTown(const SharedFolder& folder) {
  setenv("VREL_HOME", ToUtf8(folder / u"").c_str(), 1);
  setenv("XDG_DATA_HOME", ToUtf8(folder / u"").c_str(), 1);
  CreateFolder(folder / u"town");
  CreateFolder(folder / u"Locators");
  WriteWholeFile(folder / u"Locators/streets.lot.xml", kStreetStyle);
  CreateStreetTable(folder / u"town/streets.gpkg");
}

// A style with the table "Streets" of the file assigned.
inline ComPtr<ILocator> OpenStyle(ILocatorManager* manager, const char16_t* name,
                                  const String& file) {
  ComPtr<ILocatorWorkspace> defaults;
  ComPtr<ILocatorStyle> style;
  EXPECT_EQ(S_OK, manager->GetLocatorWorkspace(nullptr, defaults.Out()));
  EXPECT_EQ(S_OK, defaults->GetLocatorStyle(name, style.Out())) << ToUtf8(name);
  EXPECT_EQ(S_OK, AssignTables(style.Get(), {OpenStreetTable(file).Get()})) << ToUtf8(name);
  return style.As<ILocator>();
}
inline ComPtr<ILocator> OpenTownStyle(ILocatorManager* manager, const SharedFolder& folder) {
  return OpenStyle(manager, u"Sample - Ranges", folder / u"town/streets.gpkg");
}

}  // namespace Vrel

#endif  // TESTS_LIBRARY_TOWN_LOCATOR_H_
