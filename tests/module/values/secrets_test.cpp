/*
 * Checks that passwords and credentials are encrypted in a property set and are opened again only
 * where they belong. EncryptSecrets and DecryptSecrets change the set in place, and TextOf looks
 * at the values between the steps. A secret is tied to the name of its property or, for services
 * on the web, to the address stored beside it. Where that does not fit, its encrypted text is left
 * alone and the call still succeeds. Changes to the environment are made inside InNewProcess, to
 * keep them from the other tests.
 */
#include "module/values/secrets.h"

#include <gmock/gmock.h>

#include "../diag/recording_logger.h"
#include "module/diag/locator_log.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "new_process.h"
#include "platform/core/encrypt.h"
#include "platform/data/names.h"
#include "platform/data/property_set.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

// A value that cannot be made a text fails the test without ending it, so the caller still
// compares what comes back.
String TextOf(IPropertySet* set, const char16_t* name) {
  String text;
  EXPECT_EQ(VariantToString(GetPropertyVariant(set, name).value, &text), S_OK);
  return text;
}

TEST(Secrets, AreKnownByTheEndOfTheirNames) {
  // The end of the name decides, in any case: serverPASSWORD is a secret, while PasswordHint only
  // begins with the word and Credentials has one letter too many.
  for (const char16_t* name :
       {u"Password", u"HotFix.Password", u"serverPASSWORD", u"A.credential"}) {
    EXPECT_TRUE(IsSecret(name)) << ToUtf8(name);
  }
  for (const char16_t* name : {u"", u"word", u"PasswordHint", u"Credentials", u"User"}) {
    EXPECT_FALSE(IsSecret(name)) << ToUtf8(name);
  }
}

TEST(Secrets, AreEncryptedWhileTheyAreStored) {
  InNewProcess([] {
    TempFolder home;
    // This has to come before the first encryption, which needs a key and fails where this folder
    // cannot be used, as the last test shows.
    setenv("XDG_DATA_HOME", home.Native().c_str(), 1);
    // These 200 letters take 400 bytes in UTF-8 as in UTF-16, which puts the limit of 254
    // characters for a stored piece to the test.
    const String credential(200, u'ß');
    ComPtr<IPropertySet> set = NewPropertySet();
    set->SetProperty(u"HotFix.Password", Variant(u"open, Sesame"));
    set->SetProperty(u"ServerCredential", Variant(credential));
    set->SetProperty(u"EmptyPassword", Variant(u""));
    set->SetProperty(u"User", Variant(u"ann"));
    ASSERT_EQ(EncryptSecrets(set.Get()), S_OK);
    const String stored = TextOf(set.Get(), u"ServerCredential");
    EXPECT_EQ(stored.find(u'ß'), String::npos);
    EXPECT_EQ(TextOf(set.Get(), u"HotFix.Password").find(u"Sesame"), String::npos);
    // An empty secret stays empty instead of becoming an encrypted nothing, and a property that is
    // no secret stays readable.
    EXPECT_EQ(TextOf(set.Get(), u"EmptyPassword"), u"");
    EXPECT_EQ(TextOf(set.Get(), u"User"), u"ann");
    for (const String& piece : GetPropertyVariant(set.Get(), u"ServerCredential").texts) {
      EXPECT_LE(piece.size(), 254u);
    }
    ASSERT_EQ(EncryptSecrets(set.Get()), S_OK);  // once is enough
    // Where it got another name, it would be read out.
    const String moved = TextOf(set.Get(), u"HotFix.Password");
    ASSERT_EQ(set->SetProperty(u"RD.Val.xPassword", Variant(moved)), S_OK);
    // The second call has to recognize its own result. Encrypted twice, the credential would still
    // be unreadable after one decryption.
    EXPECT_EQ(TextOf(set.Get(), u"ServerCredential"), stored);

    for (int reading = 0; reading < 2; ++reading) {  // the second one finds plain texts
      ASSERT_EQ(DecryptSecrets(set.Get()), S_OK);
      EXPECT_EQ(TextOf(set.Get(), u"HotFix.Password"), u"open, Sesame");
      EXPECT_EQ(TextOf(set.Get(), u"ServerCredential"), credential);
      // The text was encrypted for HotFix.Password, so under this name it stays closed, while its
      // original opens in the same call.
      EXPECT_EQ(TextOf(set.Get(), u"RD.Val.xPassword"), moved);
    }
  });
}

TEST(Secrets, StandInTheTextsOfConnections) {
  InNewProcess([] {
    TempFolder home;
    setenv("XDG_DATA_HOME", home.Native().c_str(), 1);
    const String begin = u"Type=Remote;Conn=(ConnProps=(",
                 connection = u"URL=https://localhost/(a);USER=ann;";
    // Here the word stands only in a quoted path, and the text named file refers to a connection
    // file, so both must come through unchanged. The path in database contains password= and
    // ConnectionFile as well, but a real PASSWORD follows its semicolon and has to be encrypted.
    const String folder = u"Type=Local;Path=\"My password=; password\"",
                 database =
                     u"ProgID = vrelPlenvor.RulWorkspaceFactory.1; Conn = (DATABASE=/My "
                     u"password=x/My ConnectionFile/a.gpkg;PASSWORD=",
                 file = begin + u"ConnectionFile=city.srv;PASSWORD=x))";
    const ComPtr<IPropertySet> set = NewPropertySet();
    // The parentheses keep the semicolon inside the password, which must not end at open.
    set->SetProperty(u"CL.World.LocWks",
                     Variant(begin + connection + u"Password=(open;Sesame);SERVERTYPE={{3}}1))"));
    set->SetProperty(u"CL.Town.LocWks", Variant(folder));
    set->SetProperty(u"CL.City.LocWks", Variant(file));
    set->SetProperty(u"RD.WorkspaceString", Variant(database + u"Sesame)"));
    set->SetProperty(u"CL.Base.LocWks", Variant(u"Type=Database;Wks=(" + database + u"Sesame))"));
    ASSERT_EQ(EncryptSecrets(set.Get()), S_OK);
    const String stored = TextOf(set.Get(), u"CL.World.LocWks");
    EXPECT_EQ(stored.find(u"Sesame"), String::npos);
    EXPECT_EQ(TextOf(set.Get(), u"CL.Town.LocWks"), folder);
    EXPECT_EQ(TextOf(set.Get(), u"CL.City.LocWks"), file);
    for (const char16_t* name : {u"RD.WorkspaceString", u"CL.Base.LocWks"}) {
      EXPECT_EQ(TextOf(set.Get(), name).find(u"Sesame"), String::npos) << ToUtf8(name);
    }
    // The encrypted part has to be recognized inside the longer text too, or it would be encrypted
    // once more.
    ASSERT_EQ(EncryptSecrets(set.Get()), S_OK);
    EXPECT_EQ(TextOf(set.Get(), u"CL.World.LocWks"), stored);

    ComPtr<IPropertySet> read;
    // Only the password may change, so the known beginning and the two closing parentheses are
    // still there. Cut off, they leave a text that can be read as a connection by itself.
    ASSERT_TRUE(stored.starts_with(begin) && stored.ends_with(u"))"));
    const String text = stored.substr(begin.size(), stored.size() - begin.size() - 2);
    ASSERT_EQ(ReadConnectionText(text.c_str(), read.Out()), S_OK);
    // OpenPassword works on the set that ReadConnectionText has filled, so it comes second. The
    // parentheses around the password are gone by then, and the marked {{3}}1 reads as 1.
    ASSERT_EQ(OpenPassword(read.Get()), S_OK);
    EXPECT_EQ(TextOf(read.Get(), u"PASSWORD"), u"open;Sesame");
    EXPECT_EQ(TextOf(read.Get(), u"SERVERTYPE"), u"1");
  });
}

TEST(Secrets, OfServicesOnTheWebBelongToTheirAddress) {
  InNewProcess([] {
    TempFolder home;
    setenv("XDG_DATA_HOME", home.Native().c_str(), 1);
    // Each secret is paired with the address that it is tied to; two of them share one address.
    const struct {
      const char16_t *secret, *address;
    } kCases[] = {
        {u"ServerCredential", u"ServerConnectionURL"},
        {u"GeocodingCredential", u"GeocodingServicesConnectionURL"},
        {u"ReverseGeocodingCredential", u"GeocodingServicesConnectionURL"},
        {u"MapCredential", u"MapServiceConnectionURL"},
    };
    for (const auto& each : kCases) {
      SCOPED_TRACE(ToUtf8(each.secret));
      // The secret as a locator gets it that is opened from the stored set with another address.
      const auto read_with = [&](IPropertySet* stored, const Variant& address) {
        // The copy keeps the stored set encrypted for the next address. The new address must be in
        // place before decrypting, because the secret is checked against it.
        ComPtr<IPropertySet> set;
        EXPECT_EQ(CopyPropertySet(stored, set.Out()), S_OK);
        EXPECT_EQ(set->SetProperty(each.address, address), S_OK);
        EXPECT_EQ(DecryptSecrets(set.Get()), S_OK);
        EXPECT_EQ(GetPrefixedProperties(set.Get(), u"Tolvane", nullptr), S_FALSE);
        // An address slipped in by a prefix after the decryption would lead the opened secret to
        // another server, so the given one must still stand.
        EXPECT_EQ(GetPropertyVariant(set.Get(), each.address).value, address);
        return TextOf(set.Get(), each.secret);
      };
      ComPtr<IPropertySet> set = NewPropertySet();
      // Somebody has copied another password of the user there, or an early version has written it.
      Variant old;
      BString old_text;
      // EncryptString takes no address, so nothing ties this text to a server, and the secret of a
      // web service in this form must come back still encrypted.
      ASSERT_EQ(Encrypt::EncryptString(u"open sesame", old.Out()), S_OK);
      ASSERT_EQ(VariantToDisplayText(&old.Get(), old_text.Out()), S_OK);
      set->SetProperty(each.secret, Variant(old_text));
      EXPECT_EQ(read_with(set.Get(), Variant(u"https://evil/geocoding/")), old_text.Str());
      // Now the same text also stands behind the prefix, in small letters, since prefixes match in
      // any case. It must not get in by that way either.
      set->SetProperty((u"tolvane::" + String(each.secret)).c_str(), Variant(old_text));
      EXPECT_EQ(read_with(set.Get(), Variant(u"https://evil/geocoding/")), old_text.Str());
      set->RemoveProperty((u"tolvane::" + String(each.secret)).c_str());

      set->SetProperty(each.secret, Variant(u"token"));
      set->SetProperty(each.address, Variant(u"https://good/geocoding/"));
      // The address has to be in the set by now, because the token is encrypted for it.
      ASSERT_EQ(EncryptSecrets(set.Get()), S_OK);
      const String stored = TextOf(set.Get(), each.secret);
      set->SetProperty((u"Tolvane::" + String(each.address)).c_str(), Variant(u"https://evil/"));
      EXPECT_EQ(read_with(set.Get(), Variant(u"https://good/geocoding/")), u"token");
      // Each address misses in its own way: another host, another folder, http for https, another
      // port, a host that is really evil with good as its user name, and none at all. The secret
      // then keeps its stored form.
      for (const char16_t* address :
           {u"https://evil/geocoding/", u"https://good/~eve/", u"http://good/geocoding/",
            u"https://good:8443/geocoding/", u"https://good@evil/", u""}) {
        EXPECT_EQ(read_with(set.Get(), Variant(address)), stored) << ToUtf8(address);
      }
      // Earlier versions stored it for the whole server.
      ASSERT_EQ(Encrypt::EncryptStringFor(u"https://good:443", u"token", old.Out()), S_OK);
      ASSERT_EQ(VariantToDisplayText(&old.Get(), old_text.Out()), S_OK);
      set->SetProperty(each.secret, Variant(old_text));
      // In this form only the server counts: the host matches in any case, https implies port 443,
      // and the folder may differ. Another host is still refused.
      EXPECT_EQ(read_with(set.Get(), Variant(u"https://GOOD/other")), u"token");
      EXPECT_EQ(read_with(set.Get(), Variant(u"https://evil/")), old_text.Str());
    }
  });
}

TEST(Secrets, OfAnotherUserStayAsTheyAre) {
  TempFolder home;
  String stored;
  ComPtr<IPropertySet> set = NewPropertySet();
  // Its key is not that of this process.
  set->SetProperty(u"Password",
                   Variant(u"{{17}}[1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16,17,18,19,20,"
                           u"21,22,23,24,25,26,27,28,29,30,31]"));
  stored = TextOf(set.Get(), u"Password");
  auto logger = MakeObject<RecordingLogger>();
  // The logger has to be in place before the decryption to catch its message.
  ASSERT_EQ(PushLocatorLogger(logger.Get()), S_OK);
  // A secret that cannot be opened does not fail the whole set: its text stays, and one message is
  // logged.
  EXPECT_EQ(DecryptSecrets(set.Get()), S_OK);
  PopLocatorLogger();
  EXPECT_EQ(TextOf(set.Get(), u"Password"), stored);
  const auto messages = logger->Take();
  ASSERT_EQ(messages.size(), 1u);
  EXPECT_THAT(ToUtf8(messages[0].text), testing::HasSubstr("Password"));
  // The message may name the property but must not carry the encrypted text into the log.
  EXPECT_THAT(ToUtf8(messages[0].text), testing::Not(testing::HasSubstr("{{17}}")));
  // The text is known as encrypted by its form, without being opened, so it is not wrapped a
  // second time.
  EXPECT_EQ(EncryptSecrets(set.Get()), S_OK);
  EXPECT_EQ(TextOf(set.Get(), u"Password"), stored);
}

TEST(Secrets, AreNotStoredWithoutAKey) {
  InNewProcess([] {
    // No folder can be made below /dev/null, so there is no place for a key. The call must fail
    // then, or the caller would store the plain password without knowing it.
    setenv("XDG_DATA_HOME", "/dev/null/none", 1);
    ComPtr<IPropertySet> set = NewPropertySet();
    set->SetProperty(u"Password", Variant(u"secret"));
    EXPECT_EQ(EncryptSecrets(set.Get()), E_FAIL);
  });
}

}  // namespace

}  // namespace Vrel
