// What a host asks of a composite locator when it has a table or rows to match.
#ifndef COMPOSITE_BATCH_BATCH_REQUEST_H_
#define COMPOSITE_BATCH_BATCH_REQUEST_H_

#include "locators/batch/batch_locate_info.h"
#include "platform/com/com_object.h"

namespace Vrel {

// The arguments of one call. Texts and objects are the caller's.
struct BatchRequest {
  ITable* input = nullptr;  // one of these two
  ICursor* rows = nullptr;
  const char16_t* address_fields = nullptr;
  const char16_t* where = nullptr;  // may be null
  IPropertySet* options = nullptr;  // may be null
  IUnknown* output = nullptr;       // a table, or
  IRowSink* sink = nullptr;
  const char16_t* output_fields = nullptr;
  IPropertySet* fields_to_copy = nullptr;
  bool separate_output = true;      // see BatchLocateInfo
  ITrackCancel* tracker = nullptr;  // may be null

  HRESULT GetInputFields(IFields** out) const {
    return input ? input->get_Fields(out) : rows->GetFields(out);
  }
};

// How requests are made of input rows: the field for each column.
class BatchRequestFields {
 public:
  void Add(const String& name, int32_t column) {
    if (column >= 0) fields_.push_back({name, column});
  }
  ComPtr<IPropertySet> MakeRequest(IRowBuffer* row) const {  // throws StatusError
    ComPtr<IPropertySet> request = NewPropertySet();
    Variant value;
    for (const Field& field : fields_) {
      Check(row->GetValue(field.column, value.Out()));
      Check(request->SetProperty(field.name.c_str(), value));
    }
    return request;
  }

 private:
  struct Field {
    String name;
    int32_t column;
  };
  std::vector<Field> fields_;
};

}  // namespace Vrel

#endif  // COMPOSITE_BATCH_BATCH_REQUEST_H_
