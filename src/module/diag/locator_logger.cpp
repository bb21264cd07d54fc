/*
 * Passes each call on to the server log under one lock, once the pointer it needs is checked;
 * without a server log the calls still succeed.
 */
#include "module/diag/locator_logger.h"

namespace Vrel {

HRESULT LocatorLogger::LogMessage(int32_t level, int32_t code, const char16_t* source,
                                  const char16_t* text) {
  if (!text) return E_INVALIDARG;
  HmAutoLock guard(lock_);
  if (server_) server_->LogMessage(level, ViewOf(source), code, text);
  return S_OK;
}

HRESULT LocatorLogger::WillLog(int32_t level, VARIANT_BOOL* out) {
  if (!out) return E_POINTER;
  HmAutoLock guard(lock_);
  // S_OK does not promise an answer, so a caller sets its own default first.
  if (server_) *out = ToVariantBool(server_->WillLog(level));
  return S_OK;
}

HRESULT LocatorLogger::LogMessageWithElapsed(int32_t level, int32_t code, double elapsed,
                                             const char16_t* source, const char16_t* text) {
  if (!text) return E_INVALIDARG;
  HmAutoLock guard(lock_);
  if (server_) server_->LogMessage(level, ViewOf(source), code, elapsed, text);
  return S_OK;
}

}  // namespace Vrel
