// A composite locator that asks only those of its many participants that can know an answer: by
// country, by kind of place, and by how many words of the request each of them has.
//
//   CL.USPoints.Select = CountryCode IS NULL OR CountryCode IN ('','US')
//   CL.Places.Gazetteer = True
//   BrokerDataFolder = Data
//   separator_list = " ,"
//
// With "UseSeparateBroker" another process ranks the participants, for many brokers at once.
//
// The recognition data hold a folder "Freq/<name>" for each participant. One without such a folder
// is never ranked. The other keys are in broker_settings.h.
//
// One request goes this way and ends at the first step that knows an answer:
//
//   key of a suggestion → category → ready answers → coordinates → participants by rank, and
//   gazetteers → names of countries
//
// All members that hosts call and that need the participants take one lock. What runs on other
// threads meanwhile, the rows of a table and the participants' workers, never takes it.
#ifndef BROKER_BROKER_COMPOSITE_LOCATOR_H_
#define BROKER_BROKER_COMPOSITE_LOCATOR_H_

#include <atomic>
#include <set>

#include "broker/broker_settings.h"
#include "broker/field_names.h"
#include "broker/hot_fix_service.h"
#include "broker/locator_cache.h"
#include "broker/service/locator_matcher.h"
#include "broker/service/ranking_client.h"
#include "broker/service/request_rater.h"
#include "broker/suggestion_service.h"
#include "composite/composite_locator.h"
#include "interfaces/broker/geocode_server_component.h"
#include "interfaces/broker/locator_matcher.h"
#include "interfaces/module/diag/locator_logger.h"
#include "module/diag/logger.h"

namespace Vrel {

inline constexpr GUID kBrokerCompositeLocatorClass = Uuid("D5B5313F-308A-4E55-B422-5694A9981CD8");

// What the matcher is made from. A change of any of these replaces it.
struct MatcherSource {
  bool operator==(const MatcherSource&) const = default;

  String folder;                   // of the recognition data
  String country_priorities_path;  // may be empty
  int32_t ranked_limit = 5;        // how many participants are asked at once
};

// The state of one request. The broker itself keeps nothing of it, so the threads of a table can ask at once.
// `request` is `values` without what "Loc_name" said to the broker, `text` has no accents. Participants in a
// higher tier know more of its words: see locator_ranking.h.
struct BrokerRequest : Choice {
  ComPtr<IPropertySet> values;  // under the broker's names; never changed by the steps

  StringArray categories;  // that it names
  WantedPlace place;       // read by RequestRoad: a table has none

  ComPtr<CLocatorMatcherI> matcher;  // null while another process ranks and nobody needed it

  // Found by ChooseForRequest.
  bool wants_address = false;         // and no town or other place
  bool has_explicit_country = false;  // the country code leaves one participant

  String estimate;  // what the text was taken for, for logs and requests that ask for it
};

class BrokerCompositeLocator
    : public WithFaces<CompositeLocator, ILocatorMatcher, IGeocodeServerComponent,
                       ILocalizedFieldsInfo, ICountrySupportInfo> {
 public:
  explicit BrokerCompositeLocator(IUnknown* outer = nullptr);

  // ---- Settings --------------------------------------------------------------------------------

  HRESULT Clone(IUnknown** out) override;  // a broker without properties
  // Loads the recognition data; the next request reads the participants. After a failure some
  // settings may have changed.
  HRESULT SetProperties(IPropertySet* properties) override;
  HRESULT SetLocatorLogger(ILocatorLogger* logger) override;
  // Those of "CategoryPath", which is read with the properties.
  HRESULT GetCategoryHierarchy(IArray** out) override {
    return CategorySupportMixin::GetCategoryHierarchy(out);
  }
  // From the documents of "CL.Localization". A field that they do not name has no names.
  HRESULT GetSupportedCountries(IStringList** out) override;
  HRESULT GetLocalizedFieldNames(const char16_t* field, IEnumLocalizedFieldNames** out) override;
  HRESULT GetRecognizedFieldNames(const char16_t* field, IEnumRecognizedFieldNames** out) override;

  // Suggestions of a service on a server (suggestion_service.h). E_UNEXPECTED without one: brokers
  // do not collect the suggestions of their participants.
  HRESULT Suggest(IPropertySet* request, IArray** out) override;

  // ---- How the participants rate ---------------------------------------------------------------

  HRESULT RateLocators(IPropertySet* request, IMatchesCollection** out) override;
  HRESULT RateLocatorsByWords(IPropertySet* request, IMatchesCollection** out) override;
  HRESULT GetLocatorNames(IStringList* names) override;
  HRESULT RateLocators2(IPropertySet* request, IMatchesCollection** out) override;
  HRESULT RateLocators3(IPropertySet* request, IMatchesCollection** out) override;
  HRESULT EstimateAddress(IPropertySet* request, IAddressEstimateInfo** out) override;

 protected:
  GUID ClassIdentifier() const override { return kBrokerCompositeLocatorClass; }
  const char16_t* GetErrorSource() const override {
    return u"\"vrelLocation.BrokerCompositeLocator\"";
  }
  HRESULT OpenParticipant(const String& workspace_text, WL* participant) override;
  HRESULT OnParticipantsRead(const ParticipantList& participants) override;
  // Removes "magicKey" and, but for GeocodeAddress, "Loc_name" from the caller's request. "Admin1"
  // and "Admin2" are written into it as "City" and "Region".
  HRESULT Ask(const RequestKind& kind, IPropertySet* values, ParticipantAnswer* answer) override;
  void LogMatchResult(IPropertySet* candidate, const String& locator_name) override;
  HRESULT InternalQueryInterface(const GUID& iid, void** out) override;
  ChosenParticipants SelectParticipants(IPropertySet* options, LocationTest* is_near) override;

  // See tables.cpp.
  void PrepareRows() override;
  HRESULT MatchRows(size_t threads, BatchLocateInfo* rows, TableRun* run) override;

  // ---- Choosing participants -------------------------------------------------------------------

  // Reads the texts of the input fields.
  BrokerRequest PrepareRequest(IPropertySet* values) const;
  // Chooses the one that "Loc_name" names, or the only one that accepts the country code. Else all
  // that can know the answer, those first that know most of the words.
  void ChooseForRequest(BrokerRequest* request, bool for_table);
  // False for a category that the settings lack.
  bool ReadCategoryClasses(const StringArray& categories, std::set<int32_t>* classes) const;
  static bool Serves(const WL& participant, const std::set<int32_t>& classes);
  // The rank of each participant, by its index; below 0 for one that is not to be asked.
  std::vector<int32_t> RankLocators(const BrokerRequest& request);

  // Removes districts and whole countries whose names do not fit the text of the request, neither
  // with nor without the words that name their country.
  void EstimateArrayResultByCountry(const BrokerRequest& request, IArray* candidates);

  // ---- Requests that ask how the broker decides ------------------------------------------------

  // One candidate with the chosen participants and their tiers: "Summary : Streets[3] Places[1] ".
  ComPtr<IPropertySet> BuildResultSummary(const BrokerRequest& request) const;
  // The same and all that the ranking looked at, a candidate for each text.
  ComPtr<IArray> EvaluateAddressEstimate(const BrokerRequest& request);

  // ---- Participants by what they know ----------------------------------------------------------

  enum ParticipantKind { kOrdinary, kGazetteer, kGeoCoordinate, kGeoName };
  static ParticipantKind KindOf(const WL& participant);

  // ---- Recognition data ------------------------------------------------------------------------

  // Loads the data at first, and again when the settings have changed. Needed even if another process
  // ranks: that one answers no other questions.
  ComPtr<CLocatorMatcherI> GetMatcher();
  void TellMatcher(const ParticipantList& participants) const;
  // `data_level` is a CLocatorMatcher::Level.
  virtual HRESULT CreateMatcher(const MatcherSource& source, uint32_t* data_level,
                                CLocatorMatcherI** out);

  // ---- Logs ------------------------------------------------------------------------------------

  bool WillLog(int32_t level) const;
  // Writes to the host's log. `make_text` is called only when the line is written. A log that
  // refuses the message is a failure, which Check throws.
  static constexpr int32_t kLogFailure = 1, kLogEvent = 3, kLogTrace = 4;
  static constexpr int32_t kUsualCode = 70047;
  template <class MakeText>
  void Tell(const char16_t* source, MakeText&& make_text, int32_t level = kLogTrace,
            int32_t code = kUsualCode) const {
    if (!WillLog(level)) return;
    Check(locator_logger_->LogMessage(level, code, source, String(make_text()).c_str()));
  }
  void Tell(const char16_t* source, const char16_t* text, int32_t level = kLogTrace) const {
    Tell(
        source, [&] { return text; }, level);
  }

  BrokerSettings settings_;
  Geocoding::CRefHandle<Geocoding::CLoggerI> broker_log_;  // may be empty
  ComPtr<ILocatorLogger> locator_logger_;  // the host's server log, or the host's own

 private:
  friend class RequestRoad;

  void ReadCategories();
  void ReadCategoryDocument(const String& path);
  void ReadLocalization();
  // Also converts the paths of the broker's own data.
  HRESULT ConvertStoredPaths(bool relative, const String& folder) override;
  void ReadInputFieldNames();
  void SaveLocatorCache();
  String ResolveAgainstWorkspace(const String& path);

  void Recognize(BrokerRequest* request);  // whether it wants an address
  ChosenParticipants ParticipantsOfCategory(const BrokerRequest& request) const;
  // Whether the participant's area is within the search distance of a reverse request. `last` keeps the locators near the
  // last place that was asked for: mostly that of all participants.
  struct NearPlace;
  bool IsNear(const WL& participant, IPoint* point, IPropertySet* options, NearPlace* last);
  static bool IsUsual(const WL& participant, const BrokerRequest& request, bool for_table);
  static bool IsRanked(const ChosenParticipant& each);
  void Arrange(const BrokerRequest& request, ChosenParticipants* chosen);  // by rank, in tiers
  // `has_words` of BestAnswer, for a request that stays where it is.
  std::function<bool(const ChosenParticipant&)> CompareWords(const BrokerRequest& request) const;
  bool SelectByName(BrokerRequest* request) const;
  StringArray ReadInputs(IPropertySet* values, bool with_country) const;
  bool SaysMoreThanCountry(IPropertySet* values) const;  // than a country code
  bool NamesCountry(const WL& participant, const String& text) const;
  String WithoutCountry(const BrokerRequest& request, const String& country,
                        const String& text) const;
  // `kind` is a SharedRequestRow::Kind.
  HRESULT Rate(IPropertySet* request, uint32_t kind, IMatchesCollection** out);

  void ChooseWhoRanks();
  // By the own data, with the matcher if the caller has it already, or by the other process.
  LocatorRatingList AskForRatings(const RatingRequest& request,
                                  ComPtr<CLocatorMatcherI> matcher = {},
                                  RatingDetailList* details = nullptr);
  void CompleteNames(LocatorRatingList* ratings) const;

  struct RankedTable;
  void RankTable(BatchLocateInfo* rows, TableRun* run, RankedTable* out);
  const WL* FindLeader(const RankedTable& table) const;
  bool IsFound(IPropertySet* request, IPropertySet* match);

  StringArray countries_;
  FieldNameDictionaries field_names_;
  Geocoding::CRefHandle<CLocatorCache> cache_;      // empty: remote participants are always asked
  bool has_known_participants_ = false;             // from the cache
  std::unique_ptr<RankingClient> ranking_service_;  // null until used
  std::unique_ptr<HotFixService> hot_fixes_;        // null without settings
  std::shared_ptr<SuggestionService> suggestions_;  // the same
  bool ranks_elsewhere_ = false;
  std::atomic<uint64_t> batch_count_ = 0,
                        batch_rows_ = 0;  // of those that were ranked, for the log

  std::vector<InputName> input_names_;  // the field for a whole address first
  MatcherSource matcher_source_;
  uint32_t data_level_ = 0;
  ComPtr<CLocatorMatcherI> matcher_;  // null until it is needed, and after a failed loading
};

}  // namespace Vrel

#endif  // BROKER_BROKER_COMPOSITE_LOCATOR_H_
