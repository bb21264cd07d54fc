// Requests to services that take named parameters and answer in JSON.
//
//   JsonClient client;
//   HttpParameters parameters;
//   parameters.Add(u"f", u"json");
//   Json answer;
//   if (HRESULT hr = client.Send(u"https://localhost/self", parameters, &answer); Failed(hr)) …
//   if (auto services = answer.Object(u"helperServices")) …
#ifndef PLATFORM_HTTP_JSON_CLIENT_H_
#define PLATFORM_HTTP_JSON_CLIENT_H_

#include <memory>
#include <mutex>
#include <optional>

#include "platform/http/http_client.h"

namespace Vrel {

struct IPropertySet;

// An object or array of an answer, to be read. Copies share the answer. Names count letter case; of
// two members with one name the last counts. What is missing or of another kind is none.
class Json {
 public:
  Json() = default;  // an empty object
  // None for a text that is no JSON object.
  static std::optional<Json> Parse(const std::string& text);

  std::optional<String> Text(std::u16string_view name) const;
  std::optional<Json> Object(std::u16string_view name) const;
  std::optional<Json> Array(std::u16string_view name) const;
  std::optional<bool> Flag(std::u16string_view name) const;

  int32_t Count() const;                        // of an array, 0 for an object
  std::optional<Json> At(int32_t index) const;  // an object in it

 private:
  explicit Json(std::shared_ptr<const void> value) : value_(std::move(value)) {}
  std::shared_ptr<const void> value_;  // part of the whole document
};

// As a value of a URL holds it: letters, digits and "-._~" stay.
void AppendEscaped(std::u16string_view text, String* url);

// Names and values in their order, escaped.
class HttpParameters {
 public:
  void Add(std::u16string_view name, std::u16string_view value);
  void Add(std::u16string_view name, double value);  // the shortest text that reads back equal
  const String& Text() const { return text_; }       // "f=json&distance=12.5"

 private:
  String text_;
};

// An answer above 4 MB is a failure.
class JsonClient {
 public:
  JsonClient();
  // Kept and read anew at every request: "HTTPTIMEOUT" in seconds, and "USER", "PASSWORD" and
  // "TokenServiceUrl" for a login. Null for none.
  //
  // With a user and a token service, the password goes to that service for a token, which goes with
  // each request. Both only to secure addresses and to this machine, and requests only below
  // `services`. A token service that is written into the set later, say because a server named it,
  // must lie on the server that is asked.
  void SetConnection(IPropertySet* connection, const String& services);
  // Writes the token service into that set, which other threads may be using for requests.
  void SetTokenService(std::u16string_view address);
  // S_OK only for a status below 400 and an answer that is one JSON object. E_ACCESSDENIED for a
  // refused login.
  HRESULT Send(std::u16string_view address, const HttpParameters& parameters, Json* out);

 private:
  struct Login;
  HRESULT GetToken(const Login& login, bool is_refused, String* token);

  std::mutex mutex_;  // of all but the client
  ComPtr<IPropertySet> connection_;
  String services_;
  String trusted_token_service_;  // that the connection named from the beginning
  String token_, token_owner_;    // the owner: service, user and password
  HttpClient client_;
};

}  // namespace Vrel

#endif  // PLATFORM_HTTP_JSON_CLIENT_H_
