// Combines the ratings of a locator by words and the extent of the request into one rank. Near which place a
// request looks decides between answers, and not who is asked: others may have the address, too.
//
//   2049 – 3072  strong: almost as good as the best
//   2048         lies in the extent that the request searches
//      1 – 1024  weak: at most `limit` of them
//             0  all others, for when nobody has a match: a word may be misspelt
//
// The broker and its separate process both rank with it, so that they agree.
#ifndef BROKER_LOCATOR_RANKING_H_
#define BROKER_LOCATOR_RANKING_H_

#include "interfaces/broker/service/locator_matcher.h"

namespace Vrel {

// The lists are those of one matcher and go by its order. `in_extent` is empty, or shorter, when the request
// names none. `ranks` lacks the locators that lie outside the request's extent.
HRESULT RankLocatorsByRatings(int32_t limit, const LocatorRatingList& ratings,
                              const std::vector<uint32_t>& in_extent, LocatorRatingList* ranks);

}  // namespace Vrel

#endif  // BROKER_LOCATOR_RANKING_H_
