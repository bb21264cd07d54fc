/*
 * Answers which locators fit a text, a point or an extent, from recognition data that Create loads
 * once from a folder. The folders found there decide whether ratings rest on single words or on
 * groups of words, and whether addresses are recognized. Ratings are made by position in the list
 * of locators, which is sorted by name, and get their names at the end. The methods that rate or
 * recognize hold one lock for their work, inside Guard, which turns what is thrown into an
 * HRESULT.
 */
#include "broker/service/locator_matcher.h"

#include <algorithm>
#include <cmath>

#include "broker/service/address_recognizer.h"
#include "broker/service/phrase_rating_cntr.h"
#include "broker/service/recognition_data.h"
#include "broker/service/single_word_rating_cntr.h"
#include "module/values/objects.h"
#include "module/values/units.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "platform/system/files.h"

namespace Vrel {

// ---- The data ----------------------------------------------------------------------------------

struct LocatorMatcherData {
  // The order counts: CPhraseRatingCntr numbers the locators while it is built, so they must be
  // loaded before it. A missing folder ends the work at the level reached; without Global, Address
  // is not even looked for.
  LocatorMatcherData(const String& folder, uint32_t ranked_locators,
                     const char16_t* priority_table) {
    LoadLocators(JoinPath(folder, u"Freq"));
    recognizer = std::make_unique<CSimpleRecognizer>();
    const String global_folder = JoinPath(folder, u"Global");
    if (!FolderExists(global_folder)) return;
    global = RecognitionDataSet::Open(global_folder);
    phrases.emplace(global, locators, words, ranked_locators, priority_table);
    level = CLocatorMatcher::kPhrases;
    const String address_folder = JoinPath(folder, u"Address");
    if (!FolderExists(address_folder)) return;
    address = RecognitionDataSet::Open(address_folder);
    // Replaces the CSimpleRecognizer set above, which serves while there are no address data, so
    // `recognizer` is set at each level.
    recognizer = std::make_unique<CAddressRecognizer>(address);
    level = CLocatorMatcher::kAddresses;
  }
  LocatorMatcherData(const LocatorMatcherData&) = delete;

  std::vector<uint32_t> RateWords(std::u16string_view text, std::u16string_view separators,
                                  RatingDetailList* details) const {
    return phrases ? phrases->RateWords(text, separators, details)
                   : words.RateWords(text, separators, details);
  }

  uint32_t level = CLocatorMatcher::kWords;
  std::vector<LocatorFreqData> locators;  // by name
  // Built while `locators` is still empty, before the constructor's body fills it, so it has to
  // see the list by reference. `locators` must stay declared above it, and the object cannot be
  // copied.
  const CSingleWordRatingCntr words{locators};
  RecognitionDataSet global, address;
  std::optional<CPhraseRatingCntr> phrases;
  std::unique_ptr<CSimpleRecognizer> recognizer;

 private:
  void LoadLocators(const String& folder) {
    std::vector<FolderEntry> entries;
    if (!ListFolder(folder, u"*", &entries)) {
      throw StatusError{FailWith(E_FAIL, u"The folder %s cannot be read.", folder)};
    }
    std::erase_if(entries, [](const FolderEntry& entry) {
      return !entry.is_folder || entry.name == u"." || entry.name == u"..";
    });
    // Fixes the position of each locator, by which ratings, frequencies and flags are matched to
    // names from here on.
    std::ranges::sort(entries, {}, &FolderEntry::name);
    const WordStrategies strategies = WordStrategies::Make();
    for (const FolderEntry& entry : entries) {
      locators.push_back(LocatorFreqData::Load(JoinPath(folder, entry.name), strategies));
    }
  }
};

// ---- The matcher -------------------------------------------------------------------------------

namespace {

// The time that a text takes grows faster than its length.
constexpr size_t kMostUnits = 1024;
std::u16string_view Beginning(const char16_t* text) { return ViewOf(text).substr(0, kMostUnits); }

LocatorRatingList NameRatings(const std::vector<LocatorFreqData>& locators,
                              const std::vector<uint32_t>& ratings) {
  LocatorRatingList list;
  // `ratings` must have an entry for each locator, in the same order. Locators rated 0 are listed,
  // too.
  for (size_t i = 0; i < locators.size(); ++i) {
    list.push_back({locators[i].name, static_cast<int32_t>(ratings[i])});
  }
  return list;
}

// Whether the data of a locator reach into a box in their coordinates, whichever of its corners come
// first. Hosts name places beyond the date line in either way.
bool Meet(const LocatorFreqData& locator, const XYExtent& box) {
  // For data from 170 to 190 and a box from -175 to -172, (170 + 172) / 360 is 0.95, rounded up to
  // 1. The box then begins at 185, not beyond 190, so they meet. A box from 0 to 10 also moves by
  // one turn, but to 360, and misses.
  constexpr double kTurn = 360;
  const XYExtent& own = *locator.extent;
  const auto [west, east] = std::minmax({box.x_min, box.x_max});
  const auto [south, north] = std::minmax({box.y_min, box.y_max});
  if (own.y_min > north || south > own.y_max) return false;
  MapUnit unit;
  Check(GetSpatialReferenceInfo(locator.reference.Get(), &unit));
  // Without a reference, or in a projected one, the numbers are compared as they are; touching
  // edges meet.
  if (!locator.reference || !unit.IsGeographic()) return own.x_min <= east && west <= own.x_max;
  // Round the world until the box just does not end before the data begin.
  return west + std::ceil((own.x_min - east) / kTurn) * kTurn <= own.x_max;
}

bool Meet(const LocatorFreqData& locator, IEnvelope* extent) {
  if (!locator.extent) return false;
  ComPtr<IEnvelope> box;
  // Project changes an envelope in place, so it gets a clone, and the caller's extent stays as it
  // was for the next locator.
  Check(CloneAs(extent, box.Out()));
  XYExtent bounds;
  // An extent that cannot be projected counts as not meeting and does not fail the whole call.
  return Succeeded(box->Project(locator.reference.Get())) &&
         Succeeded(box->GetBounds(&bounds.x_min, &bounds.y_min, &bounds.x_max, &bounds.y_max)) &&
         Meet(locator, bounds);
}

}  // namespace

HRESULT CLocatorMatcher::Create(const char16_t* data_folder, const char16_t* priority_table,
                                uint32_t ranked_locators, uint32_t* level, CLocatorMatcherI** out) {
  if (!out || !level) return E_POINTER;
  *out = nullptr;
  *level = 0;
  if (!data_folder) return E_INVALIDARG;
  if (ranked_locators == 0 || ranked_locators > 32) {
    return FailWith(E_INVALIDARG, u"From 1 to 32 locators can be ranked, but not %d.",
                    static_cast<int32_t>(ranked_locators));
  }
  // Drops error information that an earlier call left on this thread, so that it is not taken for
  // the reason of a failure here.
  SetErrorInfo(nullptr);
  const HRESULT hr = Guard([&] {
    auto data = std::make_unique<LocatorMatcherData>(data_folder, ranked_locators, priority_table);
    *level = data->level;
    return MakeObject<CLocatorMatcher>(std::move(data)).CopyTo<CLocatorMatcherI>(out);
  });
  return Succeeded(hr) ? hr
                       : ExplainFailure(hr, u"A part is missing in the data of the broker in %s.",
                                        data_folder);
}

CLocatorMatcher::CLocatorMatcher(std::unique_ptr<LocatorMatcherData> data)
    : data_(std::move(data)) {}
CLocatorMatcher::~CLocatorMatcher() = default;

HRESULT CLocatorMatcher::RateWords(const char16_t* text, const char16_t* separators,
                                   LocatorRatingList* ratings, RatingDetailList* details) {
  if (!text || !separators) return E_INVALIDARG;
  if (!ratings) return E_POINTER;
  return Guard([&] {
    HmAutoLock guard(one_at_a_time_);
    *ratings = NameRatings(data_->locators, data_->RateWords(Beginning(text), separators, details));
  });
}

HRESULT CLocatorMatcher::RateSingleWords(const char16_t* text, const char16_t* separators,
                                         LocatorRatingList* ratings) {
  if (!text || !separators || !ratings) return E_INVALIDARG;
  return Guard([&] {
    HmAutoLock guard(one_at_a_time_);
    *ratings = NameRatings(data_->locators, data_->words.RateLetters(Beginning(text), separators));
  });
}

HRESULT CLocatorMatcher::CountWords(const char16_t* text, const char16_t* separators,
                                    bool allows_errors, LocatorRatingList* counts) {
  if (!text || !separators || !counts) return E_INVALIDARG;
  return Guard([&] {
    HmAutoLock guard(one_at_a_time_);
    std::vector<uint32_t> known(data_->locators.size());
    for (const String& word : CSingleWordRatingCntr::SplitWords(Beginning(text), separators)) {
      // Words with a digit are left out: of "12 Main St", at most two words count for a locator.
      if (std::ranges::any_of(word, IsDigit)) continue;
      const std::vector<uint64_t>& frequencies = data_->words.GetFrequencies(word, allows_errors);
      // Adds one for a known word, however frequent it is: frequencies of 0 and 7 raise the counts
      // by 0 and 1.
      for (size_t i = 0; i < known.size(); ++i) known[i] += frequencies[i] > 0;
    }
    *counts = NameRatings(data_->locators, known);
  });
}

HRESULT CLocatorMatcher::RateByPoint(const double point[2], double distance,
                                     LocatorRatingList* ratings) {
  if (!ratings) return E_POINTER;
  if (!point) return E_INVALIDARG;
  return Guard([&] {
    HmAutoLock guard(one_at_a_time_);
    ratings->clear();
    for (const LocatorFreqData& locator : data_->locators) {
      // The point is taken to be in each locator's own coordinates, and the distance in their
      // units: (10, 20) with 5 gives a box from 5 to 15 and from 15 to 25.
      const XYExtent around = {point[0] - distance, point[1] - distance, point[0] + distance,
                               point[1] + distance};
      // A locator without an extent cannot be ruled out and is listed, whereas FlagByExtent gives
      // it 0. Those that miss the box are left out, not rated 0.
      if (!locator.extent || Meet(locator, around)) {
        ratings->push_back({locator.name, 1});
      }
    }
  });
}

HRESULT CLocatorMatcher::FlagByExtent(IEnvelope* extent, std::vector<uint32_t>* flags) {
  if (!extent || !flags) return E_INVALIDARG;
  return Guard([&] {
    HmAutoLock guard(one_at_a_time_);
    flags->clear();
    // One flag per locator, in the order of GetLocatorNames.
    for (const LocatorFreqData& locator : data_->locators) flags->push_back(Meet(locator, extent));
  });
}

HRESULT CLocatorMatcher::GetLocatorNames(IStringList* names) {
  if (!names) return E_INVALIDARG;
  return Guard([&] {
    // Takes no lock: the names stay as they were loaded, and SetParticipants replaces nothing but
    // references.
    Check(names->RemoveAll());
    for (const LocatorFreqData& locator : data_->locators) Check(names->Add(locator.name.c_str()));
  });
}

HRESULT CLocatorMatcher::Recognize(const char16_t* text, uint32_t* flags,
                                   std::u16string* description) {
  if (!flags || !description) return E_POINTER;
  return Guard([&] {
    HmAutoLock guard(one_at_a_time_);
    *flags = data_->recognizer->Recognize(Beginning(text), description);
  });
}

HRESULT CLocatorMatcher::RecognizeFlags(const char16_t* text, uint32_t* flags) {
  String description;
  return Recognize(text, flags, &description);
}

HRESULT CLocatorMatcher::TextsAgree(const char16_t* first, const char16_t* second, bool* out) {
  if (!out) return E_POINTER;
  return Guard([&] {
    HmAutoLock guard(one_at_a_time_);
    *out = data_->recognizer->TextsAgree(Beginning(first), Beginning(second));
  });
}

void CLocatorMatcher::SetParticipants(const std::vector<MatcherParticipant>& participants) {
  HmAutoLock guard(one_at_a_time_);
  for (LocatorFreqData& locator : data_->locators) {
    // The first participant with exactly this name counts. A locator without one loses its earlier
    // reference, and RateByPoint then compares plain numbers.
    const auto at = std::ranges::find(participants, locator.name, &MatcherParticipant::name);
    locator.reference = at == participants.end() ? nullptr : at->reference;
  }
}

}  // namespace Vrel
