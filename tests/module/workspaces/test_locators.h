// Small locator objects of the tests: names that keep what they are given, and a locator and a
// workspace that do nothing, of which tests override what they need.
#ifndef TESTS_MODULE_WORKSPACES_TEST_LOCATORS_H_
#define TESTS_MODULE_WORKSPACES_TEST_LOCATORS_H_

#include "class_for_test.h"
#include "interfaces/locators/locator.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "platform/com/com_object.h"
#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/data/class_extensions.h"
#include "platform/data/names.h"
#include "platform/data/server_connection.h"
#include "platform/data/workspace.h"

namespace Vrel {

// The factory goes in as the text of its GUID, not as a ProgID. The results of the setters are
// dropped, so a test that depends on them has to read the name back.
inline ComPtr<IWorkspaceName> NewWorkspaceName(const GUID& factory, const String& path) {
  auto name = CreateObject<IWorkspaceName>(kWorkspaceNameClass);
  name->PutFactory(GuidToText(factory).c_str());
  name->PutPath(path.c_str());
  return name;
}

// A server that sees the folder `client` as its folder `server`.
class TestServer final : public ComObject<IServerContext> {
 public:
  HRESULT IsRegistered(IWorkspaceName2* name, VARIANT_BOOL* out) override {
    BString path;
    name->GetPath(path.Out());
    // An empty registered_part is found at 0 in any path, so then `registered` alone decides.
    // Otherwise the part may stand anywhere, not just in front: with /data, both /data/a and
    // /x/data/a count.
    return HandOut(registered && path.View().find(registered_part) != path.View().npos, out);
  }
  // Answers the same pair of folders for whatever name it is asked about, and hands both out even
  // when `registered` is false; only the flag then says that they do not count.
  HRESULT MapToServer(IWorkspaceName2*, VARIANT_BOOL* out, BSTR* client_out,
                      BSTR* server_out) override {
    HandOut(client, client_out);
    HandOut(server, server_out);
    return HandOut(registered, out);
  }
  bool registered = true;
  String registered_part;  // of the paths that are; empty: of all
  String client, server;
};

// Faces are further interfaces that the same object answers, besides ILocator. Their methods get
// no body here, so a test that adds one derives a class and writes them, together with the
// ILocator methods it needs.
template <class... Faces>
class PlainLocator : public ComObject<ILocator, Faces...> {
 public:
  HRESULT GetName(BSTR*) override { return E_NOTIMPL; }
  HRESULT GetDescription(BSTR*) override { return E_NOTIMPL; }
  HRESULT SetDescription(const char16_t*) override { return E_NOTIMPL; }
  HRESULT GetCategory(BSTR*) override { return E_NOTIMPL; }
  HRESULT CreateUserInterface(IUnknown**) override { return E_NOTIMPL; }
};

// Only GetLocatorWorkspaceName does something. The other methods return E_NOTIMPL and leave their
// out parameters untouched, so a caller must look at the result before it reads them. A test
// overrides the few methods that the code under test calls.
template <class... Faces>
class TestWorkspace : public ComObject<ILocatorWorkspace, Faces...> {
 public:
  ComPtr<ILocatorWorkspaceName> name;

  explicit TestWorkspace(ILocatorWorkspaceName* its_name = nullptr) : name(its_name) {}
  HRESULT GetLocatorWorkspaceName(ILocatorWorkspaceName** out) override { return name.CopyTo(out); }
  HRESULT GetLocatorNames(int32_t, const char16_t*, IEnumLocatorName**) override { return kNo; }
  HRESULT GetLocators(int32_t, const char16_t*, IEnumLocator**) override { return kNo; }
  HRESULT GetLocatorName(const char16_t*, ILocatorName**) override { return kNo; }
  HRESULT GetLocator(const char16_t*, ILocator**) override { return kNo; }
  HRESULT GetLocatorStyle(const char16_t*, ILocatorStyle**) override { return kNo; }
  HRESULT AddLocator(const char16_t*, ILocator*, const char16_t*, ITrackCancel*,
                     ILocator**) override {
    return kNo;
  }
  HRESULT AddLocatorStyle(const char16_t*, ILocatorStyle*) override { return kNo; }
  HRESULT SaveLocator(ILocator*) override { return kNo; }
  HRESULT DeleteLocator(const char16_t*) override { return kNo; }
  HRESULT RenameLocator(const char16_t*, const char16_t*) override { return kNo; }
  HRESULT CopyLocator(const char16_t*, const char16_t*) override { return kNo; }
  HRESULT RebuildLocator(const char16_t*, ITrackCancel*) override { return kNo; }
  HRESULT AddLocatorWithSuggestions(const char16_t*, ILocator*, const char16_t*, ITrackCancel*,
                                    ILocator**) override {
    return kNo;
  }
  HRESULT HasCompleterFormat(const char16_t*, VARIANT_BOOL*) override { return kNo; }
  HRESULT StoreLocator(ILocator*, const char16_t*, IPropertySet*) override { return kNo; }
  HRESULT BuildSuggestions(const char16_t*) override { return kNo; }
  HRESULT RemoveSuggestions(const char16_t*) override { return kNo; }

 private:
  // Private, so an override in a derived class has to spell out E_NOTIMPL itself.
  static constexpr HRESULT kNo = E_NOTIMPL;
};

// A path answers a workspace name too, as folders do, unless the test takes that away.
class TestWorkspaceName final : public ComObject<ILocatorWorkspaceName2, IName> {
 public:
  HRESULT GetPath(BSTR* out) override { return HandOut(path, out); }
  // Makes the workspace name anew at each call, or clears it when has_folder_names is false. A
  // name given through SetWorkspaceName is lost by a later SetPath, so a test that wants both
  // calls SetPath first. The other way round nothing follows: SetWorkspaceName leaves the path
  // alone.
  HRESULT SetPath(const char16_t* text) override {
    path = text;
    workspace = has_folder_names ? NewWorkspaceName(kFolderWorkspaceFactoryClass, path) : nullptr;
    return S_OK;
  }
  HRESULT GetWorkspaceName(IWorkspaceName** out) override { return workspace.CopyTo(out); }
  HRESULT SetWorkspaceName(IWorkspaceName* name) override {
    workspace = ComPtr<IWorkspaceName>(name);
    return S_OK;
  }
  HRESULT GetKind(int32_t* out) override {
    *out = kind;
    return S_OK;
  }
  HRESULT GetServerConnection(IServerConnection** out) override {
    server.CopyTo(out);
    // Having no connection is reported as an error and not as success with a null pointer, so a
    // caller can tell the two kinds of name apart by the result.
    return server ? S_OK : E_UNEXPECTED;
  }
  HRESULT SetServerConnection(IServerConnection* connection) override {
    server = ComPtr<IServerConnection>(connection);
    return S_OK;
  }
  HRESULT PutNameString(const char16_t*) override { return E_NOTIMPL; }
  HRESULT GetNameString(BSTR*) override { return E_NOTIMPL; }
  // Each call makes a new workspace that holds this name; Detach passes its one reference on to
  // the caller. The name keeps no pointer back, so the two do not keep each other alive.
  HRESULT Open(IUnknown** out) override {
    *out = MakeObject<TestWorkspace<>>(this).Detach();
    return S_OK;
  }

  // Shared by all names in the process, so a test that turns it off must turn it on again for
  // those after it. It is read only in SetPath: names whose path is already set keep the workspace
  // they have.
  static inline bool has_folder_names = true;
  String path;
  ComPtr<IWorkspaceName> workspace;
  ComPtr<IServerConnection> server;
  int32_t kind = kFolder;
};

// Keeps all that it is given.
class StoredName final : public ComObject<ILocatorName> {
 public:
  HRESULT GetName(BSTR* out) override { return HandOut(name, out); }
  HRESULT SetName(const char16_t* text) override { return Set(&name, text); }
  HRESULT GetDescription(BSTR* out) override { return HandOut(description, out); }
  HRESULT SetDescription(const char16_t* text) override { return Set(&description, text); }
  HRESULT GetCategory(BSTR* out) override { return HandOut(category, out); }
  HRESULT SetCategory(const char16_t* text) override { return Set(&category, text); }
  HRESULT GetStyleFlag(VARIANT_BOOL* out) override {
    *out = is_style;
    return S_OK;
  }
  HRESULT SetStyleFlag(VARIANT_BOOL flag) override {
    is_style = flag;
    return S_OK;
  }
  HRESULT GetWorkspaceName(ILocatorWorkspaceName** out) override { return workspace.CopyTo(out); }
  HRESULT SetWorkspaceName(ILocatorWorkspaceName* value) override {
    workspace = ComPtr<ILocatorWorkspaceName>(value);
    return S_OK;
  }
  // Common to the three text setters; the new text replaces the former one.
  static HRESULT Set(String* place, const char16_t* text) {
    *place = text;
    return S_OK;
  }

  String name, description, category;
  VARIANT_BOOL is_style = VARIANT_FALSE;
  ComPtr<ILocatorWorkspaceName> workspace;
};

// Opens the object that the test gives it.
class TestLocatorName final : public ComObject<ILocatorName, IName> {
 public:
  // The name is fixed and SetName refuses, so tests can count on Streets.
  HRESULT GetName(BSTR* out) override { return HandOut(u"Streets", out); }
  HRESULT SetName(const char16_t*) override { return E_NOTIMPL; }
  HRESULT GetDescription(BSTR*) override { return E_NOTIMPL; }
  HRESULT SetDescription(const char16_t*) override { return E_NOTIMPL; }
  HRESULT GetCategory(BSTR*) override { return E_NOTIMPL; }
  HRESULT SetCategory(const char16_t*) override { return E_NOTIMPL; }
  HRESULT GetStyleFlag(VARIANT_BOOL*) override { return E_NOTIMPL; }
  HRESULT SetStyleFlag(VARIANT_BOOL) override { return E_NOTIMPL; }
  HRESULT GetWorkspaceName(ILocatorWorkspaceName** out) override { return workspace.CopyTo(out); }
  HRESULT SetWorkspaceName(ILocatorWorkspaceName* name) override {
    workspace = ComPtr<ILocatorWorkspaceName>(name);
    return S_OK;
  }
  HRESULT PutNameString(const char16_t*) override { return E_NOTIMPL; }
  HRESULT GetNameString(BSTR*) override { return E_NOTIMPL; }
  // Hands out the very object in `locator`, the same one at each call, unlike
  // TestWorkspaceName::Open, which makes a new one. While a test has set none, the answer is
  // E_ACCESSDENIED, which serves to try out a locator that cannot be opened.
  HRESULT Open(IUnknown** out) override {
    locator.CopyTo(out);
    return locator ? S_OK : E_ACCESSDENIED;
  }

  ComPtr<ILocatorWorkspaceName> workspace;
  // Held as IUnknown, so a test can also give an object that is no locator at all.
  ComPtr<IUnknown> locator;
};

}  // namespace Vrel

#endif  // TESTS_MODULE_WORKSPACES_TEST_LOCATORS_H_
