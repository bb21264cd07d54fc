// Where a locator workspace is, as composite locators store it for each participant: a folder, a
// database or a geocoding server.
//
//   Type=Local;Path="..\Loc"
//   Type=Database;Wks=(ProgID = vrelTassvirn.ShapefileWorkspaceFactory.1; Path = ..\Loc)
//   Type=Remote;Conn=(ConnProps=(CONNECTIONTYPE=2;URL=https://…))
//
// The middle one holds a workspace description (workspace_description.h) and is also what folders
// are written as. Paths are relative to a base folder, mostly the composite's own.
//
//   ComPtr<ILocatorWorkspace> workspace;
//   HRESULT hr = OpenWorkspaceFromConnectionText(text, folder, workspace.Out());
#ifndef MODULE_WORKSPACES_LOCATOR_CONNECTION_H_
#define MODULE_WORKSPACES_LOCATOR_CONNECTION_H_

#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

struct ILocatorName;
struct ILocatorWorkspace;
struct ILocatorWorkspaceName;
struct IServerContext;

// Paths stay absolute without a base folder. What the name does not answer stays empty; what could
// not be read back is refused with E_INVALIDARG, as in GetWorkspaceDescription.
HRESULT MakeWorkspaceConnectionText(ILocatorWorkspaceName* name, std::u16string_view base_folder,
                                    String* out);
// E_FAIL for a text of another form.
HRESULT ParseConnectionText(std::u16string_view text, std::u16string_view base_folder,
                            ILocatorWorkspaceName** out);
HRESULT OpenWorkspaceFromConnectionText(std::u16string_view text, std::u16string_view base_folder,
                                        ILocatorWorkspace** out);

// Writes a text anew, its paths relative to the base folder or absolute. After a failure the text
// is as it was.
HRESULT MakeLocatorConnectionText(bool relative_to_base, std::u16string_view base_folder,
                                  String* text);

// Whether the workspace of a locator is registered with a server, and then, unless `text` is null,
// the text by which the server reaches it. A locator on a server has its own text and counts as not
// registered. Without a context nothing is registered. A folder outside the registered one gives
// E_FAIL.
HRESULT BuildWorkspaceConnectionString(IServerContext* context, ILocatorName* name,
                                       bool* registered, String* text);

}  // namespace Vrel

#endif  // MODULE_WORKSPACES_LOCATOR_CONNECTION_H_
