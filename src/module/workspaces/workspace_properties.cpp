#include "module/workspaces/workspace_properties.h"

#include "module/values/class_texts.h"
#include "module/values/paths.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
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

// Sets a property unless an earlier one failed.
class Setter {
 public:
  explicit Setter(IPropertySet* set) : set_(set) {}
  void Set(const char16_t* name, const Variant& value) {
    if (Succeeded(status_)) status_ = set_->SetProperty(name, value);
  }
  // Only the first of several that is not empty.
  void SetFirst(std::initializer_list<std::pair<const char16_t*, const String*>> properties) {
    for (const auto& [name, text] : properties) {
      if (!text->empty()) return Set(name, Variant(*text));
    }
  }
  HRESULT Status() const { return status_; }

 private:
  IPropertySet* set_;
  HRESULT status_ = S_OK;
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
  if (!out) return E_POINTER;
  *out = nullptr;
  ComPtr<IPropertySet> set = NewPropertySet();
  Setter setter(set.Get());
  setter.Set(u"SERVER", Variant(server));
  setter.Set(u"INSTANCE", Variant(instance));
  setter.Set(u"DATABASE", Variant(database));
  setter.Set(u"AUTHENTICATION_MODE", Variant(authentication_mode));
  setter.Set(u"USER", Variant(user));
  const bool plain = !password.empty();
  if (const String& stored = plain ? password : encrypted_password; !stored.empty()) {
    Variant value;
    if (Failed(ParseNumberList(stored.c_str(), value.Out()))) return E_FAIL;
    setter.Set(plain ? u"PASSWORD" : u"ENCRYPTED_PASSWORD", value);
  }
  setter.SetFirst({{u"VERSION", &version},
                   {u"HISTORICAL_NAME", &historical_name},
                   {u"HISTORICAL_TIMESTAMP", &historical_timestamp}});
  return Failed(setter.Status()) ? setter.Status() : set.CopyTo(out);
}

HRESULT CreateWorkspaceName(const WorkspaceProperties& properties, std::u16string_view base_folder,
                            IWorkspaceName** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (properties.factory == WorkspaceProperties::kNoFactory) return E_FAIL;
  auto name = CreateObject<IWorkspaceName>(kWorkspaceNameClass);
  if (!name) return E_FAIL;
  HRESULT hr = name->PutFactory(GuidToText(properties.factory).c_str());
  if (Failed(hr)) return hr;
  if (properties.by_connection) {
    ComPtr<IPropertySet> set;
    hr = properties.connection.ToPropertySet(set.Out());
    if (Succeeded(hr)) hr = name->PutConnectionProperties(set.Get());
  } else {
    String path = properties.path;
    NormalizePath(&path, base_folder);
    hr = name->PutPath(path.c_str());
  }
  return Failed(hr) ? hr : name.CopyTo(out);
}

HRESULT MakeTqlServerConnection(const TqlConnectionProperties& properties,
                                IServerConnection** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  const bool is_local = !properties.machine.empty();
  if (!is_local && properties.url.empty()) return E_FAIL;
  ComPtr<IPropertySet> set = NewPropertySet();
  Setter setter(set.Get());
  if (is_local) {
    setter.Set(u"MACHINE", Variant(u"localhost"));
  } else {
    setter.Set(u"URL", Variant(properties.url));
  }
  setter.Set(u"CONNECTIONTYPE", Variant(int32_t{is_local ? 1 : 2}));
  if (!properties.user.empty()) setter.Set(u"USER", Variant(properties.user));
  if (!properties.password.empty()) setter.Set(u"PASSWORD", Variant(properties.password));
  if (properties.hide_user) setter.Set(u"HIDEUSERPROPERTY", Variant(true));
  if (Failed(setter.Status())) return setter.Status();
  auto connection = CreateObject<IServerConnection>(kServerConnectionClass);
  if (!connection) return E_NOINTERFACE;
  HRESULT hr = connection->PutProperties(set.Get());
  return Failed(hr) ? hr : connection.CopyTo(out);
}

// ---- Writing -----------------------------------------------------------------------------------

namespace {

// The password of a connection as it may be stored; empty when there is none.
HRESULT GetStoredPassword(IPropertySet* set, BString* out) {
  const auto get = [set](const char16_t* name, Variant* value) {
    return set->GetProperty(name, value->Out()) == S_OK && value->Kind() > VT_NULL;
  };
  Variant value;
  if (get(u"ENCRYPTED_PASSWORD", &value)) return VariantToDisplayText(&value.Get(), out->Out());
  *out = BString();
  if (!get(u"PASSWORD", &value)) return S_OK;
  BString plain;
  HRESULT hr = VariantToDisplayText(&value.Get(), plain.Out());
  if (Failed(hr) || plain.IsEmpty()) return hr;
  const std::optional<String> servers = ServersOfConnection(set);
  hr = servers ? Encrypt::EncryptStringFor(*servers, plain, value.Out())
               : Encrypt::EncryptString(plain, value.Out());
  return Failed(hr) ? hr : VariantToDisplayText(&value.Get(), out->Out());
}

// Elements with a text each, in the order given.
using Texts = std::vector<std::pair<const char16_t*, String>>;

HRESULT GetConnectionTexts(IWorkspaceName* name, Texts* out) {
  ComPtr<IPropertySet> set;
  if (HRESULT hr = name->GetConnectionProperties(set.Out()); Failed(hr)) return hr;
  const auto get = [&](const char16_t* property) {
    String text;
    GetPropertyAsString(set.Get(), property, &text);
    return text;
  };
  *out = {{u"server", get(u"SERVER")},
          {u"instance", get(u"INSTANCE")},
          {u"database", get(u"DATABASE")},
          {u"authentication_mode", get(u"AUTHENTICATION_MODE")},
          {u"user", get(u"USER")}};
  BString password;
  if (HRESULT hr = GetStoredPassword(set.Get(), &password); Failed(hr)) return hr;
  out->emplace_back(password.IsEmpty() ? u"password" : u"encrypted_password", password.Str());
  if (String text = get(u"HISTORICAL_NAME"); !text.empty()) {
    out->emplace_back(u"historical_name", text);
  } else if (text = get(u"HISTORICAL_TIMESTAMP"); !text.empty()) {
    out->emplace_back(u"historical_timestamp", text);
  } else {
    out->emplace_back(u"transactional_version", get(u"VERSION"));
  }
  return S_OK;
}

}  // namespace

HRESULT WriteWorkspaceXml(IWorkspaceName* name, IXMLDOMNode* parent, IXMLDOMNode* before,
                          std::u16string_view base_folder, bool relative) {
  if (!name) return E_INVALIDARG;
  int32_t type = 0;
  BString factory, path_text;
  Texts texts;
  HRESULT hr = name->GetType(&type);
  if (Succeeded(hr)) hr = name->GetFactoryProgId(factory.Out());
  if (Failed(hr)) return hr;
  if (type == kEnterpriseDatabase) {
    hr = GetConnectionTexts(name, &texts);
  } else {
    hr = name->GetPath(path_text.Out());
    String path = path_text.Str();
    relative ? MakeRelativePath(&path, base_folder) : NormalizePath(&path, base_folder);
    texts.emplace_back(u"path", std::move(path));
  }
  if (Failed(hr)) return hr;

  ComPtr<IXMLDOMNode> workspace, connection;
  hr = RemoveXmlChildElements(parent, u"workspace_properties");
  if (Succeeded(hr))
    hr = CreateXmlElement(parent, u"workspace_properties", workspace.Out(), before);
  if (Succeeded(hr))
    hr = CreateXmlElement(workspace.Get(), u"factory_progid", nullptr, factory.c_str());
  if (Succeeded(hr) && type == kEnterpriseDatabase) {
    hr = CreateXmlElement(workspace.Get(), u"connection_properties", connection.Out());
  }
  IXMLDOMNode* place = connection ? connection.Get() : workspace.Get();
  for (const auto& [element, text] : texts) {
    if (Succeeded(hr)) hr = CreateXmlElement(place, element, nullptr, text.c_str());
  }
  return hr;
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
