// The batch of a locator that takes an address as one line: the values of all address fields with
// blanks between them. The answers have no shape.
//
//   BatchLocateInfoConcatenate batch;
//   HRESULT hr = batch.Init(…);
//   …
//   hr = batch.ConcatenateFields(row.Get(), &line);       // "412 Old Mill Springfield"
#ifndef LOCATORS_BATCH_BATCH_LOCATE_INFO_CONCATENATE_H_
#define LOCATORS_BATCH_BATCH_LOCATE_INFO_CONCATENATE_H_

#include "locators/batch/batch_locate_info_callbacks.h"

namespace Vrel {

class BatchLocateInfoConcatenate final : public BatchLocateInfoCallbacks {
 public:
  // Without a look at the columns' lengths. An empty value still has its blank.
  HRESULT ConcatenateFields(IRowBuffer* input, String* out) const;

  // The line for the engine ends with a blank, and numbers that are 0 are left out.
  HRESULT FillInputRow(IRowBuffer** output) override;
  // Writes no "Match_type" and counts nothing.
  HRESULT WriteOutputRow(IRowBuffer* output) override { return StoreRow(output); }

 protected:
  bool JoinsColumns() const override { return true; }
  void BuildInputColumns() override;
  void AddShapeOutput(IField*) override;  // E_FAIL
  HRESULT PutShape(void*, IRowBuffer*) override { return E_FAIL; }
};

}  // namespace Vrel

#endif  // LOCATORS_BATCH_BATCH_LOCATE_INFO_CONCATENATE_H_
