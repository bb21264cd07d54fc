/*
 * Turns a host's requests for fields, single addresses and whole tables into calls of one library.
 * The forward requests differ in field list and match mode: Find reads the address into an array
 * parallel to the fields, and FindFirst takes the first of its answers. Field lists are fetched
 * once and cached until a flag or new properties drop them. Methods that hold lock_ call others
 * that take it, so it must let its own thread in again. Tables are matched by a copy that shares
 * the library, which leaves the lock free meanwhile.
 */
#include "classic/engine/address_locator.h"

#include <algorithm>
#include <utility>

#include "classic/engine/unmatched_value.h"
#include "locators/base/request_failures.h"
#include "module/com/module.h"
#include "module/shapes/geometry_fields.h"
#include "module/values/field_names.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/requests.h"
#include "module/workspaces/workspaces.h"
#include "platform/data/arrays.h"

namespace Vrel {

namespace {

constexpr HRESULT kMissingValue = static_cast<HRESULT>(0x80040204);
constexpr HRESULT kNoIntersectionFields = static_cast<HRESULT>(0x80040203);
constexpr HRESULT kNoValidWorkspace = static_cast<HRESULT>(0x80050199);

}  // namespace

HRESULT AddressLocator::InternalQueryInterface(const GUID& iid, void** out) {
  // The two intersection interfaces are handed out only while supports_intersections_ is set. A
  // null out skips this check and is left to the base.
  if (out && (iid == IIntersectionGeocoding::kIid || iid == IAdvancedIntersectionGeocoding::kIid)) {
    const Turn turn(lock_);
    *out = nullptr;
    if (!supports_intersections_) return E_NOINTERFACE;
  }
  return WithFaces::InternalQueryInterface(iid, out);
}

// ---- Fields ------------------------------------------------------------------------------------

const ComPtr<IFields>& AddressLocator::Fields(FieldList list) {
  using Mode = MatchMode;
  // Indexed by FieldList, so the rows must keep the order of its values. of_answers chooses
  // between the fields of the library's answers and those it takes as input.
  static constexpr struct {
    bool of_answers;
    MatchMode mode;
  } kFieldLists[kFieldListCount] = {
      {false, {Mode::kMatch, Mode::kEither, false}},
      {true, {Mode::kMatch, Mode::kEither, false}},
      {true, {Mode::kMatch, Mode::kAddress, true}},
      {true, {Mode::kMatch, Mode::kIntersection, true}},
      {false, {Mode::kStandardized, Mode::kAddress, false}},
      {false, {Mode::kStandardized, Mode::kIntersection, false}},
  };
  // The caller must hold the lock: what is returned is a reference to the cache slot itself, which
  // WriteSetting and SetProperties empty.
  ComPtr<IFields>& fields = fields_[list];
  if (fields) return fields;
  // Goes first for its check: a locator without intersection fields then fails with
  // kNoIntersectionFields for the standardized list too.
  if (list == kStandardizedIntersectionFields) Fields(kIntersectionFields);
  ComPtr<IFields> asked;
  Check(WithMatchMode(kFieldLists[list].mode, [&](ILocatorLib* library, ILocator* locator) {
    return kFieldLists[list].of_answers ? library->GetOutputFields(locator, asked.Out())
                                        : library->GetAddressInputs(locator, asked.Out());
  }));
  if (!asked) throw StatusError{E_POINTER};
  if (list == kIntersectionFields) {
    int32_t count = 0;
    Check(asked->GetCount(&count));
    if (count < 1) {
      throw StatusError{SetError(kNoIntersectionFields, 1009, IIntersectionGeocoding::kIid)};
    }
  }
  // Cached only after the checks, so a failure is not remembered and the next call asks the
  // library again.
  return fields = std::move(asked);
}

// Hands out a clone, so that a host that edits the collection does not change the cached one.
HRESULT AddressLocator::CopyFields(FieldList list, IFields** out) {
  return InTurn(out, [&] { return CloneAs(Fields(list).Get(), out); });
}

// Keeps the fields whose alias says more than their name. A field "House" with the alias "House
// number" stays; with the alias "HOUSE" or none it is left out. If this leaves nothing, the whole
// list is returned rather than an empty one.
HRESULT AddressLocator::CopyVisibleFields(FieldList list, IFields** out) {
  return InTurn(out, [&] {
    const ComPtr<IFields>& all = Fields(list);
    const ComPtr<IFieldsEdit> visible = NewFields();
    bool has_any = false;
    for (const ComPtr<IField>& field : ListFields(all.Get())) {
      BString name, alias;
      Check(field->GetName(name.Out()));
      Check(field->GetAlias(alias.Out()));
      if (!alias.IsEmpty() && CompareNoCase(alias, name) != 0) {
        Check(visible->AddField(field.Get()));
        has_any = true;
      }
    }
    return CloneAs(has_any ? static_cast<IFields*>(visible.Get()) : all.Get(), out);
  });
}

// The only list with a fallback: when the library cannot tell its inputs, CreateAddressFields
// supplies them.
HRESULT AddressLocator::GetAddressFields(IFields** out) {
  const HRESULT hr = CopyFields(kAddressFields, out);
  return Failed(hr) ? CreateAddressFields(out) : hr;
}
HRESULT AddressLocator::GetMatchFields(IFields** out) { return CopyFields(kMatchFields, out); }
HRESULT AddressLocator::GetCandidateFields(IFields** out) {
  return CopyFields(kCandidateFields, out);
}
HRESULT AddressLocator::GetIntersectionCandidateFields(IFields** out) {
  return CopyFields(kIntersectionFields, out);
}
HRESULT AddressLocator::GetStandardizedFields(IFields** out) {
  return CopyVisibleFields(kStandardizedFields, out);
}
HRESULT AddressLocator::GetStandardizedIntersectionFields(IFields** out) {
  return CopyVisibleFields(kStandardizedIntersectionFields, out);
}

HRESULT AddressLocator::ReadSetting(const LocatorSetting& setting, Variant* out) {
  const Turn turn(lock_);
  // Settings are told apart by address, so the caller must pass the object from settings itself,
  // not a copy. A null out goes on to the base, whose answer then counts.
  const bool is_missing =
      &setting == &settings::kIntersectionConnectors && !supports_intersections_;
  return out && is_missing ? E_UNEXPECTED : WithFaces::ReadSetting(setting, out);
}

HRESULT AddressLocator::WriteSetting(const LocatorSetting& setting, const Variant& value) {
  const Turn turn(lock_);
  if (&setting == &settings::kIntersectionConnectors) {
    if (!supports_intersections_) return E_UNEXPECTED;
    // This setting is read as a text, and a null BSTR is refused before it reaches the base.
    if (!value.Get().bstrVal) return E_POINTER;
  }
  const HRESULT hr = WithFaces::WriteSetting(setting, value);
  // Only a flag that was really written drops cached fields. The three lists below are those of
  // answers; the input lists stay.
  if (Failed(hr) || setting.values.kind != LocatorSetting::kFlag) return hr;
  for (FieldList list : {kMatchFields, kCandidateFields, kIntersectionFields}) {
    fields_[list].Reset();  // a flag may say which fields an answer has
  }
  return hr;
}

HRESULT AddressLocator::SetProperties(IPropertySet* properties) {
  const Turn turn(lock_);
  // New properties may change any list, so all of them go. If the base then refuses the
  // properties, the lists are merely fetched once more.
  for (ComPtr<IFields>& fields : fields_) fields.Reset();
  return WithFaces::SetProperties(properties);
}

// ---- Single requests ---------------------------------------------------------------------------

ComPtr<ISpatialReference> AddressLocator::ShapeReference() {
  ComPtr<ISpatialReference> reference;
  // The status is not looked at, so the reference can be null when the match fields define none.
  GetGeometryFieldDefinition(Fields(kMatchFields).Get(), reference.Out());
  return reference;
}

// One for each field. Hosts may write an address with the aliases that users see.
Variant AddressLocator::ReadValues(IPropertySet* address, FieldList inputs, const MatchMode& mode) {
  const bool is_address = inputs == kAddressFields;
  const ComPtr<IFields>& fields = Fields(inputs);
  int32_t count = 0;
  Check(fields->GetCount(&count));
  // The library gets the values by position, so each field has its element. One that the address
  // lacks stays VT_EMPTY.
  Variant values = Variant::Array(SafeArrayCreateVector(VT_VARIANT, count));
  for (int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString name, alias;
    Variant value;
    Check(fields->GetField(i, field.Out()));
    Check(field->GetName(name.Out()));
    Check(field->GetAlias(alias.Out()));
    bool is_there = Succeeded(address->GetProperty(name.c_str(), value.Out()));
    // Only raw addresses are looked up by alias as well; standardized values must come under the
    // field names.
    if (!is_there && is_address) {
      is_there = Succeeded(address->GetProperty(alias.c_str(), value.Out()));
    }
    if (is_there) {
      Check(SafeArrayPutElement(values.Get().parray, i, value));
      continue;
    }
    VARIANT_BOOL is_required = VARIANT_FALSE;
    Check(field->IsRequired(&is_required));
    // A required field counts as missing only if the address has no such property; an empty value
    // passes. The kStandardize mode lets gaps through, so DetectIntersection also works on an
    // incomplete address.
    if (is_address && is_required && mode.mode != MatchMode::kStandardize) {
      String shown(Trim(Excerpt((alias.IsEmpty() ? name : alias).View()), u"\""));
      std::erase(shown, u'\'');  // the message has these marks around it
      const String text = Format(ModuleMessage(1015), shown);
      throw StatusError{SetError(kMissingValue, text.c_str(), ILocator::kIid)};
    }
  }
  return values;
}

namespace {

// Several candidates, or one match of several equal ones.
bool HasSeveral(IArray* found) {
  ComPtr<IUnknown> first;
  String status;
  // No answer gives false and two or more give true. Only a single one needs the look at its
  // status, where T stands for a tie.
  if (CountOf(found) != 1) return CountOf(found) > 1;
  Check(found->Element(0, first.Out()));
  GetPropertyAsString(first.As<IPropertySet>().Get(), u"Status", &status);
  return status == u"T";
}

}  // namespace

// The way of all forward requests. The lock is held from reading the fields to the last search, so
// that no other thread changes properties or match mode in between. Success without any answer is
// possible, so callers must look at what they got.
HRESULT AddressLocator::Find(IPropertySet* address, FieldList inputs, const MatchMode& mode,
                             IArray** out) {
  const Turn turn(lock_);
  if (!out) return FailWithoutRequest(E_POINTER);
  *out = nullptr;
  if (!address) return FailWithoutRequest(E_INVALIDARG);
  return Guard([&] {
    const Variant values = ReadValues(address, inputs, mode);
    ComPtr<IEnvelope> extent;
    Variant asked;
    // The two extras belong to raw addresses only; for standardized input they are ignored even
    // when given.
    if (inputs == kAddressFields && ReadGiven(address, u"searchExtent", &asked)) {
      extent = ReadGeometry<IEnvelope>(address, u"searchExtent", ShapeReference().Get());
    }
    ComPtr<IPoint> place;
    if (inputs == kAddressFields && ReadGiven(address, u"location", &asked)) {
      place = ReadGeometry<IPoint>(address, u"location", ShapeReference().Get());
    }
    // Kept as a lambda because a tie makes it run a second time, with the same values and extent.
    const auto find = [&] {
      return WithMatchMode(mode, [&](ILocatorLib* library, ILocator* locator) {
        return library->FindCandidates(locator, values, extent.Get(), out);
      });
    };
    HRESULT hr = find();
    // The place only chooses among equal answers. With each other one the library reads all properties anew.
    double x, y;
    if (Succeeded(hr) && place && Succeeded(place->GetXY(&x, &y)) && HasSeveral(*out)) {
      ScopedProperties properties(&properties_);
      // Both numbers are written in the US form, whatever the user's locale, with a blank between
      // them: 12.5 and 48.25 become "12.5 48.25".
      properties.Set(u"SearchNear", Variant(ValueToUSString(x) + u' ' + ValueToUSString(y)));
      // The temporary takes over the first result and releases it at the end of this line. Without
      // that the second search would overwrite the pointer and leak the array.
      ComPtr<IArray>::Attach(std::exchange(*out, nullptr));
      hr = find();
    }
    // Other success codes of the library become S_OK, so callers need not tell them apart.
    return Failed(hr) ? hr : S_OK;
  });
}

HRESULT AddressLocator::FindFirst(IPropertySet* address, FieldList inputs, const MatchMode& mode,
                                  IPropertySet** out) {
  const Turn turn(lock_);
  if (!out) return FailWithoutRequest(E_POINTER);
  *out = nullptr;
  ComPtr<IArray> found;
  ComPtr<IUnknown> first;
  HRESULT hr = Find(address, inputs, mode, found.Out());
  // Finding nothing is no failure: the caller gets a success code and a null answer.
  if (Failed(hr) || CountOf(found.Get()) == 0) return hr;
  hr = found->Element(0, first.Out());
  return Failed(hr) ? hr : first->QueryInterface(IPropertySet::kIid, reinterpret_cast<void**>(out));
}

// Has each field of a match, filled by UnmatchedValue, so that a host can read an answer without
// first asking whether there was one. Uses the cached fields, so the caller must hold the lock.
ComPtr<IPropertySet> AddressLocator::MakeUnmatchedAnswer() {
  const StringArray names = ListFieldNames(Fields(kMatchFields).Get());
  ComPtr<IPropertySet> answer = NewPropertySet();
  for (const String& name : names) Check(answer->SetProperty(name.c_str(), UnmatchedValue(name)));
  return answer;
}

HRESULT AddressLocator::GeocodeAddress(IPropertySet* address, IPropertySet** match) {
  const Turn turn(lock_);
  const HRESULT hr =
      FindFirst(address, kAddressFields, {MatchMode::kMatch, MatchMode::kEither, false}, match);
  // The failure is tested first because a null match comes back as one and must not be
  // dereferenced.
  if (Failed(hr) || *match) return hr;
  return Guard([&] { return MakeUnmatchedAnswer().CopyTo(match); });
}

HRESULT AddressLocator::FindCandidates(IPropertySet* address, IArray** out) {
  return Find(address, kAddressFields, {MatchMode::kMatch, MatchMode::kEither, true}, out);
}

// Raises the limit for candidates to that for matches during this one search. With a candidate
// score of 10 and a match score of 85 the library searches with 85 for both. If either property is
// missing, the search runs with what is set. The scoped properties must live until FindCandidates
// has returned.
HRESULT AddressLocator::FindMatchingCandidates(IPropertySet* address, IArray** out) {
  return InTurn([&] {
    ScopedProperties properties(&properties_);
    Variant candidate_score, match_score;
    if (properties_->GetProperty(u"MinimumCandidateScore", candidate_score.Out()) == S_OK &&
        properties_->GetProperty(u"MinimumMatchScore", match_score.Out()) == S_OK) {
      properties.Set(u"MinimumCandidateScore", match_score);
    }
    return FindCandidates(address, out);
  });
}

HRESULT AddressLocator::MatchAddressWithIntersectionFlag(IPropertySet* address,
                                                         VARIANT_BOOL* is_intersection,
                                                         IPropertySet** match) {
  const Turn turn(lock_);
  if (!is_intersection) return E_POINTER;
  *is_intersection = VARIANT_FALSE;
  // Standardizes the address instead of matching it, and the type of the result tells what it is.
  const HRESULT hr = FindFirst(address, kAddressFields,
                               {MatchMode::kStandardize, MatchMode::kEither, false}, match);
  // The flag is still false here, so an address without a result, or a locator without
  // intersections, counts as no intersection.
  if (Failed(hr) || !*match || !supports_intersections_) return hr;
  return Guard([&] {
    String type;
    GetPropertyAsString(*match, u"Addr_type", &type);
    return HandOut(CompareNoCase(type, u"I") == 0, is_intersection);
  });
}

// Takes the whole way of the method above and drops the standardized address.
HRESULT AddressLocator::DetectIntersection(IPropertySet* address, VARIANT_BOOL* out) {
  ComPtr<IPropertySet> standardized;
  return MatchAddressWithIntersectionFlag(address, out, standardized.Out());
}

// For this and the next three, a field list other than kAddressFields turns off aliases, the check
// for required values, the extent and the location. Unlike GeocodeAddress, the two that return one
// match leave it null when nothing is found.
HRESULT AddressLocator::GeocodeStandardized(IPropertySet* address, IPropertySet** match) {
  return FindFirst(address, kStandardizedFields,
                   {MatchMode::kStandardized, MatchMode::kAddress, false}, match);
}
HRESULT AddressLocator::FindStandardizedCandidates(IPropertySet* address, IArray** out) {
  return Find(address, kStandardizedFields, {MatchMode::kStandardized, MatchMode::kAddress, true},
              out);
}
HRESULT AddressLocator::GeocodeStandardizedIntersection(IPropertySet* address,
                                                        IPropertySet** match) {
  return FindFirst(address, kStandardizedIntersectionFields,
                   {MatchMode::kStandardized, MatchMode::kIntersection, false}, match);
}
HRESULT AddressLocator::FindStandardizedIntersections(IPropertySet* address, IArray** out) {
  return Find(address, kStandardizedIntersectionFields,
              {MatchMode::kStandardized, MatchMode::kIntersection, true}, out);
}

HRESULT AddressLocator::ReverseGeocode(IPoint* point, VARIANT_BOOL intersection,
                                       IPropertySet** out) {
  const Turn turn(lock_);
  if (!out) return FailWithoutRequest(E_POINTER);
  *out = nullptr;
  if (!point) return FailWithoutRequest(E_INVALIDARG);
  return Guard([&] {
    ComPtr<IPoint> place;
    // Project changes the point in place, so it works on a clone and the caller's point keeps its
    // coordinates.
    Check(CloneAs(point, place.Out()));
    Check(place->Project(ShapeReference().Get()));
    if (!library_) return E_UNEXPECTED;
    return library_->ReverseGeocode(static_cast<ILocator2*>(this), place.Get(), intersection, out);
  });
}

// ---- Tables ------------------------------------------------------------------------------------

// A table may take long. It is matched by a copy, so that other threads can go on using the locator
// and change its settings. Both have one library, and with it the opened data.
ComPtr<AddressLocator> AddressLocator::CopyForTable() {
  // Held only while copying; the matching itself runs without the original's lock.
  const Turn turn(lock_);
  auto copy = ComPtr<AddressLocator>::Attach(new AddressLocator(*this));
  ComPtr<IPropertySet> properties;
  Check(GetProperties(properties.Out()));  // including those that only affect performance
  // The copy gets a property set of its own, since a shared one would carry later changes of the
  // original into a running table.
  Check(CopyPropertySet(properties.Get(), copy->properties_.Out()));
  // Naming the base keeps AddressLocator's own SetProperties out of this.
  Check(copy->MinimalLocator::SetProperties(copy->properties_.Get()));
  copy->library_ = library_;
  copy->supports_intersections_ = supports_intersections_;
  // Shares the lists but not the slots: when the original drops a list, the copy keeps its own
  // reference.
  std::ranges::copy(fields_, copy->fields_);
  return copy;
}

HRESULT AddressLocator::MatchBatch(const BatchRequest& request) {
  const auto match = [&](ILocatorLib* library, ILocator* locator) {
    // With an input table the library reads and writes the tables itself; otherwise it takes the
    // rows of the request and gives its answers to the sink.
    return request.Write([&] {
      if (request.input) {
        return library->MatchTable(locator, request.input, request.address_fields, request.where,
                                   request.output, request.output_fields, request.fields_to_copy,
                                   ToVariantBool(request.separate_output), request.tracker);
      }
      Check(library->MatchRows(locator, request.rows, request.address_fields, request.sink,
                               request.output_fields, request.fields_to_copy, request.tracker));
      return S_OK;
    });
  };
  // The temporary copy lives until the end of this statement, and so through the whole table. The
  // match mode is set on the copy, not on the original.
  return CopyForTable()->WithMatchMode({MatchMode::kMatch, MatchMode::kEither, false}, match);
}

HRESULT AddressLocator::StandardizeTable(ITable* input, const char16_t* address_fields,
                                         const char16_t* filter, IUnknown* output,
                                         const char16_t* output_fields, IPropertySet* properties,
                                         ITrackCancel* tracker) {
  return Guard([&] {
    // The base must be named: a plain call would come back to this method and make copy after
    // copy.
    return CopyForTable()->AddressLocatorBase::StandardizeTable(
        input, address_fields, filter, output, output_fields, properties, tracker);
  });
}

// Start and end go to the library, which the copies made for tables share, so they also cover the
// tables matched in between.
HRESULT AddressLocator::OnBatchStart() {
  const Turn turn(lock_);
  CheckLocatorValid();  // opens the data; what is wrong with them each request tells
  return library_ ? library_->BeginBatchLocate() : E_UNEXPECTED;
}
HRESULT AddressLocator::OnBatchEnd() {
  const Turn turn(lock_);
  return library_ ? library_->EndBatchLocate() : E_UNEXPECTED;
}

// ---- The library's data ------------------------------------------------------------------------

// A host may have closed a locator's database in the meantime.
HRESULT AddressLocator::CheckLocatorValid() {
  const Turn turn(lock_);
  const auto validate = [&] {
    return library_ ? library_->ValidateLocator(static_cast<ILocator2*>(this)) : E_UNEXPECTED;
  };
  const HRESULT hr = validate();
  // Only a closed or invalid workspace is worth a second try; other results go back as they are.
  // If the workspace cannot be restored, the caller gets the first error, otherwise the result of
  // the second validation. There is no third try.
  if (hr != kWorkspaceIsClosed && hr != kNoValidWorkspace) return hr;
  return Failed(CheckWorkspaceEditState(static_cast<ILocator2*>(this))) ? hr : validate();
}

HRESULT AddressLocator::SetMaxIndexCacheMemoryKB(int32_t kilobytes) {
  const Turn turn(lock_);
  if (!library_) return E_UNEXPECTED;
  return library_->SetMaxIndexCacheMemoryKB(static_cast<ILocator2*>(this), kilobytes);
}

HRESULT AddressLocator::GetIndexSizeKB(int32_t* out) {
  const Turn turn(lock_);
  if (!out) return E_POINTER;
  *out = 0;
  // The size was set to 0 before, so a host that ignores E_UNEXPECTED still reads a defined
  // number.
  return library_ ? library_->GetIndexSizeKB(static_cast<ILocator2*>(this), out) : E_UNEXPECTED;
}

}  // namespace Vrel
