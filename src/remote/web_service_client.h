// The connection of a locator to its web service: sends a request, whose whole input stands in the
// URL, and gives back the text of the answer.
//
//   WebServiceClient client;
//   if (HRESULT hr = client.Open(5, u""); Failed(hr)) return hr;
//   String answer;
//   HRESULT hr = client.SendRequest(u"https://localhost/find.xml?City=Ulm", &answer);
//
// A URL may hold credentials: logs and errors name scheme, host and port only. One connection is
// kept for all requests; one request at a time.
#ifndef REMOTE_WEB_SERVICE_CLIENT_H_
#define REMOTE_WEB_SERVICE_CLIENT_H_

#include "platform/http/http_client.h"
#include "platform/xml/xml.h"

namespace Vrel {

class WebServiceClient {
 public:
  // The time for a whole answer, at least one second, and the header "Referer"; an empty one is not
  // sent. E_INVALIDARG for one with a line break.
  HRESULT Open(uint32_t seconds, std::u16string_view referer);
  // Returns the body, whatever the status; one that means a failure is logged. Without a whole
  // answer: S_FALSE and the empty text; the log has the reason. E_INVALIDARG when `url` is no
  // address of a web server, E_FAIL for a body that is not UTF-8.
  HRESULT SendRequest(std::u16string_view url, String* out);

 private:
  HttpClient client_;
};

// The document of an answer. Null for an empty text and for one that is no XML; the log tells of
// that.
ComPtr<IXMLDOMDocument> ReadXmlAnswer(const String& text);

// ---- What stands in the URL --------------------------------------------------------------------

// A value for a query: its words joined by "+", all else but letters, digits and "-_.~" escaped.
// Words end at white space and at the units of `separators`.
String EncodeQueryValue(std::u16string_view value, std::u16string_view separators = {});
// Appends name=value, behind a "&" unless it is the first pair. A value without words adds nothing.
void AppendQueryPair(std::u16string_view name, std::u16string_view value, String* query,
                     std::u16string_view separators = {});

}  // namespace Vrel

#endif  // REMOTE_WEB_SERVICE_CLIENT_H_
