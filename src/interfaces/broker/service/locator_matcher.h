// Rates the locators of a broker for a text, a point or an extent, inside the library.
// ILocatorMatcher is its counterpart for hosts.
//
// Ratings and flags come in the order of the locators' folder names; ratings go from 0 to 100.
#ifndef INTERFACES_BROKER_SERVICE_LOCATOR_MATCHER_H_
#define INTERFACES_BROKER_SERVICE_LOCATOR_MATCHER_H_

#include <cstdint>
#include <string>
#include <vector>

#include "platform/com/com.h"

namespace Vrel {

struct IEnvelope;
struct ISpatialReference;
struct IStringList;

// A locator of the broker. Other folders below Freq count as locators without a reference.
struct MatcherParticipant {
  std::u16string name;                  // letter case counts
  ComPtr<ISpatialReference> reference;  // of its extent; may be empty
};

struct LocatorRating {
  std::u16string name;
  int32_t rating = 0;
};
using LocatorRatingList = std::vector<LocatorRating>;

// How often one locator has a word.
struct LocatorShare {
  uint32_t locator = 0;  // its position
  uint32_t frequency = 0;
  uint32_t percent = 0;  // of all locators' frequencies
};
// What a word contributed to the ratings.
struct RatingDetail {
  std::u16string text;
  std::vector<LocatorShare> shares;
};
using RatingDetailList = std::vector<RatingDetail>;

struct CLocatorMatcherI : IUnknown {
  static constexpr GUID kIid = Uuid("7391F08A-B7F1-4D3C-B203-4D76CC4DDEDC");
  // Each character of `separators` ends a word. By phrases where the data allow it, else by single
  // words; `details` may be null.
  virtual HRESULT RateWords(const char16_t* text, const char16_t* separators,
                            LocatorRatingList* ratings, RatingDetailList* details) = 0;
  virtual HRESULT RateSingleWords(const char16_t* text, const char16_t* separators,
                                  LocatorRatingList* ratings) = 0;  // by letter frequencies
  // 1 for each locator that may hold the point, also when its extent is not known.
  virtual HRESULT RateByPoint(const double point[2], double distance,
                              LocatorRatingList* ratings) = 0;
  // 1 or 0 for each locator; 0 when its extent is not known.
  virtual HRESULT FlagByExtent(IEnvelope* extent, std::vector<uint32_t>* flags) = 0;
  virtual HRESULT GetLocatorNames(IStringList* names) = 0;  // fills the caller's list
  // What the text looks like.
  virtual HRESULT Recognize(const char16_t* text, uint32_t* flags, std::u16string* description) = 0;
  virtual HRESULT RecognizeFlags(const char16_t* text, uint32_t* flags) = 0;
  virtual HRESULT TextsAgree(const char16_t* first, const char16_t* second, bool* out) = 0;
  // How many words of the text each locator has, or with errors has like them. Numbers do not count.
  virtual HRESULT CountWords(const char16_t* text, const char16_t* separators, bool allows_errors,
                             LocatorRatingList* counts) = 0;
  // A new matcher knows no references.
  virtual void SetParticipants(const std::vector<MatcherParticipant>& participants) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_BROKER_SERVICE_LOCATOR_MATCHER_H_
