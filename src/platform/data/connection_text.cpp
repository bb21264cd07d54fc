// Connections as text, on a line or in a file, with their passwords encrypted.
#include <algorithm>
#include <optional>

#include "platform/com/com_object.h"
#include "platform/core/encrypt.h"
#include "platform/core/saved_objects.h"
#include "platform/core/values.h"
#include "platform/data/names.h"
#include "platform/data/property_set.h"
#include "platform/data/store.h"
#include "platform/http/http_client.h"
#include "platform/system/files.h"

namespace Vrel {

namespace {

constexpr const char16_t* kPassword = u"PASSWORD";
constexpr const char16_t* kEncryptedPassword = u"ENCRYPTED_PASSWORD";

// Connection files are a few lines. A larger file is something else and is not read.
constexpr uint64_t kLargestConnectionFile = 64 * 1024;

bool IsBalanced(std::u16string_view text) {
  size_t depth = 0;
  for (char16_t unit : text) {
    if (unit == u'(') ++depth;
    if (unit == u')' && depth-- == 0) return false;
  }
  return depth == 0;
}

// A text that could be taken for something else when it is read stands in parentheses.
HRESULT AppendText(std::u16string_view text, String* line) {
  bool is_plain = text.find_first_of(u";()") == text.npos && !text.starts_with(u"{{") &&
                  !text.starts_with(u"[") && Trim(text) == text;
  if (is_plain) {
    line->append(text);
    return S_OK;
  }
  if (!IsBalanced(text)) return Refused(E_INVALIDARG);
  line->append(u"(").append(text).append(u")");
  return S_OK;
}

HRESULT AppendValue(const VARIANT& value, String* line) {
  if (value.vt == VT_EMPTY || value.vt == VT_NULL || value.vt == VT_BSTR) {
    return AppendText(ToText(value), line);
  }
  if (value.vt == (VT_ARRAY | VT_BSTR) && value.parray) {
    uint32_t count = SafeArrayCount(value.parray);
    auto* item = static_cast<BSTR*>(SafeArrayAccessData(value.parray));
    if (count < 2) return count == 0 ? S_OK : AppendText(ViewOf(item[0]), line);
    for (uint32_t i = 0; i < count; ++i) {
      if (ViewOf(item[i]).find_first_of(u",;()") != String::npos) return E_INVALIDARG;
    }
  }
  BString text;
  HRESULT hr = VariantToDisplayText(&value, text.Out());
  if (Succeeded(hr)) line->append(text.View());
  return hr;
}

HRESULT ReadValue(std::u16string_view text, Variant* out) {
  if (text.starts_with(u"(") && text.ends_with(u")") &&
      IsBalanced(text.substr(1, text.size() - 2))) {
    *out = Variant(text.substr(1, text.size() - 2));
    return S_OK;
  }
  if (text.starts_with(u"{{")) return ParseNumberList(String(text).c_str(), out->Out());
  if (text.starts_with(u"[") && text.ends_with(u"]") && text.find(u',') != text.npos) {
    StringArray items = DelimitedList(text.substr(1, text.size() - 2), u",", false, false);
    SAFEARRAY* array = SafeArrayCreateVector(VT_BSTR, static_cast<uint32_t>(items.size()));
    *out = Variant::Array(array);
    auto* item = static_cast<BSTR*>(SafeArrayAccessData(array));
    for (size_t i = 0; i < items.size(); ++i) item[i] = BString(items[i]).Detach();
    return S_OK;
  }
  *out = Variant(text);
  return S_OK;
}

// Sets the property that "KEY=VALUE" gives.
HRESULT ReadItem(std::u16string_view item, bool plain_values, IPropertySet* set) {
  size_t equals = item.find(u'=');
  if (equals == item.npos || equals == 0) return Refused(E_FAIL);
  String key(Trim(item.substr(0, equals)));
  std::u16string_view text = Trim(item.substr(equals + 1));
  Variant value;
  HRESULT hr = S_OK;
  if (plain_values) {
    value = Variant(text);
  } else {
    hr = ReadValue(text, &value);
  }
  return Failed(hr) ? hr : set->SetProperty(key.c_str(), value);
}

HRESULT ReadItems(std::u16string_view rest, IPropertySet* set) {
  while (!rest.empty()) {
    size_t end = 0;  // of the item: a ";" outside parentheses
    for (size_t depth = 0; end < rest.size() && (rest[end] != u';' || depth > 0); ++end) {
      if (rest[end] == u'(') ++depth;
      if (rest[end] == u')' && depth-- == 0) return E_FAIL;
    }
    std::u16string_view item = Trim(rest.substr(0, end));
    if (!IsBalanced(item)) return E_FAIL;
    HRESULT hr = item.empty() ? S_OK : ReadItem(item, false, set);
    if (Failed(hr)) return hr;
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
  return S_OK;
}

// Folder names may hold single parentheses: "DATABASE=(/data/1) Towns/town.gpkg)". For a text of
// one item, the value is then all between its first and its last parenthesis.
HRESULT ReadUnpairedItem(std::u16string_view text, IPropertySet* set) {
  constexpr std::u16string_view kBegin = u"=(";
  const size_t at = text.find(kBegin);
  const std::u16string_view key = text.substr(0, at);
  if (at == text.npos || key.empty() || key.find_first_of(u"=;()") != key.npos ||
      !text.ends_with(u')')) {
    return E_FAIL;
  }
  const size_t begin = at + kBegin.size();
  return set->SetProperty(String(key).c_str(),
                          Variant(text.substr(begin, text.size() - begin - 1)));
}

}  // namespace

HRESULT WriteConnectionText(IPropertySet* properties, BSTR* out) {
  return GuardOut(out, [&] {
    ComPtr<IPropertySet> set;
    Variant names, values;
    HRESULT hr = CopyPropertySet(properties, set.Out());
    if (Succeeded(hr)) hr = HidePassword(set.Get());
    if (Succeeded(hr)) hr = set->GetAllProperties(names.Out(), values.Out());
    if (Failed(hr)) return hr;
    auto* name = static_cast<BSTR*>(SafeArrayAccessData(names.Get().parray));
    auto* value = static_cast<VARIANT*>(SafeArrayAccessData(values.Get().parray));
    String line;
    for (uint32_t i = 0, count = SafeArrayCount(names.Get().parray); i < count; ++i) {
      std::u16string_view key = ViewOf(name[i]);
      if (key.empty() || key.find_first_of(u"=;()") != key.npos) return E_INVALIDARG;
      if (i > 0) line += u';';
      line.append(key).append(u"=");
      hr = AppendValue(value[i], &line);
      if (hr == E_INVALIDARG && count == 1 && value[i].vt == VT_BSTR) {
        line = String(key) + u"=(" + ToText(value[i]) + u")";
        if (Failed(ReadItems(line, NewPropertySet().Get()))) hr = S_OK;
      }
      if (Failed(hr)) return hr;
    }
    return HandOut(line, out);
  });
}

HRESULT ReadConnectionText(const char16_t* text, IPropertySet** out) {
  return GuardOut(out, [&] {
    ComPtr<IPropertySet> set = NewPropertySet();
    if (HRESULT hr = ReadItems(ViewOf(text), set.Get()); Failed(hr)) {
      set = NewPropertySet();
      if (Failed(ReadUnpairedItem(ViewOf(text), set.Get()))) return hr;
    }
    *out = set.Detach();
    return S_OK;
  });
}

HRESULT ReadConnectionFile(const char16_t* path, IPropertySet** out) {
  return GuardOut(out, [&] {
    const OpenedStores stores;
    CFile file;
    if (!FileExists(ViewOf(path)) || stores.Hold(NativePath(ViewOf(path))) ||
        !file.Open(ViewOf(path), FileMode::kRead)) {
      return E_FAIL;
    }
    uint64_t size = file.GetLength();
    if (size == 0 || size > kLargestConnectionFile) return E_FAIL;
    std::string bytes(size, '\0');
    bytes.resize(file.Read(bytes.data(), static_cast<uint32_t>(size)));
    if (bytes.find('\0') != bytes.npos) return E_FAIL;
    String text = ToWide(bytes);
    if (text.starts_with(u'\uFEFF')) text.erase(0, 1);
    ComPtr<IPropertySet> set = NewPropertySet();
    for (const String& line : DelimitedList(text, u"\r\n", true, true)) {
      if (HRESULT hr = ReadItem(line, true, set.Get()); Failed(hr)) return hr;
    }
    *out = set.Detach();
    return S_OK;
  });
}

std::optional<String> ServersOfConnection(IPropertySet* properties) {
  const auto address_of = [&](const char16_t* name) -> std::optional<String> {
    Variant value;
    if (properties->GetProperty(name, value.Out()) != S_OK) return std::nullopt;
    return (value.Kind() & VT_ARRAY) ? String() : ToText(value);
  };
  const std::optional<String> main = address_of(u"URL");
  bool is_server = main || address_of(u"CONNECTIONTYPE") || address_of(u"SERVERTYPE");
  String servers = ServerOfUrl(main.value_or(String()));
  for (const char16_t* name : {u"restUrl", u"TokenServiceUrl"}) {
    const std::optional<String> address = address_of(name);
    is_server = is_server || address;
    servers += u'\n' + ServerOfUrl((address ? address : main).value_or(String()));
  }
  return is_server ? std::optional(servers) : std::nullopt;
}

HRESULT HidePassword(IPropertySet* properties) {
  if (!properties) return Refused(E_INVALIDARG);
  return Guard([&] {
    Variant password, encrypted;
    if (properties->GetProperty(kPassword, password.Out()) != S_OK) return S_OK;
    String text = ToText(password);
    if (text.empty()) return S_OK;  // nothing to hide
    const std::optional<String> servers = ServersOfConnection(properties);
    HRESULT hr = servers ? Encrypt::EncryptStringFor(*servers, text, encrypted.Out())
                         : Encrypt::EncryptString(text, encrypted.Out());
    if (Succeeded(hr)) hr = properties->SetProperty(kEncryptedPassword, encrypted);
    return Failed(hr) ? hr : properties->RemoveProperty(kPassword);
  });
}

HRESULT OpenPassword(IPropertySet* properties) {
  if (!properties) return Refused(E_INVALIDARG);
  return Guard([&] {
    Variant encrypted;
    if (properties->GetProperty(kEncryptedPassword, encrypted.Out()) != S_OK) return S_OK;
    if (encrypted == Variant() || encrypted == Variant::Null() || encrypted == Variant(u"")) {
      return S_OK;
    }
    String password;
    HRESULT hr = Encrypt::DecryptString(encrypted, &password, ServersOfConnection(properties));
    if (Succeeded(hr)) hr = properties->SetProperty(kPassword, Variant(password));
    return Failed(hr) ? hr : properties->RemoveProperty(kEncryptedPassword);
  });
}

HRESULT SaveConnection(IStream* stream, IPropertySet* properties) {
  ComPtr<IPropertySet> stored;
  HRESULT hr = CopyPropertySet(properties, stored.Out());
  if (Succeeded(hr)) hr = HidePassword(stored.Get());
  return Failed(hr) ? hr : SaveObject(stream, stored.Get(), false);
}

HRESULT LoadConnection(IStream* stream, IPropertySet** out) {
  HRESULT hr = LoadObject(stream, IPropertySet::kIid, reinterpret_cast<void**>(out));
  if (Failed(hr)) return hr;
  if (!*out) return Refused(E_FAIL);
  OpenPassword(*out);  // another user's stays encrypted
  return S_OK;
}

}  // namespace Vrel
