// Turns exceptions within the engine into the codes that its functions return.
//
//   int32_t LE_locator_validate(LE_Locator* locator) {
//     return GuardEngine([&] { locator->Table(); });
//   }
#ifndef CLASSIC_ENGINE_ENGINE_GUARD_H_
#define CLASSIC_ENGINE_ENGINE_GUARD_H_

#include "classic/engine/engine_settings.h"
#include "classic/engine/locator_engine.h"
#include "platform/com/com_object.h"
#include "platform/system/errors.h"

namespace Vrel {

// The body returns a code or nothing. A failure becomes the thread's last error, with a text.
template <class Body>
int32_t GuardEngine(Body&& body) noexcept {
  try {
    try {
      if constexpr (std::is_void_v<decltype(body())>) {
        body();
        return LE_set_last_error(0);
      } else {
        return LE_set_last_error(body());
      }
    } catch (const EngineError& error) {
      return LE_set_last_error(error.code, error.detail);
    } catch (const std::bad_alloc&) {
      return LE_set_last_error(LE_NO_MEMORY);
    } catch (const StatusError& error) {
      return LE_set_last_error(error.code == E_OUTOFMEMORY ? LE_NO_MEMORY : LE_NO_REFERENCE_DATA);
    } catch (const CException& error) {
      return LE_set_last_error(LE_NO_REFERENCE_DATA, ToUtf8(error.Message()));
    } catch (...) {
      return LE_set_last_error(LE_NO_REFERENCE_DATA);
    }
  } catch (...) {
    return LE_NO_MEMORY;  // not even the text could be made
  }
}

}  // namespace Vrel

#endif  // CLASSIC_ENGINE_ENGINE_GUARD_H_
