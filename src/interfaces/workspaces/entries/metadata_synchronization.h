// Lets a stored locator write its own entries into its metadata.
#ifndef INTERFACES_WORKSPACES_ENTRIES_METADATA_SYNCHRONIZATION_H_
#define INTERFACES_WORKSPACES_ENTRIES_METADATA_SYNCHRONIZATION_H_

#include "platform/com/com.h"

namespace Vrel {

// Workspaces have it.
struct ILocatorMetadataSynchronization : IUnknown {
  static constexpr GUID kIid = Uuid("6B0E3C5A-94D7-4F1B-8A52-C7D31E60F98B");
  // The locator is claimed meanwhile, so no setting that is just being saved is lost.
  virtual HRESULT SynchronizeMetadata(const char16_t* name) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_WORKSPACES_ENTRIES_METADATA_SYNCHRONIZATION_H_
