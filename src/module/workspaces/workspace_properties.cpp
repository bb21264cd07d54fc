#include "module/workspaces/workspace_properties.h"

#include "module/values/class_texts.h"
#include "module/values/paths.h"
#include "module/values/properties.h"
#include "module/xml/xml.h"
#include "platform/com/com_object.h"
#include "platform/core/create.h"
#include "platform/core/encrypt.h"
#include "platform/data/names.h"
#include "platform/data/property_set.h"
#include "platform/data/server_connection.h"
#include "platform/data/workspace.h"

namespace Vrel {

namespace {

// Child elements and the members that hold their texts.
template <class Record>
struct TextMember {
  const char16_t* element;
  String Record::*text;
};

// Reads the texts of the one child of that name; S_FALSE when there is none.
template <class Record, size_t N>
HRESULT ReadTexts(IXMLDOMNode* parent, const char16_t* name, const TextMember<Record> (&members)[N],
                  Record* out, ComPtr<IXMLDOMNode>* element) {
  if (HRESULT hr = FindChildElement(parent, name, element->Out()); hr != S_OK) return hr;
  for (const auto& member : members) {
    HRESULT hr = GetXmlChildText(element->Get(), member.element, &(out->*member.text));
    if (Failed(hr)) return hr;
  }
  return S_OK;
}

constexpr TextMember<ConnectionProperties> kConnectionTexts[] = {
    {u"server", &ConnectionProperties::server},
    {u"instance", &ConnectionProperties::instance},
    {u"database", &ConnectionProperties::database},
    {u"authentication_mode", &ConnectionProperties::authentication_mode},
    {u"user", &ConnectionProperties::user},
    {u"password", &ConnectionProperties::password},
    {u"encrypted_password", &ConnectionProperties::encrypted_password},
    {u"transactional_version", &ConnectionProperties::version},
    {u"historical_name", &ConnectionProperties::historical_name},
    {u"historical_timestamp", &ConnectionProperties::historical_timestamp},
};
constexpr TextMember<TqlConnectionProperties> kServerTexts[] = {
    {u"machine", &TqlConnectionProperties::machine},
    {u"url", &TqlConnectionProperties::url},
    {u"user", &TqlConnectionProperties::user},
    {u"password", &TqlConnectionProperties::password},
    {u"encrypted_password", &TqlConnectionProperties::encrypted_password},
};

}  // namespace

// ---- Reading -----------------------------------------------------------------------------------

HRESULT ConnectionProperties::ReadXml(IXMLDOMNode* parent) {
  ComPtr<IXMLDOMNode> element;
  return ReadTexts(parent, u"connection_properties", kConnectionTexts, this, &element);
}

HRESULT TqlConnectionProperties::ReadXml(IXMLDOMNode* parent) {
  ComPtr<IXMLDOMNode> element;
  HRESULT hr = ReadTexts(parent, u"tql_connection_properties", kServerTexts, this, &element);
  if (hr != S_OK) return hr;
  url = Trim(String(url));
  return GetXmlAttributeBool(element.Get(), u"hide_user_property", &hide_user);
}

HRESULT OpenWorkspaceFromXml(IXMLDOMNode* parent, WorkspaceProperties* out) {
  static constexpr GUID kUnknownFactory = Uuid("45B31F86-5B63-4151-97FF-5EC3846DEFF2");
  ComPtr<IXMLDOMNode> element;
  HRESULT hr = FindChildElement(parent, u"workspace_properties", element.Out());
  if (hr != S_OK) return hr;
  String factory;
  if (hr = GetXmlChildText(element.Get(), u"factory_progid", &factory); Failed(hr)) return hr;
  if (hr == S_OK && Failed(ClsidFromProgIdOrString(factory.c_str(), &out->factory))) {
    out->factory = kUnknownFactory;
  }
  if (hr = GetXmlChildText(element.Get(), u"path", &out->path); hr != S_FALSE) return hr;
  out->by_connection = out->connection.ReadXml(element.Get()) == S_OK;
  if (out->by_connection) return S_OK;
  if (out->factory != kConnectionFilesClass) return E_FAIL;
  hr = out->server.ReadXml(element.Get());
  return Failed(hr) ? hr : S_OK;
}

// ---- Connecting --------------------------------------------------------------------------------

HRESULT ConnectionProperties::ToPropertySet(IPropertySet** out) const {
  return GuardOut(out, [&] {
    const ComPtr<IPropertySet> set = NewPropertySet();
    for (const auto& [name, text] : {std::pair{u"SERVER", &server},
                                     {u"INSTANCE", &instance},
                                     {u"DATABASE", &database},
                                     {u"AUTHENTICATION_MODE", &authentication_mode},
                                     {u"USER", &user}}) {
      Check(set->SetProperty(name, Variant(*text)));
    }
    const bool plain = !password.empty();
    if (const String& stored = plain ? password : encrypted_password; !stored.empty()) {
      Variant value;
      if (Failed(ParseNumberList(stored.c_str(), value.Out()))) return E_FAIL;
      Check(set->SetProperty(plain ? u"PASSWORD" : u"ENCRYPTED_PASSWORD", value));
    }
    for (const auto& [name, text] : {std::pair{u"VERSION", &version},
                                     {u"HISTORICAL_NAME", &historical_name},
                                     {u"HISTORICAL_TIMESTAMP", &historical_timestamp}}) {
      if (text->empty()) continue;
      Check(set->SetProperty(name, Variant(*text)));
      break;
    }
    return set.CopyTo(out);
  });
}

HRESULT CreateWorkspaceName(const WorkspaceProperties& properties, std::u16string_view base_folder,
                            IWorkspaceName** out) {
  return GuardOut(out, [&] {
    const auto name = CreateObject<IWorkspaceName>(kWorkspaceNameClass);
    if (!name || properties.factory == WorkspaceProperties::kNoFactory) return E_FAIL;
    Check(name->PutFactory(GuidToText(properties.factory).c_str()));
    if (properties.by_connection) {
      ComPtr<IPropertySet> set;
      Check(properties.connection.ToPropertySet(set.Out()));
      Check(name->PutConnectionProperties(set.Get()));
    }
    String path = properties.by_connection ? properties.connection.database : properties.path;
    NormalizePath(&path, base_folder);
    Check(name->PutPath(path.c_str()));
    return name.CopyTo(out);
  });
}

HRESULT MakeTqlServerConnection(const TqlConnectionProperties& properties,
                                IServerConnection** out) {
  return GuardOut(out, [&] {
    const auto& [machine, url, user, password, encrypted_password, hide_user] = properties;
    const bool is_local = !machine.empty();
    if (!is_local && url.empty()) return E_FAIL;
    const ComPtr<IPropertySet> set = NewPropertySet();
    Check(is_local ? set->SetProperty(u"MACHINE", Variant(u"localhost"))
                   : set->SetProperty(u"URL", Variant(url)));
    Check(set->SetProperty(u"CONNECTIONTYPE", Variant(int32_t{is_local ? 1 : 2})));
    if (!user.empty()) Check(set->SetProperty(u"USER", Variant(user)));
    if (!password.empty()) Check(set->SetProperty(u"PASSWORD", Variant(password)));
    if (hide_user) Check(set->SetProperty(u"HIDEUSERPROPERTY", Variant(true)));
    const auto connection = CreateObject<IServerConnection>(kServerConnectionClass);
    if (!connection) return E_NOINTERFACE;
    Check(connection->PutProperties(set.Get()));
    return connection.CopyTo(out);
  });
}

// ---- Writing -----------------------------------------------------------------------------------

namespace {

// The password of a connection as it may be stored; empty when there is none.
String StoredPassword(IPropertySet* set) {
  Variant value;
  BString text;
  const auto has = [&](const char16_t* name) {
    return set->GetProperty(name, value.Out()) == S_OK && value.Kind() > VT_NULL;
  };
  if (!has(u"ENCRYPTED_PASSWORD")) {
    if (!has(u"PASSWORD")) return {};
    Check(VariantToDisplayText(&value.Get(), text.Out()));
    if (text.IsEmpty()) return {};
    const std::optional<String> addresses = AddressesOfConnection(set);
    Check(addresses ? Encrypt::EncryptStringFor(*addresses, text, value.Out())
                    : Encrypt::EncryptString(text, value.Out()));
  }
  Check(VariantToDisplayText(&value.Get(), text.Out()));
  return text.Str();
}

// Elements with a text each, in the order given.
using Texts = std::vector<std::pair<const char16_t*, String>>;

Texts ConnectionTexts(IWorkspaceName* name) {
  ComPtr<IPropertySet> set;
  Check(name->GetConnectionProperties(set.Out()));
  const auto get = [&](const char16_t* property) {
    String text;
    GetPropertyAsString(set.Get(), property, &text);
    return text;
  };
  const String password = StoredPassword(set.Get());
  Texts texts = {{u"server", get(u"SERVER")},
                 {u"instance", get(u"INSTANCE")},
                 {u"database", get(u"DATABASE")},
                 {u"authentication_mode", get(u"AUTHENTICATION_MODE")},
                 {u"user", get(u"USER")},
                 {password.empty() ? u"password" : u"encrypted_password", password}};
  if (String text = get(u"HISTORICAL_NAME"); !text.empty()) {
    texts.emplace_back(u"historical_name", text);
  } else if (text = get(u"HISTORICAL_TIMESTAMP"); !text.empty()) {
    texts.emplace_back(u"historical_timestamp", text);
  } else {
    texts.emplace_back(u"transactional_version", get(u"VERSION"));
  }
  return texts;
}

}  // namespace

HRESULT WriteWorkspaceXml(IWorkspaceName* name, IXMLDOMNode* parent, IXMLDOMNode* before,
                          std::u16string_view base_folder, bool relative) {
  if (!name) return E_INVALIDARG;
  return Guard([&] {
    int32_t type = 0;
    BString factory;
    Texts texts;
    Check(name->GetType(&type));
    Check(name->GetFactoryProgId(factory.Out()));
    if (type == kEnterpriseDatabase) {
      texts = ConnectionTexts(name);
    } else {
      BString text;
      Check(name->GetPath(text.Out()));
      String path = text.Str();
      relative ? MakeRelativePath(&path, base_folder) : NormalizePath(&path, base_folder);
      texts.emplace_back(u"path", std::move(path));
    }
    ComPtr<IXMLDOMNode> workspace, connection;
    Check(RemoveXmlChildElements(parent, u"workspace_properties"));
    Check(CreateXmlElement(parent, u"workspace_properties", workspace.Out(), before));
    Check(CreateXmlElement(workspace.Get(), u"factory_progid", nullptr, factory.c_str()));
    if (type == kEnterpriseDatabase) {
      Check(CreateXmlElement(workspace.Get(), u"connection_properties", connection.Out()));
    }
    IXMLDOMNode* const place = connection ? connection.Get() : workspace.Get();
    for (const auto& [element, text] : texts) {
      Check(CreateXmlElement(place, element, nullptr, text.c_str()));
    }
  });
}

HRESULT MoveRelativePaths(IXMLDOMNode* element, std::u16string_view old_folder,
                          std::u16string_view new_folder) {
  if (!element) return E_INVALIDARG;
  return Guard([&] {
    ComPtr<IXMLDOMNodeList> paths;
    ComPtr<IXMLDOMNode> node;
    Check(element->selectNodes(u".//workspace_properties/path", paths.Out()));
    for (int32_t i = 0; IsThere(paths->item(i, node.Out())); ++i) {
      String path;
      Check(GetXmlElementText(node.Get(), &path));
      if (FileSystemPath(path).IsAbsolute() || !NormalizePath(&path, old_folder)) continue;
      MakeRelativePath(&path, new_folder);
      Check(node->putText(path.c_str()));
    }
  });
}

}  // namespace Vrel
