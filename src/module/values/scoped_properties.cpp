#include "module/values/scoped_properties.h"

#include "platform/com/com_object.h"

namespace Vrel {

void ScopedProperties::Keep(const char16_t* name) {
  Variant value;
  const bool was_there = set_->GetProperty(name, value.Out()) == S_OK;
  old_.push_back({name, was_there, std::move(value)});
}

void ScopedProperties::Set(const char16_t* name, const Variant& value) {
  Keep(name);
  Check(set_->SetProperty(name, value));
}

void ScopedProperties::Remove(const char16_t* name) {
  Keep(name);
  Check(set_->RemoveProperty(name));
}

ScopedProperties::~ScopedProperties() {
  for (auto old = old_.rbegin(); old != old_.rend(); ++old) {
    old->was_there ? set_->SetProperty(old->name, old->value) : set_->RemoveProperty(old->name);
  }
}

}  // namespace Vrel
