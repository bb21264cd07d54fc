/*
 * Answers what hosts ask and set of a locator from a definition that is loaded by the first call
 * that needs it. Many members run through InTurn, which holds the locator's lock and guards the
 * body, or through WhenReady, which also calls EnsureInitialized first. ReleaseEngine drops the
 * definition together with the standardizer made from it, so the next use loads both anew. Several
 * setters ask PrepareChange before they touch anything, since a running table may be reading the
 * same state. ReadSetting and WriteSetting convert between the values of hosts and those the
 * definition stores, while StandardizeTable runs whole tables through StandardizeAddress.
 */
#include "locators/base/orimund_locator_base.h"

#include <algorithm>
#include <limits>
#include <optional>

#include "engine/definition/failures.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "locators/batch/batch_request.h"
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
  // The question itself can load the definition, because HasReferenceDataTables initializes it. A
  // definition that fails to load therefore looks like one without tables: the answer is
  // E_NOINTERFACE, not the cause. A null `out` is left to the base class.
  if (!out || iid != IReferenceDataTables::kIid || HasReferenceDataTables()) {
    return WithFaces::InternalQueryInterface(iid, out);
  }
  *out = nullptr;
  return E_NOINTERFACE;
}

// ---- The definition ----------------------------------------------------------------------------

HRESULT OrimundLocatorBase::EnsureInitialized(bool prepare) {
  return Guard([&] {
    // The flag is set only after Initialize has succeeded, so a failed load is tried again by the
    // next call. Prepare runs on each call that asks for it, also when the definition has long
    // been loaded, because settings may have changed since.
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
  // The standardizer was created by the definition that goes here. If it stayed, Standardizer()
  // would go on handing out one that follows the old definition.
  tool_standardizer_.Reset();
  is_initialized_ = false;
  return S_OK;
}

HRESULT OrimundLocatorBase::SetProperties(IPropertySet* properties) {
  if (!properties) return E_INVALIDARG;
  ComPtr<IPropertySet> copy;
  // The copy is made before the lock is taken and before anything is dropped, so a set that cannot
  // be copied leaves the locator as it was.
  if (HRESULT hr = CopyPropertySet(properties, copy.Out()); Failed(hr)) return hr;
  const Turn turn(lock_);
  if (HRESULT hr = ReleaseEngine(); Failed(hr)) return hr;
  if (HRESULT hr = MinimalLocator::SetProperties(properties); Failed(hr)) return hr;
  properties_ = std::move(copy);
  return S_OK;
}

HRESULT OrimundLocatorBase::GetVersion(BSTR* out) {
  return WhenReady(out, [&] { return HandOut(definition_->version(), out); });
}

HRESULT OrimundLocatorBase::GetLocatorUiNode(IXMLDOMNode** out) {
  return InTurn(out, [&] {
    ComPtr<IXMLDOMNode> document, ui;
    // InTurn instead of WhenReady: this call does not load a definition, it fails when there is
    // none yet.
    if (!definition_) return E_FAIL;
    Check(definition_->GetDocument(document.Out()));
    if (!document) return E_FAIL;
    Check(document->selectSingleNode(u"locators/locator/ui", ui.Out()));
    return ui ? ui->cloneNode(out) : E_FAIL;  // others read the same document
  });
}

// ---- Copying and comparing ---------------------------------------------------------------------

HRESULT OrimundLocatorBase::Clone(IUnknown** out) {
  if (!out) return E_INVALIDARG;
  *out = nullptr;
  return E_NOTIMPL;
}

HRESULT OrimundLocatorBase::Assign(IUnknown* source) {
  if (!source) return Refused(E_INVALIDARG);
  const auto dataset = QueryFor<ILocatorDataset>(source);
  // Both interfaces are checked before the first change, so an object of another kind leaves this
  // locator untouched. Later failures are not rolled back: what the base class has assigned by
  // then stays. The lock is not held here while the source is asked.
  if (!dataset || !QueryFor<ILocatorImpl>(source)) return Refused(E_NOINTERFACE);
  return Guard([&] {
    ComPtr<ILocatorName> stored;
    ComPtr<ILocatorWorkspaceName> workspace;
    Check(MinimalLocator::Assign(source));
    Check(dataset->GetLocatorName(stored.Out()));
    Check(stored->GetWorkspaceName(workspace.Out()));
    // SetLocatorWorkspaceName refuses null, so a source without a workspace must skip it, or the
    // whole assignment would fail.
    if (workspace) Check(SetLocatorWorkspaceName(workspace.Get()));
  });
}

HRESULT OrimundLocatorBase::IsEqual(IUnknown* other, VARIANT_BOOL* out) {
  if (!other || !out) return Refused(E_INVALIDARG);
  return QueryFor<ILocatorImpl>(other) ? MinimalLocator::IsEqual(other, out) : HandOut(false, out);
}

HRESULT OrimundLocatorBase::IsIdentical(IUnknown* other, VARIANT_BOOL* out) {
  if (!other || !out) return Refused(E_INVALIDARG);
  // Compares the identity of the two COM objects, not their contents: an equal locator in another
  // object gives false.
  return HandOut(IsSameObject(Identity(), other), out);
}

// ---- Reference data ----------------------------------------------------------------------------

HRESULT OrimundLocatorBase::GetTables(IEnumReferenceDataTable** out) {
  return WhenReady(out, [&] {
    if (table_roles_.empty()) return S_OK;
    return HandOutItems(table_roles_, out, [](const auto& role) { return ComPtr(role->Face()); });
  });
}

HRESULT OrimundLocatorBase::AreTablesComplete(VARIANT_BOOL* out) {
  return WhenReady(out, [&] {
    // A role without a table is complete when it is optional, and its fields are not looked at.
    // Once a table is assigned, even an optional one, each of its required fields needs a column
    // name. For example, an optional table that is assigned but has one required field unnamed
    // makes the answer false. A locator without roles is complete.
    const bool are_complete = std::ranges::all_of(table_roles_, [](const auto& table) {
      const LE::TableRole& role = table->Role();
      if (!role.dataset) return !role.required;
      return std::ranges::all_of(role.fields, [](const auto& field) {
        return !field->Role().required || !field->Role().field_name.empty();
      });
    });
    return HandOut(are_complete, out);
  });
}

HRESULT OrimundLocatorBase::GetAliasTable(ITableName** out) {
  return WhenReady(out, [&] { return ComPtr(AliasTable()).CopyTo(out); });
}

HRESULT OrimundLocatorBase::SetAliasTable(ITableName* table) {
  return InTurn([&] {
    // Asked first, so that a running table refuses the change before the definition is loaded or
    // altered.
    Check(PrepareChange());
    Check(EnsureInitialized());  // a later reading of the definition would bring the old one back
    return ReplaceAliasTable(table);
  });
}

HRESULT OrimundLocatorBase::GetAliasColumn(BSTR* out) {
  // An empty column name is no failure: the call succeeds without handing out a text.
  return WhenReady(out, [&] { return AliasField().empty() ? S_OK : HandOut(AliasField(), out); });
}

HRESULT OrimundLocatorBase::SetAliasColumn(const char16_t* column) {
  return InTurn([&] {
    Check(PrepareChange());
    // Loaded before the change for the same reason as in SetAliasTable.
    Check(EnsureInitialized());
    SetAliasField(ViewOf(column));
  });
}

HRESULT OrimundLocatorBase::GetAddressColumns(BSTR* out) {
  return WhenReady(out, [&] {
    return AddressFields().empty() ? S_OK : HandOut(Join(AddressFields(), u", "), out);
  });
}

// Each column belongs to the input field at its place, so an empty one between commas counts.
HRESULT OrimundLocatorBase::SetAddressColumns(const char16_t* columns) {
  return InTurn([&] {
    Check(PrepareChange());
    Check(EnsureInitialized());
    // "Street, , Zip" gives the three entries "Street", "" and "Zip", so Zip stays with the third
    // input field. Dropping the empty entry would move it to the second.
    SetAddressFields(
        DelimitedList(Trim(ViewOf(columns)), u",", /*trim=*/true, /*drop_empty=*/false));
  });
}

HRESULT OrimundLocatorBase::GetDefaultFieldNames(VARIANT* out) {
  return WhenReady(out, [&] { return DefaultFieldNames().CopyTo(out); });
}

HRESULT OrimundLocatorBase::SetDefaultFieldNames(const VARIANT& names) {
  return InTurn([&] { PlaceNameAliasSupport::SetDefaultFieldNames(names); });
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
  // Hosts get a clone, so what they do to it does not change the fields that the locator itself
  // works with.
  return WhenReady(out, [&] { return CloneAs(input_fields_.Get(), out); });
}

HRESULT OrimundLocatorBase::GetDefaultInputFieldNames(const char16_t* field, VARIANT* out) {
  return WhenReady(out, [&] {
    // Only S_OK counts as found. Any other result, a success code included, and a null field name
    // end in E_INVALIDARG.
    const bool is_known = field && recognized_names_->GetProperty(field, out) == S_OK;
    return is_known ? S_OK : E_INVALIDARG;
  });
}

HRESULT OrimundLocatorBase::SetDefaultInputFieldNames(const char16_t* field, const VARIANT& names) {
  if (!field) return Refused(E_INVALIDARG);
  return InTurn([&] {
    Check(EnsureInitialized());
    return recognized_names_->SetProperty(field, names);
  });
}

HRESULT OrimundLocatorBase::GetSingleLineAddressField(IField** out) {
  return WhenReady(out, [&] { return CloneAs(default_input_field_.Get(), out); });
}

HRESULT OrimundLocatorBase::GetSingleLineFieldNames(VARIANT* out) {
  return WhenReady(out, [&] {
    BString name;
    Check(default_input_field_->GetName(name.Out()));
    // The names are kept under the default field's own name, like those of the other input fields.
    // The nested call takes the lock a second time, which works because the mutex is recursive.
    return GetDefaultInputFieldNames(name.c_str(), out);
  });
}

// The pointer is borrowed: ReleaseEngine may drop the object, so callers use it only within the
// turn in which they got it. Failures are thrown, hence the calls from inside InTurn. The
// definition is loaded without Prepare, which only the plug-in methods need.
IStanParser* OrimundLocatorBase::Standardizer() {
  if (!tool_standardizer_) {
    Check(EnsureInitialized(/*prepare=*/false));
    Check(definition_->CreateStandardizer(/*for_building=*/false, tool_standardizer_.Out()));
  }
  return tool_standardizer_.Get();
}

HRESULT OrimundLocatorBase::GetStandardizationFields(IFields** out) {
  return InTurn(out, [&] { return Standardizer()->GetOutputFields(out); });
}

HRESULT OrimundLocatorBase::StandardizeAddress(const char16_t* address, IPropertySet** out) {
  if (!address) return Refused(E_INVALIDARG);
  return InTurn(out, [&] { return Standardizer()->Standardize(address, out); });
}

// Successive rows often have the same address, which is then standardized only once.
HRESULT OrimundLocatorBase::StandardizeTable(ITable* input, const char16_t* address_fields,
                                             const char16_t* filter, IUnknown* output,
                                             const char16_t* output_fields,
                                             IPropertySet* properties, ITrackCancel* tracker) {
  SetErrorInfo(nullptr);
  if (!input || !address_fields || !output || !output_fields || !properties) return E_INVALIDARG;
  // Makes the standardizer before the output is opened for editing, so a broken definition fails
  // here with no row touched. The lock is let go again before the rows are read, and
  // StandardizeAddress takes its own turn for each new address.
  if (HRESULT hr = InTurn([&] { Standardizer(); }); Failed(hr)) return hr;
  const bool is_separate = !IsSameObject(input, output);
  return EditTable(output, [&] {
    const OutputSwitchGuard load_mode(is_separate ? output : nullptr);
    BatchLocateInfo rows;
    Check(rows.Init(Outer(), {.input = input,
                              .address_fields = address_fields,
                              .where = filter,
                              .output = output,
                              .output_fields = output_fields,
                              .fields_to_copy = properties,
                              .separate_output = is_separate,
                              .may_lack_columns = true,
                              .joins_columns = true,
                              .tracker = tracker}));
    const TrackCancelHelper progress(tracker, input, filter);

    // Optional, because an empty text is a possible address: with a plain empty string the first
    // row would pass for a repeated one and never be standardized.
    std::optional<String> last;
    ComPtr<IPropertySet> parts;  // of that address; null when it cannot be read
    Check(rows.MatchInTurn(tracker, [&](IRow* address, IRowBuffer* answer) {
      String text;
      for (const int32_t column : rows.address_columns()) {
        Variant value;
        // A negative index stands for a column that the table lacks, and its value stays empty. A
        // separator is added once there is text before it, so "12 Elm St", "" and "Springfield"
        // are joined with two spaces before the town.
        if (column >= 0) Check(address->GetValue(column, value.Out()));
        text += (text.empty() ? u"" : u" ") + VariantToText(value);
      }
      // Rows that differ only in upper and lower case share one result. `last` is also kept after
      // an address that could not be standardized, so its repetitions are not tried again. A read
      // failure ends the whole run instead.
      if (!last || CompareNoCase(*last, text) != 0) {
        const HRESULT read = StandardizeAddress(text.c_str(), parts.Out());
        if (IsReadFailure(read)) throw StatusError{read};
        last = std::move(text);
      }
      Check(rows.SetResult(answer, parts.Get()));
      Check(rows.WriteOutputRow(answer));
    }));
    // S_FALSE tells the caller that the results went into the input table itself.
    return is_separate ? S_OK : S_FALSE;
  });
}

// ---- Settings ----------------------------------------------------------------------------------

namespace {

// The definition has some of them under other names.
const char16_t* NameInDefinition(const LocatorSetting& setting) {
  // Settings are told apart by address, so callers must pass the objects from `settings`
  // themselves; a copy would get its plain name.
  if (&setting == &settings::kEndOffsetDistance) return u"EndOffset";
  if (&setting == &settings::kReverseDistance) return u"SearchDistance";
  if (&setting == &settings::kReverseDistanceUnits) return u"SearchDistanceUnits";
  return setting.name;
}

// As the definition stores it: a unit by its name.
Variant ReadStored(const LE::LocatorSettings& settings, const LocatorSetting& setting) {
  return settings.definition.Find(NameInDefinition(setting))->Value();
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
  Variant value = ReadStored(all, setting);
  // The definition keeps a unit as its name, hosts get the number of the DistanceUnit.
  if (setting.values.kind == LocatorSetting::kUnits) {
    DistanceUnit unit;
    UnitsFromName(ViewOfText(value.Get().bstrVal), &unit);
    value = Variant(static_cast<int32_t>(unit));
  } else if (setting.values.kind == LocatorSetting::kNumber && value.Kind() == VT_R8) {
    // Adding 0.5 before the cast, which cuts off the fraction, rounds positive values: 12.4
    // becomes 12 and 12.5 becomes 13. The clamp has to come before the cast, since converting a
    // double beyond the range of int32_t is undefined; 3e9 gives 2147483647.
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
  LE::LocatorSettings& all = definition_->settings();
  const char16_t* const name = NameInDefinition(setting);
  const Variant stored = ReadStored(all, setting);
  Variant wanted = value;
  if (setting.values.kind == LocatorSetting::kUnits) {
    wanted = Variant(NameOfUnits(static_cast<DistanceUnit>(value.Get().lVal)));
  } else if (stored.Kind() == VT_R8 && value.Kind() == VT_I4) {
    // A whole number for a setting stored as a double is converted first, 10 to 10.0, so that the
    // comparison below sees equal types and the stored type stays the same.
    wanted = Variant(static_cast<double>(value.Get().lVal));
  }
  Variant old;
  // Setting a value that is already there skips PrepareChange, so it succeeds even while a table
  // is running. When GetProperty fails, the value is written even if ReadStored gives an equal
  // one.
  if (Failed(all.definition.Get()->GetProperty(name, old.Out())) || !(stored == wanted)) {
    Check(PrepareChange());
    Check(all.definition.SetProperty(name, wanted));
    CountSettingChange();
  }
  // The definition of a style is its template's. A locator that is made from it gets what hosts
  // have set by the properties.
  return is_style_ ? properties_->SetProperty(name, wanted) : S_OK;
}

bool OrimundLocatorBase::SupportsIntersections() {
  const Turn turn(lock_);
  // A definition that cannot be loaded counts as one without intersections; the failure is not
  // reported.
  return Succeeded(EnsureInitialized(/*prepare=*/false)) &&
         definition_->settings().supports_intersections.Get();
}

}  // namespace Vrel
