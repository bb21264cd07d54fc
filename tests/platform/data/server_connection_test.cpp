/*
 * Checks that a server connection copies the properties it is given, and that a trip through its
 * text or through a stream gives back equal content with the password readable in neither. A
 * second test writes small files and expects the connection file reader to take the one that
 * qualifies and to refuse the others. Both look at properties through one helper, which turns a
 * property that cannot be read into a fixed text.
 */
#include "platform/data/server_connection.h"

#include <gtest/gtest.h>

#include <fstream>

#include "new_process.h"
#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/data/names.h"
#include "platform/data/property_set.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

String TextIn(IPropertySet* set, const char16_t* name) {
  Variant value;
  return set->GetProperty(name, value.Out()) == S_OK ? ToText(value) : u"(none)";
}

TEST(ServerConnection, KeepsACopyThatIsLive) {
  // setenv acts on a whole process, so the body gets one of its own and the tests beside it keep
  // their environment.
  InNewProcess([] {
    TempFolder home;
    setenv("XDG_DATA_HOME", home.Native().c_str(), 1);
    ComPtr<IServerConnection> connection = CreateObject<IServerConnection>(kServerConnectionClass);
    ComPtr<IPropertySet> given = NewPropertySet(), held;
    given->SetProperty(u"URL", Variant(u"https://host/services"));
    given->SetProperty(u"PASSWORD", Variant(u"Tiger"));
    ASSERT_EQ(connection->PutProperties(given.Get()), S_OK);
    // The caller's set changes after the call; the connection must still show the first URL below.
    given->SetProperty(u"URL", Variant(u"changed"));
    ASSERT_EQ(connection->GetProperties(held.Out()), S_OK);
    EXPECT_EQ(TextIn(held.Get(), u"URL"), u"https://host/services");
    held->SetProperty(u"HTTPTIMEOUT", Variant(30));

    // Its text and its saved form keep all of it, but nobody reads the password there.
    BString text;
    ASSERT_EQ(connection.As<IServerConnectionText>()->GetConnectionText(text.Out()), S_OK);
    EXPECT_EQ(text.View().find(u"Tiger"), String::npos);
    ComPtr<IPropertySet> read;
    ComPtr<IConnectionTexts> texts = CreateObject<IConnectionTexts>(kConnectionFilesClass);
    ASSERT_EQ(texts->ReadText(text.c_str(), read.Out()), S_OK);
    ComPtr<IServerConnection> second = CreateObject<IServerConnection>(kServerConnectionClass);
    ASSERT_EQ(second->PutProperties(read.Get()), S_OK);
    EXPECT_TRUE(SameContent(second.Get(), connection.Get()));

    ComPtr<IStream> stream = NewMemoryStream();
    connection.As<IName>()->PutNameString(u"Geocoding");
    ASSERT_EQ(connection.As<IPersistStream>()->Save(stream.Get(), VARIANT_FALSE), S_OK);
    uint64_t size = 0;
    stream->GetSize(&size);
    // The stream is searched as UTF-16 units. One unit more than half the size leaves room for an
    // odd number of bytes: 7 bytes need 7 / 2 + 1 = 4 units.
    String bytes(size / 2 + 1, 0);
    // A text may begin at an even or an odd byte of the stream, and a search by whole units sees
    // just one of the two. The second round shifts all by one byte.
    for (int64_t begin : {0, 1}) {
      stream->Seek(begin, IStream::kBegin, nullptr);
      stream->Read(bytes.data(), static_cast<uint32_t>(size), nullptr);
      EXPECT_EQ(bytes.find(u"Tiger"), String::npos);
    }
    stream->Seek(0, IStream::kBegin, nullptr);
    ComPtr<IServerConnection> loaded = CreateObject<IServerConnection>(kServerConnectionClass);
    ASSERT_EQ(loaded.As<IPersistStream>()->Load(stream.Get()), S_OK);
    EXPECT_TRUE(SameContent(loaded.Get(), connection.Get()));
    BString name;
    EXPECT_EQ(loaded.As<IName>()->GetNameString(name.Out()), S_OK);
    EXPECT_EQ(name, u"Geocoding");
  });
}

TEST(ConnectionFiles, TellServerConnectionsFromOtherFiles) {
  TempFolder folder;
  ComPtr<IConnectionFiles> files = CreateObject<IConnectionFiles>(kConnectionFilesClass);
  auto read = [&](std::string_view content, ComPtr<IPropertySet>* set) {
    // The stream is a temporary and closes at the end of this statement, so the content is in the
    // file before ReadFile opens it.
    std::ofstream(folder.Native() + "/c") << content;
    return files->ReadFile((folder / u"c").c_str(), set->Out());
  };
  // The mark at the start, spaces around the equals sign and an empty line do no harm. The first
  // equals sign of a line splits it, so the URL keeps its own.
  ComPtr<IPropertySet> set;
  ASSERT_EQ(read("\xEF\xBB\xBF"
                 "CONNECTIONTYPE = 2\r\n\r\nURL=https://h/x?a=b;c(d\r\nUSER=J\xC3\xBCrg\r\n",
                 &set),
            S_OK);
  EXPECT_EQ(TextIn(set.Get(), u"URL"), u"https://h/x?a=b;c(d");
  EXPECT_EQ(TextIn(set.Get(), u"USER"), u"J\u00FCrg");

  const std::string too_large = "CONNECTIONTYPE=2\nURL=" + std::string(100'000, 'x');
  // The length 20 is given because the text ends in a zero byte, at which a plain literal would
  // stop.
  for (std::string_view other :
       {std::string_view("DATABASE=/a.gpkg\nCONNECTIONTYPE=2\n"), std::string_view("\n\n"),
        std::string_view(""), std::string_view("CONNECTIONTYPE=2\nno key"),
        std::string_view("CONNECTIONTYPE=2\nA=\0", 20), std::string_view(too_large)}) {
    EXPECT_TRUE(Failed(read(other, &set))) << other.substr(0, 40);
    // The set was filled by the good file above, so a failed read must leave it empty and not with
    // an old result.
    EXPECT_FALSE(set);
  }
  EXPECT_TRUE(Failed(files->ReadFile((folder / u"missing").c_str(), set.Out())));
  EXPECT_TRUE(Failed(files->ReadFile((folder / u"").c_str(), set.Out())));
}

}  // namespace

}  // namespace Vrel
