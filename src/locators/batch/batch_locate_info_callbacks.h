// A batch that the locator engine runs (LE_batch_locate): it asks for row after row as values in
// buffers, and answers in buffers.
//
//   HRESULT hr = batch.Init(…);                 // makes the buffers, too
//   while ((hr = batch.FillInputRow(row.Out())) == S_OK) {          // the engine's input callback
//     …                                         // reads batch.inputs, fills batch.outputs
//     hr = batch.StoreResultRow(row.Get());     // its output callback
//   }
//
// One thread at a time. A class says how its inputs and its shapes look.
#ifndef LOCATORS_BATCH_BATCH_LOCATE_INFO_CALLBACKS_H_
#define LOCATORS_BATCH_BATCH_LOCATE_INFO_CALLBACKS_H_

#include <memory>

#include "locators/batch/batch_locate_info.h"
#include "platform/engine/properties.h"

namespace Vrel {

// Columns as the engine takes them: a type and a place for the value, null for no value.
class EngineColumns {
 public:
  void Clear();
  // A buffer of its own for a number, or for a text of so many bytes and its zero. A shape, and a
  // text without length, has none.
  void Add(LE_Type type);

  size_t size() const { return types.size(); }
  char* buffer(size_t i) const { return buffers_[i].get(); }  // also while the value is null

  std::vector<LE_Type> types;
  std::vector<void*> values;

 private:
  std::vector<std::unique_ptr<char[]>> buffers_;
};

// One that holds the field's values, and for texts as many bytes as its characters may have in
// UTF-8. Throws StatusError{E_FAIL} for dates and bytes. `field` may be null: an empty text.
LE_Type EngineTypeOf(IField* field);
// 0x80040655 for a type that the engine does not produce; null for a null pointer. A shape becomes
// a geometry of its own.
HRESULT EngineValueToVariant(const LE_Type& type, const void* value, Variant* out);

class BatchLocateInfoCallbacks : public BatchLocateInfo {
 public:
  HRESULT Init(IUnknown* locator, ITable* input, const char16_t* address_fields,
               const char16_t* where, IUnknown* output, const char16_t* output_fields,
               IPropertySet* fields_to_copy, ITrackCancel* tracker, bool separate_output,
               bool keep_rows) override;
  HRESULT InitForRowSource(IUnknown* locator, ICursor* rows, const char16_t* address_fields,
                           IRowSink* output, const char16_t* output_fields,
                           IPropertySet* fields_to_copy, ITrackCancel* tracker) override;

  // Fills the inputs from the next row and gives the row for the answer. As NextInputRow.
  virtual HRESULT FillInputRow(IRowBuffer** output) = 0;
  // Writes the outputs into the row, and the row.
  HRESULT StoreResultRow(IRowBuffer* output);

  EngineColumns inputs, outputs;
  std::vector<int16_t> indicators;  // of the outputs; 1: no value

 protected:
  // Throw a StatusError, as the next one does.
  virtual void BuildInputColumns() = 0;
  // Adds the output for a field of shapes.
  virtual void AddShapeOutput(IField* field) = 0;
  // From the output's value to the row; null for no shape.
  virtual HRESULT PutShape(void* shape, IRowBuffer* output) = 0;

 private:
  void BuildOutputColumns();
};

}  // namespace Vrel

#endif  // LOCATORS_BATCH_BATCH_LOCATE_INFO_CALLBACKS_H_
