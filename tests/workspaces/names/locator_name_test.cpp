/*
 * These tests exercise LocatorName against a real folder workspace holding the locator Streets. A
 * name is saved to a stream, loaded into another object and opened; damaged streams must leave the
 * loaded name as it was. Metadata is read from and written to the definition file beside the
 * locator, so the tests replace or delete that file between calls and read it back.
 */
#include "workspaces/names/locator_name.h"

#include "module/values/objects.h"
#include "workspaces/folder/folder_test.h"

namespace Vrel {

namespace {

class LocatorNameTest : public FolderTest {
 protected:
  LocatorNameTest() { EXPECT_EQ(S_OK, Add(workspace.Get(), u"Streets")); }

  // Sets the name and its workspace directly, without looking the locator up, so the tests hold
  // the class itself and can reach its setters.
  ComPtr<LocatorName> NewName(const char16_t* text) {
    auto name = MakeObject<LocatorName>();
    ComPtr<ILocatorWorkspaceName> place;
    workspace->GetLocatorWorkspaceName(place.Out());
    name->SetName(text);
    name->SetWorkspaceName(place.Get());
    return name;
  }
  // The text stays empty when the file can't be read; the last check on metadata relies on this.
  std::string Definition() const {
    std::string text;
    ReadWholeFile(folder / u"Streets.loc.xml", &text);
    return text;
  }
};

TEST_F(LocatorNameTest, ASavedNameOpensItsLocator) {
  ComPtr<ILocatorName> name;
  ASSERT_EQ(S_OK, workspace->GetLocatorName(u"streets", name.Out()));
  const auto saved = name.As<IPersistStream>();
  ComPtr<IStream> stream = NewMemoryStream();
  uint64_t size = 0, largest = 0;
  ASSERT_EQ(S_OK, saved->Save(stream.Get(), VARIANT_TRUE));
  stream->GetSize(&size);
  EXPECT_EQ(S_OK, saved->GetSizeMax(&largest));
  // GetSizeMax is an upper bound, so the bytes written may be fewer, but never more.
  EXPECT_LE(size, largest);
  // Saving leaves the position at the end, so the stream must be rewound before it is loaded.
  stream->Seek(0, IStream::kBegin, nullptr);

  const auto loaded = MakeObject<LocatorName>();
  loaded->GetSizeMax(&size);
  EXPECT_EQ(34u, size);
  ComPtr<IUnknown> nothing;
  // A name without a workspace has nothing to open.
  EXPECT_EQ(E_UNEXPECTED, loaded->Open(nothing.Out()));
  ASSERT_EQ(S_OK, loaded->Load(stream.Get()));
  BString text;
  loaded->GetDescription(text.Out());
  EXPECT_EQ(text, u"From a test");
  ComPtr<ILocator> locator;
  ASSERT_EQ(S_OK, OpenName(loaded->Identity(), locator.Out()));
  locator->GetName(text.Out());
  // The name was asked for as "streets", yet the locator opens under its own spelling.
  EXPECT_EQ(text, u"Streets");

  ComPtr<IStream> newer = NewMemoryStream();
  // The length is given because the text contains a zero byte. A stream beginning with 2 and 0 is
  // refused.
  newer->Write("\2\0", 2, nullptr);
  newer->Seek(0, IStream::kBegin, nullptr);
  EXPECT_EQ(E_FAIL, loaded->Load(newer.Get()));

  // One that was cut changes nothing.
  stream->Seek(0, IStream::kBegin, nullptr);
  std::string bytes(largest, '\0');
  uint32_t length = 0;
  stream->Read(bytes.data(), static_cast<uint32_t>(bytes.size()), &length);
  // A different name is set first, so that a failed load which had already taken over part of the
  // saved one would show.
  ASSERT_EQ(S_OK, loaded->SetName(u"Roads"));
  // Every shorter beginning of the saved bytes is tried, from the empty one up to one byte short
  // of the whole.
  for (uint32_t cut = 0; cut < length; ++cut) {
    ComPtr<IStream> part = NewMemoryStream();
    part->Write(bytes.data(), cut, nullptr);
    part->Seek(0, IStream::kBegin, nullptr);
    EXPECT_TRUE(Failed(loaded->Load(part.Get()))) << cut;
  }
  loaded->GetName(text.Out());
  EXPECT_EQ(text, u"Roads");
}

TEST_F(LocatorNameTest, StylesHaveNoPrivileges) {
  const auto name = NewName(u"Streets");
  const ComPtr<ILocatorName> face(name.Get());
  EXPECT_TRUE(face.As<ISQLPrivilege>());
  name->SetStyleFlag(VARIANT_TRUE);
  // The interface depends on the flag: a style no longer answers to it, and the method itself
  // refuses as well.
  EXPECT_FALSE(face.As<ISQLPrivilege>());
  int32_t privileges;
  EXPECT_EQ(E_NOTIMPL, name->GetPrivileges(&privileges));
  BString shown;
  // Until a display name is set, the plain name is shown.
  name->GetDisplayName(shown.Out());
  EXPECT_EQ(shown, u"Streets");
  name->SetDisplayName(u"Town");
  name->GetDisplayName(shown.Out());
  EXPECT_EQ(shown, u"Town");
}

// What describes a locator to people stands in its definition, of which the rest must stay.
TEST_F(LocatorNameTest, MetadataWithinADefinition) {
  const auto name = NewName(u"Streets");
  ComPtr<IPropertySet> metadata;
  WriteWholeFile(folder / u"Streets.loc.xml",
                 "<locators><locator><name>S</name><metadata><Title>Old</Title></metadata>"
                 "</locator></locators>");
  ASSERT_EQ(S_OK, name->GetMetadata(metadata.Out()));
  EXPECT_EQ(u"Old", TextOf(metadata.Get(), u"Title"));
  metadata->SetProperty(u"Title", Variant(u"New"));
  ASSERT_EQ(S_OK, name->PutMetadata(metadata.Get()));
  // Writing metadata replaces only that part of the definition; the name element beside it must
  // survive.
  EXPECT_NE(std::string::npos, Definition().find("<name>S</name>"));
  EXPECT_NE(std::string::npos, Definition().find("<Title>New</Title>"));
  VARIANT_BOOL can_edit = VARIANT_FALSE;
  EXPECT_EQ(S_OK, name->CanEdit(&can_edit));
  EXPECT_TRUE(can_edit);

  // Neither is a damaged definition written over, nor is a missing one a reason to refuse.
  WriteWholeFile(folder / u"Streets.loc.xml", "<locators>");
  // The root element is never closed, so the definition can't be read. Both calls have to fail
  // before they write, or the rest of the user's file would be lost.
  EXPECT_TRUE(Failed(name->PutMetadata(metadata.Get())));
  EXPECT_TRUE(Failed(name->Synchronize()));
  EXPECT_EQ("<locators>", Definition());
  DeleteFile(folder / u"Streets.loc.xml");
  ComPtr<IPropertySet> none;
  // A missing definition gives a property set, not null, so callers needn't check for one.
  EXPECT_EQ(S_OK, name->GetMetadata(none.Out()));
  EXPECT_TRUE(none);
  EXPECT_EQ(S_OK, name->PutMetadata(metadata.Get()));
  EXPECT_EQ(S_OK, name->Synchronize());
  ASSERT_EQ(S_OK, name->GetMetadata(metadata.Out()));
  EXPECT_EQ(u"New", TextOf(metadata.Get(), u"Title"));
  // Synchronize adds what comes from the locator and keeps the title written just before.
  EXPECT_EQ(u"Streets", TextOf(metadata.Get(), u"FromLocator"));

  ASSERT_EQ(S_OK, workspace->DeleteLocator(u"Streets"));
  // With the locator deleted, writing must fail and must not create a definition file for it.
  EXPECT_EQ(kLocatorNotFound, name->PutMetadata(metadata.Get()));
  EXPECT_EQ("", Definition()) << "of a locator that is gone";
}

}  // namespace

}  // namespace Vrel
