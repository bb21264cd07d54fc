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
  if (IsFromUser(by)) return;
  const auto check = [&](const String& path) {
    if (!path.empty() && !MayBeNamedIn(NativePath(path), by)) throw StatusError{E_ACCESSDENIED};
  };
  for (const char16_t* name : {u"RD.WorkspaceString", u"PlacenameAlias.WorkspaceString"}) {
    Variant value;
    ComPtr<IWorkspaceName> workspace;
    BString path;
    if (properties->GetProperty(name, value.Out()) == S_OK &&
        Succeeded(OpenWorkspaceFromVariant(value, folder, workspace.Out()))) {
      workspace->GetPath(path.Out());
      check(path.Str());
    }
  }
  PropertySetIterator all;
  Check(all.Load(properties));
  for (size_t i = 0; i < all.Names().size(); ++i) {
    String name(ViewOf(all.Names()[i])), text;
    MakeLower(&name);
    if ((name.ends_with(u".locwks") || name.ends_with(u".configpath")) &&
        Succeeded(VariantToString(all.Values()[i], &text))) {
      check(GetNamedPlace(text, folder));
    }
  }
  ComPtr<IPropertySet> copy;
  Check(CopyPropertySet(properties, copy.Out()));
  ChangeBrokerPaths(copy.Get(), [&](String* path) {
    const String whole = NormalizeFolderPath(*path, folder);
    // Ready answers may lie in the program's current folder.
    if (!path->empty()) check(FileExists(whole) || !FileExists(*path) ? whole : *path);
  });
}

}  // namespace Vrel
