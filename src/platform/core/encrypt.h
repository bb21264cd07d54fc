// Passwords in stored definitions: AES-256-GCM with a key file of the user, made at first use and
// readable by its owner only.
#ifndef PLATFORM_CORE_ENCRYPT_H_
#define PLATFORM_CORE_ENCRYPT_H_

#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

namespace Encrypt {
// An array of bytes (version, nonce, text, tag). Without a usable key E_FAIL: store no password.
HRESULT EncryptString(std::u16string_view text, VARIANT* out);
// Takes that value or its display text. E_FAIL when a byte or the key has changed.
HRESULT DecryptString(const VARIANT& value, String* out);
// Whether the value, or the text, has the form that EncryptString gives, whoever's key it needs.
bool IsEncrypted(const VARIANT& value);
}  // namespace Encrypt

}  // namespace Vrel

#endif  // PLATFORM_CORE_ENCRYPT_H_
