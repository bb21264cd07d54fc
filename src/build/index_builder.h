// Builds the indexes of a locator (interfaces/build/index_builder.h). The object keeps nothing from
// one call to the next.
#ifndef BUILD_INDEX_BUILDER_H_
#define BUILD_INDEX_BUILDER_H_

#include "interfaces/build/index_builder.h"
#include "platform/com/com_object.h"

namespace Vrel {

class IndexBuilder : public ComObject<IIndexBuilder> {
 public:
  // The index by which addresses are found, from the reference data of the definition. When this
  // answers S_OK, the storage is saved. Otherwise what it holds is no index: the caller deletes it.
  //
  //   E_ABORT          the user cancelled
  //   E_NOINTERFACE    no definition, or one that does not say what its index consists of
  //   E_POINTER        no storage
  //   E_FAIL           the reference data cannot be read, or a part of the index cannot be written
  //   any other        from the definition or the storage
  HRESULT BuildIndex(IConfiguration* definition, LE::IFileStorageOpener* storage,
                     const char16_t* empty_folder, IProgressIndicator* progress) override;

  // Builds the suggestions of a stored locator that has its index, into the same storage and in
  // place of older ones. The folder is for intermediate files and the log of the build. Until this
  // answers S_OK the locator is as it was. E_ABORT when the user cancelled.
  HRESULT BuildSuggestionsIndex(ILocator* locator, const char16_t* folder,
                                IProgressIndicator* progress) override;

  // One suggestions index for many locators, into a folder (custom_steps.cpp).
  HRESULT RunCustomSteps(IEnumBSTR* settings) override;
};

}  // namespace Vrel

#endif  // BUILD_INDEX_BUILDER_H_
