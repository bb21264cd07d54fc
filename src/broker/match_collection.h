// The ratings that a broker shows its hosts: how strongly each locator is concerned by a text, and
// what each word of it contributes.
//
//   auto matches = MakeObject<CMatchesCollection>();
//   matches->Assign(std::move(ratings), std::move(details));    // as a CLocatorMatcherI gave them
//   return matches.CopyTo(out);                                 // IMatchesCollection** out
#ifndef BROKER_MATCH_COLLECTION_H_
#define BROKER_MATCH_COLLECTION_H_

#include "interfaces/broker/locator_matcher.h"
#include "interfaces/broker/service/locator_matcher.h"
#include "platform/com/com_object.h"

namespace Vrel {

class CMatchesCollection final : public ComObject<IMatchesCollection, ITokensInfo> {
 public:
  void Assign(LocatorRatingList matches, RatingDetailList tokens) {
    matches_ = std::move(matches);
    tokens_ = std::move(tokens);
  }

  HRESULT GetMatchCount(int32_t* out) override;
  HRESULT GetMatchName(int32_t match, BSTR* out) override;
  HRESULT GetMatchRating(int32_t match, int32_t* out) override;
  HRESULT GetTokensInfo(ITokensInfo** out) override;

  HRESULT GetTokenCount(int32_t* out) override;
  HRESULT GetTokenText(int32_t token, BSTR* out) override;
  // An entry's value is how often one locator has the word; its tag is its share in percent.
  HRESULT GetTokenEntryCount(int32_t token, int32_t* out) override;
  HRESULT GetTokenEntryValue(int32_t token, int32_t entry, int32_t* out) override;
  HRESULT GetTokenEntryTag(int32_t token, int32_t entry, int32_t* out) override;

 private:
  const LocatorShare* FindEntry(int32_t token, int32_t entry) const;

  LocatorRatingList matches_;
  RatingDetailList tokens_;
};

}  // namespace Vrel

#endif  // BROKER_MATCH_COLLECTION_H_
