// Properties that count for one call: afterwards the set is as it was, whatever happened meanwhile.
//
//   ScopedProperties mode(properties);
//   mode.Set(u"Mode", int32_t{1});
//   return library->MatchAddress(…);
//
// They nest. A property that was taken away comes back as the last of the set.
#ifndef MODULE_VALUES_SCOPED_PROPERTIES_H_
#define MODULE_VALUES_SCOPED_PROPERTIES_H_

#include <vector>

#include "platform/core/values.h"
#include "platform/data/property_set.h"

namespace Vrel {

class [[nodiscard]] ScopedProperties {
 public:
  explicit ScopedProperties(IPropertySet* set) : set_(set) {}  // not null
  ~ScopedProperties();
  ScopedProperties(const ScopedProperties&) = delete;
  ScopedProperties& operator=(const ScopedProperties&) = delete;

  // Both throw a StatusError. The name must live as long as the object.
  void Set(const char16_t* name, const Variant& value);
  void Remove(const char16_t* name);

 private:
  struct Old {
    const char16_t* name;
    bool was_there;
    Variant value;
  };
  void Keep(const char16_t* name);

  const ComPtr<IPropertySet> set_;
  std::vector<Old> old_;
};

}  // namespace Vrel

#endif  // MODULE_VALUES_SCOPED_PROPERTIES_H_
