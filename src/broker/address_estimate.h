// What the recognizer takes the text of a request for.
//
//   return MakeObject<CAddressEstimate>(kind, text).CopyTo(out);    // IAddressEstimateInfo** out
#ifndef BROKER_ADDRESS_ESTIMATE_H_
#define BROKER_ADDRESS_ESTIMATE_H_

#include "interfaces/locators/address_estimate_info.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"

namespace Vrel {

class CAddressEstimate final : public ComObject<IAddressEstimateInfo> {
 public:
  CAddressEstimate(int32_t kind, String text) : kind_(kind), text_(std::move(text)) {}
  HRESULT GetKind(int32_t* out) override { return HandOut(kind_, out); }
  HRESULT GetText(BSTR* out) override { return HandOut(text_, out); }

 private:
  const int32_t kind_;
  const String text_;  // what the kind means
};

}  // namespace Vrel

#endif  // BROKER_ADDRESS_ESTIMATE_H_
