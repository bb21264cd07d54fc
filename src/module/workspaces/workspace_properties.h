// Where the tables or locators of an XML document are:
//
//   <workspace_properties>
//     <factory_progid>vrelTassvirn.FileWorkspaceFactory.1</factory_progid>
//     <path>..\Ref\Streets.gpkg</path>
//   </workspace_properties>
//
// In place of the path an enterprise database has <connection_properties> with server, database,
// user and more, and a geocoding server has <tql_connection_properties>.
//
//   WorkspaceProperties where;
//   if (OpenWorkspaceFromXml(data_source, &where) != S_OK) return E_FAIL;
//   ComPtr<IWorkspaceName> name;
//   HRESULT hr = CreateWorkspaceName(where, folder, name.Out());
#ifndef MODULE_WORKSPACES_WORKSPACE_PROPERTIES_H_
#define MODULE_WORKSPACES_WORKSPACE_PROPERTIES_H_

#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

struct IPropertySet;
struct IServerConnection;
struct IWorkspaceName;
struct IXMLDOMNode;

// An enterprise database. Passwords have the form of VariantToDisplayText (platform/core/values.h);
// WriteWorkspaceXml writes encrypted ones only.
struct ConnectionProperties {
  String server, instance, database, authentication_mode, user;
  String password, encrypted_password;                    // the first one that is there counts
  String version, historical_name, historical_timestamp;  // the same

  // From the one child <connection_properties>: S_FALSE when there is none, E_FAIL for several.
  HRESULT ReadXml(IXMLDOMNode* parent);
  // As IWorkspaceFactory::OpenFromProperties takes them. E_FAIL for a password of another form.
  HRESULT ToPropertySet(IPropertySet** out) const;
};

// A geocoding server: on this machine when `machine` is given, whatever it says, else at `url`.
struct TqlConnectionProperties {
  String machine, url, user, password, encrypted_password;
  bool hide_user = false;

  HRESULT ReadXml(IXMLDOMNode* parent);  // <tql_connection_properties>, as above
};

struct WorkspaceProperties {
  static constexpr GUID kNoFactory = Uuid("3046A3CF-940A-4778-9978-21C553365880");
  GUID factory = kNoFactory;  // kConnectionFilesClass for a geocoding server
  String path;
  bool by_connection = false;  // open from `connection`, not from `path`
  ConnectionProperties connection;
  TqlConnectionProperties server;
};

// Reads the one child <workspace_properties>; opens nothing. S_FALSE when there is none. E_FAIL for
// several, and for one with neither path nor connection unless it is that of a server.
HRESULT OpenWorkspaceFromXml(IXMLDOMNode* parent, WorkspaceProperties* out);

// The name of a folder or database, its path taken relative to the base folder. E_FAIL without a
// factory.
HRESULT CreateWorkspaceName(const WorkspaceProperties& properties, std::u16string_view base_folder,
                            IWorkspaceName** out);
// The connection of a geocoding server. E_FAIL with neither machine nor address.
HRESULT MakeTqlServerConnection(const TqlConnectionProperties& properties, IServerConnection** out);

// Writes the workspace in place of the one that the parent describes, in front of `before` or as
// the last child. The path is relative to the base folder when `relative`, else absolute. A
// password that cannot be encrypted gives E_FAIL, and nothing is changed.
HRESULT WriteWorkspaceXml(IWorkspaceName* name, IXMLDOMNode* parent, IXMLDOMNode* before,
                          std::u16string_view base_folder, bool relative);

// For a definition that goes from one folder to another: its relative paths lead to where they led
// before. Also those of workspaces further down in the element.
HRESULT MoveRelativePaths(IXMLDOMNode* element, std::u16string_view old_folder,
                          std::u16string_view new_folder);

}  // namespace Vrel

#endif  // MODULE_WORKSPACES_WORKSPACE_PROPERTIES_H_
