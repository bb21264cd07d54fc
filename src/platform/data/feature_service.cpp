/*
 * Opens a GeoPackage named in a connection text and presents it as a service. OpenFromText cuts
 * the path from the text, opens it with the file workspace factory and wraps the workspace in a
 * FeatureService. That object passes calls on to the workspace and its table store, apart from
 * creating tables, which it refuses, and the table name "0", which it first turns into a real
 * name.
 */
#include "platform/data/feature_service.h"

#include "platform/com/class_table.h"
#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/data/store.h"
#include "platform/data/tables.h"
#include "platform/system/files.h"

namespace Vrel {

namespace {

class FeatureService final : public ComObject<IWorkspace, ITableStore, IFeatureService> {
 public:
  FeatureService(ComPtr<IWorkspace> workspace, ComPtr<ITableStore> tables)
      : workspace_(std::move(workspace)), tables_(std::move(tables)) {}

  HRESULT GetWorkspaceName(IWorkspaceName** out) override {
    return workspace_->GetWorkspaceName(out);
  }
  HRESULT GetPathName(BSTR* out) override { return workspace_->GetPathName(out); }
  HRESULT GetType(int32_t* out) override { return workspace_->GetType(out); }

  HRESULT OpenTable(const char16_t* name, ITable** out) override {
    return GuardOut(out, [&] {
      // The first layer is looked up at each call, so the answer follows the file's present
      // contents.
      if (ViewOf(name) != u"0") return tables_->OpenTable(name, out);
      String first;
      if (!FindFirstLayer(&first)) return E_FAIL;
      return tables_->OpenTable(first.c_str(), out);
    });
  }
  HRESULT CreateTable(const char16_t*, IFields*, const GUID*, const GUID*, const char16_t*,
                      ITable**) override {
    return E_NOTIMPL;
  }
  HRESULT CreateQuery(IQueryDefinition** out) override { return tables_->CreateQuery(out); }

 private:
  bool FindFirstLayer(String* name) {
    BString path;
    Check(workspace_->GetPathName(path.Out()));
    const std::shared_ptr<Store> store = Store::Open(NativePath(path.View()));
    const StoreLock lock(*store);
    // First means the lowest rowid in the GeoPackage's list of contents; entries of another data
    // type are passed over. With no such layer OpenTable gives E_FAIL.
    Statement find = store->Prepare(
        "SELECT table_name FROM gpkg_contents WHERE data_type = 'features' ORDER BY rowid");
    const CancellableReading reading(*store);
    if (!find.Step()) return false;
    *name = ToWide(find.Text(0));
    return true;
  }

  const ComPtr<IWorkspace> workspace_;
  const ComPtr<ITableStore> tables_;
};

class FeatureServiceFactory final : public ComObject<IFeatureServiceFactory, IServiceFactory> {
 public:
  HRESULT OpenFromText(const char16_t* text, IWorkspace** out) override {
    return GuardOut(out, [&] {
      const std::u16string_view whole = ViewOf(text);
      const size_t equals = whole.find(u'=');
      // Blanks and letter case around the keyword do not matter, so " database =/a=b.gpkg" gives
      // the path "/a=b.gpkg". The path itself is not trimmed.
      if (equals == whole.npos || CompareNoCase(Trim(whole.substr(0, equals)), u"DATABASE") != 0) {
        return E_INVALIDARG;
      }
      const auto factory = CreateObject<IWorkspaceFactory>(kFileWorkspaceFactoryClass);
      if (!factory) return E_OUTOFMEMORY;
      ComPtr<IWorkspace> workspace;
      Check(factory->OpenFromPath(String(whole.substr(equals + 1)).c_str(), 0, workspace.Out()));
      return MakeObject<FeatureService>(workspace, workspace.As<ITableStore>()).CopyTo(out);
    });
  }
};

}  // namespace

static const ClassRows class_rows = {
    {kFeatureServiceFactoryClass, CreateComponent<FeatureServiceFactory>}};

}  // namespace Vrel
