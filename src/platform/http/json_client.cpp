#include "platform/http/json_client.h"

#include <cassert>
#include <charconv>
#include <clocale>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>

// Its templates are no business of who loads the library. The functions of C that it uses are
// declared above, for those are outside.
#pragma GCC visibility push(hidden)
#include <nlohmann/json.hpp>
#pragma GCC visibility pop

#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"

namespace Vrel {

// ---- Answers -----------------------------------------------------------------------------------

namespace {

using Value = nlohmann::json;

const Value* Find(const std::shared_ptr<const void>& object, std::u16string_view name) {
  const auto* value = static_cast<const Value*>(object.get());
  if (!value || !value->is_object()) return nullptr;
  const auto found = value->find(ToUtf8(name));
  return found == value->end() ? nullptr : &*found;
}

}  // namespace

std::optional<Json> Json::Parse(const std::string& text) {
  auto document = std::make_shared<Value>(Value::parse(text, nullptr, /*allow_exceptions=*/false));
  if (!document->is_object()) return std::nullopt;
  return Json(std::move(document));
}

std::optional<String> Json::Text(std::u16string_view name) const {
  const Value* found = Find(value_, name);
  if (!found || !found->is_string()) return std::nullopt;
  return ToWide(found->get_ref<const std::string&>());
}

std::optional<Json> Json::Object(std::u16string_view name) const {
  const Value* found = Find(value_, name);
  if (!found || !found->is_object()) return std::nullopt;
  return Json(std::shared_ptr<const void>(value_, found));
}

std::optional<Json> Json::Array(std::u16string_view name) const {
  const Value* found = Find(value_, name);
  if (!found || !found->is_array()) return std::nullopt;
  return Json(std::shared_ptr<const void>(value_, found));
}

std::optional<bool> Json::Flag(std::u16string_view name) const {
  const Value* found = Find(value_, name);
  if (!found || !found->is_boolean()) return std::nullopt;
  return found->get<bool>();
}

int32_t Json::Count() const {
  const auto* value = static_cast<const Value*>(value_.get());
  return value && value->is_array() ? static_cast<int32_t>(value->size()) : 0;
}

std::optional<Json> Json::At(int32_t index) const {
  if (index < 0 || index >= Count()) return std::nullopt;
  const Value& found = (*static_cast<const Value*>(value_.get()))[static_cast<size_t>(index)];
  if (!found.is_object()) return std::nullopt;
  return Json(std::shared_ptr<const void>(value_, &found));
}

// ---- Requests ----------------------------------------------------------------------------------

namespace {

void AppendEscaped(std::u16string_view text, String* out) {
  for (const char unit : ToUtf8(text)) {
    const auto byte = static_cast<unsigned char>(unit);
    const bool is_plain = (byte >= 'a' && byte <= 'z') || (byte >= 'A' && byte <= 'Z') ||
                          (byte >= '0' && byte <= '9') ||
                          std::string_view("-._~").find(unit) != std::string_view::npos;
    *out += is_plain ? String(1, byte) : Format(u"%%%02X", static_cast<int32_t>(byte));
  }
}

}  // namespace

void HttpParameters::Add(std::u16string_view name, std::u16string_view value) {
  if (!text_.empty()) text_ += u'&';
  AppendEscaped(name, &text_);
  text_ += u'=';
  AppendEscaped(value, &text_);
}

void HttpParameters::Add(std::u16string_view name, double value) {
  char text[32];
  Add(name, ToWide({text, std::to_chars(text, std::end(text), value).ptr}));
}

void JsonClient::SetConnection(IPropertySet* connection) {
  const std::lock_guard lock(mutex_);
  connection_ = ComPtr(connection);
}

HRESULT JsonClient::Send(std::u16string_view address, const HttpParameters& parameters, Json* out) {
  *out = {};
  return Guard([&] {
    Variant timeout;
    {
      const std::lock_guard lock(mutex_);
      if (connection_) connection_->GetProperty(u"HTTPTIMEOUT", timeout.Out());
    }
    client_.SetTimeout(timeout.Kind() == VT_I4 ? static_cast<uint32_t>(timeout.Get().lVal) : 10);
    HttpAnswer answer;
    const String whole = String(address) + u"?" + parameters.Text();
    if (HRESULT hr = client_.Get(whole, &answer); Failed(hr)) return hr;
    std::optional<Json> read;
    if (answer.status < 400) read = Json::Parse(answer.body);
    if (!read) return E_FAIL;
    *out = std::move(*read);
    return S_OK;
  });
}

}  // namespace Vrel
