#include "workspaces/manager/default_locators.h"

#include "interfaces/locators/locator_display_name.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "module/com/module.h"
#include "module/workspaces/settings.h"
#include "module/workspaces/workspace_properties.h"
#include "module/xml/xml.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"
#include "platform/data/server_connection.h"
#include "platform/data/workspace.h"
#include "platform/system/files.h"

namespace Vrel {

namespace {

constexpr uint32_t kExplanationMessage = 1144;
constexpr const char16_t* kRoot = u"default_locators";

ComPtr<ILocatorWorkspace> OpenWorkspace(const WorkspaceProperties& place,
                                        ILocatorManager2* manager) {
  ComPtr<ILocatorWorkspace> locators;
  if (place.factory == kConnectionFilesClass) {
    ComPtr<IServerConnection> server;
    Check(MakeTqlServerConnection(place.server, server.Out()));
    Check(manager->GetServerLocatorWorkspace(server.Get(), locators.Out()));
  } else if (place.path.empty() && !place.by_connection) {
    Check(manager->GetLocatorWorkspace(nullptr, locators.Out()));
  } else {
    ComPtr<IWorkspaceFactory> factory;
    ComPtr<IWorkspace> workspace;
    Check(CreateWorkspaceFactory(place.factory, factory.Out()));
    if (place.by_connection) {
      ComPtr<IPropertySet> connection;
      Check(place.connection.ToPropertySet(connection.Out()));
      Check(factory->OpenFromProperties(connection.Get(), 0, workspace.Out()));
    } else {
      Check(factory->OpenFromPath(place.path.c_str(), 0, workspace.Out()));
    }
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
ComPtr<Item> ReadReference(IXMLDOMNode* reference, ILocatorManager2* manager) {
  String name, display_name;
  WorkspaceProperties place;
  ComPtr<Item> item;
  Check(GetXmlChildText(reference, u"name", &name));
  Check(GetXmlChildText(reference, u"display_name", &display_name));
  if (OpenWorkspaceFromXml(reference, &place) != S_OK) throw StatusError{E_FAIL};
  Check(Find(OpenWorkspace(place, manager).Get(), name, item.Out()));
  const auto shown = item.template As<ILocatorDisplayName>();
  if (shown && !display_name.empty()) Check(shown->SetDisplayName(display_name.c_str()));
  return item;
}

// S_FALSE for a missing file. `append_system` is what the file says of the other one.
template <class Item>
HRESULT ReadList(const String& path, ILocatorManager2* manager, std::vector<ComPtr<Item>>* items,
                 bool* append_system) {
  if (!FileExists(path)) return S_FALSE;
  return Guard([&] {
    ComPtr<IXMLDOMDocument> document;
    ComPtr<IXMLDOMNode> root;
    Check(LoadXmlDocument(path.c_str(), /*resolve_includes=*/true, document.Out()));
    Check(FindChildElement(document.Get(), kRoot, root.Out()));
    if (!root) throw StatusError{E_NOINTERFACE};
    Check(GetXmlAttributeBool(root.Get(), u"append_system_locators", append_system));
    Check(ForEachChildElement(root.Get(), u"locator_ref", [&](IXMLDOMNode* reference) {
      Guard([&] { items->push_back(ReadReference<Item>(reference, manager)); });
      SetErrorInfo(nullptr);  // one that is not there is left out
      return S_OK;
    }));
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
std::vector<ComPtr<Item>> ReadDefaultLocators(ILocatorManager2* manager) {
  String users_folder, systems_folder;
  GetLocatorFolderPath(/*per_machine=*/false, &users_folder);
  GetLocatorFolderPath(/*per_machine=*/true, &systems_folder);
  const String users_file = users_folder + u"DefaultLocators.xml";
  const String systems_file = systems_folder + u"DefaultLocators.xml";

  std::vector<ComPtr<Item>> items;
  bool append_system = false;
  if (ReadList(users_file, manager, &items, &append_system) != S_OK) {
    append_system = true;
    // A folder that cannot be written is no reason to find nothing.
    if (!FileExists(users_file)) {
      Guard([&] {
        WriteExplanation(users_file, systems_file, systems_folder + u"DefaultLocators.xsd");
      });
    }
    SetErrorInfo(nullptr);
  }
  bool ignored = false;
  if (append_system) Check(ReadList(systems_file, manager, &items, &ignored));
  return items;
}

template std::vector<ComPtr<ILocator>> ReadDefaultLocators(ILocatorManager2*);
template std::vector<ComPtr<ILocatorName>> ReadDefaultLocators(ILocatorManager2*);

}  // namespace Vrel
