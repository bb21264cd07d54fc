/*
 * Answers suggestion requests by passing them to one or more engines and turning the merged
 * records into property sets. One Init opens an engine for each participant in the settings; the
 * other embeds a single engine in a locator, and some requests and row contents depend on which
 * was used. Suggest reads the properties into a request, runs the engines in parallel, sorts what
 * they found and builds the rows. Both Inits and the requests hold the same lock, so they run one
 * at a time, and Suggest and FindRecords are refused until an Init has succeeded.
 */
#include "suggest/completer.h"

#include <algorithm>
#include <iterator>
#include <map>

#include "interfaces/engine/definition/configuration.h"
#include "module/diag/logger.h"
#include "module/shapes/wgs84.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/requests.h"
#include "module/values/units.h"
#include "module/values/variants.h"
#include "platform/com/failure.h"
#include "platform/core/plain_text.h"
#include "platform/data/arrays.h"
#include "platform/data/property_set.h"
#include "platform/system/process.h"

namespace Vrel {

// ---- Opening -----------------------------------------------------------------------------------

Completer::Logger Completer::OpenLog(IPropertySet* properties) {
  Logger log;
  Geocoding::GetLogger(properties, u"SuggestionLogPath", u"LogLevel", &log);
  return log;
}

// Clears the initialized flag first, so an Init that fails later leaves the object refusing
// suggestions. The pool goes too, because its size was chosen for the old number of engines;
// ForEachEngine makes a new one when needed.
void Completer::Reset() {
  is_initialized_ = false;
  pool_.Reset();
  engines_.clear();
  degrees_ = MakeDegrees();
}

HRESULT Completer::Init(const Settings& settings, Logger log) {
  const Geocoding::CallTrace trace("Completer::Init", log);
  // Only the first participant must have a configuration name at this point; the others are left
  // to the Init of their engines.
  if (settings.participants.empty() || settings.participants[0].config_name.empty()) {
    return Refused(E_INVALIDARG);
  }
  std::lock_guard guard(lock_);
  const HRESULT result = Guard([&] {
    Reset();
    is_embedded_ = false;
    const std::vector<CGGCompleter::Settings>& participants = settings.participants;
    most_rows_ = std::min(settings.most_rows, kMostRows);
    if (!settings.country_priorities.empty()) {
      // Priorities that cannot be loaded do not stop Init. The optional is emptied again, so
      // Suggest passes null to the sort order instead of a half-loaded table.
      if (!countries_.emplace().Load(settings.country_priorities)) {
        countries_.reset();
        if (log) {
          log->Log((u"Couldn't load country priorities! " + settings.country_priorities).c_str(),
                   Geocoding::kLogCritical);
        }
      }
    }
    while (engines_.size() < participants.size()) engines_.emplace_back();
    // The engines all exist before the threads start, so no body changes the container while
    // another uses it; each touches only the engine of its own index.
    ForEachEngine([&](uint32_t i) {
      const HRESULT hr = engines_[i].Init(participants[i], log);
      if (Succeeded(hr)) return;
      throw StatusError{FailWith(hr, u"The suggestions in %s cannot be read. %s",
                                 participants[i].path, Sentence(ReasonOf(hr)))};
    });
  });
  if (log) log->LogValue("Completer.hrInit", result, Geocoding::kLogAboveNormal);
  // Set only after the engines have all been opened: one failing participant makes the whole Init
  // fail.
  is_initialized_ = Succeeded(result);
  return result;
}

HRESULT Completer::Init(const CHndl<CGGDataManager>& index, const CHndl<CSimpleFileFactoryI>& files,
                        IConfiguration* definition, ISpatialReference* reference) {
  if (!definition) return Refused(E_POINTER);
  std::lock_guard guard(lock_);
  return Guard([&] {
    Reset();
    // Marks the single-engine form: FindRecords requires it, and Suggest then honours
    // extendedResults and leaves the sequence and user input of the magic keys alone.
    is_embedded_ = true;
    ComPtr<IPropertySet> properties;
    Check(definition->GetPropertySet(properties.Out()));
    CGGCompleter& engine = engines_.emplace_back();
    const HRESULT hr = engine.Init(index, files, definition, reference, OpenLog(properties.Get()));
    if (Failed(hr)) {
      throw StatusError{FailWith(hr,
                                 u"The suggestions cannot be read, or were taken away while the "
                                 u"locator was open. %s",
                                 Sentence(ReasonOf(hr)))};
    }
    GetPropertyAsBool(properties.Get(), u"FoldedLetters", &folds_letters_);
    uint32_t most;
    GetPropertyAsULong(properties.Get(), u"MaxSuggestCandidates", &most, most_rows_);
    // The property can lower the limit but not raise it: with a limit of 50, a value of 20 gives
    // 20 and a value of 200 leaves 50.
    most_rows_ = std::min(most_rows_, most);
    is_initialized_ = true;
  });
}

// ---- Requests ----------------------------------------------------------------------------------

namespace {

// The western border of the box lies between -180 and 180. The eastern border exceeds 180 when the
// box crosses the date line.
GeoBox ReadBox(IEnvelope* envelope) {
  double west, south, east, north;
  const HRESULT hr = envelope->GetBounds(&west, &south, &east, &north);
  if (Failed(hr)) throw StatusError{FailWith(hr, u"The request has an empty box.")};
  if (west > east) std::swap(west, east);
  if (south > north) std::swap(south, north);
  const double width = east - west;
  // A box at least as wide as the globe becomes the full range, since shifting its western border
  // would only give it a false edge.
  if (width >= 360) return {south, -180, north, 180};
  west = NormalizeLongitude(west);
  // The width is added to the shifted border instead of normalizing the east too, which keeps east
  // from falling below west: -190 to -170 becomes 170 to 190.
  return {south, west, north, west + width};
}

}  // namespace

SuggestionRequest Completer::ReadRequest(IPropertySet* properties) const {
  SuggestionRequest request;
  request.text =
      PlainText(ReadGivenText(properties, {u"text", u"Single Line Input"}).value_or(u""));
  if (folds_letters_) FoldLetters(&request.text);
  // Users paste rows of spreadsheets, which have tabs between their cells.
  std::ranges::replace_if(request.text, IsSpace, u' ');
  request.category = ReadGivenText(properties, {u"category"}).value_or(u"");
  request.countries = ReadGivenText(properties, {u"CountryCode", u"sourceCountry"}).value_or(u"");
  constexpr uint32_t kDefaultRows = 5;
  // A request without maxSuggestions gets 5 rows, or fewer if the limit is lower.
  request.most_records = std::min(kDefaultRows, most_rows_);
  Variant value;
  if (properties->GetProperty(u"maxSuggestions", value.Out()) == S_OK) {
    // A negative number becomes a very large one: the request then gets as many rows as allowed.
    const VARIANT& number = value.Get();
    const bool is_short = value.Kind() == VT_I4 || value.Kind() == VT_UI4;
    if (!is_short && value.Kind() != VT_I8 && value.Kind() != VT_UI8) {
      RefuseGiven(u"maxSuggestions", u"whole number");
    }
    // The 32-bit kinds fill only lVal, so llVal is read for the 64-bit kinds alone. As a VT_I4, -1
    // turns into 4294967295 and is then cut to most_rows_.
    const uint64_t wanted =
        is_short ? static_cast<uint32_t>(number.lVal) : static_cast<uint64_t>(number.llVal);
    request.most_records = static_cast<uint32_t>(std::min<uint64_t>(wanted, most_rows_));
  }
  // Both geometries are requested in degrees, which the arithmetic on longitudes in ReadBox and
  // below relies on.
  if (const auto box = ReadGeometry<IEnvelope>(properties, u"searchExtent", degrees_.Get())) {
    request.extent = ReadBox(box.Get());
  }
  if (const auto point = ReadGeometry<IPoint>(properties, u"location", degrees_.Get())) {
    GeoPoint location;
    // A point without coordinates is ignored, whereas an empty box makes the request fail. The
    // distance is read only along with a usable location.
    if (point->GetXY(&location.longitude, &location.latitude) == S_OK) {
      location.longitude = NormalizeLongitude(location.longitude);
      request.location = location;
      GetPropertyAsDouble(properties, u"distance", &request.distance);
    }
  }
  return request;
}

// Callers hold lock_, so the pool is created by one thread only. It is made on first use, when
// engines_ has its final size: 3 engines on 8 processors get 3 threads.
void Completer::ForEachEngine(const ThreadPool::Body& body) {
  const auto count = static_cast<uint32_t>(engines_.size());
  if (!pool_.Get()) pool_.Make(std::min<uint32_t>(count, ProcessorCount()));
  pool_.Get()->Run(count, body);
}

std::vector<SuggestionRecord> Completer::Search(const SuggestionRequest& request) {
  std::vector<std::vector<SuggestionRecord>> found(engines_.size());
  // Each engine writes to its own slot, so the results need no lock. They are joined in the order
  // of the engines, not of finishing, which keeps the answer the same from run to run.
  ForEachEngine([&](uint32_t i) { Check(engines_[i].Search(request, &found[i])); });
  std::vector<SuggestionRecord> records;
  for (auto& each : found) std::move(each.begin(), each.end(), std::back_inserter(records));
  return records;
}

HRESULT Completer::Suggest(IPropertySet* properties, IArray** out) {
  constexpr size_t kLongestText = 128;  // a longer text is no address, and would take long
  if (!properties) return Refused(E_INVALIDARG);
  if (!out) return Refused(E_POINTER);
  std::lock_guard guard(lock_);
  if (!is_initialized_) return Refused(E_UNEXPECTED);
  return Guard([&] {
    const ComPtr<IArray> rows = NewArray();
    const SuggestionRequest request = ReadRequest(properties);
    // Such requests get an empty list, not an error. A category alone is enough to search without
    // text.
    if (request.text.size() > kLongestText || (request.text.empty() && request.category.empty())) {
      return rows.CopyTo(out);
    }
    bool extended = true;
    if (is_embedded_) GetPropertyAsBool(properties, u"extendedResults", &extended);
    std::vector<SuggestionRecord> records = Search(request);
    // A stable sort, so records that the order treats as equal stay in the order of their engines.
    std::stable_sort(records.begin(), records.end(),
                     SuggestionOrder{countries_ ? &*countries_ : nullptr});
    // Of neighbours with the same text only the first becomes a row. The others still count, so the
    // answer may have fewer rows than were asked for.
    const size_t count = std::min<size_t>(records.size(), request.most_records);
    // Points into `records`, which must not grow or shrink during the loop. Empty texts are not
    // merged. For A, A, B, C, D, E and 5 wanted, the loop covers the first five and yields the
    // rows A, B, C, D.
    const String* last = nullptr;
    for (uint32_t i = 0; i < count; ++i) {
      SuggestionRecord& record = records[i];
      if (last && !last->empty() && *last == record.text) continue;
      last = &record.text;
      if (!is_embedded_) {
        // The sequence is the position among the sorted records, so skipped ones leave gaps: in A,
        // A, B the second row has number 3.
        record.magic_key.sequence = i + 1;
        record.magic_key.user_input = request.text;
      }
      Check(rows->Add(MakeRow(&record, extended).Get()));
    }
    return rows.CopyTo(out);
  });
}

ComPtr<IPropertySet> Completer::MakeRow(SuggestionRecord* record, bool extended) const {
  constexpr int32_t kNone = INT32_MAX;
  ComPtr<IPropertySet> row = NewPropertySet();
  const auto put = [&](const char16_t* name, const Variant& value) {
    Check(row->SetProperty(name, value));
  };
  put(u"Text", Variant(record->text));
  put(u"SearchLabel", Variant(record->search_label));
  put(u"isCollection", Variant(record->is_collection));
  if (extended) {
    // Scores are fractions inside and percentages in the row: 0.75 is shown as 75.
    put(u"IntegralScore", Variant(record->integral_score * 100));
    put(u"Score", Variant(record->score * 100));
    // Rank is unsigned and distance a double, so both are limited to the largest int32 before the
    // cast; a larger rank would otherwise turn negative. Fractions of the distance are dropped.
    put(u"Rank", Variant(static_cast<int32_t>(std::min<uint32_t>(record->rank, kNone))));
    put(u"Proximity", Variant(static_cast<int32_t>(std::min<double>(record->distance, kNone))));
  }
  put(u"magicKey", Variant(MagicKey::Encode(record->magic_key)));
  return row;
}

HRESULT Completer::FindRecords(const char16_t* text, std::vector<uint32_t>* records) {
  if (!text) return Refused(E_INVALIDARG);
  if (!records) return Refused(E_POINTER);
  std::lock_guard guard(lock_);
  if (!is_initialized_ || !is_embedded_) return Refused(E_UNEXPECTED);
  // The embedded Init creates exactly one engine, so index 0 exists whenever the checks above have
  // passed.
  return Guard([&] { return engines_[0].FindRecords(text, records); });
}

// ---- Categories --------------------------------------------------------------------------------

namespace {

// Maps each category to those below it, and "" to the top ones, in the order of the engines.
using Categories = std::multimap<String, String>;

// `path` holds the categories above the parent. It ends the recursion when two engines nest the
// same categories in opposite ways.
ComPtr<IArray> MakeCategoryList(const Categories& categories, const String& parent,
                                StringArray* path) {
  const ComPtr<IArray> nodes = NewArray();
  const auto [first, last] = categories.equal_range(parent);
  for (auto each = first; each != last; ++each) {
    const String& name = each->second;
    // If one engine puts Pizza below Food and another Food below Pizza, the descent Food, Pizza
    // stops here when it meets Food again. Only the current branch is checked, so a category may
    // still appear under several parents.
    if (std::find(path->begin(), path->end(), name) != path->end()) continue;
    const ComPtr<IPropertySet> node = NewPropertySet();
    Check(node->SetProperty(u"name", Variant(name)));
    if (categories.contains(name)) {
      path->push_back(name);
      const ComPtr<IArray> below = MakeCategoryList(categories, name, path);
      path->pop_back();
      // The list can be empty although the category has entries, when all of them were skipped as
      // already on the path; the property is then left out.
      if (CountOf(below.Get()) > 0) Check(node->SetProperty(u"categories", Variant(below)));
    }
    Check(nodes->Add(node.Get()));
  }
  return nodes;
}

}  // namespace

HRESULT Completer::GetCategoryHierarchy(IArray** out) {
  if (!out) return Refused(E_POINTER);
  *out = nullptr;
  std::lock_guard guard(lock_);
  return Guard([&] {
    Categories categories;
    for (const CGGCompleter& engine : engines_) {
      for (const auto& [name, parent] : engine.GetCategoryHierarchy()) {
        // Engines give each category with its parent; the pair is turned round so that the
        // children can be looked up by parent.
        categories.emplace(parent, name);
      }
    }
    StringArray path;
    // The empty parent starts at the top categories. A category whose chain of parents does not
    // lead there is not in the result.
    return MakeCategoryList(categories, {}, &path).CopyTo(out);
  });
}

}  // namespace Vrel
