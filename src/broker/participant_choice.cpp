// Whom the broker asks: the participant that the request names, the only one of its country, or
// those that the recognition data rank for its text.
#include <algorithm>
#include <functional>

#include "broker/broker_composite_locator.h"
#include "broker/service/address_recognizer.h"
#include "broker/service/word_runs.h"
#include "interfaces/locators/address_geocoding.h"
#include "locators/base/category_support.h"
#include "module/diag/logger.h"
#include "module/values/properties.h"
#include "module/values/texts.h"
#include "module/values/variants.h"
#include "platform/core/plain_text.h"

namespace Vrel {

namespace {

constexpr char16_t kRanking[] = u"BrokerCompositeLocator::_RankLocators";

constexpr int32_t kRanksOfTier = 1024;  // 3072 and 2049 are in the third one
// Not the same as 0: an ordinary participant with rank 0 stays on the list in tier 0, while one
// with this value is dropped.
constexpr int32_t kNoRank = -1;

// True as a flag; an array is none.
bool IsSet(IPropertySet* values, const char16_t* name) {
  bool is_set = false;
  return Succeeded(GetPropertyAsBool(values, name, &is_set)) && is_set;
}

// The participants that have fewer words of the text, also with an error in each, than another one has as they are.
std::set<String> FindIgnorant(const BrokerRequest& request, const String& separators) {
  // If the best participant has 3 words exactly as they stand, one that reaches 2 even with errors
  // allowed is ignorant. One that has all 3, but misspelt, is not.
  LocatorRatingList exact, like;
  Check(request.matcher->CountWords(request.text.c_str(), separators.c_str(), false, &exact));
  Check(request.matcher->CountWords(request.text.c_str(), separators.c_str(), true, &like));
  std::set<std::u16string_view> asked;
  // Only participants of this request that know addresses may set the mark, so that a locator
  // nobody asks cannot rule out the others. The set holds views of their names and must not
  // outlive them.
  for (const auto& [participant, tier] : request.participants) {
    if (participant->knows_addresses) asked.insert(participant->name);
  }
  int32_t most = 0;
  for (const LocatorRating& each : exact) {
    if (asked.contains(each.name)) most = std::max(most, each.rating);
  }
  std::set<String> ignorant;
  for (const LocatorRating& each : like) {
    // When nobody has a word, the mark is 0 and no one falls below it. A participant that is
    // absent from the second list is not reported either.
    if (each.rating < most) ignorant.insert(each.name);
  }
  return ignorant;
}

}  // namespace

// ---- The text of a request ---------------------------------------------------------------------

StringArray BrokerCompositeLocator::ReadInputs(IPropertySet* values, bool with_country) const {
  const auto is_country = [](const String& name) {
    return name == u"CountryCode" || name == u"Country";
  };
  StringArray texts;
  for (const InputName& input : input_names_) {
    // The input is the country's if either its name or its alias says so.
    if (!with_country && (is_country(input.name) || is_country(input.alias))) continue;
    String text;
    // The alias counts only when the name itself gives no text. An empty text under the name is
    // final, and the input is skipped.
    if (GetPropertyAsString(values, input.name.c_str(), &text) != S_OK) {
      GetPropertyAsString(values, input.alias.c_str(), &text);
    }
    if (text.empty()) continue;
    FoldLetters(&texts.emplace_back(PlainText(text)));  // as the participants do
  }
  return texts;
}

BrokerRequest BrokerCompositeLocator::PrepareRequest(IPropertySet* values) const {
  BrokerRequest request;
  // Both point to the same set at first. SelectByName may later replace the one for the
  // participant, while the other stays what the caller gave.
  request.values = request.request = ComPtr(values);
  request.categories = ReadWantedCategories(values);
  // Plain letters are found in words with accents, too.
  request.text = WithoutAccents(Join(ReadInputs(values, /*with_country=*/true), u" "));
  return request;
}

// ---- By name and by country --------------------------------------------------------------------

bool BrokerCompositeLocator::SelectByName(BrokerRequest* request) const {
  // A name that is missing or fits no participant leaves the request as it was, and
  // ChooseForRequest goes on with the ordinary choice.
  String name;
  if (Failed(GetPropertySingleText(request->values.Get(), u"Loc_name", &name, u'"'))) return false;
  ComPtr<IPropertySet> for_participant = request->values;
  const int32_t at = FindLocatorOfRequest(Current().participants, name, &for_participant);
  if (at < 0) return false;
  request->request = for_participant;
  // The tier keeps its default, since Arrange does not run for a participant that was named and so
  // cannot drop it.
  request->participants = {{Current().participants[at].get()}};
  return true;
}

// ---- By category -------------------------------------------------------------------------------

bool BrokerCompositeLocator::ReadCategoryClasses(const StringArray& categories,
                                                 std::set<int32_t>* classes) const {
  // Gives up at the first unknown name; what was collected until then is incomplete. Several names
  // of one class count once, which matters where the caller tests for more than one class.
  classes->clear();
  for (const String& name : categories) {
    const auto at = settings_.categories.find(name);
    if (at == settings_.categories.end()) return false;
    classes->insert(at->second);
  }
  return true;
}

// One fitting class is enough. Gazetteers are divided by their batch flag: those with it serve
// populated places, those without it points of interest. When both classes are wanted, the ones
// with the flag step back for the others. Every class that is not listed belongs to the ordinary
// participants.
bool BrokerCompositeLocator::Serves(const WL& participant, const std::set<int32_t>& classes) {
  const ParticipantFlags& flags = participant.flags;
  return std::ranges::any_of(classes, [&](int32_t category_class) {
    switch (category_class) {
      case kPopulatedPlaces:
        return flags.gazetteer && flags.use_in_batch && !classes.contains(kPointsOfInterest);
      case kPointsOfInterest:
        return flags.gazetteer && !flags.use_in_batch;
      case kCoordinateSystems:
        return flags.geo_coordinate;
      default:
        return KindOf(participant) == kOrdinary;
    }
  });
}

// Without a document with categories of its own, the broker has those of its participants, as every
// composite.
ChosenParticipants BrokerCompositeLocator::ParticipantsOfCategory(
    const BrokerRequest& request) const {
  if (settings_.categories.empty()) return ParticipantsForRequest(request.values.Get());
  std::set<int32_t> classes;
  if (!ReadCategoryClasses(request.categories, &classes)) {
    Check(SetError(kUnknownCategory, 1199, IAddressGeocoding::kIid));
  }
  // Has to happen before the loop: once the class is gone, Serves admits the gazetteers for
  // populated places again. A request for points of interest alone keeps the class, as otherwise
  // none would be left.
  if (classes.size() > 1 && request.wants_address) classes.erase(kPointsOfInterest);
  ChosenParticipants chosen;
  for (const auto& participant : Current().participants) {
    if (Serves(*participant, classes)) chosen.push_back({participant.get()});
  }
  return chosen;
}

// ---- All of them -------------------------------------------------------------------------------

void BrokerCompositeLocator::Recognize(BrokerRequest* request) {
  const bool is_direct = IsSet(request->values.Get(), u"useServiceDirectly");
  // A first estimate, by which any number makes the text an address. It stands when the
  // recognition data are older than version 260 and is replaced below otherwise.
  request->wants_address = is_direct || Vrel::HasNumber(request->text);
  if (!ranks_elsewhere_) request->matcher = GetMatcher();  // sets matcher_version
  if (settings_.matcher_version < 260) return;
  uint32_t flags = 0;
  String description;
  // Still null when the ranks come from elsewhere, but the flags are needed in that case, too.
  if (!request->matcher) request->matcher = GetMatcher();
  Check(request->matcher->Recognize(request->text.c_str(), &flags, &description));
  // Digits alone no longer suffice: they have to stand among words, form a postal code or come
  // with a street. A street without digits is not taken for an address either.
  request->wants_address = is_direct || (flags & (kHasDigitsAmongWords | kHasPostalCode)) ||
                           (flags & (kHasStreet | kHasDigits)) == (kHasStreet | kHasDigits);
  request->estimate = Format(u"Estimate info for '%s'. %s bAddress=%s ", request->text, description,
                             request->wants_address ? u"true" : u"false");
  LogLine(broker_log_, Geocoding::kLogLow, u"%s", request->estimate);
}

bool BrokerCompositeLocator::IsRanked(const ChosenParticipant& each) {
  // Only these are compared by the recognition data. Arrange sets the rank of the other kinds
  // itself and does not drop them for lacking one.
  return KindOf(*each.participant) == kOrdinary;
}

void BrokerCompositeLocator::ChooseForRequest(BrokerRequest* request, bool for_table) {
  // Comes first because ParticipantsOfCategory and IsUsual read wants_address. A participant
  // chosen by name then skips everything below, the test with Takes included.
  Recognize(request);
  if (SelectByName(request)) return;

  String country;
  const bool has_category = !request->categories.empty();
  ChosenParticipants& chosen = request->participants;
  if (has_category) {
    chosen = ParticipantsOfCategory(*request);
  } else {
    for (const auto& each : Current().participants) {
      if (IsUsual(*each, *request, for_table)) chosen.push_back({each.get()});
    }
  }
  std::erase_if(chosen, [&](const ChosenParticipant& each) {
    return !each.participant->Takes(request->values.Get());
  });
  // Counted after Takes has removed those that do not accept the request and before Arrange can
  // drop more. If one ordinary participant out of three accepts the given country code, the
  // country has decided, not the ranking.
  request->has_explicit_country =
      !has_category && std::ranges::count_if(chosen, IsRanked) == 1 &&
      Succeeded(GetPropertySingleText(request->values.Get(), u"CountryCode", &country, u'"')) &&
      !country.empty();
  // Arrange takes the maximum over one rank per participant, which needs at least one. A list with
  // an entry guarantees that.
  if (!chosen.empty()) Arrange(*request, &chosen);
}

std::function<bool(const ChosenParticipant&)> BrokerCompositeLocator::CompareWords(
    const BrokerRequest& request) const {
  // Without a matcher the function is empty, and the caller has to test for that before calling
  // it.
  if (!request.matcher) return {};
  // Looked up when the first one is asked for, since mostly the higher tiers have the answer.
  return [this, &request,
          ignorant = std::optional<std::set<String>>()](const ChosenParticipant& each) mutable {
    // Those above the last tier, and those that do not know addresses, pass without a lookup. The
    // function refers to the request and must not outlive it. It carries the looked-up names
    // itself, so a copy made before the first lookup repeats it.
    if (each.tier > ChosenParticipant::kLast || !each.participant->knows_addresses) return true;
    if (!ignorant) ignorant = FindIgnorant(request, settings_.separators);
    return !ignorant->contains(each.participant->name);
  };
}

void BrokerCompositeLocator::Arrange(const BrokerRequest& request, ChosenParticipants* chosen) {
  // With at most one ordinary participant there is nothing to compare. The ranking is saved, and
  // ordinary participants and gazetteers all end up in tier 1.
  std::vector<int32_t> ranks(Current().participants.size(), 1);
  if (std::ranges::count_if(*chosen, IsRanked) > 1) ranks = RankLocators(request);
  const int32_t highest = std::max(std::ranges::max(ranks), 1);
  for (ChosenParticipant& each : *chosen) {
    const ParticipantFlags& flags = each.participant->flags;
    // Coordinates get the tier kDecides whatever the ranking says. A gazetteer shares the highest
    // rank: with 3071, 1024 and -1 it gets 3071. Participants with geo_name have no rank but stay
    // on the list, since only ordinary ones are removed below.
    const int32_t rank = flags.geo_coordinate ? ChosenParticipant::kDecides * kRanksOfTier
                         : flags.geo_name     ? kNoRank
                         : flags.gazetteer    ? highest
                                              : ranks[each.participant->index];
    // Rounds up: 2049 gives 3, 2048 gives 2, 1 gives 1 and 0 gives 0. A missing rank is handled
    // apart, since -1 + 1023 would also end in tier 0 and the participant would no longer be
    // dropped.
    each.tier = rank < 0 ? kNoRank : (rank + kRanksOfTier - 1) / kRanksOfTier;
  }
  std::erase_if(*chosen, [&](const ChosenParticipant& each) {
    return IsRanked(each) && each.tier < 0;  // nobody wrote down its words, or it lies elsewhere
  });
  // Within a tier as in a composite, whose maker knows the order in which equal answers count.
  std::ranges::stable_sort(*chosen, std::greater(), [](const ChosenParticipant& each) {
    // Pairs compare by tier first; in the same tier a gazetteer goes before the ordinary
    // participants.
    return std::pair(each.tier, each.participant->flags.gazetteer);
  });
}

// Whether the participant is asked for requests without a category.
bool BrokerCompositeLocator::IsUsual(const WL& participant, const BrokerRequest& request,
                                     bool for_table) {
  const ParticipantFlags& flags = participant.flags;
  switch (KindOf(participant)) {
    case kGazetteer:
      // Depends on wants_address, so Recognize must have run. A text that looks like an address
      // keeps the gazetteers out of tables and single requests alike.
      return !request.wants_address && (for_table ? flags.use_in_batch : flags.use_in_find);
    case kGeoCoordinate: {
      // Texts such as "18T WL" are grid references only for those who ask for them.
      const bool is_grid = CompareNoCase(participant.locator_name, u"MGRS") == 0 ||
                           CompareNoCase(participant.locator_name, u"USNG") == 0;
      // For a table the batch flag decides alone, also for the grids; for a single request only
      // the name does.
      return !IsSet(request.values.Get(), u"useServiceDirectly") &&
             (for_table ? flags.use_in_batch : !is_grid);
    }
    case kGeoName:  // RequestRoad asks them itself, since it also judges their answers
      return false;
    case kOrdinary:
      return true;
  }
  return false;
}

// ---- By rank -----------------------------------------------------------------------------------

std::vector<int32_t> BrokerCompositeLocator::RankLocators(const BrokerRequest& request) {
  RatingRequest question{.text = request.text};
  Variant extent;
  // The result is not checked on purpose: without the property the variant stays empty, the
  // envelope is null, and the ranking goes without an extent.
  request.values->GetProperty(u"searchExtent", extent.Out());
  question.search_extent = ObjectOf<IEnvelope>(extent);
  const LocatorRatingList ranks = AskForRatings(question, request.matcher);
  if (question.search_extent && !ranks_elsewhere_) {  // all others are left out
    Tell(kRanking, [&] {
      String fits;
      for (const LocatorRating& each : ranks) fits += each.name + u"=1  ";
      return Format(u"Fit info for '%s' %s", request.text, fits);
    });
  }
  // The keys are views into the ranks, which have to live as long as the map. Of two ratings with
  // one name the first counts.
  std::map<std::u16string_view, int32_t> by_name;
  for (const LocatorRating& each : ranks) by_name.emplace(each.name, each.rating);
  std::vector<int32_t> by_index;
  // Gives one entry for each participant, in their order, because Arrange looks a rank up by the
  // participant's index. A participant without a rating gets kNoRank and not 0.
  for (const auto& participant : Current().participants) {
    const auto at = by_name.find(participant->name);
    by_index.push_back(at == by_name.end() ? kNoRank : at->second);
  }
  // A function, so that the broker's log costs no formatting while it does not write.
  const auto show_ranks = [&] {
    String shown;
    for (const LocatorRating& each : ranks) shown += Format(u"%s=%d  ", each.name, each.rating);
    return Format(u"Rank info for '%s' %s", request.text, shown);
  };
  if (WritesTo(broker_log_)) broker_log_->Log(show_ranks().c_str(), Geocoding::kLogNormal);
  Tell(kRanking, show_ranks);
  return by_index;
}

// ---- Candidates that are whole districts -------------------------------------------------------

namespace {

// A district, a town or a whole country.
bool IsAdminLevelAddrType(const VARIANT& type) {
  static constexpr const char16_t* kTypes[] = {u"SubAdmin", u"DepAdmin", u"Locality", u"Admin"};
  // The kind is tested first, since bstrVal means something only in a VT_BSTR.
  return type.vt == VT_BSTR && std::ranges::any_of(kTypes, [&](const char16_t* name) {
           return CompareNoCase(ViewOfText(type.bstrVal), name) == 0;
         });
}

}  // namespace

bool BrokerCompositeLocator::NamesCountry(const WL& participant, const String& text) const {
  // A participant without a selection is no expert for any country. The others are asked with a
  // set that holds nothing but the country, so that no other value of the request has a say.
  if (!participant.selection) return false;
  const ComPtr<IPropertySet> country = NewPropertySet();
  Check(country->SetProperty(u"CountryCode", Variant(text)));
  return participant.Takes(country.Get());
}

// The text without the words that the country's participant takes for it: "Paris, France" is
// "Paris" in France. Unchanged when no participant of the request knows the country.
String BrokerCompositeLocator::WithoutCountry(const BrokerRequest& request, const String& country,
                                              const String& text) const {
  const auto expert = std::ranges::find_if(
      request.participants,
      [&](const ChosenParticipant& each) { return NamesCountry(*each.participant, country); });
  // Without an expert there is nobody who could tell which words mean the country.
  if (country.empty() || expert == request.participants.end()) return text;

  const StringArray words = DelimitedList(text, u" ,", /*trim=*/false, /*drop_empty=*/true);
  std::vector<bool> is_country(words.size());
  // Runs of words are tried, so that a country's name may have several. The callback returns false
  // after a hit, too: it only marks the words and does not end the search.
  FindWordRun(words, 1, [&](const String& phrase, size_t first, size_t count) {
    if (NamesCountry(*expert->participant, phrase)) {
      std::fill_n(is_country.begin() + first, count, true);
    }
    return false;
  });
  StringArray kept;
  for (size_t i = 0; i < words.size(); ++i) {
    if (!is_country[i]) kept.push_back(words[i]);
  }
  // Joined by blanks, so the commas of the text are lost even when no word was removed.
  return Join(kept, u" ");
}

// Removes candidates that are whole districts and whose address contradicts the request. The
// address is compared with the full text and with the text without its country, and it has to fail
// both: "Paris" may disagree with "Paris, France" but not with "Paris". Candidates of other types
// are not touched.
void BrokerCompositeLocator::EstimateArrayResultByCountry(const BrokerRequest& request,
                                                          IArray* candidates) {
  if (CountOf(candidates) == 0) return;
  const ComPtr<CLocatorMatcherI> matcher = GetMatcher();
  const String text = Join(ReadInputs(request.values.Get(), /*with_country=*/false), u" ");
  const auto is_refused = [&](const String& of_request, const String& address) {
    bool agrees = true;
    // If the comparison itself fails, that is no refusal, and the candidate stays.
    return Succeeded(matcher->TextsAgree(of_request.c_str(), address.c_str(), &agrees)) && !agrees;
  };
  // Goes from the back, since a removal moves the later candidates and a forward loop would skip
  // one.
  for (int32_t i = CountOf(candidates) - 1; i >= 0; --i) {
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
    if (is_refused(text, address) && is_refused(WithoutCountry(request, country, text), address)) {
      Check(candidates->Remove(i));
    }
  }
}

// ---- Requests that ask how the broker decides --------------------------------------------------

namespace {

// Explanations travel in the form of candidates, with their text as the matched address. For a
// place, an address type and the full score are added.
ComPtr<IPropertySet> NewInfo(const String& text, bool is_place) {
  const ComPtr<IPropertySet> info = NewPropertySet();
  Check(info->SetProperty(u"Match_addr", Variant(text)));
  if (is_place) {
    Check(info->SetProperty(u"Addr_type", Variant(u"PointAddress")));
    Check(info->SetProperty(u"Score", Variant(100.0)));
  }
  return info;
}

// An empty text gets no title, so that a heading does not stand without content.
String WithTitle(const char16_t* title, const String& text) {
  return text.empty() ? text : title + text;
}

String Show(const LocatorRatingList& ratings) {
  StringArray items;
  for (const LocatorRating& each : ratings) {
    if (each.rating > 0) items.push_back(Format(u"%s[%d]", each.name, each.rating));
  }
  return Join(items, u", ");
}

}  // namespace

ComPtr<IPropertySet> BrokerCompositeLocator::BuildResultSummary(
    const BrokerRequest& request) const {
  String chosen;
  // Shows the tier and not the rank, such as World[3], in the order that Arrange has made.
  for (const ChosenParticipant& each : request.participants) {
    chosen += Format(u"%s[%d] ", each.participant->name, each.tier);
  }
  return NewInfo(WithTitle(u"Summary : ", chosen), /*is_place=*/true);
}

// Answers with explanations in place of addresses: the estimate from Recognize if there is one,
// the chosen participants, two lists of ratings, and then the single words. It takes a matcher of
// its own, since the request has none when ranks come from elsewhere and the data are old.
ComPtr<IArray> BrokerCompositeLocator::EvaluateAddressEstimate(const BrokerRequest& request) {
  ComPtr<IArray> answer = NewArray();
  const auto add = [&](const String& text, bool is_place = false) {
    Check(answer->Add(NewInfo(text, is_place).Get()));
  };
  if (!request.estimate.empty()) add(u"Address estimate : " + request.estimate, true);
  Check(answer->Add(BuildResultSummary(request).Get()));

  LocatorRatingList letters, ratings;
  RatingDetailList details;
  const char16_t* const separators = settings_.separators.c_str();
  const ComPtr<CLocatorMatcherI> matcher = GetMatcher();
  Check(matcher->RateSingleWords(request.text.c_str(), separators, &letters));
  Check(matcher->RateWords(request.text.c_str(), separators, &ratings, &details));
  add(WithTitle(u"Combinations : ", Show(ratings)));
  add(WithTitle(u"Language : ", Show(letters)));
  // The data may come with a report of their own in place of numbers.
  constexpr std::u16string_view kReport = u"COMBINATIONS=";
  // The first entry decides for all. A text shorter than the prefix is compared as it is and does
  // not match.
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
      // The share names its locator by position in the ratings, so both lists have to come from
      // the same RateWords call. A position beyond the end throws before it is used.
      if (share.locator >= ratings.size()) throw StatusError{E_INVALIDARG};
      shares.push_back(
          Format(u"%s[%d](%d)", ratings[share.locator].name, share.percent, share.frequency));
    }
    // A word with 12 occurrences and a share of 60 percent in World reads "paris World[60](12)". A
    // word that no locator has gets no line.
    if (!shares.empty()) add(detail.text + u' ' + Join(shares, u", "));
  }
  return answer;
}

}  // namespace Vrel
