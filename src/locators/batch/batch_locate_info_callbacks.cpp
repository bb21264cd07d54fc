#include "locators/batch/batch_locate_info_callbacks.h"

#include <cstring>

#include "module/values/objects.h"
#include "platform/com/com_object.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

namespace {

constexpr int32_t kLongestText = 65535;  // the length that stored tables give a text without limit
constexpr int32_t kBytesOfUnit = 3;      // at most, in UTF-8

template <class T>
T Read(const void* value) {
  T number;
  std::memcpy(&number, value, sizeof(number));
  return number;
}

}  // namespace

void EngineColumns::Clear() {
  types.clear();
  values.clear();
  buffers_.clear();
}

void EngineColumns::Add(LE_Type type) {
  const bool has_buffer =
      type.type != LE_Type::kShape && (type.type != LE_Type::kText || type.length > 0);
  const size_t size = type.type == LE_Type::kText ? size_t{1} + type.length : sizeof(double);
  buffers_.emplace_back(has_buffer ? new char[size]() : nullptr);
  types.push_back(type);
  values.push_back(buffers_.back().get());
}

LE_Type EngineTypeOf(IField* field) {
  uint16_t kind = VT_EMPTY;
  int32_t length = 0;
  if (field) {
    Check(field->GetVariantType(&kind));
    Check(field->GetLength(&length));
  }
  switch (kind) {
    case VT_EMPTY:
    case VT_NULL:
      return {LE_Type::kText, 0};
    case VT_I2:
      return {LE_Type::kInt16, 0};
    case VT_I4:
      return {LE_Type::kInt32, 0};
    case VT_R4:
      return {LE_Type::kFloat, 0};
    case VT_R8:
      return {LE_Type::kDouble, 0};
    case VT_BSTR:
      if (length < 1 || length > kLongestText) length = kLongestText;
      return {LE_Type::kText, kBytesOfUnit * length};
    default:
      throw StatusError{E_FAIL};
  }
}

HRESULT EngineValueToVariant(const LE_Type& type, const void* value, Variant* out) {
  return Guard([&] {
    *out = {};
    if (!value) return *out = Variant::Null(), S_OK;
    switch (type.type) {
      case LE_Type::kInt16:
        return *out = Read<int16_t>(value), S_OK;
      case LE_Type::kInt32:
        return *out = Read<int32_t>(value), S_OK;
      case LE_Type::kFloat:
        return *out = Read<float>(value), S_OK;
      case LE_Type::kDouble:
        return *out = Read<double>(value), S_OK;
      case LE_Type::kText:
        return *out = ToWide(static_cast<const char*>(value)), S_OK;
      case LE_Type::kShape: {
        const ComPtr<IGeometry>& shape = static_cast<const DuvoShape*>(value)->geometry;
        if (!shape) return *out = Variant::Null(), S_OK;
        ComPtr<IGeometry> copy;
        const HRESULT hr = CloneAs(shape.Get(), copy.Out());
        if (Succeeded(hr)) *out = copy;
        return hr;
      }
      default:
        return static_cast<HRESULT>(0x80040655);
    }
  });
}

HRESULT BatchLocateInfoCallbacks::Init(IUnknown* locator, ITable* input,
                                       const char16_t* address_fields, const char16_t* where,
                                       IUnknown* output, const char16_t* output_fields,
                                       IPropertySet* fields_to_copy, ITrackCancel* tracker,
                                       bool separate_output, bool keep_rows) {
  return Guard([&] {
    Check(BatchLocateInfo::Init(locator, input, address_fields, where, output, output_fields,
                                fields_to_copy, tracker, separate_output, keep_rows));
    BuildInputColumns();
    BuildOutputColumns();
  });
}

HRESULT BatchLocateInfoCallbacks::InitForRowSource(IUnknown* locator, ICursor* rows,
                                                   const char16_t* address_fields, IRowSink* output,
                                                   const char16_t* output_fields,
                                                   IPropertySet* fields_to_copy,
                                                   ITrackCancel* tracker) {
  return Guard([&] {
    Check(BatchLocateInfo::InitForRowSource(locator, rows, address_fields, output, output_fields,
                                            fields_to_copy, tracker));
    BuildInputColumns();
    BuildOutputColumns();
  });
}

void BatchLocateInfoCallbacks::BuildOutputColumns() {
  outputs.Clear();
  for (size_t i = 0; i < output_columns().size(); ++i) {
    const ComPtr<IField> field = GetOutputField(i);
    uint16_t kind = VT_EMPTY;
    Check(field->GetVariantType(&kind));
    if (kind == VT_UNKNOWN) {
      AddShapeOutput(field.Get());
    } else {
      outputs.Add(EngineTypeOf(field.Get()));
    }
  }
  indicators.assign(outputs.size(), 0);
}

HRESULT BatchLocateInfoCallbacks::StoreResultRow(IRowBuffer* output) {
  return Guard([&] {
    for (size_t i = 0; i < outputs.size(); ++i) {
      const int32_t column = output_columns()[i];
      if (column < 0) continue;
      if (outputs.types[i].type == LE_Type::kShape && indicators[i] != 1) {
        Check(PutShape(outputs.values[i], output));
        continue;
      }
      Variant value = Variant::Null();
      if (indicators[i] != 1) {
        Check(EngineValueToVariant(outputs.types[i], outputs.values[i], &value));
      }
      Check(SetOutputValue(output, column, value));
    }
    const HRESULT hr = WriteOutputRow(output);
    ReportProgress();
    return hr;
  });
}

}  // namespace Vrel
