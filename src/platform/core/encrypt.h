// Passwords in stored definitions: AES-256-GCM with a key file of the user, made at first use and
// readable by its owner only.
//
// A password for a server can be decrypted only for that server: whoever changes the address in a
// definition does not get the password sent there.
#ifndef PLATFORM_CORE_ENCRYPT_H_
#define PLATFORM_CORE_ENCRYPT_H_

#include <optional>

#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

namespace Encrypt {
// An array of bytes (version, nonce, text, tag). Without a usable key E_FAIL: store no password.
HRESULT EncryptString(std::u16string_view text, VARIANT* out);
// The same for a server, as ServerOfUrl of platform/http/http_client.h names it; empty when none is
// known yet.
HRESULT EncryptStringFor(std::u16string_view server, std::u16string_view text, VARIANT* out);
// Takes that value or its display text. E_FAIL when a byte, the key or the server has changed, and
// for a server also when it was encrypted for none, as by earlier versions: whoever sends a locator
// could have copied any password of the user into it.
HRESULT DecryptString(const VARIANT& value, String* out, const std::optional<String>& server = {});
// Whether the value, or the text, has the form that EncryptString gives, whoever's key it needs.
bool IsEncrypted(const VARIANT& value);
}  // namespace Encrypt

}  // namespace Vrel

#endif  // PLATFORM_CORE_ENCRYPT_H_
