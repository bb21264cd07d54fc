/*
 * Turns catalog paths into locator names in two steps, and fills the data elements that describe a
 * locator. Read takes a path apart into a Target, a workspace name with a locator in it, and does
 * not open that workspace. MakeLocatorName then opens it and asks for the locator's name. CanParse
 * takes only the first step and Parse takes both, so a path can be accepted and still not parse.
 * Failures travel as exceptions inside and become a false or empty answer in these two methods.
 * MakeDataElement uses the second step for portal items.
 */
#include "workspaces/names/locator_catalog_path_parser.h"

#include "interfaces/classic/integration/address_locator_element.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_display_name.h"
#include "interfaces/locators/single_line_address_input.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "module/values/field_names.h"
#include "module/values/objects.h"
#include "module/workspaces/settings.h"
#include "platform/core/create.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/data/arrays.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"
#include "platform/data/workspace.h"
#include "platform/geoprocessing/portal.h"
#include "platform/geoprocessing/values.h"
#include "platform/system/files.h"
#include "platform/system/process.h"
#include "workspaces/folder/locator_file_set.h"
#include "workspaces/names/locator_workspace_name.h"

namespace Vrel {

namespace {

constexpr uint32_t kPortalFolderMessage = 1173;
constexpr std::u16string_view kServiceSuffix = u".GeocodeServer";
// A host's own parser of paths. The framework has none.
constexpr GUID kCatalogPathParserClass = Uuid("DA5118FD-1F9F-435D-812A-687152386809");

bool EndsWithNoCase(std::u16string_view text, std::u16string_view end) {
  // The lengths are compared first, because for a shorter text the subtraction would wrap around
  // and substr would throw.
  return text.size() >= end.size() &&
         CompareNoCase(text.substr(text.size() - end.size()), end) == 0;
}

// Calls visit(item) until it answers true.
template <class Item, class List, class Visit>
bool AnyOf(const ComPtr<List>& list, Visit visit) {
  if (!list) return false;
  // An enumerator keeps its position, so one that was read before would otherwise go on from the
  // middle.
  Check(list->Reset());
  ComPtr<Item> item;
  while (IsThere(list->Next(item.Out())) && item) {
    if (visit(item.Get())) return true;
  }
  return false;
}

// ---- Workspaces --------------------------------------------------------------------------------

ComPtr<ILocatorWorkspaceName> NameServer(IServerConnection* connection) {
  auto name = MakeObject<LocatorWorkspaceName>();
  Check(name->SetServerConnection(connection));
  return name;
}

ComPtr<ILocatorWorkspaceName> NameConnectionFile(const String& path) {
  // A missing or unreadable file gives null instead of an exception, so that NameDatabaseOrServer
  // can go on to the next kind.
  if (!FileExists(path)) return nullptr;
  const auto files = CreateObject<IConnectionFiles>(kConnectionFilesClass);
  const auto server = CreateObject<IServerConnection>(kServerConnectionClass);
  ComPtr<IPropertySet> connection;
  if (!files || !server || Failed(files->ReadFile(path.c_str(), connection.Out())) ||
      Failed(server->PutProperties(connection.Get()))) {
    return nullptr;
  }
  return NameServer(server.Get());
}

ComPtr<ILocatorWorkspaceName> NameDatabase(IWorkspaceName* database) {
  auto name = MakeObject<LocatorWorkspaceName>();
  Check(name->SetWorkspaceName(database));
  return name;
}

ComPtr<ILocatorWorkspaceName> NameDatabase(const String& path, std::u16string_view extension,
                                           const GUID& factory) {
  // The extension alone decides and nothing is looked up on disk. A .gdb that does not exist gets
  // a name too, and this shows only when the name is opened.
  if (!EndsWithNoCase(path, extension)) return nullptr;
  ComPtr<IWorkspaceName> database;
  Check(CreateInstance(kWorkspaceNameClass, database.Out()));
  // The factory's class, as text, tells which kind of database the path stands for when the name
  // is opened later.
  Check(database->PutFactory(GuidToText(factory).c_str()));
  Check(database->PutPath(path.c_str()));
  return NameDatabase(database.Get());
}

ComPtr<ILocatorWorkspaceName> AskHost(const String& path) {
  const auto parser = CreateObject<IParseNameString>(kCatalogPathParserClass);
  VARIANT_BOOL can_parse = VARIANT_FALSE;
  ComPtr<IName> parsed;
  // Without a host that registers the class, parser is null and the answer is null, like for a
  // path that the host does not know.
  if (!parser || Failed(parser->CanParse(path.c_str(), &can_parse)) || !can_parse ||
      Failed(parser->Parse(path.c_str(), parsed.Out()))) {
    return nullptr;
  }
  // The host may parse a path to something other than a workspace, which is of no use here.
  const auto database = parsed.As<IWorkspaceName>();
  return database ? NameDatabase(database.Get()) : nullptr;
}

// The connection file of a server, for a folder that is not there: whoever may write beside a user's
// folder does not lead him elsewhere.
bool IsServer(const String& folder) {
  // For /data/city, a folder or a file of exactly this name makes the path an ordinary one, even
  // with city.tql beside it.
  return !folder.empty() && !FolderExists(folder) && !FileExists(folder) &&
         FileExists(folder + u".tql");
}

// Locators of a server may lie one folder deeper.
void SplitCatalogPath(const FileSystemPath& path, String* workspace, String* locator) {
  *locator = path.GetName();
  *workspace = path.GetPath(false);
  // Read refuses a path without a folder, so the other form of the folder is tried before giving
  // up.
  if (workspace->empty()) *workspace = path.GetPath(true);
  const FileSystemPath folder(*workspace);
  // With city.tql and no city, /data/city/Streets gives /data/city.tql and Streets. For
  // /data/city/Roads/Streets this test fails on /data/city/Roads, the next one succeeds on
  // /data/city, and the result is /data/city.tql and Roads/Streets. When both fail, the plain
  // split stands and no extension is added.
  if (!IsServer(*workspace)) {
    if (!IsServer(folder.GetPath(false))) return;
    *workspace = folder.GetPath(false);
    *locator = folder.GetName() + u"/" + *locator;
  }
  *workspace += u".tql";
}

// ---- The user's portal -------------------------------------------------------------------------

String ItemText(IPortalGroupItem* item) {
  BString name, type;
  Check(item->GetName(name.Out()));
  Check(item->GetType(type.Out()));
  // An item World of type GeocodeServer gives World.GeocodeServer, the form in which paths name
  // it.
  return name.Str() + u"." + type.Str();
}

ComPtr<IPortalGroupItem> FindItem(IPortalGroup* group, std::u16string_view text) {
  ComPtr<IEnumPortalGroupItem> items;
  ComPtr<IPortalGroupItem> found;
  Check(group->GetItems(items.Out()));
  AnyOf<IPortalGroupItem>(items, [&](IPortalGroupItem* item) {
    if (CompareNoCase(ItemText(item), text) != 0) return false;
    // The pointer is only borrowed from AnyOf, which reuses its holder for the next item. The
    // ComPtr takes a reference of its own.
    found = ComPtr(item);
    return true;
  });
  return found;
}

// The group that the path names, and that has the item when the path names one.
ComPtr<IPortalGroup> FindPortalGroup(const String& path) {
  const StringArray parts = DelimitedList(path, u"\\", false, true);
  const auto source = CreateObject<IConnectionList>(kConnectionFilesClass);
  // Part 1 is the group and part 2, when there is one, the item. In Ready-To-Use
  // Services\Geocoding\World.GeocodeServer these are Geocoding and World.GeocodeServer. A path
  // that stops before the group fails.
  if (parts.size() < 2 || !source) throw StatusError{E_FAIL};
  ComPtr<IArray> connections;
  ComPtr<IPortalGroup> found;
  Check(source->GetConnections(connections.Out()));
  for (const ComPtr<IUnknown>& name : ElementsOf<IUnknown>(connections.Get())) {
    ComPtr<IUnknown> opened;
    Check(OpenName(name.Get(), opened.Out()));
    const auto content = opened.As<IPortalContent>();
    VARIANT_BOOL is_excluded = VARIANT_FALSE;
    ComPtr<IEnumPortalGroup> groups;
    // A connection to something other than a portal is passed over. A portal that fails to tell
    // whether it is excluded is searched all the same.
    if (!content || (Succeeded(content->IsExcluded(&is_excluded)) && is_excluded)) continue;
    Check(content->GetGroups(groups.Out()));
    AnyOf<IPortalGroup>(groups, [&](IPortalGroup* group) {
      BString text;
      Check(group->GetName(text.Out()));
      if (CompareNoCase(text, parts[1]) != 0) return false;
      // Groups of the same name may exist in several connections, so the item helps to tell which
      // one is meant.
      if (parts.size() > 2 && !FindItem(group, parts[2])) return false;
      found = ComPtr(group);
      return true;
    });
  }
  if (!found) throw StatusError{E_FAIL};
  return found;
}

}  // namespace

ComPtr<ILocatorWorkspaceName> LocatorCatalogPathParser::NameDatabaseOrServer(const String& path,
                                                                             bool ask_host) {
  // The order matters: the host is asked after .rul but before the other rules, so it may claim a
  // path that ends in .mdb or .gdb ahead of them.
  ComPtr<ILocatorWorkspaceName> name =
      NameDatabase(path, u".rul", kEnterpriseWorkspaceFactoryClass);
  if (!name && ask_host) name = AskHost(path);
  if (!name) name = NameConnectionFile(path);
  if (!name) name = NameDatabase(path, u".mdb", kPersonalWorkspaceFactoryClass);
  if (!name) name = NameDatabase(path, u".gdb", kFileWorkspaceFactoryClass);
  return name;
}

// ---- Reading paths -----------------------------------------------------------------------------

LocatorCatalogPathParser::Target LocatorCatalogPathParser::ReadPortalPath(
    const String& path, std::u16string_view item_text) {
  const ComPtr<IPortalGroup> group = FindPortalGroup(path);
  ComPtr<IServerConnection> connection;
  Check(group->GetConnection(connection.Out()));
  // Starts with the item as the path shows it. The early returns below hand out this form when the
  // address yields no better one.
  Target target{nullptr, String(TrimRight(item_text)), {}};
  if (!connection || target.locator.empty()) throw StatusError{E_FAIL};
  target.workspace = NameServer(connection.Get());
  const ComPtr<IPortalGroupItem> item = FindItem(group.Get(), target.locator);
  if (!item) return target;

  // The server knows the locator by its place among the services.
  constexpr std::u16string_view kServices = u"services/";
  BString address;
  Check(item->GetAddress(address.Out()));
  const size_t services = FindNoCase(address, kServices);
  if (services == address.View().npos) return target;
  const size_t begin = services + kServices.size();
  const size_t end = FindNoCase(address, u"/GeocodeServer", begin);
  // An address with nothing between the two markers names no service, so it counts like one
  // without them.
  if (end == address.View().npos || end == begin) return target;
  // World.GeocodeServer has 19 characters, 14 of them the suffix, which leaves World to be shown.
  // This has to happen before the locator is overwritten with the name from the address.
  if (target.locator.size() > kServiceSuffix.size()) {
    target.display_name = target.locator.substr(0, target.locator.size() - kServiceSuffix.size());
  }
  // An address that ends in services/Tools/World/GeocodeServer gives Tools/World.GeocodeServer.
  target.locator = String(address.View().substr(begin, end - begin)) + String(kServiceSuffix);
  return target;
}

LocatorCatalogPathParser::Target LocatorCatalogPathParser::Read(const String& path) {
  const String portal_folder = ModuleMessage(kPortalFolderMessage);
  // Tested before the path is split, since this folder belongs to the catalog and not to the disk.
  if (CompareNoCase(path.substr(0, portal_folder.size()), portal_folder) == 0) {
    return ReadPortalPath(path, std::u16string_view(path).substr(portal_folder.size()));
  }
  Target target;
  String folder;
  SplitCatalogPath(FileSystemPath(path), &folder, &target.locator);
  // Both parts are trimmed before the tests below, so that one of blanks alone counts as missing.
  folder = Trim(folder);
  target.locator = Trim(target.locator);
  // Streets.loc becomes Streets, whatever the case of the extension. A bare .loc becomes empty and
  // is refused by the next line.
  if (EndsWithNoCase(target.locator, u".loc")) target.locator.resize(target.locator.size() - 4);
  if (target.locator.empty() || folder.empty()) throw StatusError{E_FAIL};
  target.workspace = NameDatabaseOrServer(folder, /*ask_host=*/true);
  if (target.workspace) return target;

  // Databases and servers are dealt with by now. What is left has to be a folder that exists.
  if (!FolderExists(folder)) throw StatusError{E_FAIL};
  // An owner that the path already carries is taken off before the user's name is put in front, so
  // Streets and <user>.Streets both end as <user>.Streets.
  if (FileSystemPath::EqualNoCase(folder, GetDefaultLocatorFolder(/*per_machine=*/false))) {
    // The default workspace, where the user's locators are named "<user>.N".
    target.locator = GetUserName() + u"." + String(StripOwnerPrefix(target.locator));
    folder.clear();
  }
  target.workspace = MakeObject<LocatorWorkspaceName>();
  Check(target.workspace->SetPath(folder.c_str()));
  return target;
}

ComPtr<IName> LocatorCatalogPathParser::MakeLocatorName(const Target& target) {
  ComPtr<ILocatorWorkspace> workspace;
  // This is where the workspace is really opened, so a database that is missing or a server that
  // does not answer makes Parse fail here, after CanParse may have said yes.
  Check(OpenName(target.workspace.Get(), workspace.Out()));
  String locator = target.locator;
  // On a server the suffix belongs to the path and not to the service: Tools/World.GeocodeServer
  // is asked for as Tools/World. In other workspaces it is an ordinary part of the name and stays.
  if (workspace.As<IServerWorkspace>() && EndsWithNoCase(locator, kServiceSuffix)) {
    locator.resize(locator.size() - kServiceSuffix.size());
  }
  ComPtr<ILocatorName> name;
  Check(workspace->GetLocatorName(locator.c_str(), name.Out()));
  const auto shown = name.As<ILocatorDisplayName>();
  if (shown && !target.display_name.empty()) {
    Check(shown->SetDisplayName(target.display_name.c_str()));
  }
  return name.As<IName>();
}

HRESULT LocatorCatalogPathParser::CanParse(const char16_t* path, VARIANT_BOOL* out) {
  if (!path) return E_INVALIDARG;
  if (!out) return E_POINTER;
  // A path that cannot be read is a regular answer here: Try turns the exception into false and
  // the call itself succeeds.
  return Guard([&] { *out = ToVariantBool(Try([&] { Read(path); })); });
}

HRESULT LocatorCatalogPathParser::Parse(const char16_t* path, IName** out) {
  if (!path) return E_INVALIDARG;
  return GuardOut(out, [&] {
    // A failure leaves the output null, which the next line reports as S_FALSE and not as an
    // error.
    Try([&] { *out = MakeLocatorName(Read(path)).Detach(); });
    return *out ? S_OK : S_FALSE;
  });
}

// ---- Data elements -----------------------------------------------------------------------------

namespace {

// The names under which tables carry a field; without any the field's own.
void SetInputNames(IDEAddressLocator* element, const BString& field, HRESULT found,
                   const Variant& names) {
  Check(
      element->SetDefaultInputFieldName(field.c_str(), Succeeded(found) ? names : Variant(field)));
}

void DescribeInputs(IUnknown* locator, IDEAddressLocator* element) {
  BString name;
  Variant names;
  // Locators differ in which of these interfaces they offer. One that lacks an interface leaves
  // that part of the element unset.
  if (const auto single_line = QueryFor<ISingleLineAddressInput>(locator)) {
    ComPtr<IField> field;
    Check(single_line->GetSingleLineAddressField(field.Out()));
    if (field) {
      Check(field->GetName(name.Out()));
      // SetInputNames takes names by reference, so it reads them after the call among its
      // arguments has filled them, in whatever order the arguments are evaluated. When that call
      // fails it does not look at names at all, so values left from an earlier field do no harm.
      SetInputNames(element, name, single_line->GetSingleLineFieldNames(names.Out()), names);
      Check(element->SetSingleLineField(field.Get()));
    }
  }
  if (const auto inputs = QueryFor<IAddressInputs>(locator)) {
    ComPtr<IFields> fields;
    Check(inputs->GetAddressFields(fields.Out()));
    Check(element->SetAddressFields(fields.Get()));
    for (const ComPtr<IField>& field : ListFields(fields.Get())) {
      Check(field->GetName(name.Out()));
      SetInputNames(element, name, inputs->GetDefaultInputFieldNames(name.c_str(), names.Out()),
                    names);
    }
  }
  if (const auto geocoding = QueryFor<IAddressGeocoding>(locator)) {
    ComPtr<IFields> fields;
    Check(geocoding->GetMatchFields(fields.Out()));
    Check(element->SetMatchFields(fields.Get()));
  }
  Check(element->SetLocatorFlag(VARIANT_TRUE));
}

}  // namespace

HRESULT LocatorCatalogPathParser::MakeDataElement(IUnknown* object, IBrowseOptions* options,
                                                  IDataElement** out) {
  return GuardOut(out, [&] {
    if (!object) return E_INVALIDARG;
    // The object is tried as a locator, then as a locator's name that can be opened, and last as a
    // portal item. The later forms are used only while no locator has been found.
    ComPtr<ILocator> locator = QueryFor<ILocator>(object);
    if (!locator && QueryFor<ILocatorName>(object)) Check(OpenName(object, locator.Out()));
    if (const auto item = QueryFor<IPortalItem>(object); !locator && item) {
      ComPtr<IServerConnection> connection;
      BString name;
      Check(item->GetConnection(connection.Out()));
      Check(item->GetName(name.Out()));
      if (!connection) throw StatusError{E_NOINTERFACE};
      // The item's name comes without its type, so there is no suffix to cut off, and the empty
      // display name leaves the one that the locator has.
      const ComPtr<IName> on_server =
          MakeLocatorName({NameServer(connection.Get()), name.Str(), {}});
      Check(OpenName(on_server.Get(), locator.Out()));
    }
    const auto element = CreateObject<IDataElement>(kAddressLocatorElementClass);
    // Reached with a null locator when the object is of none of the three kinds.
    if (!locator || !element) throw StatusError{E_NOINTERFACE};
    BString name;
    Check(locator->GetName(name.Out()));
    Check(element->PutName(name.c_str()));
    VARIANT_BOOL with_all = VARIANT_FALSE;
    // Without options the flag stays false and the element gets nothing but its name.
    if (options) Check(options->GetFullProperties(&with_all));
    if (with_all) {
      const auto details = element.As<IDEAddressLocator>();
      if (!details) throw StatusError{E_NOINTERFACE};
      DescribeInputs(locator.Get(), details.Get());
    }
    return element.CopyTo(out);
  });
}

}  // namespace Vrel
