/*
 * Turns a request, with an address as text or fields or the key of a suggestion, into scored
 * candidates and writes them as property sets. `GeocodeAddress` and `FindCandidates` go through
 * `Find`, which prepares the request once and may search several times; `IsIntersection` prepares
 * and searches by itself. `Prepare` has to come first, as it gives the parser the search area.
 * `Parse` then starts a search and `CollectCandidates` takes its results from the same object by
 * way of `query_`. Flags such as a timeout are asked of that object too, so they tell of the
 * latest search.
 */
#include "locators/file/match_context.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "engine/definition/failures.h"
#include "index/structures/proximity/geohash.h"
#include "interfaces/index/search/database_record.h"
#include "locators/base/request_log.h"
#include "module/diag/locator_log.h"
#include "module/values/requests.h"
#include "module/values/texts.h"
#include "module/values/ties.h"
#include "module/values/units.h"
#include "module/values/variants.h"

namespace Vrel {

namespace {

// What the parser says of a request that it does not take.
constexpr HRESULT kInputTooLong = static_cast<HRESULT>(0x80041000);

// False when the request has no such property, or a list. Zeros, with which columns of fixed length
// are filled, would end the text for the parser.
bool ReadText(IPropertySet* request, const String& name, String* out) {
  String text;
  const HRESULT hr = GetPropertyAsString(request, name.c_str(), &text);
  // `out` is overwritten even when the result is false, so a text that it held before does not
  // stay.
  std::ranges::replace(text, u'\0', u' ');
  *out = Trim(text);
  return Succeeded(hr);
}

// The one record of a suggestion; only its number is known.
class RecordOfNumber final : public ComObject<IDatabaseRecord> {
 public:
  explicit RecordOfNumber(uint32_t number) : number_(number) {}
  HRESULT GetRecordId(uint32_t* out) override { return HandOut(number_, out); }
  HRESULT GetFieldValue(uint32_t, const char16_t**) override { return E_NOTIMPL; }
  HRESULT GetShape(int32_t, IPrimitiveShape**) override { return E_NOTIMPL; }

 private:
  const uint32_t number_;
};

// That of the first one; 0 when there is none.
double BestScore(const std::vector<ComPtr<ICandidate>>& candidates) {
  // A score is a fraction of 1, while the settings count in hundredths, so callers multiply by 100
  // before they compare.
  double score = 0;
  if (!candidates.empty()) Check(candidates[0]->GetScore(&score));
  return score;
}

// The reference data may know an address without a shape: that is no match.
bool HasPlace(const ComPtr<ICandidate>& candidate) {
  ComPtr<IGeometry> shape;
  VARIANT_BOOL is_empty = VARIANT_FALSE;
  Check(candidate->GetShape(shape.Out()));
  return !shape || Failed(shape->IsEmpty(&is_empty)) || !is_empty;
}

// Whether another one, which fits as well as the best, lies elsewhere.
bool AreTied(const ComPtr<ICandidate>& best, const ComPtr<ICandidate>& other) {
  const auto describe = [](const ComPtr<ICandidate>& candidate) {
    FittingAnswer answer;
    Check(candidate->GetShape(answer.place.Out()));
    GetPropertyAsString(candidate.As<IPropertySet>().Get(), u"Match_addr", &answer.address);
    return answer;
  };
  return other != best && HasPlace(other) && !IsSameHouse(describe(best), describe(other));
}

// Puts a clean list into the place of the request's categories. False when there are none.
bool NormalizeCategoryProperty(IPropertySet* request) {
  String text;
  GetPropertyAsString(request, u"category", &text);
  if (text.empty()) return false;
  // "Food,, Park ," becomes "Food, Park". A text of nothing but commas and blanks names no
  // category, and the property is removed.
  const StringArray names = DelimitedList(text, u",", /*trim=*/true, /*drop_empty=*/true);
  if (names.empty()) {
    Check(request->RemoveProperty(u"category"));
    return false;
  }
  Check(request->SetProperty(u"category", Variant(Join(names, u", "))));
  return true;
}

// Where a suggestion leads: its box, or the one around its cells.
std::optional<GeoBox> BoxOf(const MagicKeyRecord& key) {
  if (!key.location) return {};
  const MagicKeyLocation& area = *key.location;
  // A `GeoBox` takes the latitude first, so y stands before x.
  if (area.is_extent) return GeoBox{area.y_min, area.x_min, area.y_max, area.x_max};
  std::optional<GeoBox> all;
  for (const String& name : area.geohashes) {
    GeoBox cell;
    // A cell whose name cannot be decoded is passed over. When none can be, there is no box, and
    // the host's own extent is used.
    if (!GeohashDecode(name, &cell)) continue;
    // The first cell starts the box. Growing it from a default box could take in a place that no
    // cell covers.
    if (!all) all = cell;
    all->Include(cell);
  }
  return all;
}

// Moves the western edge of a box in degrees between -180 and 180 and keeps its width, so that it
// may cross the 180th meridian. One that goes round the earth, or has no end, becomes the earth.
void ShiftIntoWorld(IEnvelope* box) {
  double x_min = 0, y_min = 0, x_max = 0, y_max = 0;
  Check(box->GetBounds(&x_min, &y_min, &x_max, &y_max));
  if (x_min > x_max) std::swap(x_min, x_max);
  if (y_min > y_max) std::swap(y_min, y_max);
  // In degrees, 190 to 200 becomes -170 to -160, and 170 to 190 stays as it is. An infinite width
  // is cut to 360, which gives -180 to 180.
  const double width = std::min(x_max - x_min, 360.0);
  const double west = width < 360 ? NormalizeLongitude(x_min) : -180;
  Check(box->SetBounds(west, std::clamp(y_min, -90.0, 90.0), west + width,
                       std::clamp(y_max, -90.0, 90.0)));
}

}  // namespace

// ---- Answers -----------------------------------------------------------------------------------

HRESULT MakeUnmatchedResult(IPropertySet** out) {
  return GuardOut(out, [&] {
    ComPtr<IPoint> nowhere;
    Check(CreateInstance(kPointClass, nowhere.Out()));
    const ComPtr<IPropertySet> answer = NewPropertySet();
    // The point gets no coordinates, so a caller finds a shape even in an answer without a match.
    Check(answer->SetProperty(u"Shape", Variant(nowhere)));
    Check(answer->SetProperty(u"Status", Variant(u"U")));
    *out = ComPtr(answer).Detach();
  });
}

// ---- The context -------------------------------------------------------------------------------

MatchContext::MatchContext(std::shared_ptr<const OpenedLocator> locator,
                           ComPtr<IParserQuery> parser)
    : locator_(std::move(locator)), parser_(std::move(parser)), query_(parser_.As<IQuery>()) {
  LE::VirtualRecordBase* outputs = nullptr;
  // The candidates are read through this second interface of the parser, so a parser without it is
  // of no use here.
  if (!query_) throw StatusError{E_INVALIDARG};
  Check(parser_->GetVirtualRecord(&outputs));
  // Nothing checks this cast: the parser has to be one whose virtual record is an `OutputDefs`.
  outputs_ = static_cast<LE::OutputDefs*>(outputs);
  bool shows_time = false;
  GetPropertyAsBool(Settings().definition.Get(), u"ShowElapsedTime", &shows_time);
  // Without a timer, `WriteTimes` adds neither the elapsed time nor the timeout flag to an answer.
  if (shows_time) timer_.emplace();
  RefreshSettings();
}

std::unique_ptr<MatchContext> MatchContext::Clone() const {
  ComPtr<IParserQuery> parser;
  Check(parser_->Clone(parser.Out()));
  // The clone shares the opened locator but has its own parser, and with it its own search area
  // and results. Its constructor selects the outputs anew.
  return std::make_unique<MatchContext>(locator_, std::move(parser));
}

// Scores and switches are read from the settings during each request, but the outputs are selected
// here. After a change of the definition this has to be called again.
void MatchContext::RefreshSettings() { outputs_->Select(Settings().definition.Get()); }

double MatchContext::GetLeastScore(Threshold threshold) const {
  const LE::LocatorSettings& settings = Settings();
  // Every threshold other than `kMinimumMatchScore` gives the lower limit meant for candidates.
  return (threshold == kMinimumMatchScore ? settings.minimum_match_score
                                          : settings.minimum_candidate_score)
      .Get();
}

// ---- Requests ----------------------------------------------------------------------------------

HRESULT MatchContext::GeocodeAddress(IPropertySet* request, IPropertySet** out,
                                     const Wanted& is_wanted) {
  if (!request || !out) return E_POINTER;
  *out = nullptr;
  // Clears what an earlier call left on this thread, so that it is not taken for the reason of a
  // failure here.
  SetErrorInfo(nullptr);
  if (timer_) timer_->Restart();
  const HRESULT hr = Guard([&] {
    const auto wanted = locator_->categories->MatchCategories(request);
    // The request names only categories that lead nowhere here, so the parser is not asked at all.
    if (!wanted) return MakeUnmatchedResult(out);
    // Coordinates are read without a category.
    if (wanted->coordinate_system) Check(request->RemoveProperty(u"category"));

    // With `is_wanted` the best candidate may be turned down, so all of them are needed. Without
    // it the search may end at the first tie.
    const Candidates found = Find(request, kMinimumMatchScore, /*best_only=*/!is_wanted);
    const auto make_unmatched = [&] {
      ComPtr<IPropertySet> answer;
      Check(MakeUnmatchedResult(answer.Out()));
      WriteTimes(answer.Get());
      *out = answer.Detach();
      return S_OK;
    };
    ComPtr<IPropertySet> answer;
    // The search has a side effect: when it stops at a candidate, `answer` holds what was written
    // for that one. Candidates without a place are skipped before anything is written.
    const auto best = std::ranges::find_if(found, [&](const auto& candidate) {
      if (!HasPlace(candidate)) return false;
      answer = WriteAnswer(candidate.Get(), request, /*for_candidates=*/false);
      return !is_wanted || is_wanted(answer.Get());
    });
    // Comparing with the last candidate is enough: `CollectCandidates` returns as soon as it has
    // added one that ties with the best. A search cut off by time counts as a tie too, since a
    // better candidate may have been missed.
    const bool is_tied = best != found.end() && !is_wanted &&
                         (AreTied(*best, found.back()) || MayHaveBetter(best->Get()));
    if (best == found.end() || (is_tied && !Settings().match_if_scores_tie.Get()))
      return make_unmatched();
    // Categories are checked against the finished answer, because they are compared with its
    // properties.
    if (!wanted->Accepts(answer.Get())) return make_unmatched();
    Check(answer->SetProperty(u"Status", Variant(is_tied ? u"T" : u"M")));
    *out = answer.Detach();
    return S_OK;
  });
  // Only a failure to read the data reaches the caller. Any other one becomes an unmatched answer,
  // so a single bad request does not end a whole table. `out` is still null then, as it is set
  // last.
  if (Succeeded(hr) || IsReadFailure(hr)) return hr;
  LogMistake(u"A request is answered as if nobody knew its address: " + ReasonOf(hr));
  return MakeUnmatchedResult(out);
}

HRESULT MatchContext::FindCandidates(IPropertySet* request, Threshold threshold, IArray** out) {
  if (!request || !out) return E_POINTER;
  *out = nullptr;
  if (timer_) timer_->Restart();
  // Unlike in `GeocodeAddress`, each failure is returned. A request whose categories lead nowhere
  // gets an empty array.
  return Guard([&] {
    ComPtr<IArray> answers = NewArray();
    if (const auto wanted = locator_->categories->MatchCategories(request)) {
      if (wanted->coordinate_system) Check(request->RemoveProperty(u"category"));
      for (const auto& candidate : Find(request, threshold, /*best_only=*/false)) {
        const ComPtr<IPropertySet> answer = WriteAnswer(candidate.Get(), request, true);
        if (wanted->Accepts(answer.Get())) Check(answers->Add(answer.Get()));
      }
    }
    *out = answers.Detach();
  });
}

HRESULT MatchContext::IsIntersection(IPropertySet* request, VARIANT_BOOL* out) {
  if (!request || !out) return E_INVALIDARG;
  *out = VARIANT_FALSE;
  const HRESULT hr = Guard([&] {
    const Inputs inputs = Prepare(request);
    if (inputs.is_for_others) return;
    // The lower limit is used, because only the type of the first candidate matters and not
    // whether it would do as a match.
    const Candidates found = Search(inputs, kMinimumCandidateScore, false, false);
    if (found.empty()) return;
    const ComPtr<IPropertySet> answer = WriteAnswer(found[0].Get(), request, true);
    String type;
    GetPropertyAsString(answer.Get(), u"Addr_type", &type);
    *out = ToVariantBool(CompareNoCaseIntersection(type.c_str()));
  });
  // Other failures mean only that no crossing was recognised: the result is S_OK and `out` stays
  // false.
  return IsReadFailure(hr) ? hr : S_OK;
}

MatchContext::Candidates MatchContext::Find(IPropertySet* request, Threshold threshold,
                                            bool best_only) {
  try {
    Inputs inputs = Prepare(request);
    if (inputs.is_for_others) return {};
    Candidates found = FindAsWritten(inputs, threshold, best_only);
    const double score = BestScore(found);
    // `JoinFields` has to stay last, since it changes `inputs`: it may run only when the first
    // search was weak and ended by itself. The limit is that for matches, even when the caller
    // asked for a lower threshold.
    if (score * 100 >= GetLeastScore(kMinimumMatchScore) || Tells(IQuery::kTimedOut) ||
        Tells(IQuery::kEndedByGrammar) || !JoinFields(&inputs)) {
      return found;
    }
    // That one text is too long, or that the locator reads none, says nothing of the fields.
    Candidates others;
    const HRESULT hr = Guard([&] { others = FindAsWritten(inputs, threshold, best_only); });
    if (IsReadFailure(hr)) throw StatusError{hr};
    // The joined text has to be better, not just as good. With 0.70 from the fields and 0.90 from
    // the text, lowered to 0.882, the text wins.
    return BestScore(others) > score ? others : found;
  } catch (const StatusError& error) {
    if (error.code != kInputTooLong) throw;
    LogMistake(u"A request has a longer address than the fields of the locator take.");
    return {};
  }
}

// With an exact presearch, misspellings are looked for only when no perfect candidate was found.
MatchContext::Candidates MatchContext::FindAsWritten(const Inputs& inputs, Threshold threshold,
                                                     bool best_only) {
  const bool is_exact_first = Settings().exact_presearch.Get();
  Candidates found = Search(inputs, threshold, best_only, is_exact_first);
  // Rounding keeps a score of 0.999999, which is perfect but for the arithmetic, from starting the
  // slower search. That search replaces the first result and does not add to it.
  if (!is_exact_first || LE::RoundToDigits(BestScore(found) * 100, 2) >= 100) return found;
  return Search(inputs, threshold, best_only, /*exact_only=*/false);
}

MatchContext::Inputs MatchContext::Prepare(IPropertySet* request) {
  Inputs inputs = ReadInputs(request);
  if (LocatorLogIsOn()) LogMissingAddress(request);
  ReadKey(request, &inputs);
  // Needs the key, so it comes after `ReadKey`. The area then holds for all searches of the
  // request, up to four when both the exact search and the joined fields are tried.
  SetSearchArea(request, inputs.key);
  return inputs;
}

// The number of a record means something only in the index from which it comes. Otherwise the key is
// passed over, and its text searched.
void MatchContext::ReadKey(IPropertySet* request, Inputs* inputs) const {
  String text;
  if (Failed(GetPropertyAsString(request, u"magicKey", &text))) return;
  MagicKeyRecord key;
  // The result is not looked at. A key without a record number fits any locator, and what it says
  // of the place still counts.
  MagicKey::Decode(text, &key);
  // A record number fits when the source has this locator's name, in any letter case, and the
  // build is the same or not given.
  const bool fits = key.record_id == MagicKeyRecord::kNone ||
                    (CompareNoCase(key.sub_source_name, locator_->name) == 0 &&
                     (key.build.empty() || key.build == locator_->build));
  if (fits) {
    inputs->key = std::move(key);
  } else {
    // When the host says that the user picked this suggestion, searching its text here could give
    // another place. The request is then left to the locator that made the key, and `Find` returns
    // nothing.
    int32_t wanted = 0;
    GetPropertyAsLong(request, kPickedAnswer, &wanted);
    inputs->is_for_others = wanted != 0;
  }
}

MatchContext::Candidates MatchContext::Search(const Inputs& inputs, Threshold threshold,
                                              bool best_only, bool exact_only) {
  Parse(inputs, best_only, exact_only);
  return CollectCandidates(inputs, threshold, best_only);
}

// ---- Step 1: what was asked --------------------------------------------------------------------

MatchContext::Inputs MatchContext::ReadInputs(IPropertySet* request) const {
  Inputs inputs{ComPtr<IPropertySet>(request), {}, false, {}};
  const StringArray& fields = locator_->input_names;
  // The alias is asked only when the first name is missing. A first name with an empty text does
  // not lead to it.
  if (!ReadText(request, locator_->line_name, &inputs.line)) {
    ReadText(request, locator_->line_alias, &inputs.line);
  }
  // Remembers that the text has a property of its own, so that it can be put into the first field
  // below.
  const bool is_apart = !inputs.line.empty() && !fields.empty();
  if (inputs.line.empty() && !fields.empty()) ReadText(request, fields[0], &inputs.line);
  inputs.is_line = !inputs.line.empty();
  // The request is one line only while all other fields are empty. "12 Main St" with an empty town
  // is a line; with "Springfield" as the town it is read by fields.
  for (size_t i = 1; i < fields.size() && inputs.is_line; ++i) {
    String value;
    ReadText(request, fields[i], &value);
    inputs.is_line = value.empty();
  }
  // Only these are read by their fields.
  Variant category;
  if (is_apart &&
      (!inputs.is_line || Succeeded(request->GetProperty(u"category", category.Out())))) {
    inputs.request.Reset();
    // The line goes into a copy, so that the host's request keeps its fields as they were given.
    Check(CopyPropertySet(request, inputs.request.Out()));
    Check(inputs.request->SetProperty(fields[0].c_str(), Variant(inputs.line)));
  }
  return inputs;
}

StringArray MatchContext::ReadFields(IPropertySet* request) const {
  StringArray values;
  for (const String& name : locator_->input_names) {
    String value;
    ReadText(request, name, &value);
    // Empty fields are left out, so that joining the values leaves no stray commas.
    if (!value.empty()) values.push_back(value);
  }
  return values;
}

// People fill the fields one too late, or write a postal code into that for the town. What a grammar
// for fields does not find so is asked once more as one text.
bool MatchContext::JoinFields(Inputs* inputs) const {
  // A line is one text already, a record number needs no text, and a locator that reads no fields
  // has had them joined by `Parse`.
  if (inputs->is_line || !locator_->reads_fields ||
      inputs->key.record_id != MagicKeyRecord::kNone) {
    return false;
  }
  const StringArray values = ReadFields(inputs->request.Get());
  // A single value would give the same text again.
  if (values.size() < 2) return false;
  ComPtr<IPropertySet> joined;
  Check(CopyPropertySet(inputs->request.Get(), joined.Out()));
  for (const String& name : locator_->input_names) {
    // All fields are emptied, so that no part of the address is read twice once the first one
    // holds the whole.
    Check(joined->SetProperty(name.c_str(), Variant(u"")));
  }
  inputs->line = Join(values, u", ");
  // "12 Main St" and "80331" become "12 Main St, 80331". The text goes into the request as well,
  // because `Parse` reads it from there when a category or an alias is involved.
  Check(joined->SetProperty(locator_->input_names[0].c_str(), Variant(inputs->line)));
  inputs->request = std::move(joined);
  // `is_joined` makes `CollectCandidates` lower the scores, so an equally good reading of the
  // fields is preferred.
  inputs->is_line = inputs->is_joined = true;
  return true;
}

// A misspelt name of a field looks like an address that nobody knows.
void MatchContext::LogMissingAddress(IPropertySet* request) const {
  StringArray names = locator_->input_names;
  names.insert(names.end(), {locator_->line_name, locator_->line_alias});
  // A name that the locator does not define is empty, and would be asked for and listed in the
  // message.
  std::erase(names, String());
  const auto has = [&](const String& name) {
    Variant value;
    return Succeeded(request->GetProperty(name.c_str(), value.Out()));
  };
  // Only the presence of a property counts: a field with an empty text is still an address field
  // that was spelt right.
  if (has(u"magicKey") || std::ranges::any_of(names, has)) return;
  LogMistake(u"A request has no address: the fields of the locator " + locator_->name + u" are " +
             Join(names, u", ") + u".");
}

String MatchContext::ReadLine(IPropertySet* request) const {
  const Inputs inputs = ReadInputs(request);
  // Empty when the address is spread over several fields, even if the first one has a text.
  return inputs.is_line ? inputs.line : String();
}

// ---- Step 2: where to look ---------------------------------------------------------------------

// What the key of a suggestion says comes before what the host says. Its coordinates are degrees.
void MatchContext::SetSearchArea(IPropertySet* request, const MagicKeyRecord& key) {
  ISpatialReference* const reference = locator_->reference.Get();
  ISpatialReference* const degrees = locator_->wgs84.Get();
  MapUnit unit;
  Check(GetSpatialReferenceInfo(reference, &unit));

  ComPtr<IPoint> location;
  // A key with a record number or with only one coordinate gives no location, and that of the host
  // is used.
  if (key.record_id == MagicKeyRecord::kNone && key.x != MagicKeyRecord::kNoCoordinate &&
      key.y != MagicKeyRecord::kNoCoordinate) {
    location = MakePoint(key.x, key.y, degrees);
    Check(location->Project(reference));
  } else {
    location = ReadGeometry<IPoint>(request, u"location", reference);
  }
  double distance = 0;
  if (location) {
    // Without a location the distance stays 0. One given by the host is in metres and is converted
    // to the units of the locator's map.
    GetPropertyAsDouble(request, u"distance", &distance, WantedArea::kUsualMeters);
    distance = DistanceToMapUnits(distance, DistanceUnit::kMeters, unit);
  }

  ComPtr<IEnvelope> extent;
  if (const std::optional<GeoBox> box = BoxOf(key)) {
    extent = MakeEnvelope(box->min_longitude, box->min_latitude, box->max_longitude,
                          box->max_latitude, degrees);
    Check(extent->Project(reference));
  } else {
    extent = ReadGeometry<IEnvelope>(request, u"searchExtent", reference);
  }
  const auto refuse_empty = [](IGeometry* given) {
    VARIANT_BOOL is_empty = VARIANT_FALSE;
    if (given) Check(given->IsEmpty(&is_empty));
    // An empty shape is refused, while a missing one is allowed and sets no limit.
    if (is_empty) throw StatusError{FailWith(E_FAIL, u"The request has an empty place or box.")};
  };
  refuse_empty(location.Get());
  refuse_empty(extent.Get());
  // Comes after the projection, since only in a geographic reference are the edges degrees that
  // can be shifted by whole turns.
  if (extent && unit.IsGeographic()) ShiftIntoWorld(extent.Get());
  // Called with nulls, too, so that the parser is not left with the area of the request before.
  Check(parser_->SetSearchArea(extent.Get(), location.Get(), distance));
}

// ---- Step 3: the parser ------------------------------------------------------------------------

void MatchContext::Parse(const Inputs& inputs, bool best, bool exact) {
  if (inputs.key.record_id != MagicKeyRecord::kNone) {
    const auto record = MakeObject<RecordOfNumber>(inputs.key.record_id);
    // A record that is not there has no candidate.
    const HRESULT hr = parser_->CandidateFromRecord(record.Get());
    // Other failures are passed over, and `CollectCandidates` then finds no record to read.
    if (IsReadFailure(hr)) throw StatusError{hr};
    return;
  }
  // `FindAliases` may put another request in here. `inputs` keeps its own, from which the next
  // search starts again.
  ComPtr<IPropertySet> request = inputs.request;
  const VARIANT_BOOL best_only = ToVariantBool(best);
  const VARIANT_BOOL exact_only = ToVariantBool(exact);
  const bool has_category = NormalizeCategoryProperty(request.Get());
  const char16_t* const place = inputs.is_line ? inputs.line.c_str() : nullptr;
  const HRESULT found = locator_->aliases->FindAliases(place, locator_->inputs.Get(), &request);
  if (IsReadFailure(found)) throw StatusError{found};
  // A category or an alias stands only in the request and not in the line, so either of them rules
  // out searching the bare line. S_OK tells that an alias was found.
  const bool is_line = inputs.is_line && !has_category && found != S_OK;
  if (!is_line && locator_->reads_fields) {
    Check(parser_->ParseRecord(request.Get(), best_only, exact_only));
  } else {
    // For a locator that reads no fields, "12 Main St" and "Springfield" become the one text "12
    // Main St, Springfield".
    const String line = is_line ? inputs.line : Join(ReadFields(request.Get()), u", ");
    Check(parser_->ParseText(line.c_str(), best_only, exact_only));
  }
}

// ---- Step 4: the candidates --------------------------------------------------------------------

MatchContext::Candidates MatchContext::CollectCandidates(const Inputs& inputs, Threshold threshold,
                                                         bool best_only) {
  constexpr double kJoinedScore = 0.98;  // of fields that were read as one text
  const double lowest = GetLeastScore(threshold);
  const std::optional<MagicKeyLocation>& location = inputs.key.location;
  const bool has_cells = location && !location->is_extent;
  Candidates found;
  ComPtr<ICandidate> best;  // the first one that lies somewhere
  HRESULT hr = S_OK;
  while ((hr = query_->NextRecord()) == S_OK) {
    Variant value;
    Check(query_->GetValue(IQuery::kCandidate, value.Out()));
    ComPtr<ICandidate> candidate = ObjectOf<ICandidate>(value);
    if (!candidate) throw StatusError{E_FAIL};
    double score = 0;
    Check(candidate->GetScore(&score));
    // The lowered score is stored and compared: with a limit of 80, a joined text that scores 0.81
    // comes to 79.38 and is dropped.
    if (inputs.is_joined) Check(candidate->SetScore(score *= kJoinedScore));
    if (score * 100 < lowest) continue;
    // The search area is a box around all cells, so it may hold candidates that lie between them.
    if (has_cells && !LiesInCells(candidate.Get(), *location)) continue;
    found.push_back(candidate);
    if (!best_only) continue;
    // That decides it, and the shapes of all others would be read.
    if (best && AreTied(best, candidate)) return found;
    if (!best && HasPlace(candidate)) best = std::move(candidate);
  }
  // The loop also ends on a failure, which must not pass for the end of the candidates.
  Check(hr);
  return found;
}

bool MatchContext::LiesInCells(ICandidate* candidate, const MagicKeyLocation& location) const {
  constexpr size_t kCellLength = 5;
  ComPtr<IGeometry> shape;
  Check(candidate->GetShape(shape.Out()));
  ComPtr<IPoint> point;  // a copy
  // Projecting changes the point itself, and the candidate's own shape has to stay in the
  // locator's reference.
  Check(CloneAs(shape.Get(), point.Out()));
  Check(point->Project(locator_->wgs84.Get()));
  double x = 0, y = 0;
  Check(point->GetXY(&x, &y));
  String cell;
  // Names are compared as a whole, so only cells with names of five characters can fit. The
  // latitude comes first.
  return GeohashEncode({y, x}, kCellLength, &cell) && location.geohashes.contains(cell);
}

// ---- Step 5: the answers -----------------------------------------------------------------------

ComPtr<IPropertySet> MatchContext::WriteAnswer(ICandidate* candidate, IPropertySet* request,
                                               bool for_candidates) {
  ComPtr<IPropertySet> answer = NewPropertySet();
  Check(outputs_->WriteCandidateValues(candidate, for_candidates, answer.Get()));
  WriteTimes(answer.Get());
  Variant wanted;
  // The presence of the property is what asks for labels; its value is not looked at.
  if (Succeeded(request->GetProperty(u"Suggestion_label", wanted.Out()))) {
    WriteLabels(candidate, answer.Get());
  }
  return answer;
}

bool MatchContext::Tells(IQuery::ParserField flag) const {
  Variant value;
  Check(query_->GetValue(flag, value.Out()));
  return value.Get().boolVal != VARIANT_FALSE;
}

bool MatchContext::MayHaveBetter(ICandidate* best) const {
  double score = 0;
  Check(best->GetScore(&score));
  // Nothing can beat a perfect score, so a timeout casts doubt only on a best candidate below 100.
  return LE::RoundToDigits(score * 100, 2) < 100 && Tells(IQuery::kTimedOut);
}

void MatchContext::WriteTimes(IPropertySet* answer) const {
  if (!timer_) return;
  Check(answer->SetProperty(u"Timeout_expired", Variant(Tells(IQuery::kTimedOut))));
  WriteElapsedTime(answer);
}

void MatchContext::WriteElapsedTime(IPropertySet* answer) const {
  if (timer_) Check(answer->SetProperty(u"Match_time", Variant(timer_->ElapsedMs())));
}

// A crossing has no record, and so no label.
void MatchContext::WriteLabels(ICandidate* candidate, IPropertySet* answer) {
  const ComPtr<ICandidateImpl> face = QueryFor<ICandidateImpl>(candidate);
  Candidate* object = nullptr;
  if (!face) throw StatusError{E_FAIL};
  Check(face->GetObject(&object));
  if (!object->source_record) return;
  uint32_t record = 0;
  Check(object->source_record->GetRecordId(&record));
  // Written before the labels are built, so the answer has the number even when there are none.
  Check(answer->SetProperty(u"DBID", Variant(record)));
  ComPtr<IPropertySet> labels;
  const HRESULT hr =
      parser_->BuildSuggestionLabels(VARIANT_TRUE, record, VARIANT_TRUE, labels.Out());
  // Only a failure to read the data ends the request. After any other one the answer goes out
  // without labels.
  if (IsReadFailure(hr)) throw StatusError{hr};
  if (!labels) return;
  for (const char16_t* name : {u"Suggestion_label", u"HouseNumber position", u"PostalCode position",
                               u"PostalCode length"}) {
    Variant value;
    // A label without a house number or a postal code may lack some of these, and they are left
    // out of the answer.
    if (Succeeded(labels->GetProperty(name, value.Out()))) {
      Check(answer->SetProperty(name, value));
    }
  }
}

}  // namespace Vrel
