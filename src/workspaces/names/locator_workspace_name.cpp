#include "workspaces/names/locator_workspace_name.h"

#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/manager/locator_manager.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "platform/core/create.h"
#include "platform/core/saved_objects.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"
#include "platform/data/workspace.h"
#include "platform/geoprocessing/portal.h"

namespace Vrel {

namespace {

constexpr int16_t kVersions[] = {1, 2};  // by the version of the document

// Older documents hold objects that only know the connection.
ComPtr<IServerConnection> ServerConnectionOf(IUnknown* object) {
  ComPtr<IServerConnection> server = QueryFor<IServerConnection>(object);
  if (server) return server;
  if (const auto item = QueryFor<IPortalItem>(object)) {
    item->GetConnection(server.Out());
  } else if (const auto holder = QueryFor<IConnectionHolder>(object)) {
    holder->GetConnection(server.Out());
  }
  return server;
}

}  // namespace

void LocatorWorkspaceName::Set(String path, ComPtr<IName> database,
                               ComPtr<IServerConnection> server) {
  path_ = std::move(path);
  database_ = std::move(database);
  server_ = std::move(server);
}

// ---- Opening -----------------------------------------------------------------------------------

HRESULT LocatorWorkspaceName::PutNameString(const char16_t* text) {
  if (!text) return E_INVALIDARG;
  return Guard([&] { name_string_ = text; });
}

HRESULT LocatorWorkspaceName::GetNameString(BSTR* out) { return HandOut(name_string_, out); }

HRESULT LocatorWorkspaceName::Open(IUnknown** out) {
  return GuardOut(out, [&] {
    ComPtr<ILocatorManager2> manager;
    ComPtr<ILocatorWorkspace> locators;
    Check(CreateInstance(kLocatorManagerClass, manager.Out()));
    if (database_) {
      ComPtr<IWorkspace> workspace;
      Check(OpenName(database_.Get(), workspace.Out()));
      Check(manager->GetLocatorWorkspace(workspace.Get(), locators.Out()));
    } else if (server_) {
      Check(manager->GetServerLocatorWorkspace(server_.Get(), locators.Out()));
    } else {
      Check(manager->GetLocatorWorkspaceFromPath(path_.c_str(), locators.Out()));
    }
    if (!locators) throw StatusError{E_FAIL};
    return locators->QueryInterface(IUnknown::kIid, reinterpret_cast<void**>(out));
  });
}

// ---- The place ---------------------------------------------------------------------------------

HRESULT LocatorWorkspaceName::GetPath(BSTR* out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  const ComPtr<IWorkspaceName> name = database_.As<IWorkspaceName>();
  if (!name) return HandOut(path_, out);
  return Guard([&] {
    int32_t type;
    Check(name->GetType(&type));
    if (type == kFolderWorkspace) return name->GetPath(out);
    String file;
    if (type == kLocalDatabase) {
      ComPtr<IPropertySet> connection;
      Check(name->GetConnectionProperties(connection.Out()));
      GetPropertyAsString(connection.Get(), u"DATABASE", &file);
    }
    return HandOut(file, out);
  });
}

HRESULT LocatorWorkspaceName::SetPath(const char16_t* path) {
  if (!path) return E_INVALIDARG;
  return Guard([&] { Set(path, nullptr, nullptr); });
}

HRESULT LocatorWorkspaceName::GetWorkspaceName(IWorkspaceName** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (database_) {
    return database_->QueryInterface(IWorkspaceName::kIid, reinterpret_cast<void**>(out));
  }
  if (path_.empty()) return S_OK;
  return Guard([&] {
    ComPtr<IWorkspaceName> name;
    Check(CreateInstance(kWorkspaceNameClass, name.Out()));
    Check(name->PutFactory(GuidToText(kFolderWorkspaceFactoryClass).c_str()));
    Check(name->PutPath(path_.c_str()));
    *out = name.Detach();
  });
}

HRESULT LocatorWorkspaceName::SetWorkspaceName(IWorkspaceName* name) {
  if (!name) return E_POINTER;
  Set({}, QueryFor<IName>(name), nullptr);
  return S_OK;
}

HRESULT LocatorWorkspaceName::GetKind(int32_t* out) {
  if (!out) return E_POINTER;
  if (!database_) {
    *out = server_ ? kServer : path_.empty() ? kNothing : kFolder;
    return S_OK;
  }
  *out = kOther;
  const ComPtr<IWorkspaceName> name = database_.As<IWorkspaceName>();
  int32_t type;
  if (!name || Failed(name->GetType(&type))) return E_FAIL;
  if (type == kFolderWorkspace) *out = kFolder;
  if (type == kLocalDatabase) *out = kLocalGeodatabase;
  if (type == kEnterpriseDatabase) *out = Kind::kEnterpriseDatabase;
  return *out == kOther ? E_FAIL : S_OK;
}

HRESULT LocatorWorkspaceName::GetServerConnection(IServerConnection** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return server_ ? server_.CopyTo(out) : E_UNEXPECTED;
}

HRESULT LocatorWorkspaceName::SetServerConnection(IServerConnection* connection) {
  if (!connection) return E_INVALIDARG;
  Set({}, nullptr, ComPtr(connection));
  return S_OK;
}

// ---- In streams --------------------------------------------------------------------------------

HRESULT LocatorWorkspaceName::GetClassID(GUID* out) { return HandOut(ClassIdentifier(), out); }

HRESULT LocatorWorkspaceName::Save(IStream* stream, VARIANT_BOOL) {
  if (!stream) return E_INVALIDARG;
  return Guard([&] {
    const int16_t version = HmStreamGetSaveVersion(stream, kVersions);
    SaveNumber(stream, version);
    Check(WriteString(stream, path_));
    Check(WriteString(stream, name_string_));
    IUnknown* object = database_.Get();
    if (!object && version > 1) object = server_.Get();
    return SaveObject(stream, object, /*clear_dirty=*/true);
  });
}

HRESULT LocatorWorkspaceName::Load(IStream* stream) {
  if (!stream) return E_INVALIDARG;
  return Guard([&] {
    String path, name_string;
    ComPtr<IUnknown> object;
    const auto version = LoadNumber<int16_t>(stream);
    if (version > kVersions[1]) throw StatusError{E_FAIL};
    Check(ReadString(stream, &path));
    Check(ReadString(stream, &name_string));
    Check(LoadObject(stream, IUnknown::kIid, reinterpret_cast<void**>(object.Out())));
    ComPtr<IName> database;
    if (version == 1 || object.As<IWorkspaceName>()) database = object.As<IName>();
    ComPtr<IServerConnection> server;
    if (!database) server = ServerConnectionOf(object.Get());
    Set(std::move(path), std::move(database), std::move(server));
    name_string_ = std::move(name_string);
  });
}

HRESULT LocatorWorkspaceName::IsSupported(int32_t version, VARIANT_BOOL* out) {
  return HandOut(version >= 1 || !server_, out);
}

HRESULT LocatorWorkspaceName::ConvertTo(int32_t version, IUnknown** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (version < 1 && server_) return S_OK;
  return QueryInterface(IUnknown::kIid, reinterpret_cast<void**>(out));
}

}  // namespace Vrel
