#include "classic/integration/de_address_locator.h"

#include "module/values/field_names.h"
#include "module/values/variants.h"
#include "platform/data/arrays.h"
#include "platform/geoprocessing/catalog_filters.h"

namespace Vrel {

// ---- Members -----------------------------------------------------------------------------------

HRESULT DEAddressLocator::GetAddressFields(IFields** out) {
  return members_.address_fields.CloneTo(out, E_UNEXPECTED);
}
HRESULT DEAddressLocator::SetAddressFields(IFields* fields) {
  return Edit([&] { members_.address_fields = Owned(fields); });
}
HRESULT DEAddressLocator::GetMatchFields(IFields** out) {
  return members_.match_fields.CloneTo(out, E_UNEXPECTED);
}
HRESULT DEAddressLocator::SetMatchFields(IFields* fields) {
  return Edit([&] { members_.match_fields = Owned(fields); });
}
HRESULT DEAddressLocator::GetAddressTable(IUnknown** out) {
  return members_.address_table.CopyTo(out, E_FAIL);
}
HRESULT DEAddressLocator::SetAddressTable(IUnknown* table) {
  return Edit([&] { members_.address_table = Owned(table); });
}
HRESULT DEAddressLocator::GetSingleLineField(IField** out) {
  return members_.single_line_field.CloneTo(out, E_UNEXPECTED);
}
HRESULT DEAddressLocator::SetSingleLineField(IField* field) {
  return Edit([&] { members_.single_line_field = Owned(field); });
}

HRESULT DEAddressLocator::GetLocatorFlag(VARIANT_BOOL* out) {
  return HandOut(members_.is_complete, out);
}
HRESULT DEAddressLocator::SetLocatorFlag(VARIANT_BOOL complete) {
  return Edit([&] { members_.is_complete = complete != 0; });
}

HRESULT DEAddressLocator::GetDefaultInputFieldName(const char16_t* field, VARIANT* out) {
  return GuardOut(out, [&] {
    const Variant* names = members_.default_names.Find(field);
    return names ? names->CopyTo(out) : E_UNEXPECTED;
  });
}
HRESULT DEAddressLocator::SetDefaultInputFieldName(const char16_t* field, const VARIANT& names) {
  return Edit([&] { members_.default_names.Set(field, names); });
}

// ---- Copies and comparisons --------------------------------------------------------------------

void DEAddressLocator::CopyFrom(const DEAddressLocator& other) {
  Members copy = other.members_;
  CopyBase(other);
  members_ = std::move(copy);
}

bool DEAddressLocator::Equals(const DEAddressLocator& other) const {
  const Members &a = members_, &b = other.members_;
  if (!EqualsBase(other) || a.is_complete != b.is_complete ||
      a.address_fields != b.address_fields || a.match_fields != b.match_fields ||
      a.single_line_field != b.single_line_field) {
    return false;
  }
  for (const String& name : ListFieldNames(a.address_fields.Get())) {
    const Variant *mine = a.default_names.Find(name.c_str()),
                  *others = b.default_names.Find(name.c_str());
    if (mine && others ? !(*mine == *others) : mine != others) return false;
  }
  return true;
}

// ---- Streams and XML documents -----------------------------------------------------------------

namespace {

constexpr int16_t kElementVersion = 3;

// The first version of streams.
void LoadOldNames(IStream* stream, int32_t count, DefaultFieldNames* names) {
  while (count-- > 0) {  // a wrong count ends with the stream
    String field;
    StringArray columns;
    Check(ReadString(stream, &field));
    const auto column_count = LoadNumber<int32_t>(stream);
    if (column_count < 0) throw StatusError{E_FAIL};
    for (int32_t i = 0; i < column_count; ++i) {
      columns.emplace_back();
      Check(ReadString(stream, &columns.back()));
    }
    names->Set(field.c_str(), StringArrayToSafeArray(columns));
  }
}

void ListNames(StreamSaver& form, const DefaultFieldNames& names) {
  SaveNumber(form.stream, names.GetStoredCount());
  names.Save(form.stream, form.version);
}
void ListNames(StreamLoader& form, DefaultFieldNames& names) {
  const auto count = LoadNumber<int32_t>(form.stream);
  if (count < 0) throw StatusError{E_FAIL};
  if (form.version == 1) return LoadOldNames(form.stream, count, &names);
  names.Load(form.stream, form.version);
  if (names.GetStoredCount() != count) throw StatusError{E_FAIL};
}
template <class XmlForm, class Names>
void ListNames(XmlForm& form, Names& names) {
  form(u"DefaultInputFieldNames", names);
}

}  // namespace

template <class Form, class M>
void DEAddressLocator::List(Form& form, M& members) {
  if (Form::kIsStream) form(nullptr, members.is_complete);
  form(u"AddressFields", members.address_fields);
  form(u"MatchFields", members.match_fields);
  ListNames(form, members.default_names);
  form(u"AddressTable", members.address_table);
  if (form.version >= 3) form(u"SingleLineField", members.single_line_field);
}

void DEAddressLocator::SaveContent(IStream* stream) const {
  static constexpr int16_t kVersions[] = {-1, 2, 2, 2, 2,
                                          2,  2, 2, 2, kElementVersion};  // of documents
  const int16_t version = HmStreamGetSaveVersion(stream, kVersions);
  if (version < 0) return;
  SaveNumber(stream, version);
  SaveBase(stream);
  StreamSaver form{stream, version};
  List(form, members_);
}

void DEAddressLocator::LoadContent(IStream* stream) {
  const auto version = LoadNumber<int16_t>(stream);
  if (version < 1 || version > kElementVersion) throw StatusError{E_FAIL};
  LoadBase(stream);
  StreamLoader form{stream, version};
  List(form, members_);
}

namespace {

int VersionOf(const XmlSerializer& document) {
  return document.GetVersion() >= 9 ? kElementVersion : 2;
}

}  // namespace

void DEAddressLocator::WriteContent(XmlSerializer* document) const {
  WriteBase(document);
  if (HasNothing()) return;
  XmlWriter form{document, VersionOf(*document)};
  List(form, members_);
}

void DEAddressLocator::ReadContent(XmlSerializer* document) {
  ReadBase(document);
  XmlReader form{document, VersionOf(*document)};
  List(form, members_);
  // Documents do not store this flag.
  members_.is_complete = members_.address_fields.Get() || members_.match_fields.Get();
}

// ---- The data type -----------------------------------------------------------------------------

DEAddressLocatorType::DEAddressLocatorType()
    : GPDataType(ModuleMessage(1020), kAddressLocatorElementClass) {}

HRESULT DEAddressLocatorType::GetFilters(IArray** out) {
  return GuardOut(out, [&] {
    const auto filter = CreateObject<IUnknown>(kLocatorFilterClass);
    if (!filter) return S_OK;
    const ComPtr<IArray> filters = NewArray();
    Check(filters->Add(filter.Get()));
    return filters.CopyTo(out);
  });
}

}  // namespace Vrel
