#include "module/workspaces/workspace_description.h"

#include <algorithm>

#include "module/values/class_texts.h"
#include "module/values/objects.h"
#include "module/values/paths.h"
#include "module/values/texts.h"
#include "module/values/variants.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/data/property_set.h"
#include "platform/data/workspace.h"

namespace Vrel {

namespace {

constexpr const char16_t* kDatabase = u"DATABASE";
constexpr size_t kMaxParts = 32;

struct Parts {
  std::u16string_view prog_id, path, connection;
  bool operator==(const Parts&) const = default;
};

constexpr std::u16string_view kProgId = u"ProgID = ", kPath = u"; Path = ",
                              kConnection = u"; Conn = (";

// A text as WriteParts writes it.
bool ReadWritten(std::u16string_view text, Parts* out) {
  if (!text.starts_with(kProgId)) return false;
  const auto read = [&](std::u16string_view key, std::u16string_view* value) {
    const size_t at = text.find(key);
    if (at == text.npos) return false;
    out->prog_id = text.substr(kProgId.size(), at - kProgId.size());
    *value = text.substr(at + key.size());
    return true;
  };
  if (text.ends_with(u')') && read(kConnection, &out->connection)) {
    out->connection.remove_suffix(1);
    return true;
  }
  return read(kPath, &out->path);
}

// Unknown keys are skipped, and letter case counts. There are no escapes, and folders may have any
// name: a text in which "1) Data" or "a;b" breaks the form is read as exactly what was written.
bool ReadParts(std::u16string_view text, Parts* out) {
  std::u16string_view parts[kMaxParts];
  const size_t count = SplitOutsideParentheses(text, false, parts);
  const bool is_broken =
      count == 0 || std::ranges::any_of(std::span(parts, count), [](std::u16string_view part) {
        return !Trim(part).empty() && part.find(u'=') == part.npos;
      });
  if (is_broken && ReadWritten(text, out)) return true;
  for (std::u16string_view part : std::span(parts, count)) {
    std::u16string_view key, value;
    if (!SplitKeyValue(part, &key, &value)) continue;
    if (key == u"ProgID") out->prog_id = value;
    if (key == u"Path") out->path = value;
    if (key == u"Conn") out->connection = TakeOff(value, u'(', u')');
  }
  return count > 0;
}

// The form has no escapes, and the file of a locator keeps it on one line, so what was written is read again.
HRESULT WriteParts(const Parts& parts, bool has_connection, String* out) {
  String text = String(kProgId) + String(parts.prog_id);
  if (has_connection) {
    text.append(kConnection).append(parts.connection).append(u")");
  } else {
    text.append(kPath).append(parts.path);
  }
  Parts read;
  if (!ReadParts(text, &read) || read != parts || text.find_first_of(u"\r\n") != text.npos) {
    return FailWith(E_INVALIDARG, u"A locator cannot store this place: %s",
                    has_connection ? parts.connection : parts.path);
  }
  *out = std::move(text);
  return S_OK;
}

bool GetDatabase(IPropertySet* properties, String* out) {
  Variant value;
  if (properties->GetProperty(kDatabase, value.Out()) != S_OK) return false;
  *out = VariantToText(value);
  return value.Kind() == VT_BSTR;
}

HRESULT GetRelativeConnectionText(IWorkspaceName2* name, std::u16string_view base_folder,
                                  BSTR* out) {
  ComPtr<IPropertySet> properties;
  String database;
  if (Failed(name->GetConnectionProperties(properties.Out())) || !properties ||
      !GetDatabase(properties.Get(), &database)) {
    return name->GetConnectionText(out);
  }
  MakeRelativePath(&database, base_folder);
  HRESULT hr = properties->SetProperty(kDatabase, Variant(database));
  return Failed(hr) ? hr : WriteConnectionText(properties.Get(), out);
}

}  // namespace

HRESULT GetWorkspaceDescription(IWorkspaceName* name, std::u16string_view base_folder,
                                String* out) {
  out->clear();
  if (!name) return E_POINTER;
  BString prog_id, text;
  int32_t type = kFolderWorkspace;
  name->GetFactoryProgId(prog_id.Out());
  name->GetType(&type);
  ComPtr<IWorkspaceName2> connection = QueryFor<IWorkspaceName2>(name);
  if (type == kFolderWorkspace || !connection) {
    name->GetPath(text.Out());
    String path = text.Str();
    if (!path.empty() && !base_folder.empty()) {
      if (path.back() != u'\\' && path.back() != u'/') path += path[0] == u'/' ? u'/' : u'\\';
      MakeRelativePath(&path, base_folder);
    }
    return FormatWorkspaceDescription(prog_id, path, out);
  }
  HRESULT hr = type == kLocalDatabase && !base_folder.empty()
                   ? GetRelativeConnectionText(connection.Get(), base_folder, text.Out())
                   : connection->GetConnectionText(text.Out());
  if (Failed(hr) && hr != E_NOTIMPL) return hr;  // it has a connection that no text can hold
  return FormatConnectionDescription(prog_id, text, out);
}

HRESULT FormatWorkspaceDescription(std::u16string_view prog_id, std::u16string_view path,
                                   String* out) {
  return WriteParts({prog_id, path, {}}, false, out);
}
HRESULT FormatConnectionDescription(std::u16string_view prog_id, std::u16string_view connection,
                                    String* out) {
  return WriteParts({prog_id, {}, connection}, true, out);
}

HRESULT OpenWorkspaceFromDescription(std::u16string_view description,
                                     std::u16string_view base_folder, IWorkspaceName** out) {
  return GuardOut(out, [&] {
    Parts parts;
    if (!ReadParts(description, &parts)) return E_FAIL;
    GUID clsid;
    ClsidFromProgIdOrString(String(parts.prog_id).c_str(), &clsid);  // unknown: zero, no factory
    ComPtr<IWorkspaceFactory> factory;
    Check(CreateWorkspaceFactory(clsid, factory.Out()));

    String path = NormalizeFolderPath(parts.path, base_folder);
    ComPtr<IPropertySet> properties;
    if (!parts.connection.empty()) {
      const auto reader = factory.As<IConnectionTextReader>();
      if (!reader) return E_NOINTERFACE;
      String database;
      Check(reader->ReadText(String(parts.connection).c_str(), properties.Out()));
      if (GetDatabase(properties.Get(), &database)) {
        path = NormalizeFolderPath(database, base_folder);
      }
    }
    const auto name = CreateObject<IWorkspaceNameInit>(kWorkspaceNameClass);
    if (!name) return E_FAIL;
    Check(name->Init(path.c_str(), properties.Get(), factory.Get()));
    return name->QueryInterface(IWorkspaceName::kIid, reinterpret_cast<void**>(out));
  });
}

HRESULT OpenWorkspaceFromDescription(std::u16string_view description,
                                     std::u16string_view base_folder, IWorkspace** out) {
  return GuardOut(out, [&] {
    ComPtr<IWorkspaceName> name;
    Check(OpenWorkspaceFromDescription(description, base_folder, name.Out()));
    return OpenName(name.Get(), out);
  });
}

namespace {

template <class I>
HRESULT OpenFromVariant(const VARIANT& value, std::u16string_view base_folder, I** out) {
  return GuardOut(out, [&] {
    String text;
    Check(VariantToString(value, &text));
    return OpenWorkspaceFromDescription(text, base_folder, out);
  });
}

}  // namespace

HRESULT OpenWorkspaceFromVariant(const VARIANT& value, std::u16string_view base_folder,
                                 IWorkspaceName** out) {
  return OpenFromVariant(value, base_folder, out);
}
HRESULT OpenWorkspaceFromVariant(const VARIANT& value, std::u16string_view base_folder,
                                 IWorkspace** out) {
  return OpenFromVariant(value, base_folder, out);
}

HRESULT ReopenWorkspaceFromVariant(bool relative_to_base, std::u16string_view base_folder,
                                   Variant* value) {
  ComPtr<IWorkspaceName> name;
  if (Failed(OpenWorkspaceFromVariant(*value, base_folder, name.Out()))) return E_FAIL;
  String text;
  HRESULT hr = GetWorkspaceDescription(name.Get(), relative_to_base ? base_folder : u"", &text);
  if (Succeeded(hr)) *value = StringToVariantChunked(text);
  return hr;
}

void ConvertStoredWorkspaces(bool relative_to_base, std::u16string_view base_folder,
                             IPropertySet* properties) {
  for (const char16_t* name : {u"RD.WorkspaceString", u"PlacenameAlias.WorkspaceString"}) {
    Variant value;
    if (properties->GetProperty(name, value.Out()) == S_OK &&
        Succeeded(ReopenWorkspaceFromVariant(relative_to_base, base_folder, &value))) {
      properties->SetProperty(name, value);
    }
  }
}

}  // namespace Vrel
