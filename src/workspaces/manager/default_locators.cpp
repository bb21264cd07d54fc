#include "workspaces/manager/default_locators.h"

#include "interfaces/locators/locator_display_name.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "module/com/module.h"
#include "module/values/objects.h"
#include "module/workspaces/settings.h"
#include "module/workspaces/workspace_properties.h"
#include "module/xml/xml.h"
#include "platform/com/com_object.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"
#include "platform/data/server_connection.h"
#include "platform/data/workspace.h"
#include "platform/http/portal.h"
#include "platform/system/files.h"
#include "workspaces/names/portal_services.h"

namespace Vrel {

namespace {

constexpr uint32_t kExplanationMessage = 1144;
constexpr const char16_t* kRoot = u"default_locators";

ComPtr<ILocatorWorkspace> OpenWorkspace(const WorkspaceProperties& place, const String& folder,
                                        ILocatorManager2* manager) {
  ComPtr<ILocatorWorkspace> locators;
  if (place.factory == kConnectionFilesClass) {
    ComPtr<IServerConnection> server;
    Check(MakeTqlServerConnection(place.server, server.Out()));
    Check(manager->GetServerLocatorWorkspace(server.Get(), locators.Out()));
  } else if (place.path.empty() && !place.by_connection) {
    Check(manager->GetLocatorWorkspace(nullptr, locators.Out()));
  } else {
    ComPtr<IWorkspaceName> name;
    ComPtr<IWorkspace> workspace;
    Check(CreateWorkspaceName(place, folder, name.Out()));
    Check(OpenName(name.Get(), workspace.Out()));
    Check(manager->GetLocatorWorkspace(workspace.Get(), locators.Out()));
  }
  return locators;
}

HRESULT Find(ILocatorWorkspace* workspace, const String& name, ILocator** out) {
  return workspace->GetLocator(name.c_str(), out);
}
HRESULT Find(ILocatorWorkspace* workspace, const String& name, ILocatorName** out) {
  return workspace->GetLocatorName(name.c_str(), out);
}

template <class Item>
ComPtr<Item> ReadReference(IXMLDOMNode* reference, const String& folder,
                           ILocatorManager2* manager) {
  String name, display_name;
  WorkspaceProperties place;
  ComPtr<Item> item;
  Check(GetXmlChildText(reference, u"name", &name));
  Check(GetXmlChildText(reference, u"display_name", &display_name));
  if (OpenWorkspaceFromXml(reference, &place) != S_OK) throw StatusError{E_FAIL};
  Check(Find(OpenWorkspace(place, folder, manager).Get(), name, item.Out()));
  const auto shown = item.template As<ILocatorDisplayName>();
  if (shown && !display_name.empty()) Check(shown->SetDisplayName(display_name.c_str()));
  return item;
}

// ---- Services of the portal --------------------------------------------------------------------

void Append(ComPtr<ILocatorName> name, std::vector<ComPtr<ILocatorName>>* items) {
  items->push_back(std::move(name));
}
void Append(const ComPtr<ILocatorName>& name, std::vector<ComPtr<ILocator>>* items) {
  ComPtr<ILocator> locator;
  if (Failed(OpenName(name.Get(), locator.Out()))) return;
  if (const auto service = locator.As<IPortalLocator>()) service->PutFlag(VARIANT_TRUE);
  items->push_back(std::move(locator));
}

// The element may give some of them other names to show.
template <class Item>
void ReadPortal(IXMLDOMNode* element, std::vector<ComPtr<Item>>* items) {
  std::vector<ComPtr<ILocatorName>> names;
  if (Failed(DiscoverPortalGeocodeServices(&names))) return;
  for (const ComPtr<ILocatorName>& name : names) Append(name, items);
  ForEachChildElement(element, u"display_name", [&](IXMLDOMNode* rule) {
    String wanted, display_name;
    Check(GetXmlAttributeText(rule, u"locator_name", &wanted, /*required=*/true));
    Check(GetXmlAttributeText(rule, u"display_name", &display_name));
    for (const ComPtr<Item>& item : *items) {
      BString name;
      Check(item->GetName(name.Out()));
      const auto shown = item.template As<ILocatorDisplayName>();
      if (shown && CompareNoCase(name, wanted) == 0) {
        Check(shown->SetDisplayName(display_name.c_str()));
      }
    }
    return S_OK;
  });
}

// ---- The files ---------------------------------------------------------------------------------

// S_FALSE for a missing file. `append_system` is what the file says of the other one.
template <class Item>
HRESULT ReadList(const String& path, ILocatorManager2* manager, bool from_portal,
                 std::vector<ComPtr<Item>>* items, bool* append_system) {
  if (!FileExists(path)) return S_FALSE;
  return Guard([&] {
    ComPtr<IXMLDOMDocument> document;
    ComPtr<IXMLDOMNode> root;
    Check(LoadXmlDocument(path.c_str(), /*resolve_includes=*/true, document.Out()));
    Check(FindChildElement(document.Get(), kRoot, root.Out()));
    if (!root) throw StatusError{E_NOINTERFACE};
    Check(GetXmlAttributeBool(root.Get(), u"append_system_locators", append_system));
    ComPtr<IXMLDOMNode> child;
    for (GetFirstChildElement(root.Get(), child.Out()); child;
         Check(GetNextSiblingElement(&child))) {
      String name;
      Check(GetXmlNodeName(child.Get(), &name));
      // One that is not there is left out.
      Try([&] {
        if (name == u"locator_ref" && !from_portal) {
          items->push_back(
              ReadReference<Item>(child.Get(), FileSystemPath(path).GetPath(false), manager));
        }
        if (name == u"portal_locators") ReadPortal(child.Get(), items);
      });
    }
  });
}

void WriteExplanation(const String& users_file, const String& systems_file,
                      const String& schema_file) {
  ComPtr<IXMLDOMDocument> document;
  ComPtr<IXMLDOMNode> root;
  Check(CreateXmlDocumentWithDeclaration(kRoot, document.Out(), root.Out()));
  Check(root->setAttribute(u"append_system_locators", u"true"));
  Check(root->setAttribute(u"xmlns:xsi", u"http://www.w3.org/2001/XMLSchema-instance"));
  Check(root->setAttribute(u"xsi:noNamespaceSchemaLocation", schema_file.c_str()));
  Check(AppendXmlText(root.Get(), u"\n"));
  const String text = Format(ModuleMessage(kExplanationMessage), systems_file, systems_file);
  Check(AppendXmlComment(root.Get(), text.c_str()));
  Check(AppendXmlText(root.Get(), u"\n"));
  Check(SaveXmlDocument(root.Get(), users_file.c_str()));
}

}  // namespace

template <class Item>
std::vector<ComPtr<Item>> ReadDefaultLocators(ILocatorManager2* manager, bool from_portal) {
  const String users_file = GetLocatorFolderPath(/*per_machine=*/false) + u"DefaultLocators.xml";
  const String systems_folder = GetLocatorFolderPath(/*per_machine=*/true);
  const String systems_file = systems_folder + u"DefaultLocators.xml";

  std::vector<ComPtr<Item>> items;
  bool append_system = false;
  if (ReadList(users_file, manager, from_portal, &items, &append_system) != S_OK) {
    append_system = true;
    // When the user's file cannot be written, the installation's locators are still found.
    if (!FileExists(users_file)) {
      Try([&] {
        WriteExplanation(users_file, systems_file, systems_folder + u"DefaultLocators.xsd");
      });
    }
    SetErrorInfo(nullptr);
  }
  bool ignored = false;
  if (append_system) Check(ReadList(systems_file, manager, from_portal, &items, &ignored));
  // Services of the portal are shown by the names that the portal gives them.
  for (const ComPtr<Item>& item : items) {
    const auto on_portal = item.template As<IPortalLocatorDisplayName>();
    const auto shown = item.template As<ILocatorDisplayName>();
    BString name;
    if (std::is_same_v<Item, ILocator> && on_portal && shown &&
        Succeeded(on_portal->GetPortalDisplayName(name.Out())) && !name.IsEmpty()) {
      Check(shown->SetDisplayName(name.c_str()));
    }
  }
  return items;
}

template std::vector<ComPtr<ILocator>> ReadDefaultLocators(ILocatorManager2*, bool);
template std::vector<ComPtr<ILocatorName>> ReadDefaultLocators(ILocatorManager2*, bool);

}  // namespace Vrel
