/*
 * Opens folders and GeoPackage files as workspaces and serves their tables, metadata, names and
 * edit sessions. A factory turns a path or a property set into a call of CWorkspace::Open, which
 * settles path and user, opens the store and looks for a living workspace that matches before it
 * makes one. Table calls get their store from StoreOf, which in a folder picks or makes the file
 * named after the table; they work under a StoreLock and write inside a WriteScope that has to be
 * committed. Metadata take the same way, except those of a folder's locators, which are XML files.
 * Helpers report failure by throwing StatusError, so interface methods run them inside Guard or
 * GuardOut to give an HRESULT.
 */
#include "platform/data/workspace.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <optional>

#include "platform/com/class_table.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/core/path.h"
#include "platform/data/metadata_table.h"
#include "platform/data/stored_workspace.h"
#include "platform/system/files.h"
#include "platform/system/privacy.h"
#include "platform/system/process.h"
#include "platform/system/temp_folder_path.h"
#include "platform/xml/xml.h"

namespace Vrel {

namespace {

// The property that holds the path. ReadConnection rewrites it when it is relative, and
// OpenFromPath sets it from a plain path.
constexpr const char16_t* kDatabase = u"DATABASE";
// In a folder, table "roads" lies in "roads.gpkg": StoreOf appends this to the table's name.
constexpr const char16_t* kExtension = u".gpkg";

// `opening` is held from the search in `living` to the Add that follows it. The list does not keep
// workspaces alive; each leaves it in its destructor.
struct OpenWorkspaces {
  std::mutex opening;
  LiveObjects<CWorkspace> living;
};
// The first call makes the object, and C++ lets just one thread do so, which is why callers need
// no lock to get here.
OpenWorkspaces& Workspaces() {
  static auto* workspaces = new OpenWorkspaces;  // outlives every static object that holds one
  return *workspaces;
}

// A property that is absent and one that is empty both give an empty text, so callers test for
// empty alone.
String TextOf(IPropertySet* properties, const char16_t* name) {
  Variant value;
  return properties->GetProperty(name, value.Out()) == S_OK ? ToText(value) : String();
}

// The connection that a file of KEY=VALUE lines describes. A relative DATABASE begins at the file.
ComPtr<IPropertySet> ReadConnection(const FileSystemPath& file, NamedBy* by) {
  ComPtr<IPropertySet> properties;
  Check(ReadConnectionFile(file.c_str(), properties.Out(), by));
  String path = TextOf(properties.Get(), kDatabase);
  // Nothing to complete. Open finds the path empty afterwards and fails there.
  if (path.empty()) return properties;
  // DATABASE=town.gpkg in /data/a.rul becomes /data/town.gpkg. It is written back into the set
  // because Open reads the path from there and the workspace keeps the set for its name.
  if (!FileSystemPath(path).IsAbsolute()) path = JoinPath(file.GetPath(false), path);
  Check(properties->SetProperty(kDatabase, Variant(path)));
  return properties;
}

}  // namespace

// ---- Opening -----------------------------------------------------------------------------------

ComPtr<CWorkspace> CWorkspace::Open(const GUID& factory, WorkspaceType type,
                                    IPropertySet* properties) {
  if (!properties) throw StatusError{E_INVALIDARG};
  // The workspace keeps this set for GetWorkspaceName, hence a copy: the caller may go on changing
  // its own.
  ComPtr<IPropertySet> kept;
  Check(CopyPropertySet(properties, kept.Out()));
  FileSystemPath path(TextOf(kept.Get(), kDatabase));
  // Filled just for a connection file. It is declared out here because it has to be in force still
  // when the search below compares with OnBehalfOf::Current().
  std::optional<OnBehalfOf> by;
  if (type == kEnterpriseDatabase && CompareNoCase(path.GetExtension(), u".rul") == 0) {
    NamedBy namer;
    // The file's properties replace the caller's altogether: a USER passed beside the path of a
    // ".rul" file has no effect.
    kept = ReadConnection(path, &namer);
    by.emplace(std::move(namer));
    path = FileSystemPath(TextOf(kept.Get(), kDatabase));
  }
  // Catches a missing DATABASE from the caller as well as one from the connection file, since
  // `path` has been read anew by now.
  if (path.IsEmpty()) throw StatusError{E_FAIL};
  path.MakeAbsolute();
  if (path.GetName().empty()) path = FileSystemPath(path.GetPath(false));  // "/data/" is "/data"
  String user;
  if (type == kEnterpriseDatabase) {
    // The other types leave the user empty, which also leaves that part of the key empty.
    user = TextOf(kept.Get(), u"USER");
    if (user.empty()) user = GetUserName();
  }

  std::string native = NativePath(path.Text());
  // Factory and user are part of the key, so one file opened through two factories gives two
  // workspaces. The place is told by the store for a file, which relies on Store::Open giving the
  // same store for the same file. A folder has no store, so its FileKey is appended instead.
  std::string key = ToUtf8(GuidToText(factory)) + ToUtf8(user) + ":";
  std::shared_ptr<Store> store;
  if (type != kFolderWorkspace) {
    store = Store::Open(native);
  } else if (FolderExists(path.Text())) {
    key += Store::FileKey(native);
  } else {
    throw StatusError{E_FAIL};
  }
  // Covers search and Add together: with a gap between them two threads could both find nothing
  // and make two objects for one place. The store is opened before, so a slow file does not hold
  // up other opens.
  std::lock_guard guard(Workspaces().opening);
  auto is_it = [&](const CWorkspace& workspace) {
    return workspace.key_ == key && workspace.store_ == store &&
           workspace.file_ == OnBehalfOf::Current();
  };
  if (ComPtr<CWorkspace> known = Workspaces().living.Find(is_it)) return known;
  auto workspace =
      ComPtr<CWorkspace>::Attach(new CWorkspace(factory, type, path.Text(), std::move(user),
                                                std::move(key), std::move(kept), std::move(store)));
  Workspaces().living.Add(workspace.Get());
  return workspace;
}

CWorkspace::CWorkspace(const GUID& factory, WorkspaceType type, String path, String user,
                       std::string key, ComPtr<IPropertySet> properties,
                       std::shared_ptr<Store> store)
    : factory_(factory),
      path_(std::move(path)),
      key_(std::move(key)),
      properties_(std::move(properties)),
      store_(std::move(store)) {
  CountToZero();
  owner_.type = type;
  // A copy here and a move below: in the other order owner_ would get an empty user.
  owner_.user = user;
  // A plain pointer, null for a folder. The shared store_ keeps it valid as long as the workspace
  // lives.
  client_.store = store_.get();
  client_.user = std::move(user);
}

// Without this the list would hold a pointer to freed memory, and the next Open would read it.
CWorkspace::~CWorkspace() { Workspaces().living.Remove(this); }

// Answers the interfaces that depend on the kind: edit sessions need a store, which folders lack,
// and the last two need type 2. The casts matter, because the void* has to point at the very base
// that implements the interface, and each base has its own address.
void* CWorkspace::QueryMore(const GUID& iid) {
  if (store_ && iid == IEditSession::kIid) return static_cast<IEditSession*>(this);
  if (owner_.type != kEnterpriseDatabase) return nullptr;
  if (iid == IOwnerNames::kIid) return static_cast<IOwnerNames*>(this);
  return iid == IClientConnection::kIid ? static_cast<IClientConnection*>(this) : nullptr;
}

// A table asks the store it lies in, a file workspace its own store, and a folder, having none,
// itself. Null and datasets of other classes fail both casts and get the namer in force at the
// moment.
NamedBy NamerOf(IDataset* dataset) {
  if (const auto* table = dynamic_cast<CTable*>(dataset)) return table->store().GetNamer();
  const auto* const workspace = dynamic_cast<CWorkspace*>(dataset);
  if (!workspace) return OnBehalfOf::Current();
  return workspace->store_ ? workspace->store_->GetNamer() : workspace->Namer();
}

// ---- Workspace and dataset ---------------------------------------------------------------------

HRESULT CWorkspace::GetWorkspaceName(IWorkspaceName** out) {
  return GuardOut(out, [&] {
    // Puts the workspace's own namer in force until the lambda ends, in place of the caller's.
    const OnBehalfOf by(Namer());
    auto name = CreateObject<IWorkspaceNameInit>(kWorkspaceNameClass);
    auto factory = CreateObject<IWorkspaceFactory>(factory_);
    if (!name || !factory) return E_FAIL;
    Check(name->Init(path_.c_str(), properties_.Get(), factory.Get()));
    return name->QueryInterface(IWorkspaceName::kIid, reinterpret_cast<void**>(out));
  });
}

HRESULT CWorkspace::GetType(int32_t* out) { return HandOut<int32_t>(owner_.type, out); }

HRESULT CWorkspace::GetName(BSTR* out) {
  return Guard([&] { return HandOut(FileSystemPath(path_).GetBaseName(), out); });
}

HRESULT CWorkspace::GetFullName(IName** out) {
  if (!out) return Refused(E_POINTER);
  ComPtr<IWorkspaceName> name;
  // The assignment below runs after a failure too, so *out does not keep an old value.
  HRESULT hr = GetWorkspaceName(name.Out());
  *out = name.As<IName>().Detach();
  return hr;
}

HRESULT CWorkspace::GetWorkspace(IWorkspace** out) { return ComPtr<IWorkspace>(this).CopyTo(out); }

HRESULT CWorkspace::Clone(IUnknown** out) {
  return GuardOut(out, [] { return E_NOTIMPL; });
}

HRESULT CWorkspace::IsEqual(IUnknown* other, VARIANT_BOOL* out) {
  // Compares COM identity, not paths. That suffices because Open gives one object for the same
  // factory, user, place and namer.
  return HandOut(IsSameObject(Identity(), other), out);
}

// ---- Tables ------------------------------------------------------------------------------------

namespace {

HRESULT FailForMissingTable(const String& table, const String& file) {
  return FailWith(kTableNotFound, u"There is no table %s in %s.", table, file);
}

}  // namespace

// The file that holds the table: in a folder one of the table's name.
std::shared_ptr<Store> CWorkspace::StoreOf(const String& table, bool make) {
  // One store serves each table of a file workspace, and `make` has no effect there.
  if (store_) return store_;
  const OnBehalfOf by(Namer());
  // The name becomes a file name in this folder, so one that is not plain is refused before a path
  // is built from it.
  if (!FileSystemPath::IsPlainName(table)) throw StatusError{E_INVALIDARG};
  String file = table + kExtension;
  // Table names ignore case but file names may not. When there is no exact match the folder is
  // searched: "ROADS" finds roads.gpkg. Among several that differ in case alone, the last one
  // listed wins. Without a match `file` stays as asked for and names the new file.
  if (!FileExists(JoinPath(path_, file))) {
    std::vector<FolderEntry> entries;
    ListFolder(path_, String(u"*") + kExtension, &entries);
    for (const FolderEntry& entry : entries) {
      if (!entry.is_folder && CompareNoCase(entry.name, file) == 0) file = entry.name;
    }
  }
  String path = JoinPath(path_, file);
  if (!FileExists(path)) {
    if (!make) throw StatusError{FailForMissingTable(table, path)};
    Check(CreateWorkspaceFile(path.c_str()));
  }
  return Store::Open(NativePath(path));
}

// One object for a table as long as somebody holds it: batches compare input and output.
ComPtr<CTable> CWorkspace::TableIn(const std::shared_ptr<Store>& store, const String& name) {
  // Both callers hold the StoreLock of this store, so the table cannot be read while another
  // thread that takes the lock is changing it.
  auto is_it = [&](const CTable& table) {
    return &table.store() == store.get() && CompareNoCase(table.info()->name, name) == 0;
  };
  ComPtr<CTable> known = owner_.tables.Find(is_it);
  TableInfoPtr info = ReadTable(*store, name, known ? known->info() : nullptr);
  if (!info) {
    const char* file = sqlite3_db_filename(store->db(), "main");
    throw StatusError{FailForMissingTable(name, ToWide(file ? file : ""))};
  }
  // Compares pointers, not contents: ReadTable was passed the old description, and the old object
  // stays in use just when that same one comes back. Otherwise a new object takes its place in the
  // list, while holders of the old one keep it.
  if (known && known->info() == info) return known;
  if (known) owner_.tables.Remove(known.Get());  // it describes the table as it was
  auto table = MakeObject<CTable>(store, info, this, &owner_);
  owner_.tables.Add(table.Get());
  return table;
}

ComPtr<CTable> CWorkspace::FindTable(std::u16string_view name) {
  String local = LocalTableName(name, owner_.user);
  // Declared before the lock and therefore destroyed after it: the lock must not outlive its
  // store, and for a folder this may be the last reference.
  std::shared_ptr<Store> store = StoreOf(local, false);
  StoreLock lock(*store);
  return TableIn(store, local);
}

HRESULT CWorkspace::OpenTable(const char16_t* name, ITable** out) {
  return GuardOut(out, [&] { *out = FindTable(ViewOf(name)).Detach(); });
}

HRESULT CWorkspace::CreateTable(const char16_t* name, IFields* fields, const GUID*, const GUID*,
                                const char16_t*, ITable** out) {
  return GuardOut(out, [&] {
    String local = LocalTableName(ViewOf(name), owner_.user);
    // `true` makes the file if a folder has none for this table yet.
    std::shared_ptr<Store> store = StoreOf(local, true);
    StoreLock lock(*store);
    WriteScope write(*store, WriteScope::kSteps);
    CreateStoredTable(*store, local, fields);
    // Comes before TableIn, so the object handed out describes a table that is committed. If
    // CreateStoredTable throws, this line is not reached.
    write.Commit();
    *out = TableIn(store, local).Detach();
  });
}

HRESULT CWorkspace::CreateQuery(IQueryDefinition** out) {
  return GuardOut(out, [&] { *out = NewQueryDefinition(this).Detach(); });
}

// ---- Metadata ----------------------------------------------------------------------------------

// In a folder the document of a locator is its definition. That of a sent locator may be a link to any
// document of the user, who would hand it on with a copy.
String CWorkspace::DefinitionOf(std::u16string_view locator) const {
  constexpr std::u16string_view kDefinition = u".loc.xml";
  if (!FileSystemPath::IsPlainName(locator)) throw StatusError{E_INVALIDARG};
  const String path = JoinPath(path_, String(locator) + String(kDefinition));
  // With an error code canonical does not throw when the file is absent. That case passes the test
  // below: reading then reports no metadata, and storing may create the file.
  std::error_code error;
  const std::filesystem::path target = std::filesystem::canonical(NativePath(path), error);
  const String name = ToWide(target.filename().string());
  // Where the ending begins. "roads.loc.xml" has 13 characters and the ending 8, so the comparison
  // starts at 5. For "a.txt" the min keeps the subtraction from wrapping below zero: it gives 0,
  // and the whole name is compared.
  const size_t end = name.size() - std::min(name.size(), kDefinition.size());
  if (!error && CompareNoCase(std::u16string_view(name).substr(end), kDefinition) != 0) {
    throw StatusError{FailWith(E_ACCESSDENIED, u"%s is a link that leads to no definition.", path)};
  }
  return path;
}

// Runs `body` with the store that holds the metadata, locked, and the name as that store knows it.
// Just tables have their name made local; other types pass it as it is. In a folder there is a
// store for tables alone, so other types get E_NOTIMPL.
template <class Body>
HRESULT CWorkspace::WithMetadata(int32_t type, const char16_t* name, Body&& body) {
  if (ViewOf(name).empty()) return Refused(E_INVALIDARG);
  return Guard([&] {
    const bool is_table = type == kTable;
    if (!store_ && !is_table) return E_NOTIMPL;
    const String local = is_table ? LocalTableName(name, owner_.user) : String(name);
    const std::shared_ptr<Store> store = StoreOf(local, false);
    StoreLock lock(*store);
    return body(*store, local);
  });
}

HRESULT CWorkspace::ReadMetadata(int32_t type, const char16_t* name, IPropertySet** out) {
  return GuardOut(out, [&] {
    // Metadata have two homes: a store, or for a folder's locator its definition file.
    // StoreMetadata and CanEditMetadata make the same choice and have to stay in step with this
    // one.
    if (store_ || type != kLocator) {
      return WithMetadata(type, name, [&](Store& store, const String& local) {
        *out = ReadStoredMetadata(store, type, local).Detach();
        // Finding none is told apart from failing: a null result becomes kNoMetadata.
        return *out ? S_OK : kNoMetadata;
      });
    }
    const OnBehalfOf by(Namer());
    const String definition = DefinitionOf(ViewOf(name));
    if (!FileExists(definition)) return kNoMetadata;
    auto metadata = CreateObject<IXmlPropertySet>(kXmlPropertySetClass);
    if (!metadata) return E_OUTOFMEMORY;
    ComPtr<IXMLDOMDocument> document;
    VARIANT_BOOL loaded = VARIANT_FALSE;
    // The document belongs to `metadata`: loading the file into it is what fills the property set
    // handed out below.
    Check(metadata->GetDocument(document.Out()));
    Check(document->load(definition.c_str(), &loaded));
    // `loaded` is tested besides the HRESULT, since a load that passes Check may still say that it
    // got no document.
    return loaded ? metadata.As<IPropertySet>().CopyTo(out) : E_FAIL;
  });
}

HRESULT CWorkspace::StoreMetadata(int32_t type, const char16_t* name, IPropertySet* metadata) {
  if (store_ || type != kLocator) {
    return WithMetadata(type, name, [&](Store& store, const String& local) {
      // Opened under the lock that WithMetadata holds. A throw while writing skips Commit.
      WriteScope write(store, WriteScope::kSteps);
      WriteStoredMetadata(store, type, local, metadata);
      write.Commit();
      return S_OK;
    });
  }
  return Guard([&] {
    // The definition is saved as XML, so here the set must have a document behind it; another kind
    // of property set gives E_INVALIDARG.
    ComPtr<IXmlPropertySet> source = QueryFor<IXmlPropertySet>(metadata);
    if (!source) return E_INVALIDARG;
    ComPtr<IXMLDOMDocument> document;
    Check(source->GetDocument(document.Out()));
    return document->save(DefinitionOf(ViewOf(name)).c_str());
  });
}

HRESULT CWorkspace::CanEditMetadata(int32_t type, const char16_t* name, VARIANT_BOOL* out) {
  // Tested before the guarded code because *out is written at once. Setting it to false first
  // means that each failure below leaves "not editable".
  if (!out) return Refused(E_POINTER);
  *out = VARIANT_FALSE;
  if (store_ || type != kLocator) {
    return WithMetadata(type, name, [&](Store& store, const String&) {
      *out = store.IsReadOnly() ? VARIANT_FALSE : VARIANT_TRUE;
      return S_OK;
    });
  }
  // Goes through DefinitionOf like StoreMetadata, so a link that would be refused on saving is not
  // reported as editable.
  return Guard([&] { *out = ToVariantBool(CanWriteWholeFile(DefinitionOf(ViewOf(name)))); });
}

// Has no branch for the locators of a folder: WithMetadata answers E_NOTIMPL, and their definition
// files stay.
HRESULT CWorkspace::DeleteMetadata(int32_t type, const char16_t* name) {
  return WithMetadata(type, name, [&](Store& store, const String& local) {
    WriteScope write(store, WriteScope::kSteps);
    DeleteStoredMetadata(store, type, local);
    write.Commit();
    return S_OK;
  });
}

HRESULT GdbCoreUtil::DeleteUserMetadata(IWorkspace* workspace, const char16_t* name, int32_t type) {
  // The cast gives null for a null pointer and for workspaces of another class; both end as
  // E_INVALIDARG.
  auto* ours = dynamic_cast<CWorkspace*>(workspace);
  return ours ? ours->DeleteMetadata(type, name) : E_INVALIDARG;
}

// ---- Names -------------------------------------------------------------------------------------

namespace {

// The part before the first dot outside quotes, taken off the text; empty without a dot.
std::u16string_view TakeOwner(std::u16string_view* text) {
  // "ann.roads" gives "ann" and leaves "roads". With a quoted owner, "a.b".roads is cut at the
  // second dot, and the owner keeps its quotes. Without a dot the text is left untouched.
  bool quoted = false;
  for (size_t i = 0; i < text->size(); ++i) {
    // A doubled quote inside a quoted name flips this twice and so changes nothing.
    if ((*text)[i] == u'"') quoted = !quoted;
    if (quoted || (*text)[i] != u'.') continue;
    std::u16string_view owner = text->substr(0, i);
    text->remove_prefix(i + 1);
    return owner;
  }
  return {};
}

}  // namespace

HRESULT CWorkspace::QualifyTableName(const char16_t* database, const char16_t* owner,
                                     const char16_t* table, BSTR* out) {
  return Guard([&] {
    String name;
    for (std::u16string_view part : {ViewOf(database), ViewOf(owner), ViewOf(table)}) {
      // A dot goes only between parts that are not empty: no database, owner "ann" and table
      // "roads" give "ann.roads", without a dot in front. Quotes are not added.
      if (!name.empty() && !part.empty()) name += u'.';
      name += part;
    }
    return HandOut(name, out);
  });
}

HRESULT CWorkspace::SplitTableName(const char16_t* name, BSTR* database, BSTR* owner, BSTR* table) {
  if (!database || !owner || !table) return Refused(E_POINTER);
  std::u16string_view parts[3] = {{}, {}, ViewOf(name)};
  if (owner_.type == kEnterpriseDatabase) {
    // "db.ann.roads" first gives owner "db" and table "ann.roads". The second cut finds "ann", so
    // "db" moves up to the database and "roads" remains. "ann.roads" has no second cut and keeps
    // its owner. Any further dots stay in the table.
    parts[1] = TakeOwner(&parts[2]);
    // A copy, because TakeOwner shortens what it is given, and parts[2] must stay whole if there
    // is no second owner.
    std::u16string_view rest = parts[2];
    if (std::u16string_view second = TakeOwner(&rest); !second.empty()) {
      parts[0] = parts[1];
      parts[1] = second;
      parts[2] = rest;
    }
  }
  BSTR* places[] = {database, owner, table};
  HRESULT hr = S_OK;
  // Goes on after a failure, so that each of the three places is written. The last failure is
  // returned.
  for (int i = 0; i < 3; ++i) {
    HRESULT one = HandOut(parts[i], places[i]);
    if (Failed(one)) hr = one;
  }
  return hr;
}

HRESULT CWorkspace::SplitColumnName(const char16_t* name, BSTR* database, BSTR* owner, BSTR* table,
                                    BSTR* column) {
  return GuardOut(column, [&] {
    std::u16string_view text = ViewOf(name);
    size_t dot = text.rfind(u'.');
    // A quoted column may hold dots itself.
    if (text.ends_with(u'"') && text.size() > 1) {
      // Finds the quote that opens the column and takes the dot right before it. In roads."a.b"
      // the quote is at 6 and the dot at 5, not the one at 8. If the text begins with that quote
      // or no dot stands before it, the whole text is the column.
      size_t quote = text.rfind(u'"', text.size() - 2);
      dot = quote == text.npos || quote == 0 || text[quote - 1] != u'.' ? text.npos : quote - 1;
    }
    bool is_bare = dot == text.npos;
    // SplitTableName takes a terminated text, which a view of the front part is not, hence the
    // copy.
    String table_name(is_bare ? std::u16string_view() : text.substr(0, dot));
    HRESULT hr = SplitTableName(table_name.c_str(), database, owner, table);
    return Failed(hr) ? hr : HandOut(is_bare ? text : text.substr(dot + 1), column);
  });
}

HRESULT CWorkspace::QualifyColumnName(const char16_t* table, const char16_t* column, BSTR* out) {
  // The table goes in the owner's place, which just puts a dot between the two. A table that is
  // qualified already stays so: "ann.roads" and "name" give "ann.roads.name".
  return QualifyTableName(nullptr, table, column, out);
}

HRESULT CWorkspace::GetSpecialCharacter(int32_t which, BSTR* out) {
  return GuardOut(out, [&] {
    // Opening and closing quote are the same character, the one that TakeOwner and SplitColumnName
    // look for.
    return which == kOpeningQuote || which == kClosingQuote ? HandOut(u"\"", out) : E_INVALIDARG;
  });
}

// ---- Edit sessions -----------------------------------------------------------------------------

template <class Body>
HRESULT CWorkspace::WithStore(Body&& body) {
  // A folder has a store for each table and none of its own, so no session could span it.
  if (!store_) return Refused(E_NOTIMPL);
  return Guard([&] {
    // Held for one call, not from start to stop. The session is kept by the store, so another
    // workspace on the same store sees it and may write into it.
    StoreLock lock(*store_);
    body(*store_);
  });
}

HRESULT CWorkspace::StartEditing(VARIANT_BOOL) {
  return WithStore([](Store& store) { store.StartSession(); });
}
HRESULT CWorkspace::StopEditing(VARIANT_BOOL save) {
  return WithStore([&](Store& store) { store.StopSession(save); });
}
HRESULT CWorkspace::IsEditing(VARIANT_BOOL* out) {
  // As in CanEditMetadata, the answer is false before anything can fail; on a folder the caller
  // gets E_NOTIMPL with it.
  if (!out) return Refused(E_POINTER);
  *out = VARIANT_FALSE;
  return WithStore([&](Store& store) { *out = ToVariantBool(store.HasSession()); });
}
HRESULT CWorkspace::StartOperation() {
  return WithStore([](Store& store) { store.StartOperation(); });
}
HRESULT CWorkspace::StopOperation() {
  return WithStore([](Store& store) { store.StopOperation(true); });
}
HRESULT CWorkspace::AbortOperation() {
  return WithStore([](Store& store) { store.StopOperation(false); });
}

// ---- Enterprise workspaces ---------------------------------------------------------------------

HRESULT CWorkspace::QualifyTable(const char16_t* table, BSTR* out) {
  return Guard([&] {
    String local = LocalTableName(ViewOf(table), owner_.user);
    return QualifyTableName(nullptr, owner_.user.c_str(), local.c_str(), out);
  });
}

HRESULT CWorkspace::IsConnectedUser(const char16_t* owner, VARIANT_BOOL* out) {
  return HandOut(CompareNoCase(ViewOf(owner), owner_.user) == 0, out);
}

HRESULT CWorkspace::GetClientHandle(QO_Connection** out) {
  // Points into the workspace itself: the caller does not free it and has to hold the workspace
  // while using it.
  return GuardOut(out, [&] { *out = &client_; });
}

// ---- New files ---------------------------------------------------------------------------------

// The file gets its name when it is complete: another process may look for it at any time.
HRESULT CreateWorkspaceFile(const char16_t* path) {
  return Guard([&] {
    const String target(ViewOf(path));
    if (NativePath(target).empty()) return E_INVALIDARG;
    // A link out of an archive would put what is private where others read it.
    const auto exists = [&] {
      std::error_code error;
      // exists follows links. False for a name that FileExists found taken therefore means a link
      // whose target is gone, and the message says so.
      const bool is_there = std::filesystem::exists(NativePath(target), error);
      return FailWith(E_FAIL,
                      is_there ? Sentence(u"%s exists already.", target)
                               : Sentence(u"%s is a link that leads nowhere. Delete it.", target));
    };
    const auto fail = [&] {
      // Read first, before building the message can change it.
      const uint32_t error = LastError();
      return ExplainFailure(error == kErrorAccessDenied ? E_ACCESSDENIED : E_FAIL,
                            Sentence(CFileException(error, target).Message()));
    };
    if (FileExists(target)) return exists();
    // The temporary folder lies beside the target, so the move at the end stays within one folder
    // tree and need not carry data to another place.
    CTempFolderPath folder(FileSystemPath(target).GetPath(/*keep_separator=*/true));
    if (!folder.Create()) return fail();
    const String made = JoinPath(folder.Text(), u"made.gpkg");
    // The temporary CFile closes at the end of this statement, so Store::Make finds a file that
    // exists and that nobody here holds open.
    if (!CFile().Open(made, FileMode::kCreate)) return fail();
    Store::Make(NativePath(made));
    // A killed process may have left journals of an earlier file of this name: SQLite would apply
    // them. While one is there, only the holder of the claim gives the name to a file. Without any
    // others do, so what appears later is theirs.
    const auto list_journals = [&] {
      StringArray journals = {target + u"-shm", target + u"-wal", target + u"-journal"};
      std::erase_if(journals, [](const String& journal) { return !FileExists(journal); });
      return journals;
    };
    // Declared outside the branch so that a claim, once taken, lasts until the move is done.
    PathClaim claim;
    if (!list_journals().empty()) {
      if (!claim.Take(target + u"-naming")) return fail();
      // Listed again under the claim, since an earlier holder may have cleared up meanwhile. The
      // list comes before the test for the target: if there is still no file afterwards, these
      // journals had none to belong to. The other order could catch the journals of a file that
      // has just got its name. For the same reason the loop deletes this list and does not look
      // again.
      const StringArray left = list_journals();
      if (FileExists(target)) return exists();
      for (const String& journal : left) DeleteFile(journal);
    }
    // Without replacing, so if another process has taken the name since the test, its file stays
    // and this call reports that it exists.
    if (MoveFile(made, target, /*replace=*/false)) return S_OK;
    return LastError() == kErrorAlreadyExists ? exists() : fail();
  });
}

// ---- Factories ---------------------------------------------------------------------------------

namespace {

// One implementation for each kind of workspace. The classes differ in three constants: class
// identifier, type, and whether they open anything.
class WorkspaceFactory : public ComObject<IWorkspaceFactory, IConnectionTextReader, IClassID> {
 public:
  HRESULT OpenFromProperties(IPropertySet* properties, int32_t, IWorkspace** out) override {
    return GuardOut(out, [&] {
      if (!opens_) return E_FAIL;
      // Clears the thread's old error description, so that one found afterwards comes from this
      // attempt.
      SetErrorInfo(nullptr);
      const HRESULT hr =
          Guard([&] { *out = CWorkspace::Open(clsid_, type_, properties).Detach(); });
      // A plain E_FAIL says nothing about the cause, so it alone gets a sentence below; other
      // codes already tell more and pass unchanged.
      if (hr != E_FAIL || !properties) return hr;
      Variant value = u"";
      properties->GetProperty(kDatabase, value.Out());
      const String path = ToText(value);
      // errno counts only after access has failed, which is why it is looked at last. EACCES means
      // that the file is there but closed to this process or lies behind a closed folder; other
      // errors are told as a missing file.
      const bool is_readable = access(NativePath(path).c_str(), R_OK) == 0;
      return ExplainFailure(hr, is_readable ? Sentence(u"%s cannot be read as a GeoPackage.", path)
                                : errno == EACCES ? Sentence(u"%s may not be read.", path)
                                                  : Sentence(u"There is no file %s.", path));
    });
  }
  HRESULT OpenFromPath(const char16_t* path, int32_t window, IWorkspace** out) override {
    return GuardOut(out, [&] {
      // Wraps the path in a property set, so both ways of opening share the same checks and
      // messages.
      ComPtr<IPropertySet> properties = NewPropertySet();
      Check(properties->SetProperty(kDatabase, Variant(ViewOf(path))));
      return OpenFromProperties(properties.Get(), window, out);
    });
  }
  HRESULT GetType(int32_t* out) override { return HandOut<int32_t>(type_, out); }
  HRESULT ReadText(const char16_t* text, IPropertySet** out) override {
    return ReadConnectionText(text, out);
  }
  HRESULT GetClassID(GUID* out) override { return HandOut(clsid_, out); }
  HRESULT GetProgID(BSTR* out) override { return ProgIDFromCLSID(clsid_, out); }

 protected:
  WorkspaceFactory(const GUID& clsid, WorkspaceType type, bool opens)
      : clsid_(clsid), type_(type), opens_(opens) {}

 private:
  const GUID clsid_;
  const WorkspaceType type_;
  // False for classes that serve just to name a kind: they still answer GetType and GetClassID,
  // but opening gives E_FAIL.
  const bool opens_;
};

// Binds the constants into a type of its own with a default constructor, since CreateComponent is
// given a type and no arguments.
template <const GUID& kClass, WorkspaceType kType, bool kOpens = true>
class FactoryOf final : public WorkspaceFactory {
 public:
  FactoryOf() : WorkspaceFactory(kClass, kType, kOpens) {}
};

// The options are passed on to FactoryOf in order: the type, then optionally whether it opens. A
// row that leaves the last one out gets a factory that opens.
template <const GUID& kClass, auto... kOptions>
PlatformClass FactoryRow(const char16_t* prog_id) {
  return {kClass, CreateComponent<FactoryOf<kClass, kOptions...>>, prog_id};
}

}  // namespace

// Nothing here reads this object; it works through its construction at program start. Two rows
// share kLocalDatabase and still give separate workspaces, because the class identifier is part of
// the key in Open.
static const ClassRows class_rows = {
    FactoryRow<kFolderWorkspaceFactoryClass, kFolderWorkspace>(
        u"vrelTassvirn.ShapefileWorkspaceFactory.1"),
    FactoryRow<kFileWorkspaceFactoryClass, kLocalDatabase>(u"vrelTassvirn.FileWorkspaceFactory.1"),
    FactoryRow<kPersonalWorkspaceFactoryClass, kLocalDatabase>(
        u"vrelTassvirn.PersonalWorkspaceFactory.1"),
    FactoryRow<kEnterpriseWorkspaceFactoryClass, kEnterpriseDatabase>(
        u"vrelPlenvor.RulWorkspaceFactory.1"),
    FactoryRow<kOdunarWorkspaceFactoryClass, kFolderWorkspace, false>(
        u"vrelTassvirn.OdunarWorkspaceFactory.1"),
    FactoryRow<kCadWorkspaceFactoryClass, kFolderWorkspace, false>(
        u"vrelTassvirn.CadWorkspaceFactory.1")};

HRESULT CreateWorkspaceFactory(const GUID& clsid, IWorkspaceFactory** out) {
  // Repeats the classes of the rows above. A factory added there has to be added here too, or this
  // function answers E_NOINTERFACE for it.
  const GUID factories[] = {kFolderWorkspaceFactoryClass,   kFileWorkspaceFactoryClass,
                            kPersonalWorkspaceFactoryClass, kEnterpriseWorkspaceFactoryClass,
                            kOdunarWorkspaceFactoryClass,   kCadWorkspaceFactoryClass};
  return GuardOut(out, [&] {
    return std::ranges::count(factories, clsid) ? CreateInstance(clsid, out) : E_NOINTERFACE;
  });
}

}  // namespace Vrel
