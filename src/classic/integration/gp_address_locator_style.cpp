/*
 * Holds the description of a locator style as a geoprocessing value: its name, the path of its
 * database connection, and the fields, default names and tables that belong to it. SetAsText
 * splits a text into path and name, then tries ReadDescription, which opens the database and asks
 * its locator workspace for the style. Setters change the members inside Edit; access to a single
 * table goes through TableAt, TableOf and DefaultNameAt, which throw when there is no such entry.
 * List defines the order of the elements once, for streams and XML documents, saving and loading.
 */
#include "classic/integration/gp_address_locator_style.h"

#include "interfaces/locators/create_loc_style.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/manager/locator_manager.h"
#include "module/values/objects.h"
#include "platform/core/installation.h"
#include "platform/core/path.h"
#include "platform/data/names.h"
#include "platform/data/workspace.h"

namespace Vrel {

// ---- The text, and reading the style -----------------------------------------------------------

HRESULT GPAddressLocatorStyle::GetAsText(BSTR* out) {
  return Guard([&] {
    const String& path = members_.path;
    // The path decides the separator: "/data/db" and "Street" give "/data/db/Street", while
    // "C:\db" gives "C:\db\Street".
    const char16_t separator = path.starts_with(u'/') ? u'/' : u'\\';
    return HandOut(path.empty() ? members_.name : path + separator + members_.name, out);
  });
}

HRESULT GPAddressLocatorStyle::SetAsText(const char16_t* text, IGPMessages** messages) {
  const HRESULT hr = Edit([&] {
    const std::u16string_view whole = ViewOf(text);
    // The last separator of either kind divides the text: "C:\db\Street" becomes the path "C:\db"
    // and the name "Street". Without a separator, all of it is the name.
    const size_t separator = whole.find_last_of(u"\\/");
    // Starting from new members drops the former style's description, which would otherwise stay
    // beside the new name if that style cannot be read.
    Members members;
    if (separator != whole.npos) members.path = whole.substr(0, separator);
    members.name = separator == whole.npos ? whole : whole.substr(separator + 1);
    members_ = std::move(members);
  });
  if (Failed(hr)) return hr;
  return Guard([&] {
    Try([&] { ReadDescription(); });  // a style that is not there is no failure
    return MakeMessages(messages);
  });
}

namespace {

// The database of a connection file, whose path may also begin with the catalog's name for the
// folder of the user's connections.
ComPtr<IWorkspace> OpenConnection(const String& path) {
  // Two places are tried: the path as it stands, then the path with its first folder replaced by
  // the user's. "Connections\a.b" is also looked for as "\a.b" below that folder; a path without a
  // separator is joined whole.
  const size_t separator = path.find_first_of(u"\\/");
  const String users = VrelOSDir::GetAppDataRoamingDir() + u"VREL/Pemurin";
  for (const String& place :
       {path, JoinPath(users, path.substr(separator == path.npos ? 0 : separator))}) {
    const auto name = CreateObject<IWorkspaceName>(kWorkspaceNameClass);
    ComPtr<IWorkspace> workspace;
    if (!name) break;
    Check(name->PutFactory(u"vrelPlenvor.RulWorkspaceFactory"));
    Check(name->PutPath(place.c_str()));
    // A place that does not open is no error yet; only when both have failed does the function
    // throw.
    if (Succeeded(OpenName(name.Get(), workspace.Out()))) return workspace;
  }
  throw StatusError{E_FAIL};
}

}  // namespace

void GPAddressLocatorStyle::ReadDescription() {
  if (members_.name.empty()) return;
  const auto manager = CreateObject<ILocatorManager>(kLocatorManagerClass);
  if (!manager) throw StatusError{E_NOINTERFACE};
  // Stays null for a style without a path; the manager is then asked for a locator workspace with
  // no database.
  ComPtr<IWorkspace> database;
  if (!members_.path.empty()) database = OpenConnection(members_.path);
  ComPtr<ILocatorWorkspace> workspace;
  Check(manager->GetLocatorWorkspace(database.Get(), workspace.Out()));
  // Set before the style is looked up: if the workspace was reached but has no such style, the
  // description still counts as read. A database that does not open throws earlier and leaves the
  // flag alone.
  members_.was_read = true;
  ComPtr<ILocatorStyle> style;
  if (Failed(workspace->GetLocatorStyle(members_.name.c_str(), style.Out())) || !style) return;
  // Filled apart from the members, so that an exception in ReadStyle leaves no half-read
  // description in them.
  StyleDescription description;
  ReadStyle(style.Get(), &description);
  static_cast<StyleDescription&>(members_) = std::move(description);
}

// ---- Members -----------------------------------------------------------------------------------

HRESULT GPAddressLocatorStyle::SetStyleName(const char16_t* name) {
  // Unlike SetAsText, this does not read the description of the newly named style.
  return Edit([&] { members_.name = ViewOf(name); });
}

HRESULT GPAddressLocatorStyle::GetStandardizeFields(IFields** out) {
  return members_.standardize_fields.CloneTo(out);
}
HRESULT GPAddressLocatorStyle::SetStandardizeFields(IFields* fields) {
  return Edit([&] { members_.standardize_fields = Owned(fields); });
}
HRESULT GPAddressLocatorStyle::GetAddressFields(IFields** out) {
  return members_.address_fields.CloneTo(out);
}
HRESULT GPAddressLocatorStyle::SetAddressFields(IFields* fields) {
  return Edit([&] { members_.address_fields = Owned(fields); });
}
HRESULT GPAddressLocatorStyle::GetMatchFields(IFields** out) {
  return members_.match_fields.CloneTo(out);
}
HRESULT GPAddressLocatorStyle::SetMatchFields(IFields* fields) {
  return Edit([&] { members_.match_fields = Owned(fields); });
}

HRESULT GPAddressLocatorStyle::GetDefaultInputFieldName(const char16_t* field, VARIANT* out) {
  return GuardOut(out, [&] {
    const Variant* names = members_.default_names.Find(field);
    // A field without default names is no failure; the caller gets S_OK and no names.
    return names ? names->CopyTo(out) : S_OK;
  });
}
HRESULT GPAddressLocatorStyle::SetDefaultInputFieldName(const char16_t* field,
                                                        const VARIANT& names) {
  return Edit([&] { members_.default_names.Set(field, names); });
}

HRESULT GPAddressLocatorStyle::GetSupportsPNAT(VARIANT_BOOL* out) {
  return HandOut(members_.supports_aliases, out);
}
HRESULT GPAddressLocatorStyle::SetSupportsPNAT(VARIANT_BOOL supports) {
  // Any nonzero value counts as true, not only VARIANT_TRUE, which is -1.
  return Edit([&] { members_.supports_aliases = supports != 0; });
}
HRESULT GPAddressLocatorStyle::GetDefaultAliasFieldNames(VARIANT* out) {
  return members_.default_alias_names.CopyTo(out);
}
HRESULT GPAddressLocatorStyle::SetDefaultAliasFieldNames(const VARIANT& names) {
  return Edit([&] { members_.default_alias_names = Variant(names); });
}
HRESULT GPAddressLocatorStyle::GetAliasTable(IUnknown** out) {
  return members_.alias_table.CopyTo(out, E_FAIL);
}
HRESULT GPAddressLocatorStyle::SetAliasTable(IUnknown* table) {
  return Edit([&] { members_.alias_table = Owned(table); });
}

// ---- Roles of tables ---------------------------------------------------------------------------

RDTable& GPAddressLocatorStyle::TableAt(int32_t table) {
  // The sign is tested before the cast, which would turn -1 into a huge index. With 3 tables, 0 to
  // 2 are valid.
  if (table < 0 || static_cast<size_t>(table) >= members_.tables.size()) {
    throw StatusError{E_UNEXPECTED};
  }
  // The reference holds only until the list is replaced, as SetReferenceDataTableCount does.
  return members_.tables[static_cast<size_t>(table)];
}

RDTable& GPAddressLocatorStyle::TableOf(const char16_t* role) {
  // Case is ignored, and the first table wins if two have the same role.
  for (RDTable& table : members_.tables) {
    if (CompareNoCase(table.name, ViewOf(role)) == 0) return table;
  }
  throw StatusError{E_UNEXPECTED};
}

Variant& GPAddressLocatorStyle::DefaultNameAt(int32_t table, int32_t field) {
  std::vector<Variant>& names = TableAt(table).default_names;
  // The limit is the number of default names, a list of its own beside the table's fields.
  if (field < 0 || static_cast<size_t>(field) >= names.size()) throw StatusError{E_UNEXPECTED};
  return names[static_cast<size_t>(field)];
}

HRESULT GPAddressLocatorStyle::GetReferenceDataTableCount(int32_t* out) {
  return HandOut(static_cast<int32_t>(members_.tables.size()), out);
}
HRESULT GPAddressLocatorStyle::SetReferenceDataTableCount(int32_t count) {
  constexpr int32_t kMostTables = 10'000;  // styles have a few
  // 10,000 tables are accepted, 10,001 are not; the limit keeps a wild count from allocating a
  // huge list.
  if (count < 0 || count > kMostTables) return E_INVALIDARG;
  return Edit([&] {
    // A new list replaces the old one even if the count stays the same. Names, filters and fields
    // set earlier are lost, so the count has to be set first.
    RDTables tables;
    tables.resize(static_cast<size_t>(count));
    members_.tables = std::move(tables);
  });
}

HRESULT GPAddressLocatorStyle::GetReferenceDataTableName(int32_t table, BSTR* out) {
  return GuardOut(out, [&] { return HandOut(TableAt(table).name, out); });
}
HRESULT GPAddressLocatorStyle::SetReferenceDataTableName(int32_t table, const char16_t* name) {
  return Edit([&] { TableAt(table).name = ViewOf(name); });
}

// The table stores class identifiers; this makes an object of each, while GetReferenceDataFilters
// hands out the stored array. Elements that are no identifiers and classes that cannot be created
// are skipped, so the result may be shorter or even empty.
HRESULT GPAddressLocatorStyle::CreateReferenceDataFilters(int32_t table, IArray** out) {
  return GuardOut(out, [&] {
    IArray* const classes = TableAt(table).filters.Get();
    if (!classes) return E_FAIL;
    const ComPtr<IArray> filters = NewArray();
    for (const auto& identifier : ElementsOf<IClassIdentifier>(classes)) {
      GUID clsid;
      if (!identifier || Failed(identifier->Get(&clsid))) continue;
      if (const auto filter = CreateObject<IUnknown>(clsid)) Check(filters->Add(filter.Get()));
    }
    return filters.CopyTo(out);
  });
}
HRESULT GPAddressLocatorStyle::GetReferenceDataFilters(int32_t table, IArray** out) {
  return GuardOut(out, [&] { return TableAt(table).filters.CopyTo(out, E_FAIL); });
}
HRESULT GPAddressLocatorStyle::SetReferenceDataFilters(int32_t table, IArray* filters) {
  return Edit([&] { TableAt(table).filters = Owned(filters); });
}

HRESULT GPAddressLocatorStyle::GetReferenceDataFields(int32_t table, IFields** out) {
  return GuardOut(out, [&] { return TableAt(table).fields.CloneTo(out); });
}
HRESULT GPAddressLocatorStyle::SetReferenceDataFields(int32_t table, IFields* fields) {
  return Edit([&] { TableAt(table).SetFields(fields); });
}

HRESULT GPAddressLocatorStyle::GetDefaultFieldName(int32_t table, int32_t field, VARIANT* out) {
  return GuardOut(out, [&] { return DefaultNameAt(table, field).CopyTo(out); });
}
HRESULT GPAddressLocatorStyle::SetDefaultFieldName(int32_t table, int32_t field,
                                                   const VARIANT& names) {
  // Replaces an existing entry; an index past the end fails and does not lengthen the list.
  return Edit([&] { DefaultNameAt(table, field) = Variant(names); });
}

HRESULT GPAddressLocatorStyle::GetRequired(int32_t table, VARIANT_BOOL* out) {
  return GuardOut(out, [&] { return HandOut(TableAt(table).is_required, out); });
}
HRESULT GPAddressLocatorStyle::SetRequired(int32_t table, VARIANT_BOOL required) {
  return Edit([&] { TableAt(table).is_required = required != 0; });
}

HRESULT GPAddressLocatorStyle::GetMappedTable(const char16_t* role, IUnknown** out) {
  return GuardOut(out, [&] { return TableOf(role).mapped_table.CopyTo(out, E_FAIL); });
}
HRESULT GPAddressLocatorStyle::SetMappedTable(const char16_t* role, IUnknown* table) {
  // Found by role, not by index, so the table must have been given its name before.
  return Edit([&] { TableOf(role).mapped_table = Owned(table); });
}

// ---- Copies, comparisons, streams and XML documents --------------------------------------------

void GPAddressLocatorStyle::CopyFrom(const GPAddressLocatorStyle& other) {
  // Copied first and then moved in: if copying throws, this value keeps its members.
  Members copy = other.members_;
  members_ = std::move(copy);
}

bool GPAddressLocatorStyle::Equals(const GPAddressLocatorStyle& other) const {
  // Only the names count: "Street" equals "STREET", even when the paths differ.
  return CompareNoCase(members_.name, other.members_.name) == 0;
}

// Each form either saves or loads the members it is given, so one list serves both directions.
// That works because a flag is passed to the form before it is tested: when loading, it already
// has its new value. Moving an element changes the layout of the stream, and earlier documents
// could no longer be read.
template <class Form, class M>
void GPAddressLocatorStyle::List(Form& form, M& members) {
  form(u"Name", members.name);
  form(u"Path", members.path);
  form(u"PropsRetrieved", members.was_read);
  if (!members.was_read) return;
  form(u"StandardizeFields", members.standardize_fields);
  form(u"AddressFields", members.address_fields);
  // The place of the default names depends on the form: XML documents have them here, streams
  // after the tables, without an element name and only since version 2.
  if (!Form::kIsStream) form(u"DefaultInputFieldNames", members.default_names);
  form(u"MatchFields", members.match_fields);
  form(u"ReferenceDataTables", members.tables);
  if (Form::kIsStream && form.version >= 2) form(nullptr, members.default_names);
  // Streams of versions 1 and 2 end here and say nothing about aliases.
  if (form.version < 3) return;
  form(u"SupportsPNAT", members.supports_aliases);
  if (!members.supports_aliases) return;
  form(u"DefaultAliasFieldNames", members.default_alias_names);
  form(u"AliasTable", members.alias_table);
}

namespace {

// The highest version that LoadContent accepts. XML documents always use it, so that they pass
// each version test in List.
constexpr int16_t kStyleVersion = 4;

}  // namespace

void GPAddressLocatorStyle::SaveContent(IStream* stream) const {
  // Documents before version 4 get a stream of version 3. List takes the same path for 3 and 4, as
  // its last version test is for less than 3.
  const int16_t version = GetDocumentVersion(stream) < 4 ? 3 : kStyleVersion;
  SaveNumber(stream, version);
  SaveBase(stream);
  StreamSaver form{stream, version};
  List(form, members_);
}

void GPAddressLocatorStyle::LoadContent(IStream* stream) {
  const auto version = LoadNumber<int16_t>(stream);
  // Refused before anything else is read, because the version decides which elements follow.
  if (version < 1 || version > kStyleVersion) throw StatusError{E_FAIL};
  LoadBase(stream);
  StreamLoader form{stream, version};
  List(form, members_);
}

void GPAddressLocatorStyle::WriteContent(XmlSerializer* document) const {
  if (members_.name.empty()) return;
  XmlWriter form{document, kStyleVersion};
  List(form, members_);
}

// An empty value has no elements; any other one has the first three.
void GPAddressLocatorStyle::ReadContent(XmlSerializer* document) {
  String text;
  bool flag;
  // Adding the results reads all three elements, where a logical operator would stop early. None
  // found leaves the members as they are, one or two are an error, and with three List reads them
  // again, this time into the members.
  const int found = IsThere(document->ReadText(u"Name", &text)) +
                    IsThere(document->ReadText(u"Path", &text)) +
                    IsThere(document->ReadFlag(u"PropsRetrieved", &flag));
  if (found == 0) return;
  if (found < 3) throw StatusError{E_FAIL};
  XmlReader form{document, kStyleVersion};
  List(form, members_);
}

}  // namespace Vrel
