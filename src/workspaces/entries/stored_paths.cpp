#include "workspaces/entries/stored_paths.h"

#include <algorithm>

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
#include "platform/com/failure.h"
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
  const auto check = [&](const String& text, const String& path) {
    if (path.empty()) return;
    if (text.find(u'\0') != text.npos) {  // where only some readers end
      throw StatusError{FailWith(E_ACCESSDENIED, file + u" names a path with a zero in it.")};
    }
    if (!MayBeNamedIn(NativePath(path), by)) throw StatusError{E_ACCESSDENIED};
  };
  PropertySetIterator all;
  Check(all.Load(properties));
  for (size_t i = 0; i < all.Names().size(); ++i) {
    String name(ViewOf(all.Names()[i])), text, locator;
    const size_t point = std::min(name.rfind(u'.'), name.size());
    const auto is_any = [&](auto... ends) {
      return (... || (CompareNoCase(name.substr(point), ends) == 0));
    };
    if (!is_any(u".LocWks", u".ConfigPath", u".WorkspaceString", u".IndexFileName") ||
        Failed(VariantToString(all.Values()[i], &text))) {
      continue;
    }
    // Each kind of locator reads it as a connection, a description or a path. One text may be all three, and name
    // another place in each.
    String place = GetNamedPlace(text, folder);
    GetPropertySingleText(properties, (name.substr(0, point) + u".Name").c_str(), &locator, u'"');
    if (place.empty() && !locator.empty()) {  // the default workspace has the user's own ones, too
      place = FindEntryFile(LocatorWorkspace::Open({}).Get(), locator);
    }
    check(text, place);
    check(text, NormalizeFolderPath(text, folder));
    ComPtr<IWorkspaceName> tables;
    BString path;
    if (Failed(OpenWorkspaceFromDescription(text, folder, tables.Out()))) continue;
    Check(tables->GetPath(path.Out()));
    check(text, NormalizeFolderPath(path, {}));
  }
  ComPtr<IPropertySet> copy;
  Check(CopyPropertySet(properties, copy.Out()));
  ChangeBrokerPaths(copy.Get(), [&](String* path) {
    if (path->empty()) return;
    check(*path, NormalizeFolderPath(*path, folder));
    check(*path, FindBrokerFile(*path, folder));
  });
}

}  // namespace Vrel
