#include "locators/batch/batch_locate_info_concatenate.h"

#include "module/values/variants.h"
#include "platform/com/com_object.h"

namespace Vrel {

namespace {

// How many bytes the values of a field may have as text.
int32_t TextLength(IField* field) {
  uint16_t kind = VT_EMPTY;
  int32_t length = 0;
  if (!field || Failed(field->GetVariantType(&kind)) || Failed(field->GetLength(&length))) return 0;
  switch (kind) {
    case VT_I2:
    case VT_I4:
      return length ? length : 12;
    case VT_R4:
    case VT_R8:
      return length ? length : 24;
    case VT_BSTR:
      return EngineTypeOf(field).length;
    default:
      return 0;
  }
}

bool IsLeftOut(const VARIANT& value) {
  if (value.vt == VT_EMPTY || value.vt == VT_NULL) return true;
  return value.vt == VT_BSTR ? !value.bstrVal : ToKind(value, VT_R8).dblVal == 0;
}

}  // namespace

HRESULT BatchLocateInfoConcatenate::ConcatenateFields(IRowBuffer* input, String* out) const {
  out->clear();
  if (!input) return E_INVALIDARG;
  return Guard([&] {
    for (const int32_t column : address_columns()) {
      Variant value;
      if (column >= 0) input->GetValue(column, value.Out());
      if (!out->empty()) *out += u' ';
      *out += VariantToText(value);
    }
  });
}

void BatchLocateInfoConcatenate::BuildInputColumns() {
  int32_t length = 0;
  for (size_t i = 0; i < address_columns().size(); ++i) {
    if (address_columns()[i] >= 0) length += 1 + TextLength(GetAddressField(i).Get());
  }
  inputs.Clear();
  inputs.Add({LE_Type::kText, length});
}

HRESULT BatchLocateInfoConcatenate::FillInputRow(IRowBuffer** output) {
  ComPtr<IRow> input;
  if (const HRESULT hr = NextInputRow(input.Out(), output); hr != S_OK) return hr;
  return Guard([&] {
    char* const line = inputs.buffer(0);
    const size_t length = inputs.types[0].length;
    size_t end = 0;
    for (const int32_t column : address_columns()) {
      if (column < 0) continue;
      if (end == length) break;
      Variant value;
      Check(input->GetValue(column, value.Out()));
      if (IsLeftOut(value)) continue;
      const std::string text = ToUtf8(ToText(value), length - end - 1);
      text.copy(line + end, text.size());
      end += text.size();
      line[end++] = ' ';
    }
    if (line) line[end] = 0;
  });
}

void BatchLocateInfoConcatenate::AddShapeOutput(IField*) { throw StatusError{E_FAIL}; }

}  // namespace Vrel
