/*
 * Gathers what the index builder needs (the definition's properties, a progress indicator over the
 * caller's tracker, a temporary folder) and runs the builder inside ReplaceLocatorStorage, which
 * hands it the storage to fill. A failed check leaves BuildLocatorIndex as a code, by way of
 * Guard, while the two stamping functions throw to their caller.
 */
#include "locators/base/build_locator_index.h"

#include "engine/definition/progress_indicator.h"
#include "interfaces/build/index_builder.h"
#include "interfaces/engine/definition/configuration.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"
#include "platform/system/clock.h"
#include "platform/system/temp_folder_path.h"
#include "storage/locator/locator_storage.h"

namespace Vrel {

HRESULT BuildLocatorIndex(IConfiguration* definition, ILocatorWorkspaceName* workspace,
                          ITrackCancel* tracker) {
  return Guard([&] {
    ComPtr<IPropertySet> properties;
    Check(definition->GetPropertySet(properties.Out()));
    ComPtr<IIndexBuilder> builder;
    ComPtr<IProgressIndicator> progress;
    Check(CreateInstance(kIndexBuilderClass, builder.Out()));
    Check(LE::ProgressIndicator::Create(tracker, progress.Out()));
    CTempFolderPath folder;
    if (!folder.Create()) return E_FAIL;
    // The callback returns the builder's code, by which the replacement can tell a whole index
    // from a failed or cancelled one. The temporary folder lives until the replacement has
    // returned.
    return ReplaceLocatorStorage(workspace, properties.Get(), [&](LE::IFileStorage* storage) {
      ComPtr<LE::IFileStorageOpener> opener;
      Check(LE::CFileStorageOpener::CreateForStorage(storage, opener.Out()));
      return builder->BuildIndex(definition, opener.Get(), folder.c_str(), progress.Get());
    });
  });
}

void StampRebuildTime(IPropertySet* properties) {
  Check(properties->SetProperty(u"RebuildStartTime", Variant(Format(u"%I64d", LocalFileTime()))));
  Check(properties->SetProperty(u"RebuildStartTimeAscii", Variant(FormatTime(LocalTime()))));
}

void StampBuild(IPropertySet* properties) {
  StampRebuildTime(properties);
  Check(properties->SetProperty(u"FoldedLetters", Variant(u"True")));
}

}  // namespace Vrel
