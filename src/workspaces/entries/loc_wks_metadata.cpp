// Metadata of stored locators. The framework's workspace keeps the documents.
#include "interfaces/locators/locator_metadata.h"
#include "module/com/enum_string.h"
#include "module/values/texts.h"
#include "module/workspaces/metadata.h"
#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/data/metadata.h"
#include "platform/data/workspace.h"
#include "platform/xml/xml.h"
#include "workspaces/entries/loc_wks.h"

namespace Vrel {

// Where the metadata of one locator lies: the workspace, the kind of item and the name to ask for
// there. It starts as a locator's own item, and FindMetadata turns it into a table's when the
// index table carries the document.
struct LocWks::MetadataPlace {
  ComPtr<IWorkspace> workspace;
  int32_t type = IWorkspaceMetadata::kLocator;
  String name;
};

// The interface alone is not enough: the workspace must also give a store. A call that succeeds
// with null counts as no.
bool LocWks::UsesIndexTableForMetadata(IWorkspace* workspace) {
  ComPtr<IIndexTableMetadata> with_tables = QueryFor<IIndexTableMetadata>(workspace);
  ComPtr<IUnknown> store;
  return with_tables && Succeeded(with_tables->GetIndexTableStore(store.Out())) && store;
}

// The parameter is a way to change the name along with the workspace. Here the name stays as it
// is.
ComPtr<IWorkspace> LocWks::GetMetadataWorkspace(String*) { return GetWorkspace(); }

// The name is set before GetMetadataWorkspace is called, since that call receives a pointer to it.
// The name of the index table is then derived from the result, not from the argument.
LocWks::MetadataPlace LocWks::FindMetadata(const String& name) {
  MetadataPlace place;
  place.name = name;
  place.workspace = GetMetadataWorkspace(&place.name);
  if (UsesIndexTableForMetadata(place.workspace.Get())) {
    BString table;
    Check(GetIndexTableNameForLocator(place.name.c_str(), table.Out()));
    place.name = table.Str();
    place.type = IWorkspaceMetadata::kTable;
  }
  return place;
}

// A locator without metadata is no error here: kNoMetadata passes, and other failures throw. The
// result is null when the workspace has no metadata interface, because GetMetadata then succeeds
// without giving a document.
ComPtr<IPropertySet> LocWks::ReadMetadata(const String& name) {
  ComPtr<IPropertySet> metadata;
  const HRESULT hr = GetMetadata(name.c_str(), metadata.Out());
  if (hr != kNoMetadata) Check(hr);
  return metadata;
}

// Does nothing when the workspace has no metadata interface, so callers cannot conclude from
// success that something was stored.
void LocWks::StoreMetadata(const String& name, IPropertySet* metadata) {
  const MetadataPlace place = FindMetadata(name);
  ComPtr<IWorkspaceMetadata> store = place.workspace.As<IWorkspaceMetadata>();
  if (store) Check(store->StoreMetadata(place.type, place.name.c_str(), metadata));
}

// The object is checked first: one that cannot write metadata throws even when there is none to
// update. With null metadata nothing is created or stored.
void LocWks::UpdateMetadata(const String& name, const ComPtr<IPropertySet>& metadata,
                            IUnknown* object, bool with_reference_data) {
  ComPtr<ILocatorMetadata> writer = QueryFor<ILocatorMetadata>(object);
  if (!writer) throw StatusError{E_NOINTERFACE};
  if (!metadata) return;
  ComPtr<IPropertySet> updated;
  Check(writer->UpdateMetadata(metadata.Get(), ToVariantBool(with_reference_data), updated.Out()));
  StoreMetadata(name, updated.Get());
}

HRESULT LocWks::SynchronizeMetadata(const char16_t* name) {
  if (!name) return Refused(E_INVALIDARG);
  return Run([&] {
    // The claim stays in scope while the document is read, updated and stored, so these steps form
    // one change. Unlike the end of a rebuild, this passes false and leaves the reference data
    // out.
    const ClaimedEntry claimed = ClaimEntry(LocInfoBase::kAnyType, name);
    UpdateMetadata(name, ReadMetadata(name), claimed.entry->Open().Get(), false);
  });
}

// What only describes a locator to people goes into its definition, when it has one.
HRESULT LocWks::PutMetadata(const char16_t* name, IPropertySet* metadata) {
  if (!name || !metadata) return Refused(E_INVALIDARG);
  return Guard([&] {
    ComPtr<IXMLDOMNode> definition;
    // Metadata that brings its own definition replaces the stored document as a whole.
    if (Succeeded(LocatorMetadata::GetDocumentElement(metadata, definition.Out()))) {
      return StoreMetadata(name, metadata);
    }
    // Otherwise the stored definition must survive. The new descriptions are written into its
    // node, which belongs to the stored document, and that document is saved in place of the
    // argument. Without a stored definition there is nothing to keep, and the argument is saved.
    const ComPtr<IPropertySet> stored = ReadMetadata(name);
    const bool has_definition =
        Succeeded(LocatorMetadata::GetDocumentElement(stored.Get(), definition.Out()));
    if (has_definition) Check(LocatorMetadata::Write(metadata, definition.Get()));
    StoreMetadata(name, has_definition ? stored.Get() : metadata);
  });
}

// A failure comes with an empty document, for callers that go on.
HRESULT LocWks::GetMetadata(const char16_t* name, IPropertySet** out) {
  if (!name) return Refused(E_INVALIDARG);
  return GuardOut(out, [&] {
    const MetadataPlace place = FindMetadata(name);
    ComPtr<IWorkspaceMetadata> store = place.workspace.As<IWorkspaceMetadata>();
    if (!store) return S_OK;
    const HRESULT hr = store->ReadMetadata(place.type, place.name.c_str(), out);
    if (Failed(hr)) *out = CreateObject<IPropertySet>(kXmlPropertySetClass).Detach();
    return hr;
  });
}

HRESULT LocWks::GetMetadataFlag(const char16_t* name, VARIANT_BOOL* can_edit) {
  if (!name) return Refused(E_INVALIDARG);
  return GuardOut(can_edit, [&] {
    // Asks about the same place from which metadata is read, so where index tables carry the
    // documents, the flag of the table decides.
    const MetadataPlace place = FindMetadata(name);
    ComPtr<IWorkspaceMetadataFlag> store = place.workspace.As<IWorkspaceMetadataFlag>();
    return store ? store->CanEditMetadata(place.type, place.name.c_str(), can_edit) : S_OK;
  });
}

// ---- Names of index tables ---------------------------------------------------------------------

HRESULT LocWks::GetIndexTableNames(IEnumBSTR** out) {
  if (!out) return Refused(E_POINTER);
  *out = nullptr;
  // Success comes with a null list, so a caller has to test the pointer before walking it.
  return S_OK;
}

HRESULT LocWks::GetIndexTableName(const char16_t* name, BSTR* out) {
  if (!out) return Refused(E_POINTER);
  return HandOut(String(ViewOf(name)) + u"_lox", out);
}

HRESULT LocWks::GetIndexTableNameForLocator(const char16_t* name, BSTR* out) {
  if (!name) return Refused(E_INVALIDARG);
  return GuardOut(out, [&] {
    ComPtr<ISqlSyntax> syntax = GetWorkspace().As<ISqlSyntax>();
    // Without SQL syntax the name has no parts, and all of it is made valid: "Streets" becomes
    // "Streets_lox" if MakeValidName leaves it alone.
    if (!syntax) return GetIndexTableName(MakeValidName(name).c_str(), out);
    BString database, owner, table, qualified;
    // Only the table part is made valid. Treating the qualified name as one text could change the
    // separators between database, owner and table.
    Check(syntax->SplitTableName(name, database.Out(), owner.Out(), table.Out()));
    Check(syntax->QualifyTableName(database.c_str(), owner.c_str(), MakeValidName(table).c_str(),
                                   qualified.Out()));
    return GetIndexTableName(qualified.c_str(), out);
  });
}

HRESULT LocWks::GetMaxNameLength(int32_t* units) {
  if (!units) return Refused(E_POINTER);
  *units = 256;
  return S_OK;
}

HRESULT LocWks::SplitName(const char16_t* qualified_name, BSTR* owner, BSTR* name) {
  if (!owner || !name) return Refused(E_POINTER);
  *owner = *name = nullptr;
  return Guard([&] {
    String owner_text, name_text;
    SplitQualifiedName(ViewOf(qualified_name), &owner_text, &name_text);
    // Both texts are allocated before either is handed out. If the second allocation throws, the
    // caller still has two nulls and nothing to free.
    BString first(owner_text), second(name_text);
    *owner = first.Detach();
    *name = second.Detach();
  });
}

}  // namespace Vrel
