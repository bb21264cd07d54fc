// The metadata of a GeoPackage's datasets, in a private table of the file: one document for each
// dataset type (IWorkspaceMetadata) and name. Letter case of names does not count.
//
// All functions need the store's lock, those that write a WriteScope, and throw StatusError.
#ifndef PLATFORM_DATA_METADATA_TABLE_H_
#define PLATFORM_DATA_METADATA_TABLE_H_

#include "platform/data/metadata.h"
#include "platform/data/store.h"

namespace Vrel {

// Null when there is none.
ComPtr<IPropertySet> ReadStoredMetadata(Store& store, int32_t type, std::u16string_view name);
// E_INVALIDARG for a property set that is no document.
void WriteStoredMetadata(Store& store, int32_t type, std::u16string_view name,
                         IPropertySet* metadata);
// A missing document is no failure.
void DeleteStoredMetadata(Store& store, int32_t type, std::u16string_view name);
// Replaces the document that the new name has.
void RenameStoredMetadata(Store& store, int32_t type, std::u16string_view old_name,
                          std::u16string_view new_name);

}  // namespace Vrel

#endif  // PLATFORM_DATA_METADATA_TABLE_H_
