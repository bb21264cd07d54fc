// Fetches addresses over HTTP.
//
//   HttpClient client;
//   HttpAnswer answer;
//   HRESULT hr = client.Get(u"https://localhost/services?f=json", &answer);
//   if (Failed(hr)) log << ReasonOf(hr); else if (answer.status == 200) use(answer.body);
//
// Only "http" and "https". Certificates are always checked, at most five redirects are followed, none to
// another server or from "https" to "http", and a body above 64 MB (SetLargestBody) is a failure. A client
// serves one request at a time, on the caller's thread; several clients run side by side. Reasons name
// scheme, host and port only: the rest may be secret.
#ifndef PLATFORM_HTTP_HTTP_CLIENT_H_
#define PLATFORM_HTTP_HTTP_CLIENT_H_

#include <memory>
#include <string>

#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

struct HttpAnswer {
  int32_t status = 0;  // 0 without an answer
  std::string body;    // decoded; may hold zeros
  String error;        // why there is none: the sentence of the failure
};

class HttpClient {
 public:
  HttpClient();
  ~HttpClient();
  HttpClient(const HttpClient&) = delete;
  HttpClient& operator=(const HttpClient&) = delete;

  // For every later request, from the look-up of the name to the last byte. 10 until set, at least
  // 1 and at most 60: the number often comes from a file.
  void SetTimeout(uint32_t seconds);
  // In decoded bytes, for every later request.
  void SetLargestBody(size_t bytes);
  // With every later request; an empty value removes it. E_INVALIDARG for a line break or a zero.
  HRESULT SetHeader(std::u16string_view name, std::u16string_view value);

  // The address goes out as it is; blanks and characters beyond ASCII are escaped. S_OK for any
  // status: a whole answer has come. E_INVALIDARG: refused, nothing was sent. E_FAIL: no whole
  // answer.
  HRESULT Get(std::u16string_view address, HttpAnswer* out);
  // Sends a form, "a=1&b=2", which may be secret: a server that leads elsewhere gives E_FAIL.
  HRESULT Post(std::u16string_view address, const std::string& form, HttpAnswer* out);

 private:
  HRESULT Fetch(std::u16string_view address, const std::string* form, HttpAnswer* out);

  class Transfer;
  const std::unique_ptr<Transfer> transfer_;
};

// Called before the first request of this process goes to a server: locators may come from others, and a host can tell
// its user who learns the addresses. Any thread may call it.
using ServerNotice = void (*)(const std::string& server);  // "https://host:443"
void SetServerNotice(ServerNotice notice);

// To compare servers. Host without port, user and brackets; the usual port when there is none; path
// with its leading "/", without query. All empty for a text that is no address.
struct UrlParts {
  String scheme, host;
  int32_t port = 0;
  String path;
};
UrlParts SplitUrl(std::u16string_view address);
// Whether the one leads below the other, however a server reads the dots in it. What is secret goes nowhere else. Callers
// add their query behind it: one that stands there already would say what else the server does.
bool IsAddressBelow(std::u16string_view address, std::u16string_view above);
// "https://host:443" in small letters: equal for two addresses on one server. Empty for no address.
String ServerOfUrl(std::u16string_view address);

}  // namespace Vrel

#endif  // PLATFORM_HTTP_HTTP_CLIENT_H_
