// Whom the broker asks: the participant that the request names, the only one of its country, or
// those that the recognition data rank for its text.
#include <algorithm>
#include <functional>

#include "broker/broker_composite_locator.h"
#include "broker/locator_ranking.h"
#include "composite/unmatched_result.h"
#include "locators/base/category_support.h"
#include "module/values/properties.h"
#include "module/values/texts.h"
#include "module/values/variants.h"
#include "platform/core/plain_text.h"

namespace Vrel {

namespace {

constexpr char16_t kRanking[] = u"BrokerCompositeLocator::_RankLocators";

// The best first; those of equal rank keep their order. Ranks become tiers: 3072 and 2049 are 3.
void Arrange(ChosenParticipants* ranked) {
  std::ranges::stable_sort(*ranked, std::greater(), &ChosenParticipant::tier);
  for (ChosenParticipant& each : *ranked) each.tier = (each.tier + 1023) / 1024;
}

}  // namespace

// ---- The text of a request ---------------------------------------------------------------------

StringArray BrokerCompositeLocator::ReadInputs(IPropertySet* values, bool with_country) const {
  const auto is_country = [](const String& name) {
    return name == u"CountryCode" || name == u"Country";
  };
  StringArray texts;
  for (const InputName& input : input_names_) {
    if (!with_country && (is_country(input.name) || is_country(input.alias))) continue;
    String text;
    if (GetPropertyAsString(values, input.name.c_str(), &text) != S_OK) {
      GetPropertyAsString(values, input.alias.c_str(), &text);
    }
    if (!text.empty()) texts.push_back(PlainText(text));
  }
  return texts;
}

HRESULT BrokerCompositeLocator::PrepareRequest(IPropertySet* values, BrokerRequest* out) const {
  if (!values) return E_POINTER;
  return Guard([&] {
    *out = {};
    out->values = out->for_participants = ComPtr(values);
    out->inputs = ReadInputs(values, /*with_country=*/true);
    out->text = Join(out->inputs, u" ");
  });
}

// ---- By name and by country --------------------------------------------------------------------

bool BrokerCompositeLocator::SelectByName(BrokerRequest* request) const {
  String name;
  if (Failed(GetPropertySingleText(request->values.Get(), u"Loc_name", &name, u'"'))) return false;
  ComPtr<IPropertySet> for_participant = request->values;
  const int32_t at = FindLocatorOfRequest(Current().participants, name, &for_participant);
  if (at < 0) return false;
  request->for_participants = for_participant;
  request->participants = {{Current().participants[at].get(), BrokerRequest::kNamed}};
  return true;
}

bool BrokerCompositeLocator::SelectByCountry(BrokerRequest* request) const {
  String country;
  if (Failed(GetPropertySingleText(request->values.Get(), u"CountryCode", &country, u'"')) ||
      country.empty()) {
    return false;
  }
  ChosenParticipants accepting = ParticipantsOfKind(kOrdinary, /*for_batch=*/false);
  std::erase_if(accepting, [&](const ChosenParticipant& each) {
    return !ParseMagicKeyForLocator(*each.participant, request->values.Get());
  });
  if (accepting.size() != 1) return false;
  accepting[0].tier = BrokerRequest::kCertain;
  request->participants = accepting;
  request->has_explicit_country = true;
  return true;
}

HRESULT BrokerCompositeLocator::ChooseForRequest(BrokerRequest* request) {
  return Guard([&] {
    request->participants.clear();
    request->for_participants = request->values;
    request->has_explicit_country = false;
    if (SelectByName(request) || SelectByCountry(request)) return S_OK;

    std::vector<int32_t> ranks;
    Check(RankLocators(request, &ranks));
    for (ChosenParticipant each : ParticipantsOfKind(kOrdinary, /*for_batch=*/false)) {
      each.tier = ranks[each.participant->index];
      if (each.tier > 0 && ParseMagicKeyForLocator(*each.participant, request->values.Get())) {
        request->participants.push_back(each);
      }
    }
    Arrange(&request->participants);
    return S_OK;
  });
}

// ---- By category -------------------------------------------------------------------------------

HRESULT BrokerCompositeLocator::ChooseForCategory(int32_t category_class, bool with_interest,
                                                  BrokerRequest* request) {
  return Guard([&] {
    request->participants.clear();
    request->for_participants = request->values;
    request->has_explicit_country = false;
    const bool is_ranked = category_class == kPostalAreas || category_class == kAddresses;
    String country;
    if (is_ranked &&
        Succeeded(GetPropertySingleText(request->values.Get(), u"CountryCode", &country, u'"')) &&
        !country.empty()) {
      Tell(u"BrokerCompositeLocator::_Log_SelectingExplicitCountry_Message",
           u"Matching explicit country code");
      if (SelectByCountry(request)) {
        Tell(u"BrokerCompositeLocator::_Log_ExplicitCountrySelected_Message",
             u"Explicit country code matched");
        return S_OK;
      }
    }

    std::vector<int32_t> ranks(Current().participants.size(), 1);
    if (is_ranked) Check(RankLocators(request, &ranks));
    Tell(u"BrokerCompositeLocator::_Log_FilteringLocatorsOnCategory_Message",
         u"Filtering locators on category");
    const auto serves = [&](const WL& participant) {
      const ParticipantFlags& flags = participant.flags;
      switch (category_class) {
        case kPopulatedPlaces:
          return flags.gazetteer && flags.use_in_batch && !with_interest;
        case kPointsOfInterest:
          return flags.gazetteer && !flags.use_in_batch;
        case kCoordinateSystems:
          return flags.geo_coordinate;
        default:
          return is_ranked && KindOf(participant) == kOrdinary;
      }
    };
    for (const auto& participant : Current().participants) {
      const int32_t rank = ranks[participant->index];
      if (rank > 0 && serves(*participant) &&
          ParseMagicKeyForLocator(*participant, request->values.Get())) {
        request->participants.push_back({participant.get(), rank});
      }
    }
    Arrange(&request->participants);
    return S_OK;
  });
}

bool BrokerCompositeLocator::SelectLocatorsByCategory(const BrokerRequest* request,
                                                      std::u16string_view categories,
                                                      std::vector<int32_t>* classes) {
  classes->clear();
  for (const String& name : NormalizeCategoryList(categories)) {
    const auto at = settings_.categories.find(name);
    if (at == settings_.categories.end()) return false;
    classes->push_back(at->second);
  }
  std::ranges::sort(*classes, std::greater());
  classes->erase(std::ranges::unique(*classes).begin(), classes->end());
  if (!request || classes->size() < 2) return true;

  bool is_address = CountInputWords(request->inputs, settings_.separators).has_digit;
  if (settings_.matcher_version >= 260) {
    ComPtr<CLocatorMatcherI> matcher;
    uint32_t kind = 0;
    Check(GetMatcher(&matcher));
    Check(matcher->RecognizeFlags(request->text.c_str(), &kind));
    is_address = kind > 1;
  }
  if (is_address) std::erase(*classes, kPointsOfInterest);
  return true;
}

HRESULT BrokerCompositeLocator::RefuseCategory(const GUID& interface) const {
  return SetError(kUnknownCategory, 1199, interface);
}

// ---- By rank -----------------------------------------------------------------------------------

HRESULT BrokerCompositeLocator::RankByOwnData(BrokerRequest* request, LocatorRatingList* ranks) {
  return Guard([&] {
    ComPtr<CLocatorMatcherI> matcher;
    LocatorRatingList words, phrases;
    Check(GetMatcher(&matcher));
    const char16_t* const text = request->text.c_str();
    const char16_t* const separators = settings_.separators.c_str();
    Check(matcher->RateSingleWords(text, separators, &words));
    Check(matcher->RateWords(text, separators, &phrases, nullptr));

    std::vector<uint32_t> in_extent, near_location;
    Variant value;
    if (Succeeded(request->values->GetProperty(u"searchExtent", value.Out()))) {
      if (const auto extent = ObjectOf<IEnvelope>(value)) {
        Check(matcher->FlagByExtent(extent.Get(), &in_extent));
        Tell(kRanking, [&] {
          String fits;
          for (size_t i = 0; i < in_extent.size() && i < phrases.size(); ++i) {
            if (in_extent[i]) fits += Format(u"%s=%d  ", phrases[i].name, in_extent[i]);
          }
          return Format(u"Fit info for '%s' %s", request->text, fits);
        });
      }
    }
    if (request->location) {
      ComPtr<IEnvelope> around;
      Check(request->location->GetEnvelope(around.Out()));
      Check(around->Expand(request->distance, request->distance));
      Check(matcher->FlagByExtent(around.Get(), &near_location));
    }
    Check(RankLocatorsByRatings(settings_.ranked_limit, words, phrases, in_extent, near_location,
                                ranks));

    if (settings_.allows_tests &&
        Succeeded(request->values->GetProperty(u"FullBrokeringTest", value.Out()))) {
      const auto show = [](const LocatorRatingList& ratings) {
        StringArray items;
        for (const LocatorRating& each : ratings) {
          if (each.rating > 0) items.push_back(Format(u"%s[%d]", each.name, each.rating));
        }
        return Join(items, u", ");
      };
      request->languages = show(words);
      request->combinations = show(phrases);
    }
    return S_OK;
  });
}

HRESULT BrokerCompositeLocator::RankLocators(BrokerRequest* request, std::vector<int32_t>* out) {
  if (!request || !out) return E_POINTER;
  return Guard([&] {
    out->assign(Current().participants.size(), 0);
    LocatorRatingList ranks;
    Check(ranks_elsewhere_ ? AskRankingService(SharedRequestRow::kRank, *request, &ranks)
                           : RankByOwnData(request, &ranks));
    for (const LocatorRating& each : ranks) {
      const int32_t at = FindLocatorIndexByName(Current().participants, each.name);
      if (at >= 0) (*out)[at] = each.rating;
    }
    const auto show_ranks = [&] {
      String shown;
      for (const LocatorRating& each : ranks) shown += Format(u"%s=%d  ", each.name, each.rating);
      return Format(u"Rank info for '%s' %s", request->text, shown);
    };
    if (broker_log_ && broker_log_->GetLevel() <= Geocoding::kLogNormal) {
      broker_log_->Log(show_ranks().c_str(), Geocoding::kLogNormal);
    }
    Tell(kRanking, show_ranks);
    return S_OK;
  });
}

// ---- Candidates that are whole districts -------------------------------------------------------

bool BrokerCompositeLocator::NamesCountry(const WL& participant, const String& text) const {
  const ComPtr<IPropertySet> country = NewPropertySet();
  Check(country->SetProperty(u"CountryCode", Variant(text)));
  return ParseMagicKeyForLocator(participant, country.Get());
}

// The text without the words that the country's participant takes for it: "Paris, France" is
// "Paris" in France. Unchanged when no participant of the request knows the country.
String BrokerCompositeLocator::WithoutCountry(const BrokerRequest& request, const String& country,
                                              const String& text) const {
  const auto expert = std::ranges::find_if(
      request.participants,
      [&](const ChosenParticipant& each) { return NamesCountry(*each.participant, country); });
  if (country.empty() || expert == request.participants.end()) return text;

  const StringArray words = DelimitedList(text, u" ,", /*trim=*/false, /*drop_empty=*/true);
  std::vector<bool> is_country(words.size());
  for (size_t first = 0; first < words.size(); ++first) {
    String phrase;
    for (size_t last = first; last < words.size(); ++last) {
      phrase += (last > first ? u" " : u"") + words[last];
      if (NamesCountry(*expert->participant, phrase)) {
        std::fill(is_country.begin() + first, is_country.begin() + last + 1, true);
      }
    }
  }
  StringArray kept;
  for (size_t i = 0; i < words.size(); ++i) {
    if (!is_country[i]) kept.push_back(words[i]);
  }
  return Join(kept, u" ");
}

HRESULT BrokerCompositeLocator::EstimateArrayResultByCountry(const BrokerRequest& request,
                                                             IArray* candidates) {
  if (!candidates) return S_OK;
  return Guard([&] {
    int32_t count = 0;
    Check(candidates->Count(&count));
    if (count == 0) return S_OK;
    ComPtr<CLocatorMatcherI> matcher;
    Check(GetMatcher(&matcher));
    const String text = Join(ReadInputs(request.values.Get(), /*with_country=*/false), u" ");
    const auto is_refused = [&](const String& of_request, const String& address) {
      bool agrees = true;
      return Succeeded(matcher->TextsAgree(of_request.c_str(), address.c_str(), &agrees)) &&
             !agrees;
    };
    for (int32_t i = count - 1; i >= 0; --i) {
      ComPtr<IUnknown> item;
      Check(candidates->Element(i, item.Out()));
      const auto candidate = item.As<IPropertySet>();
      Variant type;
      if (!candidate || Failed(candidate->GetProperty(u"Addr_type", type.Out())) ||
          !IsAdminLevelAddrType(type)) {
        continue;
      }
      String address, country;
      GetPropertyAsString(candidate.Get(), u"Match_addr", &address);
      GetPropertyAsString(candidate.Get(), u"Country", &country);
      if (is_refused(text, address) &&
          is_refused(WithoutCountry(request, country, text), address)) {
        Check(candidates->Remove(i));
      }
    }
    return S_OK;
  });
}

// ---- Requests that ask how the broker decides --------------------------------------------------

namespace {

ComPtr<IPropertySet> NewInfo(const String& text, bool is_place) {
  const ComPtr<IPropertySet> info = NewPropertySet();
  Check(info->SetProperty(u"Match_addr", Variant(text)));
  if (is_place) {
    Check(info->SetProperty(u"Addr_type", Variant(u"PointAddress")));
    Check(info->SetProperty(u"Score", Variant(100.0)));
  }
  return info;
}

String WithTitle(const char16_t* title, const String& text) {
  return text.empty() ? text : title + text;
}

}  // namespace

HRESULT BrokerCompositeLocator::BuildResultSummary(const BrokerRequest& request,
                                                   IPropertySet** out) const {
  return GuardOut(out, [&] {
    String chosen;
    for (const ChosenParticipant& each : request.participants) {
      chosen += Format(u"%s[%d] ", each.participant->name, each.tier);
    }
    return NewInfo(WithTitle(u"Summary : ", chosen), /*is_place=*/true).CopyTo(out);
  });
}

HRESULT BrokerCompositeLocator::EvaluateAddressEstimate(const BrokerRequest& request,
                                                        IArray** out) {
  return GuardOut(out, [&] {
    const ComPtr<IArray> answer = NewArray();
    const auto add = [&](const String& text, bool is_place = false) {
      Check(answer->Add(NewInfo(text, is_place).Get()));
    };
    if (!request.estimate.empty()) add(u"Address estimate : " + request.estimate, true);
    ComPtr<IPropertySet> summary;
    Check(BuildResultSummary(request, summary.Out()));
    Check(answer->Add(summary.Get()));
    add(WithTitle(u"Combinations : ", request.combinations));
    add(WithTitle(u"Language : ", request.languages));

    ComPtr<CLocatorMatcherI> matcher;
    LocatorRatingList ratings;
    RatingDetailList details;
    Check(GetMatcher(&matcher));
    Check(
        matcher->RateWords(request.text.c_str(), settings_.separators.c_str(), &ratings, &details));
    // The data may come with a report of their own in place of numbers.
    constexpr std::u16string_view kReport = u"COMBINATIONS=";
    const bool is_report =
        !details.empty() &&
        CompareNoCase(std::u16string_view(details[0].text).substr(0, kReport.size()), kReport) == 0;
    for (const RatingDetail& detail : details) {
      if (is_report) {
        add(detail.text);
        continue;
      }
      StringArray shares;
      for (const LocatorShare& share : detail.shares) {
        if (share.frequency == 0) continue;
        if (share.locator >= ratings.size()) return E_INVALIDARG;
        shares.push_back(
            Format(u"%s[%d](%d)", ratings[share.locator].name, share.percent, share.frequency));
      }
      if (!shares.empty()) add(detail.text + u' ' + Join(shares, u", "));
    }
    return answer.CopyTo(out);
  });
}

}  // namespace Vrel
