// What the recognizer takes the text of a request for.
//
//   const auto estimate = MakeObject<CAddressEstimate>(AddressEstimateRecord{kind, text, request});
#ifndef BROKER_ADDRESS_ESTIMATE_H_
#define BROKER_ADDRESS_ESTIMATE_H_

#include "interfaces/locators/address_estimate_info.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"

namespace Vrel {

struct AddressEstimateRecord {
  int32_t kind = 0;
  String text;  // what the kind means
};

class CAddressEstimate final : public ComObject<IAddressEstimateInfo> {
 public:
  explicit CAddressEstimate(AddressEstimateRecord record = {}) : record_(std::move(record)) {}
  HRESULT GetKind(int32_t* out) override { return HandOut(record_.kind, out); }
  HRESULT GetText(BSTR* out) override { return HandOut(record_.text, out); }

 private:
  const AddressEstimateRecord record_;
};

}  // namespace Vrel

#endif  // BROKER_ADDRESS_ESTIMATE_H_
