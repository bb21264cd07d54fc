// Tells what a text looks like: whether it may be an address.
//
//   const uint32_t flags = recognizer->Recognize(u"12 Main St", &description);
#ifndef BROKER_SERVICE_ADDRESS_RECOGNIZER_H_
#define BROKER_SERVICE_ADDRESS_RECOGNIZER_H_

#include <cstdint>

#include "platform/core/text.h"

namespace Vrel {

enum RecognizerFlag : uint32_t {
  kHasDigits = 1,  // also such as "三"
};

// Without data of addresses: looks for digits only.
class CSimpleRecognizer {
 public:
  virtual ~CSimpleRecognizer() = default;

  // A combination of RecognizerFlag. `description`, which may be null, is replaced by what was
  // found, for logs: "ContDigits=True; ".
  virtual uint32_t Recognize(std::u16string_view text, String* description);
  // Whether the second text, of a candidate, can be an answer to the first one.
  virtual bool TextsAgree(std::u16string_view first, std::u16string_view second);

 protected:
  // Appends to the description.
  static bool TestDigits(std::u16string_view text, String* description);
};

}  // namespace Vrel

#endif  // BROKER_SERVICE_ADDRESS_RECOGNIZER_H_
