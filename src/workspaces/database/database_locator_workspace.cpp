/*
 * Keeps locators as records in an enterprise database by way of the QO_ client functions, all of
 * which use the handle in connection_. ReadEntries turns records into entries through Read, and an
 * entry turns itself back into a record through Record before it is created or altered, so the two
 * conversions must stay in step. OpenAttached uses the same reading path for the one locator of a
 * table. Index table names are always qualified, with the connected user standing in for a missing
 * owner.
 */
#include "workspaces/database/database_locator_workspace.h"

#include "interfaces/locators/locator.h"
#include "interfaces/locators/rul_locator.h"
#include "module/values/texts.h"
#include "platform/core/values.h"

namespace Vrel {

namespace {

constexpr HRESULT kNotTheOwner = static_cast<HRESULT>(0x8004020D);
constexpr uint32_t kNotTheOwnerMessage = 1011;
constexpr HRESULT kSeveralLocators = static_cast<HRESULT>(0x80040207),
                  kDamagedLocator = static_cast<HRESULT>(0x80040209);
constexpr uint32_t kDamagedLocatorMessage = 1016, kSeveralLocatorsMessage = 1018;
// Counted in char16_t units. SetName cuts to it and GetMaxNameLength reports it, so callers are
// told the same limit that is applied.
constexpr int32_t kLongestName = 31;

}  // namespace

// ---- The entry ---------------------------------------------------------------------------------

class DatabaseLocatorWorkspace::DatabaseLocInfo final : public LocInfoBase {
 public:
  explicit DatabaseLocInfo(DatabaseLocatorWorkspace* workspace)
      : LocInfoBase(workspace), workspace_(workspace) {}

  void Read(const QO_LocatorInfo& record) {
    SetName(record.name);
    SetOwner(record.owner);
    SetCategory(record.category);
    SetDescription(record.description);
    SetType(record.type);
    GetLocatorInfoProperties(record, Properties().Get());
  }

  // A name of 40 units keeps its first 31; a shorter or empty one passes unchanged. Read comes
  // through here too, so names from records are cut in the same way.
  void SetName(std::u16string_view name) override {
    LocInfoBase::SetName(name.substr(0, kLongestName));
  }
  // Only the name part is made valid; the owner is used as it stands. For owner "ann" and the
  // valid name "Streets" the result is "ann.Streets". The owner must be set before this is called.
  String GetSafeName(const String& name) const override {
    return GetOwner() + u"." + MakeValidName(name);
  }

  void Create() override {
    workspace_->connection_.Check(QO_locator_create(workspace_->connection_.Handle(), Record()));
  }
  void Save() override {
    const auto owners = workspace_->workspace_.As<IOwnerNames>();
    if (!owners) throw StatusError{E_NOINTERFACE};
    VARIANT_BOOL is_owner = VARIANT_FALSE;
    Check(owners->IsConnectedUser(GetOwner().c_str(), &is_owner));
    // Fail throws, so the record of a locator that belongs to another user is never altered.
    if (!is_owner) workspace_->Fail(kNotTheOwner, kNotTheOwnerMessage);
    workspace_->connection_.Check(QO_locator_alter(workspace_->connection_.Handle(), Record()));
  }
  void Delete() override {
    workspace_->connection_.Check(
        QO_locator_deleteW(workspace_->connection_.Handle(), BuildQualifiedLocatorName(*this)));
  }

  ComPtr<ILocatorImpl> Open() override {
    ComPtr<ILocatorImpl> locator = LocInfoBase::Open();
    Check(locator->SetName(GetName().c_str()));
    // Only locators that offer IRulLocatorImpl are given the workspace and the owner. Others are
    // returned with just their name set.
    if (const auto in_database = locator.As<IRulLocatorImpl>()) {
      Check(in_database->SetDatabaseWorkspace(workspace_->workspace_.Get()));
      Check(in_database->SetOwnerName(GetOwner().c_str()));
    }
    return locator;
  }

 protected:
  String GetWorkspaceDescription() const override { return DescribeDatabase(workspace_); }
  String GetDefaultPath() const override { return {}; }
  const char16_t* GetPlatformWord() const override { return u"RUL"; }

 private:
  // The values are matched to the members by position, so their order here must follow the
  // declaration of QO_LocatorInfo. The last three start out empty before the properties are
  // written into the record.
  QO_LocatorInfo Record() {
    QO_LocatorInfo record = {GetName(), GetOwner(), GetCategory(), GetDescription(), GetType(), {},
                             {},        {}};
    SetLocatorInfoProperties(Properties().Get(), &record);
    return record;
  }

  // A plain pointer that holds no reference: an entry may be used only while its workspace is
  // alive.
  DatabaseLocatorWorkspace* const workspace_;
};

// ---- The workspace -----------------------------------------------------------------------------

DatabaseLocatorWorkspace::DatabaseLocatorWorkspace(IWorkspace* workspace) : DatabaseWks(workspace) {
  connection_.SetConnection(workspace);
}

LocWks::Entry DatabaseLocatorWorkspace::NewEntry() {
  return std::make_unique<DatabaseLocInfo>(this);
}

LocWks::Entries DatabaseLocatorWorkspace::ReadEntries(int32_t kind, std::u16string_view category) {
  std::vector<QO_LocatorInfo> records;
  // The whole list is fetched before the first entry is built, and a failure throws, so callers
  // never see a partial list.
  connection_.Check(QO_locator_get_info_listW(connection_.Handle(), kind, category, &records));
  Entries entries;
  for (const QO_LocatorInfo& record : records) {
    auto entry = std::make_unique<DatabaseLocInfo>(this);
    entry->Read(record);
    entries.push_back(std::move(entry));
  }
  return entries;
}

std::vector<QO_LocatorInfo> DatabaseLocatorWorkspace::ListAttached(std::u16string_view table) {
  std::vector<QO_LocatorInfo> records;
  connection_.Check(QO_table_get_locator_list(connection_.Handle(), table, &records));
  return records;
}

ComPtr<ILocator> DatabaseLocatorWorkspace::OpenAttached(std::u16string_view table) {
  const std::vector<QO_LocatorInfo> records = ListAttached(table);
  // The order of the tests matters, since records[0] may be read only once the list is known to
  // hold something. No record gives null, two give kSeveralLocators, and a single one whose type
  // is not kAttached gives kDamagedLocator.
  if (records.empty()) return nullptr;
  if (records.size() > 1) Fail(kSeveralLocators, kSeveralLocatorsMessage);
  if (records[0].type != QO_LocatorInfo::kAttached) Fail(kDamagedLocator, kDamagedLocatorMessage);
  DatabaseLocInfo entry(this);
  entry.Read(records[0]);
  return entry.Open().As<ILocator>();
}

void DatabaseLocatorWorkspace::SplitQualifiedName(std::u16string_view text, String* owner,
                                                  String* name) const {
  // Parsed because the client function returns it, then dropped: callers work with owner and name
  // alone.
  String database;
  connection_.Check(QO_table_parse_qualified_nameW(text, &database, owner, name));
}

String DatabaseLocatorWorkspace::QualifyName(std::u16string_view name) const {
  String database, owner, table;
  connection_.Check(QO_table_parse_qualified_nameW(name, &database, &owner, &table));
  // For the connected user "ann", "Streets" is qualified with "ann", while "bob.Streets" keeps
  // "bob". An empty database part is passed on as it is.
  return QO_table_make_qualified_nameW(database, owner.empty() ? connection_.Handle()->user : owner,
                                       table);
}

HRESULT DatabaseLocatorWorkspace::GetIndexTableName(const char16_t* name, BSTR* out) {
  if (!name) return E_INVALIDARG;
  // The suffix can be added before the name is parsed because the table is the last part:
  // "bob.Streets" becomes "bob.Streets_lox", and its owner is still recognized.
  return GuardOut(out, [&] { return HandOut(QualifyName(String(name) + u"_lox"), out); });
}

HRESULT DatabaseLocatorWorkspace::GetMaxNameLength(int32_t* units) {
  return HandOut(kLongestName, units);
}

// The name is both input and output. DatabaseWks::DeleteDependents relies on this to get the
// qualified form.
ComPtr<IWorkspace> DatabaseLocatorWorkspace::GetMetadataWorkspace(String* name) {
  *name = QualifyName(*name);
  return workspace_;
}

}  // namespace Vrel
