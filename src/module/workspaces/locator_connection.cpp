#include "module/workspaces/locator_connection.h"

#include <optional>

#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "module/values/objects.h"
#include "module/values/paths.h"
#include "module/values/properties.h"
#include "module/values/texts.h"
#include "module/values/variants.h"
#include "module/workspaces/workspace_description.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/data/class_extensions.h"
#include "platform/data/names.h"
#include "platform/data/property_set.h"
#include "platform/data/server_connection.h"
#include "platform/data/workspace.h"
#include "platform/system/files.h"

namespace Vrel {

namespace {

// ---- The form ----------------------------------------------------------------------------------

// Type=<type>;<key>=<open><value><close>
struct Form {
  std::u16string_view type, key;
  char16_t open, close;
};
constexpr Form kLocal = {u"Local", u"Path", u'"', u'"'};
constexpr Form kDatabase = {u"Database", u"Wks", u'(', u')'};
constexpr Form kRemote = {u"Remote", u"Conn", u'(', u')'};
constexpr Form kProperties = {{}, u"ConnProps", u'(', u')'};  // inside the remote one

// The value of an item "<key>=<value>", which loses a pair of brackets around it. Outside brackets
// there is one "="; inside them everything is allowed but single brackets. Letter case of the key
// does not count.
bool ParseKeyValue(std::u16string_view item, const Form& form, std::u16string_view* value) {
  size_t depth = 0, equals = item.npos;
  for (size_t i = 0; i < item.size(); ++i) {
    if (item[i] == form.close && (form.open != form.close || depth > 0)) {
      if (depth-- == 0) return false;
    } else if (item[i] == form.open) {
      ++depth;
    } else if (item[i] == u'=' && depth == 0) {
      if (equals != item.npos) return false;
      equals = i;
    }
  }
  if (depth > 0 || CompareNoCase(Trim(item.substr(0, equals), u" "), form.key) != 0) return false;
  *value = equals == item.npos ? std::u16string_view() : Trim(item.substr(equals + 1), u" ");
  *value = TakeOff(*value, form.open, form.close);
  return true;
}

// The form of a text and its value; null for a text of no form.
const Form* ParseItems(std::u16string_view text, std::u16string_view* value) {
  // Quotes do not count here: a path with a ";" has no form.
  std::u16string_view items[2], key, type;
  if (SplitOutsideParentheses(text, true, items) != 2) return nullptr;
  if (!SplitKeyValue(items[0], &key, &type) || CompareNoCase(key, u"Type") != 0) return nullptr;
  type = TrimRight(type.substr(0, type.find(u'=')), u" ");  // what follows a second "=" is ignored
  for (const Form* form : {&kLocal, &kDatabase, &kRemote}) {
    if (CompareNoCase(type, form->type) != 0) continue;
    return ParseKeyValue(items[1], *form, value) ? form : nullptr;
  }
  return nullptr;
}

String BeginForm(const Form& form) {
  return u"Type=" + String(form.type) + u';' + String(form.key) + u'=' + form.open;
}

// The form has no escapes, and folders may have any name: "1) Data". A text that breaks the form is
// read as exactly what WriteForm writes.
const Form* ParseWritten(std::u16string_view text, std::u16string_view* value) {
  for (const Form* form : {&kLocal, &kDatabase, &kRemote}) {
    const String begin = BeginForm(*form);
    if (text.size() <= begin.size() || !text.starts_with(begin) || text.back() != form->close) {
      continue;
    }
    *value = text.substr(begin.size(), text.size() - begin.size() - 1);
    return form;
  }
  return nullptr;
}

const Form* ParseForm(std::u16string_view text, std::u16string_view* value) {
  const Form* const form = ParseItems(text, value);
  return form ? form : ParseWritten(text, value);
}

// What was written is read again, also from one line in the file of a locator.
HRESULT WriteForm(const Form& form, std::u16string_view value, String* out) {
  String text = BeginForm(form) + String(value) + form.close;
  std::u16string_view read;
  if (ParseForm(text, &read) != &form || read != value ||
      text.find_first_of(u"\r\n") != text.npos) {
    return FailWith(E_INVALIDARG, u"A locator cannot store this place: %s", value);
  }
  *out = std::move(text);
  return S_OK;
}

// ---- Connections to servers --------------------------------------------------------------------

constexpr size_t kMaxProperties = 1024;
constexpr size_t kMaxElements = 256;

// "KEY=value" into a property. "{{3}}7" is a number, "(a,b)" an array of texts, whose first and
// last one keep their parenthesis. The value may hold further "=", as addresses do.
HRESULT ReadProperty(std::u16string_view item, IPropertySet* set) {
  std::u16string_view key, text;
  if (!SplitKeyValue(item, &key, &text)) return E_FAIL;
  Variant value;
  if (text.starts_with(u"(")) {
    StringArray elements = DelimitedList(text, u",", false, false);
    if (elements.size() > kMaxElements) elements.resize(kMaxElements);
    for (String& element : elements) element = String(Trim(element, u" "));
    value = StringArrayToSafeArray(elements);
  } else if (Failed(ParseNumberList(String(text).c_str(), value.Out()))) {
    value = Variant(text);
  }
  return set->SetProperty(String(key).c_str(), value);
}

// Items are separated by ";" outside parentheses and lose their outermost ones.
HRESULT ParseConnectionProperties(std::u16string_view text, IPropertySet* set) {
  String item;
  size_t depth = 0, count = 0;
  for (size_t i = 0; i <= text.size() && count < kMaxProperties; ++i) {
    if (i == text.size() || (text[i] == u';' && depth == 0)) {
      HRESULT hr = Trim(item, u" ").empty() ? S_OK : ReadProperty(item, set);
      if (Failed(hr)) return hr;
      item.clear();
      ++count;
      continue;
    }
    if (text[i] == u')' && depth == 0) return E_FAIL;
    if (text[i] == u')') --depth;
    const bool is_outermost = depth == 0 && (text[i] == u'(' || text[i] == u')');
    if (text[i] == u'(') ++depth;
    if (!is_outermost) item += text[i];
  }
  return S_OK;
}

// The properties of a connection file, completed and overruled by those of the text. Who wrote the
// text may be a stranger, and the file is the user's: its login is for its own addresses. A file that
// cannot be read leaves them alone.
HRESULT AddConnectionFile(const String& path, ComPtr<IPropertySet>* set) {
  auto files = CreateObject<IConnectionFiles>(kConnectionFilesClass);
  ComPtr<IPropertySet> all;
  if (!files || Failed(files->ReadFile(path.c_str(), all.Out())) || !all) return S_OK;
  return Guard([&] {
    const std::optional<String> addresses = AddressesOfConnection(all.Get());
    PropertySetIterator own;
    Check(own.Load(set->Get()));
    for (size_t i = 0; i < own.Names().size(); ++i) {
      Check(all->SetProperty(own.Names()[i], own.Values()[i]));
    }
    if (AddressesOfConnection(all.Get()) != addresses) {
      for (const char16_t* name : {u"USER", u"PASSWORD", u"ENCRYPTED_PASSWORD"}) {
        Variant value;
        const bool is_of_file = (*set)->GetProperty(name, value.Out()) != S_OK &&
                                all->GetProperty(name, value.Out()) == S_OK;
        if (is_of_file) Check(all->RemoveProperty(name));
      }
    }
    *set = std::move(all);
    return (*set)->RemoveProperty(u"ConnectionFile");
  });
}

bool HasServerType(IPropertySet* set) {
  Variant value, type;
  return set->GetProperty(u"SERVERTYPE", value.Out()) == S_OK &&
         Succeeded(VariantChangeType(type.Out(), &value.Get(), VT_I4)) && type.Get().lVal != -1;
}

HRESULT ReadServer(std::u16string_view value, std::u16string_view base_folder,
                   ILocatorWorkspaceName** out) {
  std::u16string_view text;
  if (!ParseKeyValue(value, kProperties, &text)) return E_FAIL;
  ComPtr<IPropertySet> set = NewPropertySet();
  Check(ParseConnectionProperties(text, set.Get()));
  String file;
  GetPropertyAsString(set.Get(), u"ConnectionFile", &file);
  if (!file.empty()) {
    Check(AddConnectionFile(NormalizeFolderPath(file, base_folder), &set));
  } else if (!HasServerType(set.Get())) {
    auto texts = CreateObject<IConnectionTexts>(kConnectionFilesClass);
    if (!texts) return E_NOINTERFACE;
    Check(texts->ReadText(String(text).c_str(), set.Out()));
  }

  ComPtr<IServerConnection> connection;
  ComPtr<IServerLocators> locators;
  Check(CreateInstance(kServerConnectionClass, connection.Out()));
  Check(connection->PutProperties(set.Get()));
  Check(CreateInstance(kServerLocatorsClass, locators.Out()));
  Check(locators->SetConnection(connection.Get()));
  ComPtr<ILocatorWorkspace> workspace = locators.As<ILocatorWorkspace>();
  return workspace ? workspace->GetLocatorWorkspaceName(out) : E_NOINTERFACE;
}

}  // namespace

// ---- Writing -----------------------------------------------------------------------------------

HRESULT MakeWorkspaceConnectionText(ILocatorWorkspaceName* name, std::u16string_view base_folder,
                                    String* out) {
  out->clear();
  if (!name) return E_POINTER;
  ComPtr<IWorkspaceName> workspace;
  if (Succeeded(name->GetWorkspaceName(workspace.Out())) && workspace) {
    String description;
    HRESULT hr = GetWorkspaceDescription(workspace.Get(), base_folder, &description);
    return Failed(hr) ? hr : WriteForm(kDatabase, description, out);
  }
  ComPtr<IServerConnection> server;
  ComPtr<ILocatorWorkspaceName2> with_server = QueryFor<ILocatorWorkspaceName2>(name);
  if (with_server && Succeeded(with_server->GetServerConnection(server.Out())) && server) {
    ComPtr<IServerConnectionText> writer = server.As<IServerConnectionText>();
    BString properties;
    HRESULT hr = writer ? writer->GetConnectionText(properties.Out()) : E_NOTIMPL;
    if (hr == E_NOTIMPL) return WriteForm(kRemote, {}, out);
    return Failed(hr) ? hr : WriteForm(kRemote, u"ConnProps=(" + properties.Str() + u")", out);
  }
  BString folder;
  name->GetPath(folder.Out());
  String path = folder.Str();
  MakeRelativePath(&path, base_folder);
  return WriteForm(kLocal, path, out);
}

HRESULT MakeLocatorConnectionText(bool relative_to_base, std::u16string_view base_folder,
                                  String* text) {
  ComPtr<ILocatorWorkspaceName> name;
  HRESULT hr = ParseConnectionText(*text, base_folder, name.Out());
  if (Failed(hr)) return hr;
  String written;
  hr = MakeWorkspaceConnectionText(name.Get(), relative_to_base ? base_folder : u"", &written);
  if (Succeeded(hr)) *text = std::move(written);
  return hr;
}

// ---- Reading -----------------------------------------------------------------------------------

HRESULT ParseConnectionText(std::u16string_view text, std::u16string_view base_folder,
                            ILocatorWorkspaceName** out) {
  return GuardOut(out, [&] {
    std::u16string_view value;
    const Form* const form = ParseForm(text, &value);
    if (!form) return E_FAIL;
    if (form == &kRemote) return ReadServer(value, base_folder, out);
    ComPtr<ILocatorWorkspaceName> name;
    Check(CreateInstance(kLocatorWorkspaceNameClass, name.Out()));
    if (form == &kDatabase) {
      ComPtr<IWorkspaceName> workspace;
      Check(OpenWorkspaceFromDescription(value, base_folder, workspace.Out()));
      Check(name->SetWorkspaceName(workspace.Get()));
    } else {
      const String folder = NormalizeFolderPath(value, base_folder);
      // The name of a file would lead to the server of which it holds a connection.
      if (FileExists(folder)) return FailWith(E_FAIL, u"%s is no folder of locators.", folder);
      Check(name->SetPath(folder.c_str()));
    }
    return name.CopyTo(out);
  });
}

HRESULT OpenWorkspaceFromConnectionText(std::u16string_view text, std::u16string_view base_folder,
                                        ILocatorWorkspace** out) {
  return GuardOut(out, [&] {
    ComPtr<ILocatorWorkspaceName> name;
    Check(ParseConnectionText(text, base_folder, name.Out()));
    return OpenName(name.Get(), out);
  });
}

// ---- As the server sees it ---------------------------------------------------------------------

namespace {

// The server's path for one of ours: the folder that both know has another name there. False for a
// path outside that folder.
bool MapToServerPath(std::u16string_view path, std::u16string_view client,
                     std::u16string_view server, String* out) {
  const String whole = FileSystemPath(path).Text();
  const String canonical = FileSystemPath(client).Text();
  const std::u16string_view folder = TrimRight(canonical, u"\\/");
  const std::u16string_view begin = std::u16string_view(whole).substr(0, folder.size());
  const bool case_counts = canonical.starts_with(u'/');
  if (case_counts ? begin != folder : CompareNoCase(begin, folder) != 0) return false;
  const String rest = whole.substr(folder.size());
  if (!rest.empty() && rest[0] != u'\\' && rest[0] != u'/') return false;
  *out = rest.empty() ? String(server)
                      : FileSystemPath(String(TrimRight(server, u"\\/")) + rest).Text();
  return true;
}

// The description of a registered workspace as the server has to read it.
HRESULT DescribeForServer(IWorkspaceName* name, const BString& client, const BString& server,
                          String* out) {
  int32_t type = kFolderWorkspace;
  Check(name->GetType(&type));
  if (server.IsEmpty()) return E_INVALIDARG;
  if (type == kEnterpriseDatabase) {
    return FormatConnectionDescription(u"vrelPlenvor.RulWorkspaceFactory.1", server, out);
  }
  if (client.IsEmpty()) return E_INVALIDARG;
  BString path, prog_id;
  String server_path;
  Check(name->GetPath(path.Out()));
  Check(name->GetFactoryProgId(prog_id.Out()));
  if (!MapToServerPath(path, client, server, &server_path)) return E_FAIL;
  return FormatWorkspaceDescription(prog_id, server_path, out);
}

}  // namespace

HRESULT BuildWorkspaceConnectionString(IServerContext* context, ILocatorName* name,
                                       bool* registered, String* text) {
  *registered = false;
  if (text) text->clear();
  if (!context) return S_OK;
  if (!name) return E_INVALIDARG;
  return Guard([&] {
    ComPtr<ILocatorWorkspaceName> locators;
    ComPtr<IWorkspaceName> workspace;
    Check(name->GetWorkspaceName(locators.Out()));
    if (locators) Check(locators->GetWorkspaceName(workspace.Out()));
    if (!workspace) return text ? MakeWorkspaceConnectionText(locators.Get(), {}, text) : S_OK;
    const auto connection = workspace.As<IWorkspaceName2>();
    if (!connection) return S_OK;

    VARIANT_BOOL is_registered = VARIANT_FALSE;
    BString client, server;
    String description;
    Check(text ? context->MapToServer(connection.Get(), &is_registered, client.Out(), server.Out())
               : context->IsRegistered(connection.Get(), &is_registered));
    if (text && is_registered) {
      Check(DescribeForServer(workspace.Get(), client, server, &description));
      Check(WriteForm(kDatabase, description, text));
    }
    *registered = is_registered != 0;
    return S_OK;
  });
}

}  // namespace Vrel
