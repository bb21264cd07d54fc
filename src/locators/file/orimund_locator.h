// The locator that runs on the engine, over an index of its own in a folder or database.
//
//   ComPtr<ILocator> locator;
//   if (HRESULT hr = workspace->GetLocator(u"Streets", locator.Out()); Failed(hr)) return hr;
//   ComPtr<IPropertySet> address = NewPropertySet(), match;
//   address->SetProperty(u"Line", Variant(u"Hauptstr. 7, Ulm"));
//   return locator.As<IAddressGeocoding>()->GeocodeAddress(address.Get(), match.Out());
//
// It opens at the first request that needs it, and anew after SetProperties. A failed opening is
// the answer of that request, and the next one tries again. A changed setting counts at the next
// request.
//
// Where what stands:
//   orimund_locator.cpp           interfaces, requests of single addresses and places, settings
//   orimund_locator_open.cpp      the definition, the index and all that hangs on them
//   orimund_locator_events.cpp    building, deleting, renaming and copying the index
//   orimund_locator_batch.cpp     tables
//   orimund_locator_suggest.cpp   suggestions
//   orimund_locator_extent.cpp    metadata, memory, extents, extraction, suggestion data
//   match_context.h               one request
//
// Each call locks the locator. The rows of tables are matched beside other requests: they only read the
// opened locator, which cannot change until the last table is done.
#ifndef LOCATORS_FILE_ORIMUND_LOCATOR_H_
#define LOCATORS_FILE_ORIMUND_LOCATOR_H_

#include <memory>
#include <optional>

#include "interfaces/locators/address_candidates.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/analyze_locator.h"
#include "interfaces/locators/batch_geocoding.h"
#include "interfaces/locators/completer.h"
#include "interfaces/locators/create_loc_style.h"
#include "interfaces/locators/geocoding_properties_impl.h"
#include "interfaces/locators/intersection_geocoding.h"
#include "interfaces/locators/locator_extent_info.h"
#include "interfaces/locators/locator_extraction_impl.h"
#include "interfaces/locators/locator_mem_mgr.h"
#include "interfaces/locators/map_extent_support.h"
#include "interfaces/locators/record_labels.h"
#include "interfaces/locators/reverse_geocoding.h"
#include "locators/base/orimund_locator_base.h"
#include "locators/base/request_failures.h"
#include "locators/batch/batch_request.h"
#include "locators/batch/row_matcher.h"
#include "locators/file/match_context.h"

namespace Vrel {

// VrelGen2AddressLocator.
inline constexpr GUID kOrimundLocatorClass = Uuid("DA70B7E3-10B2-42E3-BFF7-6C81355862BC");

class OrimundLocator
    : public TableMembers<
          WithFaces<OrimundLocatorBase, ISupportErrorInfo, IAddressCandidates2, IAddressGeocoding,
                    IBatchGeocoding2, IReverseGeocoding, IReverseGeocoding2, IIntersectionGeocoding,
                    ILocatorMemMgr, ILocatorStyleInfo2, IAnalyzeLocator, IMapExtentSupport,
                    ILocatorExtraction2, ILocatorExtentInfo, ILocatorExtractionImpl, IRecordLabels,
                    ICompleter, ITableGeocoding, IBatchLocateEvents>> {
 public:
  explicit OrimundLocator(IUnknown* outer = nullptr) : WithFaces(outer) {}

  HRESULT InterfaceSupportsErrorInfo(const GUID& iid) override {
    return iid == ILocator::kIid ? S_OK : S_FALSE;
  }
  HRESULT SetDescription(const char16_t* text) override;  // into the definition, too
  // Also of a locator that does not open: one whose index is damaged has to be built anew.
  HRESULT GetVersion(BSTR* out) override;
  // In an enterprise database the owner stands in front: "owner.name".
  HRESULT GetLocatorName(ILocatorName** out) override;
  // A new set: all that the definition and the host have set. Of a locator that does not open, its
  // own properties, since it can still be built anew.
  HRESULT GetProperties(IPropertySet** out) override;

  // ---- One address, one place ------------------------------------------------------------------

  HRESULT GetMatchFields(IFields** out) override;
  HRESULT GeocodeAddress(IPropertySet* address, IPropertySet** match) override;
  HRESULT CheckLocatorValid() override;

  HRESULT GetCandidateFields(IFields** out) override;
  HRESULT FindCandidates(IPropertySet* address, IArray** out) override;
  HRESULT FindMatchingCandidates(IPropertySet* address, IArray** out) override;

  HRESULT ReverseGeocode(IPoint* point, VARIANT_BOOL intersection, IPropertySet** out) override;
  // Success with null when the locator finds none of the wanted categories.
  HRESULT ReverseGeocodeWithOptions(IPoint* point, IPropertySet* options,
                                    IPropertySet** out) override;

  HRESULT GetIntersectionCandidateFields(IFields** out) override;
  HRESULT DetectIntersection(IPropertySet* address, VARIANT_BOOL* out) override;
  HRESULT SetIntersectionConnectors(const char16_t* connectors) override;  // tells the parser, too

  HRESULT AnalyzeForServerSharing(IMessageCollection* messages, int32_t flags,
                                  IUnknown* options) override;
  HRESULT AnalyzeForStandaloneSharing(IMessageCollection* messages) override;

  // ---- What happens to it in its workspace -----------------------------------------------------

  // Builds the index. Locators that have the old one open keep using it, and it stays in place when
  // the build fails or is cancelled.
  HRESULT OnCreate(int32_t reason, int32_t reserved, const char16_t* keyword,
                   ITrackCancel* tracker) override;
  HRESULT OnDelete(int32_t reserved) override;
  HRESULT OnRename(const char16_t* new_name, int32_t reserved) override;
  HRESULT OnCopy(ILocatorWorkspace* target, const char16_t* new_name, IPropertySet* properties,
                 const char16_t* keyword, ITrackCancel* tracker) override;

  // ---- The smaller interfaces (orimund_locator_extent.cpp) -------------------------------------

  HRESULT GetCategoryHierarchy(IArray** out) override;
  HRESULT UpdateMetadata(IPropertySet* metadata, VARIANT_BOOL with_reference_data,
                         IPropertySet** out) override;
  HRESULT SetMaxIndexCacheMemoryKB(int32_t kilobytes) override;
  HRESULT GetIndexSizeKB(int32_t* out) override;
  HRESULT GetStyleName(BSTR* out) override;
  HRESULT GetStyleDescription(BSTR* out) override;
  HRESULT GetStyleType(BSTR* out) override;
  HRESULT ExtractByArea(IEnvelope* area, IUnknown* options, const char16_t* folder) override;
  HRESULT ExtractByShape(IGeometry* area, IUnknown* options, const char16_t* folder) override;
  HRESULT GetIndexExtent(IEnvelope** out) override;
  HRESULT HasIndexData(IGeometry* area, VARIANT_BOOL* out) override;
  HRESULT ReadLabels(VARIANT_BOOL house_numbers, VARIANT_BOOL postal_codes,
                     const char16_t* country_code, const char16_t* custom_steps,
                     const char16_t* custom_format, const char16_t* format,
                     VARIANT_BOOL formatter_mode, const LabelReceiver& receive) override;
  HRESULT WriteSuggestionData(int32_t house_number_mode, int32_t postal_code_mode,
                              const char16_t* label_file, const char16_t* country_code,
                              const char16_t* custom_steps, const char16_t* custom_format,
                              const char16_t* format, int32_t formatter_mode, VARIANT_BOOL quiet,
                              uint32_t* empty_labels) override;
  HRESULT ReadSuggestionData(VARIANT_BOOL house_numbers, IDatabaseRecord* record, int32_t record_id,
                             VARIANT_BOOL formatter, IPropertySet** out) override;
  // (orimund_locator_suggest.cpp) E_NOTIMPL while "UseSuggestions" is off.
  HRESULT Suggest(IPropertySet* request, IArray** out) override;

 protected:
  HRESULT InternalQueryInterface(const GUID& iid, void** out) override;
  GUID ClassIdentifier() const override { return kOrimundLocatorClass; }
  const char16_t* GetErrorSource() const override {
    return u"\"vrelLocation.VrelGen2AddressLocator\"";
  }

  // Tables (orimund_locator_batch.cpp).
  HRESULT MatchBatch(const BatchRequest& request) override;
  HRESULT NewRowMatcher(IRowMatcher** out) override;
  HRESULT OnBatchStart() override;
  HRESULT OnBatchEnd() override { return S_OK; }
  HRESULT Initialize() override;
  HRESULT PrepareChange() override;
  HRESULT ReleaseEngine() override;

  HRESULT WriteSetting(const LocatorSetting& setting, const Variant& value) override;
  // Guard for a request, under the lock: it names the locator whose index is damaged.
  template <class Body>
  HRESULT Answer(Body&& body) const {
    return TellDamagedIndex(Guard(body), name_);
  }

  // The text of a suggestion that was picked, and whose key leads to no record. An answer has to begin
  // with it: the key's area has other streets, too.
  struct PickedText {
    String text;  // empty: any answer will do
    PickedAnswer wanted = PickedAnswer::kAny;
    bool IsAnsweredBy(IPropertySet* answer) const;
    // Puts the candidates that the text names first, then those of its street.
    ComPtr<IArray> Arrange(IArray* candidates) const;
  };
  PickedText ReadPickedText(IPropertySet* request) const;
  // Where a suggestion leads whose number its street does not have: to its neighbour.
  struct FollowedPick {
    ComPtr<IPropertySet> request;           // null for any other suggestion
    std::optional<double> neighbour_score;  // when the answer does not say itself that it is one
    void TellNeighbour(IPropertySet* answer) const;
  };
  // (orimund_locator_suggest.cpp) With an answer found by the text, what is wrong with the suggestions is no
  // failure.
  FollowedPick FollowSuggestion(IPropertySet* request, const PickedText& picked,
                                MatchContext::Threshold threshold, bool has_answer);
  ICompleter* GetCompleter();  // null without suggestions
  void NameSource(IPropertySet* row) const;

  std::shared_ptr<const OpenedLocator> opened_;  // null while the locator is closed
  std::unique_ptr<MatchContext> context_;        // used under the lock
  ComPtr<ICompleter> completer_;                 // null until GetCompleter

  // From the definition. They stay when the locator is closed.
  struct StyleTexts {
    String name, description, type;
    String priority = u"0";  // of its suggestions
  } style_;
  int32_t memory_limit_ = -1;  // in kilobytes; below 1: that of the definition

  // The next opening adds a format of this file to the definition; closing the locator ends that.
  struct CustomFormat {
    String file, name;
  };
  std::optional<CustomFormat> custom_format_;

 private:
  // Opening (orimund_locator_open.cpp). Throw a StatusError.
  ComPtr<LE::Configuration> ReadDefinition();
  ComPtr<IXMLDOMDocument> LoadStoredDefinition();  // with its includes
  ComPtr<IXMLDOMDocument> LoadDefinition();        // with what they name in their place
  String GetDefinitionPath();  // the database's, where that holds it; empty where neither is known
  // Gives the elements that only this locator has; null for a definition that must be loaded as a whole.
  ComPtr<IXMLDOMDocument> LoadInParts(const String& path, LE::Configuration* definition);
  void AddCustomFormat(IXMLDOMDocument* document) const;
  void ReadReferenceData(IXMLDOMNode* locator, IXMLDOMNode* own, LE::Configuration* definition);
  void TakeBatchSettings(IPropertySet* definition);
  ComPtr<IParserQuery> OpenParser(OpenedLocator* opened);
  void ReadInputs(IParserQuery* parser, OpenedLocator* opened);
  void ApplyMemoryLimit(IPropertySet* settings, IQuery* parser);

  // The smaller interfaces (orimund_locator_extent.cpp). The first one of them throws a
  // StatusError.
  ComPtr<IGeometry> ToIndexCoordinates(IGeometry* area) const;
  HRESULT WriteReferenceData(IXMLDOMNode* locator);
  HRESULT GetStyleText(String StyleTexts::*text, BSTR* out);
  HRESULT Extract(IGeometry* area, const char16_t* folder);
  void StoreExtracted(IXMLDOMDocument* definition, ILocatorWorkspace* target, const String& name,
                      const String& path);

  class RowMatcher;
  bool UsesThreads(IUnknown* input, IUnknown* output) const;  // both may be null

  // An IConfiguration::DataSourceMode, also while the locator is closed.
  int32_t GetDataSourceMode();
  HRESULT Analyze(IMessageCollection* messages, uint32_t flag, IUnknown* options, bool* is_valid);
  HRESULT GetFields(bool for_candidates, IFields** out);
  HRESULT FindCandidates(IPropertySet* address, MatchContext::Threshold threshold, IArray** out);
  HRESULT ReverseGeocode(IPoint* point, const String& method, std::u16string_view language,
                         IPropertySet** out);

  // Tells from which locator the tables, place names and input fields were read.
  std::optional<String> reference_data_of_;
  size_t matchers_ = 0;  // the opened locator stays as it is until they are released
};

}  // namespace Vrel

#endif  // LOCATORS_FILE_ORIMUND_LOCATOR_H_
