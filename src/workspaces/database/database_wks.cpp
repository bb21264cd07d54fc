/*
 * Holds what the locator workspaces over databases share: listing index tables, testing and
 * claiming names, and removing what belongs to a deleted locator. The locators themselves come
 * from ReadEntries, which a derived class supplies, and each entry decides through GetSafeName how
 * its name is stored. Exists and ClaimName both put a proposed name into that form with
 * GetNewSafeName, so that they judge the same name.
 */
#include "workspaces/database/database_wks.h"

#include "module/com/enum_string.h"
#include "module/workspaces/workspace_description.h"
#include "platform/data/metadata.h"
#include "platform/data/names.h"
#include "platform/data/tables.h"
#include "storage/locator/table_storage.h"
#include "workspaces/names/locator_workspace_name.h"

namespace Vrel {

namespace {

constexpr uint32_t kNotInDatabasesMessage = 1200;

}  // namespace

String DescribeDatabase(ILocatorWorkspace* workspace) {
  ComPtr<ILocatorWorkspaceName> locators;
  ComPtr<IWorkspaceName> name;
  String text;
  Check(workspace->GetLocatorWorkspaceName(locators.Out()));
  Check(locators->GetWorkspaceName(name.Out()));
  // A call that succeeds without giving a name is treated as a failure, since there would be
  // nothing to describe.
  if (!name) throw StatusError{E_FAIL};
  Check(GetWorkspaceDescription(name.Get(), {}, &text));
  return text;
}

HRESULT DatabaseWks::GetDatabaseWorkspace(IWorkspace** out) {
  return out ? workspace_.CopyTo(out) : E_POINTER;
}

HRESULT DatabaseWks::GetLocatorWorkspaceName(ILocatorWorkspaceName** out) {
  return GuardOut(out, [&] {
    const auto dataset = workspace_.As<IDataset>();
    if (!dataset) throw StatusError{E_NOINTERFACE};
    ComPtr<IName> full_name;
    Check(dataset->GetFullName(full_name.Out()));
    auto name = MakeObject<LocatorWorkspaceName>();
    Check(name->SetWorkspaceName(full_name.As<IWorkspaceName>().Get()));
    *out = name.Detach();
  });
}

StringArray DatabaseWks::ListIndexTables() {
  StringArray tables;
  // Styles and locators of other categories are left out here, unlike in Exists, which looks at
  // everything.
  for (const Entry& entry : ReadEntries(kLocators, u"Address")) {
    BString table;
    Check(GetIndexTableName(entry->GetSafeName(entry->GetName()).c_str(), table.Out()));
    tables.push_back(table.Str());
  }
  return tables;
}

HRESULT DatabaseWks::GetIndexTableNames(IEnumBSTR** out) {
  return GuardOut(out, [&] {
    StringArray tables = ListIndexTables();
    // Without tables no enumerator is made and the call still succeeds, so callers must be ready
    // for S_OK without one.
    if (!tables.empty()) *out = MakeObject<EnumString>(std::move(tables)).Detach();
  });
}

LocWks::Entries DatabaseWks::ListEntries(int32_t kind, std::u16string_view category,
                                         bool with_properties) {
  return with_properties ? ReadEntries(kind, category) : Entries();
}

LocWks::Entry DatabaseWks::FindEntry(int32_t, const String&) {
  Fail(kLocatorNotFound, kNotInDatabasesMessage);
}

// Uses an entry that is never stored, only to apply the derived class's naming rule. The owner is
// set first because GetSafeName may include it: for the user "ann", "Streets" becomes
// "ann.Streets" in DatabaseLocatorWorkspace.
String DatabaseWks::GetNewSafeName(const String& qualified_name) {
  const Entry added = NewEntry();
  String owner, name;
  SplitQualifiedName(qualified_name, &owner, &name);
  added->SetOwner(owner.empty() ? GetOwnerName() : owner);
  return added->GetSafeName(name);
}

bool DatabaseWks::Exists(const String& qualified_name, const LocInfoBase*) {
  const String safe_name = GetNewSafeName(qualified_name);
  // Covers both kinds and every category, because a style or a locator of another category can
  // occupy the name as well. Case is ignored in the comparison.
  for (const Entry& entry : ReadEntries(kBoth, {})) {
    if (CompareNoCase(entry->GetSafeName(entry->GetName()), safe_name) == 0) return true;
  }
  return false;
}

std::unique_ptr<PathClaim> DatabaseWks::ClaimName(const String& qualified_name) {
  BString file;
  // A database without a file path has no place for the claim, so the result is null and not an
  // error.
  if (Failed(workspace_->GetPathName(file.Out())) || file.IsEmpty()) return nullptr;
  String name = GetNewSafeName(qualified_name);
  // Names that differ only in case must meet at the same file, as they do in Exists. For
  // "city.mdb" and "Streets" with no owner in its safe name, the file is
  // "city.mdb-streets.adding".
  MakeLower(&name);
  auto claim = std::make_unique<PathClaim>();
  // A sharing error means that the file is already held, which is reported as an existing name.
  // LastError has to be read directly after Take, before another call can change it.
  if (!claim->Take(file.Str() + u"-" + name + u".adding") && LastError() == kErrorSharing) {
    FailForExisting();
  }
  return claim;
}

// Never reached, since FindEntry always throws.
void DatabaseWks::RenameEntry(LocInfoBase*, const String&) { throw StatusError{E_NOTIMPL}; }

void DatabaseWks::DeleteDependents(const String& qualified_name) {
  String name = qualified_name;
  // Called only for its effect on name, which it may rewrite into the form the metadata is stored
  // under. The workspace it returns is not needed.
  GetMetadataWorkspace(&name);
  // Where metadata lives in the index table, it goes when that table is deleted below.
  if (!UsesIndexTableForMetadata(workspace_.Get())) {
    Check(GdbCoreUtil::DeleteUserMetadata(workspace_.Get(), name.c_str(),
                                          IWorkspaceMetadata::kLocator));
  }
  BString table_name;
  ComPtr<ITable> table;
  const auto tables = workspace_.As<ITableStore>();
  Check(GetIndexTableNameForLocator(qualified_name.c_str(), table_name.Out()));
  // A table that does not open, or that is not a storage table, is left alone, so an unrelated
  // table that happens to have this name is not deleted.
  if (tables && Succeeded(tables->OpenTable(table_name.c_str(), table.Out())) &&
      LE::IsStorageTable(table.Get())) {
    Check(table.As<IDataset>()->Delete());
  }
}

}  // namespace Vrel
