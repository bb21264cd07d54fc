#include "locators/batch/batch_locate_info_features.h"

#include <cstring>

#include "module/values/objects.h"
#include "module/values/variants.h"
#include "platform/com/com_object.h"

namespace Vrel {

namespace {

// Into the input's buffer. False for a value that is none of its type.
bool WriteInput(const VARIANT& value, const LE_Type& type, char* buffer) {
  const auto write = [&](uint16_t kind, const auto VARIANT::*member) {
    VARIANT number;
    VariantInit(&number);
    if (Failed(VariantChangeType(&number, &value, kind))) return false;
    std::memcpy(buffer, &(number.*member), sizeof(number.*member));
    return true;
  };
  if (value.vt == VT_EMPTY || value.vt == VT_NULL) return false;
  switch (type.type) {
    case LE_Type::kInt16:
      return write(VT_I2, &VARIANT::iVal);
    case LE_Type::kInt32:
      return write(VT_I4, &VARIANT::lVal);
    case LE_Type::kFloat:
      return write(VT_R4, &VARIANT::fltVal);
    case LE_Type::kDouble:
      return write(VT_R8, &VARIANT::dblVal);
    default: {
      const std::string text = ToUtf8(VariantToText(value), type.length);
      std::memcpy(buffer, text.c_str(), text.size() + 1);
      return true;
    }
  }
}

}  // namespace

void BatchLocateInfoFeatures::BuildInputColumns() {
  columns_ = address_columns();
  columns_.resize(input_names().size(), -1);
  inputs.Clear();
  for (size_t i = 0; i < columns_.size(); ++i) {
    inputs.Add(EngineTypeOf(columns_[i] < 0 ? nullptr : GetAddressField(i).Get()));
  }
}

HRESULT BatchLocateInfoFeatures::FillInputRow(IRowBuffer** output) {
  ComPtr<IRow> input;
  if (const HRESULT hr = NextInputRow(input.Out(), output); hr != S_OK) return hr;
  return Guard([&] {
    for (size_t i = 0; i < columns_.size(); ++i) {
      if (!inputs.buffer(i)) continue;
      Variant value;
      Check(input->GetValue(columns_[i], value.Out()));
      char* const buffer = inputs.buffer(i);
      inputs.values[i] = WriteInput(value, inputs.types[i], buffer) ? buffer : nullptr;
    }
  });
}

void BatchLocateInfoFeatures::AddShapeOutput(IField* field) {
  int32_t type = 0;
  Check(field->GetType(&type));
  if (type != kFieldGeometry) throw StatusError{E_FAIL};
  shape_column_ = output_columns()[outputs.size()];
  outputs.Add({LE_Type::kShape, 0});
  outputs.values.back() = &shape_;
}

HRESULT BatchLocateInfoFeatures::PutShape(void* shape, IRowBuffer* output) {
  const auto* found = static_cast<const DuvoShape*>(shape);
  if (!found || !found->geometry) return SetOutputValue(output, shape_column_, Variant::Null());
  ComPtr<IGeometry> copy;
  const HRESULT hr = CloneAs(found->geometry.Get(), copy.Out());
  return Failed(hr) ? hr : SetOutputValue(output, shape_column_, Variant(copy));
}

}  // namespace Vrel
