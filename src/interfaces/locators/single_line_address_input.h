// The input field that takes a whole address: "Hauptstr. 7, Neuburg".
#ifndef INTERFACES_LOCATORS_SINGLE_LINE_ADDRESS_INPUT_H_
#define INTERFACES_LOCATORS_SINGLE_LINE_ADDRESS_INPUT_H_

#include "platform/com/com.h"

namespace Vrel {

struct IField;

struct ISingleLineAddressInput : IUnknown {
  static constexpr GUID kIid = Uuid("42825B3A-5B8E-485D-BCBC-895F7D06C9C2");
  virtual HRESULT GetSingleLineAddressField(IField** out) = 0;
  // Column names under which tables usually carry it: one text or an array, callers take both.
  virtual HRESULT GetSingleLineFieldNames(VARIANT* out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_SINGLE_LINE_ADDRESS_INPUT_H_
