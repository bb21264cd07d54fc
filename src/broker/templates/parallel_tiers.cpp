// Tiers of participants that are asked at once, each participant on its own thread. A tier takes as
// long as its slowest participant.
#include "broker/templates/request_road.h"
#include "module/diag/logger.h"
#include "module/values/properties.h"
#include "module/values/requests.h"

namespace Vrel {

namespace {

// True as a flag; an array is none.
bool IsSet(IPropertySet* values, const char16_t* name) {
  bool is_set = false;
  // A value that is missing or cannot be read as a flag counts as false.
  return Succeeded(GetPropertyAsBool(values, name, &is_set)) && is_set;
}

}  // namespace

// ---- Sending -----------------------------------------------------------------------------------

void RequestRoad::Send(std::span<const ChosenParticipant> group, bool any_match_is_enough) {
  if (group.empty()) return;
  constexpr char kName[] = "BrokerCompositeLocator::_ParallelBrokerLocatorMatch";
  const Geocoding::CallTrace trace(kName, broker_.broker_log_);
  const auto tell = [&](const char16_t* before, const WL& participant, const char16_t* after) {
    broker_.Tell(u"BrokerCompositeLocator::_ParallelBrokerLocatorMatch",
                 [&] { return before + participant.locator_name + after; });
  };
  for (const auto& [each, tier] : group) tell(u"Sending request to '", *each, u"'");
  ParticipantRequest request = RequestFor();
  // A participant that is used directly gets its own name as the country code, together with the
  // flag. The others get the request without these additions.
  request.prepare = [](const WL& participant, IPropertySet* copy) {
    if (!participant.flags.use_directly) return S_OK;
    const HRESULT hr = copy->SetProperty(u"CountryCode", Variant(participant.name));
    return Failed(hr) ? hr : copy->SetProperty(u"useServiceDirectly", Variant(true));
  };
  std::vector<ParticipantAnswer> answers;
  Check(SendToParticipants(kind_, group, request, &answers));

  // Answers are handled in the order of the group, whichever came first, so the earlier
  // participant has precedence.
  for (size_t i = 0; i < group.size(); ++i) {
    const WL& participant = *group[i].participant;
    const ParticipantAnswer& answer = answers[i];
    tell(u"Processing response from '", participant, u"'");
    // These two states are tested before Failed, so that they are logged and the next answer gets
    // its turn.
    if (answer.status == kNotOffered) {
      tell(u"'", participant, u"' can't process request");
    } else if (answer.status == kFieldMissing) {
      tell(u"'", participant, u"' : can't process request because mandatory field is absent");
    } else if (Failed(answer.status)) {
      tell(u"'", participant, u"' : processing failed");
      // COM keeps error information per thread, so that of the answer is set on this thread before
      // Check may throw.
      SetErrorInfo(answer.error.Get());
      Check(FailureOfRequest(participant, answer.status));
    } else {
      // The mark is set for each answer that did not fail, also when it turns out to hold no
      // match.
      marks_[participant.index] = true;
      const bool counts = Take(participant, answer);
      if (!counts) tell(u"'", participant, u"' : no match");
      const bool is_enough = counts && (any_match_is_enough || HasAddress());
      // The answers behind this one are left unread, and so are their failures. A request for
      // candidates goes on, since it collects from all participants.
      if (is_enough && kind_.result != RequestKind::kCandidates) break;
    }
  }
}

void RequestRoad::SendTiers(const char16_t* step, bool any_match_is_enough) {
  const std::span<const ChosenParticipant> all = request_.participants;
  size_t begin = 0;
  for (int32_t tier = 0; begin < all.size(); ++tier) {
    // Participants of one tier must stand side by side. Tiers 5, 5, 3 give the groups [0, 2) and
    // [2, 3), which are logged as tier 0 and tier 1, because `tier` counts groups and is not their
    // value.
    size_t end = begin;
    while (end < all.size() && all[end].tier == all[begin].tier) ++end;
    broker_.Tell(u"BrokerCompositeLocator::_Log_CurrentTier_Message",
                 [&] { return Format(u"Trying tier # %d", tier); });
    Stopwatch watch;
    Send(all.subspan(begin, end - begin), any_match_is_enough);
    // An explicit country books its time under 1, the first group under 3 and all later ones
    // together under 4, hence the addition.
    times_[request_.has_explicit_country ? 1 : tier == 0 ? 3 : 4] += watch.Stop();
    // With an explicit country only the first group is asked, whatever it has found.
    if (request_.has_explicit_country) {
      return Tell(step, u"Only explicit Country Service process");
    }
    const bool has_match = HasMatch(), is_address = has_match && HasAddress();
    Tell(step, !has_match            ? u"No match found, fallback to next tier"
               : is_address          ? u"Address matched. Process interrupted"
               : any_match_is_enough ? u"Non-address match found. Process interrupted"
                                     : u"No match found at Address level");
    // A match below address level ends the walk only if any match is enough. Otherwise the next
    // tier is asked, although there is a match already.
    if (is_address || (has_match && any_match_is_enough)) return;
    begin = end;
  }
}

void RequestRoad::AskGazetteers() {
  Send(broker_.ParticipantsOfKind(Kind::kGazetteer, /*for_batch=*/false),
       /*any_match_is_enough=*/false);
}

RequestRoad::Step RequestRoad::AskCountryServices() {
  constexpr char16_t kStep[] = u"_MatchWithCountries";
  Tell(kStep, u"check country services");
  Stopwatch watch;
  // kDone means that the test has set the result, so callers must return at once and ask nobody
  // else.
  if (TryBrokeringTest() == Step::kDone) return Step::kDone;
  Check(broker_.ChooseForRequest(&request_));
  // The time of the choice is kept only when the broker had to choose; it includes the check for a
  // test above.
  if (!request_.has_explicit_country) times_[2] = watch.Stop();
  SendTiers(kStep, /*any_match_is_enough=*/false);
  return Step::kGoOn;
}

// ---- Requests that ask how the broker decides --------------------------------------------------

RequestRoad::Step RequestRoad::TryBrokeringTest() {
  const auto is_asked = [&](const char16_t* name) {
    Variant value;
    if (Failed(request_.values->GetProperty(name, value.Out()))) return false;
    const uint16_t kind = value.Kind();
    // The three kinds share the first two bytes of the value, which must be -1. A 4-byte -1
    // passes, while a 1 of any kind does not.
    return (kind == VT_BOOL || kind == VT_I2 || kind == VT_I4) && value.Get().iVal == VARIANT_TRUE;
  };
  if (!broker_.settings_.allows_tests) return Step::kGoOn;
  const bool is_full = is_asked(u"FullBrokeringTest");
  // When both tests are asked for, the full one wins.
  if (!is_full && !is_asked(u"ExpressBrokeringTest")) return Step::kGoOn;

  // A test that fails leaves the request to be answered as usual.
  ParticipantAnswer answer;
  // Guard turns exceptions into a status, and the answer is built in a local variable, so a failed
  // test leaves result_ as it was.
  const HRESULT hr = Guard([&] {
    Check(broker_.ChooseForRequest(&request_));
    if (kind_.result == RequestKind::kFlag) return S_OK;
    // Only the full test for candidates gives the estimate. Other requests for candidates get the
    // summary as the single entry of an array.
    if (kind_.result == RequestKind::kCandidates && is_full) {
      return broker_.EvaluateAddressEstimate(request_, answer.candidates.Out());
    }
    Check(broker_.BuildResultSummary(request_, answer.match.Out()));
    if (kind_.result == RequestKind::kMatch) return S_OK;
    answer.candidates = NewArray();
    return answer.candidates->Add(answer.match.Get());
  });
  if (Failed(hr)) return Step::kGoOn;
  result_ = answer;
  return Step::kDone;
}

// ---- The tiers of a request --------------------------------------------------------------------

void RequestRoad::MatchInParallel() {
  Check(broker_.StartWorkerThreads());
  // The matcher must be there before the version is compared below. When the ranking is done
  // elsewhere, the version in the settings is taken as it stands.
  if (!broker_.ranks_elsewhere_) {
    ComPtr<CLocatorMatcherI> matcher;
    Check(broker_.GetMatcher(&matcher));  // sets matcher_version
  }
  // Each version other than 260 takes the older road.
  const Step step = broker_.settings_.matcher_version == 260 ? Match260() : Match210();
  // A brokering test has already set its result, so the steps for the picked key, the finish, the
  // report and the names below are skipped.
  if (step == Step::kDone) return;
  FollowPickedKey();
  Finish();
  times_[0] = watch_.Stop();
  Report();
  // All that was found may be of types that are not allowed; a match may have no place.
  bool has_result = has_match_;
  // The kind of request decides what counts as a result. Candidates are counted anew after Finish,
  // whatever has_match_ says, and a single match without has_match_ still counts if its score is
  // above 0.
  if (kind_.result == RequestKind::kCandidates) {
    has_result = CountOf(result_.candidates.Get()) > 0;
  } else if (kind_.result == RequestKind::kFlag) {
    has_result = result_.flag != 0;
  } else if (!has_match_) {
    has_result = ScoreOf(result_.match.Get()) > 0;
  }
  if (!has_result) MatchByGeoNames();
}

// Gazetteers first, unless the text may be an address; then the two best tiers of country services.
RequestRoad::Step RequestRoad::Match210() {
  constexpr char16_t kStep[] = u"_ParallelBrokerLocatorMatch210";
  Variant directly;
  // A digit in the inputs is enough: "12 Main St" may be an address and skips the gazetteers,
  // while "Paris" goes to them first.
  const bool may_be_address =
      (Succeeded(request_.values->GetProperty(u"useServiceDirectly", directly.Out())) &&
       directly.Kind() == VT_BOOL && directly.Get().boolVal) ||
      CountInputWords(request_.inputs, broker_.settings_.separators).has_digit;
  broker_.Tell(u"BrokerCompositeLocator::_Log_Matching_Message",
               [&] { return u"Matching '" + request_.text + u"'"; });
  Tell(u"_Log_IsAddress_Message", may_be_address ? u"IsAddress=MayBe" : u"IsAddress=no");
  if (!may_be_address) {
    Stopwatch watch;
    Tell(kStep, u"Trying Gazetteer locators");
    AskGazetteers();
    times_[5] = watch.Stop();
  }
  // A match from the gazetteers spares the country services, and with them the brokering test.
  if (!has_match_) {
    Stopwatch watch;
    Tell(kStep, u"Trying Country locators");
    if (TryBrokeringTest() == Step::kDone) return Step::kDone;
    Check(broker_.ChooseForRequest(&request_));
    if (!request_.has_explicit_country) times_[2] = watch.Stop();
    // Without a digit any match ends the tiers. With one, a match below address level lets the
    // next tier try.
    SendTiers(kStep, /*any_match_is_enough=*/!may_be_address);
  }
  return Step::kGoOn;
}

// What the text looks like decides who is asked first.
RequestRoad::Step RequestRoad::Match260() {
  constexpr char16_t kStep[] = u"_ParallelBrokerLocatorMatch260";
  enum : uint32_t {
    kDigit = 0x01,
    kDigitAndWords = 0x02,
    kPostcode = 0x04,
    kStreet = 0x08,
    kStreetAndWords = 0x10,
    kStreetAlone = 0x20,
  };
  ComPtr<CLocatorMatcherI> matcher;
  uint32_t flags = 0;
  String description;
  Check(broker_.GetMatcher(&matcher));
  Check(matcher->Recognize(request_.text.c_str(), &flags, &description));
  Variant extent;
  // An extent given as an array does not count as a location here.
  const bool has_location =
      request_.location ||
      (ReadGiven(request_.values.Get(), u"searchExtent", &extent) && !(extent.Kind() & VT_ARRAY));
  // The last comparison needs both bits: 0x09 passes, but 0x08 or 0x01 alone does not.
  const bool is_address = IsSet(request_.values.Get(), u"useServiceDirectly") ||
                          (flags & (kDigitAndWords | kPostcode)) ||
                          (flags & (kStreet | kDigit)) == (kStreet | kDigit);
  // A digit alone, 0x01, is enough for a maybe. A street alone, 0x20, needs a location as well, or
  // the gazetteers are asked first.
  const bool may_be_address =
      (flags & (kDigit | kStreetAndWords)) || ((flags & kStreetAlone) && has_location);
  request_.estimate =
      Format(u"Estimate info for '%s'. %s bAddress=%s  bMaybe=%s ", request_.text, description,
             is_address ? u"true" : u"false", may_be_address ? u"true" : u"false");
  Tell(kStep, request_.estimate.c_str());

  Stopwatch watch;
  const auto drop_foreign_places = [&] {
    // Only a request for candidates has an array to go through.
    if (kind_.result != RequestKind::kCandidates || !has_match_) return;
    Check(broker_.EstimateArrayResultByCountry(request_, result_.candidates.Get()));
  };
  // For a clear address the gazetteers are not asked at all, even when the country services find
  // nothing.
  if (is_address) {
    Tell(kStep, u"Address tier");
    if (AskCountryServices() == Step::kDone) return Step::kDone;
  } else if (may_be_address) {
    Tell(kStep, u"Maybe tier");
    if (AskCountryServices() == Step::kDone) return Step::kDone;
    // The gazetteers are spared only by an address with a high score; a weaker match is kept while
    // they are asked too.
    if (has_match_ && HasHighScoreAddress()) {
      Tell(kStep, u"The results has address level and high score");
    } else {
      Tell(kStep, u"Trying Gazetteer locators");
      AskGazetteers();
      // The watch has run since before the country services, so this time includes them and
      // replaces what SendTiers may have added for an explicit country.
      times_[1] = watch.Stop();
      drop_foreign_places();
    }
  } else {
    Tell(kStep, u"QMZ tier");
    // The test comes before the gazetteers, so that a request for it is answered without asking
    // them.
    if (TryBrokeringTest() == Step::kDone) return Step::kDone;
    AskGazetteers();
    // The time is taken before the country services start and stored after them, since SendTiers
    // may add its own to the same entry.
    const int64_t time = watch.Stop();
    if (!has_match_) {
      if (AskCountryServices() == Step::kDone) return Step::kDone;
      if (has_match_ && !HasAddress()) drop_foreign_places();
    }
    times_[1] = time;
  }
  return Step::kGoOn;
}

// ---- The tiers of a category -------------------------------------------------------------------

void RequestRoad::MatchCategoryInParallel(int32_t category_class, bool stops_at_match) {
  Check(broker_.StartWorkerThreads());
  broker_.Tell(u"BrokerCompositeLocator::_Log_Matching_Message",
               [&] { return u"Matching '" + request_.text + u"'"; });
  Stopwatch watch;
  // The choice fills the participants that SendTiers walks over, so it must come first.
  Check(broker_.ChooseForCategory(category_class, /*with_interest=*/false, &request_));
  if (!request_.has_explicit_country) times_[2] = watch.Stop();
  SendTiers(u"_ParallelCategoryMatch", stops_at_match);
  FollowPickedKey();
  Finish();
  // Unlike Stop in MatchInParallel, this leaves the watch running. Nor is there a search by names
  // here when nothing was found.
  times_[0] = watch_.ElapsedMs();
  Report();
}

}  // namespace Vrel
