/*
 * Answers a host's requests of a locator: arguments are checked, the lock is taken, the locator is
 * opened if needed, and the one MatchContext does the search. Around that, this code decides which
 * answer a picked suggestion stands for, so one address may be searched up to three times, and it
 * brings a host's point into the locator's coordinates. Changes of description and settings go to
 * the base class first and then to what is already open, so that the two agree. Some methods call
 * others while they hold lock_, so it must let the same thread in again.
 */
#include "locators/file/orimund_locator.h"

#include "interfaces/workspaces/names/locator_name.h"
#include "module/com/module.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/units.h"
#include "module/values/variants.h"
#include "module/workspaces/sharing_analyzer.h"
#include "platform/core/values.h"

namespace Vrel {

namespace {

constexpr uint32_t kNothingNearMessage = 1035;
constexpr char16_t kAddress[] = u"Address", kIntersection[] = u"Intersection";

// An answer with ties, "Status" T, counts as a match just as M does; U alone does not.
bool IsMatch(IPropertySet* answer) {
  String status;
  GetPropertyAsString(answer, u"Status", &status);
  return status != u"U";
}

}  // namespace

// Some interfaces are answered only by locators that have what it takes. The first one is asked of
// the definition, so a closed locator opens for it.
HRESULT OrimundLocator::InternalQueryInterface(const GUID& iid, void** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (iid == IIntersectionGeocoding::kIid && !SupportsIntersections()) return E_NOINTERFACE;
  // Asking for this one does not open the locator, so the answer depends on whether it is open at
  // that moment and has an index.
  if (iid == ILocatorExtentInfo::kIid) {
    const Turn turn(lock_);
    if (!opened_ || !opened_->index) return E_NOINTERFACE;
  }
  if (iid == ICompleter::kIid) {
    const Turn turn(lock_);
    bool has_suggestions = false;
    GetPropertyAsBool(properties_.Get(), u"UseSuggestions", &has_suggestions);
    if (!has_suggestions) return E_NOINTERFACE;
  }
  return WithFaces::InternalQueryInterface(iid, out);
}

// The base class keeps the text even while no definition is loaded. With one, its default follows,
// taken from description_ and not from the argument, so both hold the same text.
HRESULT OrimundLocator::SetDescription(const char16_t* text) {
  const Turn turn(lock_);
  const HRESULT hr = OrimundLocatorBase::SetDescription(text);
  if (Failed(hr) || !definition_) return hr;
  return Guard([&] { definition_->description().SetDefault(description_.c_str()); });
}

HRESULT OrimundLocator::CheckLocatorValid() {
  const Turn turn(lock_);
  return EnsureInitialized();
}

HRESULT OrimundLocator::WriteSetting(const LocatorSetting& setting, const Variant& value) {
  const Turn turn(lock_);
  const HRESULT hr = OrimundLocatorBase::WriteSetting(setting, value);
  // The context holds its own record of which fields are switched on and would go on writing the
  // old ones without this. Before the locator opens there is no context and nothing to refresh.
  if (context_) context_->RefreshSettings();
  return hr;
}

// ---- Addresses ---------------------------------------------------------------------------------

HRESULT OrimundLocator::GetFields(bool for_candidates, IFields** out) {
  return WhenReady(out, [&] {
    return context_->outputs().CreateFields(for_candidates, opened_->shape.Get(), out);
  });
}

HRESULT OrimundLocator::GetMatchFields(IFields** out) { return GetFields(false, out); }
HRESULT OrimundLocator::GetCandidateFields(IFields** out) { return GetFields(true, out); }

// A suggestion that was picked is answered by the best match that its text names, else by the house
// behind its label, and only then by any match.
HRESULT OrimundLocator::GeocodeAddress(IPropertySet* address, IPropertySet** match) {
  const Turn turn(lock_);
  if (!address || !match) return FailWithoutRequest(E_POINTER);
  *match = nullptr;
  if (HRESULT hr = EnsureInitialized(); Failed(hr)) return hr;
  return Answer([&] {
    ComPtr<IPropertySet> found, other;
    Check(context_->GeocodeAddress(address, found.Out()));
    const PickedText picked = ReadPickedText(address);
    // False only when a suggestion was picked and its text finds nothing. The filtered search is
    // then skipped, since a search that found no match at all has none to choose from.
    const bool has_answer = picked.text.empty() || IsMatch(found.Get());  // then any one will do
    if (has_answer) {
      const auto is_named = [&](IPropertySet* answer) { return picked.IsAnsweredBy(answer); };
      if (is_named(found.Get())) return found.CopyTo(match);
      // The best match by score may be another place than the one picked, so the search is
      // repeated with a filter that passes over answers the suggestion does not name.
      Check(context_->GeocodeAddress(address, other.Out(), is_named));
      if (IsMatch(other.Get())) return other.CopyTo(match);
    }
    const FollowedPick followed =
        FollowSuggestion(address, picked, MatchContext::kMinimumMatchScore, has_answer);
    if (followed.request) {
      Check(context_->GeocodeAddress(followed.request.Get(), other.Out()));
      if (IsMatch(other.Get())) {
        followed.TellNeighbour(other.Get());
        return other.CopyTo(match);
      }
    }
    // When the pick allows no substitute, a good match is given up too. Say the first search gives
    // M for another place, and the filtered and the followed search both give U: the host gets U
    // with an empty "Shape", not the wrong address.
    return picked.wanted == PickedAnswer::kAny ? found.CopyTo(match) : MakeUnmatchedResult(match);
  });
}

HRESULT OrimundLocator::FindCandidates(IPropertySet* address, MatchContext::Threshold threshold,
                                       IArray** out) {
  if (!address || !out) return FailWithoutRequest(E_POINTER);
  *out = nullptr;
  const Turn turn(lock_);
  if (HRESULT hr = EnsureInitialized(); Failed(hr)) return hr;
  return Answer([&] {
    const PickedText picked = ReadPickedText(address);
    // Both searches go through the same arranging, so the checks below may look at the first
    // element alone to judge a whole list.
    const auto find = [&](IPropertySet* request) {
      ComPtr<IArray> list;
      Check(context_->FindCandidates(request, threshold, list.Out()));
      return picked.Arrange(list.Get());
    };
    const ComPtr<IArray> found = find(address);
    // Stays null when the list is empty, which also tells FollowSuggestion that the text had no
    // answer.
    ComPtr<IUnknown> first;
    if (CountOf(found.Get()) > 0) Check(found->Element(0, first.Out()));
    if (first && picked.IsAnsweredBy(first.As<IPropertySet>().Get())) return found.CopyTo(out);
    const FollowedPick followed =
        FollowSuggestion(address, picked, threshold, /*has_answer=*/static_cast<bool>(first));
    const ComPtr<IArray> houses = followed.request ? find(followed.request.Get()) : nullptr;
    if (CountOf(houses.Get()) > 0) {
      Check(houses->Element(0, first.Out()));  // a neighbour is the only one
      followed.TellNeighbour(first.As<IPropertySet>().Get());
      return houses.CopyTo(out);
    }
    // An empty list is still a success. It replaces candidates that were found when the pick
    // accepts none but its own.
    return (picked.wanted == PickedAnswer::kAny ? found : NewArray()).CopyTo(out);
  });
}

HRESULT OrimundLocator::FindCandidates(IPropertySet* address, IArray** out) {
  return FindCandidates(address, MatchContext::kMinimumCandidateScore, out);
}
HRESULT OrimundLocator::FindMatchingCandidates(IPropertySet* address, IArray** out) {
  return FindCandidates(address, MatchContext::kMinimumMatchScore, out);
}

// ---- Crossings ---------------------------------------------------------------------------------

HRESULT OrimundLocator::GetIntersectionCandidateFields(IFields** out) {
  return WhenReady(
      out, [&] { return context_->outputs().CreateFilteredFields(opened_->shape.Get(), out); });
}

HRESULT OrimundLocator::DetectIntersection(IPropertySet* address, VARIANT_BOOL* out) {
  const Turn turn(lock_);
  if (!address || !out) return FailWithoutRequest(E_INVALIDARG);
  *out = VARIANT_FALSE;
  // The answer is already VARIANT_FALSE here, so a locator that fails to open leaves a defined
  // value behind.
  if (HRESULT hr = EnsureInitialized(); Failed(hr)) return hr;
  return Answer([&] { return context_->IsIntersection(address, out); });
}

HRESULT OrimundLocator::SetIntersectionConnectors(const char16_t* connectors) {
  const Turn turn(lock_);
  if (HRESULT hr = OrimundLocatorBase::SetIntersectionConnectors(connectors); Failed(hr)) return hr;
  return context_->parser()->DefineSymbol(u"intConnector", connectors, u" ");
}

// ---- Places ------------------------------------------------------------------------------------

HRESULT OrimundLocator::ReverseGeocode(IPoint* point, const String& method,
                                       std::u16string_view language, IPropertySet** out) {
  // A missing point is a bad argument and a missing place for the answer a bad pointer; with both
  // missing, the point decides.
  if (!point || !out) return FailWithoutRequest(point ? E_POINTER : E_INVALIDARG);
  *out = nullptr;
  const Turn turn(lock_);
  return Answer([&] {
    Check(EnsureInitialized());
    ComPtr<IPoint> copy;  // projecting it must not change the host's point
    double place[2];
    Check(CloneAs(point, copy.Out()));
    // The context takes the place in the locator's coordinates and measures its search distances
    // in their units, so this has to come before the coordinates are read.
    Check(copy->Project(opened_->reference.Get()));
    if (Failed(copy->GetXY(&place[0], &place[1]))) return FailWith(E_FAIL, u"The point is empty.");
    MapUnit unit;
    Check(GetSpatialReferenceInfo(opened_->reference.Get(), &unit));
    // In degrees, 190 and -170 are the same meridian, and the search should see one form of it. In
    // a projected reference x is a length and must stay as it is.
    if (opened_->reference && unit.IsGeographic()) place[0] = NormalizeLongitude(place[0]);
    const HRESULT hr = context_->ReverseGeocode(place, method, language, out);
    // Finding nothing near is a failure for the host, with a message to show. The code itself is
    // kept, so a caller can still tell it from other errors.
    return hr == kNothingNear ? FailWith(hr, Sentence(ModuleMessage(kNothingNearMessage))) : hr;
  });
}

HRESULT OrimundLocator::ReverseGeocode(IPoint* point, VARIANT_BOOL intersection,
                                       IPropertySet** out) {
  return ReverseGeocode(point, intersection ? kIntersection : kAddress, {}, out);
}

HRESULT OrimundLocator::ReverseGeocodeWithOptions(IPoint* point, IPropertySet* options,
                                                  IPropertySet** out) {
  const Turn turn(lock_);
  if (!point || !options || !out) {
    return FailWithoutRequest(point && options ? E_POINTER : E_INVALIDARG);
  }
  *out = nullptr;
  return Guard([&] {
    Check(EnsureInitialized());
    // The name of a method, or whether a crossing is wanted.
    String method, language;
    Variant type;
    // A value that is not text is read as a flag: true asks for a crossing, while false leaves the
    // name empty and so ends as "Address" below.
    if (options->GetProperty(u"addrType", type.Out()) == S_OK && type.Kind() != VT_BSTR) {
      if (ToKind(type, VT_BOOL).boolVal) method = kIntersection;
    } else {
      method = VariantToText(type);
    }
    if (method.empty()) method = kAddress;
    const auto wanted = MatchCategories(options);
    // Ends in success with a null answer, so a caller has to look at the answer and not only at
    // the result.
    if (!wanted) return S_OK;
    // The categories outrank "addrType": a request with the method "Address" whose categories want
    // an intersection is answered as "Intersection".
    if (wanted->intersection) method = kIntersection;
    GetPropertyAsString(options, u"langCode", &language);
    return ReverseGeocode(point, method, language, out);
  });
}

// ---- Sharing -----------------------------------------------------------------------------------

HRESULT OrimundLocator::AnalyzeForStandaloneSharing(IMessageCollection* messages) {
  return Analyze(messages, 0, nullptr, nullptr);
}

HRESULT OrimundLocator::AnalyzeForServerSharing(IMessageCollection* messages, int32_t flags,
                                                IUnknown* options) {
  bool is_valid = false;
  const auto flag = static_cast<uint32_t>(flags);
  const HRESULT hr = Analyze(messages, flag, options, &is_valid);
  // A locator that does not open already has its message from Analyze, so the further checks,
  // which are handed the locator itself, are left out.
  if (Failed(hr) || !is_valid) return hr;
  return AnalyzeLocator(messages, flag, static_cast<ILocator2*>(this), options);
}

HRESULT OrimundLocator::Analyze(IMessageCollection* messages, uint32_t flag, IUnknown* options,
                                bool* is_valid) {
  if (!messages) return E_INVALIDARG;
  return InTurn([&] {
    ComPtr<ILocatorName> name;
    Check(GetLocatorName(name.Out()));
    const auto add = [&](AnalyzerCode code) {
      Check(AddAnalyzerMessage(messages, code, name.Get(), flag, options));
    };
    // Failing to open is a finding and not an error of the analysis: it becomes a message and the
    // call succeeds. The caller learns of it through is_valid, and the checks below, which need
    // the opened definition, are skipped.
    const bool opens = Succeeded(EnsureInitialized());
    if (is_valid) *is_valid = opens;
    if (!opens) return add(kLocatorIsInvalid);
    if (definition_->HasCustomPlugins()) add(kCustomPlugins);
    int32_t kind = ISpatialReference::kUnknown;
    // A reference whose kind cannot be read is reported in the same way as one of unknown kind.
    if (Failed(opened_->reference->GetKind(&kind, nullptr)) ||
        kind == ISpatialReference::kUnknown) {
      add(kUnknownSpatialReference);
    }
  });
}

}  // namespace Vrel
