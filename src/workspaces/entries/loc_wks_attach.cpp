// Attaching a locator to the table that was matched with it.
#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_dataset.h"
#include "interfaces/locators/locator_impl.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/secrets.h"
#include "module/workspaces/workspace_description.h"
#include "module/workspaces/workspaces.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/data/names.h"
#include "platform/data/tables.h"
#include "platform/data/workspace.h"
#include "platform/system/files.h"
#include "platform/system/privacy.h"
#include "workspaces/entries/loc_wks.h"
#include "workspaces/entries/rematch_section.h"
#include "workspaces/names/unique_locator_name.h"

namespace Vrel {

namespace {

// Empty for the table's own identifier field. E_INVALIDARG when the table has none, since its rows
// are then not to be told apart.
String CheckKeyField(ITable* table, const char16_t* key) {
  // A failed call counts as having no identifier field, so both cases end in the same error.
  BString identifier;
  VARIANT_BOOL has_identifier = VARIANT_FALSE;
  if (Failed(table->HasIdentifierField(&has_identifier)) || !has_identifier ||
      Failed(table->GetIdentifierFieldName(identifier.Out()))) {
    throw StatusError{E_INVALIDARG};
  }
  // The comparison ignores case: with the identifier field "OBJECTID", the key "objectid" gives an
  // empty text and "PARCEL" gives "PARCEL". An empty key comes out empty too and so also stands
  // for the identifier field.
  return CompareNoCase(ViewOf(key), identifier) == 0 ? String() : String(ViewOf(key));
}

// The properties "<side>Table", "<side>KeyColumns" and "<side>Columns".
void DescribeTable(const String& side, ITable* table, ITable* matched, const char16_t* fields,
                   const char16_t* key, IPropertySet* properties) {
  // A side without a table of its own is the matched table, so the key is checked against that
  // one.
  if (!table) table = matched;
  const String key_field = CheckKeyField(table, key);
  BString name;
  // The name stays empty when the side is the matched table itself. Only another table is stored
  // by name, and it has to be a dataset to have one.
  if (!IsSameObject(table, matched)) {
    const auto dataset = QueryFor<IDataset>(table);
    if (!dataset) throw StatusError{E_NOINTERFACE};
    Check(dataset->GetName(name.Out()));
  }
  Check(properties->SetProperty((side + u"Table").c_str(), Variant(name.View())));
  Check(properties->SetProperty((side + u"KeyColumns").c_str(), Variant(key_field)));
  const String columns = side + u"Columns";
  // An empty list is written as an empty text and not skipped. The properties start as a copy of
  // the locator's current ones, so a list from an earlier attachment would otherwise remain.
  Check(ViewOf(fields).empty() ? properties->SetProperty(columns.c_str(), Variant(u""))
                               : ParseDelimitedToSafeArray(properties, columns.c_str(), fields));
}

// The properties as they are stored with the table: the locator's place as seen from there, and no
// secret that others could read.
ComPtr<IPropertySet> ToStoredProperties(IPropertySet* properties, ITable* table) {
  // Works on a copy: the changed place and the encrypted secrets go to the table's metadata, while
  // the caller's set keeps its own.
  ComPtr<IPropertySet> stored;
  Check(CopyPropertySet(properties, stored.Out()));
  String folder;
  Check(CreateNameObject(table, &folder));
  Variant place;
  // When the place is missing or cannot be expressed from the folder, the copy keeps what it had,
  // and the attachment goes on.
  if (stored->GetProperty(u"LocatorWorkspaceString", place.Out()) == S_OK &&
      Succeeded(ReopenWorkspaceFromVariant(/*relative_to_base=*/true, folder, &place))) {
    Check(stored->SetProperty(u"LocatorWorkspaceString", place));
  }
  Check(EncryptSecrets(stored.Get()));
  return stored;
}

// Whether the property is copied. The name, category and description are written separately.
bool IsStoredWithTable(std::u16string_view name) {
  for (const char16_t* other : {u"Name", u"Category", u"Description", u"DefaultPath"}) {
    if (CompareNoCase(name, other) == 0) return false;
  }
  // Names with a colon are left out, such as the "RdSQL::<name>" variants, which matter when a
  // locator is built.
  return name.find(u':') == name.npos;
}

void WriteRematchMetadata(ITable* table, ILocator* locator, IPropertySet* properties) {
  // A table that keeps no metadata is no error: the locator is attached all the same, only without
  // this record.
  const auto store = QueryFor<IMetadata>(table);
  if (!store) return;
  BString name, category, description;
  ComPtr<IPropertySet> metadata;
  PropertySetIterator all;
  Check(locator->GetName(name.Out()));
  Check(locator->GetCategory(category.Out()));
  Check(locator->GetDescription(description.Out()));
  Check(all.Load(ToStoredProperties(properties, table).Get()));
  Check(store->GetMetadata(metadata.Out()));

  // Clearing comes before writing because arrays are stored as numbered elements. If an old
  // property had three texts and the new one has two, the third element would stay behind and be
  // read as part of the new value.
  RematchSection section(metadata.Get());
  section.Clear();
  section.PutText(u"Name", name);
  section.PutText(u"Category", category);
  section.PutText(u"Description", description);
  for (size_t i = 0; i < all.Names().size(); ++i) {
    const std::u16string_view property = ViewOf(all.Names()[i]);
    if (IsStoredWithTable(property)) section.PutTexts(property, all.Values()[i]);
  }
  // Until here the section has changed only the property set in memory. This call hands it back to
  // the table, so a failure while writing the elements never reaches it.
  Check(store->PutMetadata(metadata.Get()));
}

// Null when the locator lies nowhere.
ComPtr<IName> WorkspaceNameOf(ILocator* locator) {
  // A locator without the dataset interface, or one whose name cannot be had, gives null as well.
  // IsFromHere takes that as being from here, and AttachLocator gives such a locator a workspace
  // name.
  const auto dataset = QueryFor<ILocatorDataset>(locator);
  ComPtr<ILocatorName> name;
  ComPtr<ILocatorWorkspaceName> workspace;
  if (dataset && Succeeded(dataset->GetLocatorName(name.Out()))) {
    name->GetWorkspaceName(workspace.Out());
  }
  return workspace.As<IName>();
}

// The text of the workspace's name in a locator that a table remembers.
constexpr char16_t kRemembered[] = u"Remembered by a table";

}  // namespace

// Leaves its mark in the workspace name, where IsFromHere looks for it. A locator without such a
// name stays unmarked.
void LocWks::MarkRemembered(ILocator* locator) {
  if (const auto place = WorkspaceNameOf(locator)) Check(place->PutNameString(kRemembered));
}

// The cheap answers come first: no place means from here, the mark of MarkRemembered means not
// from here. Only then is the workspace opened, and one that cannot be opened counts as another.
bool LocWks::IsFromHere(ILocator* locator) {
  const auto place = WorkspaceNameOf(locator);
  ComPtr<ILocatorWorkspace> workspace;
  ComPtr<ILocatorName> found;
  BString text, name;
  if (!place) return true;
  if (Succeeded(place->GetNameString(text.Out())) && text == kRemembered) return false;
  if (Failed(OpenName(place.Get(), workspace.Out()))) return false;
  Check(locator->GetName(name.Out()));
  // The default workspace has locators of two folders: that of this one counts.
  const auto folder_in = [&](ILocatorWorkspace* files) {
    // Takes the folder in which the workspace finds the index of this locator. What is compared is
    // the identity that GetFileIdentity gives, not the text of the path, so the spelling of a path
    // does not decide.
    String folder;
    GetFileIdentity(FileSystemPath(FindIndex(files, name.Str())).GetPath(true), &folder);
    return folder;
  };
  // The order matters: the lookup by name shows that the workspace still has the locator before
  // the folders of both are worked out. The same name in another folder gives false.
  return workspace.As<ILocatorWorkspaceImpl>() &&
         Succeeded(workspace->GetLocatorName(name.c_str(), found.Out())) &&
         folder_in(workspace.Get()) == folder_in(this);
}

// With null for both tables, the input and the output side both describe the matched table.
HRESULT LocWks::AttachLocatorSimple(ILocator* locator, ITable* table, const char16_t* input_fields,
                                    const char16_t* output_fields) {
  return AttachLocator(locator, table, nullptr, input_fields, nullptr, nullptr, output_fields,
                       nullptr);
}

HRESULT LocWks::AttachLocator(ILocator* locator, ITable* table, ITable* input,
                              const char16_t* input_fields, const char16_t* input_key,
                              ITable* output, const char16_t* output_fields,
                              const char16_t* output_key) {
  // The two side tables may be null, since DescribeTable falls back to the matched table. The
  // field lists may be empty but not null.
  if (!locator || !table || !input_fields || !output_fields) return Refused(E_INVALIDARG);
  return Run([&] {
    const auto stored = QueryFor<ILocatorImpl>(locator);
    ComPtr<IPropertySet> current, properties;
    // A locator that gives no properties is refused before anything is changed.
    if (!stored || Failed(stored->GetProperties(current.Out())) || !current) return E_INVALIDARG;
    ComPtr<ILocatorWorkspace> workspace;
    BString name;
    if (const auto dataset = QueryFor<ILocatorDataset>(locator)) {
      dataset->GetLocatorWorkspace(workspace.Out());
    }
    Check(locator->GetName(name.Out()));
    // Has to be made before the first write. It stays in scope until the lambda ends and so covers
    // both the locator's new properties and the table's metadata.
    const AsPrivateAs original({FindLocatorFile(workspace.Get(), name.Str())});
    // Both sides are described in a copy. When one of them throws, for example because a table has
    // no identifier field, the locator still has its former properties.
    Check(CopyPropertySet(current.Get(), properties.Out()));
    DescribeTable(u"In", input, table, input_fields, input_key, properties.Get());
    DescribeTable(u"Out", output, table, output_fields, output_key, properties.Get());
    Check(stored->SetProperties(properties.Get()));
    // One of another workspace stays there: else it would no longer find its index.
    if (!WorkspaceNameOf(locator)) AttachWorkspaceName(this, locator);
    // Comes last, so the table records only what the locator has accepted. A failure here is
    // reported although the locator already has the new properties.
    WriteRematchMetadata(table, locator, properties.Get());
    return S_OK;
  });
}

}  // namespace Vrel
