/*
 * Writes sets of properties as one line of NAME=value parts, reads them back and checks how a
 * password is hidden in between. Writing replaces PASSWORD by ENCRYPTED_PASSWORD, reading leaves
 * that as it is, and OpenPassword has to be called to get the password again. It opens only for
 * the server addresses it was hidden for. Values that could be misread are put in parentheses, and
 * what would not survive the way back is refused.
 */
#include <gtest/gtest.h>

#include "new_process.h"
#include "new_set.h"
#include "platform/com/com_object.h"
#include "platform/core/encrypt.h"
#include "platform/core/values.h"
#include "platform/data/names.h"
#include "platform/data/property_set.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

// The code is dropped on purpose: a property that is missing reads as an empty Variant, which the
// tests compare with.
Variant ValueIn(IPropertySet* set, const char16_t* name) {
  Variant value;
  set->GetProperty(name, value.Out());
  return value;
}

Variant ArrayOf(std::initializer_list<const char16_t*> texts) {
  SAFEARRAY* array = SafeArrayCreateVector(VT_BSTR, static_cast<uint32_t>(texts.size()));
  uint32_t at = 0;
  for (const char16_t* text : texts) SafeArrayPutElement(array, at++, Variant(text));
  return Variant::Array(array);
}

TEST(ConnectionText, KeepsValuesAndHidesThePassword) {
  // Changes the environment, so it runs in a process of its own and leaves the other tests alone.
  InNewProcess([] {
    TempFolder home;
    // Hiding a password needs a data folder that can be written, as
    // FailsWhereThePasswordCannotBeHidden shows.
    setenv("XDG_DATA_HOME", home.Native().c_str(), 1);
    ComPtr<IPropertySet> set =
        NewSet({{u"DATABASE", Variant(u"a;b(c)")}, {u"PASSWORD", Variant(u"Tiger")}});
    BString text;
    ASSERT_EQ(WriteConnectionText(set.Get(), text.Out()), S_OK);
    // The semicolon would end the value, so it gets parentheses; the balanced pair inside does no
    // harm. The hidden password is an array of bytes, kind 17.
    EXPECT_TRUE(text.View().starts_with(u"DATABASE=(a;b(c));ENCRYPTED_PASSWORD={{17}}["))
        << ToUtf8(text);
    EXPECT_EQ(text.View().find(u"Tiger"), String::npos);
    // Only the written text hides the password; the caller's set keeps it readable.
    EXPECT_EQ(ValueIn(set.Get(), u"PASSWORD"), Variant(u"Tiger"));

    ComPtr<IPropertySet> read;
    ASSERT_EQ(ReadConnectionText(text.c_str(), read.Out()), S_OK);
    EXPECT_EQ(ValueIn(read.Get(), u"DATABASE"), Variant(u"a;b(c)"));
    EXPECT_EQ(ValueIn(read.Get(), u"PASSWORD"), Variant());
    ASSERT_EQ(OpenPassword(read.Get()), S_OK);
    // Equal content also means that ENCRYPTED_PASSWORD is gone once the password is open.
    EXPECT_TRUE(SameContent(read.Get(), set.Get()));
  });
}

TEST(ConnectionText, AServersPasswordIsForItsAddresses) {
  InNewProcess([] {
    TempFolder home;
    setenv("XDG_DATA_HOME", home.Native().c_str(), 1);
    // The password is hidden in the `stored` set and opened in the `changed` one. A changed, added
    // or missing address refuses it, and another path on the same host is another address.
    // HTTPTIMEOUT is no address, and neither is DATABASE, so those may differ.
    const struct {
      const char16_t *stored, *changed;
      bool is_read;
    } kCases[] = {
        {u"URL=https://good/a", u"URL=https://good/a;HTTPTIMEOUT=5", true},
        {u"URL=https://good/a", u"URL=https://good/~eve", false},
        {u"URL=https://good/a", u"URL=https://good/a;restUrl=https://good/~eve", false},
        {u"URL=https://good/a;TokenServiceUrl=https://login/", u"URL=https://good/a", false},
        {u"URL=https://good/a", u"URL=https://evil/a", false},
        {u"URL=https://good/a", u"URL=https://good/a;TokenServiceUrl=https://evil/", false},
        {u"URL=https://good/a;restUrl=https://good/r", u"URL=https://good/a;restUrl=https://evil/r",
         false},
        {u"CONNECTIONTYPE=2", u"CONNECTIONTYPE=2;URL=https://evil/", false},
        {u"DATABASE=a", u"DATABASE=b", true},
        {u"DATABASE=a", u"URL=https://evil/", false},
    };
    for (const auto& each : kCases) {
      SCOPED_TRACE(ToUtf8(each.changed));
      ComPtr<IPropertySet> stored, changed;
      ASSERT_EQ(ReadConnectionText(each.stored, stored.Out()), S_OK);
      ASSERT_EQ(ReadConnectionText(each.changed, changed.Out()), S_OK);
      stored->SetProperty(u"PASSWORD", Variant(u"Tiger"));
      ASSERT_EQ(HidePassword(stored.Get()), S_OK);
      // Carries the hidden password over to the other set, as if only the rest of the line had
      // been edited.
      changed->SetProperty(u"ENCRYPTED_PASSWORD", ValueIn(stored.Get(), u"ENCRYPTED_PASSWORD"));
      EXPECT_EQ(OpenPassword(changed.Get()), each.is_read ? S_OK : E_FAIL);
      EXPECT_EQ(ValueIn(changed.Get(), u"PASSWORD"), each.is_read ? Variant(u"Tiger") : Variant());
      // Still opens where it belongs, so a refusal above comes from the addresses and not from a
      // broken password.
      EXPECT_EQ(OpenPassword(stored.Get()), S_OK);
    }
    // Earlier versions stored it for whole servers.
    ComPtr<IPropertySet> old;
    Variant password;
    ASSERT_EQ(ReadConnectionText(u"URL=https://good/b", old.Out()), S_OK);
    // These addresses have a scheme, a host and a port but no path, so the password opens for /b
    // and would for other folders of that server.
    ASSERT_EQ(Encrypt::EncryptStringFor(u"https://good:443\nhttps://good:443\nhttps://good:443",
                                        u"Tiger", password.Out()),
              S_OK);
    old->SetProperty(u"ENCRYPTED_PASSWORD", password);
    EXPECT_EQ(OpenPassword(old.Get()), S_OK);
  });
}

TEST(ConnectionText, ReadsBackWhatItWrote) {
  // Parentheses appear only where the bare text would be read as something else: outer blanks
  // would be trimmed, {{3}}7 would become a number and [a,b] a list. A blank inside a path needs
  // none.
  const struct {
    Variant value;
    const char16_t* written;
  } cases[] = {
      {Variant(u"/data/a b.gpkg"), u"/data/a b.gpkg"},
      {Variant(u""), u""},
      {Variant(u"http://host/x?f=json"), u"http://host/x?f=json"},
      {Variant(u" blank "), u"( blank )"},
      {Variant(u"(a)(b)"), u"((a)(b))"},
      {Variant(u"{{3}}7"), u"({{3}}7)"},
      {Variant(u"[a,b]"), u"([a,b])"},
      {Variant(7), u"{{3}}7"},
      {Variant(true), u"{{11}}-1"},
      {ArrayOf({u"a", u"b"}), u"[a,b]"},
  };
  for (auto& [value, written] : cases) {
    BString text;
    ComPtr<IPropertySet> read;
    // Two properties, because a value that stands alone follows looser rules, as the next test
    // shows.
    ASSERT_EQ(WriteConnectionText(NewSet({{u"K", value}, {u"L", value}}).Get(), text.Out()), S_OK);
    EXPECT_EQ(text.Str(), u"K=" + String(written) + u";L=" + written);
    ASSERT_EQ(ReadConnectionText(text.c_str(), read.Out()), S_OK);
    EXPECT_EQ(ValueIn(read.Get(), u"K"), value) << ToUtf8(written);
    EXPECT_EQ(ValueIn(read.Get(), u"L"), value) << ToUtf8(written);
  }
}

TEST(ConnectionText, RefusesWhatCouldNotBeReadBack) {
  // Parentheses must pair up, an object has no text, and the elements of a list cannot contain the
  // comma or semicolon that separates.
  for (const Variant& value : {Variant(u"a)b"), Variant(u"a(b"), Variant(NewPropertySet()),
                               ArrayOf({u"a,b", u"c"}), ArrayOf({u"a", u"b;c"})}) {
    BString text;
    EXPECT_TRUE(
        Failed(WriteConnectionText(NewSet({{u"K", value}, {u"L", value}}).Get(), text.Out())));
  }
  // But the only one may be the path of a file, with any folders.
  for (const char16_t* path : {u"/1) Towns/a", u"/a(b/c", u"/a;b)/c"}) {
    BString text;
    ComPtr<IPropertySet> read;
    ASSERT_EQ(WriteConnectionText(NewSet({{u"K", Variant(path)}}).Get(), text.Out()), S_OK);
    ASSERT_EQ(ReadConnectionText(text.c_str(), read.Out()), S_OK) << ToUtf8(text);
    EXPECT_EQ(ValueIn(read.Get(), u"K"), Variant(path)) << ToUtf8(text);
  }
  BString text;
  // The name would be read back as A, with the rest of it in the value.
  EXPECT_TRUE(Failed(WriteConnectionText(NewSet({{u"A=B", Variant(1)}}).Get(), text.Out())));
  // In the third line the parentheses match in number only: the first one closes before any is
  // open.
  for (const char16_t* line : {u"A=(b", u"A=b)", u"A=b);C=(d", u"A", u"=b", u"A={{8}}x"}) {
    ComPtr<IPropertySet> set;
    EXPECT_TRUE(Failed(ReadConnectionText(line, set.Out()))) << ToUtf8(line);
    EXPECT_FALSE(set);
  }
  ComPtr<IPropertySet> set;
  // Blanks around names and values are dropped, and empty parts between semicolons are skipped.
  ASSERT_EQ(ReadConnectionText(u" A = b ;; C=d;", set.Out()), S_OK);
  EXPECT_TRUE(SameContent(set.Get(), NewSet({{u"A", Variant(u"b")}, {u"C", Variant(u"d")}}).Get()));
}

TEST(ConnectionText, FailsWhereThePasswordCannotBeHidden) {
  InNewProcess([] {
    // /dev/null is no folder, so nothing can be kept below it.
    setenv("XDG_DATA_HOME", "/dev/null/none", 1);
    ComPtr<IPropertySet> set =
        NewSet({{u"DATABASE", Variant(u"a")}, {u"PASSWORD", Variant(u"Tiger")}});
    BString text;
    // The whole text is refused, since writing it without the password or with a readable one
    // would go unnoticed.
    EXPECT_EQ(WriteConnectionText(set.Get(), text.Out()), E_FAIL);
    EXPECT_TRUE(text.IsNull());
    EXPECT_EQ(HidePassword(set.Get()), E_FAIL);
    // A failed HidePassword must not lose the password: it is removed only once the hidden one
    // exists.
    EXPECT_EQ(ValueIn(set.Get(), u"PASSWORD"), Variant(u"Tiger"));
  });
}

}  // namespace

}  // namespace Vrel
