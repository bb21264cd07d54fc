#include "platform/data/metadata_table.h"

#include "platform/core/create.h"
#include "platform/core/values.h"

namespace Vrel {

namespace {

bool HasTable(Store& store) {
  return store.Prepare("SELECT 1 FROM main.sqlite_schema WHERE name = 'vrel_metadata'").Step();
}

std::string Key(std::u16string_view name) {
  String upper(name);
  MakeUpper(&upper);
  return ToUtf8(upper);
}

}  // namespace

ComPtr<IPropertySet> ReadStoredMetadata(Store& store, int32_t type, std::u16string_view name) {
  if (!HasTable(store)) return nullptr;
  const std::string key = Key(name);
  Statement find =
      store.Prepare("SELECT document FROM vrel_metadata WHERE dataset_type = ?1 AND name = ?2");
  find.Bind(1, int64_t{type});
  find.Bind(2, key);
  if (!find.Step()) return nullptr;
  auto metadata = CreateObject<IXmlPropertySetText>(kXmlPropertySetClass);
  if (!metadata) throw StatusError{E_OUTOFMEMORY};
  Check(metadata->LoadText(ToWide(find.Text(0)).c_str()));
  return metadata.As<IPropertySet>();
}

void WriteStoredMetadata(Store& store, int32_t type, std::u16string_view name,
                         IPropertySet* metadata) {
  ComPtr<IXmlPropertySetText> source = QueryFor<IXmlPropertySetText>(metadata);
  if (!source) throw StatusError{E_INVALIDARG};
  BString text;
  Check(source->GetText(nullptr, text.Out()));
  const std::string key = Key(name), document = ToUtf8(text);
  store.Run(
      "CREATE TABLE IF NOT EXISTS vrel_metadata (dataset_type INTEGER NOT NULL, name TEXT NOT NULL,"
      " document TEXT NOT NULL, PRIMARY KEY (dataset_type, name))");
  Statement write = store.Prepare("INSERT OR REPLACE INTO vrel_metadata VALUES (?1, ?2, ?3)");
  write.Bind(1, int64_t{type});
  write.Bind(2, key);
  write.Bind(3, document);
  write.Run();
}

void DeleteStoredMetadata(Store& store, int32_t type, std::u16string_view name) {
  if (!HasTable(store)) return;
  const std::string key = Key(name);
  Statement forget =
      store.Prepare("DELETE FROM vrel_metadata WHERE dataset_type = ?1 AND name = ?2");
  forget.Bind(1, int64_t{type});
  forget.Bind(2, key);
  forget.Run();
}

void RenameStoredMetadata(Store& store, int32_t type, std::u16string_view old_name,
                          std::u16string_view new_name) {
  if (!HasTable(store)) return;
  const std::string old_key = Key(old_name), new_key = Key(new_name);
  Statement rename = store.Prepare(
      "UPDATE OR REPLACE vrel_metadata SET name = ?3 WHERE dataset_type = ?1 AND name = ?2");
  rename.Bind(1, int64_t{type});
  rename.Bind(2, old_key);
  rename.Bind(3, new_key);
  rename.Run();
}

}  // namespace Vrel
