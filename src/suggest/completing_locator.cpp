#include "suggest/completing_locator.h"

#include <chrono>

#include "locators/base/damaged_index.h"
#include "module/diag/logger.h"
#include "module/shapes/wgs84.h"
#include "module/values/objects.h"
#include "module/values/paths.h"
#include "module/values/properties.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/data/arrays.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

constexpr char16_t kInputName[] = u"text";
constexpr char16_t kInputAlias[] = u"Single Line Input";

// The fields of a suggestion, as GetCandidateFields describes them.
struct OutputField {
  const char16_t* name;
  int32_t type, length, precision, scale;
};
constexpr OutputField kOutputFields[] = {
    {u"Score", kFieldDouble, 0, 21, 2},     {u"Match_addr", kFieldText, 120, 0, 0},
    {u"Match_time", kFieldDouble, 0, 6, 2}, {u"Rank", kFieldInt32, 0, 0, 0},
    {u"Proximity", kFieldInt32, 0, 0, 0},
};

ComPtr<IFieldEdit> MakeField(const OutputField& row) {
  ComPtr<IFieldEdit> field = NewField(row.name, row.type, row.length);
  Check(field->PutPrecision(row.precision));
  Check(field->PutScale(row.scale));
  Check(field->PutNullable(VARIANT_TRUE));
  return field;
}

ComPtr<IFieldsEdit> MakeOutputFields() {
  ComPtr<IFieldsEdit> fields = NewFields();
  for (const OutputField& row : kOutputFields) Check(fields->AddField(MakeField(row).Get()));
  return fields;
}

String ReadRequiredText(IPropertySet* properties, const char16_t* name) {
  Variant value;
  Check(properties->GetProperty(name, value.Out()));
  if (value.Kind() != VT_BSTR) throw StatusError{E_INVALIDARG};
  return ToText(value);
}

// Turns the properties of the locator into the items that Completer::Settings expects.
ComPtr<IArray> MakeParticipants(IPropertySet* properties, const String& folder) {
  ComPtr<IArray> items = NewArray();
  const auto add = [&](const char16_t* name, const Variant& value) {
    const ComPtr<IPropertySet> item = NewPropertySet();
    Check(item->SetProperty(name, value));
    Check(items->Add(item.Get()));
    return item;
  };
  StringArray names;
  if (Failed(GetPropertyStrings(properties, u"CL.Locator", &names))) {
    add(u"CL.Locator", Variant(folder));
  }
  bool has_folder = names.empty();
  for (const String& name : names) {
    const auto key = [&](const char16_t* what) { return u"CL." + name + u"." + what; };
    String path;
    if (Failed(GetPropertyAsString(properties, key(u"LocWks").c_str(), &path))) continue;
    has_folder = true;
    const ComPtr<IPropertySet> item =
        add(u"CL.Locator", Variant(NormalizeFolderPath(path, folder)));
    constexpr const char16_t* kCopied[][2] = {{u"Category", u"Category"},
                                              {u"CategoryRank", u"CategoryRank"},
                                              {u"BusinessNameRank", u"BusinessRank"}};
    for (const auto& [from, to] : kCopied) {
      Variant value;
      if (properties->GetProperty(key(from).c_str(), value.Out()) == S_OK) {
        Check(item->SetProperty(to, value));
      }
    }
    String config = folder;
    if (Succeeded(GetPropertyAsString(properties, key(u"ConfigPath").c_str(), &path))) {
      config = NormalizeFolderPath(path, folder);
    }
    Check(item->SetProperty(u"ConfigPath", Variant(config)));
  }
  if (!has_folder) {
    throw StatusError{FailWith(
        E_UNEXPECTED, u"The folder of the suggestions is missing: CL." + names[0] + u".LocWks.")};
  }
  Variant most;
  if (properties->GetProperty(u"MaxSuggestCandidates", most.Out()) == S_OK) {
    add(u"MaxSuggestCandidates", most);
  }
  return items;
}

}  // namespace

// ---- Name and description ----------------------------------------------------------------------

HRESULT CompletingLocator::CreateUserInterface(IUnknown** out) {
  return GuardOut(out, [] { return E_FAIL; });
}

// ---- Opening -----------------------------------------------------------------------------------

HRESULT CompletingLocator::GetProperties(IPropertySet** out) {
  if (!out) return Refused(E_POINTER);
  return Guard([&] { return NewPropertySet().CopyTo(out); });
}

HRESULT CompletingLocator::SetProperties(IPropertySet* properties) {
  if (!properties) return Refused(E_INVALIDARG);
  return Guard([&] {
    const String folder = ReadRequiredText(properties, u"DefaultPath");
    Completer::Settings settings;
    settings.config_name = ReadRequiredText(properties, u"SafeLocatorName");
    GetPropertyBool(properties, u"UseManagedDictionaries", &settings.managed_dictionaries);
    Completer::Logger log = Completer::OpenLog(properties);
    String path;
    if (Succeeded(GetPropertyAsString(properties, u"CountryPrioritiesPath", &path))) {
      settings.country_priorities = NormalizeFolderPath(path, folder);
    }
    const ComPtr<IArray> participants = MakeParticipants(properties, folder);
    settings.participants = participants.Get();
    log_ = log;
    completer_.Reset();
    auto completer = MakeObject<Completer>();
    Check(completer->Init(settings, std::move(log)));
    completer_ = std::move(completer);
  });
}

// ---- Fields ------------------------------------------------------------------------------------

HRESULT CompletingLocator::GetCandidateFields(IFields** out) {
  return GuardOut(out, [&] { return MakeOutputFields().CopyTo(out); });
}

HRESULT CompletingLocator::GetMatchFields(IFields** out) {
  return GuardOut(out, [&] {
    const ComPtr<IFieldsEdit> fields = MakeOutputFields();
    Check(fields->AddField(MakeField({u"Status", kFieldText, 1, 1, 0}).Get()));
    const ComPtr<IFieldEdit> shape = MakeField({u"Shape", kFieldGeometry, 1, 1, 0});
    Check(shape->PutGeometryDefinition(
        MakeGeometryDefinition(IGeometry::kPoint, MakeDegrees().Get()).Get()));
    Check(fields->AddField(shape.Get()));
    return fields.CopyTo(out);
  });
}

HRESULT CompletingLocator::GetAddressFields(IFields** out) {
  return GuardOut(out, [&] { return NewFields().CopyTo(out); });
}

HRESULT CompletingLocator::GetDefaultInputFieldNames(const char16_t* field, VARIANT* out) {
  if (!field) return Refused(E_INVALIDARG);
  if (!out) return Refused(E_POINTER);
  VariantInit(out);
  const std::u16string_view name = field;
  return name == kInputName || name == kInputAlias ? GetSingleLineFieldNames(out) : S_OK;
}

HRESULT CompletingLocator::GetSingleLineAddressField(IField** out) {
  return GuardOut(out, [&] {
    const ComPtr<IFieldEdit> field = NewField(kInputName, kFieldText, 100);
    Check(field->PutAlias(kInputAlias));
    Check(field->PutRequired(VARIANT_TRUE));
    return field.CopyTo(out);
  });
}

HRESULT CompletingLocator::GetSingleLineFieldNames(VARIANT* out) {
  if (!out) return Refused(E_POINTER);
  return Guard([&] { return Variant(kInputName).CopyTo(out); });
}

// ---- Requests ----------------------------------------------------------------------------------

HRESULT CompletingLocator::Suggest(IPropertySet* request, IArray** out) {
  if (!request) return Refused(E_INVALIDARG);
  if (!out) return Refused(E_POINTER);
  if (!completer_) return Refused(E_FAIL);
  const HRESULT hr = Guard([&] {
    const auto start = std::chrono::steady_clock::now();
    ComPtr<IArray> rows;
    Check(completer_->Suggest(request, rows.Out()));
    const auto time = std::chrono::duration_cast<std::chrono::milliseconds>(
        std::chrono::steady_clock::now() - start);
    for (const auto& row : ElementsOf<IPropertySet>(rows.Get())) {
      if (!row) throw StatusError{E_NOINTERFACE};
      Check(row->SetProperty(u"Match_time", Variant(static_cast<double>(time.count()))));
    }
    if (log_ && log_->GetLevel() <= Geocoding::kLogNormal) {
      log_->Log(Format("*** Total time: %d ms", int64_t{time.count()}).c_str(),
                Geocoding::kLogNormal);
    }
    return rows.CopyTo(out);
  });
  return TellDamagedIndex(hr, name_);
}

HRESULT CompletingLocator::GetCategoryHierarchy(IArray** out) {
  return completer_ ? completer_->GetCategoryHierarchy(out) : Refused(E_FAIL);
}

}  // namespace Vrel
