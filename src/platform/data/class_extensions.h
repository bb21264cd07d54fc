// Interfaces between a host's database and the library. The layer declares them and answers none:
// the library implements what extends a table, a host hands in the rest.
#ifndef PLATFORM_DATA_CLASS_EXTENSIONS_H_
#define PLATFORM_DATA_CLASS_EXTENSIONS_H_

#include "platform/com/com.h"

namespace Vrel {

struct IClassIdentifier;  // platform/data/arrays.h
struct IDataElement;      // platform/geoprocessing
struct IDatasetName;      // platform/data/names.h
struct IEnumBSTR;         // platform/data/arrays.h
struct IName;             // platform/data/names.h
struct IObjectClass;      // platform/data/tables.h
struct IPropertySet;      // platform/data/property_set.h
struct IRow;              // platform/data/rows.h
struct IWorkspace;        // platform/data/workspace.h
struct IWorkspaceName2;   // platform/data/names.h

// ---- What extends a table (IObjectClass::GetExtension) -----------------------------------------

struct IClassHelper : IUnknown {  // the host's
  static constexpr GUID kIid = Uuid("3F2B6C0A-7D54-4B0E-9E57-0C5A1D6B8E21");
  virtual HRESULT GetClass(IObjectClass** out) = 0;
};
struct IClassExtension : IUnknown {
  static constexpr GUID kIid = Uuid("3F2B6C0B-7D54-4B0E-9E57-0C5A1D6B8E21");
  // The helper is kept without a reference until Shutdown.
  virtual HRESULT Init(IClassHelper* helper, IPropertySet* properties) = 0;
  virtual HRESULT Shutdown() = 0;
};
// Marks of what an extension serves: any table, one with shapes.
struct IObjectClassExtension : IUnknown {
  static constexpr GUID kIid = Uuid("3F2B6C0F-7D54-4B0E-9E57-0C5A1D6B8E21");
};
struct IFeatureClassExtension : IUnknown {
  static constexpr GUID kIid = Uuid("3F2B6C10-7D54-4B0E-9E57-0C5A1D6B8E21");
};

// ---- Related rows ------------------------------------------------------------------------------

struct IRelationshipClass : IUnknown {  // the host's
  static constexpr GUID kIid = Uuid("3F2B6C0E-7D54-4B0E-9E57-0C5A1D6B8E21");
  virtual HRESULT CreateRelationship(IRow* origin, IRow* destination) = 0;
};
// Told to a row when a row that it is related to has changed. The layer's own row objects answer it
// without effect; a row class that wraps one passes the news on to it.
struct IRelatedObjectEvents : IUnknown {
  static constexpr GUID kIid = Uuid("22B0069A-8895-11D2-8A0D-006097AFF44E");
  virtual HRESULT OnRelatedObjectChanged(IRelationshipClass* relationship, IRow* changed) = 0;
};

// Told to the extension of a table about the rows of a related one.
struct IRelatedObjectClassEvents : IUnknown {
  static constexpr GUID kIid = Uuid("3F2B6C11-7D54-4B0E-9E57-0C5A1D6B8E21");
  virtual HRESULT OnRelatedObjectCreated(IRelationshipClass* relationship, IRow* created) = 0;
};
struct IRelatedObjectClassEvents2 : IUnknown {
  static constexpr GUID kIid = Uuid("C0E79D54-844C-11D4-80ED-00C04F601565");
  // `related` is the table's own row.
  virtual HRESULT OnRelatedObjectChanged(IRelationshipClass* relationship, IRow* changed,
                                         IRow* related) = 0;
};

// ---- What extends a workspace ------------------------------------------------------------------

struct IWorkspaceHost : IUnknown {  // the host's
  static constexpr GUID kIid = Uuid("3F2B6C12-7D54-4B0E-9E57-0C5A1D6B8E21");
  virtual HRESULT GetWorkspace(IWorkspace** out) = 0;
};
struct IWorkspaceExtensionControl : IUnknown {
  static constexpr GUID kIid = Uuid("3F2B6C13-7D54-4B0E-9E57-0C5A1D6B8E21");
  // The host is kept without a reference until Shutdown.
  virtual HRESULT Init(IWorkspaceHost* host) = 0;
  virtual HRESULT Shutdown() = 0;
};
struct IEnumDatasetName : IUnknown {
  static constexpr GUID kIid = Uuid("3F2B6C14-7D54-4B0E-9E57-0C5A1D6B8E21");
  virtual HRESULT Next(IDatasetName** out) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
};
struct IWorkspaceExtension3 : IUnknown {
  static constexpr GUID kIid = Uuid("3F2B6C15-7D54-4B0E-9E57-0C5A1D6B8E21");
  virtual HRESULT get_Name(BSTR* out) = 0;
  virtual HRESULT get_GUID(IClassIdentifier** out) = 0;
  virtual HRESULT get_PrivateDatasetNames(IEnumBSTR** out) = 0;
  virtual HRESULT get_DataDictionaryTableNames(IEnumBSTR** out) = 0;  // the host hides them
  virtual HRESULT IsPrivateDataset(const char16_t* name, VARIANT_BOOL* out) = 0;
  virtual HRESULT get_Workspace(IWorkspace** out) = 0;
  virtual HRESULT GetDatasetNames(IEnumDatasetName** first, IEnumDatasetName** second) = 0;
};
struct IWorkspaceDataElementsExtension : IUnknown {
  static constexpr GUID kIid = Uuid("3F2B6C16-7D54-4B0E-9E57-0C5A1D6B8E21");
  virtual HRESULT IsPrivateDataset(const char16_t* name, VARIANT_BOOL* out) = 0;
  virtual HRESULT GetName(IDataElement* element, IName** out) = 0;
};
struct IWorkspaceExtensionImpl : IUnknown {
  static constexpr GUID kIid = Uuid("3F2B6C17-7D54-4B0E-9E57-0C5A1D6B8E21");
  virtual HRESULT RegisterLocators(IUnknown* report) = 0;  // the host's, while it upgrades a file
};

// ---- What a server offers to the analysis and packaging of locators ----------------------------

// Without one nothing counts as registered.
inline constexpr GUID kServerContextClass = Uuid("3E0B84E2-847D-4100-8618-0CBF98F73C4F");
struct IServerContext : IUnknown {
  static constexpr GUID kIid = Uuid("7D6332FB-5454-428A-AC19-863E30331367");
  virtual HRESULT IsRegistered(IWorkspaceName2* name, VARIANT_BOOL* out) = 0;
  // `client` and `server` are the beginnings of one path as both sides see it; of an enterprise
  // database `server` is its connection text.
  virtual HRESULT MapToServer(IWorkspaceName2* name, VARIANT_BOOL* registered, BSTR* client,
                              BSTR* server) = 0;
};

// ---- States of a host's opened enterprise workspaces -------------------------------------------

struct IWorkspaceState : IUnknown {
  static constexpr GUID kIid = Uuid("3F2B6C0C-7D54-4B0E-9E57-0C5A1D6B8E21");
  virtual HRESULT GetWorkspace(IWorkspace** out) = 0;
  virtual HRESULT GetState(int32_t* out) = 0;  // 0 current, 1 closed, 2 waits for Act
};
struct IEnumWorkspaceState : IUnknown {
  static constexpr GUID kIid = Uuid("3F2B6C0D-7D54-4B0E-9E57-0C5A1D6B8E21");
  virtual HRESULT Next(IWorkspaceState** out) = 0;  // S_FALSE and null at the end
};
// Asked of kEnterpriseWorkspaceFactoryClass.
struct IWorkspaceStates : IUnknown {
  static constexpr GUID kIid = Uuid("9B90C0B4-6848-4A17-A0A4-708EE05193D6");
  virtual HRESULT Enumerate(IEnumWorkspaceState** out) = 0;
  virtual HRESULT FindEntry(IWorkspace* workspace, IWorkspaceState** out) = 0;
  virtual HRESULT Act(IWorkspaceState* entry) = 0;
};

}  // namespace Vrel

#endif  // PLATFORM_DATA_CLASS_EXTENSIONS_H_
