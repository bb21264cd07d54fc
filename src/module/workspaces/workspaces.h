// Questions about workspaces and the locator workspaces in them, and edit sessions for output.
//
//   HRESULT hr = EditTable(table, [&] { return WriteRows(table); });
#ifndef MODULE_WORKSPACES_WORKSPACES_H_
#define MODULE_WORKSPACES_WORKSPACES_H_

#include <functional>

#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

struct IEditSession;
struct ILocatorName;
struct IWorkspace;
struct IWorkspaceName;

// ---- Workspaces --------------------------------------------------------------------------------

// Whether locators are records of the database itself: in every enterprise database that does not
// answer INoLocators. False for null.
bool HoldsLocatorRecords(IWorkspace* workspace);
// The class of the factory that opens the workspace; zero when it cannot be told.
GUID GetFactoryClass(IWorkspaceName* name);
GUID GetFactoryClass(IWorkspace* workspace);
// The ILocatorWorkspaceName::Kind of where a locator lies; kNothing for one without a workspace. Throws a StatusError.
int32_t GetWorkspaceKind(ILocatorName* name);
// Whether the locator lies in a personal geodatabase. False for null and for what cannot be told.
bool IsPersonalGeodatabaseWorkspace(ILocatorName* name);
// The same of a table. Only one thread at a time may use the files of such databases.
bool IsInPersonalGeodatabase(IUnknown* table);

// Whether two locator workspaces are the same: one object, one database object, one folder, or a server
// that both reach in the same way.
bool IsSameLocatorWorkspace(IUnknown* a, IUnknown* b);
// The folder of the locator workspace that belongs to the workspace of a table. Empty and S_OK for
// a database that holds locator records.
HRESULT CreateNameObject(IUnknown* table, String* path);

// ---- Editing -----------------------------------------------------------------------------------

// Starts a session with an operation in it when writing into the table needs one and none is open
// yet; else `out` is null, with S_OK. The caller ends both.
HRESULT StartEditSession(IUnknown* table, IEditSession** out);
// Calls `write` in such a session: when it fails or throws, nothing that it wrote stays. Without a
// session its rows stand as they were written.
HRESULT EditTable(IUnknown* table, const std::function<HRESULT()>& write);

inline constexpr HRESULT kWorkspaceIsClosed = static_cast<HRESULT>(0x8004150B);
// Asks the host for the state of a locator's enterprise database. Sets the locator's workspace
// again when it is current, else to none. kWorkspaceIsClosed when the host has closed it,
// E_NOINTERFACE when the host keeps no such states or the locator has no database.
HRESULT CheckWorkspaceEditState(IUnknown* locator);

}  // namespace Vrel

#endif  // MODULE_WORKSPACES_WORKSPACES_H_
