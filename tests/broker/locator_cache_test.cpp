#include "broker/locator_cache.h"

#include <sys/stat.h>
#include <unistd.h>

#include "author_of.h"
#include "composite/participant_settings.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/composite_locator.h"
#include "interfaces/locators/locator_impl.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "module/workspaces/test_locators.h"
#include "new_set.h"
#include "platform/data/store_fixture.h"
#include "platform/system/files.h"
#include "platform/system/privacy.h"

namespace Vrel {

namespace {

using Geocoding::CRefHandle;
using Record = SRemoteAddressLocatorCache;

// A locator on a server, and what stands for it when it was made from its description.
class RemoteLocator final : public PlainLocator<ILocatorImpl, IRemoteLocatorInit, IAddressInputs,
                                                IAddressGeocoding, OnDemand<ICompositeLocator>> {
 public:
  static inline int asked = 0;
  static inline CRefHandle<Record> made_from;
  static inline String connected_to;

  RemoteLocator() = default;
  explicit RemoteLocator(StringArray participants) : participants_(std::move(participants)) {}

  HRESULT Init(Record* record, IPropertySet* connection) override {
    made_from = CRefHandle<Record>(record);
    return GetPropertyAsString(connection, u"URL", &connected_to);
  }
  HRESULT GetServerProperties(IPropertySet** out) override {
    // The connection file is expected to be missing from what the cache stores.
    return NewSet({{u"Count", Variant(7)}, {u"connectionfile", Variant(u"/a")}}).CopyTo(out);
  }
  HRESULT GetProperties(IPropertySet** out) override {
    // Counts the requests to the server, one for each locator that is described.
    ++asked;
    // The same secret word stands at several places, also inside a nested set, so one search of
    // the file finds any that slipped through. The note has blanks, an ampersand and line ends,
    // which XML would change if they were not written with care.
    const auto nested = NewSet({{u"PASSWORD", Variant(u"hunter2")}, {u"USER", Variant(u"ann")}});
    return NewSet({{u"ServerObjectURL", Variant(u"https://hunter2")},
                   {u"ProxyPassword", Variant(u"hunter2")},
                   {u"apicredential", Variant(u"hunter2")},
                   {u"Connection", Variant(nested)},
                   {u"Note", Variant(u" R&D\r\n")}})
        .CopyTo(out);
  }
  HRESULT GetAddressFields(IFields** out) override {
    return MakeFields({{u"Street", kFieldText, 50}, {u"City", kFieldText, 30}}).CopyTo(out);
  }
  // One field has a single text and the others an array, and both forms have to survive the file.
  HRESULT GetDefaultInputFieldNames(const char16_t* field, VARIANT* out) override {
    *out = (ViewOf(field) == u"City" ? Variant(u"Town") : StringArrayToSafeArray({u"a", u"b"}))
               .Detach();
    return S_OK;
  }
  HRESULT GetMatchFields(IFields** out) override {
    return MakeFields({{u"Shape", kFieldGeometry}}).CopyTo(out);
  }
  HRESULT ListParticipantNames(VARIANT* out) override {
    *out = StringArrayToSafeArray(participants_).Detach();
    return S_OK;
  }
  HRESULT FindParticipantLocator(const char16_t* name, ILocator** out) override {
    // "self" lists itself for ever.
    StringArray next;
    if (ViewOf(name) == u"self") next = {u"self"};
    return MakeObject<RemoteLocator>(next).CopyTo(out);
  }

  HRESULT SetName(const char16_t* name) override {
    name_ = name;
    return S_OK;
  }
  HRESULT GetName(BSTR* out) override { return HandOut(name_, out); }
  HRESULT SetCategory(const char16_t*) override { return S_OK; }
  HRESULT SetProperties(IPropertySet*) override { return E_NOTIMPL; }
  HRESULT GeocodeAddress(IPropertySet*, IPropertySet**) override { return E_NOTIMPL; }
  HRESULT MatchTable(ITable*, const char16_t*, const char16_t*, IUnknown*, const char16_t*,
                     IPropertySet*, ITrackCancel*) override {
    return E_NOTIMPL;
  }
  HRESULT CheckLocatorValid() override { return S_OK; }

 protected:
  // Only a locator with participants shows itself as a composite. North and South therefore end
  // the descent, while "self" leads on to another one of its kind.
  void* QueryMore(const GUID& iid) override {
    return iid == ICompositeLocator::kIid && !participants_.empty()
               ? static_cast<ICompositeLocator*>(this)
               : nullptr;
  }

 private:
  const StringArray participants_;
  String name_;
};

// The locators of a server: "World" is a composite.
template <class... MoreFaces>
class Workspace : public TestWorkspace<MoreFaces...> {
 public:
  HRESULT GetLocator(const char16_t* name, ILocator** out) override {
    StringArray participants;
    // Describing "World" takes three requests: its own and those of its two participants.
    if (ViewOf(name) == u"World") participants = {u"North", u"South"};
    if (ViewOf(name) == u"Endless") participants = {u"self"};
    return MakeObject<RemoteLocator>(participants).CopyTo(out);
  }
};
class ServerWorkspace final : public Workspace<IServerWorkspace> {
 public:
  HRESULT GetServer(IServerConnection** out) override {
    const auto server = CreateObject<IServerConnection>(kServerConnectionClass);
    server->PutProperties(NewSet({{u"URL", Variant(u"https://maps.example")}}).Get());
    return server.CopyTo(out);
  }
};

class LocatorCacheTest : public testing::Test {
 protected:
  LocatorCacheTest() { RemoteLocator::asked = 0; }
  // The record is held by a static, so it would otherwise outlive the test.
  ~LocatorCacheTest() override { RemoteLocator::made_from.Reset(); }

  // Whether the locator was known; its description is then in RemoteLocator::made_from.
  static bool Get(CLocatorCache* cache, const char16_t* name) {
    // Fetches one locator through the cache and checks what holds whether it was known or not: it
    // bears the wanted name, is connected to the server and counts as a remote one.
    bool was_known = false;
    ComPtr<ILocator> locator;
    EXPECT_EQ(S_OK, cache->CacheLocator(name, name, MakeObject<ServerWorkspace>().Get(), &was_known,
                                        locator.Out()));
    BString own_name;
    locator->GetName(own_name.Out());
    EXPECT_EQ(name, own_name.Str());
    EXPECT_EQ(u"https://maps.example", RemoteLocator::connected_to);
    EXPECT_TRUE(IsOnServer(locator.Get()));  // and gets many rows of a table at once
    return was_known;
  }
  // The status and the result differ: S_OK with false means that there was nothing to write,
  // S_FALSE that it could not be written.
  static bool Save(CLocatorCache* cache, HRESULT result = S_OK) {
    bool was_written = false;
    EXPECT_EQ(result, cache->Save(&was_written));
    return was_written;
  }
  void Write(const char* text) { ASSERT_TRUE(WriteWholeFile(path, text)); }

  TempFolder folder;
  const String path = folder / u"broker.cache";
};
class LocatorCacheTestWithProxies : public LocatorCacheTest {
 protected:
  ClassForTest<RemoteLocator, kRemoteLocatorClass> proxies_;
};

TEST_F(LocatorCacheTestWithProxies, AsksNoServerForWhatItHasStored) {
  CLocatorCache first;
  // A file that does not exist yet is no error and gives an empty cache.
  ASSERT_EQ(S_OK, first.Load(path));
  EXPECT_FALSE(Get(&first, u"World"));
  EXPECT_EQ(3, RemoteLocator::asked);
  EXPECT_TRUE(Get(&first, u"World"));
  const CRefHandle<Record> live = RemoteLocator::made_from;
  EXPECT_TRUE(Save(&first));
  // Nothing has changed since the last time, so the file is not written again.
  EXPECT_FALSE(Save(&first));

  CLocatorCache second;
  ASSERT_EQ(S_OK, second.Load(path));
  EXPECT_TRUE(Get(&second, u"World"));
  // Still the three requests of the first cache: the second one took everything from the file.
  EXPECT_EQ(3, RemoteLocator::asked);
  const CRefHandle<Record> read = RemoteLocator::made_from;
  // Two different records, so the comparisons below are really between what was described and what
  // was read.
  ASSERT_NE(live.Get(), read.Get());
  EXPECT_TRUE(SameContent(live->address_fields.Get(), read->address_fields.Get()));
  EXPECT_TRUE(SameContent(live->result_fields.Get(), read->result_fields.Get()));
  EXPECT_FALSE(read->candidate_fields);
  EXPECT_FALSE(read->single_line_address_field);
  ASSERT_EQ(2u, read->sub_locators.size());
  EXPECT_TRUE(read->sub_locators.at(u"South")->address_fields);
  const auto names = [&](const char16_t* field) {
    StringArray texts;
    GetBstrArrayFromVariant(read->address_default_field_names.at(field), &texts);
    return texts;
  };
  EXPECT_EQ(names(u"Street"), (StringArray{u"a", u"b"}));
  EXPECT_EQ(names(u"City"), (StringArray{u"Town"}));

  // No address of the server and no secret.
  std::string bytes;
  ASSERT_TRUE(ReadWholeFile(path, &bytes));
  // The file is in UTF-16, so its bytes are looked at two by two.
  const std::u16string_view text(reinterpret_cast<const char16_t*>(bytes.data()), bytes.size() / 2);
  EXPECT_EQ(text.find(u"hunter2"), text.npos);
  // Shows that the text is read rightly; otherwise the search for the secret would find nothing in
  // any case.
  EXPECT_NE(text.find(u"\"North\""), text.npos);
  EXPECT_TRUE(SameContent(read->server_properties.Get(), NewSet({{u"Count", Variant(7)}}).Get()));
  // The URL, the proxy password, the credential and the nested password are gone, while the user
  // and the note are kept unchanged.
  EXPECT_TRUE(SameContent(read->properties.Get(),
                          NewSet({{u"Connection", Variant(NewSet({{u"USER", Variant(u"ann")}}))},
                                  {u"Note", Variant(u" R&D\r\n")}})
                              .Get()));
}

TEST_F(LocatorCacheTestWithProxies, SaysWhyItCannotBeWrittenAndTriesAgain) {
  CLocatorCache cache;
  ASSERT_EQ(S_OK, cache.Load(folder / u"missing/broker.cache"));
  // The cache is still empty, so the missing folder does not matter yet.
  EXPECT_FALSE(Save(&cache));
  Get(&cache, u"World");
  EXPECT_FALSE(Save(&cache, S_FALSE));
  EXPECT_EQ(u"Path to file \"" + (folder / u"missing/broker.cache") + u"\" not found.",
            cache.TakeMessage());
  ASSERT_TRUE(CreateFolder(folder / u"missing"));
  // After a failure the entries still count as unsaved, so the next attempt writes them.
  EXPECT_TRUE(Save(&cache));

  // One that lists itself has no end.
  ComPtr<ILocator> none;
  bool was_known = false;
  // The descent into participants is limited and ends in an error instead of running on.
  EXPECT_EQ(E_FAIL, cache.CacheLocator(u"Endless", u"Endless", MakeObject<ServerWorkspace>().Get(),
                                       &was_known, none.Out()));
}

// What stands at the path is looked at when saving, not only when loading, because another file
// may have come there in between.
TEST_F(LocatorCacheTestWithProxies, ReplacesNoFileThatIsNoCache) {
  CLocatorCache cache;
  ASSERT_EQ(S_OK, cache.Load(path));
  Get(&cache, u"World");
  Write("Dear Anna");  // since then
  EXPECT_FALSE(Save(&cache, S_FALSE));
  EXPECT_EQ(u"File \"" + path + u"\" is no cache and stays as it is.", cache.TakeMessage());
  std::string bytes;
  ASSERT_TRUE(ReadWholeFile(path, &bytes));
  EXPECT_EQ(bytes, "Dear Anna");
  // One that is damaged is still a cache.
  ASSERT_TRUE(DeleteFile(path));
  // Breaks off in the middle of an element, but its beginning is enough to know it as a cache that
  // may be replaced.
  Write("<?xml version='1.0'?>\n<Cache version='2'><Loc");
  EXPECT_TRUE(Save(&cache));
}

// Text that is no XML and caches without the right version are passed over as if there were no
// file. Another root element, or a damaged entry under the right version, is an error.
TEST_F(LocatorCacheTestWithProxies, IgnoresOtherVersionsAndRefusesDamagedEntries) {
  struct Case {
    const char* text;
    HRESULT result;
  };
  const Case cases[] = {
      {"no XML", S_OK},
      {"<Cache><Locator/></Cache>", S_OK},
      {"<Cache version='1'><Locator/></Cache>", S_OK},
      {"<Other version='2'/>", E_NOINTERFACE},
      {"<Cache version='2'><Locator/></Cache>", E_FAIL},
      {"<Cache version='2'><Locator Name='World'><ResultFields><Odd/></ResultFields></Locator>"
       "</Cache>",
       E_UNEXPECTED},
      {"<Cache version='2'><Locator Name='World'><ResultFields><PropertySet/></ResultFields>"
       "</Locator></Cache>",
       E_NOINTERFACE},
      {"<Cache version='2'><Locator Name='World'><DefaultFieldNames><Name/></DefaultFieldNames>"
       "</Locator></Cache>",
       E_FAIL},
  };
  for (const Case& each : cases) {
    Write(each.text);
    CLocatorCache cache;
    EXPECT_EQ(each.result, cache.Load(path)) << each.text;
    // After a failed load nothing counts as known, not even an entry whose name could be read.
    EXPECT_FALSE(Get(&cache, u"World")) << each.text;
  }
  Write(
      "<Cache version='2'><Locator Name='A'/>"
      "<Locator Name='A'><DefaultFieldNames><Name "
      "Value='x'/></DefaultFieldNames></Locator></Cache>");
  CLocatorCache cache;
  EXPECT_EQ(S_OK, cache.Load(path));
  EXPECT_TRUE(Get(&cache, u"A"));
  // Of two entries with one name, the default field names of the second are found.
  EXPECT_NE(VT_EMPTY, RemoteLocator::made_from->default_field_names.Kind());
  // Names differ by case, so "a" is another locator than "A".
  EXPECT_FALSE(Get(&cache, u"a"));
}

// A colleague's broker of the same name would replace what the user's own remembers.
TEST_F(LocatorCacheTest, LiesWhereTheUserSaysNotWhereOthersDo) {
  // Changing the owner of a file needs root, and without that the test would show nothing.
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  ASSERT_EQ(0, chmod(folder.Native().c_str(), 0755));
  const auto settings = NewSet({{u"RemoteLocatorCacheLocation", Variant(folder / u"")}});
  Write("<Cache/>");
  // The file of root is accepted and that of the other user is not, although path and content are
  // the same.
  for (const uid_t maker : {0, 65534}) {
    ASSERT_EQ(0, chown(NativePath(path).c_str(), maker, maker));
    // Lives until the end of the round, so that Open runs on behalf of the file's maker.
    const OnBehalfOf by(AuthorOf(NativePath(path)));
    EXPECT_EQ(maker == 0, bool(CLocatorCache::Open(settings.Get(), nullptr, u"B"))) << maker;
  }
}

// Not in the folder in which the program stands. Another broker of this name may share the file, but not what it says.
TEST_F(LocatorCacheTestWithProxies, LiesInAFolderBesideTheBroker) {
  const auto settings = NewSet({{u"RemoteLocatorCacheLocation", Variant(u"../caches")}});
  ASSERT_TRUE(CreateFolder(folder / u"caches"));
  for (const auto& [broker, is_known] :
       {std::pair(u"own", false), {u"own", true}, {u"sent", false}, {u"own", false}}) {
    const auto place = MakeObject<TestWorkspaceName>();
    ASSERT_EQ(S_OK, place->SetPath((folder / broker).c_str()));
    const auto cache = CLocatorCache::Open(settings.Get(), place.Get(), u"B");
    // The location is relative to the broker's folder: "own/../caches" and "sent/../caches" are
    // the same place. The name of the broker gives the file its name.
    EXPECT_EQ(folder / u"caches/B.cache", cache->Path());
    EXPECT_EQ(is_known, Get(&*cache, u"World")) << ToUtf8(broker);
    // Written just when something new was learned.
    EXPECT_EQ(!is_known, Save(&*cache));
  }
  // One that lies in no folder has none.
  EXPECT_FALSE(CLocatorCache::Open(NewSet({}).Get(), MakeObject<TestWorkspaceName>().Get(), u"B"));
}

// Two reasons to refuse a locator, each with S_FALSE, so that the caller can open it in the usual
// way.
TEST_F(LocatorCacheTest, LeavesToOthersWhatItCannotStandFor) {
  CLocatorCache cache;
  // Begins as true, so that the check below sees whether the cache has set it.
  bool was_known = true;
  ComPtr<ILocator> locator;
  // The host has no class for remote locators.
  EXPECT_EQ(S_FALSE, cache.CacheLocator(u"World", u"World", MakeObject<ServerWorkspace>().Get(),
                                        &was_known, locator.Out()));
  EXPECT_FALSE(was_known);
  // From here on the class exists, so the second refusal can only come from the workspace, which
  // has no server.
  const ClassForTest<RemoteLocator, kRemoteLocatorClass> proxies;
  EXPECT_EQ(S_FALSE, cache.CacheLocator(u"World", u"World", MakeObject<Workspace<>>().Get(),
                                        &was_known, locator.Out()));
  EXPECT_FALSE(locator);
  // Both refusals come before the locator is asked for anything.
  EXPECT_EQ(0, RemoteLocator::asked);
}

}  // namespace

}  // namespace Vrel
