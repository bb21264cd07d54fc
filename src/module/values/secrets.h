// Passwords and credentials among the properties of a locator. The locator's own set holds them as
// plain text; whatever is stored holds them encrypted with the user's key.
//
//   ComPtr<IPropertySet> stored;
//   HRESULT hr = CopyPropertySet(properties, stored.Out());
//   if (Succeeded(hr)) hr = EncryptSecrets(stored.Get());          // then write it
//   …
//   hr = DecryptSecrets(read.Get());                               // after reading
#ifndef MODULE_VALUES_SECRETS_H_
#define MODULE_VALUES_SECRETS_H_

#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

struct IPropertySet;

// Whether the property's name ends in "Password" or "Credential", in any letter case.
bool IsSecret(std::u16string_view name);

// Encrypts all secrets of a set that will be stored, empty ones excepted. Long ones become several
// texts, as StringToVariantChunked makes them. So is the password in the connection text of a place,
// which stays so: whoever opens the connection decrypts it. E_FAIL without a usable key: then store nothing.
HRESULT EncryptSecrets(IPropertySet* set);
// Decrypts them again. A value that is not encrypted, as in files written by hand, stays as it is.
// So does one that needs another user's key: the log names the property, and EncryptSecrets leaves
// it alone. The credentials of web services belong to the address that the set has, all others to
// their property; when that has changed, they count as another user's.
HRESULT DecryptSecrets(IPropertySet* set);

}  // namespace Vrel

#endif  // MODULE_VALUES_SECRETS_H_
