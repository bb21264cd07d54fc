/*
 * Asks services by GET with named parameters and hands back the JSON object they answer with,
 * logging in first when the connection names a user and a token service. Send copies the settings
 * under the mutex, checks where the login may go, gets a token and asks; a refusal leads to one
 * more round with a new token. The last token is kept for later requests. The Json values that
 * come out point into one parsed document, which lives as long as the last of them.
 */
#include "platform/http/json_client.h"

#include <cassert>
#include <charconv>
#include <clocale>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>

// Keeps the templates of the JSON library out of the symbols that this library exports. The C
// headers come first, since C functions must stay visible.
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

// Null when the object has no value of the name and type.
const Value* Find(const std::shared_ptr<const void>& object, std::u16string_view name,
                  Value::value_t type) {
  // The header knows the pointer as void only and so needs no JSON library; each one that is not
  // null comes from a Value in this code. The type must match exactly: a number is no text.
  const auto* value = static_cast<const Value*>(object.get());
  if (!value || !value->is_object()) return nullptr;
  const auto found = value->find(ToUtf8(name));
  return found == value->end() || found->type() != type ? nullptr : &*found;
}

}  // namespace

std::optional<Json> Json::Parse(const std::string& text) {
  auto document = std::make_shared<Value>(Value::parse(text, nullptr, /*allow_exceptions=*/false));
  if (!document->is_object()) return std::nullopt;
  return Json(std::move(document));
}

std::optional<String> Json::Text(std::u16string_view name) const {
  const Value* found = Find(value_, name, Value::value_t::string);
  return found ? std::optional(ToWide(found->get_ref<const std::string&>())) : std::nullopt;
}

// The result shares ownership of the whole document but points at the member, so it outlives the
// Json it was taken from.
std::optional<Json> Json::Object(std::u16string_view name) const {
  const Value* found = Find(value_, name, Value::value_t::object);
  return found ? std::optional(Json({value_, found})) : std::nullopt;
}

std::optional<Json> Json::Array(std::u16string_view name) const {
  const Value* found = Find(value_, name, Value::value_t::array);
  return found ? std::optional(Json({value_, found})) : std::nullopt;
}

std::optional<bool> Json::Flag(std::u16string_view name) const {
  const Value* found = Find(value_, name, Value::value_t::boolean);
  return found ? std::optional(found->get<bool>()) : std::nullopt;
}

int32_t Json::Count() const {
  const auto* value = static_cast<const Value*>(value_.get());
  return value && value->is_array() ? static_cast<int32_t>(value->size()) : 0;
}

// For [1, {"a": 2}] Count is 2, At(0) is none and At(1) is the object, so none does not mean the
// end of the array.
std::optional<Json> Json::At(int32_t index) const {
  if (index < 0 || index >= Count()) return std::nullopt;
  const Value& found = (*static_cast<const Value*>(value_.get()))[static_cast<size_t>(index)];
  if (!found.is_object()) return std::nullopt;
  return Json(std::shared_ptr<const void>(value_, &found));
}

// ---- Requests ----------------------------------------------------------------------------------

void AppendEscaped(std::u16string_view text, String* url) {
  constexpr std::string_view kPlain =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-._~";
  for (const char unit : ToUtf8(text)) {
    // Unsigned, since a plain char may be negative and would give more than two digits. "a b&é"
    // becomes "a%20b%26%C3%A9".
    const auto byte = static_cast<unsigned char>(unit);
    *url += kPlain.find(unit) != kPlain.npos ? String(1, byte)
                                             : Format(u"%%%02X", static_cast<int32_t>(byte));
  }
}

void HttpParameters::Add(std::u16string_view name, std::u16string_view value) {
  if (!text_.empty()) text_ += u'&';
  AppendEscaped(name, &text_);
  text_ += u'=';
  AppendEscaped(value, &text_);
}

void HttpParameters::Add(std::u16string_view name, double value) {
  // The shortest text of a double takes at most 24 characters. to_chars ignores the locale, so the
  // point stays a point; 1e23 gives "1e+23", whose plus is then escaped.
  char text[32];
  Add(name, ToWide({text, std::to_chars(text, std::end(text), value).ptr}));
}

// ---- Login -------------------------------------------------------------------------------------

struct JsonClient::Login {
  String user, password, token_service;
  bool IsWanted() const { return !user.empty() && !token_service.empty(); }
};

namespace {

String TextOf(IPropertySet* set, const char16_t* name) {
  Variant value;
  if (!set || Failed(set->GetProperty(name, value.Out()))) return {};
  return value.Kind() == VT_BSTR ? String(ViewOf(value.Get().bstrVal)) : String();
}

// The names of the login. What a server answers instead of a status is an object "error".
constexpr char16_t kUser[] = u"username", kPassword[] = u"password", kFormat[] = u"f",
                   kToken[] = u"token", kError[] = u"error";

// Where secrets may go.
bool IsSafe(const UrlParts& address) {
  const String& host = address.host;
  const bool is_here = host == u"localhost" || host == u"::1" ||
                       (host.starts_with(u"127.") &&  // the number, not a name that begins so
                        host.find_first_not_of(u"0123456789.") == host.npos);
  return address.scheme == u"https" || (address.scheme == u"http" && is_here);
}

// A service may refuse with status 200 and an "error" in the body. Send asks this only with a
// login; without one, such an object goes to the caller as a normal answer.
bool IsRefusal(const HttpAnswer& answer, const std::optional<Json>& json) {
  constexpr int32_t kUnauthorized = 401, kForbidden = 403;
  return answer.status == kUnauthorized || answer.status == kForbidden ||
         (json && (json->Object(kError) || json->Text(kError)));
}

}  // namespace

JsonClient::JsonClient() {
  // Thousands of rows. Read as JSON, a text of short elements takes 35 times its size in memory.
  constexpr size_t kLargestAnswer = 4 << 20;
  client_.SetLargestBody(kLargestAnswer);
}

void JsonClient::SetConnection(IPropertySet* connection, const String& services) {
  const std::lock_guard lock(mutex_);
  services_ = services;
  connection_ = ComPtr(connection);
  // Kept apart from the set, where SetTokenService may put another address later; Send tells the
  // two apart by this copy. An old token needs no clearing, since GetToken compares its owner.
  trusted_token_service_ = TextOf(connection, u"TokenServiceUrl");
}

void JsonClient::SetTokenService(std::u16string_view address) {
  const std::lock_guard lock(mutex_);
  if (connection_) Check(connection_->SetProperty(u"TokenServiceUrl", Variant(address)));
}

// A token that the server has refused is asked for anew.
HRESULT JsonClient::GetToken(const Login& login, bool is_refused, String* token) {
  // Held during the post as well, so threads that need the same token at once wait for one login
  // instead of each starting their own. The caller must not hold it already.
  const std::lock_guard lock(mutex_);
  const String owner = login.token_service + u'\n' + login.user + u'\n' + login.password;
  if (is_refused || owner != token_owner_) {
    token_.clear();
    token_owner_.clear();
    HttpParameters form;
    form.Add(kUser, login.user);
    form.Add(kPassword, login.password);
    form.Add(kFormat, u"json");
    HttpAnswer answer;
    Check(client_.Post(login.token_service, ToUtf8(form.Text()), &answer));
    const std::optional<Json> json = Json::Parse(answer.body);
    const auto given = json ? json->Text(kToken) : std::nullopt;
    if (answer.status >= 400 || !given || given->empty()) return E_ACCESSDENIED;
    token_ = *given;
    token_owner_ = owner;
  }
  *token = token_;
  return S_OK;
}

HRESULT JsonClient::Send(std::u16string_view address, const HttpParameters& parameters, Json* out) {
  *out = {};
  return Guard([&] {
    Variant timeout;
    Login login;
    String trusted, services;
    {
      // Copies all settings at one moment, so a change by another thread cannot mix with this
      // request. The block ends before GetToken, which locks the same mutex.
      const std::lock_guard lock(mutex_);
      if (connection_) connection_->GetProperty(u"HTTPTIMEOUT", timeout.Out());
      login = {TextOf(connection_.Get(), u"USER"), TextOf(connection_.Get(), u"PASSWORD"),
               TextOf(connection_.Get(), u"TokenServiceUrl")};
      trusted = trusted_token_service_;
      services = services_;
    }
    // Any kind other than VT_I4 means 10. A negative number turns into a huge one, which
    // SetTimeout cuts to 60.
    client_.SetTimeout(timeout.Kind() == VT_I4 ? static_cast<uint32_t>(timeout.Get().lVal) : 10);
    if (login.IsWanted()) {
      const UrlParts server = SplitUrl(address), service = SplitUrl(login.token_service);
      // Decided before the password or a token leaves. Both addresses must pass IsSafe, and the
      // request must lie below the services of the connection. A token service other than the one
      // named at the beginning must be on the host that is asked, though its port may differ.
      // Without a login none of this applies.
      if (!IsSafe(server) || !IsSafe(service) || !IsAddressBelow(address, services) ||
          (login.token_service != trusted && CompareNoCase(server.host, service.host) != 0)) {
        return E_ACCESSDENIED;
      }
    }
    // Two rounds at most: the first may use the kept token, the second asks for a new one, and a
    // refusal then is final.
    for (bool is_repeated = false;; is_repeated = true) {
      // A new copy each round, so the second does not send the refused token beside the new one.
      HttpParameters all = parameters;
      if (login.IsWanted()) {
        String token;
        Check(GetToken(login, is_repeated, &token));
        all.Add(kToken, token);
      }
      HttpAnswer answer;
      const String whole = String(address) + u"?" + all.Text();
      Check(client_.Get(whole, &answer));
      std::optional<Json> read = Json::Parse(answer.body);
      if (login.IsWanted() && IsRefusal(answer, read)) {
        if (is_repeated) return E_ACCESSDENIED;
        continue;
      }
      if (answer.status >= 400 || !read) return E_FAIL;
      *out = std::move(*read);
      return S_OK;
    }
  });
}

}  // namespace Vrel
