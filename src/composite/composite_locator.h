// One locator that stands for many: it has no reference data of its own and passes every request on
// to its participants, which are locators of any class.
//
//   CL.Locator = Points, Streets                    SingleLineField = SingleLine
//   CL.Points.Name = TownPoints                     Fields = Street, City
//   CL.Points.LocWks = Type=Local;Path="."          CL.SR.Descr = GEOGCS[…]
//   CL.Points.Input = Street, City                  UseMultithreading = True
//   CL.Points.OutputAlias = House_addr, Match_addr
//
// A match is the best one of theirs (best_answer.h); candidates are those of all
// participants in that order. "Loc_name" says who answered: "Streets.Main". A request can name its
// participant by "Loc_name", or only those of a "category".
//
// The properties are read by SetProperties, the participants by the first request; a failure there
// fails every request until it is mended. With multithreading on, and participants that allow it,
// all work at the same time, each on a thread of its own, when candidates or suggestions are wanted, and
// the rows of a table are matched on many threads, each as a single request (tables.cpp).
//
// Threads may share the locator: each call holds its lock (see StoredLocator). The threads that
// work for a call, such as the participants' workers, never take that lock. Only a table runs
// beside other calls, and what it uses does not change until it is done.
#ifndef COMPOSITE_COMPOSITE_LOCATOR_H_
#define COMPOSITE_COMPOSITE_LOCATOR_H_

#include <atomic>
#include <functional>
#include <map>

#include "composite/best_answer.h"
#include "composite/request_kinds.h"
#include "interfaces/locators/address_candidates.h"
#include "interfaces/locators/advanced_geocoding.h"
#include "interfaces/locators/analyze_locator.h"
#include "interfaces/locators/batch_geocoding.h"
#include "interfaces/locators/composite_locator.h"
#include "interfaces/locators/geocoding_properties_impl.h"
#include "interfaces/locators/intersection_geocoding.h"
#include "interfaces/locators/locator_mem_mgr.h"
#include "interfaces/locators/map_extent_support.h"
#include "interfaces/locators/reverse_geocoding.h"
#include "interfaces/locators/single_line_address_input.h"
#include "locators/base/barebone_locator.h"
#include "locators/base/category_support.h"
#include "locators/batch/batch_request.h"
#include "locators/batch/row_matcher.h"
#include "locators/batch/table_run.h"
#include "module/values/allowed_address_types.h"
#include "platform/data/fields.h"

namespace Vrel {

struct MagicKeyRecord;

inline constexpr GUID kCompositeLocatorClass = Uuid("29B85A89-D2CE-4AEB-BC3F-661A3D2C296E");

// Which participants find a category, by its name in capitals.
class CompositeCategoryMixin : public CategorySupportMixin {
 public:
  using Table = std::map<String, std::vector<size_t>>;  // positions in order, each once
  // Also joins the participants' hierarchies.
  static HRESULT LoadParticipantCategories(const ParticipantList& participants, Table* out,
                                           ComPtr<IArray>* hierarchy);
};

class CompositeLocator
    : public TableMembers<
          WithFaces<BareboneLocator, IAddressCandidates2, IAdvancedGeocoding2,
                    IAdvancedIntersectionGeocoding, ICompositeLocator, IReverseGeocoding,
                    IBatchLocateEvents, ISingleLineAddressInput, ILocatorMemMgr, IAnalyzeLocator,
                    IMapExtentSupport, ICompositeLocatorImpl, ILocatorDiagnosticProperties,
                    IGeocodingPropertiesImpl, IReverseGeocodingImpl, IReverseGeocoding2,
                    CompositeCategoryMixin, ICompleter, IBatchGeocoding2, ITableGeocoding>> {
 public:
  explicit CompositeLocator(IUnknown* outer = nullptr) : WithFaces(outer) {}

  // ---- Identity and properties -----------------------------------------------------------------

  // The copy opens participants of its own.
  HRESULT Clone(IUnknown** out) override;
  HRESULT SetProperties(IPropertySet* properties) override;

  HRESULT GetAddressFields(IFields** out) override { return CreateAddressFields(out); }
  HRESULT GetSingleLineAddressField(IField** out) override;
  HRESULT GetSingleLineFieldNames(VARIANT* out) override;

  HRESULT GetAllowedAddressTypes(BSTR* out) override;
  // Handed on to the participants at once; the first failure of one of them is the result.
  HRESULT SetAllowedAddressTypes(const char16_t* types) override;
  HRESULT GetOutputUsageInfo(VARIANT_BOOL* out) override;
  HRESULT SetOutputUsageInfo(VARIANT_BOOL output) override;
  HRESULT GetOutputTimingInfo(VARIANT_BOOL* out) override;
  HRESULT SetOutputTimingInfo(VARIANT_BOOL output) override;

  HRESULT SetReverseDistance(double distance) override;  // at most 15000, whatever the unit

  // ---- Participants ----------------------------------------------------------------------------

  HRESULT ListParticipantNames(VARIANT* out) override;
  HRESULT FindParticipantLocator(const char16_t* name, ILocator** out) override;
  HRESULT GetParticipantNames(IEnumLocatorName** stored, IEnumBSTR** names) override;
  HRESULT SetParticipantLocatorName(const char16_t* name, ILocatorName* stored) override;
  HRESULT SetParticipantLocator(const char16_t* name, ILocator* locator) override;
  HRESULT CheckLocatorValid() override;
  HRESULT OnBatchStart() override;
  HRESULT OnBatchEnd() override;
  HRESULT NewRowMatcher(IRowMatcher** out) override;

  // Each gets its part of the limit by the size of its index, but 10 MB at least.
  HRESULT SetMaxIndexCacheMemoryKB(int32_t kilobytes) override;
  HRESULT GetIndexSizeKB(int32_t* out) override;
  // Of all participants: another composite sends it the requests for these.
  HRESULT GetCategoryHierarchy(IArray** out) override;

  HRESULT AnalyzeForServerSharing(IMessageCollection* messages, int32_t flags,
                                  IUnknown* options) override;
  HRESULT AnalyzeForStandaloneSharing(IMessageCollection* messages) override;

  // ---- Fields of the answers -------------------------------------------------------------------

  HRESULT GetMatchFields(IFields** out) override;
  HRESULT GetCandidateFields(IFields** out) override;
  HRESULT GetStandardizedFields(IFields** out) override;
  HRESULT GetIntersectionCandidateFields(IFields** out) override;
  HRESULT GetStandardizedIntersectionFields(IFields** out) override;

  // ---- Requests --------------------------------------------------------------------------------

  // A participant's failure ends the request with its status. The caller still gets what earlier
  // participants gave, or else "U" or no candidate.
  HRESULT GeocodeAddress(IPropertySet* address, IPropertySet** match) override;
  HRESULT FindCandidates(IPropertySet* address, IArray** out) override;
  HRESULT FindMatchingCandidates(IPropertySet* address, IArray** out) override;
  HRESULT GeocodeStandardized(IPropertySet* address, IPropertySet** match) override;
  HRESULT FindStandardizedCandidates(IPropertySet* address, IArray** out) override;
  HRESULT DetectIntersection(IPropertySet* address, VARIANT_BOOL* out) override;
  HRESULT GeocodeStandardizedIntersection(IPropertySet* address, IPropertySet** match) override;
  HRESULT FindStandardizedIntersections(IPropertySet* address, IArray** out) override;
  HRESULT MatchAddressWithIntersectionFlag(IPropertySet* address, VARIANT_BOOL* is_intersection,
                                           IPropertySet** match) override;

  // The first participant that answers. E_FAIL when none does.
  HRESULT ReverseGeocode(IPoint* point, VARIANT_BOOL intersection, IPropertySet** out) override;
  HRESULT ReverseGeocodeWithOptions(IPoint* point, IPropertySet* options,
                                    IPropertySet** out) override;
  HRESULT ReverseGeocodeImpl(IPoint* point, VARIANT_BOOL intersection, IPropertySet** out) override;
  HRESULT ReverseGeocodeWithOptionsImpl(IPoint* point, IPropertySet* options,
                                        IPropertySet** out) override;

  // The best of all participants' suggestions.
  HRESULT Suggest(IPropertySet* request, IArray** out) override;

 protected:
  // Without participants until the copy has its properties.
  CompositeLocator(const CompositeLocator& other)
      : WithFaces(other), default_path_(other.default_path_) {}

  // Some interfaces are there only when a participant, or every one, has them.
  HRESULT InternalQueryInterface(const GUID& iid, void** out) override;
  GUID ClassIdentifier() const override { return kCompositeLocatorClass; }
  const char16_t* GetErrorSource() const override { return u"\"vrelLocation.CompositeLocator\""; }
  HRESULT ConvertStoredPaths(bool relative, const String& folder) override;
  bool HasParticipants() const override { return true; }
  HRESULT PrepareChange() override;  // E_ACCESSDENIED while a table runs
  // The reverse distance is 20 meters where nothing is set.
  HRESULT ReadSetting(const LocatorSetting& setting, Variant* out) override;

  // ---- What a derived locator does its own way -------------------------------------------------

  // Opens the locator of a participant, whose workspace locator_connection.h describes. A failure is
  // reported with both names.
  virtual HRESULT OpenParticipant(const String& workspace_text, WL* participant);
  // When all participants are there, and before they are used.
  virtual HRESULT OnParticipantsRead(const ParticipantList&) { return S_OK; }
  // Every request but those for a place and for suggestions, also a row of a table. After a failure
  // `answer` has what was found before it, if anything.
  virtual HRESULT Ask(const RequestKind& kind, IPropertySet* request, ParticipantAnswer* answer);
  // For a reverse request, during which its options stay. Those are left out for whom `is_near` is false; an empty one
  // leaves nobody out. The place comes in the participant's coordinates.
  using LocationTest = std::function<bool(const WL& participant, IPoint* place)>;
  virtual ChosenParticipants SelectParticipants(IPropertySet* options, LocationTest* is_near);
  // Called with the first candidate that a participant has added to a result.
  virtual void LogMatchResult(IPropertySet*, const String& /*locator_name*/) {}

  // ---- Being ready -----------------------------------------------------------------------------

  // Every request begins with it. Reads the participants when that has not succeeded yet, and hands
  // the composite's settings to all of them: hosts can reach a participant and change it.
  HRESULT EnsureInitialized(bool hand_settings = true);
  // The next request reads the participants anew. Those that are still named stay open.
  void ReadParticipantsAgain() { is_ready_ = false; }
  // The composite's settings that all participants get, with their values.
  using SharedSettings = std::vector<std::pair<const LocatorSetting*, Variant>>;
  SharedSettings ReadSharedSettings();
  bool CanUseThreads() const { return use_multithreading_ && setup_.can_use_threads; }

  struct InputName {
    String name, alias;  // a request may carry the value under either
  };
  static InputName NamesOf(IField* field);  // throws a StatusError
  // What the properties and the participants give. It is read aside and replaced as a whole: a
  // composite is never half ready.
  struct Setup {
    ParticipantList participants;
    CompositeCategoryMixin::Table categories;
    ComPtr<IArray> category_hierarchy;
    ComPtr<IFields> address_fields;
    ComPtr<ISpatialReference> reference;  // of the answers
    bool has_z = false, has_m = false;    // of their shapes
    double default_z = 0;
    bool can_use_threads = false;
    std::vector<InputName> inputs;  // the address fields
    InputName single_line;      // empty unless every participant takes a whole address in one field
    Variant single_line_names;  // of columns
  };
  const Setup& Current() const { return setup_; }

  // ---- Steps of a request ----------------------------------------------------------------------

  // The request stays, or becomes a copy with what "Loc_name" says further on. E_FAIL when that names none.
  Choice ChooseParticipants(IPropertySet* request) const;
  // Those of the request's categories, else all.
  ChosenParticipants ParticipantsForRequest(IPropertySet* request) const;
  // Asks the participants that `best` still wants, and shows each answer in their order to `take`,
  // which tells `best` of it. A failure ends it and is the result, unless there is a match already.
  using TakeAnswer =
      std::function<void(const ChosenParticipant& from, const ParticipantAnswer& answer)>;
  HRESULT AskParticipants(const RequestKind& kind, const Choice& choice, const BestAnswer& best,
                          const TakeAnswer& take);
  // Adds the candidates of a participant to the result, or keeps the better match. `best` hears only
  // of matches and flags: a list has everybody's candidates.
  void MergeAnswer(const RequestKind& kind, const ChosenParticipant& from,
                   const ParticipantAnswer& answer, BestAnswer* best, ParticipantAnswer* result);

  // What stands in the fields of a request, and whether that is one line of text: in the composite's own field for
  // it, or in the first address field while all others are empty.
  String ReadText(IPropertySet* request, bool* is_single_line) const;

  // Names, "Loc_name" and shape become the composite's.
  ConvertedMatch ConvertMatch(const WL& participant, const Mappings& output,
                              IPropertySet* match) const;
  // Appends a participant's candidates in the same way. The result is made when the first ones come.
  void AddParticipantCandidates(const WL& participant, const Mappings& output, IArray* candidates,
                                ComPtr<IArray>* result);
  bool IsAnswerOf(const WL& participant, IPropertySet* answer) const;
  // A copy with the composite's names.
  static ComPtr<IPropertySet> Rename(const WL& participant, const Mappings& output,
                                     IPropertySet* answer);
  bool IsAllowedType(IPropertySet* answer) const;
  // Converts a shape to the reference of the answers, with heights where those have them.
  HRESULT ConformShape(IGeometry* shape) const;
  // "Main" of the participant Streets becomes "Streets.Main".
  static void PrefixLocatorName(const String& participant, IPropertySet* answer);

  // ---- Tables and rows --------------------------------------------------------------------------

  // Every row of the input gets one row of the output; see BatchLocateInfo::NameResults for its columns. A
  // cancel is a success, with the rows that were finished. The option "category" counts for each row.
  HRESULT MatchBatch(const BatchRequest& request) override;
  // Under the lock, before the first row.
  virtual void PrepareRows();
  // Matches all rows on that many threads, and with 0 on the calling one.
  virtual HRESULT MatchRows(size_t threads, BatchLocateInfo*, TableRun* run) {
    return run->Match(threads);
  }

  // ---- Failures --------------------------------------------------------------------------------

  // Adds to the thread's list of errors, with what was said about the reason, and returns the code.
  static HRESULT ReportError(HRESULT code, std::u16string_view participant,
                             std::u16string_view locator_name);

  HRESULT ApplyRuntimeMemoryLimit();

  CAllowedAddressTypesCollection allowed_types_;
  String default_path_;  // for relative paths, those of the participants too

 private:
  struct FieldsRow;
  struct ReverseOutput {
    String name;
    Variant value;  // null: the participant's
  };

  // Reading the properties and the participants.
  HRESULT TryToRead();
  void Initialise();
  void ReadParticipants(Setup* setup);
  void CountUses(const StringArray& names) const;
  HRESULT ReadParticipant(const String& name, const Setup& setup, std::shared_ptr<WL>* out);
  HRESULT ReadInputMapping(IFields* address_fields, WL* participant) const;
  void ReadAliases(const char16_t* key, Mappings WL::*table, WL* participant) const;
  void ReadSpatialReference(Setup* setup) const;
  static bool AllParticipantsSupport(const ParticipantList& participants);
  void PrepareSingleLineInput(Setup* setup) const;
  static void MapSingleLineInput(const InputName& input, WL* participant);
  static bool IsBeingRead(ILocatorWorkspace* workspace, const String& name);

  bool SetOnParticipant(const SharedSettings& settings, WL* participant) const;
  void HandSettings();

  class RowMatcher;
  bool TakesWholeAddresses(const char16_t* address_fields) const;
  HRESULT TellParticipants(HRESULT (IBatchLocateEvents::*event)());

  HRESULT BuildFields(const FieldsRow& row, IFields** out);
  HRESULT ApplyOutputFieldOrder(IFieldsEdit* fields, IFields** out) const;

  void ChooseByName(std::u16string_view name, Choice* out) const;
  HRESULT Answer(const RequestKind& kind, IPropertySet* request, ParticipantAnswer* answer);
  template <class T>
  HRESULT Request(const RequestKind& kind, IPropertySet* request, T ParticipantAnswer::*part,
                  auto* out);
  HRESULT AskOnce(const RequestKind& kind, IPropertySet* request, ParticipantAnswer* answer,
                  bool* is_answered);
  bool ChooseByKey(IPropertySet* request, const MagicKeyRecord& key, Choice* out) const;

  struct ReverseRequest {
    IPoint* location;
    VARIANT_BOOL intersection;
    bool for_storage;
    IPropertySet* options;  // may be null
  };
  HRESULT ReverseGeocode(ReverseRequest request, IPropertySet** out);
  HRESULT AskForAddress(const WL& participant, const ReverseRequest& request,
                        const LocationTest& is_near, IPropertySet** out);
  HRESULT RebuildAddress(const WL& participant, IPropertySet* answer, IPropertySet** out) const;

  HRESULT Analyze(IMessageCollection* messages, uint32_t flags, IUnknown* options,
                  ParticipantList* participants);
  HRESULT AddFinding(IMessageCollection* messages, int32_t code, uint32_t flags, IUnknown* options);

  std::atomic<size_t> matchers_ = 0;  // nothing changes until they are released

  bool is_ready_ = false;
  Setup setup_;
  ParticipantList spare_;  // opened by a reading that failed later on
  struct {
    uint64_t reading = 0;  // see participants.cpp
    HRESULT status = S_OK;
    ComPtr<IErrorInfo> reason;
  } failure_;  // of the last try

  ComPtr<IField> single_line_field_;  // null: the first address field serves
  Variant single_line_names_;
  std::vector<ReverseOutput> reverse_outputs_;
  bool usage_info_ = false;
  bool timing_info_ = false;
};

}  // namespace Vrel

#endif  // COMPOSITE_COMPOSITE_LOCATOR_H_
