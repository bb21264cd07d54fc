/*
 * These tests cover LocatorWorkspaceName, which holds one place at a time: a folder, a database or
 * a server connection. They set places one after another and check the kind, the path and the
 * objects handed out. They then save names and load them into fresh objects, feed in damaged
 * bytes, and finally open a name to reach the folder's workspace.
 */
#include "workspaces/names/locator_workspace_name.h"

#include "document_stream.h"
#include "module/values/objects.h"
#include "platform/core/saved_objects.h"
#include "workspaces/folder/folder_test.h"

namespace Vrel {

namespace {

class WorkspaceNameTest : public FolderTest {
 protected:
  static ComPtr<IServerConnection> NewServer() {
    auto server = CreateObject<IServerConnection>(kServerConnectionClass);
    const auto properties = NewPropertySet();
    properties->SetProperty(u"URL", Variant(u"https://localhost/services"));
    server->PutProperties(properties.Get());
    return server;
  }
  static int32_t KindOf(ILocatorWorkspaceName* name) {
    int32_t kind = -1;
    name->GetKind(&kind);
    return kind;
  }
  // Saves the object, checks that the announced size was large enough, and rewinds the stream so
  // that the caller can read at once.
  static ComPtr<IStream> Saved(IPersistStream* object) {
    ComPtr<IStream> stream = NewMemoryStream();
    uint64_t size = 0, largest = 0;
    EXPECT_EQ(S_OK, object->Save(stream.Get(), VARIANT_TRUE));
    stream->GetSize(&size);
    EXPECT_EQ(S_OK, object->GetSizeMax(&largest));
    EXPECT_LE(size, largest);
    stream->Seek(0, IStream::kBegin, nullptr);
    return stream;
  }
};

// One object is used throughout, so each setter has to replace whatever the one before it left.
TEST_F(WorkspaceNameTest, TheLastPlaceCounts) {
  const auto name = MakeObject<LocatorWorkspaceName>();
  BString path;
  ComPtr<IWorkspaceName> database;
  ComPtr<IServerConnection> server;
  uint64_t size = 0;
  EXPECT_EQ(ILocatorWorkspaceName::kNothing, KindOf(name.Get()));
  EXPECT_EQ(S_OK, name->GetSizeMax(&size));
  EXPECT_EQ(26u, size);

  // The kind follows from the factory's class. All four names carry /data/x, but the enterprise
  // database reports an empty path; a null path means that it isn't checked.
  const struct {
    GUID factory;
    int32_t kind;
    const char16_t* path;
  } cases[] = {
      {kFolderWorkspaceFactoryClass, ILocatorWorkspaceName::kFolder, u"/data/x"},
      {kFileWorkspaceFactoryClass, ILocatorWorkspaceName::kLocalGeodatabase, u"/data/x"},
      {kEnterpriseWorkspaceFactoryClass, ILocatorWorkspaceName::kEnterpriseDatabase, u""},
      {Uuid("11111111-2222-3333-4444-555555555555"), ILocatorWorkspaceName::kOther, nullptr},
  };
  for (const auto& each : cases) {
    ASSERT_EQ(S_OK, name->SetWorkspaceName(NewWorkspaceName(each.factory, u"/data/x").Get()));
    EXPECT_EQ(each.kind, KindOf(name.Get()));
    if (each.path) EXPECT_EQ(S_OK, name->GetPath(path.Out()));
    if (each.path) EXPECT_EQ(path, each.path) << each.kind;
  }
  ASSERT_EQ(S_OK, name->SetPath(u"/data"));
  EXPECT_EQ(ILocatorWorkspaceName::kFolder, KindOf(name.Get()));
  // A path set directly can also be had as a workspace name, with the same path in it.
  ASSERT_EQ(S_OK, name->GetWorkspaceName(database.Out()));
  database->GetPath(path.Out());
  EXPECT_EQ(path, u"/data");
  // The place is a folder now, so there is no connection to give out.
  EXPECT_EQ(E_UNEXPECTED, name->GetServerConnection(server.Out()));

  ASSERT_EQ(S_OK, name->SetServerConnection(NewServer().Get()));
  EXPECT_EQ(ILocatorWorkspaceName::kServer, KindOf(name.Get()));
  // With a server as the place this succeeds with null, so the pointer needs a check and not just
  // the result.
  EXPECT_EQ(S_OK, name->GetWorkspaceName(database.Out()));
  EXPECT_FALSE(database);
  VARIANT_BOOL is_supported = VARIANT_TRUE;
  EXPECT_EQ(S_OK, name->IsSupported(0, &is_supported));
  EXPECT_FALSE(is_supported);
}

TEST_F(WorkspaceNameTest, APlaceIsReadBack) {
  // The stream reports a document version, and saving takes account of it: what can be stored
  // differs between 0 and 9.
  for (int32_t document_version : {0, 9}) {
    for (int place = 0; place < 3; ++place) {
      const auto name = MakeObject<LocatorWorkspaceName>();
      name->PutNameString(u"Shown");
      if (place == 0) name->SetPath(u"/data/town");
      if (place == 1) {
        name->SetWorkspaceName(NewWorkspaceName(kFileWorkspaceFactoryClass, u"/data/x.gdb").Get());
      }
      if (place == 2) name->SetServerConnection(NewServer().Get());
      const auto stream = MakeObject<DocumentStream>(document_version);
      ASSERT_EQ(S_OK, name->Save(stream.Get(), VARIANT_TRUE));
      stream->Seek(0, IStream::kBegin, nullptr);
      const auto loaded = MakeObject<LocatorWorkspaceName>();
      ASSERT_EQ(S_OK, loaded->Load(stream.Get()));
      BString text, path;
      loaded->GetNameString(text.Out());
      EXPECT_EQ(text, u"Shown");
      loaded->GetPath(path.Out());
      constexpr const char16_t* kPaths[] = {u"/data/town", u"/data/x.gdb", u""};
      EXPECT_EQ(path, kPaths[place]);
      // Only a server saved for version 0 is lost. There the expected kind is 0, and for the other
      // five combinations it is that of the name saved.
      EXPECT_EQ(document_version == 0 && place == 2 ? 0 : KindOf(name.Get()), KindOf(loaded.Get()));
    }
  }
}

TEST_F(WorkspaceNameTest, DamagedStreamsChangeNothing) {
  const auto name = MakeObject<LocatorWorkspaceName>();
  name->SetPath(u"/data/town");
  // The buffer is larger than needed and is cut to the count read, since zeros left at the end
  // would make the shortened streams below meaningless.
  std::string bytes(200, '\0');
  uint32_t length = 0;
  Saved(name.Get())->Read(bytes.data(), 200, &length);
  bytes.resize(length);
  const auto other = MakeObject<LocatorWorkspaceName>();
  other->SetPath(u"/other");
  // Loads go into the same object, so that a failed one which changed something is noticed in its
  // path afterwards.
  const auto load = [&](const std::string& damaged) {
    ComPtr<IStream> stream = NewMemoryStream();
    stream->Write(damaged.data(), static_cast<uint32_t>(damaged.size()), nullptr);
    stream->Seek(0, IStream::kBegin, nullptr);
    return other->Load(stream.Get());
  };
  BString path;
  for (size_t cut = 0; cut < bytes.size(); ++cut) {
    EXPECT_TRUE(Failed(load(bytes.substr(0, cut)))) << cut;
  }
  std::string newer = bytes;
  // The first byte decides whether the form is known; 3 is refused even though the rest is intact.
  newer[0] = 3;
  EXPECT_EQ(E_FAIL, load(newer));
  // The path has to be checked before the next loop, where a changed stream may still be readable
  // and replace it.
  other->GetPath(path.Out());
  EXPECT_EQ(path, u"/other");
  for (size_t i = 0; i < bytes.size(); ++i) {
    std::string changed = bytes;
    // Flips the highest and the lowest bit of one byte, so 0x41 becomes 0xC0. The result isn't
    // checked, as some changes still give a readable stream; what counts is that loading returns.
    changed[i] = static_cast<char>(changed[i] ^ 0x81);
    load(changed);
  }
}

TEST_F(WorkspaceNameTest, OpensItsFolder) {
  const auto name = MakeObject<LocatorWorkspaceName>();
  name->SetPath((folder / u"").c_str());
  ComPtr<ILocalLocatorWorkspace> opened;
  ASSERT_EQ(S_OK, OpenName(static_cast<IName*>(name.Get()), opened.Out()));
  BString path;
  opened->GetFolderPath(path.Out());
  EXPECT_EQ(folder / u"", path.Str());
  name->SetPath((folder / u"missing").c_str());
  // A missing folder shows only on opening, as setting its path doesn't look at the disk result
  // here.
  EXPECT_EQ(E_FAIL, OpenName(static_cast<IName*>(name.Get()), opened.Out()));
}

}  // namespace

}  // namespace Vrel
