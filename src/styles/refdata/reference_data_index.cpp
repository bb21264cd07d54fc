#include "module/values/objects.h"
#include "module/workspaces/sql_names.h"
#include "module/workspaces/workspaces.h"
#include "platform/core/path.h"
#include "platform/data/tables.h"
#include "platform/data/workspace.h"
#include "platform/system/files.h"
#include "styles/dataset_name.h"
#include "styles/refdata/reference_data_table.h"
#include "styles/refdata/reference_data_tables.h"

namespace Vrel {

HRESULT ReferenceDataIndex::Init(const String& entry) {
  IPropertySet* properties = context_->properties.Get();
  if (kind_ == kMain) {
    display_name_ = entry.substr(0, entry.find(u',', 1));
    key_ = u"RD.IndexFileName";
    String file;
    extension_ = u".aig";
    if (GetPropertyAsString(properties, key_.c_str(), &file) == S_OK) {
      extension_ = FileSystemPath(file).GetExtension();
    }
    return S_OK;
  }
  String name;
  if (HRESULT hr = ReadEntry(entry, &name, &display_name_); Failed(hr)) return hr;
  if (name.empty() || name == entry || display_name_.empty()) return E_FAIL;
  key_ = u"RD.Val." + name;
  GetPropertyAsString(properties, (u"RD." + name + u".Prefix").c_str(), &prefix_);
  if (prefix_.empty()) prefix_ = u"GEOCODING_INDEX_";
  if (!context_->editable) GetPropertyAsString(properties, key_.c_str(), &stored_name_);
  return S_OK;
}

// ---- Names -------------------------------------------------------------------------------------

HRESULT ReferenceDataIndex::NameFor(ITableName* dataset, const String& suffix, String* out) {
  ComPtr<IWorkspaceName> workspace;
  if (HRESULT hr = dataset->GetWorkspaceName(workspace.Out()); Failed(hr)) return hr;
  if (!workspace) return E_POINTER;
  return kind_ == kMain ? MainIndexName(dataset, workspace.Get(), out)
                        : AttributeIndexName(workspace.Get(), suffix, out);
}

HRESULT ReferenceDataIndex::AttributeIndexName(IWorkspaceName* workspace, const String& suffix,
                                               String* out) {
  *out = prefix_ + suffix;
  int32_t type = kFolderWorkspace;
  if (HRESULT hr = workspace->GetType(&type); Failed(hr)) return hr;
  if (type != kEnterpriseDatabase) return S_OK;

  ComPtr<IWorkspace> opened;
  if (HRESULT hr = OpenName(workspace, opened.Out()); Failed(hr)) {
    return SetError(hr, 1003, IReferenceDataIndex::kIid);
  }
  BString name;
  HRESULT hr = S_OK;
  if (context_->editable) {
    const ComPtr<IOwnerNames> owner = opened.As<IOwnerNames>();
    hr = owner ? owner->QualifyTable(out->c_str(), name.Out()) : E_NOINTERFACE;
  } else {
    const ComPtr<ISqlSyntax> syntax = opened.As<ISqlSyntax>();
    String database, owner, table;
    hr = syntax ? GetUnquotedNameFor(syntax.Get(), stored_name_, &database, &owner, &table)
                : E_NOINTERFACE;
    if (Succeeded(hr)) {
      hr = syntax->QualifyTableName(database.c_str(), owner.c_str(), out->c_str(), name.Out());
    }
  }
  if (Succeeded(hr)) *out = name.View();
  return hr;
}

// "Streets.shp.aig"; in a container "Town.Streets.aig", or "Town\Streets.aig" when that is a
// folder. An index of another kind belongs to the whole container: "Town.idx".
HRESULT ReferenceDataIndex::MainIndexName(ITableName* dataset, IWorkspaceName* workspace,
                                          String* out) {
  BString name, container_name;
  if (HRESULT hr = dataset->GetName(name.Out()); Failed(hr)) return hr;
  const ComPtr<IFeatureClassName> shapes = QueryFor<IFeatureClassName>(dataset);
  ComPtr<IDatasetName> container;
  if (shapes) shapes->GetContainer(container.Out());
  String base, full;
  if (container) {
    if (HRESULT hr = container->GetName(container_name.Out()); Failed(hr)) return hr;
    base = full = container_name.Str();
    if (container.As<IFolderContainerName>()) {
      full += u'\\';
    } else {
      full += u'.';
      if (const size_t dot = base.find(u'.'); dot != 0) base = base.substr(0, dot);
    }
  }
  full += name.View();
  if (CompareNoCase(extension_, u".aig") != 0) {
    *out = (base.empty() ? name.Str() : base) + extension_;
    return S_OK;
  }
  if (GetFactoryClass(workspace) == kFolderWorkspaceFactoryClass) {
    full += shapes ? u".shp" : u".dbf";
  }
  *out = full + extension_;
  return S_OK;
}

// ---- For hosts ---------------------------------------------------------------------------------

HRESULT ReferenceDataIndex::InternalQueryInterface(const GUID& iid, void** out) {
  if (out && iid == IReferenceDataIndexEdit::kIid && !context_->editable) {
    *out = nullptr;
    return E_NOINTERFACE;
  }
  return WithFaces::InternalQueryInterface(iid, out);
}

HRESULT ReferenceDataIndex::DisplayName(BSTR* out) { return HandOut(display_name_, out); }

HRESULT ReferenceDataIndex::IndexFileName(BSTR* out) {
  return GetTextProperty(context_->properties.Get(), key_, out);
}

HRESULT ReferenceDataIndex::Exists(VARIANT_BOOL* out) {
  return GuardOut(out, [&] {
    BString name;
    if (Failed(IndexFileName(name.Out()))) return S_OK;
    if (kind_ == kMain) {
      String folder;
      GetPropertyAsString(context_->properties.Get(), u"DefaultPath", &folder);
      const bool is_whole = FileSystemPath(name).IsAbsolute();
      return HandOut(FileExists(is_whole ? name.Str() : JoinPath(folder, name)), out);
    }
    ComPtr<IWorkspaceName> workspace;
    ComPtr<ITableStore> tables;
    ComPtr<ITable> table;
    Check(context_->OpenWorkspace(workspace.Out()));
    Check(OpenName(workspace.Get(), tables.Out()));
    const HRESULT hr = tables->OpenTable(name.c_str(), table.Out());
    // A locked index is not reported as missing: the caller would build it anew.
    if (hr == E_ACCESSDENIED || hr == E_OUTOFMEMORY) return hr;
    return HandOut(Succeeded(hr) && table, out);
  });
}

HRESULT ReferenceDataIndex::Build(const char16_t* keyword, ITrackCancel* tracker) {
  if (!context_->library) return E_UNEXPECTED;
  BString name;
  if (HRESULT hr = IndexFileName(name.Out()); Failed(hr)) return hr;
  const OnBehalfOf by(context_->file);
  return DefineWithConfigKeyword(context_->library.Get(), context_->properties.Get(), VARIANT_TRUE,
                                 name.c_str(), keyword, tracker);
}

HRESULT ReferenceDataIndex::SetIndexFileName(const char16_t* name) {
  return Guard([&] { return context_->properties->SetProperty(key_.c_str(), Variant(name)); });
}

}  // namespace Vrel
