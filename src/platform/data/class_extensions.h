// Interfaces between a host's database and the library. The layer declares them and answers none:
// the library implements what extends a table, a host hands in the rest.
#ifndef PLATFORM_DATA_CLASS_EXTENSIONS_H_
#define PLATFORM_DATA_CLASS_EXTENSIONS_H_

#include "platform/com/com.h"

struct IObjectClass;     // platform/data/tables.h
struct IPropertySet;     // platform/data/property_set.h
struct IRow;             // platform/data/rows.h
struct IWorkspace;       // platform/data/workspace.h
struct IWorkspaceName2;  // platform/data/names.h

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

#endif  // PLATFORM_DATA_CLASS_EXTENSIONS_H_
