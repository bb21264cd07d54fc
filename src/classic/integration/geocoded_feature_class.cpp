/*
 * Keeps features in step with the addresses they were matched from. ReadSettings finds the
 * attached locator and turns its input columns into column numbers of the feature class; FillRow
 * then copies an address into those columns and fills the locator's match fields, either from a
 * new match or with unmatched values. GeocodedFeature::Follow asks HasAddressChanged first and
 * calls RematchFeature only after a change. Columns, address fields and input names are parallel
 * lists, joined by position.
 */
#include "classic/integration/geocoded_feature_class.h"

#include <algorithm>

#include "classic/engine/unmatched_value.h"
#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/locator.h"
#include "interfaces/workspaces/manager/locator_attach.h"
#include "interfaces/workspaces/manager/locator_manager.h"
#include "locators/batch/batch_locate_info.h"
#include "module/values/field_names.h"
#include "module/values/properties.h"
#include "module/values/variants.h"

namespace Vrel {

// ---- Settings ----------------------------------------------------------------------------------

void GeocodedFeatureClassExtension::ReadSettings(IPropertySet* properties) {
  // Cleared first: after an early return or an exception, FillRow refuses to work with half-read
  // settings.
  has_settings_ = false;
  if (!locator_ && !FindLocator()) return;
  columns_.clear();
  for (const String& name : column_names_) {
    // A column without a name keeps its position as -1, so that the lists stay aligned: the names
    // "Street", "" and "Zone" might give 3, -1 and 5.
    columns_.push_back(name.empty() ? -1 : RequireField(Table(), name));
  }
  if (!properties) throw StatusError{E_INVALIDARG};
  Variant names;
  if (Failed(properties->GetProperty(u"OriginalAddressFieldNames", names.Out())) ||
      Failed(GetBstrArrayFromVariant(names, &address_fields_))) {
    throw StatusError{E_INVALIDARG};
  }
  GetPropertyAsBool(properties, u"UpdateOnEdit", &update_on_edit_, true);
  GetPropertyAsBool(properties, u"UnmatchOnly", &unmatch_only_, true);
  has_settings_ = true;  // LoadInputNames may fail; then each address reports that
  LoadInputNames();
}

bool GeocodedFeatureClassExtension::FindLocator() {
  const auto manager = CreateObject<ILocatorManager>(kLocatorManagerClass);
  ComPtr<IAttachedLocator> attached;
  ComPtr<ILocator> locator;
  BString columns;
  if (!manager || Failed(manager->GetAttachedLocator(Table(), attached.Out())) || !attached ||
      Failed(attached->GetLocator(locator.Out())) ||
      Failed(attached->GetInputFieldNames(columns.Out()))) {
    return false;
  }
  const auto geocoding = locator.As<IAddressGeocoding>();
  if (!geocoding || !locator.As<IAddressInputs>()) return false;
  geocoding->CheckLocatorValid();  // opens its data; matching reports a failure
  column_names_ = DelimitedList(columns, u",", true, false);
  locator_ = geocoding;  // not `attached`, which may hold this table
  return true;
}

// Only matching needs these names, so they are read late. If reading throws, the list stays empty
// and the next address tries again.
void GeocodedFeatureClassExtension::LoadInputNames() {
  if (!unmatch_only_ && input_names_.empty()) input_names_ = ReadInputNames(locator_.Get());
}

// ---- Edited addresses --------------------------------------------------------------------------

HRESULT GeocodedFeatureClassExtension::HasAddressChanged(IRow* address, IRow* feature,
                                                         VARIANT_BOOL* out) {
  if (!address || !feature || !out) return E_POINTER;
  *out = VARIANT_FALSE;
  if (!update_on_edit_) return S_OK;
  return Guard([&] {
    const ComPtr<IFields> fields = FieldsOf(address);
    const auto changes = QueryFor<IRowChanges>(address);
    if (!changes) throw StatusError{E_NOINTERFACE};
    for (const String& name : address_fields_) {
      if (name.empty()) continue;
      Check(changes->HasValueChanged(RequireField(fields.Get(), name), out));
      // One changed field is enough; a later unchanged one would set the result back to false.
      if (*out) return;
    }
  });
}

HRESULT GeocodedFeatureClassExtension::RematchFeature(IRow* address, IRow* feature) {
  if (!address || !feature) return E_POINTER;
  return Guard([&] { FillRow(address, feature); });
}

void GeocodedFeatureClassExtension::FillRow(IRow* address, IRow* feature) {
  if (!has_settings_) throw StatusError{E_UNEXPECTED};
  if (const HRESULT hr = Guard([&] { LoadInputNames(); }); Failed(hr)) {
    throw StatusError{SetError(hr, 1004, IAddressGeocoding::kIid)};
  }
  // Without a request nothing is geocoded: CopyAddress only fills the columns, and every match
  // field found below gets its unmatched value.
  const ComPtr<IPropertySet> request = unmatch_only_ ? nullptr : NewPropertySet();
  CopyAddress(address, feature, request.Get());

  ComPtr<IFields> match_fields;
  Check(locator_->GetMatchFields(match_fields.Out()));
  const StringArray names = ListFieldNames(match_fields.Get());
  ComPtr<IPropertySet> match;
  // Anything but S_OK counts as unmatched, even another success code such as S_FALSE. The edit
  // goes on, and the feature does not keep its old match.
  if (request && locator_->GeocodeAddress(request.Get(), match.Out()) != S_OK) match.Reset();
  const ComPtr<IFields> fields = FieldsOf(feature);
  for (const String& name : names) {
    const int32_t column = FindField(fields.Get(), name.c_str());
    // Columns with the address keep it, even if an output field has the same name.
    if (column < 0 || std::find(columns_.begin(), columns_.end(), column) != columns_.end()) {
      continue;
    }
    // With a match the value starts as Null, and the result of GetProperty is ignored, so that one
    // missing property does not stop the other fields.
    Variant value = match ? Variant::Null() : UnmatchedValue(name);
    if (match) match->GetProperty(name.c_str(), value.Out());
    Check(feature->SetValue(column, value));
  }
}

void GeocodedFeatureClassExtension::CopyAddress(IRow* address, IRow* feature,
                                                IPropertySet* request) const {
  const ComPtr<IFields> fields = FieldsOf(address);
  for (size_t i = 0; i < columns_.size(); ++i) {
    // The three lists may differ in length; a missing name counts as empty.
    const String name = i < address_fields_.size() ? address_fields_[i] : String();
    Variant value;
    if (!name.empty()) Check(address->GetValue(RequireField(fields.Get(), name), value.Out()));
    // Written even when no address field is named, so that the column does not keep a value from
    // before the edit.
    if (columns_[i] >= 0) Check(feature->SetValue(columns_[i], value));
    if (request && !name.empty() && i < input_names_.size()) {
      Check(request->SetProperty(input_names_[i].c_str(), value));
    }
  }
}

bool GeocodedFeature::Follow(IClassExtension* extension, IRow* address, IRow* feature) {
  const auto features = QueryFor<IGeocodedFeatureClass>(extension);
  if (!features) return false;
  VARIANT_BOOL has_changed = VARIANT_FALSE;
  // A failure here is reported: otherwise the feature would silently stay at the old place.
  Check(features->HasAddressChanged(address, feature, &has_changed));
  // False tells the caller that the feature was left as it was.
  if (!has_changed) return false;
  Check(features->RematchFeature(address, feature));
  return true;
}

}  // namespace Vrel
