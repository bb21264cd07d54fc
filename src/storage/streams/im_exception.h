// What the index engine throws when a component does not hold what it should, or a step of a build
// cannot go on.
//
//   if (count > left) ThrowIMException(CIMExceptionEx::kBadData, name);
#ifndef STORAGE_STREAMS_IM_EXCEPTION_H_
#define STORAGE_STREAMS_IM_EXCEPTION_H_

#include "platform/system/errors.h"

namespace Vrel {

class CIMExceptionEx final : public CException {
 public:
  enum Code : int32_t {
    kEndOfData = -11,  // read past the end of a stream
    kBadData = -16,    // contradictory data, or a failed or cancelled step
  };
  // An empty text becomes the code's own.
  explicit CIMExceptionEx(int32_t code, std::u16string_view subject = {},
                          std::u16string_view message = {});
  String Message() const override { return message; }
  const char* ClassName() const override { return "CIMExceptionEx"; }

  int32_t code;
  String subject;  // a file's name, for instance
  String message;
};

[[noreturn]] void ThrowIMException(int32_t code, std::u16string_view subject = {});

}  // namespace Vrel

#endif  // STORAGE_STREAMS_IM_EXCEPTION_H_
