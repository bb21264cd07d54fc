// Suggestions that a geocoding service on a server makes for a broker.
//
//   Suggestions.LocWks = Type=Remote;Conn=…        Suggestions.ServiceTimeout = 5
//   Suggestions.LocName = World
#ifndef BROKER_SUGGESTION_SERVICE_H_
#define BROKER_SUGGESTION_SERVICE_H_

#include "platform/http/json_client.h"

namespace Vrel {

struct IArray;
struct ISpatialReference;

class SuggestionService {
 public:
  // S_FALSE without "Suggestions.LocWks". Paths are relative to the folder.
  HRESULT ReadSettings(IPropertySet* properties, const String& folder);

  // The request needs "text" or "Single Line Input", and may have "category", "CountryCode" or
  // "sourceCountry", "maxSuggestions", "searchExtent", and "location" with "distance". Places go
  // out in coordinates of the reference. The request stays as it is. Each row has "text",
  // "magicKey" and "isCollection".
  HRESULT Suggest(IPropertySet* request, ISpatialReference* reference, IArray** out);

 private:
  void FindTokenService(IPropertySet* connection, const String& base);

  JsonClient client_;
  String address_;
};

}  // namespace Vrel

#endif  // BROKER_SUGGESTION_SERVICE_H_
