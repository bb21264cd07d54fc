#include "remote/web_service_client.h"

#include <unicode/ustring.h>
#include <unicode/utf16.h>

#include "module/diag/locator_log.h"
#include "module/xml/xml.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"

namespace Vrel {

namespace {

// False for what is not UTF-8. A byte-order mark in front is no part of the text.
bool FromUtf8(std::string_view bytes, String* out) {
  if (bytes.starts_with("\xEF\xBB\xBF")) bytes.remove_prefix(3);
  out->resize(bytes.size());  // never more units than bytes
  int32_t length = 0;
  UErrorCode error = U_ZERO_ERROR;
  u_strFromUTF8(out->data(), static_cast<int32_t>(out->size()), &length, bytes.data(),
                static_cast<int32_t>(bytes.size()), &error);
  out->resize(U_SUCCESS(error) ? length : 0);
  return U_SUCCESS(error);
}

}  // namespace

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
    return hr == E_FAIL ? S_FALSE : FailWith(hr, reason);
  }
  if (answer.status >= 400) {
    LocatorLog(u"The web service at %s answers with the status %d.\n", SplitUrl(url).host,
               answer.status);
  }
  return Guard([&] {
    if (FromUtf8(answer.body, out)) return S_OK;
    const String text = u"The answer of the web service is not UTF-8.";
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
  constexpr std::u16string_view kWhiteSpace = u" \t\n\r\b";
  constexpr std::u16string_view kPlain =
      u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_.~";
  const auto ends_word = [&](char16_t unit) {
    return kWhiteSpace.find(unit) != kWhiteSpace.npos || separators.find(unit) != separators.npos;
  };
  String encoded;
  bool between_words = false;
  for (size_t i = 0; i < value.size();) {
    if (ends_word(value[i])) {
      between_words = !encoded.empty();
      ++i;
      continue;
    }
    if (std::exchange(between_words, false)) encoded += u'+';
    UChar32 character;
    U16_NEXT(value.data(), i, value.size(), character);
    if (U16_IS_SURROGATE(character)) character = u'?';  // half a pair
    const String units = character > 0xFFFF ? String{U16_LEAD(character), U16_TRAIL(character)}
                                            : String(1, static_cast<char16_t>(character));
    if (kPlain.find(units) != kPlain.npos) {
      encoded += units;
    } else {
      for (const char byte : ToUtf8(units)) {
        encoded += Format("%%%02X", static_cast<uint32_t>(static_cast<uint8_t>(byte)));
      }
    }
  }
  // Blanks at the end are sent, for the service may tell a finished word from one that is not.
  if (between_words) encoded += u'+';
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
