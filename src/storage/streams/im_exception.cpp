/*
 * Builds the engine's exception and fills an empty subject or message with the text that belongs
 * to the code.
 */
#include "storage/streams/im_exception.h"

#include "platform/core/messages.h"

namespace Vrel {

CIMExceptionEx::CIMExceptionEx(int32_t code, std::u16string_view subject,
                               std::u16string_view message)
    : code(code), subject(subject), message(message) {
  if (!subject.empty() && !message.empty()) return;
  // Only negative codes have a text: -16 loads message 167, while 0 and above leave the field
  // empty.
  const String own = code < 0 ? LoadMessage(nullptr, static_cast<uint32_t>(151 - code)) : String();
  if (subject.empty()) this->subject = own;
  if (message.empty()) this->message = own;
}

void ThrowIMException(int32_t code, std::u16string_view subject) {
  throw CIMExceptionEx(code, subject);
}

}  // namespace Vrel
