/*
 * Checks that passwords survive encryption, that altered or misdirected values are refused, and
 * that the key file is created and guarded properly. Each test body runs through InNewProcess and
 * points XDG_DATA_HOME to a place of its own before the first call, because the key is kept in a
 * Vrel folder below it. Encrypted() supplies the text form in which a value can be stored; other
 * tests work on the bytes of the array itself.
 */
#include "platform/core/encrypt.h"

#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "new_process.h"
#include "platform/core/values.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

// Returns the encrypted value as display text, which DecryptString accepts again when it is
// wrapped in a Variant.
String Encrypted(std::u16string_view text) {
  Variant value;
  EXPECT_EQ(Encrypt::EncryptString(text, value.Out()), S_OK);
  BString display;
  EXPECT_EQ(VariantToDisplayText(&value.Get(), display.Out()), S_OK);
  return display.Str();
}

TEST(Encrypt, ThroughItsDisplayTextAndBack) {
  InNewProcess([] {
    TempFolder home;
    setenv("XDG_DATA_HOME", home.Native().c_str(), 1);
    // The length is given because of the zero inside. The lone surrogate would not survive a
    // strict conversion, and the comma and bracket also occur in the text form of arrays.
    const std::u16string_view password(u"Straße \xD800\0,]", 11);
    String stored = Encrypted(password);
    // Encrypting the same password twice gives different texts, so equal passwords cannot be
    // recognised.
    EXPECT_NE(stored, Encrypted(password));
    String read;
    EXPECT_EQ(Encrypt::DecryptString(Variant(stored), &read), S_OK);
    EXPECT_EQ(read, password);
    EXPECT_EQ(Encrypt::DecryptString(Variant(Encrypted(u"")), &read), S_OK);
    EXPECT_EQ(read, u"");

    struct stat key;
    // The first encryption created the key, readable and writable by its owner alone.
    ASSERT_EQ(stat((home.Native() + "/Vrel/password.key").c_str(), &key), 0);
    EXPECT_EQ(key.st_mode & 0777, 0600u);
    EXPECT_EQ(key.st_size, 32);
  });
}

TEST(Encrypt, OneForAServerIsReadForThatOneOnly) {
  InNewProcess([] {
    TempFolder home;
    setenv("XDG_DATA_HOME", home.Native().c_str(), 1);
    const String server = u"https://good:443";
    Variant bound, plain;
    ASSERT_EQ(Encrypt::EncryptStringFor(server, u"secret", bound.Out()), S_OK);
    ASSERT_EQ(Encrypt::EncryptString(u"secret", plain.Out()), S_OK);
    EXPECT_TRUE(Encrypt::IsEncrypted(bound));
    String read;
    // The right server comes first, so read holds the password when the others fail; the failed
    // calls must empty it.
    for (const char16_t* other :
         {u"https://good:443", u"https://evil:443", u"https://good:444", u""}) {
      EXPECT_EQ(Encrypt::DecryptString(bound, &read, other), other == server ? S_OK : E_FAIL);
      EXPECT_EQ(read, other == server ? u"secret" : u"");
      // A value for no particular server is refused as soon as a server is named, even an empty
      // one; only the call without that argument reads it.
      EXPECT_EQ(Encrypt::DecryptString(plain, &read, other), E_FAIL);
    }
    EXPECT_EQ(Encrypt::DecryptString(plain, &read), S_OK);
    // It cannot be passed off as one that is for every server.
    auto* version = static_cast<uint8_t*>(SafeArrayAccessData(bound.Get().parray));
    ASSERT_EQ(*version, 2);
    *version = 1;
    // Even the right server does not help, since the changed version byte no longer matches what
    // was encrypted.
    EXPECT_EQ(Encrypt::DecryptString(bound, &read, server), E_FAIL);
  });
}

// The key of whoever comes first stays: no password is lost to another process's first use.
TEST(Encrypt, ProcessesThatStartTogetherShareOneKey) {
  InNewProcess([] {
    TempFolder home;
    setenv("XDG_DATA_HOME", home.Native().c_str(), 1);
    for (int child = 0; child < 4; ++child) {
      if (fork() == 0) {
        // The temporary stream is closed at the end of this statement, before _exit, which flushes
        // nothing.
        std::ofstream(home.Native() + "/" + std::to_string(child)) << ToUtf8(Encrypted(u"word"));
        // Ends the child without destructors, so its copy of home is not torn down while the
        // others still use the folder.
        _exit(0);
      }
    }
    // wait fails once no child is left, so all four files are complete below.
    while (wait(nullptr) > 0) {
    }
    for (int child = 0; child < 4; ++child) {
      std::string stored;
      std::getline(std::ifstream(home.Native() + "/" + std::to_string(child)), stored);
      String read;
      EXPECT_EQ(Encrypt::DecryptString(Variant(ToWide(stored)), &read), S_OK);
      EXPECT_EQ(read, u"word");
    }
    // One entry is the key itself: the processes that came too late left no files of their own
    // behind.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(home.Native() + "/Vrel"), {}), 1);
  });
}

TEST(Encrypt, EveryChangedByteIsNoticed) {
  InNewProcess([] {
    TempFolder home;
    setenv("XDG_DATA_HOME", home.Native().c_str(), 1);
    Variant value;
    ASSERT_EQ(Encrypt::EncryptString(u"ab", value.Out()), S_OK);
    SAFEARRAY* array = value.Get().parray;
    auto* bytes = static_cast<uint8_t*>(SafeArrayAccessData(array));
    String read;
    for (uint32_t i = 0; i < SafeArrayCount(array); ++i) {
      // Flips the lowest bit and flips it back below, so exactly one byte is wrong at a time.
      bytes[i] ^= 1;
      EXPECT_EQ(Encrypt::DecryptString(value, &read), E_FAIL) << i;
      bytes[i] ^= 1;
    }
    EXPECT_EQ(Encrypt::DecryptString(value, &read), S_OK);
    // Neither plain text nor text that merely looks like an array passes for an encrypted value.
    for (const char16_t* text : {u"", u"plain", u"{{17}}[1,2,3]", u"{{17}}1", u"{{3}}[1,2]"}) {
      EXPECT_EQ(Encrypt::DecryptString(Variant(text), &read), E_FAIL) << ToUtf8(text);
    }
    EXPECT_EQ(Encrypt::DecryptString(Variant(), &read), E_FAIL);
  });
}

TEST(Encrypt, FailsWithoutAUsableKey) {
  InNewProcess([] {
    setenv("XDG_DATA_HOME", "/dev/null/none", 1);  // not even root can write there
    // Starts with a number, so VT_EMPTY afterwards shows that the failed call left nothing behind.
    Variant value(7);
    EXPECT_EQ(Encrypt::EncryptString(u"secret", value.Out()), E_FAIL);
    EXPECT_EQ(value.Kind(), VT_EMPTY);
  });
}

// Whoever can read the key can read the passwords, and whoever can change it can choose it.
TEST(Encrypt, TakesNoKeyThatOthersCanUse) {
  InNewProcess([] {
    TempFolder home;
    setenv("XDG_DATA_HOME", home.Native().c_str(), 1);
    std::filesystem::create_directory(home.Native() + "/Vrel");
    const std::string path = home.Native() + "/Vrel/password.key";
    // A key of the right size, so only its mode or owner can be the reason for a refusal.
    std::ofstream(path) << std::string(32, 'k');
    const auto encrypt = [&] {
      Variant value;
      // Drops the error of the call before, so a text found below belongs to this one.
      SetErrorInfo(nullptr);
      const HRESULT hr = Encrypt::EncryptString(u"secret", value.Out());
      ComPtr<IErrorInfo> error;
      BString text;
      if (GetErrorInfo(error.Out()) == S_OK) error->GetDescription(text.Out());
      // Compares two truths: the error text names the key file exactly when the call failed.
      EXPECT_EQ(Failed(hr), ToUtf8(text).find("/Vrel/password.key") != std::string::npos)
          << ToUtf8(text);
      return hr;
    };
    // Reading by group and others, writing by the group, reading by others, writing by others: one
    // such right is enough for a refusal.
    for (const mode_t mode : {0644, 0620, 0604, 0602}) {
      ASSERT_EQ(chmod(path.c_str(), mode), 0);
      EXPECT_EQ(encrypt(), E_FAIL) << mode;
    }
    ASSERT_EQ(chmod(path.c_str(), 0600), 0);
    // Only root can give the file away. It is taken back so that the last check sees the same key
    // as acceptable.
    if (geteuid() == 0) {
      ASSERT_EQ(chown(path.c_str(), 65534, 65534), 0);
      EXPECT_EQ(encrypt(), E_FAIL) << "another owner's";
      ASSERT_EQ(chown(path.c_str(), 0, 0), 0);
    }
    EXPECT_EQ(encrypt(), S_OK);
  });
}

}  // namespace

}  // namespace Vrel
