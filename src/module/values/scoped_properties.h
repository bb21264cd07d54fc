// Properties that count for one call only: a changed copy replaces the set meanwhile, and threads
// that read the set itself see no change.
//
//   ScopedProperties mode(&properties_);
//   mode.Set(u"Mode", int32_t{1});
//   return library->MatchAddress(…);
//
// They nest.
#ifndef MODULE_VALUES_SCOPED_PROPERTIES_H_
#define MODULE_VALUES_SCOPED_PROPERTIES_H_

#include "platform/core/values.h"
#include "platform/data/property_set.h"

namespace Vrel {

class [[nodiscard]] ScopedProperties {
 public:
  explicit ScopedProperties(ComPtr<IPropertySet>* place);  // of a set, not null
  ~ScopedProperties() { *place_ = own_; }
  ScopedProperties(const ScopedProperties&) = delete;
  ScopedProperties& operator=(const ScopedProperties&) = delete;

  // Both throw a StatusError, as the constructor does.
  void Set(const char16_t* name, const Variant& value);
  void Remove(const char16_t* name);

 private:
  ComPtr<IPropertySet>* const place_;
  const ComPtr<IPropertySet> own_;
};

}  // namespace Vrel

#endif  // MODULE_VALUES_SCOPED_PROPERTIES_H_
