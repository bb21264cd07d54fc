// The base of data types: how a kind of value is named, and how a new one is made.
//
//   class CityType final : public GPDataType<IDataElementType> {
//    public:
//     CityType() : GPDataType(ModuleMessage(1020), kCityClass) {}
//     …
//   };
#ifndef PLATFORM_GEOPROCESSING_GP_DATA_TYPE_H_
#define PLATFORM_GEOPROCESSING_GP_DATA_TYPE_H_

#include "platform/com/com_object.h"
#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/geoprocessing/values.h"

namespace Vrel {

template <class... More>
class GPDataType : public ComObject<IGPDataType, IClone, More...> {
 public:
  HRESULT GetDisplayName(BSTR* out) override { return HandOut(display_name_, out); }
  HRESULT CreateValue(IGPValue** out) override {
    if (!out) return E_POINTER;
    return HmCreateInstance(value_class_, nullptr, kAnyContext, IGPValue::kIid,
                            reinterpret_cast<void**>(out));
  }

  // A data type never changes, so it serves as its own copy.
  HRESULT Clone(IUnknown** out) override { return ComPtr<IUnknown>(this->Identity()).CopyTo(out); }
  HRESULT Assign(IUnknown* source) override { return IsOfThisClass(source) ? S_OK : E_INVALIDARG; }
  HRESULT IsEqual(IUnknown* other, VARIANT_BOOL* out) override {
    return HandOut(IsOfThisClass(other), out);
  }
  HRESULT IsIdentical(IUnknown* other, VARIANT_BOOL* out) override {
    return HandOut(IsSameObject(this->Identity(), other), out);
  }

 protected:
  GPDataType(String display_name, const GUID& value_class)
      : display_name_(std::move(display_name)), value_class_(value_class) {}

 private:
  // Each class of data types has a class of values of its own.
  bool IsOfThisClass(IUnknown* other) const {
    const auto type = QueryFor<IGPDataType>(other);
    const auto* same = dynamic_cast<const GPDataType*>(type.Get());
    return same && same->value_class_ == value_class_;
  }

  const String display_name_;
  const GUID value_class_;
};

}  // namespace Vrel

#endif  // PLATFORM_GEOPROCESSING_GP_DATA_TYPE_H_
