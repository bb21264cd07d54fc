/*
 * Reads and writes the settings of a locator, which live as named entries of one property set, and
 * derives its address fields and metadata from the same set. ReadSetting and WriteSetting convert
 * between typed values and their stored form by the kind of the setting; WriteSetting sends values
 * through Store, which skips equal ones, asks PrepareChange and counts the change. Address fields
 * come from parallel lists that are joined by index. UpdateMetadata fills a clone of the given
 * document and leaves out secrets and places.
 */
#include "locators/base/barebone_locator.h"

#include "locators/base/dataset_metadata.h"
#include "module/shapes/geometry_fields.h"
#include "module/values/properties.h"
#include "module/values/secrets.h"
#include "module/values/units.h"
#include "module/values/variants.h"
#include "platform/com/failure.h"
#include "platform/data/fields.h"
#include "platform/data/metadata.h"

namespace Vrel {

namespace {

constexpr HRESULT kFieldListsDiffer = static_cast<HRESULT>(0x8004020A);

}  // namespace

// ---- One property ------------------------------------------------------------------------------

HRESULT BareboneLocator::RequireSetting(const char16_t* name) const {
  return Guard([&] {
    Variant value;
    if (properties_->GetProperty(name, value.Out()) == S_OK) return S_OK;
    return FailWith(
        E_UNEXPECTED, u"This locator has no setting %s%s.", name,
        Sentence(HasParticipants() ? u": each of its participants has its own, which is set there"
                                   : u""));
  });
}

// Whoever has got the properties can write into them.
uint64_t BareboneLocator::CountSettingChanges() {
  const Turn turn(lock_);
  // Release returns the count without the reference added here. Held by the locator alone, the
  // count goes from 1 to 2 and back to 1, and the counter is given; with one other holder Release
  // returns 2, and 0 is given, because changes may go uncounted.
  properties_->AddRef();
  return properties_->Release() > 1 ? 0 : setting_changes_.load();
}

// The value that a setting has already is no change, also where it was stored as a text.
HRESULT BareboneLocator::Store(const char16_t* name, const Variant& value) {
  Variant old;
  // Arrays are never taken as equal. Other values are compared as texts, so the number 10 over a
  // stored "10" writes nothing.
  if (properties_->GetProperty(name, old.Out()) == S_OK && !(old.Kind() & VT_ARRAY) &&
      VariantToText(old) == VariantToText(value)) {
    return S_OK;
  }
  // PrepareChange can refuse, so it comes before the counter and the write. The counter moves
  // ahead of the write, even if that then fails.
  if (const HRESULT hr = PrepareChange(); Failed(hr)) return hr;
  CountSettingChange();
  return properties_->SetProperty(name, value);
}

HRESULT BareboneLocator::ReadSetting(const LocatorSetting& setting, Variant* out) {
  const Turn turn(lock_);
  if (!out) return E_POINTER;
  const auto read = [&](auto reader, auto value) {
    const HRESULT hr = reader(properties_.Get(), setting.name, &value, {});
    *out = Variant(value);
    return hr;
  };
  const LocatorSetting::Kind kind = setting.values.kind;
  if (kind == LocatorSetting::kNumber) return read(GetPropertyAsLong, int32_t{0});
  if (kind == LocatorSetting::kDistance) return read(GetPropertyAsDouble, 0.0);
  String text;
  const HRESULT hr = GetPropertyAsString(properties_.Get(), setting.name, &text);
  if (kind == LocatorSetting::kText) {
    // Unlike the other kinds, a text that cannot be read leaves the result untouched and gives
    // E_UNEXPECTED.
    if (Failed(hr)) return E_UNEXPECTED;
    *out = Variant(text);
  } else if (kind == LocatorSetting::kFlag) {
    *out = Variant(CompareNoCase(text, u"true") == 0);
  } else {
    DistanceUnit unit;
    UnitsFromName(text, &unit);
    *out = Variant(unit == DistanceUnit::kDecimeters ? 0 : static_cast<int32_t>(unit));
  }
  return hr;
}

HRESULT BareboneLocator::WriteSetting(const LocatorSetting& setting, const Variant& value) {
  const Turn turn(lock_);
  const auto& [kind, least, most, is_always_there] = setting.values;
  // A setting that is not always there can be changed but not added: it must already be among the
  // properties.
  if (!is_always_there) Check(RequireSetting(setting.name));
  // Both ends are allowed: with least 0 and most 100, 100 is stored and 101 gives E_INVALIDARG.
  // NaN fails both comparisons, so it is refused too.
  const auto is_allowed = [&](double number) { return number >= least && number <= most; };
  // The kind of the setting, not the type in the variant, picks the member that is read. Callers
  // have to pass the matching type: lVal for numbers and units, dblVal for distances, boolVal for
  // flags, bstrVal for texts.
  const VARIANT& given = value;
  switch (kind) {
    case LocatorSetting::kNumber:
      return is_allowed(given.lVal) ? Store(setting.name, value) : E_INVALIDARG;
    case LocatorSetting::kDistance:
      return is_allowed(given.dblVal) ? Store(setting.name, value) : E_INVALIDARG;
    case LocatorSetting::kFlag:
      return Store(setting.name, Variant(given.boolVal ? u"True" : u"False"));
    case LocatorSetting::kUnits: {
      const auto unit = static_cast<DistanceUnit>(given.lVal);
      // kDecimeters is stored under the name of kReferenceDataUnits; ReadSetting in turn gives 0
      // for a name that reads as kDecimeters.
      return Store(setting.name, Variant(NameOfUnits(unit == DistanceUnit::kDecimeters
                                                         ? DistanceUnit::kReferenceDataUnits
                                                         : unit)));
    }
    case LocatorSetting::kText:
      return Store(setting.name, Variant(ViewOfText(given.bstrVal)));
  }
  return E_UNEXPECTED;
}

HRESULT BareboneLocator::SetUseRelativePaths(VARIANT_BOOL relative) {
  return InTurn([&] {
    // The flag is set first, because AddressLocatorBase reads it back while ConvertStoredPaths
    // rewrites its reference file.
    Check(WithFaces::SetUseRelativePaths(relative));
    const String folder = RequiredText(properties_.Get(), u"DefaultPath");
    return ConvertStoredPaths(relative != 0, folder);
  });
}

// ---- Address fields ----------------------------------------------------------------------------

// The property that holds the column names of an address field.
HRESULT BareboneLocator::FindInputFieldNames(const char16_t* field, String* name) const {
  StringArray fields;
  GetPropertyStrings(properties_.Get(), u"Fields", &fields);
  // Case does not matter, and the first match wins. With the fields Street and City, "city" is
  // found at index 1 and gives "FieldNames.1".
  for (size_t i = 0; i < fields.size(); ++i) {
    if (CompareNoCase(fields[i], field) != 0) continue;
    *name = Format(u"FieldNames.%d", i);
    return S_OK;
  }
  return E_INVALIDARG;
}

HRESULT BareboneLocator::GetDefaultInputFieldNames(const char16_t* field, VARIANT* out) {
  const Turn turn(lock_);
  if (!field || !out) return E_POINTER;
  // Done before the search, so that an unknown field leaves an empty variant behind.
  VariantInit(out);
  return Guard([&] {
    String name;
    Check(FindInputFieldNames(field, &name));
    return GetStringArrayProperty(name.c_str(), out);
  });
}

HRESULT BareboneLocator::SetDefaultInputFieldNames(const char16_t* field, const VARIANT& names) {
  const Turn turn(lock_);
  if (!field) return E_POINTER;
  return Guard([&] {
    String name;
    Check(FindInputFieldNames(field, &name));
    Check(PrepareChange());
    return properties_->SetProperty(name.c_str(), names);
  });
}

HRESULT BareboneLocator::CreateAddressFields(IFields** out) {
  return InTurn(out, [&] {
    StringArray names, aliases, required, sizes;
    GetPropertyStrings(properties_.Get(), u"Fields", &names);
    GetPropertyStrings(properties_.Get(), u"FieldAliases", &aliases);
    GetPropertyStrings(properties_.Get(), u"FieldsRequired", &required);
    GetPropertyStrings(properties_.Get(), u"FieldSizes", &sizes);
    const size_t count = names.size();
    // The results of the reads above are not tested: a missing list has length 0 and is caught
    // here, unless all four are empty, which gives a set without fields.
    if (aliases.size() != count || required.size() != count || sizes.size() != count) {
      return FailWith(kFieldListsDiffer,
                      u"Fields, FieldAliases, FieldsRequired and FieldSizes of a locator are "
                      u"lists of equal length.");
    }
    const ComPtr<IFieldsEdit> fields = NewFields();
    for (size_t i = 0; i < count; ++i) {
      const bool is_required = CompareNoCase(required[i], u"TRUE") == 0;
      Check(fields->AddField(NewInputField(names[i].c_str(), aliases[i].c_str(),
                                           ToNumber<int32_t>(sizes[i]), is_required)
                                 .Get()));
    }
    return fields.CopyTo<IFields>(out);
  });
}

// ---- Version and metadata ----------------------------------------------------------------------

HRESULT BareboneLocator::GetVersion(BSTR* out) {
  return InTurn(out, [&] {
    String version;
    GetPropertyAsString(properties_.Get(), u"Version", &version, u"0.0");
    return HandOut(version, out);
  });
}

HRESULT BareboneLocator::GetLocatorUiNode(IXMLDOMNode** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return E_NOTIMPL;
}

namespace {

constexpr char16_t kPropertiesPath[] = u"Vrel/Locator/Properties";

String PropertyPath(std::u16string_view name) {
  String path = kPropertiesPath;
  for (const String& part : DelimitedList(name, u".", /*trim=*/false, /*drop_empty=*/false)) {
    path += u'/';
    // The upper case serves the test alone; the path keeps the name's own case. An element name
    // cannot begin with a digit, so "FieldNames.0" becomes Vrel/Locator/Properties/FieldNames/_0,
    // and an empty part becomes "_".
    const char16_t first = part.empty() ? u'\0' : ToUpper(part[0]);
    if (!(first >= u'A' && first <= u'Z') && first != u'_') path += u'_';
    path += part;
  }
  return path;
}

// A property whose name no element can have is left out.
void WriteProperties(IPropertySet* properties, IXmlPropertySetText* metadata) {
  ComPtr<IPropertySet> stored;
  PropertySetIterator all;
  Check(CopyPropertySet(properties, stored.Out()));
  // Changes the values in place, hence the copy, and has to come before Load, which takes the
  // values that are written out.
  Check(EncryptSecrets(stored.Get()));  // also those in the texts of connections
  Check(all.Load(stored.Get()));
  Check(metadata->SetElement(kPropertiesPath, Variant(), IXmlPropertySetText::kSet));
  for (size_t i = 0; i < all.Names().size(); ++i) {
    const std::u16string_view name = ViewOfText(all.Names()[i]);
    if (name.find(u"::") != name.npos || IsSecret(name) || IsPlace(name)) continue;
    const String path = PropertyPath(name);
    StringArray texts;
    GetBstrArrayFromVariant(all.Values()[i], &texts);
    for (const String& text : texts) {
      metadata->SetElement(path.c_str(), Variant(text), IXmlPropertySetText::kAdd);
    }
  }
}

}  // namespace

HRESULT BareboneLocator::UpdateMetadata(IPropertySet* metadata, VARIANT_BOOL with_reference_data,
                                        IPropertySet** out) {
  return InTurn(out, [&] {
    if (!metadata) return E_INVALIDARG;
    ComPtr<IUnknown> copy;
    // The caller's document is not changed: the work is done on a clone, and a clone that turns
    // out to be the original object is refused below.
    Check(CloneObject(metadata, copy.Out()));
    const auto document = copy.As<IXmlPropertySetText>();
    const auto set = copy.As<IPropertySet>();
    if (!document || !set || IsSameObject(metadata, copy.Get())) return E_NOINTERFACE;
    // Replaces what an earlier update wrote, so that properties removed since then do not remain.
    Check(document->SetElement(u"Vrel/Locator", Variant(), IXmlPropertySetText::kReplace));
    WriteProperties(properties_.Get(), document.Get());

    ComPtr<IFields> fields;
    ComPtr<ISpatialReference> reference;
    // Match fields that cannot be had are no failure; the dataset is then described with a null
    // spatial reference.
    if (Succeeded(GetMatchFields(fields.Out()))) {
      Check(GetGeometryFieldDefinition(fields.Get(), reference.Out()));
    }
    DescribeDataset(set.Get(), name_, reference.Get());
    Check(WriteReferenceMetadata(set.Get(), with_reference_data));
    return set.CopyTo(out);
  });
}

}  // namespace Vrel
