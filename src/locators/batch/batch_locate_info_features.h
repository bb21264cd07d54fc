// The batch of a locator that takes an address field by field, and whose answers may have a shape.
//
//   BatchLocateInfoFeatures batch;
//   HRESULT hr = batch.Init(…, u"Street,Zone", …, u"Shape,Status", …);
//   …
//
// There is an input for each of the locator's fields; one without a column never has a value.
#ifndef LOCATORS_BATCH_BATCH_LOCATE_INFO_FEATURES_H_
#define LOCATORS_BATCH_BATCH_LOCATE_INFO_FEATURES_H_

#include "locators/batch/batch_locate_info_callbacks.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

class BatchLocateInfoFeatures final : public BatchLocateInfoCallbacks {
 public:
  HRESULT FillInputRow(IRowBuffer** output) override;

 protected:
  void BuildInputColumns() override;
  void AddShapeOutput(IField* field) override;  // E_FAIL for an object that is no shape
  HRESULT PutShape(void* shape, IRowBuffer* output) override;

 private:
  std::vector<int32_t> columns_;  // of the inputs, in an input row; -1 for none
  int32_t shape_column_ = -1;     // in an output row
  DuvoShape shape_;               // the engine writes it
};

}  // namespace Vrel

#endif  // LOCATORS_BATCH_BATCH_LOCATE_INFO_FEATURES_H_
