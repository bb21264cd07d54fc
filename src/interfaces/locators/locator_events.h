// A workspace tells a locator what happens to it. The locator builds, deletes, renames or copies
// what it stores beside its entry. Keywords and trackers may be null.
#ifndef INTERFACES_LOCATORS_LOCATOR_EVENTS_H_
#define INTERFACES_LOCATORS_LOCATOR_EVENTS_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct ILocatorWorkspace;
struct IPropertySet;
struct ITrackCancel;

struct ILocatorEvents : IUnknown {
  static constexpr GUID kIid = Uuid("A5C49C70-B80C-41A3-9A90-E40CBF8B0686");
  enum Reason : int32_t {
    kRebuild = -1,
    kCreate = 0,
  };
  virtual HRESULT OnCreate(int32_t reason, int32_t reserved, const char16_t* keyword,
                           ITrackCancel* tracker) = 0;
  virtual HRESULT OnDelete(int32_t reserved) = 0;  // only E_ACCESSDENIED stops the deletion
  virtual HRESULT OnRename(const char16_t* new_name, int32_t reserved) = 0;  // as it is stored
  // Writes into `properties`, those of the copy, what the copy needs.
  virtual HRESULT OnCopy(ILocatorWorkspace* target, const char16_t* new_name,
                         IPropertySet* properties, const char16_t* keyword,
                         ITrackCancel* tracker) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_LOCATOR_EVENTS_H_
