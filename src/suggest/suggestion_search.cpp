#include "suggest/suggestion_search.h"

#include <algorithm>
#include <iterator>

#include "module/diag/logger.h"

namespace Vrel {

namespace {

constexpr double kMostProximity = 50000;  // metres

}  // namespace

// ---- Filters -----------------------------------------------------------------------------------

bool SuggestionSearch::SetCountryFilter() {
  constexpr size_t kMostCountryWords = 11;
  RecordIdFilter& filter = index_.countries;
  filter.accepted.clear();
  StringArray codes = SplitWordsCJK(Normalized(request_.countries), u" ,");
  generator_.ReplaceWordSequences(kMostCountryWords, generator_.tables().country_names, &codes);
  for (String& code : codes) generator_.FindCountryByIso2(&code);
  if (codes.empty() || !filter.enabled) return true;
  for (const String& code : codes) {
    CHndl<CGGSearchResultI> ids;
    if (!filter.dictionary->Search(code.c_str(), static_cast<uint32_t>(code.size()),
                                   filter.strategy, &ids)) {
      continue;
    }
    ids->Reset(nullptr);
    for (uint32_t id; ids->Next(&id);) filter.accepted.push_back(id);
  }
  std::sort(filter.accepted.begin(), filter.accepted.end());
  if (filter.accepted.empty()) return false;
  timer_.Log("Filter by country code used. Input country codes: ", request_.countries);
  return true;
}

void SuggestionSearch::InitProximityFilter() {
  timer_.Start();
  const auto pointer = [](const auto& value) { return value ? &*value : nullptr; };
  const GeoBox* extent = pointer(request_.extent);
  const GeoPoint* location = pointer(request_.location);
  near_ = index_.proximity.Setup(extent, location, request_.distance);
  // What is far around the location is still filtered, but not searched for.
  if (!extent && request_.distance > kMostProximity) near_ = false;
  timer_.StopAndLog("_InitProximityFilter");
  if (!near_ || !timer_.Writes()) return;
  if (extent) {
    timer_.Log(Format("Search extent used: %f,%f,%f,%f", extent->min_longitude,
                      extent->min_latitude, extent->max_longitude, extent->max_latitude));
  } else {
    timer_.Log(Format("Proximity search used. Location: %f,%f Distance = %f", location->latitude,
                      location->longitude, request_.distance));
  }
}

// ---- All stages --------------------------------------------------------------------------------

std::vector<SuggestionRecord> SuggestionSearch::Run() {
  constexpr double kSameRegion = 1500000;  // metres
  if (!SetCountryFilter()) {
    LogLine(timer_.GetLogger(), Geocoding::kLogNormal,
            u"We have no candidates for input country codes: %s", request_.countries);
    return {};
  }
  if (!request_.category.empty()) {
    categories_ = generator_.LoadCategoryNames(request_.category);
    if (!generator_.PruneRequestedCategories(&categories_)) {
      LogLine(timer_.GetLogger(), Geocoding::kLogNormal, u"Not supported categories detected: %s",
              request_.category);
      return {};
    }
  }
  InitProximityFilter();
  GenerateSearchData();

  const bool wants_all = categories_.empty();
  bool searches_category = !wants_all;
  CandidateLists lists;
  if (!wants_all) {
    InitCategorySearchInfo();
  } else if (data_.words.empty()) {
    return {};
  } else if (near_) {
    SearchByType(&lists.by_type);
  }

  Records result;
  if (!data_.words.empty()) {
    if (wants_all || categories_.contains(u"POI")) {
      SearchInCategoriesAndBusinessNames(&lists.collections);
    }
    if (wants_all || !type_names_.empty() || (!index_.types_ext && !index_.uses_ranks)) {
      GetCandidatesFromRoot(&lists.from_root);
      size_t full = 0, full_nearby = 0;
      for (const SuggestionRecord& record : lists.from_root) {
        if (record.score < 1) continue;
        ++full;
        full_nearby +=
            index_.proximity.HasLocation() && record.distance <= index_.proximity.GetDistance();
      }
      if (full >= most_ && (!near_ || data_.house_number.empty() || full_nearby > 0)) {
        // There is enough.
      } else if (index_.uses_ranks && GetTypedCountry().empty() &&
                 (full > 0 || data_.is_short_number_nearby)) {
        if (full > 0 && !wants_all) {
          searches_category = index_.proximity.HasLocation() || data_.input_words.empty();
        }
      } else {
        if (index_.records_of_keys && (lists.from_root.size() < most_ || data_.ends_with_number)) {
          GetCandidatesBySearchKeys(&lists.by_key);
        }
        if (lists.by_key.empty()) searches_category = false;
        if (searches_category) {
          PartialSortRecords(most_, &lists.by_key);
          const auto end =
              lists.by_key.begin() + static_cast<ptrdiff_t>(std::min(most_, lists.by_key.size()));
          searches_category = std::any_of(
              lists.by_key.begin(), end,
              [](const SuggestionRecord& record) { return record.distance < kSameRegion; });
        }
      }
      if (data_.is_short_number_nearby && index_.has_house_numbers) SpecialSearch(&lists.nearby);
      result = MergeCandidates(&lists);
    }
  }

  if (searches_category && index_.labels_of_types && !types_.empty() && result.size() < most_) {
    SearchByCategory(&result);
    std::stable_sort(result.begin(), result.end(), CompareRecordsByText);
    RemoveRepeatedTexts(&result);
    KeepBestRecords(most_, &result);
  }
  if (timer_.Writes(Geocoding::kLogLow)) {
    timer_.Log("Results", FormatRecordsMultiLine(result), Geocoding::kLogLow);
  }
  return result;
}

}  // namespace Vrel
