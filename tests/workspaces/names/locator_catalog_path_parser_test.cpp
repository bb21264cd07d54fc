/*
 * These tests drive LocatorManager through Parse, CanParse and MakeDataElement. For portal paths,
 * fake classes replace the connection list and the server's locators; the manager walks from the
 * list to the portal, its group and the items in it, then asks the fake server for a name. For
 * data elements, a fake element records the calls made on it, and the recorded list is compared in
 * order. For files, real folders and connection files are laid out on disk and a table of paths is
 * checked against them.
 */
#include "workspaces/names/locator_catalog_path_parser.h"

#include <gmock/gmock.h>

#include "interfaces/classic/integration/address_locator_element.h"
#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/single_line_address_input.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "platform/data/arrays.h"
#include "platform/data/fields.h"
#include "platform/geoprocessing/portal.h"
#include "platform/geoprocessing/values.h"
#include "workspaces/folder/folder_test.h"

namespace Vrel {

namespace {

// ---- A host with a portal ----------------------------------------------------------------------

template <class List, class Item>
class ListOf final : public ComObject<List> {
 public:
  explicit ListOf(std::vector<ComPtr<Item>> items) : items_(std::move(items)) {}
  HRESULT Next(Item** out) override {
    *out = nullptr;
    // At the end the result is S_FALSE with a null item, so a caller can loop until it is no
    // longer S_OK. Before that, the position moves on with each call.
    return next_ == items_.size() ? S_FALSE : items_[next_++].CopyTo(out);
  }
  HRESULT Reset() override {
    next_ = 0;
    return S_OK;
  }

 private:
  std::vector<ComPtr<Item>> items_;
  size_t next_ = 0;
};

class Service final : public ComObject<IPortalGroupItem> {
 public:
  Service(const char16_t* name, const char16_t* address) : name_(name), address_(address) {}
  HRESULT GetName(BSTR* out) override { return HandOut(name_, out); }
  HRESULT GetType(BSTR* out) override { return HandOut(u"GeocodeServer", out); }
  HRESULT GetAddress(BSTR* out) override { return HandOut(address_, out); }

 private:
  // These are views, not copies, so the text passed in must outlive the object; the string
  // literals used below do.
  const std::u16string_view name_, address_;
};

class Group final : public ComObject<IPortalGroup> {
 public:
  HRESULT GetName(BSTR* out) override { return HandOut(u"Geocoding", out); }
  // The connection is created anew on each call and carries no properties, so nothing in these
  // tests can depend on its address.
  HRESULT GetConnection(IServerConnection** out) override {
    return CreateInstance(kServerConnectionClass, out);
  }
  HRESULT GetItems(IEnumPortalGroupItem** out) override {
    // The two addresses differ on purpose. World has a path behind /rest/services/, which gives
    // the locator name Maps/World, while Town has none and is expected under its item name.
    std::vector<ComPtr<IPortalGroupItem>> items = {
        MakeObject<Service>(u"World", u"https://localhost/rest/Services/Maps/World/GeocodeServer"),
        MakeObject<Service>(u"Town", u"https://localhost/town")};
    *out = MakeObject<ListOf<IEnumPortalGroupItem, IPortalGroupItem>>(items).Detach();
    return S_OK;
  }
};

// One object plays three parts: the list of connections, the name found in that list, and the
// portal content that this name opens.
class Portal final : public ComObject<IConnectionList, IName, IPortalContent> {
 public:
  HRESULT GetConnections(IArray** out) override {
    const auto list = NewArray();
    // The cast picks one interface of an object that has several, and it is the one under which
    // the list's reader finds a name to open.
    list->Add(static_cast<IName*>(this));
    return list.CopyTo(out);
  }
  HRESULT PutNameString(const char16_t*) override { return E_NOTIMPL; }
  HRESULT GetNameString(BSTR*) override { return E_NOTIMPL; }
  HRESULT Open(IUnknown** out) override {
    // Opening hands out the object itself, with the reference that QueryInterface adds.
    return QueryInterface(IUnknown::kIid, reinterpret_cast<void**>(out));
  }
  HRESULT IsExcluded(VARIANT_BOOL* out) override { return HandOut(false, out); }
  HRESULT GetGroups(IEnumPortalGroup** out) override {
    std::vector<ComPtr<IPortalGroup>> groups = {MakeObject<Group>()};
    *out = MakeObject<ListOf<IEnumPortalGroup, IPortalGroup>>(groups).Detach();
    return S_OK;
  }
};

// This server accepts whatever name it is asked for and gives it back in a LocatorName. A path
// that isn't found must therefore have been turned down earlier, among the portal's items.
class Server final : public TestWorkspace<IServerLocators, IServerWorkspace> {
 public:
  HRESULT SetConnection(IServerConnection*) override { return S_OK; }
  HRESULT GetServer(IServerConnection**) override { return E_NOTIMPL; }
  HRESULT GetLocatorName(const char16_t* name, ILocatorName** out) override {
    auto made = MakeObject<LocatorName>();
    made->SetName(name);
    *out = made.Detach();
    return S_OK;
  }
};

TEST_F(FolderTest, ServicesOfThePortal) {
  const auto manager = MakeObject<LocatorManager>();
  const String folder = u"ready-to-use services\\Geocoding\\";
  ComPtr<IName> name;
  // Before the fakes are in place the same kind of path gives S_FALSE, not an error.
  EXPECT_EQ(S_FALSE, manager->Parse((folder + u"World.GeocodeServer").c_str(), name.Out()));

  ClassForTest<Portal, kConnectionFilesClass> portal;
  ClassForTest<Server, kServerLocatorsClass> server;
  // Items are matched without regard to case, and the display name keeps the spelling of the path:
  // world.GeocodeServer finds World, is named Maps/World and is shown as world. An empty item
  // finds nothing.
  const struct {
    const char16_t* item;
    const char16_t *name, *display_name;  // null: not found
  } cases[] = {
      {u"world.GeocodeServer", u"Maps/World", u"world"},
      {u"Town.GeocodeServer", u"Town", u"Town"},
      {u"Village.GeocodeServer", nullptr, nullptr},
      {u"", nullptr, nullptr},
  };
  for (const auto& each : cases) {
    const HRESULT hr = manager->Parse((folder + each.item).c_str(), name.Out());
    ASSERT_EQ(each.name ? S_OK : S_FALSE, hr) << ToUtf8(each.item);
    if (!each.name) continue;
    BString text;
    name.As<ILocatorName>()->GetName(text.Out());
    EXPECT_EQ(text, each.name);
    name.As<ILocatorDisplayName>()->GetDisplayName(text.Out());
    EXPECT_EQ(text, each.display_name);
  }
}

// ---- Data elements -----------------------------------------------------------------------------

// Notes what it is told.
class Element final : public ComObject<IDataElement, IDEAddressLocator> {
 public:
  HRESULT GetName(BSTR*) override { return E_NOTIMPL; }
  HRESULT PutName(const char16_t* name) override { return Note("name", name); }
  HRESULT GetAddressFields(IFields**) override { return E_NOTIMPL; }
  HRESULT SetAddressFields(IFields* fields) override {
    return Note("fields " + std::to_string(CountOfFields(fields)));
  }
  HRESULT GetDefaultInputFieldName(const char16_t*, VARIANT*) override { return E_NOTIMPL; }
  HRESULT SetDefaultInputFieldName(const char16_t* field, const VARIANT& names) override {
    // Note puts a space between its two texts, so City with the value Town is recorded as "City =
    // Town".
    return Note(ToUtf8(field) + " =", ToText(names).c_str());
  }
  HRESULT GetMatchFields(IFields**) override { return E_NOTIMPL; }
  HRESULT SetMatchFields(IFields*) override { return E_NOTIMPL; }
  HRESULT GetAddressTable(IUnknown**) override { return E_NOTIMPL; }
  HRESULT SetAddressTable(IUnknown*) override { return E_NOTIMPL; }
  HRESULT GetLocatorFlag(VARIANT_BOOL*) override { return E_NOTIMPL; }
  HRESULT SetLocatorFlag(VARIANT_BOOL) override { return Note("complete"); }
  HRESULT GetSingleLineField(IField**) override { return E_NOTIMPL; }
  HRESULT SetSingleLineField(IField*) override { return Note("single line"); }

 private:
  static int32_t CountOfFields(IFields* fields) {
    // The count stays 0 if the call fails, which would show up as "fields 0".
    int32_t count = 0;
    fields->GetCount(&count);
    return count;
  }
};

class LocatorWithInputs final
    : public PlainLocator<IAddressInputs, ISingleLineAddressInput, IBrowseOptions> {
 public:
  HRESULT GetName(BSTR* out) override { return HandOut(u"Streets", out); }
  HRESULT GetAddressFields(IFields** out) override {
    const auto fields = NewFields();
    fields->AddField(NewField(u"Street", kFieldText).Get());
    fields->AddField(NewField(u"City", kFieldText).Get());
    return fields.CopyTo(out);
  }
  HRESULT GetDefaultInputFieldNames(const char16_t* field, VARIANT* out) override {
    // Only City has a default input name. The error for Street must not stop the caller, which
    // falls back on the field's own name: "Street = Street" beside "City = Town".
    return ViewOf(field) == u"City" ? Variant(u"Town").CopyTo(out) : E_INVALIDARG;
  }
  HRESULT GetSingleLineAddressField(IField** out) override {
    return NewField(u"Whole", kFieldText).CopyTo(out);
  }
  HRESULT GetSingleLineFieldNames(VARIANT* out) override { return Variant(u"Address").CopyTo(out); }
  // This answer asks for the full description, but it counts only when the object is also passed
  // as the browse options.
  HRESULT GetFullProperties(VARIANT_BOOL* out) override { return HandOut(true, out); }
};

TEST_F(FolderTest, DataElementsTellWhatTheHostWantsToKnow) {
  ClassForTest<Element, kAddressLocatorElementClass> elements;
  const auto manager = MakeObject<LocatorManager>();
  const auto locator = MakeObject<LocatorWithInputs>();
  ComPtr<IDataElement> element;
  // Without options nothing but the name is written to the element.
  EXPECT_EQ(S_OK, manager->MakeDataElement(static_cast<ILocator*>(locator.Get()), nullptr,
                                           element.Out()));
  EXPECT_THAT(calls, testing::ElementsAre("name Streets"));
  calls.clear();
  // The same locator now serves as the options too, so the fields, the input names and the flag
  // follow the name, in this order.
  EXPECT_EQ(S_OK, manager->MakeDataElement(static_cast<ILocator*>(locator.Get()), locator.Get(),
                                           element.Out()));
  EXPECT_THAT(calls,
              testing::ElementsAre("name Streets", "Whole = Address", "single line", "fields 2",
                                   "Street = Street", "City = Town", "complete"));
  ASSERT_EQ(S_OK, Add(workspace.Get(), u"Roads"));
  ComPtr<ILocatorName> name;
  workspace->GetLocatorName(u"Roads", name.Out());
  calls.clear();
  // A locator's name will do in place of the locator. Only the last recorded call is compared
  // here.
  EXPECT_EQ(S_OK, manager->MakeDataElement(name.Get(), nullptr, element.Out()));
  EXPECT_EQ("name Roads", calls.back());
  // A workspace is neither a locator nor the name of one, so it is refused.
  EXPECT_EQ(E_NOINTERFACE, manager->MakeDataElement(workspace->Identity(), nullptr, element.Out()));
}

// ---- Files -------------------------------------------------------------------------------------

TEST_F(FolderTest, PathsOfTheCatalogLeadToLocators) {
  const auto manager = MakeObject<LocatorManager>();
  ASSERT_EQ(S_OK, Add(workspace.Get(), u"Streets"));
  ASSERT_TRUE(CreateFolder(folder / u"own") && CreateFolder(folder / u"own/deeper"));
  const auto own = LocatorWorkspace::Open(folder / u"own/deeper");
  ASSERT_EQ(S_OK, Add(own.Get(), u"Streets"));
  // One connection file stands alone, while the other two stand beside folders of the same name,
  // to show which of the two wins.
  for (const char16_t* server : {u"city.tql", u"own.tql", u"own/deeper.tql"}) {
    WriteWholeFile(folder / server, "CONNECTIONTYPE=2\nURL=https://localhost/services\n");
  }
  // CanParse may accept a path that Parse doesn't find: city/Streets has a connection file behind
  // it but no such locator. In own/Maps/Streets the folder own exists and Maps doesn't, so own.tql
  // isn't used and both say no.
  const struct {
    const char16_t* path;
    bool can_parse, is_found;
  } cases[] = {
      {u"Streets.loc", true, true},
      {u"STREETS", true, true},
      {u"Roads.loc", true, false},
      {u" ", false, false},
      {u".loc", false, false},
      {u"no/Streets.loc", false, false},
      {u"x.gdb/Streets", true, false},
      {u"x.rul/Streets", true, false},
      {u"x.MDB/Streets", true, false},
      {u"city/Streets", true, false},
      {u"city/Maps/Streets", true, false},
      {u"own/deeper/Streets", true, true},  // whatever connection others put beside a folder
      {u"own/Maps/Streets", false, false},
  };
  for (const auto& each : cases) {
    const String path = folder / each.path;
    VARIANT_BOOL can_parse;
    // A fresh pointer for each path keeps a name found earlier from passing as the result of this
    // one.
    ComPtr<IName> name;
    EXPECT_EQ(S_OK, manager->CanParse(path.c_str(), &can_parse));
    EXPECT_EQ(each.can_parse, can_parse != 0) << ToUtf8(path);
    // A path that leads nowhere is S_FALSE rather than a failure, and leaves no name behind.
    EXPECT_EQ(each.is_found ? S_OK : S_FALSE, manager->Parse(path.c_str(), name.Out()))
        << ToUtf8(path);
    EXPECT_EQ(each.is_found, bool(name.As<ILocatorName>()));
  }
}

}  // namespace

}  // namespace Vrel
