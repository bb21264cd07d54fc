#include "remote/web_service_client.h"

#include <algorithm>

#include "module/diag/locator_log.h"
#include "module/xml/xml.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/http/json_client.h"

namespace Vrel {

HRESULT WebServiceClient::Open(uint32_t seconds, std::u16string_view referer) {
  // Thousands of results. With all that is made of it, a text of short elements takes 70 times its
  // size in memory.
  constexpr size_t kLargestAnswer = 4 << 20;
  client_.SetLargestBody(kLargestAnswer);
  client_.SetTimeout(seconds);
  return client_.SetHeader(u"Referer", referer);
}

HRESULT WebServiceClient::SendRequest(std::u16string_view url, String* out) {
  out->clear();
  HttpAnswer answer;
  const HRESULT hr = client_.Get(url, &answer);
  if (Failed(hr)) {
    const String reason = ReasonOf(hr);
    LocatorLog(u"No answer from the web service. %s\n", reason);
    return hr == E_FAIL ? S_FALSE : FailWith(hr, Sentence(reason));
  }
  if (answer.status >= 400) {
    LocatorLog(u"The web service at %s answers with the status %d.\n", SplitUrl(url).host,
               answer.status);
  }
  return Guard([&] {
    std::string_view body = answer.body;
    if (body.starts_with("\xEF\xBB\xBF")) body.remove_prefix(3);  // a mark, and no text
    *out = ToWide(body);
    if (ToUtf8(*out) == body) return S_OK;
    out->clear();
    const Sentence text = u"The answer of the web service is not UTF-8.";
    LocatorLog(u"%s\n", text);
    return FailWith(E_FAIL, text);
  });
}

ComPtr<IXMLDOMDocument> ReadXmlAnswer(const String& text) {
  ComPtr<IXMLDOMDocument> document;
  if (text.empty() || LoadXmlDocumentFromText(text.c_str(), document.Out()) == S_OK)
    return document;
  LocatorLog(u"The answer of the web service cannot be read. %s\n", TakeErrorText());
  return nullptr;
}

// ---- What stands in the URL --------------------------------------------------------------------

String EncodeQueryValue(std::u16string_view value, std::u16string_view separators) {
  const String ends = u" \t\n\r\b" + String(separators);
  String encoded;
  // Blanks at the end are sent, for the service may tell a finished word from one that is not.
  for (size_t at = 0, end; (at = value.find_first_not_of(ends, at)) != value.npos; at = end) {
    end = std::min(value.find_first_of(ends, at), value.size());
    AppendEscaped(value.substr(at, end - at), &encoded);
    if (end < value.size()) encoded += u'+';
  }
  ReplaceAll(&encoded, u"%EF%BF%BD", u"%3F");  // half a pair
  return encoded;
}

void AppendQueryPair(std::u16string_view name, std::u16string_view value, String* query,
                     std::u16string_view separators) {
  const String encoded = EncodeQueryValue(value, separators);
  if (encoded.empty()) return;
  if (!query->empty()) *query += u'&';
  query->append(name).append(u"=").append(encoded);
}

}  // namespace Vrel
