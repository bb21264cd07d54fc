// The index of a locator follows what happens to its entry in the workspace. The files of the entry
// itself are the workspace's.
#include "engine/definition/progress_indicator.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "locators/base/build_locator_index.h"
#include "locators/file/orimund_locator.h"
#include "platform/com/failure.h"
#include "platform/system/files.h"
#include "storage/locator/locator_storage.h"

namespace Vrel {

HRESULT OrimundLocator::OnCreate(int32_t reason, int32_t reserved, const char16_t* keyword,
                                 ITrackCancel* tracker) {
  return Guard([&] {
    ComPtr<LE::Configuration> definition;
    ComPtr<ILocatorWorkspaceName> workspace;
    {
      const Turn turn(lock_);
      Check(ReleaseEngine());
      definition = ReadDefinition();
      int32_t mode = IConfiguration::kNoSource;
      Check(definition->GetDataSourceMode(&mode));
      if (mode != IConfiguration::kIndexed) {
        return OrimundLocatorBase::OnCreate(reason, reserved, keyword, tracker);
      }
      workspace = workspace_name_;
    }
    return BuildLocatorIndex(definition.Get(), workspace.Get(), tracker);
  });
}

HRESULT OrimundLocator::OnDelete(int32_t) {
  const Turn turn(lock_);
  if (HRESULT hr = ReleaseEngine(); Failed(hr)) return hr;
  if (!workspace_name_) return E_INVALIDARG;
  return DeleteLocatorStorageFiles(workspace_name_.Get(), properties_.Get());
}

HRESULT OrimundLocator::OnRename(const char16_t* new_name, int32_t) {
  const Turn turn(lock_);
  if (HRESULT hr = ReleaseEngine(); Failed(hr)) return hr;
  if (!workspace_name_ || !new_name) return E_INVALIDARG;
  const HRESULT hr = RenameLocatorStorageFiles(workspace_name_.Get(), properties_.Get(), new_name);
  if (Succeeded(hr)) return hr;
  // A locator without an index has no storage in a folder, and none to rename.
  return Guard([&] {
    int32_t kind = ILocatorWorkspaceName::kNothing;
    String path;
    Check(workspace_name_->GetKind(&kind));
    if (kind != ILocatorWorkspaceName::kFolder && kind != ILocatorWorkspaceName::kNothing) {
      return hr;
    }
    Check(GetLocatorFilePath(workspace_name_.Get(), properties_.Get(), &path));
    if (!FileExists(path) && GetDataSourceMode() != IConfiguration::kIndexed) return S_OK;
    return ExplainFailure(hr, u"The file %s cannot be renamed.", path);
  });
}

HRESULT OrimundLocator::OnCopy(ILocatorWorkspace* target, const char16_t* new_name,
                               IPropertySet* properties, const char16_t* keyword,
                               ITrackCancel* tracker) {
  if (!target || !properties) return E_INVALIDARG;
  return Guard([&] {
    ComPtr<LE::IFileStorage> source;
    {
      const Turn turn(lock_);
      if (GetDataSourceMode() != IConfiguration::kIndexed) {
        return OrimundLocatorBase::OnCopy(target, new_name, properties, keyword, tracker);
      }
      const HRESULT hr = OpenLocatorStorage(workspace_name_.Get(), properties_.Get(), source.Out());
      if (Failed(hr)) {  // somebody may just have renamed the locator
        return FailWith(hr, u"The index of the locator %s cannot be read: %s", name_,
                        Sentence(ReasonOf(hr)));
      }
    }
    ComPtr<ILocatorWorkspaceName> workspace;
    ComPtr<IProgressIndicator> progress;  // without it, the copy is made all the same
    LE::ProgressIndicator::Create(tracker, progress.Out());
    Check(target->GetLocatorWorkspaceName(workspace.Out()));
    return ReplaceLocatorStorage(workspace.Get(), properties, [&](LE::IFileStorage* storage) {
      return CopyStorage(source.Get(), storage, progress.Get());
    });
  });
}

}  // namespace Vrel
