// Texts for the failures of the engine that runs the classic locators.
//
//   LE_set_last_error(-502, table_name);
//   Report(LE_last_error());
#ifndef PLATFORM_ENGINE_ERRORS_H_
#define PLATFORM_ENGINE_ERRORS_H_

#include <cstdint>
#include <string>
#include <string_view>

namespace Vrel {

// Gives the text for a code, as UTF-8; it is copied, a later one replaces it. The library does this
// for all its messages when it starts.
void LE_set_res_str(int32_t code, std::string_view text);

// The text of this thread's last code, at most 1023 bytes; empty after a 0 and in a new thread.
std::string LE_last_error();

// Notes how a call ended and returns the code: 0 or negative. `detail` names the table,
// field or file that failed.
int32_t LE_set_last_error(int32_t code, std::string_view detail = {});

}  // namespace Vrel

#endif  // PLATFORM_ENGINE_ERRORS_H_
