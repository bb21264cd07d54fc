#include "module/values/scoped_properties.h"

#include "platform/com/com_object.h"

namespace Vrel {

ScopedProperties::ScopedProperties(ComPtr<IPropertySet>* place) : place_(place), own_(*place) {
  ComPtr<IPropertySet> copy;
  Check(CopyPropertySet(own_.Get(), copy.Out()));
  *place_ = std::move(copy);
}

void ScopedProperties::Set(const char16_t* name, const Variant& value) {
  Check((*place_)->SetProperty(name, value));
}

void ScopedProperties::Remove(const char16_t* name) { Check((*place_)->RemoveProperty(name)); }

}  // namespace Vrel
