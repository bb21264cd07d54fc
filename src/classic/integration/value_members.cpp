#include "classic/integration/value_members.h"

#include "module/values/properties.h"

namespace Vrel {

ComPtr<IPropertySet> DefaultFieldNames::ToProperties() const {
  ComPtr<IPropertySet> properties = NewPropertySet();
  for (const auto& [field, names] : names_) Check(properties->SetProperty(field.c_str(), names));
  return properties;
}

int32_t DefaultFieldNames::GetStoredCount() const {
  int32_t count = 0;
  Check(ToProperties()->Count(&count));
  return count;
}

void DefaultFieldNames::SetAll(IPropertySet* properties) {
  names_.clear();
  if (!properties) return;
  PropertySetIterator all;
  Check(all.Load(properties));
  for (size_t i = 0; i < all.Names().size(); ++i) Set(all.Names()[i], all.Values()[i]);
}

void DefaultFieldNames::Load(IStream* stream, int) {
  ComPtr<IPropertySet> properties;
  Check(LoadObject(stream, IPropertySet::kIid, reinterpret_cast<void**>(properties.Out())));
  SetAll(properties.Get());
}

void DefaultFieldNames::Read(XmlSerializer* document, const char16_t* name) {
  ComPtr<IUnknown> properties;
  Check(document->ReadObject(name, u"PropertySet", properties.Out()));
  SetAll(properties.As<IPropertySet>().Get());
}

}  // namespace Vrel
