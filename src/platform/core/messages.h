// The library's numbered texts, 1000 to 1201, and numbers 162 and 167 of its string library.
//
//   String text = Format(LoadMessage(nullptr, 1001), path);
#ifndef PLATFORM_CORE_MESSAGES_H_
#define PLATFORM_CORE_MESSAGES_H_

#include <map>
#include <memory>

#include "platform/core/text.h"

namespace Vrel {

using MessageTable = std::map<uint32_t, String>;

namespace VrelLocale {
// Translated texts from a UTF-8 file beside the library that holds `module` (an address in it):
// "messages.<language>.txt", a number and a text a line, "\n" for a line feed and "\\" for a
// backslash. Null without one.
std::unique_ptr<MessageTable> LoadLocalizedRes(const void* module);
}  // namespace VrelLocale

// A number that the translation lacks comes from the built-in table; an unknown one is empty.
// Placeholders stay as they are. `translation` may be null.
String LoadMessage(const MessageTable* translation, uint32_t number);

}  // namespace Vrel

#endif  // PLATFORM_CORE_MESSAGES_H_
