// Suggestions that a geocoding service on a server makes for a broker.
//
//   Suggestions.LocWks = Type=Remote;Conn=…        Suggestions.ServiceTimeout = 5
//   Suggestions.LocName = World
#ifndef BROKER_SUGGESTION_SERVICE_H_
#define BROKER_SUGGESTION_SERVICE_H_

#include <atomic>
#include <mutex>

#include "platform/http/json_client.h"

namespace Vrel {

struct IArray;
struct ISpatialReference;

class SuggestionService {
 public:
  // S_FALSE without "Suggestions.LocWks". Paths are relative to the folder. Sends no request, so
  // that listing a folder of locators does not wait for their servers.
  HRESULT ReadSettings(IPropertySet* properties, const String& folder);

  // The request needs "text" or "Single Line Input", and may have "category", "CountryCode" or
  // "sourceCountry", "maxSuggestions", "searchExtent", and "location" with "distance". Places go
  // out in coordinates of the reference. The request stays as it is. Each row has "text",
  // "magicKey" and "isCollection".
  // Any thread.
  HRESULT Suggest(IPropertySet* request, ISpatialReference* reference, IArray** out);

 private:
  void FindTokenService();
  bool AskForTokenService();

  JsonClient client_;
  String address_;
  String base_;  // where the services of the server begin

  // The first request of a login asks the server for its token service.
  std::mutex login_lock_;
  std::atomic<bool> needs_token_service_ = false;
  std::atomic<uint32_t> searches_ = 0;  // finished requests for the token service
};

}  // namespace Vrel

#endif  // BROKER_SUGGESTION_SERVICE_H_
