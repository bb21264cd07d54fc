// Rates the locators of a broker by recognition data that were prepared for them.
//
//   uint32_t level = 0;
//   ComPtr<CLocatorMatcherI> matcher;
//   HRESULT hr = CLocatorMatcher::Create(folder, nullptr, 10, &level, matcher.Out());
//   matcher->SetParticipants({{u"Canada", reference}, {u"Chile", reference}});
//   LocatorRatingList ratings;
//   hr = matcher->RateWords(u"12 Main St, Guelph", u" ,", &ratings, nullptr);
//
// The folder holds
//
//   Freq/<name>/        the words of one locator and how frequent they are, for each locator
//   Global/             which locators know which groups of words; may be missing
//   Address/            street names, street types, postal codes; may be missing
//
// and each of these folders a definition <name>.loc.xml and an index: the file <name>.lox, or the
// index's own files beside the definition.
//
// Any number of threads may call one matcher; it answers one after the other. Of a text it reads
// the first 1024 units.
#ifndef BROKER_SERVICE_LOCATOR_MATCHER_H_
#define BROKER_SERVICE_LOCATOR_MATCHER_H_

#include <memory>

#include "interfaces/broker/service/locator_matcher.h"
#include "platform/com/com_object.h"
#include "platform/core/lock.h"
#include "platform/core/text.h"

namespace Vrel {

struct LocatorMatcherData;

class CLocatorMatcher final : public ComObject<CLocatorMatcherI> {
 public:
  // What the data in the folder allow.
  enum Level : uint32_t {
    kWords = 1,      // Freq alone: ratings by single words
    kPhrases = 2,    // and Global: ratings by groups of words
    kAddresses = 4,  // and Address, which needs Global: recognizes the parts of an address
  };

  // `priority_table`, the path of a CPriorityTable, may be null. `ranked_locators` is from 1 to 32:
  // ties are broken only among so many of the best ones. E_FAIL when there is no folder Freq; data
  // that are there but cannot be used fail, too.
  static HRESULT Create(const char16_t* data_folder, const char16_t* priority_table,
                        uint32_t ranked_locators, uint32_t* level, CLocatorMatcherI** out);

  explicit CLocatorMatcher(std::unique_ptr<LocatorMatcherData> data);
  ~CLocatorMatcher() override;

  HRESULT RateWords(const char16_t* text, const char16_t* separators, LocatorRatingList* ratings,
                    RatingDetailList* details) override;
  HRESULT RateSingleWords(const char16_t* text, const char16_t* separators,
                          LocatorRatingList* ratings) override;
  HRESULT CountWords(const char16_t* text, const char16_t* separators, bool allows_errors,
                     LocatorRatingList* counts) override;
  HRESULT RateByPoint(const double point[2], double distance, LocatorRatingList* ratings) override;
  HRESULT FlagByExtent(IEnvelope* extent, std::vector<uint32_t>* flags) override;
  HRESULT GetLocatorNames(IStringList* names) override;
  HRESULT Recognize(const char16_t* text, uint32_t* flags, std::u16string* description) override;
  HRESULT RecognizeFlags(const char16_t* text, uint32_t* flags) override;
  HRESULT TextsAgree(const char16_t* first, const char16_t* second, bool* out) override;
  void SetParticipants(const std::vector<MatcherParticipant>& participants) override;

 private:
  HmCriticalSection one_at_a_time_;
  const std::unique_ptr<LocatorMatcherData> data_;
};

}  // namespace Vrel

#endif  // BROKER_SERVICE_LOCATOR_MATCHER_H_
