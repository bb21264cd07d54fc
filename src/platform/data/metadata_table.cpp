/*
 * Keeps metadata as XML text in the table vrel_metadata, one row for each pair of dataset type and
 * name. The first write creates the table; reading, deleting and renaming ask HasTable first and
 * do nothing without it. Names pass through Key before they reach SQL.
 */
#include "platform/data/metadata_table.h"

#include "platform/core/create.h"
#include "platform/core/values.h"

namespace Vrel {

namespace {

bool HasTable(Store& store) {
  return store.Prepare("SELECT 1 FROM main.sqlite_schema WHERE name = 'vrel_metadata'").Step();
}

// "Roads" and "ROADS" both become "ROADS", so the primary key takes them for one row.
String Key(std::u16string_view name) {
  String upper(name);
  MakeUpper(&upper);
  return upper;
}

}  // namespace

ComPtr<IPropertySet> ReadStoredMetadata(Store& store, int32_t type, std::u16string_view name) {
  if (!HasTable(store)) return nullptr;
  Statement find = store.Prepare(
      "SELECT document FROM vrel_metadata WHERE dataset_type = ?1 AND name = ?2", type, Key(name));
  if (!find.Step()) return nullptr;
  auto metadata = CreateObject<IXmlPropertySetText>(kXmlPropertySetClass);
  if (!metadata) throw std::bad_alloc();
  Check(metadata->LoadText(ToWide(find.Text(0)).c_str()));
  return metadata.As<IPropertySet>();
}

void WriteStoredMetadata(Store& store, int32_t type, std::u16string_view name,
                         IPropertySet* metadata) {
  // Asked before any SQL runs, so that a refused set leaves no empty table behind.
  ComPtr<IXmlPropertySetText> source = QueryFor<IXmlPropertySetText>(metadata);
  if (!source) throw StatusError{E_INVALIDARG};
  BString text;
  Check(source->GetText(nullptr, text.Out()));
  store.Run(
      "CREATE TABLE IF NOT EXISTS vrel_metadata (dataset_type INTEGER NOT NULL, name TEXT NOT NULL,"
      " document TEXT NOT NULL, PRIMARY KEY (dataset_type, name))");
  store.Run("INSERT OR REPLACE INTO vrel_metadata VALUES (?1, ?2, ?3)", type, Key(name),
            text.View());
}

void DeleteStoredMetadata(Store& store, int32_t type, std::u16string_view name) {
  if (!HasTable(store)) return;
  store.Run("DELETE FROM vrel_metadata WHERE dataset_type = ?1 AND name = ?2", type, Key(name));
}

void RenameStoredMetadata(Store& store, int32_t type, std::u16string_view old_name,
                          std::u16string_view new_name) {
  if (!HasTable(store)) return;
  // With rows A and B, renaming A to B removes the old row B and keeps the document of A. Without
  // a row A nothing matches, and B stays.
  store.Run("UPDATE OR REPLACE vrel_metadata SET name = ?3 WHERE dataset_type = ?1 AND name = ?2",
            type, Key(old_name), Key(new_name));
}

}  // namespace Vrel
