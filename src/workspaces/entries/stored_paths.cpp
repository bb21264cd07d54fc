/*
 * Makes the index path of an opened locator absolute and turns off its setting for relative paths.
 * The property set taken from ILocatorImpl is changed and set back first, then
 * IGeocodingProperties is asked for the old setting and given the new one. The result is that old
 * setting.
 */
#include "workspaces/entries/stored_paths.h"

#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/composite_locator.h"
#include "interfaces/locators/locator_impl.h"
#include "module/values/paths.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/com/com_object.h"
#include "platform/data/property_set.h"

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
  // Done before `settings` is looked at, so a locator without that interface gets its absolute
  // index path too, though the result is then false.
  if (MakeIndexPathAbsolute(properties.Get())) Check(stored->SetProperties(properties.Get()));
  if (!settings) return false;
  if (properties->GetProperty(u"UseRelativePaths", value.Out()) != S_OK) {
    if (!QueryFor<ICompositeLocatorImpl>(locator)) return false;
    // Without the property a composite would write relative paths.
    Check(SetPropertyBoolText(properties.Get(), u"UseRelativePaths", false));
    Check(stored->SetProperties(properties.Get()));
  }
  // Read before it is overwritten, since the caller needs the old value. VARIANT_TRUE is -1, hence
  // the comparison with 0.
  VARIANT_BOOL relative = VARIANT_FALSE;
  Check(settings->GetUseRelativePaths(&relative));
  Check(settings->SetUseRelativePaths(VARIANT_FALSE));
  return relative != 0;
}

}  // namespace Vrel
