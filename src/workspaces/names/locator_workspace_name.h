// Where locators live, in a form that documents can keep: the path of a folder, the name of a
// database or the connection of a geocoding server. Nothing is opened before Open.
//
//   auto name = MakeObject<LocatorWorkspaceName>();
//   name->SetPath(u"/data/town");                     // empty: the default workspace
//   ComPtr<ILocatorWorkspace> workspace;
//   HRESULT hr = OpenName(name.Get(), workspace.Out());
//
// In a stream:
//   version   16 bits: 1, or 2 when the object may be a server connection
//   path, name string
//   object    the name of the database or the server connection, or none
#ifndef WORKSPACES_NAMES_LOCATOR_WORKSPACE_NAME_H_
#define WORKSPACES_NAMES_LOCATOR_WORKSPACE_NAME_H_

#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "module/com/unknown.h"
#include "platform/com/value_object.h"
#include "platform/core/text.h"
#include "platform/data/names.h"
#include "platform/data/server_connection.h"
#include "platform/geoprocessing/catalog.h"

namespace Vrel {

class LocatorWorkspaceName final : public WithFaces<Unknown, IName, ILocatorWorkspaceName2,
                                                    IPersistStream, IDocumentVersionSupport> {
 public:
  explicit LocatorWorkspaceName(IUnknown* outer = nullptr) : WithFaces(outer) {}

  HRESULT PutNameString(const char16_t* text) override;  // free text, independent of the rest
  HRESULT GetNameString(BSTR* out) override;
  HRESULT Open(IUnknown** out) override;  // through the thread's locator manager

  // The file of a local geodatabase; empty for an enterprise database and a server.
  HRESULT GetPath(BSTR* out) override;
  HRESULT SetPath(const char16_t* path) override;
  HRESULT GetWorkspaceName(IWorkspaceName** out) override;  // a folder's too; null for a server
  HRESULT SetWorkspaceName(IWorkspaceName* name) override;
  HRESULT GetKind(int32_t* out) override;
  HRESULT GetServerConnection(IServerConnection** out) override;
  HRESULT SetServerConnection(IServerConnection* connection) override;

  HRESULT GetClassID(GUID* out) override;
  HRESULT IsDirty() override { return S_OK; }  // saved each time
  HRESULT Load(IStream* stream) override;      // a failure leaves the object as it was
  HRESULT Save(IStream* stream, VARIANT_BOOL clear_dirty) override;
  HRESULT GetSizeMax(uint64_t* out) override { return GetSavedSize(*this, out); }

  // Documents before version 1 cannot hold a server.
  HRESULT IsSupported(int32_t version, VARIANT_BOOL* out) override;
  HRESULT ConvertTo(int32_t version, IUnknown** out) override;

 protected:
  GUID ClassIdentifier() const override { return kLocatorWorkspaceNameClass; }
  const char16_t* GetErrorSource() const override {
    return u"\"vrelLocation.LocatorWorkspaceName\"";
  }

 private:
  void Set(String path, ComPtr<IName> database, ComPtr<IServerConnection> server);

  String name_string_;
  // One of them at most.
  String path_;
  ComPtr<IName> database_;
  ComPtr<IServerConnection> server_;
};

}  // namespace Vrel

#endif  // WORKSPACES_NAMES_LOCATOR_WORKSPACE_NAME_H_
