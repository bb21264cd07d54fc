// Connections as text, on a line or in a file, with their passwords encrypted.
#include <algorithm>
#include <optional>

#include "platform/com/com_object.h"
#include "platform/core/encrypt.h"
#include "platform/core/saved_objects.h"
#include "platform/core/values.h"
#include "platform/data/names.h"
#include "platform/data/property_set.h"
#include "platform/http/http_client.h"
#include "platform/system/files.h"

namespace Vrel {

namespace {

constexpr const char16_t* kPassword = u"PASSWORD";
constexpr const char16_t* kEncryptedPassword = u"ENCRYPTED_PASSWORD";

// Connection files are a few lines. A larger file is something else and is not read.
constexpr uint64_t kLargestConnectionFile = 64 * 1024;

// Order counts, not only number: ")(" fails at its first unit, before `depth` could wrap below
// zero.
bool IsBalanced(std::u16string_view text) {
  size_t depth = 0;
  for (char16_t unit : text) {
    if (unit == u'(') ++depth;
    if (unit == u')' && depth-- == 0) return false;
  }
  return depth == 0;
}

// A text that could be taken for something else when it is read stands in parentheses.
String WriteText(const String& text) {
  // ReadValue would take "{{" for numbers and "[" for a list, ReadItems would split at ";", and
  // blanks at the ends would be trimmed. In parentheses such a text comes back unchanged: "a;b" is
  // written as "(a;b)".
  const bool is_plain = text.find_first_of(u";()") == text.npos && !text.starts_with(u"{{") &&
                        !text.starts_with(u"[") && Trim(text) == text;
  if (is_plain) return text;
  if (!IsBalanced(text)) throw StatusError{E_INVALIDARG};
  return u'(' + text + u')';
}

String WriteValue(const VARIANT& value) {
  if (value.vt == VT_EMPTY || value.vt == VT_NULL || value.vt == VT_BSTR) {
    return WriteText(ToText(value));
  }
  if (value.vt == (VT_ARRAY | VT_BSTR) && value.parray) {
    uint32_t count = SafeArrayCount(value.parray);
    auto* item = static_cast<BSTR*>(SafeArrayAccessData(value.parray));
    // ReadValue sees a list only where there is a comma, so an array of one text is written as
    // that text and is read back as a text, not as an array.
    if (count < 2) return count == 0 ? String() : WriteText(String(ViewOf(item[0])));
    for (uint32_t i = 0; i < count; ++i) {
      // Items are not quoted inside a list, so a comma in one would split it in two on reading.
      if (ViewOf(item[i]).find_first_of(u",;()") != String::npos) throw StatusError{E_INVALIDARG};
    }
  }
  BString text;
  Check(VariantToDisplayText(&value, text.Out()));
  return text.Str();
}

Variant ReadValue(std::u16string_view text) {
  // The outer parentheses go only if they belong together. In "(a)(b)" the inside is "a)(b", which
  // is not balanced, so the text stays whole.
  if (text.starts_with(u"(") && text.ends_with(u")") &&
      IsBalanced(text.substr(1, text.size() - 2))) {
    return Variant(text.substr(1, text.size() - 2));
  }
  if (text.starts_with(u"{{")) {
    Variant numbers;
    Check(ParseNumberList(String(text).c_str(), numbers.Out()));
    return numbers;
  }
  if (text.starts_with(u"[") && text.ends_with(u"]") && text.find(u',') != text.npos) {
    StringArray items = DelimitedList(text.substr(1, text.size() - 2), u",", false, false);
    SAFEARRAY* array = SafeArrayCreateVector(VT_BSTR, static_cast<uint32_t>(items.size()));
    Variant texts = Variant::Array(array);
    auto* item = static_cast<BSTR*>(SafeArrayAccessData(array));
    for (size_t i = 0; i < items.size(); ++i) item[i] = BString(items[i]).Detach();
    return texts;
  }
  return Variant(text);
}

// Sets the property that "KEY=VALUE" gives.
void ReadItem(std::u16string_view item, bool plain_values, IPropertySet* set) {
  // Only the first "=" divides, so a value may hold more of them: "FILTER=a=b" sets FILTER to
  // "a=b".
  const size_t equals = item.find(u'=');
  if (equals == item.npos || equals == 0) throw StatusError{E_FAIL};
  const String key(Trim(item.substr(0, equals)));
  const std::u16string_view text = Trim(item.substr(equals + 1));
  Check(set->SetProperty(key.c_str(), plain_values ? Variant(text) : ReadValue(text)));
}

void ReadItems(std::u16string_view rest, IPropertySet* set) {
  while (!rest.empty()) {
    size_t end = 0;  // of the item: a ";" outside parentheses
    // Takes "DATABASE=(a;b);USER=ann" apart into "DATABASE=(a;b)" and "USER=ann". After an
    // unclosed "(" the item runs to the end of the text, and the check behind the loop refuses it.
    for (size_t depth = 0; end < rest.size() && (rest[end] != u';' || depth > 0); ++end) {
      if (rest[end] == u'(') ++depth;
      if (rest[end] == u')' && depth-- == 0) throw StatusError{E_FAIL};
    }
    const std::u16string_view item = Trim(rest.substr(0, end));
    if (!IsBalanced(item)) throw StatusError{E_FAIL};
    if (!item.empty()) ReadItem(item, false, set);
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
}

// Folder names may hold single parentheses: "DATABASE=(/data/1) Towns/town.gpkg)". For a text of
// one item, the value is then all between its first and its last parenthesis.
HRESULT ReadUnpairedItem(std::u16string_view text, IPropertySet* set) {
  constexpr std::u16string_view kBegin = u"=(";
  const size_t at = text.find(kBegin);
  const std::u16string_view key = text.substr(0, at);
  // The key may hold none of the separators, or "A=1;B=(x)" would give a property named "A=1;B".
  // The ")" at the end also keeps the length below from wrapping.
  if (at == text.npos || key.empty() || key.find_first_of(u"=;()") != key.npos ||
      !text.ends_with(u')')) {
    return E_FAIL;
  }
  // In the example above "=(" is at 8, so the value begins at 10 and is "/data/1)
  // Towns/town.gpkg".
  const size_t begin = at + kBegin.size();
  return set->SetProperty(String(key).c_str(),
                          Variant(text.substr(begin, text.size() - begin - 1)));
}

}  // namespace

HRESULT WriteConnectionText(IPropertySet* properties, BSTR* out) {
  return GuardOut(out, [&] {
    ComPtr<IPropertySet> set;
    Variant names, values;
    // The password is hidden in a copy, so the caller's set keeps its own. If hiding fails, no
    // text is given out.
    Check(CopyPropertySet(properties, set.Out()));
    Check(HidePassword(set.Get()));
    Check(set->GetAllProperties(names.Out(), values.Out()));
    auto* name = static_cast<BSTR*>(SafeArrayAccessData(names.Get().parray));
    auto* value = static_cast<VARIANT*>(SafeArrayAccessData(values.Get().parray));
    String line;
    for (uint32_t i = 0, count = SafeArrayCount(names.Get().parray); i < count; ++i) {
      std::u16string_view key = ViewOf(name[i]);
      if (key.empty() || key.find_first_of(u"=;()") != key.npos) return E_INVALIDARG;
      if (i > 0) line += u';';
      line.append(key).append(u"=");
      HRESULT hr = StatusOf([&] { line += WriteValue(value[i]); });
      // A lone text with unpaired parentheses is written as it is for ReadUnpairedItem, but only
      // if ReadItems refuses the line, because ReadConnectionText asks ReadItems first. The value
      // "a);B=(b" under K gives "K=(a);B=(b)", which reads as two properties, so it stays an
      // error.
      if (hr == E_INVALIDARG && count == 1 && value[i].vt == VT_BSTR) {
        line = String(key) + u"=(" + ToText(value[i]) + u")";
        if (!Try([&] { ReadItems(line, NewPropertySet().Get()); })) hr = S_OK;
      }
      Check(hr);
    }
    return HandOut(line, out);
  });
}

HRESULT ReadConnectionText(const char16_t* text, IPropertySet** out) {
  return GuardOut(out, [&] {
    ComPtr<IPropertySet> set = NewPropertySet();
    if (HRESULT hr = StatusOf([&] { ReadItems(ViewOf(text), set.Get()); }); Failed(hr)) {
      // The failed attempt may have set some properties already, so the second one starts with a
      // new set. If it fails too, the caller gets the first error.
      set = NewPropertySet();
      if (Failed(ReadUnpairedItem(ViewOf(text), set.Get()))) return hr;
    }
    *out = set.Detach();
    return S_OK;
  });
}

HRESULT ReadConnectionFile(const char16_t* path, IPropertySet** out) {
  return ReadConnectionFile(path, out, nullptr);
}

// Values are taken as they stand, without lists or parentheses, and a line without "=" fails the
// whole file. An encrypted password stays so until OpenPassword is called.
HRESULT ReadConnectionFile(const char16_t* path, IPropertySet** out, NamedBy* by) {
  return GuardOut(out, [&] {
    std::string bytes;
    if (!ReadWholeFile(ViewOf(path), &bytes, kLargestConnectionFile, by) || bytes.empty() ||
        bytes.find('\0') != bytes.npos) {
      return E_FAIL;
    }
    String text = ToWide(bytes);
    // Left in place, the byte order mark would become part of the first key.
    if (text.starts_with(u'\uFEFF')) text.erase(0, 1);
    ComPtr<IPropertySet> set = NewPropertySet();
    for (const String& line : DelimitedList(text, u"\r\n", true, true)) {
      ReadItem(line, true, set.Get());
    }
    *out = set.Detach();
    return S_OK;
  });
}

// Gives the text that a password is encrypted for, or nothing for a connection without a server.
// HidePassword and OpenPassword must both arrive at the same text, so a change to the order, the
// separators or the fallbacks here would affect passwords already stored.
std::optional<String> AddressesOfConnection(IPropertySet* properties,
                                            String (*of)(std::u16string_view)) {
  const auto address_of = [&](const char16_t* name) -> std::optional<String> {
    Variant value;
    if (properties->GetProperty(name, value.Out()) != S_OK) return std::nullopt;
    return (value.Kind() & VT_ARRAY) ? String() : ToText(value);
  };
  const std::optional<String> main = address_of(u"URL");
  bool is_server = main || address_of(u"CONNECTIONTYPE") || address_of(u"SERVERTYPE");
  String all = of(main.value_or(String()));
  for (const char16_t* name : {u"restUrl", u"TokenServiceUrl"}) {
    const std::optional<String> address = address_of(name);
    is_server = is_server || address;
    // A missing address counts as the main one: with only URL set, its part stands on three lines.
    all += u'\n' + of((address ? address : main).value_or(String()));
  }
  // Stored connections name this machine without a port.
  const std::optional<String> machine = address_of(u"MACHINE");
  if (machine && CompareNoCase(*machine, u"localhost") != 0) {
    is_server = true;
    all += u'\n' + *machine;
  }
  return is_server ? std::optional(all) : std::nullopt;
}

HRESULT HidePassword(IPropertySet* properties) {
  if (!properties) return Refused(E_INVALIDARG);
  return Guard([&] {
    Variant password, encrypted;
    if (properties->GetProperty(kPassword, password.Out()) != S_OK) return S_OK;
    String text = ToText(password);
    if (text.empty()) return S_OK;  // nothing to hide
    const std::optional<String> addresses = AddressesOfConnection(properties);
    Check(addresses ? Encrypt::EncryptStringFor(*addresses, text, encrypted.Out())
                    : Encrypt::EncryptString(text, encrypted.Out()));
    // The encrypted form is set before the plain one goes, so a failure between the two steps does
    // not lose the password.
    Check(properties->SetProperty(kEncryptedPassword, encrypted));
    return properties->RemoveProperty(kPassword);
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
    const auto open_for = [&](const std::optional<String>& owner) {
      return Encrypt::DecryptString(encrypted, &password, owner);
    };
    // The second try builds the addresses with ServerOfUrl instead of the default. If it fails as
    // well, the set is left as it was, with the encrypted password in it.
    if (Failed(open_for(AddressesOfConnection(properties)))) {
      Check(open_for(AddressesOfConnection(properties, ServerOfUrl)));
    }
    Check(properties->SetProperty(kPassword, Variant(password)));
    return properties->RemoveProperty(kEncryptedPassword);
  });
}

HRESULT SaveConnection(IStream* stream, IPropertySet* properties) {
  return Guard([&] {
    ComPtr<IPropertySet> stored;
    // Only the copy loses its plain password; the connection in use keeps it.
    Check(CopyPropertySet(properties, stored.Out()));
    Check(HidePassword(stored.Get()));
    return SaveObject(stream, stored.Get(), false);
  });
}

HRESULT LoadConnection(IStream* stream, IPropertySet** out) {
  HRESULT hr = LoadObject(stream, IPropertySet::kIid, reinterpret_cast<void**>(out));
  if (Failed(hr)) return hr;
  if (!*out) return Refused(E_FAIL);
  // The result is ignored on purpose: the connection loads even if its password does not open, and
  // then has ENCRYPTED_PASSWORD still set.
  OpenPassword(*out);  // another user's stays encrypted
  return S_OK;
}

}  // namespace Vrel
