// The encrypted value:
//
//   version:8 | nonce:96 | text, in 16-bit little-endian units | tag:128
//
// The tag also covers the version and, in version 2, the name of the server in UTF-8. Version 1 is
// for no server.
#include "platform/core/encrypt.h"

#include <openssl/evp.h>
#include <openssl/rand.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cstring>
#include <memory>
#include <optional>

#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/installation.h"
#include "platform/core/lock.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/system/files.h"
#include "platform/system/late_function.h"
#include "platform/system/owners.h"
#include "platform/system/privacy.h"

namespace Vrel {

VREL_LATE(VREL_LIBRARY_CRYPTO, EVP_CIPHER_CTX_ctrl);
VREL_LATE(VREL_LIBRARY_CRYPTO, EVP_CIPHER_CTX_free);
VREL_LATE(VREL_LIBRARY_CRYPTO, EVP_CIPHER_CTX_new);
VREL_LATE(VREL_LIBRARY_CRYPTO, EVP_CipherFinal_ex);
VREL_LATE(VREL_LIBRARY_CRYPTO, EVP_CipherInit_ex);
VREL_LATE(VREL_LIBRARY_CRYPTO, EVP_CipherUpdate);
VREL_LATE(VREL_LIBRARY_CRYPTO, EVP_aes_256_gcm);
VREL_LATE(VREL_LIBRARY_CRYPTO, RAND_bytes);

namespace {

constexpr uint8_t kForAll = 1, kForServer = 2;  // versions
constexpr size_t kNonceSize = 12, kTagSize = 16;
constexpr size_t kTextOffset = 1 + kNonceSize;

using Key = std::array<uint8_t, 32>;

// Reads an existing key file. One of another size is refused, and one that others can read or
// write: they would have the passwords, or choose the key.
std::optional<Key> ReadKey(const String& path) {
  CFile file;
  Key key;
  struct stat status;
  const OnBehalfOf user;  // whoever has written the locator that needs it
  if (!file.Open(path, FileMode::kRead) || fstat(file.Descriptor(), &status) != 0 ||
      !HasFolderOwner(NativePath(path)) || (status.st_mode & 077) != 0 ||
      file.GetLength() != key.size() || file.Read(key.data(), key.size()) != key.size()) {
    return std::nullopt;
  }
  return key;
}

// Written beside and moved into place, so that nobody reads half a key. When two processes do this
// at once, the first one's key stays.
void MakeKey(const String& folder, const String& path) {
  Key key;
  if (RAND_bytes(key.data(), key.size()) != 1) return;
  CFile file;
  ScratchHold made;
  if (!file.CreateNew(ScratchHold::NewPath(folder)) || !made.Take(file)) return;
  try {
    file.Write(key.data(), key.size());
    file.Flush();
  } catch (...) {
    made.Delete();
    throw;
  }
  if (!MoveFile(file.Path(), path, /*replace=*/false)) made.Delete();
}

// The user's key, made at the first use. A failure is thrown, and tried again by the next call.
Key UserKey() {
  static HmCriticalSection lock;
  static std::optional<Key> key;
  HmAutoLock guard(lock);
  if (key) return *key;
  const String folder = VrelOSDir::GetSettingsDir();
  String path = JoinPath(folder, u"password.key");
  key = ReadKey(path);
  if (!key) {
    if (!FileExists(path)) MakeKey(folder, path);
    key = ReadKey(path);  // this process's or, since a moment ago, another one's
  }
  if (!key) {
    throw StatusError{
        FailWith(E_FAIL,
                 u"There is no usable key for passwords: %s must be a file of 32 bytes that "
                 u"belongs to the user and that nobody else can read or write.",
                 path)};
  }
  return *key;
}

struct FreeContext {
  void operator()(EVP_CIPHER_CTX* context) const { EVP_CIPHER_CTX_free(context); }
};

// Encrypts or decrypts `size` bytes. `head` is the version and the nonce; `tag` is written or
// checked.
bool Cipher(bool encrypting, const Key& key, const uint8_t* head, std::u16string_view server,
            const uint8_t* from, size_t size, uint8_t* to, uint8_t* tag) {
  std::string covered(1, static_cast<char>(head[0]));
  if (head[0] == kForServer) covered += ToUtf8(server);
  std::unique_ptr<EVP_CIPHER_CTX, FreeContext> owner(EVP_CIPHER_CTX_new());
  EVP_CIPHER_CTX* context = owner.get();
  int length = 0;
  if (!context ||
      !EVP_CipherInit_ex(context, EVP_aes_256_gcm(), nullptr, key.data(), head + 1, encrypting) ||
      !EVP_CipherUpdate(context, nullptr, &length, reinterpret_cast<const uint8_t*>(covered.data()),
                        static_cast<int>(covered.size()))) {
    return false;
  }
  if (size && !EVP_CipherUpdate(context, to, &length, from, static_cast<int>(size))) return false;
  if (!encrypting && !EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_GCM_SET_TAG, kTagSize, tag)) {
    return false;
  }
  if (EVP_CipherFinal_ex(context, to + size, &length) != 1) return false;
  return !encrypting || EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_GCM_GET_TAG, kTagSize, tag) == 1;
}

constexpr size_t kLongestText = 1 << 30;  // bytes; the cipher counts in int

HRESULT Write(uint8_t version, std::u16string_view server, std::u16string_view text, VARIANT* out) {
  if (!out) return E_POINTER;
  VariantInit(out);
  const size_t size = text.size() * sizeof(char16_t);
  if (size > kLongestText || server.size() > kLongestText / 4) return E_INVALIDARG;
  return Guard([&] {
    const Key key = UserKey();
    Variant value = Variant::Array(
        SafeArrayCreateVector(VT_UI1, static_cast<uint32_t>(kTextOffset + size + kTagSize)));
    auto* bytes = static_cast<uint8_t*>(SafeArrayAccessData(value.Get().parray));
    uint8_t* place = bytes + kTextOffset;
    bytes[0] = version;
    if (RAND_bytes(bytes + 1, kNonceSize) != 1 ||
        !Cipher(true, key, bytes, server, reinterpret_cast<const uint8_t*>(text.data()), size,
                place, place + size)) {
      return E_FAIL;
    }
    *out = value.Detach();
    return S_OK;
  });
}

}  // namespace

HRESULT Encrypt::EncryptString(std::u16string_view text, VARIANT* out) {
  return Write(kForAll, {}, text, out);
}

HRESULT Encrypt::EncryptStringFor(std::u16string_view server, std::u16string_view text,
                                  VARIANT* out) {
  return Write(kForServer, server, text, out);
}

bool Encrypt::IsEncrypted(const VARIANT& value) {
  if (value.vt == VT_BSTR) {
    Variant bytes;
    return Succeeded(ParseNumberList(value.bstrVal, bytes.Out())) && IsEncrypted(bytes);
  }
  const size_t total = value.vt == (VT_ARRAY | VT_UI1) ? SafeArrayCount(value.parray) : 0;
  if (total < kTextOffset + kTagSize || total - kTextOffset - kTagSize > kLongestText ||
      (total - kTextOffset - kTagSize) % sizeof(char16_t) != 0) {
    return false;
  }
  const uint8_t version = *static_cast<uint8_t*>(SafeArrayAccessData(value.parray));
  return version == kForAll || version == kForServer;
}

HRESULT Encrypt::DecryptString(const VARIANT& value, String* out,
                               const std::optional<String>& server) {
  if (!out) return E_POINTER;
  out->clear();
  if (value.vt == VT_BSTR) {
    Variant bytes;
    HRESULT hr = ParseNumberList(value.bstrVal, bytes.Out());
    return Failed(hr) ? E_FAIL : DecryptString(bytes, out, server);
  }
  if (!IsEncrypted(value)) return E_FAIL;
  const size_t size = SafeArrayCount(value.parray) - kTextOffset - kTagSize;
  return Guard([&] {
    auto* bytes = static_cast<uint8_t*>(SafeArrayAccessData(value.parray));
    uint8_t* place = bytes + kTextOffset;
    if (server && bytes[0] != kForServer) return E_FAIL;
    const Key key = UserKey();
    String text(size / sizeof(char16_t), 0);
    if (!Cipher(false, key, bytes, server.value_or(String()), place, size,
                reinterpret_cast<uint8_t*>(text.data()), place + size)) {
      return E_FAIL;
    }
    *out = std::move(text);
    return S_OK;
  });
}

}  // namespace Vrel
