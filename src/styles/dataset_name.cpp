#include "styles/dataset_name.h"

#include "platform/core/values.h"
#include "platform/data/arrays.h"
#include "platform/data/workspace.h"

namespace Vrel {

HRESULT GetDatasetName(IUnknown* dataset, ITableName** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  ComPtr<IName> name;
  if (const ComPtr<IDataset> opened = QueryFor<IDataset>(dataset)) {
    if (HRESULT hr = opened->GetFullName(name.Out()); Failed(hr)) return hr;
    dataset = name.Get();
  }
  const ComPtr<ITableName> table_name = QueryFor<ITableName>(dataset);
  return table_name ? table_name.CopyTo(out) : E_FAIL;
}

HRESULT GetNameInWorkspace(ITableName* dataset, String* out) {
  BString name, container_name;
  if (HRESULT hr = dataset->GetName(name.Out()); Failed(hr)) return hr;
  ComPtr<IDatasetName> container;
  ComPtr<IWorkspaceName> workspace;
  if (const ComPtr<IFeatureClassName> shapes = QueryFor<IFeatureClassName>(dataset)) {
    shapes->GetContainer(container.Out());
  }
  int32_t type = -1;
  if (container && dataset->GetWorkspaceName(workspace.Out()) == S_OK && workspace) {
    workspace->GetType(&type);
  }
  out->clear();
  if (type == kFolderWorkspace) {
    if (HRESULT hr = container->GetName(container_name.Out()); Failed(hr)) return hr;
    *out = container_name.Str() + u":";
  }
  *out += name.View();
  return S_OK;
}

GUID GetFactoryClass(IWorkspaceName* workspace) {
  GUID clsid;
  ComPtr<IClassIdentifier> factory;
  if (Succeeded(workspace->GetFactoryClass(factory.Out())) && factory) factory->Get(&clsid);
  return clsid;
}

}  // namespace Vrel
