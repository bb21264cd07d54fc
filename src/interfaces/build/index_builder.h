// Builds what a locator searches in.
//
//   ComPtr<IIndexBuilder> builder;
//   if (HRESULT hr = CreateInstance(kIndexBuilderClass, builder.Out()); Failed(hr)) return hr;
//   HRESULT hr = builder->BuildIndex(definition, storage, empty_folder, progress);
//
// One object for one build.
#ifndef INTERFACES_BUILD_INDEX_BUILDER_H_
#define INTERFACES_BUILD_INDEX_BUILDER_H_

#include "platform/com/com.h"

namespace Vrel {

struct IConfiguration;
struct IEnumBSTR;
struct ILocator;
struct IProgressIndicator;
namespace LE {
struct IFileStorageOpener;
}

// The library announces the class to this process; it is never registered.
inline constexpr GUID kIndexBuilderClass = Uuid("FBBD6FAA-0F27-4EEF-B1A1-0A5CDC904EB9");

struct IIndexBuilder : IUnknown {
  static constexpr GUID kIid = Uuid("734EC925-4FC7-4A14-9F32-8664C11E7908");
  // The progress may be null, here and in the next one.
  virtual HRESULT BuildIndex(IConfiguration* definition, LE::IFileStorageOpener* storage,
                             const char16_t* empty_folder, IProgressIndicator* progress) = 0;
  virtual HRESULT BuildSuggestionsIndex(ILocator* locator, const char16_t* folder,
                                        IProgressIndicator* progress) = 0;
  virtual HRESULT RunCustomSteps(IEnumBSTR* settings) = 0;  // lines of settings
};

}  // namespace Vrel

#endif  // INTERFACES_BUILD_INDEX_BUILDER_H_
