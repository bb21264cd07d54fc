// Where a workspace is, as locators store it: the factory and the path or the connection.
//
//   ProgID = vrelTassvirn.ShapefileWorkspaceFactory.1; Path = ..\Ref
//   ProgID = vrelTassvirn.FileWorkspaceFactory.1; Conn = (DATABASE=..\Ref\Streets.gpkg)
//
// Paths are relative to a base folder, mostly the locator's own, so that a locator can be moved
// together with its data; without a base folder they stay as they are. Passwords are encrypted.
//
//   String text;
//   if (HRESULT hr = GetWorkspaceDescription(name, folder, &text); Failed(hr)) return hr;
//   SetPropertyTextChunked(set, u"RD.WorkspaceString", text);
//   …
//   ComPtr<IWorkspace> workspace;
//   HRESULT hr = OpenWorkspaceFromVariant(stored, new_folder, workspace.Out());
#ifndef MODULE_WORKSPACES_WORKSPACE_DESCRIPTION_H_
#define MODULE_WORKSPACES_WORKSPACE_DESCRIPTION_H_

#include "platform/core/values.h"

namespace Vrel {

struct IPropertySet;
struct IWorkspace;
struct IWorkspaceName;

// ---- Writing -----------------------------------------------------------------------------------

// What the name does not answer stays empty. The form has no escapes: a text that would not read
// back, because a folder's name holds a ";" or a single parenthesis, is refused with E_INVALIDARG.
HRESULT GetWorkspaceDescription(IWorkspaceName* name, std::u16string_view base_folder, String* out);
// From its parts, the path unchanged.
HRESULT FormatWorkspaceDescription(std::u16string_view prog_id, std::u16string_view path,
                                   String* out);
HRESULT FormatConnectionDescription(std::u16string_view prog_id, std::u16string_view connection,
                                    String* out);

// ---- Reading -----------------------------------------------------------------------------------

// The name, without opening it, or the opened workspace. E_FAIL for a text that is no description,
// E_NOINTERFACE when it names no factory of workspaces.
HRESULT OpenWorkspaceFromDescription(std::u16string_view description,
                                     std::u16string_view base_folder, IWorkspaceName** out);
HRESULT OpenWorkspaceFromDescription(std::u16string_view description,
                                     std::u16string_view base_folder, IWorkspace** out);
// The same from a stored value, in one piece or several.
HRESULT OpenWorkspaceFromVariant(const VARIANT& value, std::u16string_view base_folder,
                                 IWorkspaceName** out);
HRESULT OpenWorkspaceFromVariant(const VARIANT& value, std::u16string_view base_folder,
                                 IWorkspace** out);

// Writes a stored description anew, its paths relative to the base folder or absolute. After a
// failure the value is as it was.
HRESULT ReopenWorkspaceFromVariant(bool relative_to_base, std::u16string_view base_folder,
                                   Variant* value);
// The same for the workspaces of a locator's reference data and place names, which stand in its
// properties. What cannot be read stays as it is.
void ConvertStoredWorkspaces(bool relative_to_base, std::u16string_view base_folder,
                             IPropertySet* properties);

}  // namespace Vrel

#endif  // MODULE_WORKSPACES_WORKSPACE_DESCRIPTION_H_
