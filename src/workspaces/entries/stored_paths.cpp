#include "workspaces/entries/stored_paths.h"

#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/composite_locator.h"
#include "interfaces/locators/locator_impl.h"
#include "module/values/paths.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "module/workspaces/broker_paths.h"
#include "module/workspaces/locator_connection.h"
#include "module/workspaces/workspace_description.h"
#include "platform/com/com_object.h"
#include "platform/data/names.h"
#include "platform/data/property_set.h"
#include "platform/system/files.h"
#include "platform/system/privacy.h"
#include "workspaces/folder/locator_workspace.h"
#include "workspaces/names/unique_locator_name.h"

namespace Vrel {

namespace {

// Handles "RD.IndexFileName", an index that belongs to the reference data. False when there is none
// or its path is absolute.
bool MakeIndexPathAbsolute(IPropertySet* properties) {
  String path, folder;
  GetPropertyAsString(properties, u"RD.IndexFileName", &path);
  GetPropertyAsString(properties, u"DefaultPath", &folder);
  if (path.empty() || folder.empty() || FileSystemPath(path).IsAbsolute()) return false;
  Check(properties->SetProperty(u"RD.IndexFileName", Variant(NormalizeFolderPath(path, folder))));
  return true;
}

}  // namespace

bool MakeStoredPathsAbsolute(IUnknown* locator) {
  const auto settings = QueryFor<IGeocodingProperties>(locator);
  const auto stored = QueryFor<ILocatorImpl>(locator);
  ComPtr<IPropertySet> properties;
  Variant value;
  if (!stored) return false;
  Check(stored->GetProperties(properties.Out()));
  if (MakeIndexPathAbsolute(properties.Get())) Check(stored->SetProperties(properties.Get()));
  if (!settings) return false;
  if (properties->GetProperty(u"UseRelativePaths", value.Out()) != S_OK) {
    if (!QueryFor<ICompositeLocatorImpl>(locator)) return false;
    // Without the property a composite would write relative paths.
    Check(SetPropertyBoolText(properties.Get(), u"UseRelativePaths", false));
    Check(stored->SetProperties(properties.Get()));
  }
  VARIANT_BOOL relative = VARIANT_FALSE;
  Check(settings->GetUseRelativePaths(&relative));
  Check(settings->SetUseRelativePaths(VARIANT_FALSE));
  return relative != 0;
}

void CheckStoredPaths(IPropertySet* properties, const String& folder, const String& file) {
  const std::string by = NativePath(file);
  if (file.empty() || IsFromUser(by)) return;
  const auto check = [&](const String& path) {
    if (!path.empty() && !MayBeNamedIn(NativePath(path), by)) throw StatusError{E_ACCESSDENIED};
  };
  PropertySetIterator all;
  Check(all.Load(properties));
  for (size_t i = 0; i < all.Names().size(); ++i) {
    String name(ViewOf(all.Names()[i])), text, locator;
    MakeLower(&name);
    const bool names_locator = name.ends_with(u".locwks");
    if (!(names_locator || name.ends_with(u".configpath") || name.ends_with(u".workspacestring")) ||
        Failed(VariantToString(all.Values()[i], &text))) {
      continue;
    }
    String place = GetNamedPlace(text, folder);
    if (place.empty() && names_locator) {  // the default workspace has the user's own ones, too
      name.replace(name.rfind(u'.'), name.npos, u".name");
      GetPropertySingleText(properties, name.c_str(), &locator, u'"');
      place = FindEntryFile(LocatorWorkspace::Open({}).Get(), locator);
    }
    check(place);
  }
  ComPtr<IPropertySet> copy;
  Check(CopyPropertySet(properties, copy.Out()));
  ChangeBrokerPaths(copy.Get(), [&](String* path) {
    if (!path->empty()) check(FindBrokerFile(*path, folder));
  });
}

}  // namespace Vrel
