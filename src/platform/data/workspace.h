// Workspaces: the folders and GeoPackage files that hold tables and locators.
//
//   auto factory = CreateObject<IWorkspaceFactory>(kFileWorkspaceFactoryClass);
//   ComPtr<IWorkspace> workspace;
//   HRESULT hr = factory->OpenFromPath(u"/data/town.gpkg", 0, workspace.Out());
//   if (Failed(hr)) return hr;
//   ComPtr<ITableStore> tables = workspace.As<ITableStore>();        // tables.h
//
// Type 0 is a folder: it holds locator files and shows the GeoPackages in it, table "T" being table
// "T" of the file T.gpkg. Types 1 and 2 are one GeoPackage file each, which common GIS tools open.
// One opened workspace is one object, however many names lead to it. It answers IDataset,
// ITableStore, ISqlSyntax and IClone, and but for folders IEditSession. Several threads may use it.
#ifndef PLATFORM_DATA_WORKSPACE_H_
#define PLATFORM_DATA_WORKSPACE_H_

#include "platform/com/com.h"

namespace Vrel {

struct IName;
struct IPropertySet;
struct IWorkspaceName;
struct QO_Connection;

enum WorkspaceType : int32_t { kFolderWorkspace = 0, kLocalDatabase = 1, kEnterpriseDatabase = 2 };

// ---- Opened workspaces -------------------------------------------------------------------------

struct IWorkspace : IUnknown {
  static constexpr GUID kIid = Uuid("D4803EE1-79F4-11D0-97FC-0080C7F79481");
  virtual HRESULT GetWorkspaceName(IWorkspaceName** out) = 0;  // leads to the factory's class
  virtual HRESULT GetPathName(BSTR* out) = 0;                  // the folder or file
  virtual HRESULT GetType(int32_t* out) = 0;
};

// Answered by workspaces and tables.
struct IDataset : IUnknown {
  static constexpr GUID kIid = Uuid("2D04C042-7766-11D0-B77D-00805F7CED21");
  virtual HRESULT GetName(BSTR* out) = 0;  // of a table, without database and owner
  // A workspace's name answers IWorkspaceName, a table's ITableName and ISQLPrivilege.
  virtual HRESULT GetFullName(IName** out) = 0;
  virtual HRESULT GetWorkspace(IWorkspace** out) = 0;  // a workspace gives itself
  // Removes the table with its indexes and metadata. Workspaces: E_NOTIMPL, as for Rename.
  virtual HRESULT Delete() = 0;
  // A taken name fails. In a folder a table's name is that of its file: E_NOTIMPL.
  virtual HRESULT Rename(const char16_t* name) = 0;
};

// The workspace's rules for names.
struct ISqlSyntax : IUnknown {
  static constexpr GUID kIid = Uuid("18E2854E-EDC8-11D2-AAEF-00C04FA37849");
  enum SpecialCharacter : int32_t { kOpeningQuote = 3, kClosingQuote = 4 };
  // Non-empty parts joined by ".".
  virtual HRESULT QualifyTableName(const char16_t* database, const char16_t* owner,
                                   const char16_t* table, BSTR* out) = 0;
  // Absent parts are empty. Types 0 and 1: all of it is the table, dots included.
  virtual HRESULT SplitTableName(const char16_t* name, BSTR* database, BSTR* owner,
                                 BSTR* table) = 0;
  // The last dot ends the table.
  virtual HRESULT SplitColumnName(const char16_t* name, BSTR* database, BSTR* owner, BSTR* table,
                                  BSTR* column) = 0;
  virtual HRESULT QualifyColumnName(const char16_t* table, const char16_t* column, BSTR* out) = 0;
  virtual HRESULT GetSpecialCharacter(int32_t which, BSTR* out) = 0;
  virtual HRESULT GetInvalidCharacters(BSTR* out) = 0;  // may not begin an unquoted name
};

// Makes a batch all or nothing: a session is a transaction, an operation a savepoint in it.
struct IEditSession : IUnknown {
  static constexpr GUID kIid = Uuid("995D5C92-15C6-11D2-89ED-006097AFF44E");
  virtual HRESULT StartEditing(VARIANT_BOOL with_undo) = 0;  // fails while a session is open
  // Without saving, nothing written since the start stays. A saving stop that fails undoes all too.
  virtual HRESULT StopEditing(VARIANT_BOOL save) = 0;
  virtual HRESULT IsEditing(VARIANT_BOOL* out) = 0;
  virtual HRESULT StartOperation() = 0;
  virtual HRESULT StopOperation() = 0;   // leaves the operation's writes to the session
  virtual HRESULT AbortOperation() = 0;  // undoes the operation's writes
};

// Answered by tables of types 1 and 2: a batch that writes into them starts a session.
struct INeedsEditSession : IUnknown {
  static constexpr GUID kIid = Uuid("4A1FB361-B863-11D1-9CE7-0000F8780619");
  virtual HRESULT NeedsSession(VARIANT_BOOL* out) = 0;
};

// ---- Only on workspaces of type 2 --------------------------------------------------------------

// All tables belong to the connected user: `USER`, without it the process's user.
struct IOwnerNames : IUnknown {
  static constexpr GUID kIid = Uuid("5AEE067F-FFD2-11D1-AA8A-00C04FA37585");
  virtual HRESULT QualifyTable(const char16_t* table, BSTR* out) = 0;  // "user.table"
  virtual HRESULT IsConnectedUser(const char16_t* owner, VARIANT_BOOL* out) = 0;
};

struct IClientConnection : IUnknown {
  static constexpr GUID kIid = Uuid("F2DCDCCB-186E-11D3-9F40-00C04F6BDDD9");
  virtual HRESULT GetClientHandle(QO_Connection** out) = 0;  // lives as long as the workspace
};

// ---- Opening -----------------------------------------------------------------------------------

// One class for each kind of workspace.
inline constexpr GUID kFolderWorkspaceFactoryClass = Uuid("A06ADB96-D95C-11D1-AA81-00C04FA33A15");
// A GeoPackage of any extension: the ordinary choice.
inline constexpr GUID kFileWorkspaceFactoryClass = Uuid("71FE75F0-EA0C-4406-873E-B7D53748AE7E");
// The same; for this class the library matches without threads.
inline constexpr GUID kPersonalWorkspaceFactoryClass = Uuid("DD48C96A-D92A-11D1-AA81-00C04FA33A15");
// Type 2: the GeoPackage that DATABASE names; a path that ends in ".rul" is a text file of
// KEY=VALUE lines.
inline constexpr GUID kEnterpriseWorkspaceFactoryClass =
    Uuid("D9B4FA40-D6D9-11D1-AA81-00C04FA33A15");
// Names for descriptions and comparisons; they open nothing.
inline constexpr GUID kOdunarWorkspaceFactoryClass = Uuid("1D887452-D9F2-11D1-AA81-00C04FA33A15");
inline constexpr GUID kCadWorkspaceFactoryClass = Uuid("9E2C27CE-62C6-11D2-9AED-00C04FA33299");

// `window` is 0.
struct IWorkspaceFactory : IUnknown {
  static constexpr GUID kIid = Uuid("F173FC16-D63A-11D1-AA81-00C04FA33A15");
  // DATABASE is the path; the other properties are kept, not checked.
  virtual HRESULT OpenFromProperties(IPropertySet* properties, int32_t window,
                                     IWorkspace** out) = 0;
  // A missing path fails and creates nothing.
  virtual HRESULT OpenFromPath(const char16_t* path, int32_t window, IWorkspace** out) = 0;
  virtual HRESULT GetType(int32_t* out) = 0;
};

// Another interface of the factories.
struct IConnectionTextReader : IUnknown {
  static constexpr GUID kIid = Uuid("F173FC17-D63A-11D1-AA81-00C04FA33A15");
  // Reads back what IWorkspaceName2::GetConnectionText wrote.
  virtual HRESULT ReadText(const char16_t* text, IPropertySet** out) = 0;
  virtual HRESULT GetType(int32_t* out) = 0;
};

// A factory from a class identifier that comes from a stored text: any other class gives
// E_NOINTERFACE and is not even made.
HRESULT CreateWorkspaceFactory(const GUID& clsid, IWorkspaceFactory** out);

// Makes an empty GeoPackage; an existing file fails.
HRESULT CreateWorkspaceFile(const char16_t* path);

// ---- Asked for by callers; the layer's workspaces answer none of them --------------------------

struct INoLocators : IUnknown {  // a mark: the database keeps no locators
  static constexpr GUID kIid = Uuid("209B2A41-2440-4B23-93E5-37F58F2D54CB");
};
struct IDatabaseKind : IUnknown {
  static constexpr GUID kIid = Uuid("6557F590-8A8E-4F2C-A910-4EAC2785F986");
  virtual HRESULT GetKind(int32_t* out) = 0;  // 1 to 5
};
struct INameTest : IUnknown {
  static constexpr GUID kIid = Uuid("4B21005E-01DF-4945-9038-ADCBD17A0F2E");
  virtual HRESULT DatasetExists(int32_t type, const char16_t* name, VARIANT_BOOL* out) = 0;
};
// Not null: the metadata of locators lie with their index tables.
struct IIndexTableMetadata : IUnknown {
  static constexpr GUID kIid = Uuid("7A1E5D30-2B6C-4F19-8D04-E93C5A7F6B12");
  virtual HRESULT GetIndexTableStore(IUnknown** out) = 0;
};
// A text for the build options of locators that are copied into the database.
struct IBuildText : IUnknown {
  static constexpr GUID kIid = Uuid("7A1E5D31-2B6C-4F19-8D04-E93C5A7F6B12");
  virtual HRESULT GetText(BSTR* out) = 0;
};
struct IBuildTextSource : IUnknown {
  static constexpr GUID kIid = Uuid("7A1E5D32-2B6C-4F19-8D04-E93C5A7F6B12");
  virtual HRESULT GetBuildObject(IBuildText** out) = 0;
};

}  // namespace Vrel

#endif  // PLATFORM_DATA_WORKSPACE_H_
