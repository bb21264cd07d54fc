/*
 * Narrows the answers of a wrapped locator to those of one participant. Initialize has to come
 * first; until then requests with valid arguments fail with E_UNEXPECTED. Single requests clear
 * their out-pointer, ask the locator inside Run and test what comes back with
 * ParseMagicKeyForLocator against filter_. A batch goes through GeocodeAddress row by row, so its
 * rows pass the same test.
 */
#include "composite/country_adapter.h"

#include "composite/request_kinds.h"
#include "locators/file/match_context.h"
#include "module/diag/scoped_match_timer.h"
#include "module/values/objects.h"

namespace Vrel {

HRESULT CountryAdapter::Initialize(ILocator* locator, const WL& participant) {
  if (!locator) return E_INVALIDARG;
  return Guard([&] {
    filter_ = participant;
    // Set last, because Run and MatchBatch take a null locator_ as not initialised: a first call
    // whose filter copy throws leaves no locator without its filter.
    locator_ = ComPtr(locator);
  });
}

HRESULT CountryAdapter::GeocodeAddress(IPropertySet* address, IPropertySet** match) {
  if (!address || !match) return E_INVALIDARG;
  *match = nullptr;
  return Run([&] {
    ComPtr<IPropertySet> answer;
    Check(Call(locator_.Get(), &IAddressGeocoding::GeocodeAddress, address, answer.Out()));
    return answer && ParseMagicKeyForLocator(filter_, answer.Get()) ? answer.CopyTo(match)
                                                                    : MakeUnmatchedResult(match);
  });
}

template <class I>
HRESULT CountryAdapter::FindCandidates(IPropertySet* address,
                                       HRESULT (I::*find)(IPropertySet*, IArray**), IArray** out) {
  if (!address || !out) return E_INVALIDARG;
  *out = nullptr;
  return Run([&] {
    ComPtr<IArray> all, accepted = NewArray();
    Check(Call(locator_.Get(), find, address, all.Out()));
    for (const auto& candidate : ElementsOf<IPropertySet>(all.Get())) {
      // One such element fails the whole call, and *out stays null because accepted is copied out
      // only at the end.
      if (!candidate) return E_NOINTERFACE;
      if (ParseMagicKeyForLocator(filter_, candidate.Get())) Check(accepted->Add(candidate.Get()));
    }
    // If 2 of 5 candidates pass, the array holds 2; if none passes, it is empty and not null.
    return accepted.CopyTo(out);
  });
}

HRESULT CountryAdapter::FindCandidates(IPropertySet* address, IArray** out) {
  return FindCandidates(address, &IAddressCandidates::FindCandidates, out);
}

HRESULT CountryAdapter::FindMatchingCandidates(IPropertySet* address, IArray** out) {
  return FindCandidates(address, &IAddressCandidates2::FindMatchingCandidates, out);
}

HRESULT CountryAdapter::ReverseGeocode(IPoint* point, VARIANT_BOOL intersection,
                                       IPropertySet** out) {
  if (!point || !out) return E_INVALIDARG;
  *out = nullptr;
  return Run([&] {
    ComPtr<IPropertySet> answer;
    Check(Call(locator_.Get(), &IReverseGeocoding::ReverseGeocode, point, intersection,
               answer.Out()));
    return answer && ParseMagicKeyForLocator(filter_, answer.Get()) ? answer.CopyTo(out) : S_FALSE;
  });
}

HRESULT CountryAdapter::MatchBatch(const BatchRequest& request) {
  if (!locator_) return E_UNEXPECTED;
  return request.Write([&] {
    ScopedMatchTimer timer;
    return request.MatchInTurn(Outer(), [&](IPropertySet* address) {
      timer.Restart();
      ComPtr<IPropertySet> match;
      const HRESULT hr = GeocodeAddress(address, match.Out());
      // kFieldMissing turns into an unmatched row, while other failures leave through Check.
      // Either way match is set when the next line uses it.
      Check(hr == kFieldMissing ? MakeUnmatchedResult(match.Out()) : hr);
      Check(match->SetProperty(u"Match_time", Variant(timer.ElapsedMs())));
      return match;
    });
  });
}

}  // namespace Vrel
