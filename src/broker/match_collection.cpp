/*
 * Offers two lists through getters that work by index: the locators with their ratings, and the
 * words with each locator's share. The getters that take an index look it up with At and return
 * E_INVALIDARG when it lies outside of its list. Assign has to fill both lists before the object
 * is handed out; until then the counts are 0.
 */
#include "broker/match_collection.h"

#include "platform/core/values.h"

namespace Vrel {

namespace {

// With three entries, 0 to 2 give an address, and -1 and 3 give null. The address holds only until
// the list changes.
template <class List>
auto* At(List& list, int32_t index) {
  return index >= 0 && static_cast<size_t>(index) < list.size() ? &list[index] : nullptr;
}

HRESULT HandOutNumber(uint64_t number, int32_t* out) {
  return HandOut(static_cast<int32_t>(number), out);
}

}  // namespace

HRESULT CMatchesCollection::GetMatchCount(int32_t* out) {
  return HandOutNumber(matches_.size(), out);
}

HRESULT CMatchesCollection::GetMatchName(int32_t match, BSTR* out) {
  const LocatorRating* found = At(matches_, match);
  return found ? HandOut(found->name, out) : E_INVALIDARG;
}

HRESULT CMatchesCollection::GetMatchRating(int32_t match, int32_t* out) {
  const LocatorRating* found = At(matches_, match);
  return found ? HandOut(found->rating, out) : E_INVALIDARG;
}

// One object serves both interfaces, so whoever holds the words keeps the ratings alive, too.
HRESULT CMatchesCollection::GetTokensInfo(ITokensInfo** out) {
  return ComPtr<ITokensInfo>(this).CopyTo(out);
}

HRESULT CMatchesCollection::GetTokenCount(int32_t* out) {
  return HandOutNumber(tokens_.size(), out);
}

HRESULT CMatchesCollection::GetTokenText(int32_t token, BSTR* out) {
  const RatingDetail* found = At(tokens_, token);
  return found ? HandOut(found->text, out) : E_INVALIDARG;
}

HRESULT CMatchesCollection::GetTokenEntryCount(int32_t token, int32_t* out) {
  const RatingDetail* found = At(tokens_, token);
  return found ? HandOutNumber(found->shares.size(), out) : E_INVALIDARG;
}

// Null when either the word or its entry does not exist.
const LocatorShare* CMatchesCollection::FindEntry(int32_t token, int32_t entry) const {
  const RatingDetail* found = At(tokens_, token);
  return found ? At(found->shares, entry) : nullptr;
}

HRESULT CMatchesCollection::GetTokenEntryValue(int32_t token, int32_t entry, int32_t* out) {
  const LocatorShare* found = FindEntry(token, entry);
  return found ? HandOutNumber(found->frequency, out) : E_INVALIDARG;
}

HRESULT CMatchesCollection::GetTokenEntryTag(int32_t token, int32_t entry, int32_t* out) {
  const LocatorShare* found = FindEntry(token, entry);
  return found ? HandOutNumber(found->percent, out) : E_INVALIDARG;
}

}  // namespace Vrel
