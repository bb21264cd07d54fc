#include "styles/dataset_name.h"

#include "module/workspaces/workspaces.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/data/fields.h"
#include "platform/data/tables.h"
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

HRESULT CreateDatasetName(IWorkspaceName* workspace, std::u16string_view name_in_workspace,
                          bool has_shapes, ITableName** out) {
  return GuardOut(out, [&] {
    if (!workspace) throw StatusError{E_INVALIDARG};
    int32_t type = kFolderWorkspace;
    Check(workspace->GetType(&type));
    ComPtr<ITableName> name;
    Check(CreateInstance(has_shapes ? kFeatureClassNameClass : kTableNameClass, name.Out()));
    Check(name->PutWorkspaceName(workspace));
    String dataset(name_in_workspace);
    const size_t colon = type == kFolderWorkspace ? dataset.find(u':') : String::npos;
    if (colon != String::npos) {
      const bool is_folder = GetFactoryClass(workspace) == kOdunarWorkspaceFactoryClass;
      ComPtr<IDatasetName> container;
      Check(CreateInstance(is_folder ? kFolderContainerNameClass : kContainerNameClass,
                           container.Out()));
      Check(container->PutWorkspaceName(workspace));
      Check(container->PutName(dataset.substr(0, colon).c_str()));
      if (const auto shapes = name.As<IFeatureClassName>()) {
        Check(shapes->PutContainer(container.Get()));
      }
      dataset.erase(0, colon + 1);
    }
    Check(name->PutName(dataset.c_str()));
    *out = name.Detach();
  });
}

HRESULT FindColumn(ITable* table, bool for_shapes, const StringArray& preferred_names,
                   BString* out) {
  *out = BString();
  if (for_shapes) {
    const ComPtr<IFeatureClass> shapes = QueryFor<IFeatureClass>(table);
    return shapes ? shapes->GetShapeFieldName(out->Out()) : E_FAIL;
  }
  ComPtr<IFields> fields;
  if (HRESULT hr = table->get_Fields(fields.Out()); Failed(hr)) return hr;
  for (const String& name : preferred_names) {
    const int32_t index = FindField(fields.Get(), name.c_str());
    if (index < 0) continue;
    ComPtr<IField> field;
    const HRESULT hr = fields->GetField(index, field.Out());
    return Failed(hr) ? hr : field->GetName(out->Out());
  }
  return S_OK;
}

}  // namespace Vrel
