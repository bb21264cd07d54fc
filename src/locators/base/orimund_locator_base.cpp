#include "locators/base/orimund_locator_base.h"

#include <algorithm>
#include <limits>
#include <optional>

#include "engine/definition/failures.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "locators/batch/batch_locate_info.h"
#include "module/core/basic_enumerator.h"
#include "module/diag/cancel_trackers.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/texts.h"
#include "module/values/units.h"
#include "module/values/variants.h"
#include "module/workspaces/workspaces.h"
#include "platform/data/fields.h"
#include "platform/data/workspace.h"

namespace Vrel {

HRESULT OrimundLocatorBase::InternalQueryInterface(const GUID& iid, void** out) {
  if (!out || iid != IReferenceDataTables::kIid || HasReferenceDataTables()) {
    return WithFaces::InternalQueryInterface(iid, out);
  }
  *out = nullptr;
  return E_NOINTERFACE;
}

// ---- The definition ----------------------------------------------------------------------------

HRESULT OrimundLocatorBase::EnsureInitialized(bool prepare) {
  return Guard([&] {
    if (!is_initialized_) {
      Check(Initialize());
      is_initialized_ = true;
      CountSettingChange();  // whoever set one while this failed has to do it again
    }
    return prepare ? definition_->Prepare() : S_OK;
  });
}

HRESULT OrimundLocatorBase::ReleaseEngine() {
  CountSettingChange();
  definition_.Reset();
  tool_standardizer_.Reset();
  is_initialized_ = false;
  return S_OK;
}

HRESULT OrimundLocatorBase::SetProperties(IPropertySet* properties) {
  if (!properties) return E_INVALIDARG;
  ComPtr<IPropertySet> copy;
  if (HRESULT hr = CopyPropertySet(properties, copy.Out()); Failed(hr)) return hr;
  const Turn turn(lock_);
  if (HRESULT hr = ReleaseEngine(); Failed(hr)) return hr;
  if (HRESULT hr = MinimalLocator::SetProperties(properties); Failed(hr)) return hr;
  properties_ = std::move(copy);
  return S_OK;
}

HRESULT OrimundLocatorBase::GetVersion(BSTR* out) {
  const Turn turn(lock_);
  if (!out) return E_POINTER;
  *out = nullptr;
  const HRESULT hr = EnsureInitialized();
  return Failed(hr) ? hr : HandOut(definition_->version(), out);
}

HRESULT OrimundLocatorBase::GetLocatorUiNode(IXMLDOMNode** out) {
  const Turn turn(lock_);
  if (!out) return E_POINTER;
  *out = nullptr;
  ComPtr<IXMLDOMNode> document;
  if (!definition_) return E_FAIL;
  if (HRESULT hr = definition_->GetDocument(document.Out()); Failed(hr)) return hr;
  if (!document) return E_FAIL;
  ComPtr<IXMLDOMNode> ui;
  const HRESULT hr = document->selectSingleNode(u"locators/locator/ui", ui.Out());
  if (hr != S_OK) return Failed(hr) ? hr : E_FAIL;
  return ui->cloneNode(out);  // others read the same document
}

// ---- Copying and comparing ---------------------------------------------------------------------

HRESULT OrimundLocatorBase::Clone(IUnknown** out) {
  if (!out) return E_INVALIDARG;
  *out = nullptr;
  return E_NOTIMPL;
}

HRESULT OrimundLocatorBase::Assign(IUnknown* source) {
  if (!source) return E_INVALIDARG;
  const auto locator = QueryFor<ILocator>(source);
  const auto implementation = QueryFor<ILocatorImpl>(source);
  const auto dataset = QueryFor<ILocatorDataset>(source);
  const auto reverse = QueryFor<IReverseGeocodingProperties>(source);
  if (!locator || !implementation || !dataset) return E_NOINTERFACE;
  return Guard([&] {
    ComPtr<IPropertySet> properties;
    BString name, category, description;
    Check(implementation->GetProperties(properties.Out()));
    Check(SetProperties(properties.Get()));
    Check(locator->GetName(name.Out()));
    Check(locator->GetCategory(category.Out()));
    Check(locator->GetDescription(description.Out()));
    Check(SetName(name.c_str()));
    Check(SetCategory(category.c_str()));
    Check(SetDescription(description.c_str()));

    ComPtr<ILocatorName> stored;
    ComPtr<ILocatorWorkspaceName> workspace;
    Check(dataset->GetLocatorName(stored.Out()));
    Check(stored->GetWorkspaceName(workspace.Out()));
    if (workspace) Check(SetLocatorWorkspaceName(workspace.Get()));

    if (!reverse) return E_POINTER;
    int32_t units = 0;
    double distance = 0;
    if (Succeeded(reverse->GetReverseDistanceUnits(&units))) Check(SetReverseDistanceUnits(units));
    const bool has_distance = Succeeded(reverse->GetReverseDistance(&distance));
    return has_distance ? SetReverseDistance(distance) : S_OK;
  });
}

HRESULT OrimundLocatorBase::IsEqual(IUnknown* other, VARIANT_BOOL* out) {
  if (!other || !out) return E_INVALIDARG;
  *out = VARIANT_FALSE;
  const auto reverse = QueryFor<IReverseGeocodingProperties>(other);
  if (!reverse || !QueryFor<ILocator>(other) || !QueryFor<ILocatorImpl>(other)) return S_OK;
  VARIANT_BOOL is_equal = VARIANT_FALSE;
  if (HRESULT hr = MinimalLocator::IsEqual(other, &is_equal); Failed(hr)) return hr;
  if (!is_equal) return S_OK;
  struct Distance {
    explicit Distance(IReverseGeocodingProperties* locator)
        : has_units(locator->GetReverseDistanceUnits(&units)),
          has_length(locator->GetReverseDistance(&length)) {}
    int32_t units = static_cast<int32_t>(DistanceUnit::kMeters);
    double length = 0;
    HRESULT has_units, has_length;
    bool operator==(const Distance&) const = default;
  };
  return HandOut(Distance(this) == Distance(reverse.Get()), out);
}

HRESULT OrimundLocatorBase::IsIdentical(IUnknown* other, VARIANT_BOOL* out) {
  if (!other || !out) return E_INVALIDARG;
  MinimalLocator::IsIdentical(other, out);
  return S_OK;
}

// ---- Database ----------------------------------------------------------------------------------

HRESULT OrimundLocatorBase::GetOwnerName(BSTR* out) {
  const Turn turn(lock_);
  return HandOut(owner_name_, out);
}
HRESULT OrimundLocatorBase::SetOwnerName(const char16_t* owner) {
  const Turn turn(lock_);
  return Guard([&] { owner_name_ = ViewOf(owner); });
}
HRESULT OrimundLocatorBase::GetDatabaseWorkspace(IWorkspace** out) {
  const Turn turn(lock_);
  return database_workspace_.CopyTo(out);
}
HRESULT OrimundLocatorBase::SetDatabaseWorkspace(IWorkspace* workspace) {
  const Turn turn(lock_);
  database_workspace_ = ComPtr(workspace);
  return S_OK;
}

// ---- Reference data ----------------------------------------------------------------------------

HRESULT OrimundLocatorBase::GetTables(IEnumReferenceDataTable** out) {
  const Turn turn(lock_);
  return GuardOut(out, [&] {
    Check(EnsureInitialized());
    if (table_roles_.empty()) return S_OK;
    const auto list = MakeObject<LE::BasicEnumerator<IEnumReferenceDataTable>>();
    for (const auto& role : table_roles_) list->Add(ComPtr(role->Face()));
    return list.CopyTo<IEnumReferenceDataTable>(out);
  });
}

HRESULT OrimundLocatorBase::AreTablesComplete(VARIANT_BOOL* out) {
  const Turn turn(lock_);
  if (!out) return E_POINTER;
  if (HRESULT hr = EnsureInitialized(); Failed(hr)) return hr;
  const bool are_complete = std::ranges::all_of(table_roles_, [](const auto& table) {
    const LE::TableRole& role = table->Role();
    if (!role.dataset) return !role.required;
    return std::ranges::all_of(role.fields, [](const auto& field) {
      return !field->Role().required || !field->Role().field_name.empty();
    });
  });
  return HandOut(are_complete, out);
}

HRESULT OrimundLocatorBase::GetAliasTable(ITableName** out) {
  const Turn turn(lock_);
  if (!out) return E_POINTER;
  *out = nullptr;
  const HRESULT hr = EnsureInitialized();
  return Failed(hr) ? hr : ComPtr(AliasTable()).CopyTo(out);
}

HRESULT OrimundLocatorBase::SetAliasTable(ITableName* table) {
  const Turn turn(lock_);
  return Guard([&] {
    Check(PrepareChange());
    Check(EnsureInitialized());  // a later reading of the definition would bring the old one back
    return ReplaceAliasTable(table);
  });
}

HRESULT OrimundLocatorBase::GetAliasColumn(BSTR* out) {
  const Turn turn(lock_);
  if (!out) return E_POINTER;
  *out = nullptr;
  const HRESULT hr = EnsureInitialized();
  return Failed(hr) || AliasField().empty() ? hr : HandOut(AliasField(), out);
}

HRESULT OrimundLocatorBase::SetAliasColumn(const char16_t* column) {
  const Turn turn(lock_);
  return Guard([&] {
    Check(PrepareChange());
    Check(EnsureInitialized());
    SetAliasField(ViewOf(column));
  });
}

HRESULT OrimundLocatorBase::GetAddressColumns(BSTR* out) {
  const Turn turn(lock_);
  return GuardOut(out, [&] {
    Check(EnsureInitialized());
    return AddressFields().empty() ? S_OK : HandOut(Join(AddressFields(), u", "), out);
  });
}

// Each column belongs to the input field at its place, so an empty one between commas counts.
HRESULT OrimundLocatorBase::SetAddressColumns(const char16_t* columns) {
  const Turn turn(lock_);
  return Guard([&] {
    Check(PrepareChange());
    Check(EnsureInitialized());
    SetAddressFields(
        DelimitedList(Trim(ViewOf(columns)), u",", /*trim=*/true, /*drop_empty=*/false));
  });
}

HRESULT OrimundLocatorBase::GetDefaultFieldNames(VARIANT* out) {
  const Turn turn(lock_);
  if (!out) return E_POINTER;
  VariantInit(out);
  const HRESULT hr = EnsureInitialized();
  return Failed(hr) ? hr : DefaultFieldNames().CopyTo(out);
}

HRESULT OrimundLocatorBase::SetDefaultFieldNames(const VARIANT& names) {
  const Turn turn(lock_);
  return Guard([&] { PlaceNameAliasSupport::SetDefaultFieldNames(names); });
}

HRESULT OrimundLocatorBase::GetEmbedGeocodingRules(VARIANT_BOOL* out) { return HandOut(true, out); }
HRESULT OrimundLocatorBase::SetEmbedGeocodingRules(VARIANT_BOOL embed) {
  return embed ? S_OK : S_FALSE;
}

HRESULT OrimundLocatorBase::GetGeodatabaseVersion(BSTR* out) {
  return GetTextProperty(kGeodatabaseVersion, out);
}
HRESULT OrimundLocatorBase::SetGeodatabaseVersion(const char16_t* version) {
  return SetTextProperty(kGeodatabaseVersion, version);
}

// ---- Requests ----------------------------------------------------------------------------------

HRESULT OrimundLocatorBase::GetAddressFields(IFields** out) {
  const Turn turn(lock_);
  if (!out) return E_POINTER;
  *out = nullptr;
  if (HRESULT hr = EnsureInitialized(); Failed(hr)) return hr;
  return CloneAs(input_fields_.Get(), out);
}

HRESULT OrimundLocatorBase::GetDefaultInputFieldNames(const char16_t* field, VARIANT* out) {
  const Turn turn(lock_);
  if (!out) return E_POINTER;
  VariantInit(out);
  if (!field) return E_INVALIDARG;
  if (HRESULT hr = EnsureInitialized(); Failed(hr)) return hr;
  return recognized_names_->GetProperty(field, out) == S_OK ? S_OK : E_INVALIDARG;
}

HRESULT OrimundLocatorBase::SetDefaultInputFieldNames(const char16_t* field, const VARIANT& names) {
  const Turn turn(lock_);
  if (!field) return E_INVALIDARG;
  if (HRESULT hr = EnsureInitialized(); Failed(hr)) return hr;
  return recognized_names_->SetProperty(field, names);
}

HRESULT OrimundLocatorBase::GetSingleLineAddressField(IField** out) {
  const Turn turn(lock_);
  if (!out) return E_POINTER;
  *out = nullptr;
  if (HRESULT hr = EnsureInitialized(); Failed(hr)) return hr;
  return CloneAs(default_input_field_.Get(), out);
}

HRESULT OrimundLocatorBase::GetSingleLineFieldNames(VARIANT* out) {
  const Turn turn(lock_);
  if (!out) return E_POINTER;
  VariantInit(out);
  if (HRESULT hr = EnsureInitialized(); Failed(hr)) return hr;
  BString name;
  const HRESULT hr = default_input_field_->GetName(name.Out());
  return Failed(hr) ? hr : GetDefaultInputFieldNames(name.c_str(), out);
}

HRESULT OrimundLocatorBase::EnsureStandardizer() {
  const Turn turn(lock_);
  if (tool_standardizer_) return S_OK;
  const HRESULT hr = EnsureInitialized(/*prepare=*/false);
  return Failed(hr)
             ? hr
             : definition_->CreateStandardizer(/*for_building=*/false, tool_standardizer_.Out());
}

HRESULT OrimundLocatorBase::GetStandardizationFields(IFields** out) {
  const Turn turn(lock_);
  if (!out) return E_POINTER;
  *out = nullptr;
  const HRESULT hr = EnsureStandardizer();
  return Failed(hr) ? hr : tool_standardizer_->GetOutputFields(out);
}

HRESULT OrimundLocatorBase::StandardizeAddress(const char16_t* address, IPropertySet** out) {
  const Turn turn(lock_);
  if (!address) return E_INVALIDARG;
  if (!out) return E_POINTER;
  *out = nullptr;
  const HRESULT hr = EnsureStandardizer();
  return Failed(hr) ? hr : tool_standardizer_->Standardize(address, out);
}

// Successive rows often have the same address, which is then standardized only once.
HRESULT OrimundLocatorBase::StandardizeTable(ITable* input, const char16_t* address_fields,
                                             const char16_t* filter, IUnknown* output,
                                             const char16_t* output_fields,
                                             IPropertySet* properties, ITrackCancel* tracker) {
  SetErrorInfo(nullptr);
  if (!input || !address_fields || !output || !output_fields || !properties) return E_INVALIDARG;
  if (HRESULT hr = EnsureStandardizer(); Failed(hr)) return hr;
  const bool is_separate = !IsSameObject(input, output);
  return EditTable(output, [&] {
    const OutputSwitchGuard load_mode(is_separate ? output : nullptr);
    BatchLocateInfo rows;
    rows.joins_columns = rows.may_lack_columns = true;
    Check(rows.Init(Outer(), input, address_fields, filter, output, output_fields, properties,
                    tracker, is_separate));
    const auto progress = TrackCancelHelper::InitWithProgressor(tracker, input, filter);

    std::optional<String> last;
    ComPtr<IPropertySet> parts;  // of that address; null when it cannot be read
    Check(rows.MatchInTurn(tracker, [&](IRow* address, IRowBuffer* answer) {
      String text;
      for (const int32_t column : rows.address_columns()) {
        Variant value;
        if (column >= 0) Check(address->GetValue(column, value.Out()));
        text += (text.empty() ? u"" : u" ") + VariantToText(value);
      }
      if (!last || CompareNoCase(*last, text) != 0) {
        const HRESULT read = StandardizeAddress(text.c_str(), parts.Out());
        if (IsReadFailure(read)) throw StatusError{read};
        last = std::move(text);
      }
      Check(rows.SetResult(answer, parts.Get()));
      Check(rows.WriteOutputRow(answer));
    }));
    return is_separate ? S_OK : S_FALSE;
  });
}

// ---- Settings ----------------------------------------------------------------------------------

namespace {

// The definition has some of them under other names.
const char16_t* NameInDefinition(const LocatorSetting& setting) {
  if (&setting == &settings::kEndOffsetDistance) return u"EndOffset";
  if (&setting == &settings::kReverseDistance) return u"SearchDistance";
  if (&setting == &settings::kReverseDistanceUnits) return u"SearchDistanceUnits";
  return setting.name;
}

// As the definition stores it: a unit by its name.
Variant ReadStored(const CachedPropertySet& definition, const LocatorSetting& setting) {
  const char16_t* const name = NameInDefinition(setting);
  if (const CachedPropertyBase* known = definition.Find(name)) return known->Value();
  const auto read = [&](auto reader, auto value) {
    reader(definition.Get(), name, &value, {});
    return Variant(value);
  };
  switch (setting.values.kind) {
    case LocatorSetting::kNumber:
      return read(GetPropertyAsLong, int32_t{0});
    case LocatorSetting::kDistance:
      return read(GetPropertyAsDouble, 0.0);
    case LocatorSetting::kFlag:
      return read(GetPropertyAsBool, false);
    default:
      return read(GetPropertyAsString, String());
  }
}

}  // namespace

HRESULT OrimundLocatorBase::ReadSetting(const LocatorSetting& setting, Variant* out) {
  if (!out) return E_POINTER;
  if (&setting == &settings::kWriteStandardizedAddressField) return E_NOTIMPL;
  const Turn turn(lock_);
  Check(EnsureInitialized(/*prepare=*/false));
  const LE::LocatorSettings& all = definition_->settings();
  if (&setting == &settings::kIntersectionConnectors && !all.supports_intersections.Get()) {
    return E_UNEXPECTED;
  }
  Variant value = ReadStored(all.definition, setting);
  if (setting.values.kind == LocatorSetting::kUnits) {
    DistanceUnit unit;
    UnitsFromName(ViewOfText(value.Get().bstrVal), &unit);
    value = Variant(static_cast<int32_t>(unit));
  } else if (setting.values.kind == LocatorSetting::kNumber && value.Kind() == VT_R8) {
    constexpr double kLargest = std::numeric_limits<int32_t>::max();
    value =
        Variant(static_cast<int32_t>(std::clamp(value.Get().dblVal + 0.5, -kLargest, kLargest)));
  }
  *out = std::move(value);
  return S_OK;
}

HRESULT OrimundLocatorBase::WriteSetting(const LocatorSetting& setting, const Variant& value) {
  if (&setting == &settings::kWriteStandardizedAddressField) return E_NOTIMPL;
  if (value.Kind() == VT_BSTR && !value.Get().bstrVal) return E_INVALIDARG;
  const Turn turn(lock_);
  Check(EnsureInitialized(/*prepare=*/false));
  CachedPropertySet& definition = definition_->settings().definition;
  const char16_t* const name = NameInDefinition(setting);
  const Variant stored = ReadStored(definition, setting);
  Variant wanted = value;
  if (setting.values.kind == LocatorSetting::kUnits) {
    wanted = Variant(NameOfUnits(static_cast<DistanceUnit>(value.Get().lVal)));
  } else if (stored.Kind() == VT_R8 && value.Kind() == VT_I4) {
    wanted = Variant(static_cast<double>(value.Get().lVal));
  }
  Variant old;
  if (Failed(definition.Get()->GetProperty(name, old.Out())) || !(stored == wanted)) {
    Check(PrepareChange());
    Check(definition.SetProperty(name, wanted));
    CountSettingChange();
  }
  // The definition of a style is its template's. A locator that is made from it gets what hosts
  // have set by the properties.
  return is_style_ ? properties_->SetProperty(name, wanted) : S_OK;
}

bool OrimundLocatorBase::SupportsIntersections() {
  const Turn turn(lock_);
  return Succeeded(EnsureInitialized(/*prepare=*/false)) &&
         definition_->settings().supports_intersections.Get();
}

}  // namespace Vrel
