/*
 * Opens suggestions indexes from a set of properties and passes requests to one completer that
 * searches them all. SetProperties turns the properties into settings, with one participant for
 * each index, and stores the new completer only when it has opened them. Suggest measures the
 * completer's answer and writes the time into its rows. The methods for fields need no index: they
 * work from constants, so they also answer before SetProperties. Helpers report failures by
 * throwing, and the Guard calls around them turn these into an HRESULT.
 */
#include "suggest/completing_locator.h"

#include <chrono>
#include <map>

#include "locators/base/request_failures.h"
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
#include "platform/system/files.h"

namespace Vrel {

namespace {

constexpr char16_t kInputName[] = u"text";
constexpr char16_t kInputAlias[] = u"Single Line Input";

// The fields of a suggestion, as GetCandidateFields describes them.
struct OutputField {
  const char16_t* name;
  int32_t type, length, precision, scale;
};
// GetMatchFields starts from the same table, so a field added here appears in both descriptions.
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

// Throws when the property cannot be read or is not a string, so the caller needs no check of its
// own.
String ReadRequiredText(IPropertySet* properties, const char16_t* name) {
  Variant value;
  Check(properties->GetProperty(name, value.Out()));
  if (value.Kind() != VT_BSTR) throw StatusError{E_INVALIDARG};
  return ToText(value);
}

// The indexes that the properties of a locator name; without any, the one in its own folder.
std::vector<CGGCompleter::Settings> ReadParticipants(IPropertySet* properties,
                                                     const String& folder) {
  constexpr size_t kMostUses = 300;
  StringArray names;
  GetPropertyStrings(properties, u"CL.Locator", &names);
  // A single participant has neither a category nor ranks of its own; its config_folder also keeps
  // its default.
  if (names.empty()) return {{.path = folder}};
  std::vector<CGGCompleter::Settings> participants;
  // Counted by the identity of the folder and not by its path, so two spellings of one path share
  // a count. The 300th use still passes and the 301st fails. A folder whose identity cannot be
  // read is not counted.
  std::map<String, size_t> uses;  // of each index
  for (const String& name : names) {
    const auto key = [&](const char16_t* what) { return u"CL." + name + u"." + what; };
    String path, place;
    // A participant without a folder is skipped, not refused. Only when no participant is left
    // does the whole call fail, below.
    if (Failed(GetPropertyAsPath(properties, key(u"LocWks").c_str(), &path))) continue;
    // The reference is valid until the next emplace_back, so it must not outlive this round of the
    // loop.
    CGGCompleter::Settings& index = participants.emplace_back();
    index.path = path;
    // A folder has many paths.
    if (GetFileIdentity(index.path, &place) && ++uses[place] > kMostUses) {
      throw StatusError{FailWith(E_INVALIDARG,
                                 u"The suggestions in %s are named more than %d times.", index.path,
                                 kMostUses)};
    }
    GetPropertyAsString(properties, key(u"Category").c_str(), &index.category);
    GetPropertyAsULong(properties, key(u"CategoryRank").c_str(), &index.ranks.categories, kNoId);
    GetPropertyAsULong(properties, key(u"BusinessNameRank").c_str(), &index.ranks.businesses,
                       kNoId);
    // The path variable is reused here, which is harmless because index.path already has its copy.
    // Without a ConfigPath the configuration comes from the locator's own folder.
    const bool has_config =
        Succeeded(GetPropertyAsPath(properties, key(u"ConfigPath").c_str(), &path));
    index.config_folder = has_config ? path : folder;
  }
  if (!participants.empty()) return participants;
  throw StatusError{
      FailWith(E_UNEXPECTED, u"The folder of the suggestions is missing: CL.%s.LocWks.", names[0])};
}

}  // namespace

// ---- Name and description ----------------------------------------------------------------------

HRESULT CompletingLocator::CreateUserInterface(IUnknown** out) {
  return GuardOut(out, [] { return E_FAIL; });
}

// ---- Opening -----------------------------------------------------------------------------------

HRESULT CompletingLocator::GetProperties(IPropertySet** out) {
  if (!out) return Refused(E_POINTER);
  return Guard([&] { return CopyPropertySet(properties_.Get(), out); });
}

// Failures have different effects. When a property cannot be read, the earlier completer stays in
// use. When the indexes cannot be opened, there is no completer afterwards, and requests get
// E_FAIL until a later call succeeds.
HRESULT CompletingLocator::SetProperties(IPropertySet* properties) {
  if (!properties) return Refused(E_INVALIDARG);
  return Guard([&] {
    const String folder = ReadRequiredText(properties, u"DefaultPath");
    const String name = ReadRequiredText(properties, u"SafeLocatorName");
    Completer::Settings settings;
    settings.participants = ReadParticipants(properties, folder);
    for (CGGCompleter::Settings& index : settings.participants) index.config_name = name;
    GetPropertyAsULong(properties, u"MaxSuggestCandidates", &settings.most_rows,
                       Completer::kMostRows);
    Completer::Logger log = Completer::OpenLog(properties);
    GetPropertyAsPath(properties, u"CountryPrioritiesPath", &settings.country_priorities);
    log_ = log;
    // Gives up the earlier completer before the next one opens its indexes, so that this object
    // does not hold both sets at once.
    completer_.Reset();
    auto completer = MakeObject<Completer>();
    Check(completer->Init(settings, std::move(log)));
    // Copied only after Init, so GetProperties does not return properties whose indexes failed to
    // open.
    Check(CopyPropertySet(properties, properties_.Out()));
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
    // Gives the shape as a point in degrees.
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
  // An unknown field name thus yields an empty VARIANT and S_OK. VariantInit does not free earlier
  // contents, so the caller must clear them first. The names are compared exactly, including case.
  VariantInit(out);
  const std::u16string_view name = field;
  return name == kInputName || name == kInputAlias ? GetSingleLineFieldNames(out) : S_OK;
}

HRESULT CompletingLocator::GetSingleLineAddressField(IField** out) {
  return GuardOut(out, [&] { return NewInputField(kInputName, kInputAlias).CopyTo(out); });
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
    // A steady clock, since a change of the system time would distort the result.
    const auto start = std::chrono::steady_clock::now();
    ComPtr<IArray> rows;
    Check(completer_->Suggest(request, rows.Out()));
    // Whole milliseconds, rounded down: 12.9 ms becomes 12.
    const auto time = std::chrono::duration_cast<std::chrono::milliseconds>(
        std::chrono::steady_clock::now() - start);
    for (const auto& row : ElementsOf<IPropertySet>(rows.Get())) {
      // One missing row fails the whole request.
      if (!row) throw StatusError{E_NOINTERFACE};
      Check(row->SetProperty(u"Match_time", Variant(static_cast<double>(time.count()))));
    }
    if (log_ && log_->GetLevel() <= Geocoding::kLogNormal) {
      log_->Log(Format("*** Total time: %d ms", int64_t{time.count()}).c_str(),
                Geocoding::kLogNormal);
    }
    return rows.CopyTo(out);
  });
  // Stands outside the Guard so that it also sees failures that were thrown. The refusals at the
  // top do not pass through it.
  return TellDamagedIndex(hr, name_);
}

HRESULT CompletingLocator::GetCategoryHierarchy(IArray** out) {
  return completer_ ? completer_->GetCategoryHierarchy(out) : Refused(E_FAIL);
}

}  // namespace Vrel
